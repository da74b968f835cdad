/*
 * Drives the compressor and the decompressor through their exported functions and checks exact
 * payloads, limits, failures and lack of memory. Two helpers carry a whole message through begin,
 * write and end, and collect the output in a string. The objects are kept from one message to the
 * next, so the tests also show what history and which stage a message leaves behind.
 */
#include "testing/memory_testing.h"
#include "zrt/compress/compress_testing.h"
#include "zrt/websocket_deflate.h"

namespace zrt::test {
namespace {

using Deflater = Handle<zwsdeflater, zrtWsDeflaterDestroy>;
using Inflater = Handle<zwsinflater, zrtWsInflaterDestroy>;

// Stops at the first step that fails and returns "". That can't be mistaken for a payload, as even
// an empty text packs to one zero byte.
std::string pack(const Deflater& deflater, std::string_view text, bool flush = false) {
  std::string payload;
  bool packed = zrtWsDeflaterBegin(deflater.get(), true) &&
                zrtWsDeflaterWrite(deflater.get(), bytesView(text), appendTo, &payload) &&
                (!flush || zrtWsDeflaterFlush(deflater.get(), appendTo, &payload)) &&
                zrtWsDeflaterEnd(deflater.get(), appendTo, &payload);
  return packed ? payload : "";
}

// Returns "!" on failure, because an empty text is a proper result here.
std::string unpack(const Inflater& inflater, std::string_view payload) {
  std::string text;
  bool unpacked = zrtWsInflaterBegin(inflater.get(), true) &&
                  zrtWsInflaterWrite(inflater.get(), bytesView(payload), appendTo, &text) &&
                  zrtWsInflaterEnd(inflater.get(), appendTo, &text);
  return unpacked ? text : "!";
}

TEST(Transform, KeepsItsHistoryUnlessToldOtherwise) {
  ExpectNoLeaks noLeaks;
  Deflater deflater(zrtWsDeflaterCreate(nullptr));
  EXPECT_EQ(toHex(pack(deflater, "Hello")), "f248cdc9c90700");
  // The second "Hello" is shorter since it refers back to the first, 5 bytes in place of 7. After
  // the abort below, the full form returns, so the history is gone.
  EXPECT_EQ(toHex(pack(deflater, "Hello")), "f200110000");
  EXPECT_EQ(toHex(pack(deflater, "") + pack(deflater, "")), "0000");
  EXPECT_TRUE(zrtWsDeflaterAbort(deflater.get()));
  // A flush in mid-message leaves its marker 0000ffff in the payload. Only the one at the
  // message's end is dropped, which leaves the last 00.
  EXPECT_EQ(toHex(pack(deflater, "Hello", true)), "f248cdc9c907000000ffff00");

  zwsdeflaterconfig config;
  zrtWsDeflaterConfigInit(&config);
  config.NoContextTakeover = true;
  // Retain must not show in the payload: restarted or made anew, the codec knows nothing of the
  // first message.
  for (bool retain : {false, true}) {
    config.Retain = retain;
    ASSERT_TRUE(zrtWsDeflaterReset(deflater.get(), &config));
    EXPECT_EQ(toHex(pack(deflater, "Hello") + pack(deflater, "Hello")),
              "f248cdc9c90700f248cdc9c90700");
  }
}

TEST(Transform, TheTailIsDroppedAlsoWhereItStraddlesTwoPieces) {
  zwsdeflaterconfig config;
  zrtWsDeflaterConfigInit(&config);
  config.Level = 0;  // So that the payload's size follows the text's.
  Deflater deflater(zrtWsDeflaterCreate(&config));
  Inflater inflater(zrtWsInflaterCreate(nullptr));
  // Thirty sizes on both sides of 16384 move the four bytes of the tail across the edge of a
  // piece, one byte at a time.
  for (size_t size = 16360, bound; size < 16390; size++) {
    std::string text(size, 'a'), payload = pack(deflater, text);
    ASSERT_TRUE(unpack(inflater, payload) == text) << size;
    EXPECT_TRUE(zrtWsDeflaterBound(size, &bound) && payload.size() <= bound);
  }
}

TEST(Transform, OnlyAResetEndsAFailure) {
  // "Hello" has 5 bytes, one more than this limit.
  zwsinflaterconfig config = {.OutputLimit = 4, .WindowBits = 15};
  Inflater inflater(zrtWsInflaterCreate(&config));
  const std::string hello = fromHex("f248cdc9c90700");
  EXPECT_FAILS(unpack(inflater, hello) != "!", ZERR_RANGE);
  EXPECT_FAILS(unpack(inflater, hello) != "!", ZERR_STATE, "WebSocket Inflater is busy or failed");
  // Null brings back the defaults, and with them a limit that "Hello" keeps.
  ASSERT_TRUE(zrtWsInflaterReset(inflater.get(), nullptr));
  EXPECT_EQ(unpack(inflater, hello), "Hello");

  // Nor does a message that failed half-way leave anything to the next one.
  ASSERT_TRUE(zrtWsInflaterBegin(inflater.get(), true));
  // A zero byte opens a stored block and yields no output. The next four bytes should be a length
  // and its complement, but "He" and "ll" don't match.
  EXPECT_TRUE(zrtWsInflaterWrite(inflater.get(), bytesView(std::string(1, 0)), nullptr, nullptr));
  EXPECT_FAILS(zrtWsInflaterWrite(inflater.get(), bytesView("Hello"), nullptr, nullptr),
               ZERR_PROTOCOL);
  ASSERT_TRUE(zrtWsInflaterReset(inflater.get(), nullptr));
  EXPECT_EQ(unpack(inflater, ""), "");
  EXPECT_EQ(unpack(inflater, hello), "Hello");
  ASSERT_TRUE(zrtWsInflaterBegin(inflater.get(), false));
  // Even a message that isn't compressed has to end before a reset.
  EXPECT_FAILS(zrtWsInflaterReset(inflater.get(), nullptr), ZERR_STATE);
}

TEST(Transform, SurvivesShortMemory) {
  // The steps stop at the first null or empty result, so a shortage at any point has to come out
  // as a plain false, without a crash.
  failEachAllocation([] {
    Deflater deflater(zrtWsDeflaterCreate(nullptr));
    Inflater inflater(deflater ? zrtWsInflaterCreate(nullptr) : nullptr);
    std::string payload = inflater ? pack(deflater, "Hello") : "";
    return !payload.empty() && unpack(inflater, payload) == "Hello";
  });
}

}  // namespace
}  // namespace zrt::test
