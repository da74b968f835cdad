// The structures that certificates, CRLs and keys are built from. Each function takes one value
// that has been decoded, checks it, and may leave its output half written when it fails.
#pragma once

#include "zrt/x509/der_call.h"

namespace zrt::x509 {

[[nodiscard]] bool readAlgorithm(const DerCall& op, const Der& value, zx509algorithm& algorithm);
[[nodiscard]] bool readSerial(const DerCall& op, const Der& value, zbytesview& serial);
[[nodiscard]] bool readTime(const DerCall& op, const Der& value, ztime& time);
[[nodiscard]] bool readPublicKey(const DerCall& op, const Der& value, zx509pubkey& key);

// A SubjectPublicKeyInfo that stands alone, as in a "PUBLIC KEY" block.
[[nodiscard]] bool parsePublicKey(zbytesview der, zx509pubkey& key);

enum class EmptyName { kRefused, kAllowed };
// The structure only. What the attributes' values hold matters when names are compared.
[[nodiscard]] bool checkName(const DerCall& op, const Der& name, EmptyName empty);
[[nodiscard]] bool readAttribute(const DerCall& op, const Der& attribute, Der& type, Der& value);

// The first leaves the extension's value unexamined, which will do in an object that was parsed.
[[nodiscard]] bool splitExtension(const DerCall& op, const Der& value, zx509ext& extension);
[[nodiscard]] bool readExtension(const DerCall& op, const Der& value, zx509ext& extension);
[[nodiscard]] bool checkExtensions(const DerCall& op, const Der& list);

// Looks in the `Extensions` view of a certificate, CRL or CRL entry.
[[nodiscard]] zx509result findExtension(const DerCall& op, zbytesview list, zbytesview oid,
                                        zx509ext& extension);

// Finds a repeated identifier in a list from outside. It is sorted and has a limit, so that a long
// list costs little time and no heap.
class OidSet {
 public:
  bool full() const { return size_ == std::size(oids_); }
  // False if it is there already. The set must not be full.
  bool insert(zbytesview oid);

 private:
  zbytesview oids_[1024];
  size_t size_ = 0;
};

}  // namespace zrt::x509
