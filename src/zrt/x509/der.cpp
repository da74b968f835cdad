// The one decoder of ASN.1. It describes a fault instead of setting an error, because the exported
// functions report it under their own names and the internal reader not at all.
#include "zrt/x509/der.h"

#include <optional>

#include "zrt/core/error.h"

namespace zrt::x509 {
namespace {

constexpr ErrorDomain kDerErrors{"zrt.asn1"};
// Sizes the array in `validate`, which so needs neither recursion nor allocation. The message
// there spells the number out, so the two must change together.
constexpr size_t kMaxDepth = 64;

// `at` points into the input and becomes an offset only in `report`, where the start of that input
// is known. A fault without `at` gives an error without offset, as in `checkType`.
struct Fault {
  zasn1error code;
  cstr message;
  cbytes at = nullptr;
  zerrkind kind = ZERR_PROTOCOL;

  Failed report(cstr operation, cbytes start = nullptr) const {
    return at ? kDerErrors.failAt(kind, code, operation, message, at - start)
              : kDerErrors.fail(kind, code, operation, message);
  }
};
using Verdict = std::optional<Fault>;  // Empty when all is well.

// Tag numbers from 31 on follow the identifier byte, in base 128.
Verdict decodeHighNumber(cbytes& at, cbytes end, uint32& number) {
  cbytes start = at - 1;
  if (at != end && (*at & 0x7F) == 0) {
    return Fault{ZASN1_ERROR_TAG, "high ASN.1 tag number is not minimally encoded", at};
  }
  number = 0;
  do {
    if (at == end) return Fault{ZASN1_ERROR_TAG, "high ASN.1 tag number is truncated", at};
    // Tested before the shift, so that no bit is lost: 0x1FFFFFF still takes seven more bits and
    // gives at most UINT32_MAX, while 0x2000000 would overflow.
    if (number > UINT32_MAX >> 7) {
      return Fault{ZASN1_ERROR_TAG, "ASN.1 tag number exceeds 32 bits", at, ZERR_RANGE};
    }
    number = number << 7 | (*at & 0x7F);
  } while (*at++ & 0x80);
  if (number >= 31) return {};
  return Fault{ZASN1_ERROR_TAG, "high ASN.1 tag form encodes a low tag number", start};
}

Verdict decodeLength(cbytes& at, cbytes end, size_t& length) {
  cbytes start = at;
  if (at == end) return Fault{ZASN1_ERROR_LENGTH, "DER value is truncated before its length", at};
  length = *at++;
  if (length < 0x80) return {};
  size_t count = length & 0x7F;
  // A count of zero is the indefinite form. The other tests keep the loop below from overflowing
  // `length` and from reading past `end`.
  if (count == 0 || count > sizeof length || count > size_t(end - at)) {
    return Fault{ZASN1_ERROR_LENGTH, "DER length is indefinite, oversized or truncated", start};
  }
  if (*at == 0) {
    return Fault{ZASN1_ERROR_LENGTH, "DER length contains a redundant leading zero", at};
  }
  // After 82, the bytes 01 00 give 256. After 81, the byte 01 gives 1, which the short form could
  // hold and is therefore refused.
  for (length = 0; count > 0; count--) length = length << 8 | *at++;
  if (length >= 0x80) return {};
  return Fault{ZASN1_ERROR_LENGTH, "DER long-form length is not minimal", start};
}

// This and the following function return what is wrong with a universal value, or null.
cstr formMistake(zasn1tag tag) {
  uint32 number = tag.Number;
  if (number == 0 || number == 15) return "reserved ASN.1 universal tag is not valid DER";
  if (number == ZASN1_SEQUENCE || number == ZASN1_SET) {
    return tag.Constructed ? nullptr : "DER sequence and set values must be constructed";
  }
  // These pass in either form. The rest must be primitive, strings included, so 24 00, a
  // constructed OCTET STRING, is refused.
  bool anyForm = (number >= 7 && number <= 9) || number == 11 || number == 14 || number > 30;
  return tag.Constructed && !anyForm ? "DER primitive value uses a constructed encoding" : nullptr;
}

bool isMinimalInteger(ByteSpan content) {
  if (content.size() < 2) return !content.empty();
  // The first byte is redundant if it only repeats the sign bit of the second. 00 7f fails because
  // 7f means the same, but 00 80 passes because 80 alone is negative.
  return content[0] != (content[1] < 0x80 ? 0x00 : 0xFF);
}

// The content must not be empty. The count is tested before it serves as a shift. For 01 81 the
// remainder is 0x81 % 2 = 1, so the unused bit is set.
bool hasCleanUnusedBits(ByteSpan content) {
  uint8 unused = content[0];
  return unused == 0 || (unused < 8 && content.size() > 1 && content.back() % (1 << unused) == 0);
}

// An arc is a run of base-128 digits that ends with a byte below 0x80. One that starts with 80 is
// padded, and content that ends within an arc is truncated.
bool isMinimalOid(ByteSpan content) {
  bool betweenArcs = true;
  for (uint8 byte : content) {
    if (betweenArcs && byte == 0x80) return false;
    betweenArcs = byte < 0x80;
  }
  return betweenArcs && !content.empty();
}

// Goes by the number alone, so the caller settles class and form. Types without a case pass with
// any content, and elements of a SEQUENCE are left to `validate`.
cstr contentMistake(uint32 number, ByteSpan content) {
  switch (number) {
    case ZASN1_BOOLEAN:
      if (content.size() == 1 && (content[0] == 0x00 || content[0] == 0xFF)) return nullptr;
      return "DER boolean must contain exactly 00 or FF";
    case ZASN1_INTEGER:
    case ZASN1_ENUMERATED:
      return isMinimalInteger(content) ? nullptr : "DER integer is empty or not minimally encoded";
    case ZASN1_BIT_STRING:
      if (content.empty()) return "DER bit string is missing the unused-bit count";
      if (hasCleanUnusedBits(content)) return nullptr;
      return "DER bit string has invalid or nonzero unused bits";
    case ZASN1_NULL:
      return content.empty() ? nullptr : "DER null value must be empty";
    case ZASN1_OBJECT_IDENTIFIER:
    case ZASN1_RELATIVE_OID:
      if (isMinimalOid(content)) return nullptr;
      return "DER object identifier is empty, truncated or nonminimal";
    default:
      return nullptr;
  }
}

// Decodes the value at `start`, which lies before `end`. Only success writes `value`.
[[gnu::always_inline]] inline Verdict decode(cbytes start, cbytes end, zdervalue& value) {
  zasn1tag tag{zasn1class(*start >> 6), *start & 0x1Fu, (*start & 0x20) != 0};
  cbytes at = start + 1;
  if (tag.Number == 0x1F) {
    if (Verdict fault = decodeHighNumber(at, end, tag.Number)) return fault;
  }
  size_t length = 0;
  if (Verdict fault = decodeLength(at, end, length)) return fault;
  // Compares with the bytes left, since `at + length` could overflow for a length near SIZE_MAX.
  if (length > size_t(end - at)) {
    return Fault{ZASN1_ERROR_LENGTH, "DER content extends beyond the input", at};
  }
  // With other classes the type depends on the context, so only a parser that knows it can check
  // the content, through `isContentOf`.
  if (tag.Class == ZASN1_UNIVERSAL) {
    if (cstr mistake = formMistake(tag)) return Fault{ZASN1_ERROR_TAG, mistake, start};
    if (cstr mistake = contentMistake(tag.Number, {at, length})) {
      return Fault{ZASN1_ERROR_VALUE, mistake, start};
    }
  }
  size_t header = at - start;
  value = {tag, {start, header + length}, {at, length}, header};
  return {};
}

// Walks the values in the order of their bytes, with a stack of the open constructed ones above
// `levels[0]`, the input itself. Decoding against the parent's end keeps a value inside its
// parent.
Verdict validate(cbytes start, cbytes end) {
  struct Level {
    cbytes end;
    bool isSet;
    zbytesview previous;
  } levels[kMaxDepth + 1];
  Level* level = levels;
  *level = {end};
  // As `at` isn't `end` here, closing finished levels stops at `levels[0]` at the latest. Several
  // can end at once: in 30 02 30 00 05 00 both sequences close before the null is read.
  for (cbytes at = start; at != end;) {
    while (at == level->end) level--;
    Der value;
    if (Verdict fault = decode(at, level->end, value)) return fault;
    // Elements compare by their whole encodings. Equal ones pass, and so does the first, since
    // `previous` is still empty.
    if (level->isSet && asText(value.Raw) < asText(level->previous)) {
      return Fault{ZASN1_ERROR_ORDER, "DER set elements are not in canonical order", at};
    }
    level->previous = value.Raw;
    if (!value.Tag.Constructed) {
      at += value.Raw.Size;
    } else if (level == levels + kMaxDepth) {
      // `levels[64]` holds the contents of the 64th nested value. Primitive values may still lie
      // there, but no constructed one, not even an empty one.
      return Fault{ZASN1_ERROR_DEPTH, "DER nesting exceeds 64 levels", at, ZERR_RANGE};
    } else {
      *++level = {at + value.Raw.Size, value.is(kSet)};
      at = value.Value.Data;
    }
  }
  // The last value at the top began at `start` only if it was the sole one.
  if (levels[0].previous.Data == start) return {};
  return Fault{ZASN1_ERROR_TRAILING, "input must contain exactly one DER value", end};
}

bool isUsable(const zdercursor* cursor) {
  return cursor && zrtMemRangeValid(cursor->Data, cursor->Size) && cursor->Offset <= cursor->Size;
}

zderresult peek(const zdercursor* cursor, zdervalue* value, cstr operation) {
  if (!isUsable(cursor) || !value) return fail(ZERR_ARGUMENT).as(ZDER_ERROR);
  if (cursor->Offset == cursor->Size) return ZDER_DONE;
  // Offsets count from the cursor's data, so for a child cursor they count from the start of its
  // parent's content.
  Verdict fault = decode(cursor->Data + cursor->Offset, cursor->Data + cursor->Size, *value);
  return fault ? fault->report(operation, cursor->Data).as(ZDER_ERROR) : ZDER_VALUE;
}

// How every typed reader begins. The caller may have made the value by hand.
bool checkType(const zdervalue* value, bool hasOutputs, zasn1tag type, cstr operation) {
  if (!value || !hasOutputs || !isValid(value->Value)) return fail(ZERR_ARGUMENT);
  if (!sameTag(value->Tag, type)) {
    return kDerErrors.fail(ZERR_TYPE, ZASN1_ERROR_TYPE, operation,
                           "DER value has the wrong universal type");
  }
  // Besides rejecting altered content, this ensures the byte that `isNegative`, `unusedBitsOf` and
  // `zrtDerBoolean` read without a test of their own.
  cstr mistake = contentMistake(type.Number, asSpan(value->Value));
  return !mistake || Fault{ZASN1_ERROR_VALUE, mistake}.report(operation);
}

bool readContent(const zdervalue* value, zbytesview* content, zasn1tag type, cstr operation) {
  if (!checkType(value, content, type, operation)) return false;
  *content = value->Value;
  return true;
}

// The initial number supplies the sign: from UINT64_MAX the byte 80 gives -128 as int64, from 0 it
// gives 128. Bytes beyond eight push the first ones out.
uint64 shiftIn(uint64 number, zbytesview digits) {
  for (uint8 digit : asSpan(digits)) number = number << 8 | digit;
  return number;
}

}  // namespace

bool isContentOf(zasn1tag type, zbytesview content) {
  return !contentMistake(type.Number, asSpan(content));
}

bool Der::asUnsigned(uint64& number) const {
  // UINT64_MAX has nine bytes of content. The 00 for the sign isn't counted here, and `shiftIn`
  // pushes it out.
  if (!is(kInteger) || isNegative(Value) || withoutSign(Value).Size > sizeof number) return false;
  number = shiftIn(0, Value);
  return true;
}

bool Der::asPositive(zbytesview& magnitude) const {
  if (!is(kInteger) || isNegative(Value) || isZero(Value)) return false;
  magnitude = withoutSign(Value);
  return true;
}

bool Der::asWholeBytes(zbytesview& bits) const {
  if (!is(kBitString) || Value.Size < 2 || unusedBitsOf(Value) != 0) return false;
  bits = bitsOf(Value);
  return true;
}

bool DerReader::next(Der& value) {
  // `decode` returns a fault if it fails, hence no negation. Values nested in this one aren't
  // looked at.
  if (!hasBytes(rest_) || decode(rest_.Data, rest_.Data + rest_.Size, value)) return false;
  rest_ = {rest_.Data + value.Raw.Size, rest_.Size - value.Raw.Size};
  return true;
}

bool DerReader::next(zasn1tag tag, Der& value) {
  // Reads with a copy, so that a value with another tag stays to be read by the next call.
  DerReader ahead = *this;
  Der found;
  if (!ahead.next(found) || !found.is(tag)) return false;
  *this = ahead;
  value = found;
  return true;
}

bool parseDer(zbytesview input, Der& value) {
  return zrtDerValidate(input.Data, input.Size) && DerReader(input).next(value);
}

}  // namespace zrt::x509

