/*
 * Checks decoded DER values against the shapes of algorithm identifiers, serials, times, names and
 * extensions. Byte fields in the outputs are views into the same input, and a failure is reported
 * through the caller's DerCall. checkExtensions examines a whole list once, including the DER
 * inside each value and repeated identifiers; findExtension later walks such a list with the
 * lighter splitExtension and relies on that first pass. The exported functions at the end decode
 * one complete value and pass it to the same readers.
 */
#include "zrt/x509/fields.h"

#include "zrt/core/ascii.h"

namespace zrt::x509 {
namespace {

// The length comes first, so back() is not called on empty text. Success is also what lets
// takePair index without checks: with 12 digits the text has exactly 13 characters.
bool isDigitsAndZ(std::string_view text, size_t digits) {
  return text.size() == digits + 1 && text.back() == 'Z' &&
         std::all_of(text.begin(), text.end() - 1, ascii::isDigit);
}

int takePair(std::string_view& digits) {
  int number = (digits[0] - '0') * 10 + (digits[1] - '0');
  digits.remove_prefix(2);
  return number;
}

}  // namespace

bool readAlgorithm(const DerCall& op, const Der& value, zx509algorithm& algorithm) {
  auto malformed = [&](cstr message) {
    return op.malformed(X509_ERROR_ALGORITHM, message, value.Raw);
  };
  if (!value.is(kSequence)) return malformed("AlgorithmIdentifier must be a DER sequence");
  DerReader fields(value);
  // Parameters start out zeroed because their Raw is stored below even when none were present.
  Der oid, parameters{};
  if (!fields.next(kOid, oid))
    return malformed("AlgorithmIdentifier is missing its object identifier");
  bool hasParameters = fields.next(parameters);
  if (!fields.done())
    return malformed("AlgorithmIdentifier contains more than one parameter value");
  algorithm = {value.Raw, oid.Value, parameters.Raw, hasParameters};
  return true;
}

bool readSerial(const DerCall& op, const Der& value, zbytesview& serial) {
  serial = value.Value;
  return value.is(kInteger) ||
         op.malformed(X509_ERROR_SERIAL, "serial number must be a canonical DER integer",
                      value.Raw);
}

bool readTime(const DerCall& op, const Der& value, ztime& time) {
  auto malformed = [&](cstr message) { return op.malformed(X509_ERROR_TIME, message, value.Raw); };
  std::string_view text = asText(value.Value);
  zdatetime date{};
  if (value.is(universal(ZASN1_UTC_TIME))) {
    if (!isDigitsAndZ(text, 12)) return malformed("UTCTime must be exactly YYMMDDHHMMSSZ");
    date.Year = takePair(text);
    // Two digits cover 1950 to 2049: 50 gives 1950, 99 gives 1999, 00 gives 2000 and 49 gives
    // 2049.
    date.Year += date.Year >= 50 ? 1900 : 2000;
  } else if (value.is(universal(ZASN1_GENERALIZED_TIME))) {
    if (!isDigitsAndZ(text, 14))
      return malformed("GeneralizedTime must be exactly YYYYMMDDHHMMSSZ");
    date.Year = 100 * takePair(text);
    // A separate statement, since each call shortens the text and the operands of one sum have no
    // fixed order. 2031 becomes 100 * 20, then plus 31.
    date.Year += takePair(text);
  } else {
    return malformed("X.509 time uses an unsupported ASN.1 type");
  }
  // Both forms are now down to the same ten digits and a Z, so the fields must be listed in the
  // order of the text.
  for (int* field : {&date.Month, &date.Day, &date.Hour, &date.Minute, &date.Second}) {
    *field = takePair(text);
  }
  // Leap seconds are refused here; the other ranges are left to zrtTimeMake.
  if (date.Second > 59) return malformed("X.509 time contains an invalid second");
  return zrtTimeMake(&date, &time) ||
         op.wrapAs(ZERR_PROTOCOL, X509_ERROR_TIME, "X.509 time contains an invalid calendar value",
                   value.Raw);
}

bool readAttribute(const DerCall& op, const Der& attribute, Der& type, Der& value) {
  return (attribute.split(type, value) && type.is(kOid)) ||
         op.malformed(X509_ERROR_NAME, "Name attribute must contain exactly an OID and one value",
                      attribute.Raw);
}

bool checkName(const DerCall& op, const Der& name, EmptyName empty) {
  auto malformed = [&](cstr message, const Der& at) {
    return op.malformed(X509_ERROR_NAME, message, at.Raw);
  };
  if (!name.is(kSequence)) return malformed("X.509 Name must be a DER sequence", name);
  DerReader rdns(name);
  for (Der rdn; rdns.next(rdn);) {
    if (!rdn.is(kSet)) return malformed("X.509 Name RDN must be a DER set", rdn);
    DerReader attributes(rdn);
    for (Der attribute, type, value; attributes.next(attribute);) {
      if (!readAttribute(op, attribute, type, value)) return false;
    }
    // An empty set would pass the loop and leave done() true, so it needs its own test.
    if (rdn.empty() || !attributes.done()) {
      return malformed("X.509 Name RDN must contain at least one valid attribute", rdn);
    }
  }
  // The loop ends after the last RDN or at one that cannot be decoded, and done() tells these
  // apart.
  if (rdns.done() && (!name.empty() || empty == EmptyName::kAllowed)) return true;
  return malformed("X.509 Name is malformed or unexpectedly empty", name);
}

bool splitExtension(const DerCall& op, const Der& value, zx509ext& extension) {
  auto malformed = [&](cstr message) {
    return op.malformed(X509_ERROR_EXTENSION, message, value.Raw);
  };
  if (!value.is(kSequence)) return malformed("X.509 Extension must be a DER sequence");
  DerReader fields(value);
  Der oid, flag, octets;
  if (!fields.next(kOid, oid) || fields.done()) {
    return malformed("X.509 Extension is missing its OID or value");
  }
  // Without the optional BOOLEAN this reads nothing, and the same element is taken as the OCTET
  // STRING below.
  bool critical = fields.next(kBoolean, flag);
  if (critical && (!flag.Value.Data[0] || fields.done())) {
    return malformed("Extension critical DEFAULT must be omitted when false");
  }
  if (!fields.last(octets) || !octets.is(kOctetString)) {
    return malformed("X.509 Extension must end with exactly one OCTET STRING");
  }
  extension = {value.Raw, oid.Value, critical, octets.Value};
  return true;
}

bool readExtension(const DerCall& op, const Der& value, zx509ext& extension) {
  if (!splitExtension(op, value, extension)) return false;
  return zrtDerValidate(extension.Value.Data, extension.Value.Size) ||
         op.wrapAs(ZERR_PROTOCOL, X509_ERROR_EXTENSION,
                   "X.509 extnValue does not contain one valid DER value", extension.Value);
}

bool checkExtensions(const DerCall& op, const Der& list) {
  auto malformed = [&](cstr message) {
    return op.malformed(X509_ERROR_EXTENSION, message, list.Raw);
  };
  if (!list.is(kSequence)) return malformed("Extensions must be a DER sequence");
  OidSet seen;
  DerReader items(list);
  for (Der item; items.next(item);) {
    // Tested before insert, which needs a free place: the 1024th extension is accepted and the
    // 1025th refused.
    if (seen.full()) return malformed("Extensions must not contain more than 1024 Extensions");
    zx509ext extension;
    if (!readExtension(op, item, extension)) return false;
    if (!seen.insert(extension.Oid)) {
      return op.malformed(X509_ERROR_DUPLICATE_EXTENSION, "Extensions repeat an object identifier",
                          item.Raw);
    }
  }
  return (items.done() && !list.empty()) ||
         malformed("Extensions must contain at least one Extension");
}

// The output is overwritten by each extension passed on the way, so it is meaningful only with
// X509_VALUE. Errors inside an item are reported under a call of their own, the rest under op.
zx509result findExtension(const DerCall& op, zbytesview list, zbytesview oid, zx509ext& extension) {
  if (list.Size == 0) return X509_DONE;
  if (Der sequence; DerReader(list).last(sequence) && sequence.is(kSequence)) {
    const DerCall reading{"x509-extension-read", sequence.Value};
    DerReader items(sequence);
    for (Der item; items.next(item);) {
      if (!splitExtension(reading, item, extension)) return X509_ERROR;
      // The first hit is enough, as checkExtensions refuses repeats.
      if (sameBytes(extension.Oid, oid)) return X509_VALUE;
    }
    if (items.done()) return X509_DONE;
  }
  return op.malformed(X509_ERROR_EXTENSION,
                      "validated X.509 object contains an invalid Extensions view");
}

bool OidSet::insert(zbytesview oid) {
  zbytesview* end = oids_ + size_;
  zbytesview* place = std::lower_bound(
      oids_, end, oid, [](zbytesview a, zbytesview b) { return asText(a) < asText(b); });
  if (place != end && sameBytes(*place, oid)) return false;
  // Shifts the tail up by one, from its end because the ranges overlap: putting B into A, C moves
  // C before B is written. In a full set this would write past the array.
  std::copy_backward(place, end, end + 1);
  *place = oid;
  size_++;
  return true;
}

}  // namespace zrt::x509

using namespace zrt::x509;

bool zrtX509TimeParse(zbytesview der, ztime* output) {
  if (!hasBytes(der) || !output) return refuse();
  const DerCall op{"x509-time", der};
  Der value;
  return op.parse(der, value, X509_ERROR_DER,
                  "X.509 time is not one complete canonical DER value") &&
         publish(output, [&](ztime& time) { return readTime(op, value, time); });
}

bool zrtX509AlgorithmParse(zbytesview der, zx509algorithm* algorithm) {
  if (!algorithm) return refuse();
  const DerCall op{"x509-algorithm", der};
  Der value;
  // readAlgorithm assigns its output only after its last check, so a failed call leaves the
  // caller's structure as it was.
  return op.parse(der, value, X509_ERROR_DER, "AlgorithmIdentifier is not valid DER") &&
         readAlgorithm(op, value, *algorithm);
}
