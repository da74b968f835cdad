/*
 * Feeds the same text to the line framer in pieces of several sizes and block layouts, and expects
 * the same lines each time. `split` runs the loop a caller would: add input, take frames until
 * more is needed, copy each payload, consume the frame. A second test changes the input in the
 * middle of a search and expects the framer to refuse it until it is reset.
 */
#include "testing/test.h"
#include "zrt/net_frame.h"

namespace zrt::test {
namespace {

struct Input : znetbuf {
  Input() : znetbuf{} {}
  ~Input() { zrtNetBufClear(this); }
};

// The payloads, each with a ';', and a '!' for a line that is too long. The text arrives in pieces
// of `step` bytes, which are blocks of their own or join the last one.
std::string split(std::string_view text, const znetlineconfig& config, size_t step, bool apart) {
  znetlineframer framer;
  EXPECT_TRUE(zrtNetLineInit(&framer, &config));
  Input input;
  znetwspan room;
  // One reservation for the whole text leaves room for later pieces to join the same block.
  if (!apart) zrtNetBufReserve(&input, text.size(), &room);
  std::string lines;
  for (size_t at = 0; at < text.size(); at += step) {
    std::string_view piece = text.substr(at, step);
    if (input.Reserved) {
      zrtNetBufCommit(&input, piece.copy(reinterpret_cast<char*>(room.Data), piece.size()));
    } else {
      (apart ? zrtNetBufAppendBorrow : zrtNetBufAppend)(&input, piece.data(), piece.size());
    }
    znetframe frame;
    // One piece can complete several lines, so this drains them all. MORE is the zero status that
    // ends the loop.
    while (znetframestatus status = zrtNetLineNext(&framer, &input, &frame)) {
      // The "?" marks an error of any other kind than the limit's, so that it can't pass for a
      // line that is too long.
      if (status == ZNET_FRAME_ERROR) return lines + (takeError(ZERR_RANGE) ? "!" : "?");
      // The cases allow 4 bytes of payload and delimiters of up to 3, so 16 hold any frame whole.
      char payload[16];
      lines.append(payload, zrtNetFrameCopy(&input, &frame, payload, sizeof payload)) += ";";
      EXPECT_TRUE(zrtNetFrameConsume(&input, &frame));
    }
  }
  return lines;
}

TEST(LineFramer, FindsTheSameLinesHoweverTheyArrive) {
  const struct {
    cstr delimiter, text, lines;
    bool includes = false;
  } cases[] = {{"\n", "abc\n\nabcd\nrest", "abc;;abcd;"},
               {"\n", "a\nabcde", "a;!"},
               {"\n", "abcde\n", "!"},
               {"\r\n", "a\rb\r\r\nabcd\r\nabcd\r", "a\rb\r;abcd;"},
               {"\r\n", "abcd\rx", "!"},
               {"aab", "aaaabxaab", "aaaab;xaab;", true}};
  for (auto [delimiter, text, lines, includes] : cases) {
    // Steps of 1 and 2 split the longer delimiters between pieces, and 100 delivers each text at
    // once.
    for (size_t step : {1, 2, 3, 100}) {
      for (bool apart : {false, true}) {
        EXPECT_EQ(split(text, {bytesView(delimiter), 4, includes}, step, apart), lines) << step;
      }
    }
  }
}

TEST(LineFramer, NoticesInputThatChangedUnderIt) {
  znetlineconfig config;
  zrtNetLineConfigInit(&config);
  znetlineframer framer;
  zrtNetLineInit(&framer, &config);
  Input input, other;
  znetframe frame;
  zrtNetBufAppend(&input, "ab", 2);
  EXPECT_EQ(zrtNetLineNext(&framer, &input, &frame), ZNET_FRAME_MORE);
  // The refused call leaves the search on `input` in place, which is why the next check still has
  // a PreviousSize of 2 to compare with.
  EXPECT_EQ(zrtNetLineNext(&framer, &other, &frame), ZNET_FRAME_ERROR);
  EXPECT_ERROR(ZERR_STATE, "line input changed before reset");
  zrtNetBufConsume(&input, 1);
  EXPECT_EQ(zrtNetLineNext(&framer, &input, &frame), ZNET_FRAME_ERROR);
  EXPECT_ERROR(ZERR_STATE, "line input prefix was consumed before reset");

  // After the reset the remaining "b" and the new "\n" form a line of length 1.
  zrtNetLineReset(&framer);
  zrtNetBufAppend(&input, "\n", 1);
  EXPECT_EQ(zrtNetLineNext(&framer, &input, &frame), ZNET_FRAME_READY);
  EXPECT_EQ(frame.Declared, 1u);
  // The other buffer is empty, so a frame of two bytes can't lie in it.
  EXPECT_FAILS(zrtNetFrameConsume(&other, &frame), ZERR_STATE,
               "frame is outside the current input");
}

}  // namespace
}  // namespace zrt::test
