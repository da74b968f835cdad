/*
 * Checks the receiver by feeding it wire bytes and comparing a log of what came out, then tests
 * the message, frame and close functions by themselves. In the log a message or control frame is
 * its opcode, a colon, the payload and a space, and a failure is its close code. The receiver's
 * cases run at many cuts, because where the input is split must not change the log.
 */
#include "testing/memory_testing.h"
#include "zrt/compress/compress_testing.h"
#include "zrt/websocket/websocket_testing.h"

namespace zrt::test {
namespace {

using Cases = std::initializer_list<std::pair<std::string, std::string>>;

// Short inputs are tried at each chunk size up to their full length. Longer ones stop at 200,
// which keeps the 64 KiB case affordable.
void expectAtEveryCut(const zwsstreamconfig& config, Cases cases) {
  ExpectNoLeaks noLeaks;
  for (auto& [input, log] : cases) {
    ASSERT_EQ(Transcript::of(config, input, 1, 1), log) << toHex(input);
    for (size_t cut = 1; cut <= std::min<size_t>(input.size(), 200); cut++) {
      ASSERT_EQ(Transcript::of(config, input, cut), log) << toHex(input) << " cut at " << cut;
    }
  }
}

// The code goes in front of the reason in network order, so 1000 becomes 03 e8.
std::string closing(uint16 code, std::string reason = "") {
  return masked(kFin | kClose, bigEndian(code, 2) + reason);
}

TEST(Receiver, DeliversMessagesAndControlFrames) {
  std::string large;
  // Stops at 65540 bytes, enough to need the 8-byte length, while the cut of 126 bytes is the
  // smallest that needs the 2-byte one. Running numbers make a lost or repeated chunk visible.
  for (int i = 0; large.size() < 65536; i++) large += std::to_string(i);
  // The euro sign is split over three frames with a ping between them: the ping is logged first,
  // since the text is not complete until its last frame. A pong behind a Close leaves no trace.
  expectAtEveryCut(
      streamConfig(),
      {{fromHex("818537fa213d7f9f4d5158"), "1:Hello "},
       {masked(kFin | kText, "") + masked(kFin | kPong, ""), "1: 10: "},
       {masked(kText, "\xe2") + masked(kFin | kPing, "\xff") + masked(kMore, "") +
            masked(kFin | kMore, "\x82\xac"),
        "9:\xff 1:\xe2\x82\xac "},
       {masked(kFin | kBinary, large.substr(0, 126)), "2:" + large.substr(0, 126) + " "},
       {masked(kFin | kBinary, large), "2:" + large + " "},
       {closing(4999, "\xc3\xa9"), "8:\x13\x87\xc3\xa9 "},
       {masked(kFin | kClose, "") + masked(kFin | kPong, "late"), "8: "}});
  // The rule on masks turns round for a client: the bare frame is accepted and the masked one
  // refused.
  expectAtEveryCut(streamConfig(ZWS_ROLE_CLIENT),
                   {{frame(kFin | kText, "a"), "1:a "}, {masked(kFin | kText, "a"), "1002"}});
}

TEST(Receiver, AnswersEachBadFrameWithItsCloseCode) {
  zwsstreamconfig config = streamConfig();
  config.MessageLimit = 200;
  // A masked binary header with an 8-byte length and nothing behind it, so the verdict can rest on
  // the length alone.
  auto claiming = [](uint64 size) { return "\x82\xff" + bigEndian(size, 8); };
  // A length must use its shortest form, so 125 in two bytes and 65535 in eight are protocol
  // errors, as is one with the top bit set. INT64_MAX is well formed but too big. Bad text is
  // refused as soon as it cannot be completed: ed a0 fails though its message goes on. With a
  // limit of 200, the 201st byte brings 1009, even in a later frame.
  expectAtEveryCut(config, {{masked(kFin | kRsv1 | kText, "a"), "1002"},
                            {masked(kFin | kRsv2 | kText, "a"), "1002"},
                            {masked(kFin | kRsv3 | kPing, "a"), "1002"},
                            {masked(kFin | 3, ""), "1002"},
                            {masked(kFin | 11, ""), "1002"},
                            {frame(kFin | kText, "a"), "1002"},
                            {masked(kFin | kPing, std::string(126, 'a')), "1002"},
                            {masked(kPing, "a"), "1002"},
                            {masked(kFin | kMore, "a"), "1002"},
                            {masked(kFin | kText, "a") + masked(kFin | kMore, "b"), "1:a 1002"},
                            {masked(kText, "a") + masked(kFin | kText, "b"), "1002"},
                            {masked(kText, "\xe2\x82") + masked(kFin | kMore, "a"), "1007"},
                            {masked(kText, "\xe2") + masked(kFin | kMore, "\x82"), "1007"},
                            {masked(kText, "\xed") + masked(kMore, "\xa0"), "1007"},
                            {masked(kFin | kClose, "a"), "1002"},
                            {closing(999), "1002"},
                            {closing(1004), "1002"},
                            {closing(1005), "1002"},
                            {closing(1015), "1002"},
                            {closing(2999), "1002"},
                            {closing(5000), "1002"},
                            {closing(1000, "\xff"), "1007"},
                            {closing(1000, "\xc3"), "1007"},
                            {"\x82\xfe" + bigEndian(125, 2), "1002"},
                            {claiming(65535), "1002"},
                            {claiming(INT64_MAX), "1009"},
                            {claiming(uint64{1} << 63), "1002"},
                            {claiming(UINT64_MAX), "1002"},
                            {masked(kText, std::string(200, 'a')) + masked(kMore, "a"), "1009"}});
}

TEST(Receiver, InflatesMessagesUpToItsLimit) {
  auto packed = [](const char* hex, int first = kFin | kRsv1 | kText) {
    return masked(first, fromHex(hex));
  };
  // Twenty million zeros against a limit of 1000, so it is the inflated size that has to be
  // stopped. It travels as binary, which keeps text checks out of the result.
  std::string bomb = deflated(std::string(20'000'000, 0), writing(ZDEFLATE_RAW));
  zwsstreamconfig config = streamConfig(ZWS_ROLE_SERVER, true);
  config.MessageLimit = 1000;
  // The payloads are the examples of RFC 7692, section 7.2.3.
  const std::string again = packed("f200110000");
  expectAtEveryCut(
      config, {{packed("f248cdc9c90700") + masked(kFin | kText, "plain") + again,
                "1:Hello 1:plain 1:Hello "},
               {packed("f248cd", kRsv1 | kText) + packed("c9c90700", kFin | kMore), "1:Hello "},
               {packed("f348cdc9c9070000") + again, "1:Hello 1:Hello "},
               {packed("f348cdc9c90700") + again, "1:Hello 1:Hello "},
               {packed("00") + packed("000500faff48656c6c6f00"), "1: 1:Hello "},
               {again, "1007"},
               {packed("f248"), "1007"},
               {packed("f248cd", kRsv1 | kText) + packed("c9c90700", kFin | kRsv1 | kMore), "1002"},
               {packed("00", kFin | kRsv1 | kPing), "1002"},
               {masked(kFin | kRsv1 | kBinary, bomb), "1009"}});
}

TEST(MessageState, AFailureChangesNothingButFailed) {
  zwsmessagestate state;
  zwsmessageinfo info;
  zwsmessageerrorinfo fault;
  zwsframe text = {.Opcode = kText, .PayloadSize = 3};
  ASSERT_TRUE(zrtWsMessageInit(&state, nullptr));
  // Ending a frame that has not begun is refused, yet the state can still begin one afterwards.
  EXPECT_FAILS(zrtWsMessageFrameEnd(&state, &fault), ZERR_STATE);
  ASSERT_TRUE(zrtWsMessageFrameBegin(&state, &text, &info, &fault));
  EXPECT_EQ(info.Flags, ZWS_MESSAGE_BEGIN);
  EXPECT_TRUE(zrtWsMessagePayload(&state, bytesView("a"), &fault));
  EXPECT_FAILS(zrtWsMessagePayload(&state, bytesView("b\xff"), &fault), ZERR_PROTOCOL);
  // The offset counts from the start of the payload: one byte was accepted before, and the bad one
  // is second in its chunk, so 1 + 1 = 2.
  EXPECT_TRUE(fault.CloseCode == ZWS_CLOSE_INVALID_DATA && fault.Offset == 2);
  // The good "b" in front of the bad byte is not counted either, so a chunk is taken whole or not
  // at all.
  EXPECT_TRUE(state.Failed && state.Size == 1 && state.Utf8.Total == 1);
  zrtWsMessageReset(&state);
  ASSERT_TRUE(zrtWsMessageFrameBegin(&state, &text, &info, nullptr));
  // After the reset none of the 3 promised bytes has arrived, so the frame may not end.
  EXPECT_FAILS(zrtWsMessageFrameEnd(&state, &fault), ZERR_STATE,
               "semantic payload size does not match the frame");
}

TEST(Frame, WritesTheShortestHeaderAndNothingThatBreaksARule) {
  auto written = [](zwsframe frame, size_t capacity = ZWS_FRAME_HEAD_MAX) {
    char head[ZWS_FRAME_HEAD_MAX];
    size_t size;
    return zrtWsFrameWrite(&frame, nullptr, head, capacity, &size) ? toHex({head, size}) : "";
  };
  // The three sizes sit on the borders of the length forms: 125 fits in the second byte, 65535
  // takes two more, and 65536 takes eight.
  EXPECT_EQ(written({ZWS_FRAME_FIN, kText, {}, 125}), "817d");
  EXPECT_EQ(written({ZWS_FRAME_MASKED, kBinary, {1, 2, 3, 4}, 65535}), "02feffff01020304");
  EXPECT_EQ(written({0, kMore, {}, 65536}), "007f0000000000010000");
  // A control frame may not be split, so a ping without the final bit is refused.
  EXPECT_FAILS(written({0, kPing}).size(), ZERR_VALUE);
  EXPECT_FAILS(written({0, kText}, 1).size(), ZERR_RANGE);

  zwsframe frame;
  zwsframeerrorinfo fault;
  // A Close carries either nothing or at least a 2-byte code, so a length of 1 is wrong. The
  // header alone shows it, and the fault points at the length byte.
  EXPECT_EQ(zrtWsFrameParse(bytesView("\x88\x01"), &frame, nullptr, &fault), ZWS_FRAME_ERROR);
  EXPECT_TRUE(fault.Code == ZWS_FRAME_ERROR_CLOSE && fault.Offset == 1);
}

TEST(Close, WritesOnlyWhatMayTravel) {
  char payload[ZWS_CLOSE_PAYLOAD_MAX];
  size_t size;
  auto write = [&](uint16 code, std::string_view reason) {
    return zrtWsCloseWrite(code, strView(reason), payload, sizeof payload, &size);
  };
  EXPECT_FAILS(write(ZWS_CLOSE_ABNORMAL, ""), ZERR_VALUE);
  // A reason cannot travel without a code in front of it.
  EXPECT_FAILS(write(0, "why"), ZERR_VALUE);
  EXPECT_FAILS(write(ZWS_CLOSE_NORMAL, "\xff"), ZERR_VALUE);
  // With the 2 bytes of the code, 124 bytes of reason make 126, one more than a control frame may
  // carry. The 123 below fill it exactly.
  EXPECT_FAILS(write(ZWS_CLOSE_NORMAL, std::string(124, 'a')), ZERR_RANGE);
  zwsclose close;
  ASSERT_TRUE(write(3000, std::string(123, 'a')));
  ASSERT_TRUE(zrtWsCloseParse(bytesView({payload, size}), &close));
  EXPECT_TRUE(close.Code == 3000 && close.Reason.Size == 123);
}

}  // namespace
}  // namespace zrt::test
