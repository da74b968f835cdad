// From an AlgorithmIdentifier to the scheme of a signature.
#include "zrt/crypto_rsa.h"
#include "zrt/x509/signature.h"

namespace zrt::x509 {
namespace {

// For PKCS#1 and ECDSA the identifier alone settles the hash: 1.2.840.10045.4.3.2 is ECDSA with
// SHA-256. X509_HASH_NONE means that the hash comes from the parameters, as for PSS, or that there
// is none to choose, as for the Edwards curves.
constexpr struct {
  Oid oid;
  zx509signaturetype type;
  zx509hash hash;
} kAlgorithms[] = {
    {{1, 2, 840, 113549, 1, 1, 11}, X509_SIGNATURE_RSA_PKCS1, X509_HASH_SHA256},
    {{1, 2, 840, 113549, 1, 1, 12}, X509_SIGNATURE_RSA_PKCS1, X509_HASH_SHA384},
    {{1, 2, 840, 113549, 1, 1, 13}, X509_SIGNATURE_RSA_PKCS1, X509_HASH_SHA512},
    {{1, 2, 840, 113549, 1, 1, 14}, X509_SIGNATURE_RSA_PKCS1, X509_HASH_SHA224},
    {{1, 2, 840, 113549, 1, 1, 5}, X509_SIGNATURE_RSA_PKCS1, X509_HASH_SHA1},
    {{1, 2, 840, 10045, 4, 3, 1}, X509_SIGNATURE_ECDSA, X509_HASH_SHA224},
    {{1, 2, 840, 10045, 4, 3, 2}, X509_SIGNATURE_ECDSA, X509_HASH_SHA256},
    {{1, 2, 840, 10045, 4, 3, 3}, X509_SIGNATURE_ECDSA, X509_HASH_SHA384},
    {{1, 2, 840, 10045, 4, 3, 4}, X509_SIGNATURE_ECDSA, X509_HASH_SHA512},
    {{1, 2, 840, 10045, 4, 1}, X509_SIGNATURE_ECDSA, X509_HASH_SHA1},
    {oid::kRsaPss, X509_SIGNATURE_RSA_PSS, X509_HASH_NONE},
    {oid::kEd25519, X509_SIGNATURE_ED25519, X509_HASH_NONE},
    {oid::kEd448, X509_SIGNATURE_ED448, X509_HASH_NONE},
};

// Hashes under their own identifiers, as PSS parameters name them, both for the content and for
// the mask.
constexpr struct {
  Oid oid;
  zx509hash hash;
} kDigests[] = {
    {{1, 3, 14, 3, 2, 26}, X509_HASH_SHA1},
    {{2, 16, 840, 1, 101, 3, 4, 2, 1}, X509_HASH_SHA256},
    {{2, 16, 840, 1, 101, 3, 4, 2, 2}, X509_HASH_SHA384},
    {{2, 16, 840, 1, 101, 3, 4, 2, 3}, X509_HASH_SHA512},
    {{2, 16, 840, 1, 101, 3, 4, 2, 4}, X509_HASH_SHA224},
};

constexpr Oid kMgf1{1, 2, 840, 113549, 1, 1, 8};

bool readDigest(const Der& algorithm, zx509hash& hash) {
  Der name, null;
  // The identifier may stand alone or be followed by a NULL, as both forms are in use. Anything
  // else after it is refused.
  if (!algorithm.split(name) && !(algorithm.split(name, null) && null.is(kNull))) return false;
  auto* known = name.is(kOid) ? rowWithOid(kDigests, name.Value) : nullptr;
  // An unknown identifier leaves `hash` alone and fails the whole parse.
  if (known) hash = known->hash;
  return known;
}

// MGF1 is the only mask function accepted. Its hash is read separately and may differ from the
// content's.
bool readMask(const Der& algorithm, zx509hash& hash) {
  Der name, digest;
  return algorithm.split(name, digest) && name.is(kOid) && name.Value == kMgf1 &&
         readDigest(digest, hash);
}

// RSASSA-PSS-params (RFC 4055): four optional fields, each with an explicit tag.
bool readPssParameters(zbytesview parameters, zx509signature& scheme) {
  Der sequence;
  // The sequence must be the only element, so bytes after it are an error. Absent parameters fail
  // here too, because their view is empty.
  if (!DerReader(parameters).last(sequence) || !sequence.is(kSequence)) return false;
  DerReader fields(sequence);
  // An absent field is a success that keeps its default. A field that is there must unwrap from
  // its explicit tag and be readable.
  auto optional = [&](uint32 number, auto read) {
    Der field, value;
    return !fields.next(constructed(number), field) || (field.unwrap(value) && read(value));
  };
  // The standard's defaults, set before reading because absent fields keep them. An empty sequence
  // therefore means SHA-1 for both hashes, a salt of 20 bytes and trailer 1.
  scheme = {X509_SIGNATURE_RSA_PSS, X509_HASH_SHA1, X509_HASH_SHA1, 20, 1};
  uint64 trailer = 1;
  // The fields are tried in the order of their tags. If [2] comes before [0], then 0 and 1 count
  // as absent, 2 is read, and the leftover [0] makes done() fail.
  return optional(0, [&](const Der& value) { return readDigest(value, scheme.Hash); }) &&
         optional(1, [&](const Der& value) { return readMask(value, scheme.MaskHash); }) &&
         optional(2, [&](const Der& value) { return value.asUnsigned(scheme.SaltSize); }) &&
         optional(3, [&](const Der& value) { return value.asUnsigned(trailer); }) &&
         fields.done() && trailer == 1 &&
         scheme.SaltSize != ZRT_RSA_PSS_SALT_ANY;  // The verifier would accept every length.
}

// Completes the scheme, and returns what is wrong with the parameters, or null.
cstr readParameters(const zx509algorithm& algorithm, zx509signature& scheme) {
  bool absent = !algorithm.HasParameters;
  switch (scheme.Type) {
    case X509_SIGNATURE_RSA_PKCS1:
      // Both forms occur in certificates, and they mean the same.
      if (absent || isNull(algorithm.Parameters)) return nullptr;
      return "RSA PKCS#1 signature parameters must be NULL or absent";
    case X509_SIGNATURE_RSA_PSS:
      if (readPssParameters(algorithm.Parameters, scheme)) return nullptr;
      return "RSASSA-PSS parameters are missing or malformed";
    case X509_SIGNATURE_ECDSA:
      return absent ? nullptr : "ECDSA signature parameters must be absent";
    case X509_SIGNATURE_ED25519:
      return absent ? nullptr : "Ed25519 signature parameters must be absent";
    // Only Ed448 is left, as the type was taken from kAlgorithms.
    default:
      return absent ? nullptr : "Ed448 signature parameters must be absent";
  }
}

// The flag and the view must agree, since a caller can fill in the structure by hand: parameters
// that are announced must have bytes, and others must have neither pointer nor size.
bool isConsistent(const zx509algorithm& algorithm) {
  zbytesview parameters = algorithm.Parameters;
  return hasBytes(algorithm.Oid) &&
         (algorithm.HasParameters ? hasBytes(parameters) : !parameters.Data && !parameters.Size);
}

}  // namespace

bool checkSignaturePolicy(const DerCall& op, const zx509algorithm& algorithm, bool allowSha1,
                          cstr unknownAlgorithm, cstr usesSha1) {
  zx509signature scheme;
  zx509result parsed = zrtX509SignatureParse(&algorithm, &scheme);
  // A parser error already explains what is wrong, so it is wrapped. An unknown algorithm leaves
  // no error behind, so the next line makes one.
  if (parsed == X509_ERROR) return op.wrapAs(ZERR_PROTOCOL, X509_ERROR_SIGNATURE, unknownAlgorithm);
  if (parsed == X509_DONE) return op.failPeer(X509_ERROR_SIGNATURE, unknownAlgorithm);
  // A PSS algorithm that leaves out its hash field has SHA-1 by default, so it needs the
  // permission as well.
  return scheme.Hash != X509_HASH_SHA1 || allowSha1 || op.failPeer(X509_ERROR_SIGNATURE, usesSha1);
}

}  // namespace zrt::x509

using namespace zrt::x509;

// X509_DONE means an unknown algorithm and sets no error, so that callers can word their own. The
// output is written only on success.
zx509result zrtX509SignatureParse(const zx509algorithm* algorithm, zx509signature* output) {
  if (!algorithm || !output || !isConsistent(*algorithm)) return refuse();
  auto* known = rowWithOid(kAlgorithms, algorithm->Oid);
  if (!known) return X509_DONE;
  // The fields not named here start at zero, which is what isConsistent in signature.cpp demands
  // of schemes other than PSS.
  zx509signature scheme{known->type, known->hash};
  if (cstr mistake = readParameters(*algorithm, scheme)) {
    return DerCall{"x509-signature-parse"}.malformed(X509_ERROR_SIGNATURE_ALGORITHM, mistake);
  }
  *output = scheme;
  return X509_VALUE;
}
