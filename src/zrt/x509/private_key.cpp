/*
 * Takes RSA, EC and Ed25519 private keys out of DER and gives views of the input or, for an EC
 * scalar, a padded copy. The RSA and EC parsers read the outer SEQUENCE, tell PKCS#8 from the
 * older forms by its second field, check the algorithm, and then hand the inner octets to the same
 * function that reads a key standing alone. Ed25519 keys are instead told apart by length and
 * outer tag. Results may be partly filled when a function returns false, so they count only after
 * true.
 */
#include "zrt/x509/private_key.h"

namespace zrt::x509 {
namespace {

Failed malformed(const Call& call, cstr message) { return call.fail(ZERR_PROTOCOL, message); }

bool isVersion(const Der& field, uint64 wanted) {
  uint64 number;
  return field.asUnsigned(number) && number == wanted;
}

bool isOid(const Der& value, const Oid& oid) { return value.is(kOid) && value.Value == oid; }

// Where PKCS#8 has its algorithm, PKCS#1 has an INTEGER and SEC 1 an OCTET STRING.
bool looksLikePkcs8(const Der& key) {
  // Only the kind of the second field decides. A PKCS#8 key that is damaged elsewhere is thus
  // still reported as PKCS#8 and not tried as another form.
  DerReader fields(key);
  Der field;
  return key.is(kSequence) && fields.next(field) && fields.next(kSequence, field);
}

bool splitPkcs8(const Der& key, Der& algorithm, Der& inner) {
  Der version;
  // Version 0 is the only one taken; version 1 of RFC 5958, which can add a public key, is
  // refused.
  return key.split(version, algorithm, inner) && isVersion(version, 0) && inner.is(kOctetString);
}

bool parseSequence(zbytesview der, Der& value, const Call& call, cstr message) {
  if (!parseDer(der, value)) return call.wrap(message, ZERR_PROTOCOL);
  return value.is(kSequence) || malformed(call, message);
}

bool parsePkcs1(zbytesview der, const Call& call, zrsaprivatekey& key) {
  constexpr cstr kMalformed = "RSA private key is not a canonical two-prime PKCS#1 key";
  Der sequence, version;
  if (!parseSequence(der, sequence, call, kMalformed)) return false;
  DerReader fields(sequence);
  // Each successful call moves the reader on by one field, so the order of the calls below has to
  // be that of the numbers in PKCS#1.
  auto take = [&](const void*& data, size_t& size) {
    Der field;
    zbytesview number;
    if (!fields.next(field) || !field.asPositive(number)) return false;
    data = number.Data;
    size = number.Size;
    return true;
  };
  // Version 0 means two primes, and fields.done() refuses whatever follows the coefficient.
  return (fields.next(version) && isVersion(version, 0) &&
          take(key.Public.Modulus, key.Public.ModulusSize) &&
          take(key.Public.Exponent, key.Public.ExponentSize) &&
          take(key.PrivateExponent, key.PrivateExponentSize) && take(key.Prime1, key.Prime1Size) &&
          take(key.Prime2, key.Prime2Size) && take(key.Exponent1, key.Exponent1Size) &&
          take(key.Exponent2, key.Exponent2Size) && take(key.Coefficient, key.CoefficientSize) &&
          fields.done()) ||
         malformed(call, kMalformed);
}

bool readRsaAlgorithm(const Der& value, const Call& call, RsaPrivateKey& key) {
  zx509algorithm algorithm;
  if (!zrtX509AlgorithmParse(value.Raw, &algorithm)) {
    return call.wrap("PKCS#8 RSA algorithm identifier is malformed", ZERR_PROTOCOL);
  }
  if (algorithm.Oid == oid::kRsa) {
    return isNull(algorithm.Parameters) ||
           malformed(call, "PKCS#8 rsaEncryption requires canonical NULL parameters");
  }
  if (algorithm.Oid != oid::kRsaPss) {
    return call.fail(ZERR_VALUE, "PKCS#8 private key algorithm is not RSA");
  }
  // Set also when there are no parameters; pssLimits then stays empty, which stands for PSS
  // without restrictions.
  key.pssOnly = true;
  return !algorithm.HasParameters ||
         zrtX509SignatureParse(&algorithm, &key.pssLimits.emplace()) == X509_VALUE ||
         call.wrap("PKCS#8 RSA-PSS restrictions are malformed", ZERR_PROTOCOL);
}

// [0] names the curve and [1] holds the public point.
bool readSec1Options(DerReader& fields, const Curve& curve, const Call& call, EcPrivateKey& key) {
  // The lowest tag number still allowed. After [0] it is 1, so a second [0] fails; after [1] it is
  // 2, so neither field is accepted again. [1] may come without [0].
  uint32 lowest = 0;
  for (Der field, value; fields.next(field); lowest = field.Tag.Number + 1) {
    bool isCurve = field.is(constructed(0));
    if (!isCurve && !field.is(constructed(1))) {
      return malformed(call, "SEC1 private key has an unsupported optional field");
    }
    if (field.Tag.Number < lowest) {
      return malformed(call, "SEC1 private key optional fields are duplicated or unordered");
    }
    if (!field.unwrap(value))
      return malformed(call, "SEC1 private key optional field is malformed");
    if (isCurve && !isOid(value, curve.oid)) {
      return call.fail(ZERR_VALUE, "SEC1 private key named curve does not match the identity");
    }
    if (!isCurve && !value.asWholeBytes(key.point)) {
      return malformed(call, "SEC1 private key public point is malformed");
    }
  }
  return true;
}

// Some programs, such as GnuTLS, write the number as an INTEGER has it: without leading zeros, but
// with one in front of a high bit. No byte of a number that fits is looked at, since it is secret.
bool readScalar(zbytesview number, const Curve& curve, EcPrivateKey& key) {
  if (number.Size == curve.scalarSize + 1) number = withoutSign(number);
  if (number.Size > curve.scalarSize) return false;
  // Aligned to the right: a 30-byte number for a 32-byte scalar starts at index 2. The two bytes
  // before it must already be zero, so the key has to be reset beforehand, and scalarSize may not
  // exceed the array.
  std::ranges::copy(asSpan(number), key.scalar.begin() + (curve.scalarSize - number.Size));
  return true;
}

bool parseSec1(zbytesview der, const Curve& curve, const Call& call, EcPrivateKey& key) {
  constexpr cstr kMalformed = "EC private key is not a canonical SEC1 key";
  Der sequence, version, scalar;
  if (!parseSequence(der, sequence, call, kMalformed)) return false;
  DerReader fields(sequence);
  if (!fields.next(version) || !isVersion(version, 1) || !fields.next(kOctetString, scalar) ||
      !readScalar(scalar.Value, curve, key)) {
    return malformed(call, kMalformed);
  }
  return readSec1Options(fields, curve, call, key);
}

bool unwrapSeed(zbytesview der, zbytesview& seed) {
  Der octets;
  if (!DerReader(der).last(octets) || !octets.is(kOctetString)) return false;
  seed = octets.Value;
  return true;
}

}  // namespace

bool parseRsaPrivateKey(zbytesview der, const Call& call, RsaPrivateKey& key) {
  key = {};
  Der whole, algorithm, inner;
  if (!parseSequence(der, whole, call, "RSA private key DER is malformed")) return false;
  if (!looksLikePkcs8(whole)) return parsePkcs1(der, call, key.numbers);
  if (!splitPkcs8(whole, algorithm, inner)) {
    return malformed(call, "RSA private key is not a canonical PKCS#8 PrivateKeyInfo");
  }
  // The algorithm comes first, so a key of another kind is reported as not RSA before its contents
  // are read as PKCS#1.
  return readRsaAlgorithm(algorithm, call, key) && parsePkcs1(inner.Value, call, key.numbers);
}

bool parseEcPrivateKey(zbytesview der, const Curve& curve, const Call& call, EcPrivateKey& key) {
  if (!hasBytes(der)) return call.fail(ZERR_ARGUMENT, "EC private key input or curve is invalid");
  key = {};
  // Length alone marks a bare scalar. DER around a scalar of full length adds tags and lengths and
  // so cannot have this size.
  if (der.Size == curve.scalarSize) return readScalar(der, curve, key);
  Der whole, algorithm, inner, kind, name;
  if (!parseSequence(der, whole, call, "EC private key DER is malformed")) return false;
  if (!looksLikePkcs8(whole)) return parseSec1(der, curve, call, key);
  if (!splitPkcs8(whole, algorithm, inner) || !algorithm.split(kind, name) ||
      !isOid(kind, oid::kEcPublicKey) || !isOid(name, curve.oid)) {
    return malformed(call, "EC private key is not a canonical PKCS#8 key for the identity curve");
  }
  // A curve named again inside must match as well, which readSec1Options checks.
  return parseSec1(inner.Value, curve, call, key);
}

bool parseEd25519Seed(zbytesview der, const Call& call, zbytesview& seed) {
  if (!hasBytes(der)) return call.fail(ZERR_ARGUMENT, "Ed25519 private key input is empty");
  // Looks at seed as it stands at the time of the call, so the same test serves after each layer
  // is removed.
  auto found = [&] { return seed.Size == ZRT_ED25519_SEED_SIZE; };
  seed = der;
  if (found()) return true;
  Der whole, algorithm, inner, kind;
  if (!parseDer(der, whole))
    return call.wrap("Ed25519 private key DER is malformed", ZERR_PROTOCOL);
  if (whole.is(kSequence)) {
    return (splitPkcs8(whole, algorithm, inner) && algorithm.split(kind) &&
            isOid(kind, oid::kEd25519) && unwrapSeed(inner.Value, seed) && found()) ||
           malformed(call, "Ed25519 private key is not a canonical RFC 8410 PKCS#8 key");
  }
  if (!whole.is(kOctetString)) {
    return malformed(call, "Ed25519 private key DER type is unsupported");
  }
  // One OCTET STRING around the seed makes 34 bytes of input and two make 36. In the second case
  // the outer value has 34 bytes, so it is unwrapped once more; contents of exactly 32 bytes are
  // taken as the seed without being parsed.
  seed = whole.Value;
  if (found()) return true;
  if (!unwrapSeed(whole.Value, seed)) {
    return malformed(call, "Ed25519 private key OCTET STRING is malformed");
  }
  return found() ||
         call.fail(ZERR_RANGE,
                   "Ed25519 seed OCTET STRING must directly or indirectly contain 32 bytes");
}

}  // namespace zrt::x509
