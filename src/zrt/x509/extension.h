// The one way in which a typed value is read from the extensions of a certificate, CRL or entry.
#pragma once

#include "zrt/x509/cursor.h"
#include "zrt/x509/fields.h"
#include "zrt/x509/oid.h"
#include "zrt/x509_extension.h"

namespace zrt::x509 {

enum class Marking { kEither, kCritical, kNonCritical };

struct ExtensionRule {
  Oid oid;
  cstr operation;
  Marking marking = Marking::kEither;
  zx509error code = {};  // With the message, for the other marking.
  cstr message = nullptr;
};

// X509_DONE if the owner has no such extension.
template <class Value>
zx509result readValue(const auto* owner, const ExtensionRule& rule,
                      bool (*parse)(zbytesview, Value*), Value* output) {
  if (!owner || !output || !isValid(owner->Extensions)) return refuse();
  const DerCall op{rule.operation};
  zx509ext extension;
  zx509result found = findExtension(op, owner->Extensions, rule.oid, extension);
  if (found != X509_VALUE) return found;
  if (rule.marking == (extension.Critical ? Marking::kNonCritical : Marking::kCritical)) {
    return op.malformed(rule.code, rule.message);
  }
  return valueOrError(parse(extension.Value, output));
}

// For the `Extensions` view of a parsed object: has `check(extension)` look at each.
[[nodiscard]] bool forAllExtensions(zbytesview list, auto check) {
  zx509extcursor cursor;
  return zrtX509ExtensionListInit(list, &cursor) && forAll(cursor, zrtX509ExtensionRead, check);
}

// Turns a callback's answer about a critical extension into a verdict. Only an error that it sets
// can become the cause, and only if it reports one.
[[nodiscard]] bool askAboutCritical(const DerCall& op, auto ask, cstr failed, cstr unsupported) {
  FreshError fresh;
  zx509result answer = ask();
  if (answer == X509_ERROR) return op.wrapAs(ZERR_PROTOCOL, X509_ERROR_CRITICAL_EXTENSION, failed);
  zrtClearError();
  return answer == X509_VALUE || op.failPeer(X509_ERROR_CRITICAL_EXTENSION, unsupported);
}

// Key usages and revocation reasons are lists of up to nine named bits. Bit n is worth 1 << n.
inline constexpr uint16 kNamedBits = 0x1FF;
// Of the canonical content of a BIT STRING with one or two bytes of bits.
uint16 namedBitsOf(zbytesview content);
// DER drops trailing zero bits from such a list.
inline bool endsInSetBit(zbytesview content) {
  return asSpan(content).back() >> unusedBitsOf(content) & 1;
}

}  // namespace zrt::x509
