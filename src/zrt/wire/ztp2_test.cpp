/*
 * Holds the codec to one frame written out byte for byte, and the processor to streams cut at
 * different places. The first test encodes a packet into that frame and reads it back; the second
 * puts a damaged copy behind a good one and expects the good body, then the reason the stream
 * ended.
 */
#include "ztp2.h"

#include "testing/test.h"

namespace zrt::test {
namespace {

// The 48 bytes of the packet in the first test. Numbers lie low byte first: the flags 0x1234 are
// 34 12.
const std::string kFrame = fromHex(
    "7a747002"
    "30000000"
    "0807060504030201"
    "3412"
    "0100"
    "0200"
    "0200"
    "03000000"
    "ffffffff"
    "01000100"
    "01000000"
    "676f"
    "6b76"
    "6b"
    "616263");

std::string textOf(ztp2_span span) { return {static_cast<const char*>(span.data), span.size}; }

TEST(Ztp2, WritesAndReadsTheWireFormat) {
  ztp2_param params[] = {{ztp2_text("k"), ztp2_text("v")}, {ztp2_text("k"), ztp2_text(nullptr)}};
  ztp2_packet packet = {
      0x0102030405060708, -1, ZTP2_REQUEST, 0x1234, ztp2_text("go"), ztp2_text("abc"), params, 2};
  std::string frame(kFrame.size(), '.');
  size_t size;
  // One byte too few must be noticed before anything is written, so the first dot survives.
  EXPECT_EQ(ztp2_encode(&packet, nullptr, frame.data(), frame.size() - 1, &size), ZTP2_E_CAPACITY);
  EXPECT_EQ(frame[0], '.');
  EXPECT_EQ(ztp2_encode(&packet, nullptr, frame.data(), frame.size(), &size), ZTP2_OK);
  EXPECT_EQ(toHex(frame), toHex(kFrame));

  ztp2_message message;
  ztp2_span value;
  ASSERT_EQ(ztp2_decode(frame.data(), size, nullptr, &message), ZTP2_OK);
  EXPECT_TRUE(message.id == packet.id && message.status == -1 && ztp2_wants_reply(&message));
  // Two parameters have the key "k"; the lookup gives the first, "v", and it minds the case of
  // letters.
  EXPECT_TRUE(ztp2_find(&message, ztp2_text("k"), &value));
  EXPECT_EQ(textOf(message.command) + textOf(value) + textOf(message.body), "govabc");
  EXPECT_FALSE(ztp2_find(&message, ztp2_text("K"), &value));
}

// The bodies of the messages, and then how the stream ended.
std::string fed(std::string_view input, size_t step) {
  ztp2_processor* processor;
  EXPECT_EQ(ztp2_create(nullptr, &processor), ZTP2_OK);
  std::string log;
  // `taken` starts at 1 to let the loop begin. A feed that takes nothing ends it, or a failed
  // stream would spin here for ever.
  for (size_t taken = 1; !input.empty() && taken; input.remove_prefix(taken)) {
    ztp2_message message;
    size_t size = std::min(step, input.size());
    if (ztp2_feed(processor, input.data(), size, &taken, &message) == ZTP2_MESSAGE) {
      log += textOf(message.body) + " ";
    }
  }
  log += ztp2_error_string(ztp2_finish(processor));
  ztp2_destroy(processor);
  return log;
}

TEST(Ztp2, CutsFramesOutOfAStreamAndStopsAtABadOne) {
  auto changed = [](size_t at, char byte) { return std::string(kFrame).replace(at, 1, 1, byte); };
  const std::pair<std::string, const char*> cases[] = {
      {kFrame, "abc ok"},
      {kFrame.substr(0, 47), "truncated frame"},
      {changed(0, 'Z'), "invalid ZTP magic"},
      {changed(3, 1), "unsupported ZTP version"},
      {changed(18, 5), "invalid message type"},
      {changed(4, 44), "inconsistent or unrepresentable length"},
      {changed(32, 2), "inconsistent or unrepresentable length"},
      {changed(7, 1), "resource limit exceeded"}};
  for (auto& [frame, result] : cases) {
    // Steps of 33 cut inside a frame: after 33 bytes only 15 are left of the first 48. With 1000,
    // both frames are offered at once and the feed must stop between them.
    for (size_t step : {1, 33, 1000})
      EXPECT_EQ(fed(kFrame + frame, step), "abc " + std::string(result));
  }
}

}  // namespace
}  // namespace zrt::test
