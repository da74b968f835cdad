/* TLS records: their framing, and their protection under one direction's key.
 *
 * A session does all of this by itself. These functions are for those who handle records on their
 * own. They allocate nothing but errors, and a failure leaves a key's sequence number alone. */
#ifndef ZRT_TLS_RECORD_H
#define ZRT_TLS_RECORD_H

#include "zrt/crypto_cipher.h"
#include "zrt/tls.h"

/* ---- Framing ---- */

#define ZTLS_RECORD_HEADER_SIZE 5u
#define ZTLS_RECORD_PLAINTEXT_MAX 16384u
#define ZTLS12_RECORD_CIPHERTEXT_MAX 18432u /* the most that framing accepts */
#define ZTLS13_RECORD_CIPHERTEXT_MAX 16640u
#define ZTLS13_INNER_PLAINTEXT_MAX 16385u /* content, content type and padding */

/* Borrows the bytes that it was parsed from. */
typedef struct ztlsrecord {
  ztlsrecordtype Type;
  uint16 LegacyVersion; /* 0x0301 to 0x0303 */
  zbytesview Payload;
  size_t EncodedSize;
} ztlsrecord;

/* The payload's size with the header, or 0 for a payload that is too large. */
ZRT_API size_t zrtTlsRecordSize(size_t iPayloadSize);
/* Parses the record at the start of the input. With AGAIN, `pRequired`, which may be NULL, says how
 * many bytes in all are known to be needed. */
ZRT_API ZRT_NODISCARD ztlsresult zrtTlsRecordParse(zbytesview tInput, ztlsrecord* pRecord,
                                                   size_t* pRequired);
/* The payload may overlap the output. */
ZRT_API bool zrtTlsRecordEncode(ztlsrecordtype eType, uint16 iLegacyVersion, zbytesview tPayload,
                                void* pOutput, size_t iOutputSize);

/* ---- Protection ---- */

/* How many records an AES-GCM key protects. ChaCha20-Poly1305 stops at 2^64 - 1. */
#define ZTLS_AES_GCM_RECORD_LIMIT 16777216u

/* Belongs to one thread at a time. Never seal with two copies of a key: they would share nonces. */
typedef struct ztlsrecordkey {
  ztlsversion Version;
  ztlscipher Cipher;
  ztlsaead Aead;
  uint8 Iv[12];
  uint64 Sequence; /* records sealed or opened so far */
  uint8 IvSize;
  uint8 ExplicitNonceSize;
  uint8 TagSize;
  bool Ready;
  zaesgcm AesGcm;
  uint8 ChaChaKey[ZRT_CHACHA20_POLY1305_KEY_SIZE];
} ztlsrecordkey;

/* Key and IV have the sizes of zrtTlsCipherInfo. */
ZRT_API bool zrtTlsRecordKeyInit(ztlsrecordkey* pKey, ztlsversion eVersion, ztlscipher eCipher,
                                 zbytesview tKey, zbytesview tIv);
/* NULL is ignored. */
ZRT_API void zrtTlsRecordKeyWipe(ztlsrecordkey* pKey);
/* Writes the 12 bytes of the IV with the sequence number XORed into the last eight. */
ZRT_API void zrtTlsRecordNonce(void* pNonce, const void* pIv, uint64 iSequence);

/* The size of the whole record, or 0 without an error if the key can't make such a record. Only
 * TLS 1.3 has padding. */
ZRT_API size_t zrtTlsRecordSealedSize(const ztlsrecordkey* pKey, size_t iPlainSize,
                                      size_t iPadding);
/* Writes a whole record of an alert, handshake or application data. The plaintext may overlap the
 * output. */
ZRT_API bool zrtTlsRecordSeal(ztlsrecordkey* pKey, ztlsrecordtype eType, zbytesview tPlain,
                              size_t iPadding, void* pOutput, size_t iCapacity, size_t* pWritten);
/* The output needs room for the payload less its explicit nonce and tag, and lies apart from the
 * payload or exactly on its ciphertext. */
ZRT_API ZRT_NODISCARD bool zrtTlsRecordOpen(ztlsrecordkey* pKey, const ztlsrecord* pRecord,
                                            void* pOutput, size_t iCapacity, ztlsrecordtype* pType,
                                            size_t* pSize);

#endif
