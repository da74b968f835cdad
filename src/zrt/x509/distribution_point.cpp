// Where a certificate's revocation lists are, and which certificates a list is for (RFC 5280,
// 4.2.1.13 and 5.2.5).
#include "zrt/x509/extension.h"
#include "zrt/x509/name.h"
#include "zrt/x509_crl.h"

namespace zrt::x509 {
namespace {

// In either form, so that the field's own reader can object to the wrong one.
bool nextNumbered(DerReader& fields, uint32 number, Der& field) {
  // A field that is absent leaves the reader where it is, so the next number can be tried.
  return fields.next(constructed(number), field) || fields.next(primitive(number), field);
}

// The content is the count of unused bits and one or two bytes of flags. The order of the tests
// matters: the size and form must hold before the bits are looked at, and `reasons` is assigned on
// the way. For example, 01 06 sets bits 5 and 6, which gives the mask 0x60.
bool readReasons(const DerCall& op, const Der& field, uint16& reasons) {
  zbytesview content = field.Value;
  bool valid = !field.Tag.Constructed && (content.Size == 2 || content.Size == 3) &&
               isContentOf(kBitString, content) && endsInSetBit(content) &&
               (reasons = namedBitsOf(content)) <= kNamedBits;
  return valid || op.malformed(X509_ERROR_DISTRIBUTION_POINT,
                               "ReasonFlags has an invalid tag, length or named-bit encoding");
}

// A SET under another tag, which the validation of DER has therefore not seen to be in order.
bool isRelativeName(const Der& choice) {
  // Each attribute must be exactly an OID and a value, and the encodings must ascend bytewise.
  // `previous` starts empty, so the first attribute passes; equal neighbours pass too. An empty
  // set is refused.
  DerReader attributes(choice);
  std::string_view previous;
  for (Der attribute, type, value; attributes.next(attribute); previous = asText(attribute.Raw)) {
    if (!attribute.split(type, value) || !type.is(kOid) || asText(attribute.Raw) < previous) {
      return false;
    }
  }
  return attributes.done() && !choice.empty();
}

bool readName(const DerCall& op, const Der& field, zx509distributionname& name) {
  constexpr cstr kInvalid = "DistributionPointName has an invalid choice or relative name";
  Der choice;
  // The field's tag is explicit, because a CHOICE has no tag of its own, so the chosen alternative
  // is one level further in.
  if (!field.unwrap(choice)) return op.malformed(X509_ERROR_DISTRIBUTION_POINT, kInvalid);
  if (choice.is(constructed(X509_DISTRIBUTION_FULL_NAME))) {
    name = {X509_DISTRIBUTION_FULL_NAME, choice.Raw, choice.Value};
    return readGeneralNames(op, choice, name.FullNames) ||
           op.wrapAs(ZERR_PROTOCOL, X509_ERROR_DISTRIBUTION_POINT, kInvalid);
  }
  // Filled in before the tag is tested; for any other tag the return below still fails.
  name = {X509_DISTRIBUTION_RELATIVE_NAME, choice.Raw, choice.Value};
  return (choice.is(constructed(X509_DISTRIBUTION_RELATIVE_NAME)) && isRelativeName(choice)) ||
         op.malformed(X509_ERROR_DISTRIBUTION_POINT, kInvalid);
}

// Reads the three optional fields in their order, and only then checks what is in them. A field
// that is out of order, repeated or unknown is never consumed, so `done()` fails at the end: with
// [1] before [0], the search for 0 finds nothing, 1 is taken, and [0] is left over.
bool readPoint(const DerCall& op, const Der& value, zx509distributionpoint& point) {
  constexpr cstr kInvalid = "DistributionPoint is empty, reasons-only, malformed or out of order";
  if (!value.is(kSequence)) return op.malformed(X509_ERROR_DISTRIBUTION_POINT, kInvalid);
  DerReader fields(value);
  Der name, reasons, issuer;
  point.Raw = value.Raw;
  point.HasName = nextNumbered(fields, 0, name);
  point.HasReasons = nextNumbered(fields, 1, reasons);
  // GeneralNames is a list, so only the constructed form can be right here, and a primitive field
  // 2 is left over.
  point.HasIssuer = fields.next(constructed(2), issuer);
  if (point.HasName && !readName(op, name, point.Name)) return false;
  if (point.HasReasons && !readReasons(op, reasons, point.Reasons)) return false;
  if (point.HasIssuer && !readGeneralNames(op, issuer, point.Issuer)) {
    return op.wrapAs(ZERR_PROTOCOL, X509_ERROR_DISTRIBUTION_POINT, kInvalid);
  }
  // Reasons alone do not say where a list is, so a name or an issuer has to be there.
  return (fields.done() && (point.HasName || point.HasIssuer)) ||
         op.malformed(X509_ERROR_DISTRIBUTION_POINT, kInvalid);
}

// All fields have defaults, but a value without any is refused, as are flags that spell out their
// default. The calls to `flag()` consume input, so they must stay in the order of the field
// numbers.
bool readIssuingPoint(const DerCall& op, const Der& value, zx509issuingpoint& point) {
  constexpr cstr kInvalid = "IssuingDistributionPoint has invalid fields, defaults or scope";
  if (!value.is(kSequence) || value.empty())
    return op.malformed(X509_ERROR_CRL_ISSUING_POINT, kInvalid);
  DerReader fields(value);
  bool allTrue = true;  // DER leaves out a flag that is false.
  // Tells whether the flag is present, not whether it is true. A present flag that is not exactly
  // the byte FF clears `allTrue`, which fails the whole value in the end.
  auto flag = [&](uint32 number) {
    Der field;
    if (!fields.next(primitive(number), field)) return false;
    allTrue &= asText(field.Value) == "\xFF";
    return true;
  };
  Der name, reasons;
  point.HasDistributionPoint = nextNumbered(fields, 0, name);
  point.OnlyUserCertificates = flag(1);
  point.OnlyCaCertificates = flag(2);
  point.HasReasons = nextNumbered(fields, 3, reasons);
  point.Indirect = flag(4);
  point.OnlyAttributeCertificates = flag(5);
  // The helpers report errors of a distribution point, so these are wrapped to give the caller the
  // code for a CRL's issuing point.
  if ((point.HasDistributionPoint && !readName(op, name, point.DistributionPoint)) ||
      (point.HasReasons && !readReasons(op, reasons, point.Reasons))) {
    return op.wrapAs(ZERR_PROTOCOL, X509_ERROR_CRL_ISSUING_POINT, kInvalid);
  }
  // The three scopes exclude each other: two of them make 2 and fail, none makes 0 and means no
  // restriction. `Indirect` is not a scope and may go with any of them.
  int kinds =
      point.OnlyUserCertificates + point.OnlyCaCertificates + point.OnlyAttributeCertificates;
  return (fields.done() && allTrue && kinds <= 1) ||
         op.malformed(X509_ERROR_CRL_ISSUING_POINT, kInvalid);
}

}  // namespace
}  // namespace zrt::x509

