/* Certificate revocation lists (RFC 5280, 5): reading them, and asking them about a certificate.
 * Nothing here fetches a list, and a look-up reads its list from the start. */
#ifndef ZRT_X509_CRL_H
#define ZRT_X509_CRL_H

#include "zrt/x509_extension.h"

/* ---- Lists and entries ---- */

typedef enum zx509crlversion { X509_CRL_VERSION_1 = 1, X509_CRL_VERSION_2 = 2 } zx509crlversion;

/* Views are whole encodings unless noted, and empty for what is absent. */
typedef struct zx509crl {
  zbytesview Raw;
  zbytesview Tbs; /* what the signature covers */
  zx509crlversion Version;
  zx509algorithm TbsSignature;
  zbytesview Issuer;
  ztime ThisUpdate;
  bool HasNextUpdate;
  ztime NextUpdate;
  zbytesview Revoked;
  zbytesview Extensions;
  zx509algorithm SignatureAlgorithm;
  zbytesview Signature; /* the bits */
} zx509crl;

typedef struct zx509crlcursor {
  zdercursor Items;
  zx509crlversion Version;
} zx509crlcursor;

typedef struct zx509crlentry {
  zbytesview Raw;
  zbytesview Serial; /* the INTEGER's content, with its sign byte */
  ztime RevokedAt;
  zbytesview Extensions;
} zx509crlentry;

/* Checks the structure of the list and of every entry. */
ZRT_API ZRT_NODISCARD bool zrtX509CrlParse(const void* pDer, size_t iSize, zx509crl* pCrl);
/* From ThisUpdate to NextUpdate, both included. A time outside is no error. */
ZRT_API ZRT_NODISCARD bool zrtX509CrlValidAt(const zx509crl* pCrl, ztime iTime);

ZRT_API bool zrtX509CrlEntryInit(const zx509crl* pCrl, zx509crlcursor* pCursor);
ZRT_API zx509result zrtX509CrlEntryRead(zx509crlcursor* pCursor, zx509crlentry* pEntry);
/* These compare serial numbers and nothing else; zrtX509CrlStatus gives a verdict. `pEntry` may be
 * NULL. */
ZRT_API zx509result zrtX509CrlFind(const zx509crl* pCrl, zbytesview tSerial, zx509crlentry* pEntry);
ZRT_API zx509result zrtX509CrlRevokes(const zx509crl* pCrl, const zx509cert* pCert,
                                      zx509crlentry* pEntry);

/* ---- Distribution points ---- */

typedef enum zx509crlreasonflag {
  X509_CRL_REASON_FLAG_UNUSED = 0x0001,
  X509_CRL_REASON_FLAG_KEY_COMPROMISE = 0x0002,
  X509_CRL_REASON_FLAG_CA_COMPROMISE = 0x0004,
  X509_CRL_REASON_FLAG_AFFILIATION_CHANGED = 0x0008,
  X509_CRL_REASON_FLAG_SUPERSEDED = 0x0010,
  X509_CRL_REASON_FLAG_CESSATION = 0x0020,
  X509_CRL_REASON_FLAG_CERTIFICATE_HOLD = 0x0040,
  X509_CRL_REASON_FLAG_PRIVILEGE_WITHDRAWN = 0x0080,
  X509_CRL_REASON_FLAG_AA_COMPROMISE = 0x0100,
  X509_CRL_REASON_FLAG_ALL = 0x01FE
} zx509crlreasonflag;

typedef enum zx509distributionnametype {
  X509_DISTRIBUTION_FULL_NAME = 0,
  X509_DISTRIBUTION_RELATIVE_NAME = 1
} zx509distributionnametype;

typedef struct zx509distributionname {
  zx509distributionnametype Type;
  zbytesview Raw;
  zbytesview Value;
  zx509gencursor FullNames; /* empty for a relative name */
} zx509distributionname;

typedef struct zx509distributioncursor {
  zdercursor Items;
} zx509distributioncursor;

/* Where a certificate says that its lists are. */
typedef struct zx509distributionpoint {
  zbytesview Raw;
  bool HasName;
  zx509distributionname Name;
  bool HasReasons;
  uint16 Reasons; /* zx509crlreasonflag bits */
  bool HasIssuer;
  zx509gencursor Issuer;
} zx509distributionpoint;

