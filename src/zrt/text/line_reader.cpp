// Lines from a reader, in bounded memory. The buffer holds returned lines, then pending bytes, the
// first of which are known to have no LF. Returned lines are dropped only before a read, so each
// byte is searched once and moved at most once.
#include "zrt/core/output.h"
#include "zrt/text/stream.h"

using namespace zrt;
using namespace zrt::text;
using std::string_view;

struct zlinereader {
 public:
  zlinereader(zreader* reader, size_t maxLine, bool ownsReader)
      : reader_(reader), maxLine_(maxLine), ownsReader_(ownsReader) {}
  ~zlinereader() { zrtBufferUnit(&buffer_); }

  // Null for a borrowed reader, which its owner has to destroy.
  zreader* ownedReader() const { return ownsReader_ ? reader_ : nullptr; }
  Region storage() const { return {buffer_.Data, buffer_.Capacity}; }

  zlinenext next(zlineview* line) {
    *line = {};
    // An error is final, as the position in the stream is no longer certain. The end is not an
    // error and can be reported repeatedly.
    if (failed_) return fail(ZERR_STATE).as(ZLINE_NEXT_ERROR);
    zlinenext result = findLine(line);
    failed_ = result == ZLINE_NEXT_ERROR;
    return result;
  }

 private:
  string_view pending() const {
    return asText(zbytesview{buffer_.Data, buffer_.Size}).substr(returned_);
  }

  zlinenext findLine(zlineview* line) {
    // `searched` counts from the start of the pending bytes, so it stays right when readMore drops
    // the returned lines in front of them.
    for (size_t searched = 0;;) {
      string_view text = pending();
      if (size_t end = text.find('\n', searched); end != ZRT_NPOS) {
        // For "ab\r\n", `end` is 3: the line is "ab", and all four bytes count as returned.
        bool crlf = text.substr(0, end).ends_with('\r');
        returned_ += end + 1;
        return deliver(text.substr(0, end - crlf), crlf ? ZLINE_END_CRLF : ZLINE_END_LF, line);
      }
      if (ended_) {
        // The rest without LF is the last line. A CR at its end is kept as content.
        returned_ += text.size();
        return text.empty() ? ZLINE_NEXT_END : deliver(text, ZLINE_END_NONE, line);
      }
      // A CR at the end may be half of a CRLF and doesn't count yet: with a limit of 3, "abc\r"
      // still waits for more.
      if (text.size() - text.ends_with('\r') > maxLine_) return failTooLong();
      searched = text.size();
      if (!readMore()) return ZLINE_NEXT_ERROR;
    }
  }

  zlinenext deliver(string_view text, zlineend end, zlineview* line) const {
    // A line that arrives complete in one read hasn't passed the check in findLine. With a limit
    // of 3, "abcd\n" fits into the first request of 5 bytes and is refused here.
    if (text.size() > maxLine_) return failTooLong();
    *line = {strView(text), end};
    return ZLINE_NEXT_LINE;
  }

  bool readMore() {
    // Moves the bytes and thereby invalidates the line returned last, so a caller may use a line
    // only until the next call.
    if (returned_) zrtBufferRemove(&buffer_, 0, std::exchange(returned_, 0));
    // The limit plus two leaves room for CRLF. findLine lets at most `maxLine_ + 1` pending bytes
    // through, so the request is at least 1, and a count of zero can only mean the end.
    size_t request = std::min<size_t>(maxLine_ + 2 - buffer_.Size, 4096), count;
    if (!zrtBufferReserve(&buffer_, buffer_.Size + request) ||
        !zrtReaderRead(reader_, buffer_.Data + buffer_.Size, request, &count)) {
      return false;
    }
    buffer_.Size += count;
    ended_ = count == 0;
    return true;
  }

  static zlinenext failTooLong() {
    kIoErrors.fail(ZERR_RANGE, ZIO_ERROR_LIMIT, "read-line",
                   "line content exceeds the configured byte limit");
    return ZLINE_NEXT_ERROR;
  }

  zreader* reader_;
  zbuffer buffer_{};
  size_t returned_ = 0;
  size_t maxLine_;
  bool ownsReader_;
  bool ended_ = false;
  bool failed_ = false;
};

namespace {

zlinereader* create(zreader* reader, size_t maxLine, bool ownsReader) {
  // The upper bound keeps `maxLine_ + 2` in readMore from wrapping around.
  if (!reader || maxLine == 0 || maxLine > SIZE_MAX - 2) return fail(ZERR_ARGUMENT);
  return new (onHeap()) zlinereader(reader, maxLine, ownsReader);
}

}  // namespace

zlinereader* zrtLineReaderCreate(zreader* reader, size_t maxLine) {
  return create(reader, maxLine, false);
}

zlinereader* zrtLineReaderTake(zreader** slot, size_t maxLine) {
  if (!slot || !isOutput(slot, Region::of(*slot))) return fail(ZERR_ARGUMENT);
  zlinereader* lines = create(*slot, maxLine, true);
  // On failure the slot keeps the reader, and the caller still owns it.
  if (lines) *slot = nullptr;
  return lines;
}

zlinenext zrtLineReaderNext(zlinereader* lines, zlineview* line) {
  if (!isOutput(lines) || !isOutput(line, Region::of(lines), lines->storage())) {
    return fail(ZERR_ARGUMENT).as(ZLINE_NEXT_ERROR);
  }
  return lines->next(line);
}

bool zrtLineReaderDestroy(zlinereader* lines) {
  // `doomed` goes out of scope after the return value is worked out, so `lines` can still be asked
  // for its reader.
  Owned<zlinereader> doomed(lines);
  return !lines || zrtReaderDestroy(lines->ownedReader());
}
