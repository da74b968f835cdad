// Decoding, encoding and validating the three Unicode forms for callers outside the runtime.
#include "zrt/text/unicode.h"

#include "zrt/text/strings.h"
#include "zrt/text/words.h"

namespace zrt::text {
namespace {

constexpr ErrorDomain kErrors{"zrt.unicode"};

// Whether the view's length in bytes can be held in a size_t, which must be known before its
// memory is compared with that of an output.
template <class View>
bool sizeFits(View text) {
  return text.Size <= SIZE_MAX / sizeof(*text.Data);
}

template <class Unit>
size_t lengthOf(const Unit* text) {
  size_t length = 0;
  while (text && text[length]) length++;
  return length;
}

template <class Unit>
Unit* duplicate(const Unit* text, size_t size, cstr operation) {
  // Null with size 0 passes and gives an empty copy.
  if (!text && size) return fail(ZERR_ARGUMENT);
  // With >= instead of > there is still room for the zero unit, so (size + 1) * sizeof(Unit)
  // cannot wrap.
  if (size >= SIZE_MAX / sizeof(Unit)) return failUnicodeOverflow(operation);
  auto* copy = static_cast<Unit*>(zrtMalloc((size + 1) * sizeof(Unit)));
  // copy_n returns the position after the last unit, which takes the zero.
  if (copy) *std::copy_n(text, size, copy) = 0;
  return copy;
}

template <class View>
zutfstatus decode(View text, uint32* scalar, size_t* read) {
  if (!requireViews(text)) return ZUTF_INVALID;
  // The two outputs may overlap neither the text nor each other.
  if (!sizeFits(text) || !isOutput(scalar, text) ||
      !isOptionalOutput(read, text, Region::of(scalar))) {
    return fail(ZERR_ARGUMENT).as(ZUTF_INVALID);
  }
  // An empty text gives ZUTF_MORE with length 0. A bad sequence is reported by the status alone
  // and sets no error, unlike a bad argument.
  Decoded decoded = decodeScalar(text.Data, text.Size);
  *scalar = decoded.scalar;
  setOptional(read, decoded.length);
  return decoded.status;
}

template <class Unit>
size_t encode(uint32 scalar, Unit* output, cstr operation) {
  if (!output) return fail(ZERR_ARGUMENT).as(0);
  // 0 units means refusal, as a scalar takes at least one.
  return isScalar(scalar) ? encodeScalar(scalar, output) : failInvalidUnicode(operation, 0).as(0);
}

// Being no template, this overload is preferred for UTF-8 and leads to the scan that skips ASCII
// by words.
size_t findInvalid(zstrview text) { return findInvalidUtf8(asText(text)); }

template <class View>
size_t findInvalid(View text) {
  for (size_t at = 0; at < text.Size;) {
    Decoded decoded = decodeScalar(text.Data + at, text.Size - at);
    // ZUTF_MORE ends the scan too: a high surrogate as the last unit is invalid.
    if (decoded.status != ZUTF_OK) return at;
    at += decoded.length;
  }
  return ZRT_NPOS;
}

template <class View>
bool validate(View text, size_t* error) {
  if (!requireViews(text)) {
    // A broken view still fills in the offset, and its error is set.
    setOptional(error, 0);
    return false;
  }
  if (!sizeFits(text) || !isOptionalOutput(error, text)) return fail(ZERR_ARGUMENT);
  size_t offset = findInvalid(text);
  setOptional(error, offset);
  // An invalid text gives false and an offset but sets no error.
  return offset == ZRT_NPOS;
}

// The caller holds the state and may have damaged it or never set it up. More than 3 pending bytes
// cannot occur, since four decide any sequence, and a larger count would index past `Pending`.
bool isConsistent(const zutf8state& state) {
  if (state.PendingSize == 0) return true;
  return state.PendingSize <= 3 && state.PendingOffset != ZRT_NPOS &&
         state.PendingOffset <= state.Total;
}

// The failure is final: later feeds return ZUTF_INVALID until the state is set up anew.
zutfstatus reject(zutf8state& state, size_t offset) {
  state.Failed = true;
  state.Error = offset;
  return ZUTF_INVALID;
}

// Moves bytes from the chunk into the pending sequence until that is decided or the chunk is empty.
zutfstatus continuePending(zutf8state& state, std::string_view& chunk) {
  char* pending = reinterpret_cast<char*>(state.Pending);
  // Fills `Pending` up to its four bytes, which may take more than the sequence needs.
  size_t held = state.PendingSize, taken = chunk.copy(pending + held, sizeof state.Pending - held);
  Decoded decoded = decodeScalar(pending, held + taken);
  // Takes from the chunk only what the sequence used. With E2 82 held and AC 41 coming in, the
  // length is 3, so 3 - 2 = 1 byte goes and 41 stays. If the fault lies right after the held
  // bytes, nothing is removed.
  chunk.remove_prefix(decoded.length - std::min(held, decoded.length));
  // The sequence is still open, so the chunk is used up and the new bytes join the held ones.
  // `PendingOffset` stays at the first of them.
  if (decoded.status == ZUTF_MORE) state.PendingSize = decoded.length;
  if (decoded.status == ZUTF_OK) {
    state.PendingSize = 0;
    state.PendingOffset = ZRT_NPOS;
  }
  return decoded.status;
}

}  // namespace

size_t findInvalidUtf8(std::string_view text) {
  const char *at = text.data(), *end = at + text.size();
  // Jumps over ASCII to the next byte with its high bit set.
  while ((at = words::findMarked(at, end, words::markNonAscii)) != end) {
    // Stays in this loop while non-ASCII bytes follow one another, so that such text does not
    // restart the word scan for each scalar.
    do {
      Decoded decoded = decodeScalar(at, end - at);
      if (decoded.status != ZUTF_OK) return at - text.data();
      at += decoded.length;
    } while (at != end && (*at & 0x80));
  }
  return ZRT_NPOS;
}

size_t countScalars(std::string_view text) {
  // Each scalar has exactly one byte that is no continuation: "é!" has 3 bytes, one of them a
  // continuation, and so 2 scalars.
  return text.size() - std::count_if(text.begin(), text.end(), isContinuation);
}

Failed failInvalidUnicode(cstr operation, uint64 offset) {
  return kErrors.failAt(ZERR_VALUE, ZUTF_ERROR_INVALID, operation, "invalid Unicode encoding",
                        offset);
}

Failed failUnicodeOverflow(cstr operation) {
  return kErrors.fail(ZERR_RANGE, ZUTF_ERROR_OVERFLOW, operation,
                      "Unicode conversion size overflow");
}

bool requireUtf8(zstrview text, cstr operation) {
  if (!requireViews(text)) return false;
  // A text of this size would leave no room to count a terminating zero.
  if (text.Size == SIZE_MAX) return failSizeOverflow();
  size_t offset = findInvalid(text);
  return offset == ZRT_NPOS || failInvalidUnicode(operation, offset);
}

}  // namespace zrt::text