using namespace zrt;
using namespace zrt::x509;

bool zrtDerInit(zdercursor* cursor, const void* data, size_t size) {
  if (!cursor || !zrtMemRangeValid(data, size)) return fail(ZERR_ARGUMENT);
  *cursor = {static_cast<cbytes>(data), size, 0};
  return true;
}

zderresult zrtDerRead(zdercursor* cursor, zdervalue* value) {
  zderresult result = peek(cursor, value, "der-read");
  // Steps over the whole value, nested ones included; `zrtDerEnter` leads into them. After an
  // error the cursor stays, and reading again gives the same error.
  if (result == ZDER_VALUE) cursor->Offset += value->Raw.Size;
  return result;
}

zderresult zrtDerPeek(const zdercursor* cursor, zdervalue* value) {
  return peek(cursor, value, "der-peek");
}

bool zrtDerExpect(zdercursor* cursor, zasn1class tagClass, uint32 number, bool isConstructed,
                  zdervalue* value) {
  if (uint32(tagClass) > ZASN1_PRIVATE || !value) return fail(ZERR_ARGUMENT);
  Der found;
  // Checks the cursor too, and reports malformed DER under its own name, der-peek.
  zderresult result = zrtDerPeek(cursor, &found);
  if (result == ZDER_ERROR) return false;
  if (result == ZDER_DONE) {
    return kDerErrors.failAt(ZERR_PROTOCOL, ZASN1_ERROR_END, "der-expect",
                             "required DER value is missing", cursor->Offset);
  }
  if (!found.is({tagClass, number, isConstructed})) {
    return kDerErrors.failAt(ZERR_TYPE, ZASN1_ERROR_TYPE, "der-expect",
                             "DER value has an unexpected tag", cursor->Offset);
  }
  cursor->Offset += found.Raw.Size;
  *value = found;
  return true;
}

