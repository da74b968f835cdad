// Reading distinguished names, general names and name constraints.
#include "zrt/x509/cursor.h"
#include "zrt/x509/fields.h"
#include "zrt/x509/host.h"
#include "zrt/x509/name.h"

namespace zrt::x509 {
namespace {

bool hasGeneralNameShape(const Der& value, NameForm form) {
  if (value.Tag.Class != ZASN1_CONTEXT || value.empty()) return false;
  // A constraint's address is followed by a mask of equal length, so it takes 8 or 32 bytes where
  // a plain name takes 4 or 16.
  size_t copies = form == NameForm::kConstraint ? 2 : 1, size = value.Value.Size;
  switch (value.Tag.Number) {
    case X509_NAME_OTHER:
    case X509_NAME_X400:
    // A directory name is a CHOICE, so its context tag wraps the complete Name. This is why
    // readGeneralName can pass the contents to zrtX509NameInit.
    case X509_NAME_DIRECTORY:
    case X509_NAME_EDI:
      return value.Tag.Constructed;
    case X509_NAME_EMAIL:
    case X509_NAME_DNS:
    case X509_NAME_URI:
      return !value.Tag.Constructed && isAscii(asText(value.Value));
    case X509_NAME_IP:
      return !value.Tag.Constructed && (size == 4 * copies || size == 16 * copies);
    case X509_NAME_REGISTERED_ID:
      return !value.Tag.Constructed && isContentOf(kOid, value.Value);
    default:
      return false;
  }
}

// Narrows the text forms, of which the shape check asks only that they be ASCII. An email base
// with an @ must be a full mailbox; other email bases and all URI and DNS bases must be a host
// name after one leading dot is dropped, so .b.test is judged as b.test.
bool checkBase(const DerCall& op, const zx509genname& base) {
  std::string_view text = asText(base.Value);
  bool valid = true;
  if (base.Type == X509_NAME_EMAIL && text.find('@') != text.npos) {
    valid = splitMailbox(text).has_value();
  } else if (base.Type == X509_NAME_EMAIL || base.Type == X509_NAME_URI ||
             base.Type == X509_NAME_DNS) {
    valid = dnsName(text.substr(text.starts_with('.'))).has_value();
  }
  return valid || op.malformed(X509_ERROR_NAME_CONSTRAINTS,
                               "NameConstraints base has an invalid DNS, email or URI form");
}

// An optional INTEGER from 0 on, under a tag of its own.
bool readDistance(DerReader& fields, uint32 tag, bool& present, zbytesview& distance) {
  Der field;
  present = fields.next(primitive(tag), field);
  if (!present) return true;
  if (!isContentOf(kInteger, field.Value) || isNegative(field.Value)) return false;
  // Zero leaves distance untouched, so it must be passed in empty. By that empty value readSubtree
  // recognizes a minimum spelled out as 0 and refuses it, whereas a maximum of 0 is accepted as
  // present with no bytes.
  if (!isZero(field.Value)) distance = withoutSign(field.Value);
  return true;
}

// The order is base, [0], [1]. Each distance is looked for only as the next field, so a maximum
// placed before a minimum leaves the minimum unread and fields.done() refuses the subtree.
bool readSubtree(const DerCall& op, const Der& value, zx509subtree& subtree) {
  constexpr cstr kMalformed = "GeneralSubtree has an invalid base, distance or field order";
  DerReader fields(value);
  Der base;
  if (!value.is(kSequence) || !fields.next(base)) {
    return op.malformed(X509_ERROR_NAME_CONSTRAINTS, kMalformed);
  }
  if (!readGeneralName(op, base, NameForm::kConstraint, subtree.Base) ||
      !checkBase(op, subtree.Base)) {
    return op.wrapAs(ZERR_PROTOCOL, X509_ERROR_NAME_CONSTRAINTS, kMalformed);
  }
  subtree.Raw = value.Raw;
  // A minimum of 0 is the default, which DER leaves out.
  return (readDistance(fields, 0, subtree.HasMinimum, subtree.Minimum) &&
          (!subtree.HasMinimum || subtree.Minimum.Size != 0) &&
          readDistance(fields, 1, subtree.HasMaximum, subtree.Maximum) && fields.done()) ||
         op.malformed(X509_ERROR_NAME_CONSTRAINTS, kMalformed);
}

bool readConstraints(const DerCall& op, const Der& value, zx509nameconstraints& constraints) {
  // A value that isn't a SEQUENCE gets no fields. Neither list is then found, and the last check
  // below refuses it.
  DerReader fields(value.is(kSequence) ? value.Value : zbytesview{});
  auto optional = [&](uint32 tag, bool& present, zx509subtreecursor& subtrees) {
    Der list;
    present = fields.next(constructed(tag), list);
    if (present) subtrees = {list.cursor()};
    return !present ||
           checkList<zx509subtree>(op, list, readSubtree, X509_ERROR_NAME_CONSTRAINTS,
                                   "GeneralSubtrees must contain at least one canonical subtree");
  };
  if (!optional(0, constraints.HasPermitted, constraints.Permitted) ||
      !optional(1, constraints.HasExcluded, constraints.Excluded)) {
    return false;
  }
  // If [1] comes before [0], the search for [0] finds nothing, [1] is taken, and [0] remains
  // unread, so done() fails. A repeated list is caught the same way.
  return (fields.done() && (constraints.HasPermitted || constraints.HasExcluded)) ||
         op.malformed(X509_ERROR_NAME_CONSTRAINTS,
                      "NameConstraints is empty, malformed, duplicated or out of order");
}

// Fixes the form so that one function serves both checkList, which judges the list up front, and
// zrtX509GeneralNameRead, which reads it later under the same rules.
bool readPlainName(const DerCall& op, const Der& value, zx509genname& name) {
  return readGeneralName(op, value, NameForm::kPlain, name);
}

}  // namespace

bool readGeneralName(const DerCall& op, const Der& value, NameForm form, zx509genname& name) {
  constexpr cstr kMalformed = "GeneralName has an invalid tag, form or content";
  if (!hasGeneralNameShape(value, form)) return op.malformed(X509_ERROR_GENERAL_NAME, kMalformed);
  // Filled in before a directory name is parsed, so after a failure it can hold a rejected value:
  // go by the return value.
  name = {zx509gennametype(value.Tag.Number), value.Raw, value.Value};
  zx509namecursor unused;
  return name.Type != X509_NAME_DIRECTORY || zrtX509NameInit(name.Value, &unused) ||
         op.wrapAs(ZERR_PROTOCOL, X509_ERROR_GENERAL_NAME, kMalformed);
}

bool readGeneralNames(const DerCall& op, const Der& list, zx509gencursor& names) {
  if (!checkList<zx509genname>(op, list, readPlainName, X509_ERROR_GENERAL_NAME,
                               "GeneralNames must contain at least one valid name")) {
    return false;
  }
  names = {list.cursor()};
  return true;
}

}  // namespace zrt::x509