/* What a list says that it covers. */
typedef struct zx509issuingpoint {
  bool HasDistributionPoint;
  zx509distributionname DistributionPoint;
  bool OnlyUserCertificates;
  bool OnlyCaCertificates;
  bool HasReasons;
  uint16 Reasons;
  bool Indirect;
  bool OnlyAttributeCertificates;
} zx509issuingpoint;

ZRT_API bool zrtX509DistributionPointParse(zbytesview tDer, zx509distributionpoint* pPoint);
ZRT_API bool zrtX509IssuingPointParse(zbytesview tDer, zx509issuingpoint* pPoint);
/* Checks the whole list, which must not be empty. */
ZRT_API bool zrtX509DistributionInit(zbytesview tDer, zx509distributioncursor* pCursor);
ZRT_API zx509result zrtX509DistributionRead(zx509distributioncursor* pCursor,
                                            zx509distributionpoint* pPoint);

/* ---- Extensions ----
 *
 * X509_DONE when the extension is absent. One that is malformed, or critical where RFC 5280 says it
 * isn't or the reverse, is an error. Numbers are big-endian without a sign byte. */

typedef enum zx509crlreason {
  X509_CRL_REASON_UNSPECIFIED = 0,
  X509_CRL_REASON_KEY_COMPROMISE = 1,
  X509_CRL_REASON_CA_COMPROMISE = 2,
  X509_CRL_REASON_AFFILIATION_CHANGED = 3,
  X509_CRL_REASON_SUPERSEDED = 4,
  X509_CRL_REASON_CESSATION = 5,
  X509_CRL_REASON_CERTIFICATE_HOLD = 6,
  X509_CRL_REASON_REMOVE = 8,
  X509_CRL_REASON_PRIVILEGE_WITHDRAWN = 9,
  X509_CRL_REASON_AA_COMPROMISE = 10
} zx509crlreason;

/* Of a certificate: where its complete lists are, and where its delta lists. */
ZRT_API zx509result zrtX509CrlPoints(const zx509cert* pCert, zx509distributioncursor* pCursor);
ZRT_API zx509result zrtX509FreshestCrl(const zx509cert* pCert, zx509distributioncursor* pCursor);

ZRT_API zx509result zrtX509CrlNumber(const zx509crl* pCrl, zbytesview* pNumber);
/* X509_DONE for a complete list. */
ZRT_API zx509result zrtX509CrlDeltaBase(const zx509crl* pCrl, zbytesview* pNumber);
ZRT_API zx509result zrtX509CrlAuthorityKeyId(const zx509crl* pCrl,
                                             zx509authoritykeyid* pIdentifier);
ZRT_API zx509result zrtX509CrlIssuingPoint(const zx509crl* pCrl, zx509issuingpoint* pPoint);
/* Only a complete list may have it, and its points have nothing but a name. */
ZRT_API zx509result zrtX509CrlFreshest(const zx509crl* pCrl, zx509distributioncursor* pCursor);

ZRT_API zx509result zrtX509CrlEntryReason(const zx509crlentry* pEntry, zx509crlreason* pReason);
ZRT_API zx509result zrtX509CrlEntryInvalidityDate(const zx509crlentry* pEntry, ztime* pTime);
ZRT_API zx509result zrtX509CrlEntryIssuer(const zx509crlentry* pEntry, zx509gencursor* pIssuer);

/* The same from an extension's value. */
ZRT_API bool zrtX509CrlNumberParse(zbytesview tDer, zbytesview* pNumber);
ZRT_API bool zrtX509CrlReasonParse(zbytesview tDer, zx509crlreason* pReason);
ZRT_API bool zrtX509CrlInvalidityDateParse(zbytesview tDer, ztime* pTime);

/* ---- Whether a list may be relied on ---- */

typedef enum zx509crlpolicyflag {
  X509_CRL_REQUIRE_NEXT_UPDATE = 0x01,
  X509_CRL_REQUIRE_NUMBER = 0x02,
  X509_CRL_REQUIRE_AUTHORITY_KEY_ID = 0x04,
  X509_CRL_REQUIRE_KEY_IDENTIFIER = 0x08, /* in list and signer; needs REQUIRE_AUTHORITY_KEY_ID */
  X509_CRL_REQUIRE_KEY_USAGE = 0x10,      /* in the signer */
  X509_CRL_ALLOW_SHA1 = 0x20
} zx509crlpolicyflag;

/* Judges a critical extension that validation doesn't know: X509_VALUE accepts it. `pEntry` is NULL
 * for one of the list itself. */
typedef zx509result (*zx509crlcriticalproc)(const zx509crl* pCrl, const zx509crlentry* pEntry,
                                            const zx509ext* pExtension, ptr pUserData);