using namespace zrt;
using namespace zrt::text;

zutf16view zrtUtf16View(const uint16* text, size_t size) { return {text, size}; }
zutf32view zrtUtf32View(const uint32* text, size_t size) { return {text, size}; }
size_t zrtUtf16Len(const uint16* text) { return lengthOf(text); }
size_t zrtUtf32Len(const uint32* text) { return lengthOf(text); }
// Null is measured as length 0 and so gives an empty copy, not null.
uint16* zrtUtf16Dup(const uint16* text) { return zrtUtf16DupView({text, lengthOf(text)}); }
uint32* zrtUtf32Dup(const uint32* text) { return zrtUtf32DupView({text, lengthOf(text)}); }

uint16* zrtUtf16DupView(zutf16view text) {
  return duplicate(text.Data, text.Size, "utf16-duplicate");
}

uint32* zrtUtf32DupView(zutf32view text) {
  return duplicate(text.Data, text.Size, "utf32-duplicate");
}

bool zrtUnicodeScalar(uint32 value) { return isScalar(value); }

zutfstatus zrtUtf8Decode(zstrview text, uint32* scalar, size_t* read) {
  return decode(text, scalar, read);
}

zutfstatus zrtUtf16Decode(zutf16view text, uint32* scalar, size_t* read) {
  return decode(text, scalar, read);
}

