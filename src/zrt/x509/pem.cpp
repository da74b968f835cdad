// PEM. The reader moves from line start to line start and never looks into a body.
#include "zrt/pem.h"

#include "zrt/codec.h"
#include "zrt/core/error.h"
#include "zrt/core/output.h"

using namespace zrt;

namespace {

constexpr ErrorDomain kPemErrors{"zrt.pem"};
constexpr std::string_view kBegin = "-----BEGIN ", kEnd = "-----END ", kClose = "-----";
constexpr zbase64config kBodyFormat{nullptr, ZBASE64_IGNORE_SPACE};
// 48 bytes become exactly 64 characters (48 / 3 * 4), so only the last line of a body can be short
// or carry padding.
constexpr size_t kCharactersPerLine = 64, kBytesPerLine = 48;

bool isLineEnd(char c) { return c == '\r' || c == '\n'; }

// Accepts printable ASCII in which spaces and hyphens stand singly between other characters.
// Starting as if after a separator makes the empty label fail along with a leading separator: "A
// B" passes, while "", "K-" and "A  B" do not.
bool isLabel(std::string_view label) {
  bool afterSeparator = true;
  for (char c : label) {
    bool separator = c == ' ' || c == '-';
    if (c < ' ' || c > '~' || (separator && afterSeparator)) return false;
    afterSeparator = separator;
  }
  return !afterSeparator;
}

class BlockReader {
 public:
  explicit BlockReader(const zpemcursor& cursor) : text_(asText(cursor.Text)), at_(cursor.Offset) {}

  size_t position() const { return at_; }

  // Goes to the next BEGIN line, if there is one.
  bool findBlock() {
    // A cursor may stand in the middle of a line, where hyphens must not count as a boundary, so
    // the rest of that line is passed over first.
    if (at_ > 0 && !isLineEnd(text_[at_ - 1])) skipLine();
    while (!atEnd() && !sees(kBegin)) skipLine();
    return !atEnd();
  }

  // Needs the position to be at a BEGIN prefix, as findBlock leaves it. The block is filled in
  // only once both boundaries have been accepted.
  bool readBlock(zpemblock& block) {
    size_t start = at_;
    std::string_view label, endLabel;
    if (!readBoundary(kBegin, label)) return false;
    size_t bodyStart = at_;
    while (!atEnd() && !sees(kBegin) && !sees(kEnd)) skipLine();
    // In a complete block this is the start of the END line, so the body keeps its last line
    // ending. ZBASE64_IGNORE_SPACE lets the decoder pass over it.
    size_t bodyEnd = at_;
    if (atEnd())
      return malformed(ZPEM_ERROR_BOUNDARY, "PEM block is missing its end boundary", start);
    if (sees(kBegin)) {
      return malformed(ZPEM_ERROR_BOUNDARY,
                       "nested PEM begin boundary appears before the matching end", at_);
    }
    if (!readBoundary(kEnd, endLabel)) return false;
    if (label != endLabel) {
      return malformed(ZPEM_ERROR_LABEL, "PEM begin and end labels do not match", bodyEnd);
    }
    block = {strView(label), strView(text_.substr(bodyStart, bodyEnd - bodyStart)),
             strView(text_.substr(start, at_ - start))};
    return true;
  }

 private:
  static Failed malformed(zpemerror code, cstr message, size_t offset) {
    return kPemErrors.failAt(ZERR_PROTOCOL, code, "pem-read", message, offset);
  }

  bool atEnd() const { return at_ == text_.size(); }
  bool sees(std::string_view word) const { return text_.substr(at_).starts_with(word); }
  size_t lineEnd() const {
    return std::find_if(text_.begin() + at_, text_.end(), isLineEnd) - text_.begin();
  }
  void skipLine() {
    at_ = lineEnd();
    if (!atEnd()) at_ += sees("\r\n") ? 2 : 1;
  }

  bool readBoundary(std::string_view prefix, std::string_view& label) {
    size_t labelStart = at_ + prefix.size();
    std::string_view line = text_.substr(labelStart, lineEnd() - labelStart);
    label = line.substr(0, line.find(kClose));
    // Without closing hyphens the label is the whole line, which the size comparison catches.
    if (label.size() == line.size() || !isLabel(label)) {
      return malformed(ZPEM_ERROR_LABEL, "PEM boundary has an invalid or missing label", at_);
    }
    // Spaces and tabs may follow the hyphens. In "-----BEGIN A------" the label starts at 11 and
    // the sixth closing hyphen is 6 further on, so the offset reported is 17.
    if (size_t extra = line.find_first_not_of(" \t", label.size() + kClose.size());
        extra != line.npos) {
      return malformed(ZPEM_ERROR_BOUNDARY, "PEM boundary contains text after its closing hyphens",
                       labelStart + extra);
    }
    // An END line may finish the text without a line ending, but a BEGIN line may not.
    if (prefix == kBegin && lineEnd() == text_.size()) {
      return malformed(ZPEM_ERROR_BOUNDARY, "PEM begin boundary is missing its line ending",
                       text_.size());
    }
    skipLine();
    return true;
  }

