// Verifying signatures: the one place where keys and signatures from outside reach the
// cryptographic functions. Those take arrays of fixed sizes, so every length is checked here, also
// where parsing has done it: a script can fill in a key by hand.
#include "zrt/x509/signature.h"

#include "zrt/crypto/hash.h"
#include "zrt/crypto_rsa.h"

namespace zrt::x509 {
namespace {

constexpr DerCall kVerify{"x509-signature-verify"};

// Verifying takes time in proportion to the exponent's length, which the signer chooses.
constexpr size_t kMaxExponentSize = 32;

X509Failed failPeer(cstr message) { return kVerify.failPeer(X509_ERROR_SIGNATURE, message); }
// For input that may be well formed but that this library can't verify. The separate error kind
// lets a caller tell it from a bad signature.
X509Failed unsupported(cstr message) {
  return kVerify.fail(ZERR_UNSUPPORTED, X509_ERROR_SIGNATURE, message);
}

// Relies on the order of the enumeration: the hashes for signatures lie together, and
// X509_HASH_NONE lies outside them.
bool isHash(zx509hash hash) { return hash >= X509_HASH_SHA1 && hash <= X509_HASH_SHA512; }

// Checks a scheme that a caller may have put together without the parser. Fields that a type
// doesn't use must be zero, and the hashes it does use must be real ones, because Digest panics on
// others.
bool isConsistent(const zx509signature& scheme) {
  bool plain = scheme.MaskHash == X509_HASH_NONE && scheme.SaltSize == 0 && scheme.Trailer == 0;
  switch (scheme.Type) {
    case X509_SIGNATURE_RSA_PKCS1:
    case X509_SIGNATURE_ECDSA:
      return isHash(scheme.Hash) && plain;
    case X509_SIGNATURE_RSA_PSS:
      return isHash(scheme.Hash) && isHash(scheme.MaskHash) && scheme.Trailer == 1;
    case X509_SIGNATURE_ED25519:
    case X509_SIGNATURE_ED448:
      return scheme.Hash == X509_HASH_NONE && plain;
  }
  // Reached by a Type that is none of the enumerators above.
  return false;
}

// A plain RSA key may make both kinds of RSA signatures. An RSA-PSS key may make only PSS
// signatures, and only within the limits that its own parameters set.
bool checkRsaKeyType(const zx509signature& scheme, const zx509pubkey& key) {
  if (key.Type == X509_KEY_RSA) return true;
  if (scheme.Type == X509_SIGNATURE_RSA_PKCS1) {
    return failPeer("RSA-PKCS#1 signatures require an unrestricted RSA key");
  }
  if (key.Type != X509_KEY_RSA_PSS) {
    return failPeer("RSA-PSS signature and public key types are incompatible");
  }
  if (!key.Algorithm.HasParameters) return true;
  zx509signature limits;
  // The key's limits have the same form as a signature's parameters, so the same parser reads
  // them. Limits of SHA-256 and a salt of 32 bytes allow a salt of 32 or 64, but not one of 20.
  if (FreshError fresh; zrtX509SignatureParse(&key.Algorithm, &limits) != X509_VALUE) {
    return kVerify.wrapAs(ZERR_PROTOCOL, X509_ERROR_SIGNATURE,
                          "the RSA-PSS public key restrictions are malformed");
  }
  return permitsPss(limits, scheme) ||
         failPeer("the signature violates RSA-PSS public key restrictions");
}

bool verifyRsa(const zx509signature& scheme, zbytesview content, zbytesview signature,
               const zx509pubkey& key) {
  if (!hasBytes(key.Modulus) || !hasBytes(key.Exponent)) {
    return failPeer("the RSA public key view is incomplete");
  }
  if (!checkRsaKeyType(scheme, key)) return false;
  // 32 bytes are the 256 bits of the message. The test comes before the content is hashed, so an
  // oversized key costs little.
  if (key.Exponent.Size > kMaxExponentSize) {
    return unsupported("the RSA public exponent is longer than 256 bits");
  }
  Digest digest(scheme.Hash, content);
  zrsapublickey rsa{key.Modulus.Data, key.Modulus.Size, key.Exponent.Data, key.Exponent.Size};
  bool valid =
      scheme.Type == X509_SIGNATURE_RSA_PSS
          ? zrtRsaPssVerify(&rsa, digest.hash, zcryptohash(scheme.MaskHash), scheme.SaltSize,
                            digest.bytes, signature.Data, signature.Size)
          : zrtRsaPkcs1Verify(&rsa, digest.hash, digest.bytes, signature.Data, signature.Size);
  return valid || kVerify.wrapAs(ZERR_PROTOCOL, X509_ERROR_SIGNATURE,
                                 "the RSA certificate signature is invalid");
}

bool verifyEcdsa(zx509hash hash, zbytesview content, zbytesview signature, const zx509pubkey& key) {
  if (key.Type != X509_KEY_EC || !hasBytes(key.Key)) {
    return failPeer("ECDSA signature and public key types are incompatible");
  }
  // Every curve but P-256 selects the P-384 row here, and the comparison of ids below turns away
  // those that are neither. The two steps only work together.
  const Curve& curve = key.Curve == X509_CURVE_P256 ? kP256 : kP384;
  if (key.Curve != curve.id) {
    return unsupported("the EC public key curve has no enabled verification backend");
  }
  // The verify function gets the point as a bare pointer without a size, so this is what keeps it
  // from reading past the key's end.
  if (key.Key.Size != curve.pointSize) {
    return failPeer(curve.id == X509_CURVE_P256 ? "the P-256 public key point has the wrong size"
                                                : "the P-384 public key point has the wrong size");
  }
  Digest digest(hash, content);
  return curve.verify(digest.bytes, digest.size, signature.Data, signature.Size, key.Key.Data) ||
         kVerify.wrapAs(ZERR_PROTOCOL, X509_ERROR_SIGNATURE,
                        "the ECDSA certificate signature is invalid");
}

// Gets the whole content and no Digest, because Ed25519 does its own hashing. Key and signature go
// in without their sizes, so both must be exact here.
bool verifyEd25519(zbytesview content, zbytesview signature, const zx509pubkey& key) {
  if (key.Type != X509_KEY_ED25519 || !key.Key.Data || key.Key.Size != ZRT_ED25519_PUBLIC_SIZE ||
      signature.Size != ZRT_ED25519_SIGNATURE_SIZE) {
    return failPeer("the Ed25519 signature or public key view is invalid");
  }
  return zrtEd25519Verify(key.Key.Data, content.Data, content.Size, signature.Data) ||
         kVerify.wrapAs(ZERR_PROTOCOL, X509_ERROR_SIGNATURE,
                        "the Ed25519 certificate signature is invalid");
}

}  // namespace

// The parameter has another name than in the header, so that `hash` means the member here. `size`
// is computed from it, which works because `hash` is declared first.
Digest::Digest(zx509hash algorithm, zbytesview content)
    : hash(zcryptohash(algorithm)), size(zrtCryptoHashSize(hash)) {
  bool done = crypto::withSignatureHash(hash, [&]<class Algorithm>(Algorithm) {
    return crypto::Hash<Algorithm>::of({content}, bytes);
  });
  // A programming error and not bad input: the verifying functions get here only after
  // isConsistent has accepted the hash.
  if (!done) panic("a signature's digest was asked for with unchecked arguments");
}

Digest::~Digest() { crypto::wipe(bytes); }

}  // namespace zrt::x509

