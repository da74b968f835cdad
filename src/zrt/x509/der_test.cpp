/*
 * Runs the DER decoder and writers on small inputs and compares whole results: the bytes, or the
 * message with the offset of the fault. The encoding's rules are tried on raw input first, then
 * the cursor with its typed readers, and then the writers, whose output is compared as hex or read
 * back. A `Buffer` serves many cases in turn, which works because `take` empties it. Several
 * failures are followed by a check that the cursor or buffer kept its state.
 */
#include "testing/memory_testing.h"
#include "zrt/x509/der_testing.h"
#include "zrt/x509/der_writer.h"

namespace zrt::test {
namespace {

std::string validate(const std::string& input) {
  if (zrtDerValidate(input.data(), input.size())) return "ok";
  std::string place = zrtErrorData(zrtGetError());
  return outcome(false) + ", " + place;
}

struct Buffer : zbuffer {
  Buffer() : zbuffer{} {}
  ~Buffer() { zrtBufferUnit(this); }
  // Setting only the size to zero keeps the memory for the next value, and the destructor still
  // frees it.
  std::string take() { return std::string(asText(zbytesview{Data, std::exchange(Size, 0)})); }
};

TEST(Der, AcceptsOneEncodingOfEachValue) {
  // The offset helps to tell which value failed. In 30 02 04 01 ff the inner content would start
  // at 4, where its parent ends, so the ff that follows doesn't count.
  const std::pair<cstr, cstr> kCases[] = {
      {"1f1f00", "ok"},
      {"9f8fffffff7f00", "ok"},
      {"9f908080800000", "ASN.1 tag number exceeds 32 bits, offset=5"},
      {"1f1e00", "high ASN.1 tag form encodes a low tag number, offset=0"},
      {"1f801f00", "high ASN.1 tag number is not minimally encoded, offset=1"},
      {"1f81", "high ASN.1 tag number is truncated, offset=2"},
      {"04", "DER value is truncated before its length, offset=1"},
      {"0480", "DER length is indefinite, oversized or truncated, offset=1"},
      {"04810100", "DER long-form length is not minimal, offset=1"},
      {"04820080", "DER length contains a redundant leading zero, offset=2"},
      {"0488ffffffffffffffff", "DER content extends beyond the input, offset=10"},
      {"30020401ff", "DER content extends beyond the input, offset=4"},
      {"0000", "reserved ASN.1 universal tag is not valid DER, offset=0"},
      {"1000", "DER sequence and set values must be constructed, offset=0"},
      {"2400", "DER primitive value uses a constructed encoding, offset=0"},
      {"010101", "DER boolean must contain exactly 00 or FF, offset=0"},
      {"0202007f", "DER integer is empty or not minimally encoded, offset=0"},
      {"0a02ff80", "DER integer is empty or not minimally encoded, offset=0"},
      {"030100", "ok"},
      {"030101", "DER bit string has invalid or nonzero unused bits, offset=0"},
      {"03020101", "DER bit string has invalid or nonzero unused bits, offset=0"},
      {"050100", "DER null value must be empty, offset=0"},
      {"06032a8001", "DER object identifier is empty, truncated or nonminimal, offset=0"},
      {"3106020101020101", "ok"},
      {"3106020102020101", "DER set elements are not in canonical order, offset=5"},
      {"310730023000020101", "DER set elements are not in canonical order, offset=6"},
      {"30000500", "input must contain exactly one DER value, offset=4"},
  };
  for (auto [hex, expected] : kCases) EXPECT_EQ(validate(fromHex(hex)), expected) << hex;

  std::string nested;
  for (int depth = 0; depth < 64; depth++) nested = sequence(nested);
  EXPECT_EQ(validate(nested), "ok");
  // Contents of up to 127 bytes have a two-byte header, so 64 levels make 128 bytes. The outermost
  // then needs 30 81 80, three bytes, and the innermost value, one too deep, starts at 3 + 63 * 2
  // = 129.
  EXPECT_EQ(validate(sequence(nested)), "DER nesting exceeds 64 levels, offset=129");
}

TEST(Der, ACursorMovesOnlyOnSuccess) {
  // A sequence of TRUE and -128, then a lone 04 that has no length.
  std::string input = fromHex("30060101ff02018004");
  zdercursor outer, inner;
  zdervalue value;
  ASSERT_TRUE(zrtDerInit(&outer, input.data(), input.size()));
  EXPECT_FAILS(zrtDerExpect(&outer, ZASN1_UNIVERSAL, ZASN1_SET, true, &value), ZERR_TYPE);
  ASSERT_TRUE(zrtDerExpect(&outer, ZASN1_UNIVERSAL, ZASN1_SEQUENCE, true, &value));
  EXPECT_EQ(zrtDerRead(&outer, &value), ZDER_ERROR);
  EXPECT_EQ(zrtDerRemaining(&outer), 1);
  // `value` still holds the sequence, because the failed read didn't write it.
  ASSERT_TRUE(zrtDerEnter(&value, &inner));

  bool truth = false;
  uint64 number;
  ASSERT_EQ(zrtDerRead(&inner, &value), ZDER_VALUE);
  EXPECT_TRUE(zrtDerBoolean(&value, &truth) && truth);
  EXPECT_FAILS(zrtDerUInt64(&value, &number), ZERR_TYPE, "DER value has the wrong universal type");
  ASSERT_EQ(zrtDerRead(&inner, &value), ZDER_VALUE);
  EXPECT_FAILS(zrtDerUInt64(&value, &number), ZERR_VALUE, "DER integer is negative");
  value.Value.Size = 0;  // As a script could make it.
  EXPECT_FAILS(zrtDerUInt64(&value, &number), ZERR_PROTOCOL);
  EXPECT_EQ(zrtDerRead(&inner, &value), ZDER_DONE);
  inner = {nullptr, 5, 0};
  EXPECT_FAILS(zrtDerRead(&inner, &value) != ZDER_ERROR, ZERR_ARGUMENT);
}

TEST(Der, IntegersAreShortestAndReadBack) {
  // 128 and -129 are the first numbers to need a second byte: 80 alone would read as -128, and 7f
  // as 127.
  const std::pair<int64, cstr> kCases[] = {{0, "020100"},      {127, "02017f"},
                                           {128, "02020080"},  {-128, "020180"},
                                           {-129, "0202ff7f"}, {INT64_MIN, "02088000000000000000"}};
  Buffer buffer;
  x509::Der value;
  int64 back;
  for (auto [number, hex] : kCases) {
    ASSERT_TRUE(zrtDerAppendInt64(&buffer, number) && parseDer(zrtBufferView(&buffer), value));
    EXPECT_TRUE(zrtDerInt64(&value, &back) && back == number);
    EXPECT_EQ(toHex(buffer.take()), hex);
  }
  uint64 large;
  ASSERT_TRUE(zrtDerAppendUInt64(&buffer, UINT64_MAX) && parseDer(zrtBufferView(&buffer), value));
  EXPECT_TRUE(zrtDerUInt64(&value, &large) && large == UINT64_MAX);
  // The content is nine bytes, 00 and eight of ff, and this reader counts the 00 as well.
  EXPECT_FAILS(zrtDerInt64(&value, &back), ZERR_RANGE);
}

TEST(Der, WritersAppendAWholeValidValueOrNothing) {
  Buffer buffer;
  EXPECT_TRUE(zrtDerAppendNull(&buffer) && zrtDerAppendBoolean(&buffer, true) &&
              zrtDerAppendBitString(&buffer, bytesView("\x80"), 7) &&
              zrtDerAppend(&buffer, ZASN1_PRIVATE, 300, true, {}) &&
              zrtDerAppendOid(&buffer, strView("2.5.29.17")));
  EXPECT_FAILS(zrtDerAppendBitString(&buffer, bytesView("\x81"), 1), ZERR_ARGUMENT);
  // The buffer's own bytes start with a value 05 and then one of 01, which is out of order for a
  // set.
  EXPECT_FAILS(zrtDerAppend(&buffer, ZASN1_UNIVERSAL, ZASN1_SET, true, zrtBufferView(&buffer)),
               ZERR_PROTOCOL, "DER set elements are not in canonical order");
  // ff 82 2c is the private constructed tag 300 = 2 * 128 + 44. The two failed calls have added
  // nothing.
  EXPECT_EQ(toHex(buffer.take()), "05000101ff03020780ff822c000603551d11");

  const std::string large(70'000, 'x');
  failEachAllocation([&] {
    x509::DerWriter out;
    out.sequence([&] {
      // Of the leading zeros just one may stay, which keeps ff from reading as negative.
      out.unsignedInteger(bytesView(fromHex("0000ff")));
      out.nest(x509::constructed(1), [&] { out.value(x509::kOctetString, bytesView(large)); });
    });
    if (!out.ok()) return false;
    EXPECT_TRUE(asText(out.bytes()) == sequence(fromHex("020200ff") + der(0xA1, der(0x04, large))));
    return true;
  });
}

TEST(Der, ObjectIdentifiersConvertBothWays) {
  // The first two arcs share one number, 40 times the first plus the second: 80 + 999 = 1079 = 8 *
  // 128 + 55, or 88 37. In the last case the 80 brings the sum to exactly UINT64_MAX.
  const std::pair<cstr, cstr> kCases[] = {{"2.999.3", "883703"},
                                          {"1.2.840.113549", "2a864886f70d"},
                                          {"0.0", "00"},
                                          {"2.18446744073709551535", "81ffffffffffffffff7f"}};
  Buffer buffer;
  for (auto [text, hex] : kCases) {
    EXPECT_TRUE(zrtDerOidEncode(strView(text), &buffer));
    EXPECT_EQ(toHex(buffer.take()), hex);
    EXPECT_TRUE(zrtDerOidDecode(bytesView(fromHex(hex)), &buffer));
    EXPECT_EQ(buffer.take(), text);
  }
  // The last text goes one beyond that limit, so its sum with 80 would overflow.
  for (cstr text :
       {"", "1", "1.40", "3.1", "1.2.", "1..2", "01.2", "1.2x", "2.18446744073709551536"}) {
    EXPECT_FAILS(zrtDerOidEncode(strView(text), &buffer), ZERR_ARGUMENT) << text;
  }
  EXPECT_FAILS(zrtDerOidEncode(strView("1.2.18446744073709551616"), &buffer), ZERR_RANGE);
  EXPECT_FAILS(zrtDerOidDecode(bytesView(fromHex("2a8001")), &buffer), ZERR_ARGUMENT);
  EXPECT_FAILS(zrtDerOidDecode(bytesView(fromHex("2a86")), &buffer), ZERR_ARGUMENT);
  // Ten digits that make 2 * 2^63 = 2^64, one more than fits.
  EXPECT_FAILS(zrtDerOidDecode(bytesView(fromHex("82808080808080808000")), &buffer), ZERR_RANGE);
  EXPECT_EQ(buffer.Size, 0);
}

}  // namespace
}  // namespace zrt::test
