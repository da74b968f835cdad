// Galois/Counter Mode (NIST SP 800-38D). Hashing and counter mode are two passes over the text,
// because a decryption may write nothing before it has seen the tag.
#include "zrt/crypto/aead.h"
#include "zrt/crypto/aes.h"
#include "zrt/crypto/ghash.h"

namespace zrt::crypto {
namespace {

constexpr uint32 kGuard = guardOf("AGCM");
constexpr cstr kOpen = "aes-gcm-open";
// The largest size whose bit count still fits in 64 bits.
constexpr size_t kMaxHashedSize = UINT64_MAX / 8;  // GHASH counts bits.

bool isTagSize(size_t size) { return size == 4 || size == 8 || (size >= 12 && size <= 16); }

// Has to pass before an AeadCall is built, since the tag's region takes its size from the state.
bool checkState(const zaesgcm* state) {
  return (state && state->Guard == kGuard && isTagSize(state->TagSize)) || fail(ZERR_STATE);
}

bool checkCall(const zaesgcm& state, const AeadCall& call) {
  if (call.nonce.size == 0) return fail(ZERR_ARGUMENT);
  if (call.nonce.size > kMaxHashedSize || call.aad.size > kMaxHashedSize ||
      call.input.size > ZRT_AES_GCM_MAX_SIZE) {
    return failSizeOverflow();
  }
  const Region key = Region::of(&state);
  // overlapsWrongly compares the key only with the output and the tag, so the regions that are
  // merely read are added here.
  if (call.incomplete() || call.overlapsWrongly(key) ||
      key.overlapsAny({call.nonce, call.aad, call.input})) {
    return fail(ZERR_ARGUMENT);
  }
  return checkAes(state.Cipher);
}

// The two passes of one checked call.
class Gcm {
 public:
  // `counter_` is declared after the two references because firstCounter reads both, and members
  // are initialised in the order of their declaration.
  Gcm(const zaesgcm& state, const AeadCall& call)
      : state_(state), call_(call), counter_(firstCounter()) {}
  ~Gcm() {
    wipe(counter_);
    wipe(tag_);
  }

  // Counter mode starts with the block after `counter_`, which leaves the encryption of `counter_`
  // itself for the tag.
  void crypt() const {
    backendOf(state_.Cipher).counterMode(state_.Cipher, counter_, call_.input, call_.output);
  }

  // The tag is the hash of the additional data and the ciphertext, XORed with the encrypted first
  // counter. The pointer leads into this object and is valid only as long as it lives. All 16
  // bytes are computed, and callers use the first TagSize of them.
  cbytes tagOf(Region ciphertext) {
    storeBig(tag_, counter_);
    backendOf(state_.Cipher).encrypt(state_.Cipher, tag_, tag_);
    const uint128 hash = ghash(state_, call_.aad, ciphertext);
    storeBig(tag_, hash ^ loadBig<uint128>(tag_));
    return tag_;
  }

 private:
  uint128 firstCounter() const {
    // Only the default size leaves room for a counter beside the nonce. Others are hashed down to
    // one block.
    if (call_.nonce.size != ZRT_AES_GCM_NONCE_DEFAULT_SIZE) return ghash(state_, {}, call_.nonce);
    cbytes nonce = call_.nonce.begin();
    // The 12 bytes fill the upper 96 bits and the count starts at 1, so the text is encrypted from
    // 2 on.
    return uint128{loadBig<uint64>(nonce)} << 64 | uint64{loadBig<uint32>(nonce + 8)} << 32 | 1;
  }

  const zaesgcm& state_;
  const AeadCall& call_;
  uint128 counter_;
  uint8 tag_[ZRT_AES_BLOCK_SIZE];
};

}  // namespace
}  // namespace zrt::crypto

using namespace zrt;
using namespace zrt::crypto;

bool zrtAesGcmInit(zaesgcm* state, const void* key, size_t keySize, size_t tagSize) {
  if (!state || !isTagSize(tagSize)) return fail(ZERR_ARGUMENT);
  // Also checks the key and its size. A refusal changes nothing, so a state that was already set
  // up keeps working.
  if (!zrtAesInit(&state->Cipher, key, keySize)) return false;
  constexpr uint8 kZeros[ZRT_AES_BLOCK_SIZE] = {};
  // GHASH's key is the encryption of a block of zeros, so the cipher must be ready by now.
  backendOf(state->Cipher).encrypt(state->Cipher, kZeros, state->Hash);
  state->Guard = kGuard;
  state->TagSize = tagSize;
  return true;
}

