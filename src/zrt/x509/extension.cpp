// The extensions of a certificate: as a list, and those that validation reads as typed values.
#include "zrt/x509/extension.h"

#include "zrt/x509/name.h"

namespace zrt::x509 {
namespace {

// These name the operation in errors, and are not the OIDs of the same names in `oid::`. They are
// shared, so that the accessor for a certificate and the parser for bare DER report alike.
constexpr DerCall kSubjectKeyId{"x509-subject-key-id"};
constexpr DerCall kAuthorityKeyId{"x509-authority-key-id"};

// Turns the BIT STRING into a mask in which bit n is the named bit n. The content 02 84 has the
// bits 100001, so bits 0 and 5 are set and the mask is 0x21. `output` is written only after all
// checks.
bool parseKeyUsage(zbytesview der, uint16* output) {
  constexpr DerCall op{"x509-key-usage"};
  auto malformed = [&](cstr message) { return op.malformed(X509_ERROR_KEY_USAGE, message); };
  Der value;
  zbytesview bits;
  uint8 unused;
  if (!op.parse(der, value, X509_ERROR_KEY_USAGE, "KeyUsage is not one valid DER BIT STRING")) {
    return false;
  }
  if (!zrtDerBitString(&value, &bits, &unused)) {
    return op.wrapAs(ZERR_PROTOCOL, X509_ERROR_KEY_USAGE, "KeyUsage is not a DER BIT STRING");
  }
  // The size is tested first, because the mask has room for just two bytes.
  if (bits.Size < 1 || bits.Size > 2 || namedBitsOf(value.Value) > kNamedBits) {
    return malformed("KeyUsage contains invalid bits");
  }
  uint16 usage = namedBitsOf(value.Value);
  // These two bits only narrow what keyAgreement allows, and mean nothing without it.
  bool oneWay = usage & (X509_USAGE_ENCIPHER_ONLY | X509_USAGE_DECIPHER_ONLY);
  if (usage == 0 || (oneWay && !(usage & X509_USAGE_KEY_AGREEMENT))) {
    return malformed("KeyUsage is empty or uses agreement-only bits without keyAgreement");
  }
  // Named bits must drop trailing zeros: 01 84 has the same bits set as 02 84, but ends in a zero.
  if (!endsInSetBit(value.Value)) return malformed("KeyUsage named bits are not minimally encoded");
  *output = usage;
  return true;
}

bool parseBasicConstraints(zbytesview der, zx509basicconstraints* output) {
  constexpr DerCall op{"x509-basic-constraints"};
  constexpr cstr kInvalid = "BasicConstraints has invalid defaults, path limit or trailing fields";
  Der sequence, flag, number;
  if (!op.parseSequence(der, sequence, X509_ERROR_BASIC_CONSTRAINTS,
                        "BasicConstraints is not one valid DER sequence")) {
    return false;
  }
  DerReader fields(sequence);
  // The initializers run from left to right, which is the order of the fields in the encoding.
  bool isCa = fields.next(kBoolean, flag), hasLimit = fields.next(kInteger, number);
  uint64 limit = 0;
  if (hasLimit && !zrtDerUInt64(&number, &limit)) {
    return op.wrapAs(ZERR_PROTOCOL, X509_ERROR_BASIC_CONSTRAINTS, kInvalid);
  }
  // A flag that is present must be true, since DER leaves out the default, and a path limit is
  // allowed only with it. So an empty sequence is valid and means no CA, while a lone INTEGER 0 or
  // an explicit FALSE is refused. The limit must also survive the narrowing to 32 bits below.
  if ((isCa ? !flag.Value.Data[0] : hasLimit) || limit > UINT32_MAX || !fields.done()) {
    return op.malformed(X509_ERROR_BASIC_CONSTRAINTS, kInvalid);
  }
  *output = {isCa, hasLimit, uint32(limit)};
  return true;
}

// The OID list does the checks, so an empty list or a repeated purpose is an error here too; only
// the code is changed.
bool parsePurposes(zbytesview der, zx509oidcursor* purposes) {
  return zrtX509OidInit(der, purposes) ||
         DerCall{"x509-extended-key-usage"}.wrapAs(ZERR_PROTOCOL, X509_ERROR_EXTENDED_KEY_USAGE,
                                                   "ExtendedKeyUsage contains an invalid OID list");
}

bool readAuthorityKeyId(const Der& value, zx509authoritykeyid& id) {
  constexpr cstr kInvalid =
      "AuthorityKeyIdentifier has invalid fields, order or issuer/serial pair";
  DerReader fields(value);
  // `keyId` and `serial` are copied below even when absent, so they start out empty. `issuer` is
  // looked at only if it was found.
  Der keyId{}, issuer, serial{};
  id.HasKeyId = fields.next(primitive(0), keyId);
  id.HasIssuer = fields.next(constructed(1), issuer);
  id.HasSerial = fields.next(primitive(2), serial);
  id.KeyId = keyId.Value;
  id.Serial = serial.Value;
  if (id.HasIssuer && !readGeneralNames(kAuthorityKeyId, issuer, id.Issuer)) {
    return kAuthorityKeyId.wrapAs(ZERR_PROTOCOL, X509_ERROR_KEY_IDENTIFIER, kInvalid);
  }
  // The identifier needs a nonempty key ID or, without one, an issuer; issuer and serial come only
  // as a pair. A key ID alone passes, an issuer without a serial does not, and neither does an
  // empty sequence. The serial's own tag replaces that of INTEGER, so its content has to be
  // checked as one here.
  return (value.is(kSequence) && fields.done() && (id.HasKeyId ? !keyId.empty() : id.HasIssuer) &&
          id.HasIssuer == id.HasSerial && (!id.HasSerial || isContentOf(kInteger, id.Serial))) ||
         kAuthorityKeyId.malformed(X509_ERROR_KEY_IDENTIFIER, kInvalid);
}

}  // namespace

// Bit 0 is the highest bit of the first byte: 80 gives 0x001, and 00 80 gives 0x100 (flag bytes,
// without the count before them). Callers must have limited the flags to two bytes, since the mask
// has 16 bits.
uint16 namedBitsOf(zbytesview content) {
  zbytesview bits = bitsOf(content);
  uint16 mask = 0;
  for (size_t n = 0; n < 8 * bits.Size; n++) mask |= (bits.Data[n / 8] >> (7 - n % 8) & 1) << n;
  return mask;
}

}  // namespace zrt::x509