using namespace zrt::x509;

// The output is a view of `der`, which must outlive it.
bool zrtX509DistributionPointParse(zbytesview der, zx509distributionpoint* output) {
  if (!output) return refuse();
  constexpr DerCall op{"x509-distribution-point"};
  Der value;
  return op.parse(der, value, X509_ERROR_DISTRIBUTION_POINT,
                  "DistributionPoint is not one canonical DER value") &&
         publish(output, [&](auto& point) { return readPoint(op, value, point); });
}

bool zrtX509IssuingPointParse(zbytesview der, zx509issuingpoint* output) {
  if (!output) return refuse();
  constexpr DerCall op{"x509-crl-issuing-point"};
  Der value;
  return op.parse(der, value, X509_ERROR_CRL_ISSUING_POINT,
                  "IssuingDistributionPoint is not one canonical DER sequence") &&
         publish(output, [&](auto& point) { return readIssuingPoint(op, value, point); });
}

// Parses each point once just to check it, and sets the cursor only after the last, so one bad
// point refuses the whole list.
bool zrtX509DistributionInit(zbytesview der, zx509distributioncursor* cursor) {
  if (!cursor) return refuse();
  constexpr DerCall op{"x509-distribution-init"};
  Der list;
  if (!op.parseSequence(der, list, X509_ERROR_DISTRIBUTION_POINT,
                        "CRLDistributionPoints is not one canonical DER sequence")) {
    return false;
  }
  if (list.empty()) {
    return op.malformed(X509_ERROR_DISTRIBUTION_POINT,
                        "CRLDistributionPoints must contain at least one valid point");
  }
  DerReader points(list);
  zx509distributionpoint point;
  for (Der value; points.next(value);) {
    if (!readPoint(op, value, point)) return false;
  }
  *cursor = {list.cursor()};
  return true;
}

// The cursor holds nothing but encoded items, so each point is parsed again as it is read.
zx509result zrtX509DistributionRead(zx509distributioncursor* cursor,
                                    zx509distributionpoint* output) {
  return advance(cursor, output, [](const Der& value, zx509distributionpoint& point) {
    return readPoint({"x509-distribution-read"}, value, point);
  });
}
