// Keys, points and key agreement on P-256 and P-384.
#include "zrt/crypto/nist_curve.h"
#include "zrt/crypto/private_key.h"
#include "zrt/crypto_curve.h"

namespace zrt::crypto {
namespace {

// The operations behind the public functions of both curves. Null pointers are refused first, with
// ZERR_ARGUMENT. Bad keys and points then fail under the caller's operation name, except in
// isValid(). Inputs are decoded before output is written, so the output may replace an input and a
// refused scalar or point leaves it untouched.
template <class Curve>
class NistKeys {
 public:
  // An invalid point is an answer here and not an error: it returns false without reporting one,
  // unlike a null pointer.
  static bool isValid(const void* point) {
    if (!point) return fail(ZERR_ARGUMENT);
    return Point::decode(point).has_value();
  }

  static bool multiply(cstr operation, const void* scalar, const void* point, void* output) {
    if (!scalar || !point || !output) return fail(ZERR_ARGUMENT);
    // failKey() runs only if the product was refused. Its message does not tell whether the scalar
    // or the point was at fault.
    return withProduct(scalar, point, [&](const Point& product) { product.encode(output); }) ||
           failKey(operation, "the private scalar or public point is invalid");
  }

  // Both points are public, so this works without a wiped stack and may branch on them.
  static bool add(cstr operation, const void* left, const void* right, void* output) {
    if (!left || !right || !output) return fail(ZERR_ARGUMENT);
    std::optional<Point> a = Point::decode(left), b = Point::decode(right);
    // Invalid inputs are folded into the identity, so one check covers them and a point added to
    // its opposite. encode() could not handle the identity, as it divides by z.
    Point sum = a && b ? *a + *b : Point::identity();
    if (sum.isIdentity()) {
      return failKey(operation, "the points are invalid or their sum is the point at infinity");
    }
    sum.encode(output);
    return true;
  }

  static bool publicKey(cstr operation, const void* privateKey, void* output) {
    if (!privateKey || !output) return fail(ZERR_ARGUMENT);
    return derive(privateKey, output) || failKey(operation, "the private scalar is invalid");
  }

  static bool shared(cstr operation, const void* privateKey, const void* peer, void* output) {
    if (!privateKey || !peer || !output) return fail(ZERR_ARGUMENT);
    // The secret is the x-coordinate alone, 32 or 48 bytes, without the leading form byte or y.
    auto write = [&](const Point& product) { product.affineX().toBigEndian(output); };
    return withProduct(privateKey, peer, write) ||
           kCryptoErrors.fail(ZERR_PROTOCOL, ZCRYPTO_ERROR_KEY_AGREEMENT, operation,
                              "the private key or peer public key is invalid");
  }

  // derive() is the callback, and its false tells generateKeyPair that the drawn bytes are no
  // scalar.
  static bool keyPair(void* privateKey, void* publicKey) {
    return generateKeyPair<Point::kScalarSize, Point::kEncodedSize>(privateKey, publicKey, derive);
  }

 private:
  using Point = NistPoint<Curve>;
  using Plain = typename Point::Plain;

  static bool failKey(cstr operation, cstr message) {
    return kCryptoErrors.fail(ZERR_PROTOCOL, ZCRYPTO_ERROR_KEY, operation, message);
  }

  // A scalar of zero or from the order up is refused, not reduced. That also keeps the identity
  // away from encode().
  static bool derive(const void* privateKey, void* output) {
    return onWipedStack([&] {
      Plain scalar = Plain::fromBigEndian(privateKey);
      if (!Point::isScalar(scalar)) return false;
      Point::generatorTimes(scalar).encode(output);
      return true;
    });
  }

  // The curve's order is prime, so the product of a valid scalar and point is never the identity.
  static bool withProduct(const void* privateKey, const void* encoded, auto use) {
    return onWipedStack([&] {
      Plain scalar = Plain::fromBigEndian(privateKey);
      std::optional<Point> point = Point::decode(encoded);
      if (!point || !Point::isScalar(scalar)) return false;
      // `use` runs inside the wiped stack, because the product and its inverted z depend on the
      // secret as well. It must write the result out itself, as the product is gone afterwards.
      use(point->times(scalar));
      return true;
    });
  }
};

}  // namespace
}  // namespace zrt::crypto

using namespace zrt;
using namespace zrt::crypto;

// On P-256 a scalar or shared secret is 32 big-endian bytes and a point 65. No lengths are passed,
// so the caller must provide full buffers.
bool zrtP256Valid(const void* point) { return NistKeys<P256>::isValid(point); }
bool zrtP256Multiply(const void* scalar, const void* point, void* output) {
  return NistKeys<P256>::multiply("p256-multiply", scalar, point, output);
}
bool zrtP256Add(const void* left, const void* right, void* output) {
  return NistKeys<P256>::add("p256-add", left, right, output);
}
bool zrtP256Public(const void* privateKey, void* publicKey) {
  return NistKeys<P256>::publicKey("p256-public", privateKey, publicKey);
}
bool zrtP256Shared(const void* privateKey, const void* peer, void* shared) {
  return NistKeys<P256>::shared("p256-shared", privateKey, peer, shared);
}
bool zrtP256KeyPair(void* privateKey, void* publicKey) {
  return NistKeys<P256>::keyPair(privateKey, publicKey);
}

// On P-384 a scalar or shared secret is 48 bytes and a point 97.
bool zrtP384Valid(const void* point) { return NistKeys<P384>::isValid(point); }
bool zrtP384Multiply(const void* scalar, const void* point, void* output) {
  return NistKeys<P384>::multiply("p384-multiply", scalar, point, output);
}
bool zrtP384Add(const void* left, const void* right, void* output) {
  return NistKeys<P384>::add("p384-add", left, right, output);
}
bool zrtP384Public(const void* privateKey, void* publicKey) {
  return NistKeys<P384>::publicKey("p384-public", privateKey, publicKey);
}
bool zrtP384Shared(const void* privateKey, const void* peer, void* shared) {
  return NistKeys<P384>::shared("p384-shared", privateKey, peer, shared);
}
bool zrtP384KeyPair(void* privateKey, void* publicKey) {
  return NistKeys<P384>::keyPair(privateKey, publicKey);
}
