// The hashes and ciphers, with keys and texts as secrets.
#include "zrt/crypto.h"
#include "zrt/crypto/constant_time_testing.h"

using namespace zrt::test;

namespace {

// Long enough for whole batches of every algorithm, and a rest.
constexpr size_t kSize = 1100, kSealedSize = kSize + 16;
uint8 gKey[200], gText[kSize], gNonce[20], gSealed[kSealedSize], gOutput[kSize];

void hashes() {
  for (auto hash : {zrtMd5, zrtSha1, zrtSha224, zrtSha256, zrtSha384, zrtSha512, zrtSha512_256}) {
    require(hash(gText, kSize, gOutput));
  }
  // HMAC first hashes a key that is longer than the hash's block. 32 bytes stay below both block
  // sizes, 64 and 128, and 200 exceed both, so the two paths are run.
  for (size_t keySize : {32, 200}) {
    for (auto hmac : {zrtHmacSha256, zrtHmacSha384, zrtHmacSha512}) {
      require(hmac(gKey, keySize, gText, kSize, gOutput));
    }
  }
  for (auto hkdf : {zrtHkdfSha256, zrtHkdfSha384, zrtHkdfSha512}) {
    require(hkdf(gKey, 32, gText, 32, gNonce, 20, gOutput, 100));
  }
  for (auto pbkdf2 : {zrtPbkdf2Sha256, zrtPbkdf2Sha384, zrtPbkdf2Sha512}) {
    require(pbkdf2(gKey, 10, gNonce, 20, 3, gOutput, 100));
  }
  require(zrtConstTimeEqual(gKey, gText, 33));
}

// `key` stands for the arguments before the additional data.
void sealAndOpen(auto seal, auto open, auto... key) {
  for (size_t size : {size_t{70}, kSize}) {
    require(seal(key..., gText, 21, gText, size, gSealed, kSealedSize));
    require(open(key..., gText, 21, gSealed, size + 16, gOutput, kSize));
    gSealed[0] ^= 1;
    require(!open(key..., gText, 21, gSealed, size + 16, gOutput, kSize));
  }
}

void ciphers() {
  for (size_t keySize : {16, 24, 32}) {
    zaesgcm gcm;
    require(zrtAesGcmInit(&gcm, gKey, keySize, 16));
    require(zrtAesEncrypt(&gcm.Cipher, gText, gOutput) &&
            zrtAesDecrypt(&gcm.Cipher, gText, gOutput));
    // GCM uses a nonce of 12 bytes directly and hashes one of another length, so both derivations
    // run.
    for (size_t nonceSize : {12, 20})
      sealAndOpen(zrtAesGcmSeal, zrtAesGcmOpen, &gcm, gNonce, nonceSize);
  }
  require(zrtPoly1305(gKey, gText, kSize, gOutput));
  sealAndOpen(zrtChaCha20Poly1305Seal, zrtChaCha20Poly1305Open, gKey, gNonce);
}

}  // namespace

// The marks must be set before the probe runs. gNonce stays unmarked, as nonces are public; gText
// also serves as the additional data.
int main() {
  markSecret(gKey, sizeof gKey);
  markSecret(gText, sizeof gText);
  return probeConstantTime([] {
    hashes();
    ciphers();
  });
}