using namespace zrt;
using namespace zrt::x509;

// The content may be empty, but the signature may not. Wrong arguments are refused before the
// scheme's type picks a function.
bool zrtX509SignatureVerify(const zx509signature* scheme, zbytesview content, zbytesview signature,
                            const zx509pubkey* key) {
  if (!scheme || !isConsistent(*scheme) || !key || !isValid(content) || !hasBytes(signature)) {
    return refuse();
  }
  switch (scheme->Type) {
    case X509_SIGNATURE_RSA_PKCS1:
    case X509_SIGNATURE_RSA_PSS:
      return verifyRsa(*scheme, content, signature, *key);
    case X509_SIGNATURE_ECDSA:
      return verifyEcdsa(scheme->Hash, content, signature, *key);
    case X509_SIGNATURE_ED25519:
      return verifyEd25519(content, signature, *key);
    default:
      // Only Ed448 gets here, since isConsistent has refused unknown types.
      return unsupported("the Ed448 verification backend is not available");
  }
}

// The scheme comes from the certificate's own algorithm field, and is then held against the type
// of the key.
bool zrtX509CertificateVerifyKey(const zx509cert* cert, const zx509pubkey* key) {
  return verifySigned(cert, key, kVerify, "the certificate signature algorithm is not supported");
}

// Shows only that the issuer's key fits the signature. It doesn't itself compare names or look at
// validity dates.
bool zrtX509CertificateVerify(const zx509cert* cert, const zx509cert* issuer) {
  zx509pubkey key;
  return zrtX509PublicKey(issuer, &key) && zrtX509CertificateVerifyKey(cert, &key);
}