void zrtAesGcmClear(zaesgcm* state) {
  if (state) wipe(*state);
}

size_t zrtAesGcmTagSize(const zaesgcm* state) {
  // A valid state never has a tag size of 0, so 0 clearly means failure.
  return checkState(state) && checkAes(state->Cipher) ? state->TagSize : 0;
}

bool zrtAesGcmEncrypt(const zaesgcm* state, const void* nonce, size_t nonceSize, const void* aad,
                      size_t aadSize, const void* plain, size_t size, void* cipher, void* tag) {
  if (!checkState(state)) return false;
  const AeadCall call{
      {nonce, nonceSize}, {aad, aadSize}, {plain, size}, cipher, {tag, state->TagSize}};
  if (!checkCall(*state, call)) return false;
  Gcm gcm(*state, call);
  // Goes before the tag, which covers the ciphertext and so needs the finished output.
  gcm.crypt();
  std::memcpy(tag, gcm.tagOf(call.outputRegion()), call.tag.size);
  return true;
}

bool zrtAesGcmDecrypt(const zaesgcm* state, const void* nonce, size_t nonceSize, const void* aad,
                      size_t aadSize, const void* cipher, size_t size, const void* tag,
                      void* plain) {
  if (!checkState(state)) return false;
  const AeadCall call{
      {nonce, nonceSize}, {aad, aadSize}, {cipher, size}, plain, {tag, state->TagSize}};
  if (!checkCall(*state, call)) return false;
  Gcm gcm(*state, call);
  // The tag is checked against the input before crypt writes a byte. With a wrong tag `plain`
  // stays as it was, and when decrypting in place the ciphertext is still whole for the hash.
  if (!equalSecrets(gcm.tagOf(call.input), tag, call.tag.size)) return failAuthentication(kOpen);
  gcm.crypt();
  return true;
}

bool zrtAesGcmSeal(const zaesgcm* state, const void* nonce, size_t nonceSize, const void* aad,
                   size_t aadSize, const void* plain, size_t size, void* output, size_t capacity) {
  // The order matters: the state gives the tag size, and checkSeal makes sure that the output is
  // not null and has room for the tag behind the text. For 20 bytes and a 16-byte tag, 36 are
  // needed.
  return checkState(state) && checkSeal(size, state->TagSize, {output, capacity}) &&
         zrtAesGcmEncrypt(state, nonce, nonceSize, aad, aadSize, plain, size, output,
                          static_cast<bytes>(output) + size);
}

bool zrtAesGcmOpen(const zaesgcm* state, const void* nonce, size_t nonceSize, const void* aad,
                   size_t aadSize, const void* input, size_t inputSize, void* plain,
                   size_t capacity) {
  if (!checkState(state) ||
      !checkOpen({input, inputSize}, state->TagSize, {plain, capacity}, kOpen))
    return false;
  // Can't wrap around, as checkOpen has refused inputs shorter than the tag. 36 bytes with a
  // 16-byte tag leave 20 of text.
  const size_t size = inputSize - state->TagSize;
  return zrtAesGcmDecrypt(state, nonce, nonceSize, aad, aadSize, input, size,
                          static_cast<cbytes>(input) + size, plain);
}

// The data goes in as additional data beside an empty text, so it is authenticated but not
// encrypted. The nonce is still required.
bool zrtAesGmac(const zaesgcm* state, const void* nonce, size_t nonceSize, const void* data,
                size_t size, void* tag) {
  return zrtAesGcmEncrypt(state, nonce, nonceSize, data, size, nullptr, 0, nullptr, tag);
}

bool zrtAesGmacVerify(const zaesgcm* state, const void* nonce, size_t nonceSize, const void* data,
                      size_t size, const void* tag) {
  // With an empty text there is nothing to write, and only the comparison of the tags remains.
  return zrtAesGcmDecrypt(state, nonce, nonceSize, data, size, nullptr, 0, tag, nullptr);
}
