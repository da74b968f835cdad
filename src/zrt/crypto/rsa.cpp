// The raw RSA operations and the checks of their keys.
//
// The private operation never exponentiates the caller's number c, but c r^e for a random r. The
// usual way back from there is a division by r. This one needs none, because r^(e d) = r:
//
//   c^d = (c r^e)^(d - 1) * c r^(e - 1)
//
// Its result leaves only after the public exponent has turned it back into c. So a wrong key or a
// fault in one half of the computation can't release a number that would factor the modulus.
#include "zrt/crypto/rsa.h"

#include "zrt/crypto/big_modulus.h"
#include "zrt/crypto/private_key.h"

namespace zrt::crypto {
namespace {

constexpr size_t kMaxLimbs = limbs::countFor(ZRT_RSA_MAX_MODULUS_SIZE);
constexpr size_t kMaxCrtValueSize = ZRT_RSA_MAX_MODULUS_SIZE / 2 + 1;  // With DER's sign byte.
constexpr int kMaxBlindingDraws = 64;

// More stack than each operation uses. private_key_test.cpp checks that it is.
constexpr size_t kPublicStackDepth = 8 << 10;
constexpr size_t kPrivateStackDepth = 24 << 10;

using Modulus = BigModulus<kMaxLimbs>;
using Number = Modulus::Number;
using Prime = BigModulus<kMaxLimbs / 2>;
using Half = Prime::Number;

ByteSpan spanOf(const void* data, size_t size) { return {static_cast<cbytes>(data), size}; }
ByteSpan modulusOf(const zrsapublickey& key) { return spanOf(key.Modulus, key.ModulusSize); }
ByteSpan exponentOf(const zrsapublickey& key) { return spanOf(key.Exponent, key.ExponentSize); }

// ---- The form of keys. Of a secret value these reveal only their verdict. ----

bool isZero(ByteSpan number) {
  uint8 any = 0;
  for (uint8 byte : number) any |= byte;
  return declassified(maskIfZero(any));
}

// Odd and at least 3.
bool isExponent(ByteSpan number) {
  if (number.empty()) return false;
  uint8 upperBits = number.back() >> 1;
  for (uint8 byte : number.first(number.size() - 1)) upperBits |= byte;
  return declassified(~maskIfZero(upperBits) & number.back() & 1);
}

// Drops leading zero bytes until the number has at most `size`. False if they aren't zero.
bool shorten(ByteSpan& number, size_t size) {
  if (number.size() <= size) return true;
  ByteSpan excess = number.first(number.size() - size);
  number = number.last(size);
  return isZero(excess);
}

// For the primes, whose length is no secret.
ByteSpan withoutLeadingZeros(ByteSpan number) {
  while (!number.empty() && isZero(number.first(1))) number = number.subspan(1);
  return number;
}

// The private half of a key whose public half is valid.
class PrivateKey {
 public:
  explicit PrivateKey(const zrsaprivatekey& key)
      : modulusSize_(key.Public.ModulusSize),
        d_(take(key.PrivateExponent, key.PrivateExponentSize)),
        p_(take(key.Prime1, key.Prime1Size)),
        q_(take(key.Prime2, key.Prime2Size)),
        dp_(take(key.Exponent1, key.Exponent1Size)),
        dq_(take(key.Exponent2, key.Exponent2Size)),
        coefficient_(take(key.Coefficient, key.CoefficientSize)) {}

  // Checks the values, and drops their surplus zero bytes. Whether the exponents and the
  // coefficient are the right ones shows only in the result.
  bool prepare(const Modulus& n) {
    size_t present = 0;
    for (ByteSpan value : {p_, q_, dp_, dq_, coefficient_}) {
      if (value.size() > kMaxCrtValueSize) return false;
      present += !value.empty();
    }
    if (!paired_) return false;
    if (present == 0) return d_.size() <= modulusSize_ && isExponent(d_);
    p_ = withoutLeadingZeros(p_);
    q_ = withoutLeadingZeros(q_);
    return present == 5 && std::max(p_.size(), q_.size()) <= primeSize() &&
           shorten(dp_, p_.size()) && shorten(dq_, q_.size()) && shorten(coefficient_, p_.size()) &&
           isExponent(dp_) && isExponent(dq_) && factorsFit(n);
  }