using namespace zrt;
using namespace zrt::x509;

// The cursor is written only on success. An empty name is allowed, and reading it gives X509_DONE
// at once.
bool zrtX509NameInit(zbytesview der, zx509namecursor* cursor) {
  if (!cursor) return refuse();
  const DerCall op{"x509-name", der};
  Der name;
  if (!op.parse(der, name, X509_ERROR_DER, "X.509 Name is not valid DER") ||
      !checkName(op, name, EmptyName::kAllowed)) {
    return false;
  }
  *cursor = {name.cursor()};
  return true;
}

// Walks two levels, the RDNs and the attributes within each, as one flat sequence. It works on a
// copy of the cursor and stores it back only with a complete attribute, so an error or the end
// leaves the caller's cursor where it was and the next call answers the same.
zx509result zrtX509NameRead(zx509namecursor* cursor, zx509nameattr* output) {
  if (!cursor || !output) return refuse();
  zx509namecursor next = *cursor;
  const DerCall op{"x509-name-read", {next.Rdns.Data, next.Rdns.Size}};
  // A loop rather than a single step, so that an RDN without attributes would be passed over
  // instead of read from.
  while (!next.Active || zrtDerDone(&next.Attributes)) {
    Der rdn;
    zderresult result = zrtDerRead(&next.Rdns, &rdn);
    if (result == ZDER_DONE) return X509_DONE;
    if (result == ZDER_ERROR || !rdn.is(kSet)) {
      return op.malformed(X509_ERROR_NAME, "X.509 Name cursor contains a malformed RDN");
    }
    // Rdn counts the RDNs opened so far, one more than the index of the current one. The first RDN
    // makes it 1, and the output subtracts 1 to report 0.
    next = {next.Rdns, rdn.cursor(), next.Rdn + 1, true};
  }
  Der attribute, type, value;
  if (zrtDerRead(&next.Attributes, &attribute) != ZDER_VALUE ||
      !readAttribute(op, attribute, type, value)) {
    return X509_ERROR;
  }
  *output = {attribute.Raw, type.Value, value.Tag, value.Value, next.Rdn - 1};
  *cursor = next;
  return X509_VALUE;
}

