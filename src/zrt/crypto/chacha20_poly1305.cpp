// The authenticated cipher of RFC 8439: block 0 of the key stream keys Poly1305, and the blocks
// after it encrypt the text.
#include "zrt/crypto/aead.h"
#include "zrt/crypto/blocks.h"
#include "zrt/crypto_cipher.h"

namespace zrt::crypto {
namespace {

constexpr size_t kNonceSize = ZRT_CHACHA20_POLY1305_NONCE_SIZE;
constexpr size_t kTagSize = ZRT_CHACHA20_POLY1305_TAG_SIZE;
constexpr cstr kOpen = "chacha20-poly1305-open";

bool checkCall(const void* key, const AeadCall& call) {
  if (!key || call.incomplete()) return fail(ZERR_ARGUMENT);
  if (call.input.size > ZRT_CHACHA20_POLY1305_MAX_SIZE) return failSizeOverflow();
  return !call.overlapsWrongly({key, ZRT_CHACHA20_POLY1305_KEY_SIZE}) || fail(ZERR_ARGUMENT);
}

// The ciphertext is passed separately because `call.input` is the plain text when encrypting.
void computeTag(const void* key, const AeadCall& call, Region ciphertext, void* tag) {
  SecretBytes<ZRT_POLY1305_KEY_SIZE> oneTimeKey{};
  // Encrypting zeros in place gives the key stream itself, here the start of block 0, which is
  // used for no text since that starts at counter 1.
  zrtChaCha20(key, call.nonce.data, 0, oneTimeKey.data(), oneTimeKey.data(), oneTimeKey.size());
  Secret<zpoly1305> mac;
  zrtPoly1305Init(&mac, oneTimeKey.data());
  // Two 64-bit byte counts fill exactly one block, and tie the tag to where the associated data
  // ends and the ciphertext begins.
  const uint64 sizes[] = {call.aad.size, ciphertext.size};
  // Each piece is padded by itself: 12 bytes of `aad` and 20 of ciphertext become 16 and 32, and
  // with the sizes the tag covers 64 bytes. An empty piece adds nothing.
  forPaddedBlocks({call.aad, ciphertext, Region::of(&sizes)}, [&](cbytes blocks, size_t count) {
    zrtPoly1305Update(&mac, blocks, count * ZRT_POLY1305_BLOCK_SIZE);
  });
  zrtPoly1305Final(&mac, tag);
}

}  // namespace
}  // namespace zrt::crypto

using namespace zrt;
using namespace zrt::crypto;

bool zrtChaCha20Poly1305Encrypt(const void* key, const void* nonce, const void* aad, size_t aadSize,
                                const void* plain, size_t size, void* cipher, void* tag) {
  const AeadCall call{{nonce, kNonceSize}, {aad, aadSize}, {plain, size}, cipher, {tag, kTagSize}};
  if (!checkCall(key, call) || !zrtChaCha20(key, nonce, 1, plain, cipher, size)) return false;
  // The tag covers the ciphertext, so it can be computed only once that has been written to
  // `cipher`.
  computeTag(key, call, call.outputRegion(), tag);
  return true;
}

bool zrtChaCha20Poly1305Decrypt(const void* key, const void* nonce, const void* aad, size_t aadSize,
                                const void* cipher, size_t size, const void* tag, void* plain) {
  const AeadCall call{{nonce, kNonceSize}, {aad, aadSize}, {cipher, size}, plain, {tag, kTagSize}};
  if (!checkCall(key, call)) return false;
  SecretBytes<kTagSize> expected;
  // The tag is compared before decrypting, so `plain` stays unwritten when it doesn't match. In
  // place, decrypting first would also overwrite the ciphertext that the tag is computed from.
  computeTag(key, call, call.input, expected.data());
  if (!equalSecrets(expected.data(), tag, kTagSize)) return failAuthentication(kOpen);
  return zrtChaCha20(key, nonce, 1, cipher, plain, size);
}

bool zrtChaCha20Poly1305Seal(const void* key, const void* nonce, const void* aad, size_t aadSize,
                             const void* plain, size_t size, void* output, size_t capacity) {
  // The tag directly follows the ciphertext: 100 bytes of text make 116 of output, with the tag at
  // offset 100.
  return checkSeal(size, kTagSize, {output, capacity}) &&
         zrtChaCha20Poly1305Encrypt(key, nonce, aad, aadSize, plain, size, output,
                                    static_cast<bytes>(output) + size);
}

bool zrtChaCha20Poly1305Open(const void* key, const void* nonce, const void* aad, size_t aadSize,
                             const void* input, size_t inputSize, void* plain, size_t capacity) {
  // This must come before the subtraction, which would wrap for an input shorter than a tag.
  if (!checkOpen({input, inputSize}, kTagSize, {plain, capacity}, kOpen)) return false;
  const size_t size = inputSize - kTagSize;
  return zrtChaCha20Poly1305Decrypt(key, nonce, aad, aadSize, input, size,
                                    static_cast<cbytes>(input) + size, plain);
}
