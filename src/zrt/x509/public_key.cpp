// SubjectPublicKeyInfo. Keys of a known kind have their shape checked; whether a point lies on its
// curve or a modulus is usable is found out when a signature is verified.
#include "zrt/x509/fields.h"
#include "zrt/x509/oid.h"

namespace zrt::x509 {
namespace {

// An uncompressed point is one byte of format and two coordinates: 1 + 2 * 32 = 65 for P-256, and
// 1 + 2 * 66 = 133 for P-521, whose 521 bits need 66 bytes a coordinate.
constexpr struct {
  Oid oid;
  zx509curve curve;
  size_t pointSize;
} kCurves[] = {
    {oid::kP256, X509_CURVE_P256, 65},
    {oid::kP384, X509_CURVE_P384, 97},
    {oid::kP521, X509_CURVE_P521, 133},
};

constexpr struct {
  Oid oid;
  zx509keytype type;
  size_t size;
} kFixedSizeKeys[] = {
    {oid::kEd25519, X509_KEY_ED25519, 32},
    {oid::kEd448, X509_KEY_ED448, 57},
    {oid::kX25519, X509_KEY_X25519, 32},
    {oid::kX448, X509_KEY_X448, 56},
};

constexpr uint8 kUncompressedPoint = 0x04;

X509Failed malformed(const DerCall& op, cstr message, zbytesview at) {
  return op.malformed(X509_ERROR_PUBLIC_KEY, message, at);
}

bool readRsaKey(const DerCall& op, zx509keytype type, zx509pubkey& key) {
  key.Type = type;
  // Only plain RSA must have NULL here; the parameters of RSA-PSS are not judged by this function.
  if (type == X509_KEY_RSA && !isNull(key.Algorithm.Parameters)) {
    return malformed(op, "rsaEncryption public key requires NULL parameters", key.Algorithm.Raw);
  }
  Der numbers, modulus, exponent;
  // The bits of an RSA key are themselves DER, a SEQUENCE of the two numbers, unlike the raw bytes
  // of the other known kinds.
  return (DerReader(key.Key).last(numbers) && numbers.split(modulus, exponent) &&
          modulus.asPositive(key.Modulus) && exponent.asPositive(key.Exponent)) ||
         malformed(op, "RSA subjectPublicKey must contain positive modulus and exponent", key.Key);
}

bool readEcKey(const DerCall& op, zx509pubkey& key) {
  key.Type = X509_KEY_EC;
  Der name;
  if (!DerReader(key.Algorithm.Parameters).next(kOid, name)) {
    return malformed(op, "EC SubjectPublicKeyInfo requires named-curve OID parameters",
                     key.Algorithm.Raw);
  }
  auto* known = rowWithOid(kCurves, name.Value);
  // An unknown curve is not an error: the key stays X509_KEY_EC, with Curve as the reset in
  // readPublicKey left it and the point unchecked.
  if (!known) return true;
  key.Curve = known->curve;
  // The size has to be compared first, since it makes reading Data[0] valid. Compressed points,
  // which start with 2 or 3, fail for these curves.
  return (key.Key.Size == known->pointSize && key.Key.Data[0] == kUncompressedPoint) ||
         malformed(op, "known NIST curve public key has an invalid point encoding", key.Key);
}

}  // namespace

// Fills in the algorithm and the raw key bytes first, since the functions for RSA and EC work from
// them. The reset matters because fields that do not belong to the key's kind are not written.
bool readPublicKey(const DerCall& op, const Der& value, zx509pubkey& key) {
  key = {};
  Der algorithm, bits;
  if (!value.split(algorithm, bits)) {
    return malformed(op, "SubjectPublicKeyInfo must contain exactly algorithm and key", value.Raw);
  }
  if (!readAlgorithm(op, algorithm, key.Algorithm)) return false;
  if (!bits.asWholeBytes(key.Key)) {
    return malformed(op, "subjectPublicKey must be a nonempty octet-aligned BIT STRING", bits.Raw);
  }
  zbytesview kind = key.Algorithm.Oid;
  if (kind == oid::kRsa) return readRsaKey(op, X509_KEY_RSA, key);
  if (kind == oid::kRsaPss) return readRsaKey(op, X509_KEY_RSA_PSS, key);
  if (kind == oid::kEcPublicKey) return readEcKey(op, key);
  auto* known = rowWithOid(kFixedSizeKeys, kind);
  // An unrecognised algorithm still succeeds, with Type left at its reset value, so success alone
  // does not mean that the key's shape was checked.
  if (!known) return true;
  key.Type = known->type;
  // Here parameters must be absent, while rsaEncryption needs an explicit NULL.
  return (!key.Algorithm.HasParameters && key.Key.Size == known->size) ||
         malformed(op, "RFC 8410 public key has parameters or an invalid key size", algorithm.Raw);
}

bool parsePublicKey(zbytesview der, zx509pubkey& key) {
  const DerCall op{"x509-public-key", der};
  Der value;
  if (DerReader(der).last(value)) return readPublicKey(op, value, key);
  return malformed(op, "certificate SubjectPublicKeyInfo view is malformed", {});
}

}  // namespace zrt::x509

using namespace zrt::x509;

bool zrtX509PublicKey(const zx509cert* cert, zx509pubkey* output) {
  if (!cert || !output || !hasBytes(cert->SubjectPublicKeyInfo)) return refuse();
  return publish(output,
                 [&](zx509pubkey& key) { return parsePublicKey(cert->SubjectPublicKeyInfo, key); });
}