bool zrtDerEnter(const zdervalue* value, zdercursor* child) {
  if (!value || !child || !isValid(value->Value)) return fail(ZERR_ARGUMENT);
  if (value->Tag.Constructed) return zrtDerInit(child, value->Value.Data, value->Value.Size);
  return kDerErrors.fail(ZERR_TYPE, ZASN1_ERROR_TYPE, "der-enter",
                         "cannot enter a primitive DER value");
}

size_t zrtDerRemaining(const zdercursor* cursor) {
  return isUsable(cursor) ? cursor->Size - cursor->Offset : fail(ZERR_ARGUMENT).as(0);
}

bool zrtDerDone(const zdercursor* cursor) {
  // An unusable cursor is never done and sets no error, so a loop until done must also stop when a
  // read fails.
  return isUsable(cursor) && cursor->Offset == cursor->Size;
}

bool zrtDerIs(const zdervalue* value, zasn1class tagClass, uint32 number, bool isConstructed) {
  return value && sameTag(value->Tag, {tagClass, number, isConstructed});
}

bool zrtDerOidEqual(const zdervalue* value, const void* oid, size_t size) {
  zbytesview wanted{static_cast<cbytes>(oid), size};
  return value && sameTag(value->Tag, kOid) && isValid(wanted) && isValid(value->Value) &&
         sameBytes(value->Value, wanted);
}