/* Begin with zrtX509CrlConfigInit: a zeroed record requires nothing, in the year 1970. */
typedef struct zx509crlconfig {
  ztime Time;
  uint64 Skew; /* microseconds by which Time may miss the list's period */
  uint32 Flags;
  zx509crlcriticalproc Critical; /* NULL refuses them all */
  ptr UserData;
} zx509crlconfig;

/* A list that has passed validation. It points to the records of the list and its signer. */
typedef struct zx509crlvalid {
  const zx509crl* Crl;
  const zx509cert* Issuer;
  bool HasAuthorityKeyId;
  zbytesview AuthorityKeyIdDer;
  bool Delta;
  bool HasNumber;
  zbytesview Number;
  zbytesview BaseNumber; /* of a delta list */
  bool HasIssuingPoint;
  zbytesview IssuingPointDer;
  zx509issuingpoint IssuingPoint;
} zx509crlvalid;

/* The present time, every requirement, and no SHA-1. */
ZRT_API void zrtX509CrlConfigInit(zx509crlconfig* pConfig);

/* These check the signature alone. */
ZRT_API ZRT_NODISCARD bool zrtX509CrlVerifyKey(const zx509crl* pCrl, const zx509pubkey* pKey);
ZRT_API ZRT_NODISCARD bool zrtX509CrlVerify(const zx509crl* pCrl, const zx509cert* pIssuer);

/* The caller must have validated the path of `pIssuer`. A NULL configuration is the default one. */
ZRT_API ZRT_NODISCARD bool zrtX509CrlValidate(const zx509crl* pCrl, const zx509cert* pIssuer,
                                              const zx509crlconfig* pConfig, zx509crlvalid* pValid);

/* ---- What lists say about a certificate ---- */

typedef enum zx509revocationstate {
  X509_REVOCATION_GOOD = 0,
  X509_REVOCATION_REVOKED = 1,
  X509_REVOCATION_REMOVED = 2 /* a delta list lifts an earlier entry */
} zx509revocationstate;

typedef struct zx509revocation {
  zx509revocationstate State;
  uint16 CoveredReasons; /* GOOD holds only for these zx509crlreasonflag bits */
  zx509crlentry Entry;   /* unless it is good */
  bool HasReason;
  zx509crlreason Reason;
  bool HasInvalidityDate;
  ztime InvalidityDate;
} zx509revocation;

/* X509_DONE means that the list has nothing to say: the certificate is outside its scope, or isn't
 * in a delta list. Status validates first. */
ZRT_API ZRT_NODISCARD zx509result zrtX509CrlCheck(const zx509crlvalid* pValid,
                                                  const zx509cert* pCertificate,
                                                  zx509revocation* pRevocation);
ZRT_API ZRT_NODISCARD zx509result zrtX509CrlStatus(const zx509crl* pCrl, const zx509cert* pIssuer,
                                                   const zx509cert* pCertificate,
                                                   const zx509crlconfig* pConfig,
                                                   zx509revocation* pRevocation);

/* A complete list, and a later delta list of the same signer and scope that builds on it. */
typedef struct zx509crlset {
  zx509crlvalid Base;
  zx509crlvalid Delta;
} zx509crlset;

ZRT_API ZRT_NODISCARD bool zrtX509CrlSetInit(zx509crlset* pSet, const zx509crlvalid* pBase,
                                             const zx509crlvalid* pDelta);
/* The delta list has the last word, and what it has removed is good. */
ZRT_API ZRT_NODISCARD zx509result zrtX509CrlSetCheck(const zx509crlset* pSet,
                                                     const zx509cert* pCertificate,
                                                     zx509revocation* pRevocation);

/* Gathers the answers of lists that each cover some reasons. The state is determined, for good, by
 * the first revocation or once all reasons are covered; until then both functions give X509_DONE.
 * REMOVED is refused. */
typedef struct zx509revocationcheck {
  uint16 CoveredReasons;
  bool Determined;
  zx509revocation Revocation;
} zx509revocationcheck;

ZRT_API void zrtX509RevocationInit(zx509revocationcheck* pCheck);
ZRT_API zx509result zrtX509RevocationUpdate(zx509revocationcheck* pCheck,
                                            const zx509revocation* pRevocation);
ZRT_API ZRT_NODISCARD zx509result zrtX509RevocationResult(const zx509revocationcheck* pCheck,
                                                          zx509revocation* pRevocation);

#endif
