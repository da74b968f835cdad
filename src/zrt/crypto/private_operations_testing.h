// Every operation on a private key, for the checks that none gives its secrets away.
#pragma once

#include <functional>

#include "zrt/crypto.h"
#include "zrt/crypto/rsa_testing.h"

namespace zrt::test::keys {

// Tells `markSecret(data, size)` where the secrets are, and then calls `run(name, operation)`.
void forEachPrivateOperation(auto markSecret, auto run) {
  RsaKey rsa = RsaKey::generate({512}, {512});
  // Two zero bytes in front keep the value but can make it longer than the prime, so that
  // `shorten` has to test and drop secret bytes.
  rsa.dp.insert(0, 2, 0);
  uint8 secret[128], out[128], p256[65], p384[97], anything[64];
  std::fill_n(secret, sizeof secret, 0x42);
  std::fill_n(anything, sizeof anything, 7);
  // The peers' points come from another scalar before anything is marked, so they stay public.
  zrtP256Public(anything, p256);
  zrtP384Public(anything, p384);

  markSecret(secret, sizeof secret);
  for (std::string* value : {&rsa.d, &rsa.p, &rsa.q, &rsa.dp, &rsa.dq, &rsa.coefficient}) {
    markSecret(value->data(), value->size());
  }
  // With no CRT values, `prepare` takes its `present == 0` branch and `raiseWhole` uses d itself.
  RsaKey slow = rsa.withoutPrimes();
  zrsaprivatekey withPrimes = rsa.view(), withoutPrimes = slow.view();
  zed25519key expanded;
  constexpr auto kHash = ZCRYPTO_HASH_SHA256;
  size_t size;

// The call's text becomes its name. The lambda refers to locals here, so `run` must not keep it
// past this function.
#define RUN(call) run(#call, std::function<bool()>([&] { return call; }))
  RUN(zrtRsaPublic(&withPrimes.Public, secret, 128, out));
  RUN(zrtRsaPrivate(&withPrimes, secret, 128, out));
  RUN(zrtRsaPrivate(&withoutPrimes, secret, 128, out));
  RUN(zrtRsaPkcs1Sign(&withPrimes, kHash, secret, out));
  RUN(zrtRsaPssSign(&withPrimes, kHash, kHash, secret, out));
  RUN(zrtP256Public(secret, out));
  RUN(zrtP384Public(secret, out));
  RUN(zrtP256Multiply(secret, p256, out));
  RUN(zrtP384Multiply(secret, p384, out));
  RUN(zrtP256Shared(secret, p256, out));
  RUN(zrtP384Shared(secret, p384, out));
  RUN(zrtEcdsaP256SignDer(kHash, secret, secret, out, sizeof out, &size));
  RUN(zrtEcdsaP384SignDer(ZCRYPTO_HASH_SHA512, secret, secret, out, sizeof out, &size));
  RUN(zrtX25519(secret, secret, out));
  RUN(zrtX448(secret, secret, out));
  RUN(zrtX25519Public(secret, out));
  RUN(zrtX448Public(secret, out));
  // Any bytes serve as a coordinate on these curves, so the unmarked filler can be the peer's key.
  RUN(zrtX25519Shared(secret, anything, out));
  RUN(zrtX448Shared(secret, anything, out));
  RUN(zrtEd25519KeyInit(&expanded, secret));
  // Reads the key that the operation before has expanded, so `run` must call them in order.
  RUN(zrtEd25519SignKey(&expanded, secret, sizeof secret, out));
#undef RUN
}

}  // namespace zrt::test::keys