bool zrtDerValidate(const void* data, size_t size) {
  if (size == 0 || !zrtMemRangeValid(data, size)) return fail(ZERR_ARGUMENT);
  cbytes start = static_cast<cbytes>(data);
  Verdict fault = validate(start, start + size);
  return !fault || fault->report("der-validate", start);
}

bool zrtDerBoolean(const zdervalue* value, bool* result) {
  if (!checkType(value, result, kBoolean, "der-boolean")) return false;
  *result = value->Value.Data[0] != 0;
  return true;
}

// Zero keeps its single byte, so the magnitude is never empty.
bool zrtDerUnsigned(const zdervalue* value, zbytesview* magnitude) {
  if (!checkType(value, magnitude, kInteger, "der-unsigned")) return false;
  if (isNegative(value->Value)) {
    return kDerErrors.fail(ZERR_VALUE, ZASN1_ERROR_VALUE, "der-unsigned",
                           "DER integer is negative");
  }
  *magnitude = withoutSign(value->Value);
  return true;
}

bool zrtDerUInt64(const zdervalue* value, uint64* result) {
  if (!result) return fail(ZERR_ARGUMENT);
  zbytesview magnitude;
  if (!zrtDerUnsigned(value, &magnitude)) return false;
  if (magnitude.Size > sizeof *result) {
    return kDerErrors.fail(ZERR_RANGE, ZASN1_ERROR_RANGE, "der-uint64",
                           "DER integer does not fit in uint64");
  }
  *result = shiftIn(0, magnitude);
  return true;
}

bool zrtDerInt64(const zdervalue* value, int64* result) {
  if (!checkType(value, result, kInteger, "der-int64")) return false;
  // As the encoding is minimal, more than eight bytes can't fit. UINT64_MAX takes nine: a 00 for
  // the sign, then eight of ff.
  if (value->Value.Size > sizeof *result) {
    return kDerErrors.fail(ZERR_RANGE, ZASN1_ERROR_RANGE, "der-int64",
                           "DER integer does not fit in int64");
  }
  *result = shiftIn(isNegative(value->Value) ? UINT64_MAX : 0, value->Value);
  return true;
}

bool zrtDerBitString(const zdervalue* value, zbytesview* bits, uint8* unused) {
  if (!checkType(value, bits && unused, kBitString, "der-bit-string")) return false;
  *unused = unusedBitsOf(value->Value);
  *bits = bitsOf(value->Value);
  return true;
}

bool zrtDerOctets(const zdervalue* value, zbytesview* octets) {
  return readContent(value, octets, kOctetString, "der-octets");
}

bool zrtDerOid(const zdervalue* value, zbytesview* oid) {
  return readContent(value, oid, kOid, "der-oid");
}
