/* Ciphers and their authenticators, under the rules of zrt/crypto_core.h.
 *
 * Never use a nonce twice with one key: nothing here keeps track of them.
 *
 * A text's input and output are the same buffer or don't overlap. The output overlaps no key,
 * state, nonce or additional data (AAD), and a tag overlaps nothing at all.
 *
 * Encrypt and Decrypt take the tag separately. Seal writes it behind the ciphertext, where Open
 * expects it. Decrypt and Open write nothing unless the tag is right: a wrong or missing one fails
 * with PROTOCOL and ZCRYPTO_ERROR_AUTHENTICATION. */
#ifndef ZRT_CRYPTO_CIPHER_H
#define ZRT_CRYPTO_CIPHER_H

#include "zrt/crypto_core.h"

/* ---- AES (FIPS 197) ---- */

#define ZRT_AES_BLOCK_SIZE 16u
#define ZRT_AES128_KEY_SIZE 16u
#define ZRT_AES192_KEY_SIZE 24u
#define ZRT_AES256_KEY_SIZE 32u
#define ZRT_AES_MAX_ROUND_KEY_SIZE 240u

/* Only Init and Clear write it, so threads may share it in between. */
typedef struct zaes {
  uint8 RoundKey[ZRT_AES_MAX_ROUND_KEY_SIZE];
  uint32 Guard;
  uint32 Rounds;
  uint32 Backend; /* the instructions in use: 1 AES, 2 carry-less multiplication */
} zaes;

ZRT_API bool zrtAesInit(zaes* pState, const void* pKey, size_t iKeySize);
/* Wipes the state. NULL is ignored. */
ZRT_API void zrtAesClear(zaes* pState);
/* One block, which lies outside the state. */
ZRT_API bool zrtAesEncrypt(const zaes* pState, const void* pInput, void* pOutput);
ZRT_API bool zrtAesDecrypt(const zaes* pState, const void* pInput, void* pOutput);

/* ---- AES-GCM and GMAC (NIST SP 800-38D) ----
 *
 * A nonce has at least one byte, and is fastest with 12. No argument may lie inside the state.
 * Except to Init and Clear, a NULL state is a STATE error. */

#define ZRT_AES_GCM_TAG_MIN_SIZE 4u
#define ZRT_AES_GCM_TAG_MAX_SIZE 16u
#define ZRT_AES_GCM_TAG_DEFAULT_SIZE 16u
#define ZRT_AES_GCM_NONCE_DEFAULT_SIZE 12u
#define ZRT_AES_GCM_MAX_SIZE UINT64_C(68719476704) /* of one text */

/* Only Init and Clear write it, so threads may share it in between. */
typedef struct zaesgcm {
  zaes Cipher;
  uint8 Hash[ZRT_AES_BLOCK_SIZE];
  uint32 Guard;
  uint32 TagSize;
} zaesgcm;

/* All tags of this state have `iTagSize` bytes: 4, 8, or 12 to 16. */
ZRT_API bool zrtAesGcmInit(zaesgcm* pState, const void* pKey, size_t iKeySize, size_t iTagSize);
/* Wipes the state. NULL is ignored. */
ZRT_API void zrtAesGcmClear(zaesgcm* pState);
/* 0 on failure. */
ZRT_API size_t zrtAesGcmTagSize(const zaesgcm* pState);

ZRT_API bool zrtAesGcmEncrypt(const zaesgcm* pState, const void* pNonce, size_t iNonceSize,
                              const void* pAad, size_t iAadSize, const void* pPlain, size_t iSize,
                              void* pCipher, void* pTag);
ZRT_API ZRT_NODISCARD bool zrtAesGcmDecrypt(const zaesgcm* pState, const void* pNonce,
                                            size_t iNonceSize, const void* pAad, size_t iAadSize,
                                            const void* pCipher, size_t iSize, const void* pTag,
                                            void* pPlain);
