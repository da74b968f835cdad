/*
 * Writes one nested message into buffers of each size up to its own, then reads it back from each
 * of its prefixes. A separate test covers a length that is too large for its prefix.
 */
#include "zrt/core/bytes.h"

#include "testing/test.h"

namespace zrt::test {
namespace {

using namespace std::string_view_literals;

// The 3-byte length is 7: two bytes of number, two of inner length and three of text. The `sv`
// suffix keeps the zero bytes, at which a plain C string would end.
constexpr std::string_view kMessage = "\x01\x00\x00\x07\xfe\xdc\x00\x03sun"sv;

void putMessage(ByteWriter& writer) {
  writer.u8(1);
  // `body` must live until the function ends, because its destructor fills in the length.
  auto body = writer.prefixed<3>();
  writer.u16(0xfedc);
  writer.putPrefixed<2>("sun");
}

TEST(ByteWriter, CountsEverythingAndStaysInItsBuffer) {
  for (size_t capacity = 0; capacity <= kMessage.size(); ++capacity) {
    // The spare byte reveals a write past the end even at full capacity.
    std::string buffer(kMessage.size() + 1, '#');
    ByteWriter writer(buffer.data(), capacity);
    putMessage(writer);
    EXPECT_EQ(writer.size(), kMessage.size());
    EXPECT_EQ(asText(bytesView(writer.written())), capacity == kMessage.size() ? kMessage : "");
    EXPECT_EQ(buffer.find_first_not_of('#', capacity), buffer.npos);
  }
}

TEST(ByteWriter, NoticesALengthBeyondItsPrefix) {
  for (size_t length : {255, 256}) {
    ByteWriter counter;
    counter.putPrefixed<1>(std::string(length, 'x'));
    EXPECT_EQ(counter.overflowed(), length == 256);
  }
}

TEST(ByteReader, IsSpoiledByEveryCut) {
  for (size_t size = 0; size <= kMessage.size(); ++size) {
    ByteReader reader(bytesView(kMessage.substr(0, size)));
    reader.u8();
    ByteReader body = reader.prefixed<3>();
    bool whole = size == kMessage.size();
    // A cut body is refused whole. With 10 of the 11 bytes, 6 remain where 7 are announced, so
    // even the number that is there reads as 0.
    EXPECT_EQ(body.u16(), whole ? 0xfedc : 0);
    EXPECT_EQ(asText(bytesView(body.takePrefixed<2>())), whole ? "sun" : "");
    EXPECT_EQ(reader.done(), whole);
    EXPECT_EQ(body.done(), whole);
  }
}

}  // namespace
}  // namespace zrt::test
