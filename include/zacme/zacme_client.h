/* The ACME client: one account at one certificate authority (CA), and what it can do there.
 *
 * Creating a client registers the account, or finds the one that its key has, and agrees to the
 * CA's terms of service. Errors have the domain "zrt.acme.flow", and often a cause that says more.
 * Texts that are returned are freed with zrtFree. */
#ifndef ZACME_CLIENT_H
#define ZACME_CLIENT_H

#include "zacme/zacme_dns.h"
#include "zacme/zacme_http.h"
#include "zrt/cancel.h"

#define ZACME_DIRECTORY_LE "https://acme-v02.api.letsencrypt.org/directory"
#define ZACME_DIRECTORY_LE_STAGING "https://acme-staging-v02.api.letsencrypt.org/directory"
#define ZACME_DIRECTORY_ZEROSSL "https://acme.zerossl.com/v2/DV90"
#define ZACME_DIRECTORY_GOOGLE "https://dv.acme-v02.api.pki.goog/directory"
#define ZACME_DIRECTORY_BUYPASS "https://api.buypass.com/acme/directory"
#define ZACME_DIRECTORY_BUYPASS_TEST "https://api.test4.buypass.no/acme/directory"

#define ZACME_FLOW_DOMAIN_MAX 16 /* in one certificate */
#define ZACME_FLOW_RESOLVER_MAX 4
#define ZACME_FLOW_PROPAGATE_TIMEOUT_MS 120000u

/* The codes of the domain "zrt.acme", of which only the first is ever raised. */
typedef enum zacmeerror {
  ZACME_ERROR_ARGUMENT = 1,
  ZACME_ERROR_CONFIG = 2,
  ZACME_ERROR_DIRECTORY = 3,
  ZACME_ERROR_ACCOUNT = 4,
  ZACME_ERROR_ORDER = 5,
  ZACME_ERROR_CHALLENGE = 6,
  ZACME_ERROR_FINALIZE = 7,
  ZACME_ERROR_RATE_LIMIT = 8,
  ZACME_ERROR_PROTOCOL = 9,
  ZACME_ERROR_NETWORK = 10,
  ZACME_ERROR_DNS = 11,
  ZACME_ERROR_STORE = 12
} zacmeerror;

typedef enum zacmeflowerror {
  ZACME_FLOW_ERROR_ARGUMENT = 1,
  ZACME_FLOW_ERROR_DIRECTORY = 2,
  ZACME_FLOW_ERROR_ACCOUNT = 3,
  ZACME_FLOW_ERROR_NONCE = 4,
  ZACME_FLOW_ERROR_ORDER = 5,
  ZACME_FLOW_ERROR_CHALLENGE = 6,
  ZACME_FLOW_ERROR_FINALIZE = 7,
  ZACME_FLOW_ERROR_CERTIFICATE = 8,
  ZACME_FLOW_ERROR_STORE = 9,
  ZACME_FLOW_ERROR_PROTOCOL = 10
} zacmeflowerror;

/* ---- Settings: borrowed for the call that gets them. NULL, "" and 0 mean "not set". ---- */

/* External account binding, which some CAs ask for. */
typedef struct zacmeeab {
  cstr sKid;
  cstr sHmac; /* base64url, of up to 64 bytes */
} zacmeeab;

typedef struct zacmeaccountconfig {
  cstr sDirectoryUrl;  /* required */
  cstr sAccountKeyPem; /* P-256, as PKCS#8 or SEC 1; else a new key is made */
  zacmeeab Eab;
  cstr sContactEmail;
} zacmeaccountconfig;

typedef struct zacmeclientconfig {
  const zacmeaccountconfig* pAccount; /* required */
  cstr sCaPem;                        /* roots for the CA's own TLS; else the system's */
  znetengine* pBorrowedEngine;        /* else the client starts one */
  uint64 uTimeoutUs;                  /* for each step of a request (default 30 s) */
  /* Who is asked whether a TXT record can be seen: "192.0.2.1", "192.0.2.1:53", "[2001:db8::1]:53".
   * The first four count (default three public resolvers). */
  const cstr* sPropagateResolvers;
  size_t iPropagateResolverCount;
  uint32 uPropagateTimeoutMs; /* for the records to show; then the CA is asked (default 120 s) */
  uint64 uIssueTimeoutUs;     /* for one issuance, and for creating the client (default no limit) */
  cstr sCertKeyPem;           /* P-256 or RSA; else each certificate gets a new P-256 key */
  /* Ends an issuance early, which still removes its TXT records, and lets the client begin no
   * other. It must outlive the client. */
  zcancel* pCancel;
} zacmeclientconfig;

