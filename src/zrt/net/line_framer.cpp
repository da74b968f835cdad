// Frames that end with a delimiter. A search that has run out of input stays on the last block, and
// goes on from there, so a line costs time in proportion to its length however it arrives.
#include <algorithm>
#include <cstring>
#include <utility>

#include "zrt/core/record.h"
#include "zrt/core/view.h"
#include "zrt/net/buffer.h"
#include "zrt/net/error.h"
#include "zrt/net_frame.h"

using namespace zrt;
using namespace zrt::net;

namespace {

constexpr uint32 kGuard = guardOf("LINE");

constexpr cstr kOperation = "line frame";
constexpr Call kState{kNetErrors, ZNET_ERROR_FRAME_STATE, kOperation};

// An empty delimiter is refused because the search starts from its first byte.
bool isDelimiter(zbytesview delimiter) { return delimiter.Size != 0 && isValid(delimiter); }

// All but the configuration and the guard goes back to its default. A PreviousSize of zero then
// makes the next call start at the head of the input.
void restart(znetlineframer* framer) { *framer = {.Config = framer->Config, .Guard = kGuard}; }

bool checkFramer(const znetlineframer* framer) {
  return (framer && framer->Guard == kGuard && isDelimiter(framer->Config.Delimiter)) ||
         kState.fail(ZERR_STATE, "invalid line framer state");
}

// Between calls the cursor points into a block of the input. So until a frame comes out or the
// framer is reset, the caller may append to that input but not consume from it or pass another.
bool checkResumption(const znetlineframer* framer, const znetbuf* input) {
  if (framer->PreviousSize == 0) return true;
  if (framer->Input != input) return kState.fail(ZERR_STATE, "line input changed before reset");
  return input->Size >= framer->PreviousSize ||
         kState.fail(ZERR_STATE, "line input prefix was consumed before reset");
}

// Moves to the next such byte, or else to the end of the input. A file extent holds none.
bool seek(znetlineframer* framer, uint8 byte) {
  for (;;) {
    const znetblock* block = framer->Cursor;
    // A file extent has no bytes in memory to look at, so the search steps over it whole.
    size_t found = block->isFile() ? ZRT_NPOS
                                   : asText(zbytesview{block->readable().Data, block->size()})
                                         .find(byte, framer->CursorOffset);
    size_t stop = std::min(found, block->size());
    // Search counts from the front of the input and CursorOffset from the front of the block. The
    // exchange moves the offset to `stop` and yields the old one, so both advance by the same
    // distance.
    framer->Search += stop - std::exchange(framer->CursorOffset, stop);
    if (stop < block->size()) return true;
    // The cursor rests at the end of the last block, where bytes that join this block or come in a
    // new one are found without reading the earlier ones again.
    if (!block->next) return false;
    framer->Cursor = block->next;
    framer->CursorOffset = 0;
  }
}

// The input has that many bytes from the cursor on.
bool atDelimiter(const znetlineframer* framer) {
  ByteSpan wanted = asSpan(framer->Config.Delimiter);
  size_t offset = framer->CursorOffset;
  for (const znetblock* block = framer->Cursor; !wanted.empty(); block = block->next) {
    // A delimiter may span blocks: with "\r" at the end of one and "\n" at the start of the next,
    // each round compares one byte. The offset counts for the first block alone.
    size_t size = std::min(wanted.size(), block->size() - offset);
    if (block->isFile() || std::memcmp(block->readable().Data + offset, wanted.data(), size) != 0) {
      return false;
    }
    wanted = wanted.subspan(size);
    offset = 0;
  }
  return true;
}

// Leaves the cursor on the delimiter, or on the first place where one may yet begin.
bool search(znetlineframer* framer, size_t inputSize) {
  const znetlineconfig& config = framer->Config;
  // The last condition makes sure that atDelimiter doesn't run off the chain. When it fails, the
  // cursor stays on the possible first byte, and the next call tries that place again.
  while (seek(framer, config.Delimiter.Data[0]) && framer->Search <= config.MaxPayload &&
         inputSize - framer->Search >= config.Delimiter.Size) {
    if (atDelimiter(framer)) return true;
    // One byte on, not a whole delimiter, as matches can overlap a failed start: in "aaaab" the
    // delimiter "aab" fails at 0 and 1 and is found at 2.
    framer->CursorOffset++;
    framer->Search++;
  }
  return false;
}

bool checkFrame(const znetbuf* input, const znetframe* frame) {
  if (!input || !frame) return fail(ZERR_ARGUMENT);
  // A zeroed frame, as left by MORE or an error, is refused by its size of 0. The offset is
  // checked before it is subtracted, so the last difference can't wrap.
  bool inside = frame->FrameSize != 0 && frame->FrameSize <= input->Size &&
                frame->PayloadOffset <= frame->FrameSize &&
                frame->PayloadSize <= frame->FrameSize - frame->PayloadOffset;
  return inside || kNetErrors.fail(ZERR_STATE, ZNET_ERROR_FRAME_STATE, "frame",
                                   "frame is outside the current input");
}

}  // namespace