  std::string_view text_;
  size_t at_;
};

// After the Base64 decoder has failed.
Failed blameBody() {
  // Only a format error is about the body; any other error stays as the decoder set it.
  if (!zrtErrorFind(zrtGetError(), "zrt.codec", ZCODEC_ERROR_BASE64_FORMAT)) return {};
  return kPemErrors.wrap(ZPEM_ERROR_BODY, "pem-decode", "PEM body is not canonical Base64",
                         ZERR_PROTOCOL);
}

char* putBoundary(char* out, std::string_view prefix, std::string_view label) {
  return put(put(put(put(out, prefix), label), kClose), "\n");
}

char* putBody(char* out, cbytes data, size_t size) {
  for (size_t at = 0; at < size; at += kBytesPerLine) {
    char line[kCharactersPerLine + 1];
    size_t length = 0;
    zrtBase64Encode(data + at, std::min(kBytesPerLine, size - at), line, sizeof line, &length,
                    nullptr);
    out = put(put(out, {line, length}), "\n");
    zrtSecureZero(line, sizeof line);  // The data may be a private key.
  }
  return out;
}

template <class Output>
ResultOf<Output> encode(cstr name, const void* data, size_t size, Output output) {
  if (!name || !zrtMemRangeValid(data, size) || !output.accepts()) return fail(ZERR_ARGUMENT);
  std::string_view label = name;
  if (!isLabel(label)) {
    return kPemErrors.fail(ZERR_VALUE, ZPEM_ERROR_LABEL, "pem-encode", "PEM label is invalid");
  }
  // The body takes 65 characters for 48 bytes, so half of SIZE_MAX keeps the sums below from
  // wrapping.
  if (size > SIZE_MAX / 2) return failSizeOverflow();
  // The label is read again for the END line after the body has been written, so it may not
  // overlap the output any more than the data may. Its range includes the terminating zero.
  if (output.touches({data, size}) || output.touches({name, label.size() + 1})) {
    return fail(ZERR_ARGUMENT);
  }
  // The exact length is needed before anything is written. With label "K" and 49 bytes, the
  // boundaries take 11 + 9 + 2 * 7 = 34, the Base64 68 and the line endings 2, which makes 104.
  size_t boundaries = kBegin.size() + kEnd.size() + 2 * (label.size() + kClose.size() + 1);
  size_t lines = (size + kBytesPerLine - 1) / kBytesPerLine;
  return output.deliver(boundaries + (size + 2) / 3 * 4 + lines, [&](char* out) {
    out = putBoundary(out, kBegin, label);
    out = putBody(out, static_cast<cbytes>(data), size);
    putBoundary(out, kEnd, label);
  });
}

}  // namespace

bool zrtPemInit(zpemcursor* cursor, cstr text, size_t size) {
  if (!cursor || !zrtMemRangeValid(text, size)) return fail(ZERR_ARGUMENT);
  *cursor = {{text, size}, 0};
  return true;
}

zpemresult zrtPemRead(zpemcursor* cursor, zpemblock* block) {
  // An offset equal to the size is valid and leads to ZPEM_DONE; a larger one would make the
  // reader index outside the text.
  if (!cursor || !block || !isValid(cursor->Text) || cursor->Offset > cursor->Text.Size) {
    return fail(ZERR_ARGUMENT).as(ZPEM_ERROR);
  }
  BlockReader reader(*cursor);
  if (!reader.findBlock()) return ZPEM_DONE;
  if (!reader.readBlock(*block)) return ZPEM_ERROR;
  // The cursor moves only after a whole block, so reading again after an error gives the same
  // error.
  cursor->Offset = reader.position();
  return ZPEM_BLOCK;
}

bool zrtPemFind(cstr text, size_t size, cstr label, zpemblock* block) {
  if (!label || !block || !zrtMemRangeValid(text, size)) return fail(ZERR_ARGUMENT);
  if (!isLabel(label)) {
    return kPemErrors.fail(ZERR_VALUE, ZPEM_ERROR_LABEL, "pem-find",
                           "requested PEM label is invalid");
  }
  zpemcursor cursor{{text, size}, 0};
  zpemblock found;
  // A zero result ends the loop and is taken to mean ZPEM_DONE. A malformed block before the
  // wanted one fails the search, while text after the first match is not looked at.
  while (zpemresult result = zrtPemRead(&cursor, &found)) {
    if (result == ZPEM_ERROR) return false;
    if (asText(found.Label) != label) continue;
    *block = found;
    return true;
  }
  return kPemErrors.fail(ZERR_NOT_FOUND, ZPEM_ERROR_NOT_FOUND, "pem-find",
                         "requested PEM block was not found");
}

bool zrtPemDecode(const zpemblock* block, void* output, size_t capacity, size_t* size) {
  if (!block) return fail(ZERR_ARGUMENT);
  auto [text, length] = block->Body;
  return zrtBase64Decode(text, length, output, capacity, size, &kBodyFormat) || blameBody();
}

bytes zrtPemDecodeNew(const zpemblock* block, size_t* size) {
  if (!block) return fail(ZERR_ARGUMENT);
  bytes data = zrtBase64DecodeNew(block->Body.Data, block->Body.Size, size, &kBodyFormat);
  return data ? data : blameBody();
}

bool zrtPemEncode(cstr label, const void* data, size_t size, char* output, size_t capacity,
                  size_t* outSize) {
  return encode(label, data, size, CallerBuffer(output, capacity, outSize));
}

str zrtPemEncodeNew(cstr label, const void* data, size_t size) {
  return encode(label, data, size, NewBlock());
}