ZRT_API bool zrtAesGcmSeal(const zaesgcm* pState, const void* pNonce, size_t iNonceSize,
                           const void* pAad, size_t iAadSize, const void* pPlain, size_t iSize,
                           void* pOutput, size_t iCapacity);
ZRT_API ZRT_NODISCARD bool zrtAesGcmOpen(const zaesgcm* pState, const void* pNonce,
                                         size_t iNonceSize, const void* pAad, size_t iAadSize,
                                         const void* pInput, size_t iInputSize, void* pPlain,
                                         size_t iCapacity);

/* GCM with the data as AAD and no text. */
ZRT_API bool zrtAesGmac(const zaesgcm* pState, const void* pNonce, size_t iNonceSize,
                        const void* pData, size_t iSize, void* pTag);
ZRT_API ZRT_NODISCARD bool zrtAesGmacVerify(const zaesgcm* pState, const void* pNonce,
                                            size_t iNonceSize, const void* pData, size_t iSize,
                                            const void* pTag);

/* ---- ChaCha20, Poly1305 and the two together (RFC 8439) ---- */

#define ZRT_CHACHA20_KEY_SIZE 32u
#define ZRT_CHACHA20_NONCE_SIZE 12u
#define ZRT_CHACHA20_BLOCK_SIZE 64u
#define ZRT_POLY1305_KEY_SIZE 32u
#define ZRT_POLY1305_TAG_SIZE 16u
#define ZRT_POLY1305_BLOCK_SIZE 16u
#define ZRT_CHACHA20_POLY1305_KEY_SIZE 32u
#define ZRT_CHACHA20_POLY1305_NONCE_SIZE 12u
#define ZRT_CHACHA20_POLY1305_TAG_SIZE 16u
#define ZRT_CHACHA20_POLY1305_OVERHEAD 16u
#define ZRT_CHACHA20_POLY1305_MAX_SIZE UINT64_C(274877906880) /* of one text */

/* XORs the input with the key stream from block `iCounter` on. RANGE if the counter would wrap. */
ZRT_API bool zrtChaCha20(const void* pKey, const void* pNonce, uint32 iCounter, const void* pInput,
                         void* pOutput, size_t iSize);

/* Belongs to one thread at a time. R and H are numbers in limbs of 26 bits. */
typedef struct zpoly1305 {
  uint32 R[5];
  uint32 H[5];
  uint32 Pad[4];
  uint8 Buffer[ZRT_POLY1305_BLOCK_SIZE];
  uint32 Guard;
  uint32 BufferSize;
} zpoly1305;

/* A key must authenticate one message only. Data and tag lie outside the state. */
ZRT_API bool zrtPoly1305Init(zpoly1305* pState, const void* pKey);
ZRT_API bool zrtPoly1305Update(zpoly1305* pState, const void* pData, size_t iSize);
ZRT_API bool zrtPoly1305Final(const zpoly1305* pState, void* pTag);
ZRT_API bool zrtPoly1305(const void* pKey, const void* pData, size_t iSize, void* pTag);

ZRT_API bool zrtChaCha20Poly1305Encrypt(const void* pKey, const void* pNonce, const void* pAad,
                                        size_t iAadSize, const void* pPlain, size_t iSize,
                                        void* pCipher, void* pTag);
ZRT_API ZRT_NODISCARD bool zrtChaCha20Poly1305Decrypt(const void* pKey, const void* pNonce,
                                                      const void* pAad, size_t iAadSize,
                                                      const void* pCipher, size_t iSize,
                                                      const void* pTag, void* pPlain);
ZRT_API bool zrtChaCha20Poly1305Seal(const void* pKey, const void* pNonce, const void* pAad,
                                     size_t iAadSize, const void* pPlain, size_t iSize,
                                     void* pOutput, size_t iCapacity);
ZRT_API ZRT_NODISCARD bool zrtChaCha20Poly1305Open(const void* pKey, const void* pNonce,
                                                   const void* pAad, size_t iAadSize,
                                                   const void* pInput, size_t iInputSize,
                                                   void* pPlain, size_t iCapacity);

#endif