  // x becomes x^(d - 1), in Montgomery's form before and after.
  void raiseToOneLess(const Modulus& n, Number& x) const {
    if (p_.empty()) return raiseWhole(n, x);
    n.leave(x);
    raiseByHalves(x);
    n.enter(x);
  }

 private:
  ByteSpan take(const void* data, size_t size) {
    if ((data != nullptr) == (size != 0)) return spanOf(data, size);
    paired_ = false;
    return {};
  }

  size_t primeSize() const { return (modulusSize_ + 1) / 2; }
  size_t primeLimbs() const { return limbs::countFor(primeSize()); }

  // As the modulus is odd and neither factor is longer than half of it, both are odd and large.
  [[gnu::noinline]] bool factorsFit(const Modulus& n) const {
    Half p(p_), q(q_), coefficient(coefficient_);
    Number product;
    limbs::multiply(product.limb, p.limb, q.limb, primeLimbs());
    return declassified(product.isEqual(n.value()) & ~p.isEqual(q) & ~coefficient.isZero() &
                        coefficient.isLess(p));
  }

  template <size_t kCapacity>
  static void raiseToOneLess(const BigModulus<kCapacity>& modulus, BigNumber<kCapacity>& x,
                             ByteSpan odd) {
    BigNumber<kCapacity> exponent(odd);
    exponent.limb[0] ^= 1;
    modulus.raise(x, exponent);
  }

  [[gnu::noinline]] void raiseWhole(const Modulus& n, Number& x) const { raiseToOneLess(n, x, d_); }

  // The same on a plain x, modulo each prime. Garner's formula joins the halves:
  // x = xq + q ((xp - xq) / q mod p).
  [[gnu::noinline]] void raiseByHalves(Number& x) const {
    Prime p(p_, primeLimbs()), q(q_, primeLimbs());
    Half xp, xq;
    p.enterWide(xp, x.limb);
    q.enterWide(xq, x.limb);
    raiseToOneLess(p, xp, dp_);
    raiseToOneLess(q, xq, dq_);
    q.leave(xq);

    Number addend;
    std::copy_n(xq.limb, q.size(), addend.limb);
    p.enter(xq);
    p.subtract(xp, xq);
    p.multiply(xp, Half(coefficient_));
    limbs::multiply(x.limb, q.value().limb, xp.limb, q.size());
    limbs::add(x.limb, x.limb, addend.limb, 2 * q.size());
  }

