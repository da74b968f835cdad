/*
 * Encodes DER from the inside out: the content is written first, and its identifier and length are
 * then put in front, so no size has to be known beforehand. Each write ends in `insert()`, which
 * appends to one vector and rotates the new bytes into place; its first failure clears `ok_` and
 * makes later writes do nothing. The exported functions build one value in a temporary writer, and
 * `append()` copies it to the caller's buffer only once it has passed validation.
 */
#include "zrt/x509/der_writer.h"

#include <array>

#include "zrt/core/bytes.h"
#include "zrt/x509/oid.h"

namespace zrt::x509 {
namespace {

std::array<uint8, 8> bigEndian(uint64 number) {
  std::array<uint8, 8> digits;
  storeBig(digits.data(), number);
  return digits;
}

// Zero comes out empty, so callers that need a digit for it must add one.
ByteSpan withoutLeadingZeros(ByteSpan number) {
  while (!number.empty() && number[0] == 0) number = number.subspan(1);
  return number;
}

// The exported writers publish nothing but whole and valid values.
bool append(zbuffer* buffer, const DerWriter& writer) {
  if (!buffer) return fail(ZERR_ARGUMENT);
  zbytesview der = writer.bytes();
  return writer.ok() && zrtDerValidate(der.Data, der.Size) && zrtBufferAppend(buffer, der);
}

}  // namespace

DerWriter& DerWriter::boolean(bool truth) {
  return nest(kBoolean, [&] { byte(truth ? 0xFF : 0x00); });
}

DerWriter& DerWriter::integer(int64 number) {
  auto digits = bigEndian(number);
  // One bit more than the magnitude needs is kept for the sign: 127 has 7 bits and takes 7 / 8 + 1
  // = 1 byte, 128 takes two (00 80). For negative numbers the complement is measured, so -128 is
  // the single byte 80 and -129 is FF 7F.
  size_t size = std::bit_width(uint64(number < 0 ? ~number : number)) / 8 + 1;
  return value(kInteger, bytesView(ByteSpan(digits).last(size)));
}

DerWriter& DerWriter::unsignedInteger(zbytesview magnitude) {
  ByteSpan digits = withoutLeadingZeros(asSpan(magnitude));
  return nest(kInteger, [&] {
    // Zero still needs one content byte, and a leading 80 or more would read as negative: 80
    // becomes 00 80.
    if (digits.empty() || digits[0] >= 0x80) byte(0);
    raw(bytesView(digits));
  });
}

DerWriter& DerWriter::bitString(zbytesview bits, uint8 unusedBits) {
  return nest(kBitString, [&] { byte(unusedBits).raw(bits); });
}

// Everything from `start` to the end counts as the content, so this must run right after the
// content is complete. With 200 bytes of it, a SEQUENCE gets the header 30 81 C8.
DerWriter& DerWriter::insertHeader(size_t start, zasn1tag tag) {
  size_t length = bytes_.size() - start;
  uint8 header[2 + kMaxBase128Size + sizeof length];
  uint8* end = header;
  *end++ = tag.Class << 6 | tag.Constructed << 5 | std::min(tag.Number, 0x1Fu);
  if (tag.Number >= 0x1F) end = putBase128(end, tag.Number);
  if (length < 0x80) {
    *end++ = length;
  } else {
    auto padded = bigEndian(length);
    ByteSpan digits = withoutLeadingZeros(padded);
    *end++ = 0x80 | digits.size();
    end = std::copy(digits.begin(), digits.end(), end);
  }
  return insert(start, {header, end});
}

DerWriter& DerWriter::insert(size_t position, ByteSpan data) {
  size_t oldSize = bytes_.size(), newSize;
  // Room is made first, so that the append never reallocates by itself.
  ok_ = ok_ && addSizes(oldSize, data.size(), &newSize) && makeRoom(newSize) && bytes_.append(data);
  // Moves the appended bytes from the end to `position`; at the old end this changes nothing.
  if (ok_) std::rotate(bytes_.begin() + position, bytes_.begin() + oldSize, bytes_.end());
  return *this;
}

// The vector's own growth would free the old block as it is.
bool DerWriter::makeRoom(size_t size) {
  if (size <= bytes_.capacity()) return true;
  Vector<uint8> larger;
  if (!larger.reserve(std::max({size, 2 * bytes_.capacity(), size_t{64}})) ||
      !larger.append(asSpan(bytes()))) {
    return false;
  }
  // Must come before the swap, after which `larger` owns the old block and frees it on return.
  wipe();
  bytes_.swap(larger);
  return true;
}

void DerWriter::wipe() {
  if (!bytes_.empty()) zrtSecureZero(bytes_.data(), bytes_.size());
}

}  // namespace zrt::x509

using namespace zrt;
using namespace zrt::x509;

bool zrtDerAppend(zbuffer* buffer, zasn1class tagClass, uint32 number, bool isConstructed,
                  zbytesview content) {
  // A class above 3 would not fit the two bits that the header has for it.
  if (uint32(tagClass) > ZASN1_PRIVATE || !isValid(content)) return fail(ZERR_ARGUMENT);
  return append(buffer, DerWriter().value({tagClass, number, isConstructed}, content));
}

bool zrtDerAppendBoolean(zbuffer* buffer, bool value) {
  return append(buffer, DerWriter().boolean(value));
}

bool zrtDerAppendUInt64(zbuffer* buffer, uint64 value) {
  // Both temporaries, the digits and the writer, live until `append()` has returned.
  return append(buffer, DerWriter().unsignedInteger(bytesView(bigEndian(value))));
}

bool zrtDerAppendInt64(zbuffer* buffer, int64 value) {
  return append(buffer, DerWriter().integer(value));
}

bool zrtDerAppendOctets(zbuffer* buffer, zbytesview octets) {
  return zrtDerAppend(buffer, ZASN1_UNIVERSAL, ZASN1_OCTET_STRING, false, octets);
}

bool zrtDerAppendNull(zbuffer* buffer) { return append(buffer, DerWriter().null()); }

bool zrtDerAppendBitString(zbuffer* buffer, zbytesview bits, uint8 unused) {
  if (!isValid(bits) || unused > 7) return fail(ZERR_ARGUMENT);
  // Unused bits must be zero: with 3 of them the last byte has to be a multiple of 8, so A8 passes
  // and A4 does not. An empty string has no byte to leave bits unused in.
  if (unused != 0 && (bits.Size == 0 || asSpan(bits).back() % (1 << unused) != 0)) {
    return fail(ZERR_ARGUMENT);
  }
  return append(buffer, DerWriter().bitString(bits, unused));
}

bool zrtDerAppendOid(zbuffer* buffer, zstrview text) {
  zbuffer content{};
  Defer release([&] { zrtBufferUnit(&content); });
  return zrtDerOidEncode(text, &content) &&
         append(buffer, DerWriter().value(kOid, zrtBufferView(&content)));
}