ZRT_API void zrtAcmeAccountConfigInit(zacmeaccountconfig* pConfig);
ZRT_API void zrtAcmeClientConfigInit(zacmeclientconfig* pConfig);

/* ---- The client ---- */

typedef struct zacmees256key {
  uint8 Private[32];
  uint8 Public[65]; /* the uncompressed point */
} zacmees256key;

typedef struct zacmecertkey zacmecertkey;

typedef struct zacmeclient {
  zacmehttp Http;
  zacmees256key AccountKey;
  zacmecertkey* pCertKey;
  char sDirectoryUrl[512];
  char sKid[512]; /* the account's URL */
  char sNewNonce[512];
  char sNewAccount[512];
  char sNewOrder[512];
  char sRevokeCert[512]; /* empty if the CA doesn't offer it */
  char sKeyChange[512];  /* empty if the CA doesn't offer it */
  char sNonce[512];      /* for the next request, or empty */
  char sPropagateResolvers[ZACME_FLOW_RESOLVER_MAX][64];
  size_t iPropagateResolverCount;
  uint32 uPropagateTimeoutMs;
  uint64 uIssueTimeoutUs;
  uint64 IssueDeadline; /* of the running issuance, on zrtClock */
  bool bIssueDeadline;
  zcancel* pCancel; /* or NULL */
} zacmeclient;

/* A certificate and its key, which is unencrypted PKCS#8. After a failure both are NULL. */
typedef struct zacmeissuegrant {
  str sFullchainPem;
  str sKeyPem;
} zacmeissuegrant;

ZRT_API zacmeclient* zrtAcmeClientCreate(const zacmeclientconfig* pConfig);
/* Both accept NULL, and wipe the keys. */
ZRT_API void zrtAcmeClientDestroy(zacmeclient* pClient);
ZRT_API void zrtAcmeGrantUnit(zacmeissuegrant* pGrant);

/* The account's key, to keep for the sAccountKeyPem of a later client. */
ZRT_API str zrtAcmeClientAccountPem(const zacmeclient* pClient);

/* One certificate for up to 16 different domains, which may begin with "*.". Whatever the outcome,
 * the provider is asked to remove every record that it has added. If the CA has no alternate chain,
 * or doesn't deliver it, the grant gets the usual one. */
ZRT_API bool zrtAcmeClientIssue(zacmeclient* pClient, const zstrview* pDomains, size_t iCount,
                                const zacmednsprovider* pDns, zacmeissuegrant* pGrant);
ZRT_API bool zrtAcmeClientIssueEx(zacmeclient* pClient, const zstrview* pDomains, size_t iCount,
                                  const zacmednsprovider* pDns, bool bPreferAlternate,
                                  zacmeissuegrant* pGrant);

/* Gives the account a new P-256 key, and saves that in the store if a root is given. After a STORE
 * error the CA and the client have the new key all the same, so the caller has to keep it. */
ZRT_API bool zrtAcmeClientRollover(zacmeclient* pClient, cstr sNewKeyPem, cstr sStoreRoot);
/* For good: the CA refuses every later request of the account. */
ZRT_API bool zrtAcmeClientDeactivate(zacmeclient* pClient);
/* The text's first certificate, for a reason of RFC 5280 or -1 for none. True also when it was
 * revoked before. */
ZRT_API bool zrtAcmeClientRevoke(zacmeclient* pClient, cstr sCertPem, int iReason);

/* ---- The same for a client in the caller's memory ----
 *
 * It waits for no TXT record to show, unless the caller fills in its resolvers and their time. */

ZRT_API bool zacmeClientInit(zacmeclient* pClient, znetengine* pBorrowedEngine, cstr sCaPem,
                             const zacmeaccountconfig* pAccount, uint64 uTimeoutUs);
ZRT_API void zacmeClientUnit(zacmeclient* pClient);
ZRT_API str zacmeClientAccountPem(const zacmeclient* pClient);
ZRT_API bool zacmeClientIssue(zacmeclient* pClient, const zstrview* pDomains, size_t iCount,
                              const zacmednsprovider* pDns, zacmeissuegrant* pGrant,
                              bool bPreferAlternate);
ZRT_API bool zacmeClientRollover(zacmeclient* pClient, cstr sNewKeyPem, cstr sStoreRoot);
ZRT_API bool zacmeClientDeactivate(zacmeclient* pClient);
ZRT_API bool zacmeClientRevoke(zacmeclient* pClient, cstr sCertPem, int iReason);

#endif
