// RSA keys for tests and probes, made with OpenSSL's big numbers.
#pragma once

#include <openssl/bn.h>

#include <string>
#include <vector>

#include "zrt/crypto_rsa.h"

namespace zrt::test::keys {

// A key as big-endian byte strings, with empty ones for parts that are absent.
struct RsaKey {
  // p and q are products of primes of the given bit lengths. RSA needs no more of them, and the
  // largest keys are ready at once that way.
  static RsaKey generate(const std::vector<int>& pBits, const std::vector<int>& qBits) {
    // Numbers taken from the context live until BN_CTX_end, so `text` has to copy them into
    // strings before that.
    BN_CTX* context = BN_CTX_new();
    BN_CTX_start(context);
    auto number = [&](BN_ULONG value = 1) {
      BIGNUM* result = BN_CTX_get(context);
      BN_set_word(result, value);
      return result;
    };
    auto text = [](const BIGNUM* value) {
      std::string result(BN_num_bytes(value), 0);
      BN_bn2bin(value, reinterpret_cast<uint8*>(result.data()));
      return result;
    };
    BIGNUM *p = number(), *q = number(), *pOrder = number(), *qOrder = number(), *t = number();
    auto build = [&](BIGNUM* product, BIGNUM* order, const std::vector<int>& lengths) {
      for (int bits : lengths) {
        // A prime that is 1 modulo 65537 would make its order a multiple of e, which would then
        // have no inverse. Such a prime is drawn again.
        do {
          BN_generate_prime_ex(t, bits, 0, nullptr, nullptr, nullptr);
        } while (BN_mod_word(t, 65537) == 1);
        BN_mul(product, product, t, context);
        // The prime has been multiplied into the product by now, so `t` can be reduced to its
        // order in place.
        BN_sub_word(t, 1);
        BN_mul(order, order, t, context);
      }
    };
    build(p, pOrder, pBits);
    build(q, qOrder, qBits);
    auto inverse = [&](BIGNUM* value, BIGNUM* modulus) {
      return text(BN_mod_inverse(number(), value, modulus, context));
    };
    BIGNUM *e = number(65537), *n = number();
    BN_mul(n, p, q, context);
    // `t` is reused for the order of the whole modulus, from which d is derived.
    BN_mul(t, pOrder, qOrder, context);
    RsaKey key = {text(n),
                  text(e),
                  inverse(e, t),
                  text(p),
                  text(q),
                  inverse(e, pOrder),
                  inverse(e, qOrder),
                  inverse(q, p)};
    BN_CTX_end(context);
    BN_CTX_free(context);
    return key;
  }

  RsaKey withoutPrimes() const { return {n, e, d}; }

  // The result points into this key's strings, so it is valid only while the key lives unchanged.
  // Empty parts become null pointers of size zero.
  zrsaprivatekey view() const {
    auto at = [](const std::string& value) { return value.empty() ? nullptr : value.data(); };
    return {{at(n), n.size(), at(e), e.size()},
            at(d),
            d.size(),
            at(p),
            p.size(),
            at(q),
            q.size(),
            at(dp),
            dp.size(),
            at(dq),
            dq.size(),
            at(coefficient),
            coefficient.size()};
  }

  std::string n, e, d, p, q, dp, dq, coefficient;
};

}  // namespace zrt::test::keys
