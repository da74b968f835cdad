/* Deciding whether a TLS peer is who it should be.
 *
 * The built-in decision needs a valid path from the peer's leaf to an anchor of a trust store, a
 * leaf that may sign for the peer's role and, of a server, the name among its alternative names.
 * Revocation is not checked. Whatever the decision, a handshake also verifies the peer's signature.
 * Errors have the code ZTLS_ERROR_VERIFY. */
#ifndef ZRT_TLS_VERIFY_H
#define ZRT_TLS_VERIFY_H

#include "zrt/tls_registry.h"
#include "zrt/x509_store.h"

/* These two records are valid only during the callback that gets them. */
typedef struct ztlspeer {
  ztlsrole Role; /* the peer's */
  zstrview Name; /* the host name or IP address that a server must prove */
  ztime Time;
  const zx509cert* Certificates; /* as they were sent, the leaf first */
  size_t CertificateCount;
} ztlspeer;

typedef struct ztlsverifiedpeer {
  const ztlspeer* Peer;
  const zx509cert* const* Path; /* from the leaf, without the anchor */
  size_t PathCount;
  const zx509anchor* Anchor;
} ztlsverifiedpeer;

typedef enum ztlsverifydecision {
  ZTLS_VERIFY_ERROR = -1,
  ZTLS_VERIFY_DEFAULT = 0, /* leaves it to the built-in decision */
  ZTLS_VERIFY_ACCEPT = 1,  /* without looking at the path, the name or the policy */
  ZTLS_VERIFY_REJECT = 2
} ztlsverifydecision;

/* An error that a callback sets becomes the cause if it fails, and is dropped otherwise. */
typedef ztlsverifydecision (*ztlsverifyproc)(const ztlspeer* pPeer, ptr pContext);
/* May still refuse a peer that has passed the built-in decision. */
typedef bool (*ztlsverifypolicyproc)(const ztlsverifiedpeer* pPeer, ptr pContext);

/* Needs Store or Verify; the rest is optional. Several threads may run the callbacks at once. */
typedef struct ztlsverifierconfig {
  const zx509store* Store; /* copied */
  ztlsverifyproc Verify;
  ztlsverifypolicyproc Policy;
  ztime (*Time)(ptr pContext);   /* in place of zrtNow */
  void (*Release)(ptr pContext); /* runs when the last reference goes, and not if creation fails */
  ptr Context;
  bool AllowSha1; /* in the signatures of certificates */
} ztlsverifierconfig;

/* Never changes and is reference counted, so threads and sessions may share it. */
typedef struct ztlsverifier ztlsverifier;

ZRT_API void zrtTlsVerifierConfigInit(ztlsverifierconfig* pConfig);
ZRT_API ztlsverifier* zrtTlsVerifierCreate(const ztlsverifierconfig* pConfig);
ZRT_API ztlsverifier* zrtTlsVerifierRetain(const ztlsverifier* pVerifier);
/* NULL is ignored. */
ZRT_API void zrtTlsVerifierRelease(ztlsverifier* pVerifier);

/* A callback's refusal is a PERMISSION error. */
ZRT_API ZRT_NODISCARD bool zrtTlsVerifierVerify(const ztlsverifier* pVerifier, ztlsrole eRole,
                                                zstrview tName, const zx509cert* pCertificates,
                                                size_t iCount);
/* The built-in decision alone, refusing SHA-1. `procPolicy` may be NULL. */
ZRT_API ZRT_NODISCARD bool zrtTlsPeerVerify(const ztlspeer* pPeer, const zx509store* pStore,
                                            ztlsverifypolicyproc procPolicy, ptr pContext);

/* The signatures of a handshake, by the key of the peer's leaf. `tParameters` is the
 * ServerKeyExchange up to its signature. */
ZRT_API ZRT_NODISCARD bool zrtTls13CertificateVerifySignature(ztlsrole eSigner,
                                                              ztlssignature eScheme,
                                                              zbytesview tTranscriptHash,
                                                              zbytesview tSignature,
                                                              const zx509pubkey* pKey);
ZRT_API ZRT_NODISCARD bool zrtTls12ServerKeyExchangeVerify(
    ztlssignature eScheme, zbytesview tClientRandom, zbytesview tServerRandom,
    zbytesview tParameters, zbytesview tSignature, const zx509pubkey* pKey);

#endif
