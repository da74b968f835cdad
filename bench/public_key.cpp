// Key agreement and signatures beside OpenSSL's, called as `openssl speed` calls them: with keys
// and contexts that are set up once.
#include <openssl/ec.h>
#include <openssl/evp.h>
#include <openssl/rsa.h>

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <ctime>
#include <vector>

#include "zrt/crypto.h"

namespace {

// Times zrt's key agreement, signing and verifying against OpenSSL's and prints a row for each
// operation: the best microseconds of both sides and their ratio. The functions from agreement to
// rsa build keys and contexts first, then hand compare two lambdas, which microseconds runs and
// times. An operation reports success as 1, and any other result aborts the run. Signing has to be
// compared before verifying, because the verify lambdas read the signatures and sizes that signing
// left behind.
const uint8 kDigest[32] = {1, 2, 3};

// By the thread's own processor time, which other work on the machine disturbs least.
double threadSeconds() {
  timespec now;
  clock_gettime(CLOCK_THREAD_CPUTIME_ID, &now);
  return now.tv_sec + now.tv_nsec * 1e-9;
}

// Returns the mean of 20 calls: if they take 0.001 s together, the result is 50.
double microseconds(auto operation) {
  constexpr int kCalls = 20;
  double start = threadSeconds();
  for (int i = 0; i < kCalls; i++) {
    // A call that fails may return early and would look fast, so no time is taken from one.
    if (operation() != 1) std::abort();
  }
  return (threadSeconds() - start) / kCalls * 1e6;
}

// The sides alternate for 30 rounds and the lowest mean of each counts, so a disturbed round drops
// out. A last column above 1 means that ours is faster.
void compare(const char* name, auto ours, auto theirs) {
  double ourBest = 1e9, theirBest = 1e9;
  for (int round = 0; round < 30; round++) {
    ourBest = std::min(ourBest, microseconds(ours));
    theirBest = std::min(theirBest, microseconds(theirs));
  }
  std::printf("%-16s %10.1f %10.1f %8.2f\n", name, ourBest, theirBest, theirBest / ourBest);
}

EVP_PKEY_CTX* contextOf(EVP_PKEY* key, int (*init)(EVP_PKEY_CTX*)) {
  EVP_PKEY_CTX* context = EVP_PKEY_CTX_new(key, nullptr);
  init(context);
  return context;
}

void agreement(const char* name, EVP_PKEY* key, auto keyPair, auto shared) {
  // Sized for the largest curve in main: 56 bytes for X448 secrets, and 97 for an uncompressed
  // P-384 point, which is 1 + 2 * 48.
  uint8 secret[56], point[97], out[56];
  keyPair(secret, point);
  EVP_PKEY_CTX* context = contextOf(key, EVP_PKEY_derive_init);
  // Each side agrees with its own public half, so one key pair is enough.
  EVP_PKEY_derive_set_peer(context, key);
  size_t size;
  // EVP_PKEY_derive reads size as the room in out and overwrites it with the secret's length, so
  // it is set again for each call.
  compare(
      name, [&] { return shared(secret, point, out); },
      [&] { return EVP_PKEY_derive(context, out, &(size = sizeof out)); });
}

void ecdsa() {
  // 72 is the longest DER signature for P-256: 2 bytes of sequence header and two integers of 2 +
  // 33 bytes.
  uint8 secret[32], point[65], ours[72], theirs[72];
  size_t ourSize, theirSize;
  zrtP256KeyPair(secret, point);
  EVP_PKEY* key = EVP_EC_gen("P-256");
  EVP_PKEY_CTX* signing = contextOf(key, EVP_PKEY_sign_init);
  EVP_PKEY_CTX* verifying = contextOf(key, EVP_PKEY_verify_init);
  compare(
      "P-256 sign",
      [&] { return zrtEcdsaP256SignDer(ZCRYPTO_HASH_SHA256, kDigest, secret, ours, 72, &ourSize); },
      [&] { return EVP_PKEY_sign(signing, theirs, &(theirSize = 72), kDigest, 32); });
  compare(
      "P-256 verify", [&] { return zrtEcdsaP256VerifyDer(kDigest, 32, ours, ourSize, point); },
      [&] { return EVP_PKEY_verify(verifying, theirs, theirSize, kDigest, 32); });
}

void ed25519() {
  zed25519key key;
  // Both sides build the same key from the same 32 bytes, so either can verify what the shared
  // signature buffer holds, whichever wrote it last.
  zrtEd25519KeyInit(&key, kDigest);
  EVP_PKEY* peer = EVP_PKEY_new_raw_private_key(EVP_PKEY_ED25519, nullptr, kDigest, 32);
  EVP_MD_CTX *signing = EVP_MD_CTX_new(), *verifying = EVP_MD_CTX_new();
  EVP_DigestSignInit(signing, nullptr, nullptr, nullptr, peer);
  EVP_DigestVerifyInit(verifying, nullptr, nullptr, nullptr, peer);
  uint8 signature[64];
  size_t size = sizeof signature;
  compare(
      "Ed25519 sign", [&] { return zrtEd25519SignKey(&key, kDigest, 32, signature); },
      [&] { return EVP_DigestSign(signing, signature, &size, kDigest, 32); });
  compare(
      "Ed25519 verify", [&] { return zrtEd25519Verify(key.Public, kDigest, 32, signature); },
      [&] { return EVP_DigestVerify(verifying, signature, size, kDigest, 32); });
}

void rsa() {
  EVP_PKEY* peer = EVP_RSA_gen(2048);
  // Gives a big-endian number without leading zeros, so 65537 becomes the three bytes 1, 0, 1.
  auto number = [&](const char* name) {
    BIGNUM* value = nullptr;
    EVP_PKEY_get_bn_param(peer, name, &value);
    std::vector<uint8> data(BN_num_bytes(value));
    BN_bn2bin(value, data.data());
    return data;
  };
  auto n = number("n"), e = number("e"), p = number("rsa-factor1"), q = number("rsa-factor2"),
       dp = number("rsa-exponent1"), dq = number("rsa-exponent2"),
       inverse = number("rsa-coefficient1");
  // The key points into the vectors above, which must outlive it. The primes, their exponents and
  // the coefficient are what signing by the Chinese remainder theorem needs.
  zrsaprivatekey key = {{n.data(), n.size(), e.data(), e.size()},
                        nullptr,
                        0,
                        p.data(),
                        p.size(),
                        q.data(),
                        q.size(),
                        dp.data(),
                        dp.size(),
                        dq.data(),
                        dq.size(),
                        inverse.data(),
                        inverse.size()};
  EVP_PKEY_CTX* signing = contextOf(peer, EVP_PKEY_sign_init);
  EVP_PKEY_CTX* verifying = contextOf(peer, EVP_PKEY_verify_init);
  // Makes OpenSSL wrap the bare digest with the name of its hash, as PKCS #1 v1.5 signatures
  // require.
  for (EVP_PKEY_CTX* context : {signing, verifying})
    EVP_PKEY_CTX_set_signature_md(context, EVP_sha256());
  uint8 signature[256];
  size_t size = sizeof signature;
  compare(
      "RSA-2048 sign",
      [&] { return zrtRsaPkcs1Sign(&key, ZCRYPTO_HASH_SHA256, kDigest, signature); },
      [&] { return EVP_PKEY_sign(signing, signature, &size, kDigest, 32); });
  compare(
      "RSA-2048 verify",
      [&] { return zrtRsaPkcs1Verify(&key.Public, ZCRYPTO_HASH_SHA256, kDigest, signature, size); },
      [&] { return EVP_PKEY_verify(verifying, signature, size, kDigest, 32); });
}

}  // namespace

int main() {
  std::printf("%-16s %10s %10s %8s\n", "microseconds", "zrt", "OpenSSL", "speed");
  agreement("X25519", EVP_PKEY_Q_keygen(nullptr, nullptr, "X25519"), zrtX25519KeyPair,
            zrtX25519Shared);
  agreement("X448", EVP_PKEY_Q_keygen(nullptr, nullptr, "X448"), zrtX448KeyPair, zrtX448Shared);
  agreement("P-256 ECDH", EVP_EC_gen("P-256"), zrtP256KeyPair, zrtP256Shared);
  agreement("P-384 ECDH", EVP_EC_gen("P-384"), zrtP384KeyPair, zrtP384Shared);
  ecdsa();
  ed25519();
  rsa();
}
