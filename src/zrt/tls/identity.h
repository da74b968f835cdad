// An identity is a certificate chain, which this base keeps, and a way to sign, which a subclass
// for each kind of key adds. Nothing but the reference count changes after creation.
#pragma once

#include "zrt/core/ownership.h"
#include "zrt/core/vector.h"
#include "zrt/core/view.h"
#include "zrt/tls/error.h"
#include "zrt/tls_identity.h"

struct ztlsidentity {
 public:
  virtual ~ztlsidentity() = default;

  // Copies and parses the chain, whose leaf must have a key of the type.
  [[nodiscard]] bool setChain(const zbytesview* certificates, size_t count, ztlsidentitytype type);

  ztlsidentitytype type() const { return type_; }
  std::span<const zbytesview> chain() const { return chain_; }
  const zx509pubkey& publicKey() const { return publicKey_; }

  bool canSign(ztlsversion version, ztlssignature scheme) const {
    return zrtTlsSignatureCompatible(version, scheme, type_) && supports(version, scheme);
  }

  struct Request {
    ztlsversion version;
    ztlssignature scheme;  // One that it can sign.
    zbytesview message;
  };
  // No signature is longer.
  virtual size_t sizeBound() const = 0;
  virtual bool measure(const Request&, size_t& size) const {
    size = sizeBound();
    return true;
  }
  // `output` has room for the signature.
  virtual bool sign(const Request& request, std::span<uint8> output, size_t& size) const = 0;

  mutable zrt::RefCount references;

 private:
  virtual bool supports(ztlsversion, ztlssignature) const { return true; }

  ztlsidentitytype type_ = ZTLS_IDENTITY_NONE;
  zrt::Vector<uint8> bytes_;  // Of all certificates.
  zrt::Vector<zbytesview> chain_;
  zx509pubkey publicKey_{};
};

namespace zrt::tls {

using IdentityPtr = Handle<ztlsidentity, zrtTlsIdentityRelease>;

constexpr Call identityCall(cstr operation) { return {kErrors, ZTLS_ERROR_IDENTITY, operation}; }

[[gnu::cold]] Failed failIdentityAllocation();

// An identity that has its chain and still lacks its key.
template <class Identity>
Owned<Identity> newIdentity(const zbytesview* certificates, size_t count, ztlsidentitytype type) {
  Owned<Identity> identity(new (onHeap()) Identity);
  if (!identity) return failIdentityAllocation();
  return identity->setChain(certificates, count, type) ? std::move(identity) : nullptr;
}

}  // namespace zrt::tls
