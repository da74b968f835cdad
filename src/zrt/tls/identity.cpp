// What all identities share, and the one whose key is the application's.
#include "zrt/tls/identity.h"

#include "zrt/tls/key_scheme.h"

namespace zrt::tls {
namespace {

constexpr Call kCreate = identityCall("create-tls-identity");
constexpr Call kSign = identityCall("sign-tls-identity");

// False for null, with the error set under the given operation.
bool exists(const ztlsidentity* identity, cstr operation) {
  return identity || identityCall(operation).refuse("TLS identity is null");
}

// Adds to `total`, which the caller starts at zero. Refuses a certificate without data or size,
// and a sum that overflows.
bool sumSizes(std::span<const zbytesview> certificates, size_t& total) {
  for (zbytesview certificate : certificates) {
    if (!certificate.Data || !certificate.Size) {
      return kCreate.refuse("TLS identity certificate is empty");
    }
    if (__builtin_add_overflow(total, certificate.Size, &total)) {
      return kCreate.fail(ZERR_RANGE, "TLS identity storage size overflows");
    }
  }
  return true;
}

// Leaves signing to the application's callbacks. Only Sign is required: without Supports, every
// scheme that fits the key type is accepted, and without Release nothing is called at the end.
struct ExternalIdentity final : ztlsidentity {
  ~ExternalIdentity() override {
    if (signer.Release) signer.Release(signer.Context);
  }

  bool supports(ztlsversion version, ztlssignature scheme) const override {
    return !signer.Supports || signer.Supports(signer.Context, version, scheme);
  }
  // The length of a foreign signature is not known beforehand, so this bound makes the signing
  // below measure first.
  size_t sizeBound() const override { return SIZE_MAX; }
  bool measure(const Request& request, size_t& size) const override {
    // An empty output asks for the size alone, so the application's Sign must accept a capacity of
    // 0 and still set the size.
    return sign(request, {}, size);
  }
  bool sign(const Request& request, std::span<uint8> output, size_t& size) const override {
    return signer.Sign(signer.Context, request.version, request.scheme, request.message,
                       output.data(), output.size(), &size);
  }

  ztlsidentityconfig signer{};
};

// The cause of a signer's failure is what the signer set, never an older error. What it sets and
// then succeeds is dropped.
bool askSigner(cstr failure, auto ask) {
  FreshError fresh;
  if (!ask()) return kSign.wrap(failure);
  zrtClearError();
  return true;
}

bool measure(const ztlsidentity& identity, const ztlsidentity::Request& request, size_t& size) {
  return askSigner("TLS identity signature sizing failed",
                   [&] { return identity.measure(request, size); }) &&
         (size != 0 ||
          kSign.fail(ZERR_STATE, "TLS identity signer returned an empty signature size"));
}

bool sign(const ztlsidentity& identity, const ztlsidentity::Request& request,
          std::span<uint8> output, size_t& size) {
  // Measuring may cost a signature, so it is left out where there is room for any.
  if (output.size() < identity.sizeBound()) {
    // For Ed25519, whose signatures have 64 bytes, a buffer of 64 skips this, while one of 63 is
    // measured and refused as too small.
    if (!measure(identity, request, size)) return false;
    if (output.size() < size) {
      return kSign.fail(ZERR_RANGE, "TLS identity signature buffer is too small");
    }
  }
  // Clears the measured value, so a signer that succeeds without setting the size is caught below.
  // The upper check is needed because the second call may report another size than the first.
  size = 0;
  return askSigner("TLS identity signing failed",
                   [&] { return identity.sign(request, output, size); }) &&
         ((size != 0 && size <= output.size()) ||
          kSign.fail(ZERR_STATE, "TLS identity signer returned an invalid signature size"));
}

}  // namespace

Failed failIdentityAllocation() { return kCreate.wrap("TLS identity allocation failed"); }

}  // namespace zrt::tls

using namespace zrt;
using namespace zrt::tls;