// The output needs room for up to four bytes. No zero is written after them.
size_t zrtUtf8Encode(uint32 scalar, char* output) { return encode(scalar, output, "utf8_encode"); }

size_t zrtUtf16Encode(uint32 scalar, uint16* output) {
  return encode(scalar, output, "utf16_encode");
}

bool zrtUtf8Valid(zstrview text, size_t* error) { return validate(text, error); }
bool zrtUtf16Valid(zutf16view text, size_t* error) { return validate(text, error); }
bool zrtUtf32Valid(zutf32view text, size_t* error) { return validate(text, error); }

size_t zrtUtf8Count(zstrview text) {
  // ZRT_NPOS stands for an invalid text as well as a bad argument, since 0 is the count of an
  // empty text.
  return validate(text, nullptr) ? countScalars(asText(text)) : ZRT_NPOS;
}

size_t zrtUtf16Count(zutf16view text) {
  if (!validate(text, nullptr)) return ZRT_NPOS;
  // A valid pair counts once because its low surrogate is left out: three units with one pair are
  // 2 scalars.
  return text.Size - std::count_if(text.Data, text.Data + text.Size, isLowSurrogate);
}

void zrtUtf8StateInit(zutf8state* state) {
  // The fields not named in the assignment below become zero.
  if (!state) return zrtSetErrorKind(ZERR_ARGUMENT);
  *state = {.PendingOffset = ZRT_NPOS, .Error = ZRT_NPOS};
}

zutfstatus zrtUtf8StateFeed(zutf8state* state, zstrview chunk, bool final) {
  if (!requireViews(chunk)) return ZUTF_INVALID;
  if (!isOutput(state, chunk) || !isConsistent(*state)) return fail(ZERR_ARGUMENT).as(ZUTF_INVALID);
  if (state->Failed) return ZUTF_INVALID;
  // `Total` counts the bytes of the whole stream, which may outgrow a size_t even if no chunk
  // does.
  if (chunk.Size > SIZE_MAX - state->Total) {
    reject(*state, state->Total);
    return failUnicodeOverflow("utf8_state_feed").as(ZUTF_OVERFLOW);
  }
  // Counted before decoding, so that below `Total` minus what is left of the chunk is an offset in
  // the stream: 10 in total with 1 left is offset 9.
  state->Total += chunk.Size;

  std::string_view rest = asText(chunk);
  // If the sequence stays open, `rest` is now empty, the scan below finds nothing and ZUTF_MORE is
  // returned.
  zutfstatus status = state->PendingSize ? continuePending(*state, rest) : ZUTF_OK;
  // The error lies at the start of the sequence, which may be in an earlier chunk.
  if (status == ZUTF_INVALID) return reject(*state, state->PendingOffset);
  if (size_t stop = findInvalidUtf8(rest); stop != ZRT_NPOS) {
    rest.remove_prefix(stop);
    // The scan stops for a bad sequence and for one cut short, so the step is repeated to tell
    // them apart.
    status = decodeScalar(rest).status;
    if (status == ZUTF_INVALID) return reject(*state, state->Total - rest.size());
    state->PendingOffset = state->Total - rest.size();
    // A sequence is cut short only by the end of the chunk, so `rest` is that sequence alone, at
    // most 3 bytes.
    state->PendingSize = rest.copy(reinterpret_cast<char*>(state->Pending), rest.size());
  }
  // At the end of the stream an open sequence can no longer be completed and becomes an error at
  // its start.
  return status == ZUTF_MORE && final ? reject(*state, state->PendingOffset) : status;
}

// ZRT_NPOS means that no error was found, or that the state is null.
size_t zrtUtf8StateError(const zutf8state* state) { return state ? state->Error : ZRT_NPOS; }