  size_t modulusSize_;
  bool paired_ = true;  // Each pointer came with a size, and each size with a pointer.
  ByteSpan d_, p_, q_, dp_, dq_, coefficient_;
};

// ---- The operations ----

// Reads a number into Montgomery's form. False unless it is below the modulus.
bool load(const Modulus& n, Number& x, ByteSpan input) {
  limbs::fromBigEndian(x.limb, n.size(), input);
  if (!declassified(x.isLess(n.value()))) return false;
  n.enter(x);
  return true;
}

RsaResult store(const Modulus& n, Number& x, void* output, size_t size) {
  n.leave(x);
  limbs::toBigEndian(static_cast<bytes>(output), size, x.limb);
  return RsaResult::kOk;
}

// Sets `result` to c^d, blinded with r, and returns whether it proved right.
bool raiseBlinded(const Modulus& n, ByteSpan publicExponent, const PrivateKey& key, const Number& c,
                  const Number& r, Number& result) {
  Number e(publicExponent), x = r;
  e.limb[0] ^= 1;
  n.raisePublic(x, e);
  e.limb[0] ^= 1;
  n.multiply(x, c);  // c r^(e - 1)

  result = x;
  n.multiply(result, r);
  key.raiseToOneLess(n, result);
  n.multiply(result, x);

  x = result;
  n.raisePublic(x, e);
  return declassified(x.isEqual(c));
}

RsaResult publicOperation(const zrsapublickey& key, const void* input, void* output) {
  Modulus n(modulusOf(key), limbs::countFor(key.ModulusSize));
  Number x;
  if (!load(n, x, spanOf(input, key.ModulusSize))) return RsaResult::kBadInput;
  n.raisePublic(x, Number(exponentOf(key)));
  return store(n, x, output, key.ModulusSize);
}

RsaResult privateOperation(const zrsaprivatekey& view, const void* input, void* output) {
  size_t size = view.Public.ModulusSize;
  Modulus n(modulusOf(view.Public), limbs::countFor(size));
  Number c, r, result;
  if (!load(n, c, spanOf(input, size))) return RsaResult::kBadInput;
  PrivateKey key(view);
  if (!key.prepare(n)) return RsaResult::kBadKey;

  for (int draw = 0; draw < kMaxBlindingDraws; draw++) {
    if (!zrtSecureRandom(r.limb, n.size() * sizeof(limbs::Limb))) return RsaResult::kNoRandom;
    n.enter(r);
    if (raiseBlinded(n, exponentOf(view.Public), key, c, r, result)) {
      return store(n, result, output, size);
    }
    // The key is to blame unless r shares a factor with the modulus, as it may if that has small
    // ones. This r is spent, so it needs no more hiding.
    if (n.isCoprime(r)) return RsaResult::kBadKey;
  }
  return kCryptoErrors
      .fail(ZERR_VALUE, ZCRYPTO_ERROR_KEY, "crypto.rsa.blind",
            "secure random did not yield an invertible RSA blinding factor")
      .as(RsaResult::kNoRandom);
}

bool report(RsaResult result, cstr operation, cstr badKey, cstr badInput) {
  if (result == RsaResult::kOk || result == RsaResult::kNoRandom) return result == RsaResult::kOk;
  return kCryptoErrors.fail(ZERR_VALUE, ZCRYPTO_ERROR_KEY, operation,
                            result == RsaResult::kBadKey ? badKey : badInput);
}

}  // namespace

bool isValidRsaKey(const zrsapublickey& key) {
  return key.Modulus && key.Exponent && key.ModulusSize >= ZRT_RSA_MODULUS_MIN_SIZE &&
         key.ModulusSize <= ZRT_RSA_MAX_MODULUS_SIZE && key.ExponentSize <= key.ModulusSize &&
         modulusOf(key).front() != 0 && modulusOf(key).back() % 2 == 1 &&
         isExponent(exponentOf(key));
}

RsaResult rsaPublic(const zrsapublickey& key, const void* input, void* output) {
  if (!isValidRsaKey(key)) return RsaResult::kBadKey;
  // The input is a secret when the caller encrypts.
  return onWipedStack<kPublicStackDepth>([&] { return publicOperation(key, input, output); });
}

RsaResult rsaPrivate(const zrsaprivatekey& key, const void* input, void* output) {
  if (!isValidRsaKey(key.Public)) return RsaResult::kBadKey;
  return onWipedStack<kPrivateStackDepth>([&] { return privateOperation(key, input, output); });
}

}  // namespace zrt::crypto

using namespace zrt;
using namespace zrt::crypto;

bool zrtRsaPublic(const zrsapublickey* key, const void* input, size_t size, void* output) {
  bool fits = key && input && output && size == key->ModulusSize;
  return report(fits ? rsaPublic(*key, input, output) : RsaResult::kBadInput, "crypto.rsa.public",
                "the RSA modulus or exponent is invalid", "the RSA input or output is invalid");
}

bool zrtRsaPrivate(const zrsaprivatekey* key, const void* input, size_t size, void* output) {
  RsaResult result = RsaResult::kBadInput;
  if (key && input && output) {
    result = size == key->Public.ModulusSize ? rsaPrivate(*key, input, output) : RsaResult::kBadKey;
  }
  return report(result, "crypto.rsa.private", "the RSA private key or CRT result is invalid",
                "the RSA private input or output is invalid");
}
