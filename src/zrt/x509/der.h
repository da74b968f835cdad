// Reading DER inside the runtime. A parser first has `parseDer` validate its whole input, and then
// takes it apart with `DerReader` and `Der::split`. Those set no error, so that the parser can say
// in its own words what it expected. They check every value that they read all the same: a script
// can put any bytes behind a record's views.
#pragma once

#include <algorithm>

#include "zrt/asn1.h"
#include "zrt/core/same_bytes.h"

namespace zrt::x509 {

inline bool hasBytes(zbytesview view) { return view.Data && view.Size; }

constexpr bool sameTag(zasn1tag left, zasn1tag right) {
  return left.Class == right.Class && left.Number == right.Number &&
         left.Constructed == right.Constructed;
}
constexpr zasn1tag universal(uint32 number) {
  return {ZASN1_UNIVERSAL, number, number == ZASN1_SEQUENCE || number == ZASN1_SET};
}
// [n], around other values and in place of a primitive value's own tag.
constexpr zasn1tag constructed(uint32 number) { return {ZASN1_CONTEXT, number, true}; }
constexpr zasn1tag primitive(uint32 number) { return {ZASN1_CONTEXT, number, false}; }

inline constexpr zasn1tag kBoolean = universal(ZASN1_BOOLEAN);
inline constexpr zasn1tag kInteger = universal(ZASN1_INTEGER);
inline constexpr zasn1tag kBitString = universal(ZASN1_BIT_STRING);
inline constexpr zasn1tag kOctetString = universal(ZASN1_OCTET_STRING);
inline constexpr zasn1tag kNull = universal(ZASN1_NULL);
inline constexpr zasn1tag kOid = universal(ZASN1_OBJECT_IDENTIFIER);
inline constexpr zasn1tag kSequence = universal(ZASN1_SEQUENCE);
inline constexpr zasn1tag kSet = universal(ZASN1_SET);

// Whether the content is canonical for a primitive type. For values that bear another tag.
bool isContentOf(zasn1tag type, zbytesview content);

// Of the canonical content of an INTEGER.
inline bool isNegative(zbytesview integer) { return integer.Data[0] >= 0x80; }
inline bool isZero(zbytesview integer) { return integer.Size == 1 && integer.Data[0] == 0; }
inline zbytesview withoutSign(zbytesview integer) {
  size_t sign = integer.Size > 1 && integer.Data[0] == 0;
  return {integer.Data + sign, integer.Size - sign};
}

// Of the canonical content of a BIT STRING.
inline uint8 unusedBitsOf(zbytesview content) { return content.Data[0]; }
inline zbytesview bitsOf(zbytesview content) { return {content.Data + 1, content.Size - 1}; }

// One value. Each of the `as` functions is false for another type, or for what doesn't fit.
struct Der : zdervalue {
  bool is(zasn1tag tag) const { return sameTag(Tag, tag); }
  bool empty() const { return Value.Size == 0; }
  zdercursor cursor() const { return {Value.Data, Value.Size, 0}; }

  // Whether this is a SEQUENCE of just so many values.
  bool split(auto&... elements) const;
  // Whether this is constructed and holds one value.
  bool unwrap(Der& only) const;

  bool asUnsigned(uint64& number) const;
  bool asPositive(zbytesview& magnitude) const;
  // A BIT STRING of whole bytes, at least one.
  bool asWholeBytes(zbytesview& bits) const;
};

class DerReader {
 public:
  explicit DerReader(zbytesview content) : rest_(content) {}
  explicit DerReader(const Der& parent) : rest_(parent.Value) {}

  bool done() const { return rest_.Size == 0; }

  // False at the end and before a malformed value, with nothing changed.
  bool next(Der& value);
  // False before a value with another tag as well, which suits optional fields.
  bool next(zasn1tag tag, Der& value);
  // Whether just so many values are left.
  bool last(auto&... values) { return (next(values) && ...) && done(); }

 private:
  zbytesview rest_;
};

bool Der::split(auto&... elements) const {
  return is(kSequence) && DerReader(*this).last(elements...);
}
inline bool Der::unwrap(Der& only) const { return Tag.Constructed && DerReader(*this).last(only); }

// The one value of an input that passes zrtDerValidate; else false with that function's error.
[[nodiscard]] bool parseDer(zbytesview input, Der& value);

inline bool isNull(zbytesview encoding) { return asText(encoding) == std::string_view("\5\0", 2); }

}  // namespace zrt::x509