using namespace zrt;
using namespace zrt::x509;

// Empty input is valid and gives a cursor without items, which is how a certificate without
// extensions reads. Anything else is checked as a whole before the cursor is set.
bool zrtX509ExtensionListInit(zbytesview der, zx509extcursor* cursor) {
  if (!cursor) return refuse();
  const DerCall op{"x509-extension-list", der};
  Der list{};
  if (der.Size != 0 &&
      !(op.parse(der, list, X509_ERROR_DER, "Extensions is not one complete canonical DER value") &&
        checkExtensions(op, list))) {
    return false;
  }
  *cursor = {list.cursor()};
  return true;
}

bool zrtX509ExtensionInit(const zx509cert* cert, zx509extcursor* cursor) {
  return cert ? zrtX509ExtensionListInit(cert->Extensions, cursor) : refuse();
}

zx509result zrtX509ExtensionRead(zx509extcursor* cursor, zx509ext* output) {
  return advance(cursor, output, [&](const Der& value, zx509ext& extension) {
    const DerCall op{"x509-extension-read", {cursor->Items.Data, cursor->Items.Size}};
    return readExtension(op, value, extension);
  });
}

// The cursor is made only to have the list checked; the search then goes over `list` itself. An
// absent extension is a failure here and sets an error, so callers for whom it is optional must
// tell ZERR_NOT_FOUND from the rest.
bool zrtX509ExtensionListFind(zbytesview list, const void* oid, size_t oidSize, zx509ext* output) {
  constexpr DerCall op{"x509-extension-list-find"};
  zbytesview type{static_cast<cbytes>(oid), oidSize};
  if (!hasBytes(type) || !output) return refuse();
  zx509extcursor checked;
  return zrtX509ExtensionListInit(list, &checked) && publish(output, [&](zx509ext& extension) {
           return findExtension(op, list, type, extension) == X509_VALUE ||
                  op.fail(ZERR_NOT_FOUND, X509_ERROR_NOT_FOUND,
                          "requested X.509 extension was not found");
         });
}

bool zrtX509ExtensionFind(const zx509cert* cert, const void* oid, size_t oidSize,
                          zx509ext* output) {
  return cert ? zrtX509ExtensionListFind(cert->Extensions, oid, oidSize, output) : refuse();
}

// The result keeps an absent extension apart from a bad one, so callers must compare it with
// X509_VALUE and not take it for a bool.
zx509result zrtX509KeyUsage(const zx509cert* cert, uint16* usage) {
  return readValue(cert, {oid::kKeyUsage, "x509-profile"}, parseKeyUsage, usage);
}

zx509result zrtX509BasicConstraints(const zx509cert* cert, zx509basicconstraints* output) {
  return readValue(cert, {oid::kBasicConstraints, "x509-profile"}, parseBasicConstraints, output);
}

zx509result zrtX509ExtendedKeyUsage(const zx509cert* cert, zx509oidcursor* purposes) {
  return readValue(cert, {oid::kExtendedKeyUsage, "x509-profile"}, parsePurposes, purposes);
}

zx509result zrtX509SubjectAltName(const zx509cert* cert, zx509gencursor* names) {
  return readValue(cert, {oid::kSubjectAltName, "x509-profile"}, zrtX509GeneralNameInit, names);
}

zx509result zrtX509IssuerAltName(const zx509cert* cert, zx509gencursor* names) {
  return readValue(cert, {oid::kIssuerAltName, "x509-profile"}, zrtX509GeneralNameInit, names);
}