// Expects the contents of the OID without tag and length, such as 55 04 03 for commonName. The
// first match in encoded order wins, and output is left alone if there is none.
bool zrtX509NameFind(zbytesview der, const void* oid, size_t oidSize, zx509nameattr* output) {
  zbytesview type{static_cast<cbytes>(oid), oidSize};
  if (!hasBytes(type) || !output) return refuse();
  zx509namecursor cursor;
  if (!zrtX509NameInit(der, &cursor)) return false;
  for (zx509nameattr attribute; zrtX509NameRead(&cursor, &attribute) == X509_VALUE;) {
    if (!sameBytes(attribute.Oid, type)) continue;
    *output = attribute;
    return true;
  }
  return DerCall{"x509-name-find"}.fail(ZERR_NOT_FOUND, X509_ERROR_NOT_FOUND,
                                        "requested X.509 Name attribute was not found");
}

bool zrtX509GeneralNameInit(zbytesview der, zx509gencursor* cursor) {
  if (!cursor) return refuse();
  constexpr DerCall op{"x509-general-names"};
  Der list;
  return op.parseSequence(der, list, X509_ERROR_GENERAL_NAME,
                          "GeneralNames is not one valid DER sequence") &&
         readGeneralNames(op, list, *cursor);
}

zx509result zrtX509GeneralNameRead(zx509gencursor* cursor, zx509genname* output) {
  // Static, so that the lambdas below can use it without a capture.
  static constexpr DerCall op{"x509-general-name-read"};
  return advance(
      cursor, output,
      [](const Der& value, zx509genname& name) { return readPlainName(op, value, name); },
      [] {
        return op.wrapAs(ZERR_PROTOCOL, X509_ERROR_GENERAL_NAME,
                         "GeneralNames cursor contains malformed DER");
      });
}

bool zrtX509NameConstraintsParse(zbytesview der, zx509nameconstraints* output) {
  if (!output) return refuse();
  constexpr DerCall op{"x509-name-constraints"};
  Der value;
  return op.parse(der, value, X509_ERROR_NAME_CONSTRAINTS,
                  "NameConstraints is not one canonical DER value") &&
         publish(output,
                 [&](auto& constraints) { return readConstraints(op, value, constraints); });
}

// Applies readSubtree again, the function the lists were checked with during parsing, so a cursor
// yields no subtree that breaks those rules.
zx509result zrtX509SubtreeRead(zx509subtreecursor* cursor, zx509subtree* output) {
  return advance(cursor, output, [](const Der& value, zx509subtree& subtree) {
    return readSubtree({"x509-subtree-read"}, value, subtree);
  });
}
