// Comparing distinguished names (RFC 5280, 7.1): RDN by RDN, each as a set of attributes.
#include "zrt/core/ascii.h"
#include "zrt/x509/cursor.h"
#include "zrt/x509/host.h"
#include "zrt/x509/name.h"
#include "zrt/x509/oid.h"
#include "zrt/x509/stringprep.h"

namespace zrt::x509 {
namespace {

struct Attribute {
  // These two types are ASCII and compare without case. For the others the value's tag decides.
  bool isIa5() const {
    return type.Value == oid::kDomainComponent || type.Value == oid::kEmailAddress;
  }

  Der whole, type, value;
};

// Of an RDN in a name that was opened.
bool nextAttribute(DerReader& rdn, Attribute& attribute) {
  return rdn.next(attribute.whole) && attribute.whole.split(attribute.type, attribute.value);
}

// Null if there is none.
cstr ia5Mistake(const Attribute& attribute) {
  std::string_view text = asText(attribute.value.Value);
  bool isLabel = attribute.type.Value == oid::kDomainComponent;
  if (!attribute.value.is(universal(ZASN1_IA5_STRING))) {
    return "caseIgnoreIA5Match attribute is not IA5String";
  }
  if (text.empty() || text.size() > (isLabel ? kMaxLabelSize : 255)) {
    return isLabel ? "domainComponent label length is invalid" : "emailAddress length is invalid";
  }
  if (!isAscii(text)) return "IA5String contains a non-ASCII octet";
  return isLabel && !isDnsLabel(text) ? "domainComponent is not one RFC 4519 label" : nullptr;
}

bool checkString(const Attribute& attribute, Effort& effort) {
  if (attribute.isIa5()) {
    cstr mistake = ia5Mistake(attribute);
    return !mistake || kCompareNames.malformed(X509_ERROR_NAME, mistake);
  }
  if (!isDirectoryString(attribute.value.Tag)) return true;
  PreparedString text(effort);
  zx509result prepared = text.prepare(attribute.value);
  // X509_DONE from prepare means a string that breaks the rules but no error yet, so raise() is
  // needed to report it.
  return prepared == X509_VALUE || (prepared == X509_DONE && text.raise());
}

// One that breaks the rules of its type equals none, not even itself.
zx509result attributesEqual(const Attribute& left, const Attribute& right, Effort& effort) {
  // Charged before any work, because rdnsEqual compares the attributes of a set pair by pair and
  // its cost grows with the square of the set's size.
  if (!effort.spend(left.whole.Raw.Size + right.whole.Raw.Size)) return X509_ERROR;
  if (!sameBytes(left.type.Value, right.type.Value)) return X509_DONE;
  if (left.isIa5()) {
    return valueIf(!ia5Mistake(left) && !ia5Mistake(right) &&
                   ascii::equalFold(asText(left.value.Value), asText(right.value.Value)));
  }
  // Raw includes the tag, so a value that is not a directory string equals only the same encoding.
  // Two directory strings with different tags can still be equal by their prepared text.
  if (!isDirectoryString(left.value.Tag) || !isDirectoryString(right.value.Tag)) {
    return valueIf(sameBytes(left.value.Raw, right.value.Raw));
  }
  PreparedString leftText(effort), rightText(effort);
  zx509result prepared = leftText.prepare(left.value);
  if (prepared == X509_VALUE) prepared = rightText.prepare(right.value);
  return prepared == X509_VALUE ? valueIf(leftText == rightText) : prepared;
}

bool countEqual(const Der& rdn, const Attribute& wanted, Effort& effort, size_t& count) {
  DerReader attributes(rdn);
  count = 0;
  for (Attribute attribute; nextAttribute(attributes, attribute);) {
    zx509result equal = attributesEqual(wanted, attribute, effort);
    if (equal == X509_ERROR) return false;
    count += equal == X509_VALUE;
  }
  return true;
}

size_t sizeOf(zbytesview list) {
  DerReader values(list);
  size_t count = 0;
  for (Der value; values.next(value);) count++;
  return count;
}

// Two sets of one size are equal if each member of the one is as frequent in the other.
zx509result rdnsEqual(const Der& left, const Der& right, Effort& effort) {
  size_t size = sizeOf(left.Value);
  if (size != sizeOf(right.Value)) return X509_DONE;
  DerReader attributes(left);
  for (Attribute attribute; nextAttribute(attributes, attribute);) {
    size_t here = 1, there;
    if (size > 1 && !countEqual(left, attribute, effort, here)) return X509_ERROR;
    // The counts matter for repeated members: in {a, a, b} and {a, b, b} the sizes agree, but a
    // occurs twice here and once there, so the answer is no.
    if (!countEqual(right, attribute, effort, there)) return X509_ERROR;
    // Zero means that the attribute does not even equal itself. Without this test, 0 on both sides
    // would pass as equal.
    if (here == 0 || here != there) return X509_DONE;
  }
  return X509_VALUE;
}

}  // namespace

bool Name::open(zbytesview der) {
  zx509namecursor cursor;
  if (!zrtX509NameInit(der, &cursor)) return false;
  // The name keeps views, so the bytes must outlive it. The comparisons work on rdns_, the content
  // of the outer sequence, and need a successful open first.
  der_ = der;
  rdns_ = {cursor.Rdns.Data, cursor.Rdns.Size};
  rdnCount_ = sizeOf(rdns_);
  return effort_.spend(2 * der.Size);
}

zx509result Name::compare(zbytesview der, bool prefixSuffices) {
  Name other(effort_);
  if (!other.open(der)) return X509_ERROR;
  if (sameBytes(rdns_, other.rdns_)) return valueOrError(checkStrings());
  zx509result result = matchRdns(other.rdns_, prefixSuffices);
  // matchRdns stops at the first difference, so later strings may not have been looked at. A no
  // therefore stands only if both names pass checkStrings, and otherwise becomes an error.
  return result != X509_DONE || (checkStrings() && other.checkStrings()) ? result : X509_ERROR;
}

zx509result Name::matches(zbytesview der) {
  if (!effort_.spend(der.Size)) return X509_ERROR;
  // Compared before any string is read, so a name with bad strings still matches its own encoding.
  if (sameBytes(der, der_)) return X509_VALUE;
  Der other;
  if (!DerReader(der).next(other) || sizeOf(other.Value) != rdnCount_) return X509_DONE;
  zx509result result = matchRdns(other.Value, false);
  // So far only the outer layers of the other name were decoded. equals opens it in full before a
  // yes is given.
  return result == X509_VALUE ? equals(der) : result;
}

zx509result Name::liesBelow(zbytesview der) {
  Name base(effort_);
  if (!base.open(der)) return X509_ERROR;
  // DER values carry their own length, so a byte prefix that is itself a run of whole RDNs ends at
  // an RDN boundary. If the bytes differ, the RDNs are compared by their rules.
  return asText(rdns_).starts_with(asText(base.rdns_)) ? X509_VALUE : isWithin(der);
}

zx509result Name::matchRdns(zbytesview others, bool prefixSuffices) const {
  DerReader ours(rdns_), theirs(others);
  for (Der our, their; theirs.next(their);) {
    if (!ours.next(our)) return X509_DONE;
    if (!effort_.spend(our.Raw.Size)) return X509_ERROR;
    if (zx509result equal = rdnsEqual(our, their, effort_); equal != X509_VALUE) return equal;
  }
  // Every RDN of the other name has matched in order. Leftover RDNs of ours are allowed for a
  // prefix only: C, O, CN lies within C, O but does not equal it.
  return valueIf(prefixSuffices || ours.done());
}

bool Name::checkStrings() {
  if (stringsChecked_) return true;
  if (!effort_.spend(rdns_.Size)) return false;
  DerReader rdns(rdns_);
  for (Der rdn; rdns.next(rdn);) {
    DerReader attributes(rdn);
    for (Attribute attribute; nextAttribute(attributes, attribute);) {
      if (!checkString(attribute, effort_)) return false;
    }
  }
  return stringsChecked_ = true;
}

zx509result hasDirectoryName(zx509gencursor list, zbytesview name, Effort& effort) {
  return findIn(list, zrtX509GeneralNameRead, [&](const zx509genname& entry) {
    return entry.Type == X509_NAME_DIRECTORY ? namesMatch(entry.Value, name, effort) : X509_DONE;
  });
}

}  // namespace zrt::x509

using namespace zrt;
using namespace zrt::x509;

zx509result zrtX509NameEqual(zbytesview left, zbytesview right) {
  if (!isValid(left) || !isValid(right)) return refuse();
  // Unlike matches, equals reports broken strings as an error even when the bytes are identical.
  // The new budget covers this one call.
  Effort effort(kCompareNames, X509_ERROR_NAME);
  Name name(effort);
  return name.open(left) ? name.equals(right) : X509_ERROR;
}

zx509result zrtX509NameWithin(zbytesview der, zbytesview base) {
  if (!isValid(der) || !isValid(base)) return refuse();
  Effort effort(kCompareNames, X509_ERROR_NAME);
  Name name(effort);
  // The order of the arguments matters: der is the name that may go on after base ends. A name
  // lies within itself.
  return name.open(der) ? name.isWithin(base) : X509_ERROR;
}