// The rule also fixes how the extension must be marked: a critical one is an error even if its
// value is well-formed. `zrtX509SubjectKeyIdParse()` sees only the value and cannot check that.
zx509result zrtX509SubjectKeyId(const zx509cert* cert, zbytesview* keyId) {
  constexpr ExtensionRule kRule{oid::kSubjectKeyId, kSubjectKeyId.operation, Marking::kNonCritical,
                                X509_ERROR_KEY_IDENTIFIER,
                                "SubjectKeyIdentifier must be non-critical"};
  return readValue(cert, kRule, zrtX509SubjectKeyIdParse, keyId);
}

zx509result zrtX509AuthorityKeyId(const zx509cert* cert, zx509authoritykeyid* identifier) {
  constexpr ExtensionRule kRule{oid::kAuthorityKeyId, kAuthorityKeyId.operation,
                                Marking::kNonCritical, X509_ERROR_KEY_IDENTIFIER,
                                "AuthorityKeyIdentifier must be non-critical"};
  return readValue(cert, kRule, zrtX509AuthorityKeyIdParse, identifier);
}

zx509result zrtX509NameConstraints(const zx509cert* cert, zx509nameconstraints* constraints) {
  return readValue(cert, {oid::kNameConstraints, "x509-name-constraints"},
                   zrtX509NameConstraintsParse, constraints);
}

bool zrtX509SubjectKeyIdParse(zbytesview der, zbytesview* keyId) {
  if (!keyId) return refuse();
  Der value;
  return kSubjectKeyId.parse(der, value, X509_ERROR_KEY_IDENTIFIER,
                             "SubjectKeyIdentifier is not one DER OCTET STRING") &&
         publish(keyId, [&](zbytesview& octets) -> bool {
           // Both the type and the length are tested: 04 00 is an OCTET STRING, but is refused as
           // an empty key ID.
           if (!zrtDerOctets(&value, &octets)) {
             return kSubjectKeyId.wrapAs(ZERR_PROTOCOL, X509_ERROR_KEY_IDENTIFIER,
                                         "SubjectKeyIdentifier is not an OCTET STRING");
           }
           return !value.empty() ||
                  kSubjectKeyId.malformed(X509_ERROR_KEY_IDENTIFIER,
                                          "SubjectKeyIdentifier must be a nonempty OCTET STRING");
         });
}

// Any single DER value gets past `parse()`; `readAuthorityKeyId()` is what insists on a sequence.
bool zrtX509AuthorityKeyIdParse(zbytesview der, zx509authoritykeyid* output) {
  if (!output) return refuse();
  Der value;
  return kAuthorityKeyId.parse(der, value, X509_ERROR_KEY_IDENTIFIER,
                               "AuthorityKeyIdentifier is not one DER sequence") &&
         publish(output, [&](zx509authoritykeyid& id) { return readAuthorityKeyId(value, id); });
}

// Checks the whole list before it sets the cursor: each item must be an OID, and none may occur
// twice.
bool zrtX509OidInit(zbytesview der, zx509oidcursor* cursor) {
  if (!cursor) return refuse();
  constexpr DerCall op{"x509-oids"};
  constexpr cstr kInvalid = "OID list is empty, malformed or contains duplicates";
  Der list;
  if (!op.parseSequence(der, list, X509_ERROR_OID_LIST, "OID list is not one valid DER sequence")) {
    return false;
  }
  if (list.empty()) return op.malformed(X509_ERROR_OID_LIST, kInvalid);
  OidSet seen;
  DerReader items(list);
  for (Der item; items.next(item);) {
    zbytesview oid;
    // Asked before the insertion, so that a failed `insert()` can only mean a duplicate. The
    // 1024th OID is still accepted, the next is not.
    if (seen.full())
      return op.malformed(X509_ERROR_OID_LIST, "OID list has more than 1024 entries");
    if (!zrtDerOid(&item, &oid)) return op.wrapAs(ZERR_PROTOCOL, X509_ERROR_OID_LIST, kInvalid);
    if (!seen.insert(oid)) return op.malformed(X509_ERROR_OID_LIST, kInvalid);
  }
  *cursor = {list.cursor()};
  return true;
}

zx509result zrtX509OidRead(zx509oidcursor* cursor, zbytesview* output) {
  // Static, so that the lambdas can call it without capturing it.
  static constexpr DerCall op{"x509-oid-read"};
  return advance(
      cursor, output,
      [](const Der& value, zbytesview& oid) {
        // The type is tested again, so a cursor over other items gives an error and not their
        // content.
        return zrtDerOid(&value, &oid) || op.wrapAs(ZERR_PROTOCOL, X509_ERROR_OID_LIST,
                                                    "OID cursor item is not an OBJECT IDENTIFIER");
      },
      [] {
        return op.wrapAs(ZERR_PROTOCOL, X509_ERROR_OID_LIST, "OID cursor contains malformed DER");
      });
}