// Meant for a new identity. A failure can leave it half filled, and newIdentity then drops it.
bool ztlsidentity::setChain(const zbytesview* certificates, size_t count, ztlsidentitytype type) {
  if (!certificates || count == 0 || type == ZTLS_IDENTITY_NONE) {
    return kCreate.refuse("TLS identity configuration is incomplete");
  }
  // With 16-byte views and a 64-bit size_t this refuses a count of 1 << 60, whose array size would
  // wrap.
  if (count > SIZE_MAX / sizeof *certificates) {
    return kCreate.fail(ZERR_RANGE, "TLS identity certificate count overflows");
  }
  size_t total = 0;
  if (!sumSizes({certificates, count}, total)) return false;
  // Both reservations come before any view is taken, since growing bytes_ later would leave the
  // earlier views dangling. For certificates of 900 and 1200 bytes, 2100 are reserved and the
  // second view starts at offset 900.
  if (!bytes_.reserve(total) || !chain_.reserve(count)) return failIdentityAllocation();
  zx509cert leaf, other;
  for (zbytesview original : std::span(certificates, count)) {
    zbytesview copy{bytes_.end(), original.Size};
    // Parses the copy, so that whatever the leaf's public key may point at belongs to the
    // identity. chain_ is empty only in the first round, so the first certificate becomes the
    // leaf; the others are parsed just to check them.
    if (!bytes_.append(asSpan(original)) ||
        !zrtX509Parse(copy.Data, copy.Size, chain_.empty() ? &leaf : &other)) {
      return kCreate.wrap("TLS identity certificate parsing failed", ZERR_PROTOCOL);
    }
    chain_.pushReserved(copy);
  }
  if (!zrtX509PublicKey(&leaf, &publicKey_)) {
    return kCreate.wrap("TLS identity leaf public key parsing failed", ZERR_PROTOCOL);
  }
  type_ = type;
  return identityTypeOf(publicKey_) == type ||
         kCreate.fail(ZERR_VALUE, "TLS identity type does not match the leaf certificate");
}

ztlsidentity* zrtTlsIdentityCreate(const ztlsidentityconfig* config) {
  if (!config || !config->Sign) return kCreate.refuse("TLS identity custom signer is missing");
  auto identity =
      newIdentity<ExternalIdentity>(config->Certificates, config->CertificateCount, config->Type);
  // Set last, so that a failed creation does not call Release and the application keeps its
  // Context.
  if (identity) identity->signer = *config;
  return identity.release();
}

ztlsidentity* zrtTlsIdentityRetain(const ztlsidentity* identity) {
  constexpr Call kRetain = identityCall("retain-tls-identity");
  if (!exists(identity, kRetain.operation)) return nullptr;
  if (identity->references.tryRetain()) return const_cast<ztlsidentity*>(identity);
  return kRetain.fail(ZERR_STATE, "TLS identity reference is invalid");
}

void zrtTlsIdentityRelease(ztlsidentity* identity) {
  if (identity && identity->references.releaseChecked() == 0) destroy(identity);
}

// NONE marks a null identity without doubt, since setChain refuses it as a type.
ztlsidentitytype zrtTlsIdentityType(const ztlsidentity* identity) {
  return exists(identity, "get-tls-identity-type") ? identity->type() : ZTLS_IDENTITY_NONE;
}

size_t zrtTlsIdentityCertificateCount(const ztlsidentity* identity) {
  return exists(identity, "count-tls-identity-certificates") ? identity->chain().size() : 0;
}

// The view points into the identity's own bytes, so it holds only while the caller keeps a
// reference.
bool zrtTlsIdentityCertificate(const ztlsidentity* identity, size_t index, zbytesview* output) {
  constexpr Call kGet = identityCall("get-tls-identity-certificate");
  if (!exists(identity, kGet.operation)) return false;
  if (!output) return kGet.refuse("TLS identity certificate output is null");
  if (index >= identity->chain().size()) {
    return kGet.fail(ZERR_RANGE, "TLS identity certificate index is out of range");
  }
  *output = identity->chain()[index];
  return true;
}

bool zrtTlsIdentityPublicKey(const ztlsidentity* identity, zx509pubkey* key) {
  constexpr Call kGet = identityCall("get-tls-identity-public-key");
  if (!exists(identity, kGet.operation)) return false;
  if (!key) return kGet.refuse("TLS identity public key output is null");
  *key = identity->publicKey();
  return true;
}

bool zrtTlsIdentityCanSign(const ztlsidentity* identity, ztlsversion version,
                           ztlssignature scheme) {
  return exists(identity, "query-tls-identity-sign") && identity->canSign(version, scheme);
}

// A null output of capacity 0 asks for the size only; with a buffer, the signature is written too.
// `outSize` is set on success alone.
bool zrtTlsIdentitySign(const ztlsidentity* identity, ztlsversion version, ztlssignature scheme,
                        zbytesview message, void* output, size_t capacity, size_t* outSize) {
  if (!exists(identity, kSign.operation)) return false;
  if (!outSize || !isValid(message) || (!output && capacity != 0)) {
    return kSign.refuse("TLS identity signing arguments are invalid");
  }
  // Upholds the rule of Request that the identity can sign with the scheme, which the subclasses
  // do not check again.
  if (!identity->canSign(version, scheme)) {
    return kSign.fail(ZERR_VALUE, "TLS identity does not support the signature scheme");
  }
  ztlsidentity::Request request{version, scheme, message};
  size_t size = 0;
  bool done = output ? sign(*identity, request, {static_cast<uint8*>(output), capacity}, size)
                     : measure(*identity, request, size);
  if (done) *outSize = size;
  return done;
}
