// What protects a TLS record, beside OpenSSL's libcrypto. Each operation is a whole message with a
// record's 5 bytes of additional data, under a key that is already set up.
#include "zrt/crypto.h"

#include <openssl/evp.h>

#include <cstdio>
#include <ctime>

#include "measure.h"

namespace {

constexpr size_t kAadSize = 5, kTagSize = 16;
uint8 gKey[32], gNonce[12], gAad[kAadSize], gInput[16384], gOutput[sizeof gInput + kTagSize];

// By processor time, which other programs on the machine don't add to.
double gigabytesPerSecond(size_t size, auto& work) {
  constexpr size_t kTotal = 32 << 20;
  const std::clock_t start = std::clock();
  for (size_t done = 0; done < kTotal; done += size) work(size);
  bench::keep(gOutput);
  return kTotal / 1e9 / (double(std::clock() - start) / CLOCKS_PER_SEC);
}

void compare(const char* name, auto ours, auto theirs) {
  for (size_t size : {1024, 16384}) {
    double our = 0, their = 0;
    for (int round = 0; round < 15; round++) {
      our = std::max(our, gigabytesPerSecond(size, ours));
      their = std::max(their, gigabytesPerSecond(size, theirs));
    }
    std::printf("%-18s %6zu %8.2f %8.2f %6.2f\n", name, size, our, their, our / their);
  }
}

void compareSeal(const char* name, const EVP_CIPHER* cipher, auto ours) {
  EVP_CIPHER_CTX* context = EVP_CIPHER_CTX_new();
  EVP_EncryptInit_ex2(context, cipher, gKey, gNonce, nullptr);
  compare(name, ours, [&](size_t size) {
    int written;
    EVP_EncryptInit_ex2(context, nullptr, nullptr, gNonce, nullptr);
    EVP_EncryptUpdate(context, nullptr, &written, gAad, kAadSize);
    EVP_EncryptUpdate(context, gOutput, &written, gInput, size);
    EVP_EncryptFinal_ex(context, gOutput + size, &written);
    EVP_CIPHER_CTX_ctrl(context, EVP_CTRL_AEAD_GET_TAG, kTagSize, gOutput + size);
  });
  EVP_CIPHER_CTX_free(context);
}

}  // namespace

int main() {
  std::printf("%-18s %6s %8s %8s %6s\n", "GB/s", "bytes", "zrt", "OpenSSL", "ratio");

  EVP_MD* sha256 = EVP_MD_fetch(nullptr, "SHA256", nullptr);
  compare(
      "SHA-256", [](size_t size) { zrtSha256(gInput, size, gOutput); },
      [&](size_t size) { EVP_Digest(gInput, size, gOutput, nullptr, sha256, nullptr); });
  EVP_MD_free(sha256);

  zaesgcm gcm;
  zrtAesGcmInit(&gcm, gKey, ZRT_AES128_KEY_SIZE, kTagSize);
  compareSeal("AES-128-GCM", EVP_aes_128_gcm(), [&](size_t size) {
    zrtAesGcmSeal(&gcm, gNonce, sizeof gNonce, gAad, kAadSize, gInput, size, gOutput,
                  sizeof gOutput);
  });
  compareSeal("ChaCha20-Poly1305", EVP_chacha20_poly1305(), [](size_t size) {
    zrtChaCha20Poly1305Seal(gKey, gNonce, gAad, kAadSize, gInput, size, gOutput, sizeof gOutput);
  });
}
