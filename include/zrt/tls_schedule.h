/* The steps of the TLS key schedules (RFC 8446 section 7, RFC 5246 section 5, RFC 7627).
 *
 * A session takes them by itself; they are here for tools that must arrive at the same keys. The
 * hash is ZCRYPTO_HASH_SHA256 or ZCRYPTO_HASH_SHA384, and a secret, a transcript hash and `iSize`
 * are as long as its digest unless a function says otherwise. Nothing is allocated but errors, and
 * no copy of a secret is left behind. */
#ifndef ZRT_TLS_SCHEDULE_H
#define ZRT_TLS_SCHEDULE_H

#include "zrt/crypto_hash.h"
#include "zrt/tls_record.h"

/* ---- The running hash of the handshake messages, their headers included ---- */

typedef struct ztlstranscript {
  zcryptohash Hash;
  bool Ready;
  union {
    zsha256 Sha256;
    zsha384 Sha384;
  } State;
} ztlstranscript;

ZRT_API bool zrtTlsTranscriptInit(ztlstranscript* pTranscript, zcryptohash eHash);
ZRT_API bool zrtTlsTranscriptUpdate(ztlstranscript* pTranscript, zbytesview tMessage);
/* The transcript can go on afterwards. */
ZRT_API bool zrtTlsTranscriptDigest(const ztlstranscript* pTranscript, void* pOutput, size_t iSize);
/* Before a HelloRetryRequest: replaces the first ClientHello by a message that holds its hash. */
ZRT_API bool zrtTlsTranscriptRetry(ztlstranscript* pTranscript);
ZRT_API bool zrtTlsTranscriptEmptyHash(zcryptohash eHash, void* pOutput, size_t iSize);

/* ---- TLS 1.3 ---- */

/* Salt and material have any size. In these four the output overlaps no input. */
ZRT_API bool zrtTls13Extract(zcryptohash eHash, zbytesview tSalt, zbytesview tMaterial,
                             void* pOutput, size_t iSize);
/* The label, without "tls13 ", has 1 to 249 bytes, the context up to 255, and the output up to 255
 * digests. */
ZRT_API bool zrtTls13ExpandLabel(zcryptohash eHash, zbytesview tSecret, zbytesview tLabel,
                                 zbytesview tContext, void* pOutput, size_t iSize);
ZRT_API bool zrtTls13DeriveSecret(zcryptohash eHash, zbytesview tSecret, zbytesview tLabel,
                                  zbytesview tTranscriptHash, void* pOutput, size_t iSize);
ZRT_API bool zrtTls13FinishedCompute(zcryptohash eHash, zbytesview tFinishedKey,
                                     zbytesview tTranscriptHash, void* pOutput, size_t iSize);

/* With the transcript up to the ServerHello. The PSK may be empty; the shared secret has any size
 * but 0. */
ZRT_API bool zrtTls13HandshakeSecrets(zcryptohash eHash, zbytesview tPsk, zbytesview tShared,
                                      zbytesview tTranscriptHash, void* pHandshakeSecret,
                                      void* pClientSecret, void* pServerSecret, size_t iSize);
/* With the transcript up to the server's Finished. */
ZRT_API bool zrtTls13ApplicationSecrets(zcryptohash eHash, zbytesview tHandshakeSecret,
                                        zbytesview tTranscriptHash, void* pMasterSecret,
                                        void* pClientSecret, void* pServerSecret, size_t iSize);

/* The hello is cut before its list of binders. The prefix is the transcript up to a
 * HelloRetryRequest, or NULL. */
ZRT_API bool zrtTls13ResumptionBinder(zcryptohash eHash, zbytesview tPsk,
                                      const ztlstranscript* pPrefix, zbytesview tHello,
                                      void* pOutput, size_t iSize);
ZRT_API bool zrtTls13ResumptionBinderFirst(zcryptohash eHash, zbytesview tPsk, zbytesview tHello,
                                           void* pOutput, size_t iSize);

ZRT_API bool zrtTls13TrafficKeyInit(ztlscipher eCipher, zbytesview tSecret, ztlsrecordkey* pKey);

/* What one KeyUpdate leads to. The message, if there is one, goes out under the old write key. */
typedef struct ztls13keyupdatestep {
  ztlsrecordkey ReadKey;
  ztlsrecordkey WriteKey;
  uint8 ReadSecret[ZRT_SHA384_SIZE];
  uint8 WriteSecret[ZRT_SHA384_SIZE];
  uint8 Message[5];
  size_t MessageSize;
} ztls13keyupdatestep;

/* These three report their errors under the caller's operation. */
ZRT_API bool zrtTls13NextTrafficKey(ztlscipher eCipher, zbytesview tSecret, void* pNextSecret,
                                    size_t iSize, ztlsrecordkey* pKey, cstr sOperation);
ZRT_API bool zrtTls13KeyUpdateSend(ztlscipher eCipher, zbytesview tWriteSecret,
                                   ztlskeyupdate eRequest, ztls13keyupdatestep* pStep,
                                   cstr sOperation);
/* Fills in the write side and the message only if the peer asked for an update. */
ZRT_API bool zrtTls13KeyUpdateReceive(ztlscipher eCipher, zbytesview tReadSecret,
                                      zbytesview tWriteSecret, ztlskeyupdate eRequest,
                                      ztls13keyupdatestep* pStep, cstr sOperation);

/* ---- TLS 1.2, always with the extended master secret ---- */

typedef struct ztls12keymaterial {
  uint8 MasterSecret[48];
  uint8 ClientWriteKey[32];
  uint8 ServerWriteKey[32];
  uint8 ClientWriteIv[12];
  uint8 ServerWriteIv[12];
  size_t KeySize; /* how much of each key is used */
  size_t IvSize;
  size_t HashSize;
  zcryptohash Hash;
} ztls12keymaterial;

/* Secret and seed have any size and the label any but 0. The output has less than 64 KiB and
 * overlaps no input. */
ZRT_API bool zrtTls12Prf(zcryptohash eHash, zbytesview tSecret, zbytesview tLabel, zbytesview tSeed,
                         void* pOutput, size_t iSize);
/* The session hash is that of the transcript up to the ClientKeyExchange. */
ZRT_API bool zrtTls12KeyBlock(ztlscipher eCipher, zbytesview tPremaster, zbytesview tSessionHash,
                              zbytesview tClientRandom, zbytesview tServerRandom,
                              ztls12keymaterial* pMaterial);
/* From the master secret of 48 bytes to the 12 of a Finished. */
ZRT_API bool zrtTls12FinishedCompute(zcryptohash eHash, zbytesview tMasterSecret, bool bServer,
                                     zbytesview tTranscriptHash, void* pOutput, size_t iSize);

#endif
