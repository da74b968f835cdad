/*
 * Reads private keys from PEM, writes them back as PKCS#8, and signs DER content with them. P-256
 * keys are held as numbers of their own, while an RSA key is a set of views into the decoded PEM
 * block kept beside it. Whether those views are set decides, through `isRsa()`, which branch each
 * writer takes. The public key, the algorithm and the signature thus have to come from the same
 * object to agree.
 */
#include "acme/keys.h"

#include "zrt/crypto_curve.h"
#include "zrt/crypto_hash.h"
#include "zrt/pem.h"
#include "zrt/x509/private_key.h"

using namespace zrt;
using namespace zrt::acme;
using namespace zrt::x509;

namespace {

constexpr Call kReadKey{{"zrt.acme.csr"}, 1, "read-key"};
constexpr cstr kPkcs8 = "PRIVATE KEY", kSec1 = "EC PRIVATE KEY", kPkcs1 = "RSA PRIVATE KEY";
constexpr Oid kEcdsaWithSha256{1, 2, 840, 10045, 4, 3, 2};
constexpr Oid kRsaWithSha256{1, 2, 840, 113549, 1, 1, 11};

zbytesview number(const void* data, size_t size) { return {static_cast<cbytes>(data), size}; }
zbytesview modulusOf(const zrsapublickey& key) { return number(key.Modulus, key.ModulusSize); }
zbytesview exponentOf(const zrsapublickey& key) { return number(key.Exponent, key.ExponentSize); }

// RSA takes an explicit NULL as its parameter, and an elliptic key names its curve there.
void writeKeyAlgorithm(DerWriter& out, bool rsa) {
  out.sequence([&] {
    rsa ? out.value(kOid, oid::kRsa).null()
        : out.value(kOid, oid::kEcPublicKey).value(kOid, oid::kP256);
  });
}

// The outer layer is the same for both kinds: version 0, the algorithm, and an octet string with
// the key's own sequence inside. `writeFields` writes only the members of that inner sequence.
SecretText writePkcs8(DerWriter& out, bool rsa, auto writeFields) {
  out.sequence([&] {
    writeKeyAlgorithm(out.integer(0), rsa);
    out.nest(kOctetString, [&] { out.sequence(writeFields); });
  });
  if (!out.ok()) return nullptr;
  return SecretText(zrtPemEncodeNew(kPkcs8, out.bytes().Data, out.bytes().Size));
}

// The public point is always computed from the scalar, and one found in the file is merely
// compared with it. `key` may have been overwritten even when this returns false.
bool readEcBlock(std::string_view pem, cstr label, zacmees256key& key) {
  PemBlock block;
  EcPrivateKey parsed;
  if (!block.read(pem, label) || !parseEcPrivateKey(block.der(), kP256, kReadKey, parsed)) {
    return false;
  }
  std::copy_n(parsed.scalar.data(), sizeof key.Private, key.Private);
  if (!zrtP256Public(key.Private, key.Public)) return false;
  // A compressed point is shorter, and says nothing that the scalar doesn't.
  return parsed.point.Size != sizeof key.Public || sameBytes(parsed.point, bytesView(key.Public)) ||
         kReadKey.refuse("the key's public point does not belong to it");
}

}  // namespace

namespace zrt::acme {

bool generate(zacmees256key& key) { return zrtP256KeyPair(key.Private, key.Public); }

bool readPem(std::string_view pem, zacmees256key& key) {
  FreshError fresh;
  // A PKCS#8 text passes at the first try. A SEC 1 text fails there first, and the error which
  // that leaves behind is cleared once the second try succeeds.
  if (!readEcBlock(pem, kPkcs8, key) && !readEcBlock(pem, kSec1, key)) return false;
  zrtClearError();
  return true;
}

SecretText writePem(const zacmees256key& key) {
  DerWriter out;
  return writePkcs8(out, false, [&] {
    // Version 1 of the SEC 1 structure, with the scalar, the curve under tag 0 and the public
    // point under tag 1.
    out.integer(1).value(kOctetString, bytesView(key.Private));
    out.nest(constructed(0), [&] { out.value(kOid, oid::kP256); });
    out.nest(constructed(1), [&] { out.bitString(bytesView(key.Public)); });
  });
}

}  // namespace zrt::acme

