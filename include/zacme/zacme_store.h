/* Accounts and certificates on disk, and getting a certificate only when the stored one won't do.
 *
 *   <root>/accounts/<16 hex digits of the directory URL's SHA-256>/account.pem
 *   <root>/certs/<first domain>/key.pem, meta.txt, fullchain.pem
 *
 * Each file is replaced in one step. Keys get the mode 0600 and new folders 0700. Calls for the
 * same root and first domain must not overlap. A domain that is no plain file name is an ARGUMENT
 * error. Texts that are returned are freed with zrtFree. */
#ifndef ZACME_STORE_H
#define ZACME_STORE_H

#include "zacme/zacme_client.h"

/* The codes of the domain "zrt.acme.store". */
typedef enum zacmestoreerror {
  ZACME_STORE_ERROR_ARGUMENT = 1,
  ZACME_STORE_ERROR_IO = 2,
  ZACME_STORE_ERROR_NOT_FOUND = 3,
  ZACME_STORE_ERROR_PARSE = 4
} zacmestoreerror;

/* ---- Obtaining ---- */

/* All but sStoreRoot and iRenewalDays is as in zacmeclientconfig. */
typedef struct zacmeobtainconfig {
  const zacmeaccountconfig* pAccount;
  cstr sCaPem;
  znetengine* pBorrowedEngine;
  uint64 uTimeoutUs;
  const cstr* sPropagateResolvers;
  size_t iPropagateResolverCount;
  uint32 uPropagateTimeoutMs;
  uint64 uIssueTimeoutUs;
  cstr sCertKeyPem;
  cstr sStoreRoot;    /* required */
  int32 iRenewalDays; /* renew with fewer days left than this; 0 means 30 */
  zcancel* pCancel;
} zacmeobtainconfig;

ZRT_API void zrtAcmeObtainConfigInit(zacmeobtainconfig* pConfig);

/* zrtAcmeClientIssueStored with a client that is made when a certificate is due. The store's
 * account key for this CA wins over the configured one; without one, the account is registered and
 * its key stored. */
ZRT_API bool zrtAcmeObtain(const zacmeobtainconfig* pConfig, const zstrview* pDomains,
                           size_t iCount, const zacmednsprovider* pDns, zacmeissuegrant* pGrant,
                           bool* pRenewed);

/* The stored certificate, if it came from this CA, has the days left, names all the domains and has
 * its key with it. Else a new one, which is stored; if there is no room for it, none is ordered.
 * Without a root the store is in the working directory. */
ZRT_API bool zrtAcmeClientIssueStored(zacmeclient* pClient, const zstrview* pDomains, size_t iCount,
                                      const zacmednsprovider* pDns, cstr sStoreRoot,
                                      int32 iRenewalDays, zacmeissuegrant* pGrant, bool* pRenewed);
ZRT_API bool zacmeClientIssueStored(zacmeclient* pClient, const zstrview* pDomains, size_t iCount,
                                    const zacmednsprovider* pDns, cstr sStoreRoot,
                                    int32 iRenewalDays, zacmeissuegrant* pGrant, bool* pRenewed);

/* ---- The files: loading fails with NOT_FOUND only for one that isn't there ---- */

ZRT_API bool zrtAcmeStoreSaveAccount(cstr sRoot, cstr sDirectoryUrl, cstr sPem);
ZRT_API str zrtAcmeStoreLoadAccount(cstr sRoot, cstr sDirectoryUrl);

/* The URL, which may be NULL, goes into meta.txt. */
ZRT_API bool zrtAcmeStoreSaveCert(cstr sRoot, cstr sDomain, cstr sChainPem, cstr sDirectoryUrl);
ZRT_API bool zrtAcmeStoreSaveGrant(cstr sRoot, cstr sDomain, const zacmeissuegrant* pGrant,
                                   cstr sDirectoryUrl);
ZRT_API str zrtAcmeStoreLoadCert(cstr sRoot, cstr sDomain);
ZRT_API bool zrtAcmeStoreLoadGrant(cstr sRoot, cstr sDomain, zacmeissuegrant* pGrant);
/* The URL in meta.txt, or NULL without an error. */
ZRT_API str zrtAcmeStoreLoadCertCa(cstr sRoot, cstr sDomain);

/* In no order. With too few slots it fills them and fails with a RANGE error. */
ZRT_API bool zrtAcmeStoreListDomains(cstr sRoot, char sDomains[][256], size_t iCapacity,
                                     size_t* pCount);
/* Whether the certificate is missing or ends within so many days. */
ZRT_API bool zrtAcmeStoreNeedRenew(cstr sRoot, cstr sDomain, int32 iDays, bool* pNeed);

#endif
