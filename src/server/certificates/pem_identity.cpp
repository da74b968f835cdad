#include "server/certificates/pem_identity.h"

#include "common/secret.h"
#include "zrt/pem.h"
#include "zrt/x509/oid.h"

namespace cvn {
namespace {

using namespace zrt;
using std::string_view;

constexpr cstr kCertificate = "CERTIFICATE";
constexpr cstr kPkcs1 = "RSA PRIVATE KEY", kPkcs8 = "PRIVATE KEY", kSec1 = "EC PRIVATE KEY";

size_t countBoundaries(string_view text, cstr side, cstr label) {
  char line[64];
  string_view marker(line, std::snprintf(line, sizeof line, "-----%s %s-----", side, label));
  size_t count = 0;
  for (size_t at = 0; (at = text.find(marker, at)) != text.npos; at += marker.size()) ++count;
  return count;
}

cstr currentMessage() { return zrtGetError() ? zrtErrorMessage(zrtGetError()) : "unknown error"; }

struct KeyKind {
  bool isEc() const { return type == X509_KEY_EC; }
  bool isRsa() const { return type == X509_KEY_RSA || type == X509_KEY_RSA_PSS; }

  cstr name() const {
    constexpr cstr kTypes[] = {"unknown", "RSA",   "RSA-PSS", "EC",
                               "Ed25519", "Ed448", "X25519",  "X448"};
    constexpr cstr kCurves[] = {"EC (unknown curve)", "EC P-256", "EC P-384", "EC P-521"};
    static_assert(std::size(kTypes) == X509_KEY_X448 + 1 &&
                  std::size(kCurves) == X509_CURVE_P521 + 1);
    return isEc() ? kCurves[curve] : kTypes[type];
  }

  // Whether a private key of this kind can't be the leaf's, for all that is known of it.
  bool contradicts(KeyKind leaf) const {
    if (!isEc()) return isRsa() && leaf.isEc();
    return !leaf.isEc() || (curve != X509_CURVE_UNKNOWN && curve != leaf.curve);
  }

  zx509keytype type = X509_KEY_UNKNOWN;
  zx509curve curve = X509_CURVE_UNKNOWN;
};

KeyKind kindOfPkcs8(zbytesview der) {
  using namespace x509;
  Der key, version, algorithm, name, curve;
  if (!DerReader(der).last(key) || !key.is(kSequence)) return {};
  DerReader fields(key);
  if (!fields.next(kInteger, version) || !fields.next(kSequence, algorithm)) return {};
  DerReader parts(algorithm);
  if (!parts.next(kOid, name)) return {};
  if (name.Value == oid::kRsa) return {X509_KEY_RSA};
  if (name.Value == oid::kRsaPss) return {X509_KEY_RSA_PSS};
  if (name.Value != oid::kEcPublicKey) return {};
  if (!parts.next(kOid, curve)) return {X509_KEY_EC};
  if (curve.Value == oid::kP256) return {X509_KEY_EC, X509_CURVE_P256};
  if (curve.Value == oid::kP384) return {X509_KEY_EC, X509_CURVE_P384};
  return {X509_KEY_EC, curve.Value == oid::kP521 ? X509_CURVE_P521 : X509_CURVE_UNKNOWN};
}

class PrivateKey {
 public:
  bool read(string_view pem, Problem& problem) {
    size_t blocks = 0;
    for (cstr label : {kPkcs1, kPkcs8, kSec1}) {
      size_t count = countBoundaries(pem, "BEGIN", label);
      if (count != countBoundaries(pem, "END", label)) {
        return problem.set("tls private key PEM block is incomplete: %s", label);
      }
      blocks += count;
      if (count) label_ = label;
    }
    if (blocks != 1) {
      return problem.set("tls private key expects exactly one supported PEM block; found %zu",
                         blocks);
    }
    return block_.read(pem, label_) ||
           problem.set("tls private key PEM decode failed: %s", currentMessage());
  }

  zbytesview der() const { return block_.der(); }

  KeyKind kind() const {
    if (label_ == kPkcs8) return kindOfPkcs8(der());
    return {label_ == kPkcs1 ? X509_KEY_RSA : X509_KEY_EC};
  }

 private:
  cstr label_ = nullptr;
  common::PemBlock block_;
};

using Builder = ztlsidentity* (*)(const zbytesview*, size_t, zbytesview);

Builder builderFor(KeyKind leaf) {
  if (leaf.isRsa()) return zrtTlsIdentityRsa;
  if (leaf.isEc() && leaf.curve == X509_CURVE_P256) return zrtTlsIdentityP256;
  return leaf.isEc() && leaf.curve == X509_CURVE_P384 ? zrtTlsIdentityP384 : nullptr;
}

}  // namespace

bool Chain::append(string_view pem) {
  size_t expected = countBoundaries(pem, "BEGIN", kCertificate), found = 0;
  zpemcursor cursor;
  if (expected == 0 || expected != countBoundaries(pem, "END", kCertificate) ||
      !zrtPemInit(&cursor, pem.data(), pem.size())) {
    return false;
  }
  for (zpemblock block; zrtPemRead(&cursor, &block) == ZPEM_BLOCK;) {
    if (asText(block.Label) != kCertificate) continue;
    size_t size;
    Owned<uint8> der(zrtPemDecodeNew(&block, &size));
    if (!der || !views_.push({der.get(), size}) || !owners_.push(std::move(der))) return false;
    ++found;
  }
  return found == expected;
}

bool holdsPrivateKey(string_view pem) { return pem.find("PRIVATE KEY-----") != pem.npos; }

tls::IdentityPtr makeIdentity(const Chain& chain, string_view keyPem, Problem& problem) {
  std::span<const zbytesview> certificates = chain.certificates();
  if (certificates.empty()) return problem.set("tls identity requires a leaf certificate");
  zx509cert certificate;
  zx509pubkey publicKey;
  if (!zrtX509Parse(certificates[0].Data, certificates[0].Size, &certificate) ||
      !zrtX509PublicKey(&certificate, &publicKey)) {
    return problem.set("tls leaf certificate public key parse failed: %s", currentMessage());
  }
  KeyKind leaf{publicKey.Type, publicKey.Curve};
  Builder build = builderFor(leaf);
  if (!build) return problem.set("tls leaf certificate key is unsupported: %s", leaf.name());

  PrivateKey key;
  if (!key.read(keyPem, problem)) return nullptr;
  if (key.kind().contradicts(leaf)) {
    return problem.set("tls certificate uses %s but private key uses %s", leaf.name(),
                       key.kind().name());
  }
  tls::IdentityPtr identity(build(certificates.data(), certificates.size(), key.der()));
  if (identity) return identity;
  return problem.set("tls identity build failed for %s certificate: %s", leaf.name(),
                     currentMessage());
}

}  // namespace cvn