bool zacmecertkey::readPem(std::string_view pem) {
  IsolateError quiet;
  if (acme::readPem(pem, ec_)) return true;
  RsaPrivateKey parsed;
  // The block stays in `rsaSource_` because the parsed numbers point into it.
  if (!(rsaSource_.read(pem, kPkcs1) || rsaSource_.read(pem, kPkcs8)) ||
      !parseRsaPrivateKey(rsaSource_.der(), kReadKey, parsed)) {
    return false;
  }
  rsa_ = parsed.numbers;
  // The size limit protects `writeSigned()`, whose signature buffer holds just
  // `ZRT_RSA_MAX_MODULUS_SIZE` bytes. Keys for PSS alone are refused because it signs with PKCS#1
  // v1.5.
  return !parsed.pssOnly && rsa_.Public.ModulusSize <= ZRT_RSA_MAX_MODULUS_SIZE;
}

SecretText zacmecertkey::writePem() const {
  if (!isRsa()) return acme::writePem(ec_);
  DerWriter out;
  return writePkcs8(out, true, [&] {
    // Version 0 stands for a key of two primes. The fields that follow have no tags to tell them
    // apart, so their order is fixed: modulus, exponents, primes, then the CRT values.
    out.integer(0);
    for (zbytesview field :
         {modulusOf(rsa_.Public), exponentOf(rsa_.Public),
          number(rsa_.PrivateExponent, rsa_.PrivateExponentSize),
          number(rsa_.Prime1, rsa_.Prime1Size), number(rsa_.Prime2, rsa_.Prime2Size),
          number(rsa_.Exponent1, rsa_.Exponent1Size), number(rsa_.Exponent2, rsa_.Exponent2Size),
          number(rsa_.Coefficient, rsa_.CoefficientSize)}) {
      out.unsignedInteger(field);
    }
  });
}

bool zacmecertkey::hasPublicHalf(const zx509pubkey& key) const {
  return isRsa() ? sameBytes(key.Modulus, modulusOf(rsa_.Public))
                 : sameBytes(key.Key, bytesView(ec_.Public));
}

void zacmecertkey::writePublicHalf(DerWriter& out) const {
  out.sequence([&] {
    writeKeyAlgorithm(out, isRsa());
    if (!isRsa()) {
      out.bitString(bytesView(ec_.Public));
      return;
    }
    out.nest(kBitString, [&] {
      // A bit string starts with the count of unused bits in its last byte. The DER inside is
      // whole bytes, so that is 0; it is written by hand because the content is nested rather than
      // passed as a finished value.
      constexpr uint8 kNoUnusedBits[] = {0};
      out.raw(bytesView(kNoUnusedBits)).sequence([&] {
        out.unsignedInteger(modulusOf(rsa_.Public)).unsignedInteger(exponentOf(rsa_.Public));
      });
    });
  });
}

void zacmecertkey::writeSignatureAlgorithm(DerWriter& out) const {
  out.sequence([&] {
    isRsa() ? out.value(kOid, kRsaWithSha256).null() : out.value(kOid, kEcdsaWithSha256);
  });
}

// `content` must be complete DER already: the digest is taken of these very bytes, and they are
// then copied in unchanged.
bool zacmecertkey::writeSigned(DerWriter& out, zbytesview content) const {
  uint8 digest[ZRT_SHA256_SIZE], signature[ZRT_RSA_MAX_MODULUS_SIZE];
  // An RSA signature is as long as the modulus. A DER-encoded ECDSA signature varies in length, so
  // the signer overwrites `size`.
  size_t size = rsa_.Public.ModulusSize;
  zrtSha256(content.Data, content.Size, digest);
  bool made = isRsa() ? zrtRsaPkcs1Sign(&rsa_, ZCRYPTO_HASH_SHA256, digest, signature)
                      : zrtEcdsaP256SignDer(ZCRYPTO_HASH_SHA256, digest, ec_.Private, signature,
                                            sizeof signature, &size);
  if (!made) return false;
  out.sequence([&] {
    writeSignatureAlgorithm(out.raw(content));
    out.bitString({signature, size});
  });
  return out.ok();
}
