/* Certification paths (RFC 5280, 6): finding one from a certificate to a trust anchor, and deciding
 * whether it is valid.
 *
 * A path has the target first, each certificate followed by its issuer, and not the anchor; so a
 * certificate that is its own anchor is refused. Two names match if their encodings are equal,
 * whatever these hold, or if zrtX509NameEqual says yes. Policies are not processed, and revocation
 * is a step of its own (zrt/x509_crl.h). */
#ifndef ZRT_X509_PATH_H
#define ZRT_X509_PATH_H

#include "zrt/x509_extension.h"

typedef struct zx509anchor {
  zbytesview Name;
  zx509pubkey PublicKey;
  zbytesview Certificate; /* may be empty */
  bool HasNameConstraints;
  zx509nameconstraints NameConstraints; /* on the whole path */
} zx509anchor;

/* Takes the subject, the key and the name constraints. The certificate's validity, its signature
 * and its other extensions don't matter. */
ZRT_API bool zrtX509Anchor(const zx509cert* pTrusted, zx509anchor* pAnchor);

typedef enum zx509pathflag {
  X509_PATH_REQUIRE_KEY_USAGE = 0x1, /* the target must have the extension; needs KeyUsage */
  X509_PATH_REQUIRE_PURPOSE = 0x2,   /* likewise the extended key usage; needs Purpose */
  X509_PATH_ALLOW_SHA1 = 0x4
} zx509pathflag;

/* Judges a critical extension that validation doesn't know: X509_VALUE accepts it. `iDepth` is the
 * certificate's index in the path. A search may ask about the same extension several times. */
typedef zx509result (*zx509criticalproc)(const zx509cert* pCertificate, const zx509ext* pExtension,
                                         size_t iDepth, ptr pUserData);

/* Begin with zrtX509PathConfigInit: in a zeroed record it is the year 1970. */
typedef struct zx509pathconfig {
  ztime Time;
  uint32 Flags;
  uint16 KeyUsage;            /* zx509keyusage bits that the target must allow */
  zbytesview Purpose;         /* an extended key usage that the path must allow, or empty */
  zx509criticalproc Critical; /* NULL refuses them all */
  ptr UserData;
} zx509pathconfig;

/* The present time, and no requirements. */
ZRT_API void zrtX509PathConfigInit(zx509pathconfig* pConfig);

typedef struct zx509pathsource {
  const zx509cert* const* Issuers; /* candidates, the preferred first */
  size_t IssuerCount;
  const zx509anchor* Anchors;
  size_t AnchorCount;
} zx509pathsource;

typedef struct zx509pathresult {
  size_t Count;
  const zx509anchor* Anchor; /* one of the source's */
} zx509pathresult;

/* Whether names and key identifiers allow that the one issued the other. Verifies no signature. */
ZRT_API ZRT_NODISCARD zx509result zrtX509IssuerMatch(const zx509cert* pCertificate,
                                                     const zx509cert* pIssuer);

/* A path that would take more than a fraction of a second to check, as no real one does, fails. */
ZRT_API ZRT_NODISCARD bool zrtX509PathValidate(const zx509cert* const* ppCertificates,
                                               size_t iCount, const zx509anchor* pAnchor,
                                               const zx509pathconfig* pConfig);

/* Searches depth first, trying the anchors before the candidates, and stops at the first valid
 * path. It gives up after 100 paths or 10,000 candidates, or when the work is out of all
 * proportion. Without a path the error is NOT_FOUND, or RANGE if a longer one might have done, and
 * its cause is the first refusal. `ppPath` is written to also then. */
ZRT_API ZRT_NODISCARD bool zrtX509PathBuild(const zx509cert* pTarget,
                                            const zx509pathsource* pSource,
                                            const zx509pathconfig* pConfig,
                                            const zx509cert** ppPath, size_t iCapacity,
                                            zx509pathresult* pResult);

#endif