void zrtNetLineConfigInit(znetlineconfig* config) {
  if (config) *config = {.Delimiter = bytesView("\n"), .MaxPayload = 8192};
}

bool zrtNetLineInit(znetlineframer* framer, const znetlineconfig* config) {
  if (!framer || !config || !isDelimiter(config->Delimiter)) {
    return kNetErrors.fail(ZERR_ARGUMENT, ZNET_ERROR_FRAME_CONFIG, kOperation,
                           "invalid line frame configuration");
  }
  // This copies the view and not the delimiter's bytes, which must outlive the framer's use.
  framer->Config = *config;
  restart(framer);
  return true;
}

bool zrtNetLineReset(znetlineframer* framer) {
  if (!checkFramer(framer)) return false;
  restart(framer);
  return true;
}

znetframestatus zrtNetLineNext(znetlineframer* framer, const znetbuf* input, znetframe* frame) {
  if (!framer || !input || !frame) return fail(ZERR_ARGUMENT).as(ZNET_FRAME_ERROR);
  if (!checkFramer(framer)) return ZNET_FRAME_ERROR;
  *frame = {};
  if (!checkResumption(framer, input)) return ZNET_FRAME_ERROR;
  if (input->Size == 0) return ZNET_FRAME_MORE;
  // Comes after the check for empty input, so there is a block to start from. A nonzero
  // PreviousSize means that the cursor of the last call still holds.
  if (framer->PreviousSize == 0) framer->Cursor = input->Head;
  framer->Input = input;
  framer->PreviousSize = input->Size;

  const znetlineconfig& config = framer->Config;
  bool found = search(framer, input->Size);
  size_t length = framer->Search, size = length + config.Delimiter.Size;
  // Without a match, `length` is the first place where a delimiter may yet begin. With a limit of
  // 4 and "\r\n", "abcd\r" stops at 4 and waits, while "abcd\rx" has moved on to 6 and fails.
  if (!found && length <= config.MaxPayload) return ZNET_FRAME_MORE;
  // The caller is about to consume the blocks that the cursor points into, so it is dropped now;
  // `length` and `size` were taken before. After a failure the next call searches from the head
  // again.
  restart(framer);
  if (!found) {
    constexpr Call call{kNetErrors, ZNET_ERROR_FRAME_LIMIT, kOperation};
    return call.fail(ZERR_RANGE, "line payload exceeds configured limit").as(ZNET_FRAME_ERROR);
  }
  *frame = {0, config.IncludeDelimiter ? size : length, size, length};
  return ZNET_FRAME_READY;
}

// ---- Frames of both kinds ----

size_t zrtNetFrameCopy(const znetbuf* input, const znetframe* frame, void* output,
                       size_t capacity) {
  // A null output is fine with no capacity. A result of 0 can thus mean an error, an empty payload
  // or no room.
  if (!output && capacity) return fail(ZERR_ARGUMENT).as(0);
  if (!checkFrame(input, frame)) return 0;
  // A payload larger than the output is cut short without an error.
  return zrtNetBufPeek(input, frame->PayloadOffset, output, std::min(frame->PayloadSize, capacity));
}

// Takes the whole frame off the input, with its header or delimiter, and not just the payload.
bool zrtNetFrameConsume(znetbuf* input, const znetframe* frame) {
  return checkFrame(input, frame) && zrtNetBufConsume(input, frame->FrameSize) == frame->FrameSize;
}
