// The frame of a handshake message, and the reader that joins one from pieces.
//
// A message that lies whole in one input is never copied. Otherwise the reader's buffer grows with
// the bytes that have come, not with the length that the peer announced, and is wiped after use.
#include <cstdio>

#include "zrt/tls/message/frame.h"
#include "zrt/tls_message.h"

namespace zrt::tls {
namespace {

constexpr size_t kHeaderSize = ZTLS_HANDSHAKE_HEADER_SIZE;
constexpr ztlshandshakereaderconfig kDefaults = {ZTLS_HANDSHAKE_LIMIT_DEFAULT,
                                                 ZTLS_HANDSHAKE_RETAIN_DEFAULT};
constexpr Call kRead{kErrors, "read-handshake"};
constexpr cstr kInvalidCall = "TLS handshake input or output is invalid";
constexpr cstr kInvalidReader = "TLS handshake reader state is invalid";

// Both limits count the header. Testing the lower bound first keeps the subtraction from wrapping;
// what remains is the largest body, which must fit the 24-bit length field.
bool areLimits(size_t limit, size_t retain) {
  return limit >= kHeaderSize && limit - kHeaderSize <= kMax24 && retain <= limit;
}

// Recognises the states that the functions here leave behind: nothing held, part or all of a
// header in Header, or a message in Data. Header and Data are never in use together. The pointer
// and size tests come first because the later ones read through Data.
bool isReader(const ztlshandshakereader* reader) {
  if (!reader || (!reader->Data && reader->Capacity) || reader->Size > reader->Capacity ||
      reader->HeaderSize > kHeaderSize || !areLimits(reader->Limit, reader->Retain)) {
    return false;
  }
  size_t size = reader->Size, required = reader->Required;
  // Data always starts with a whole header, so Required can be compared with the length stored
  // there. A ready message must also be complete.
  if (size) {
    return size >= kHeaderSize && !reader->HeaderSize && size <= required &&
           required == MessageFrame::sizeOf(reader->Data) && (!reader->Ready || size == required);
  }
  // While a header is incomplete the message size is unknown and Required is still 0.
  if (!reader->Ready) return !reader->HeaderSize || !required || required == kHeaderSize;
  // A ready message outside Data has no body: its four header bytes are all there is, so the
  // length in them must be zero.
  return reader->HeaderSize == kHeaderSize && required == kHeaderSize &&
         MessageFrame::sizeOf(reader->Header) == kHeaderSize;
}

// Ends the life of the held message: any view into Data is void afterwards. The bytes are wiped
// whether the buffer is kept or freed. With a retain of 100, a buffer of 100 is kept for the next
// message and one of 150 is freed. The limits survive, and fields not named in the new value
// return to their defaults.
void dropMessage(ztlshandshakereader& reader, size_t retain) {
  zrtSecureZero(reader.Data, reader.Size);
  bool keep = reader.Capacity <= retain;
  if (!keep) zrtFree(reader.Data);
  reader = {.Data = keep ? reader.Data : nullptr,
            .Capacity = keep ? reader.Capacity : 0,
            .Limit = reader.Limit,
            .Retain = reader.Retain};
}

// Grows by halves, but never beyond the message.
bool reserve(ztlshandshakereader& reader, size_t needed, size_t messageSize) {
  if (needed <= reader.Capacity) return true;
  // A capacity of 1 would grow by 1 / 2 = 0 and loop forever, hence the fresh start at 64. For 200
  // needed bytes the steps are 64, 96, 144, 216; a message of 210 then cuts this to 210. The cut
  // is never too small, as callers ask for no more than the message size.
  size_t capacity = reader.Capacity > 1 ? reader.Capacity : 64;
  while (capacity < needed) capacity += capacity / 2;
  capacity = std::min(capacity, messageSize);
  auto* data = static_cast<bytes>(zrtMalloc(capacity));
  // The reader has not been changed yet, so what it holds survives a failed allocation.
  if (!data) {
    char place[32];
    std::snprintf(place, sizeof place, "offset=%zu", reader.Size);
    return wrapAs({ZERR_MEMORY, ZTLS_ERROR_HANDSHAKE, 0, kErrors.name, "buffer-handshake",
                   "TLS handshake reassembly buffer allocation failed", place});
  }
  std::copy_n(reader.Data, reader.Size, data);
  // The old block is wiped before it is freed, which is why the bytes are moved by hand instead of
  // by a reallocation.
  zrtSecureZero(reader.Data, reader.Size);
  zrtFree(std::exchange(reader.Data, data));
  reader.Capacity = capacity;
  return true;
}

ztlsresult continueMessage(ztlshandshakereader& reader, ByteReader& in, ztlshandshake* message) {
  // Takes no more than the message still lacks. Bytes of a following message stay in the input and
  // are not counted as consumed.
  ByteSpan piece = in.take(std::min(in.rest().size(), reader.Required - reader.Size));
  if (!reserve(reader, reader.Size + piece.size(), reader.Required)) return ZTLS_ERROR;
  std::ranges::copy(piece, reader.Data + reader.Size);
  reader.Size += piece.size();
  reader.Ready = reader.Size == reader.Required;
  // Data holds the whole header by now, so this gives ZTLS_AGAIN until Size reaches Required. The
  // finished message points into the reader's buffer.
  return MessageFrame::parse({reader.Data, reader.Size}, message);
}

// Runs while Data is empty. It joins header bytes held from earlier calls with new ones, then
// picks one of three ways: hand out a view of the input, keep the bytes in Header, or move to
// Data.
ztlsresult startMessage(ztlshandshakereader& reader, ByteReader& in, ztlshandshake* message) {
  ByteSpan input = in.rest();
  size_t held = reader.HeaderSize;
  uint8 header[kHeaderSize] = {};
  ByteSpan piece = in.take(std::min(input.size(), kHeaderSize - held));
  std::ranges::copy(piece, std::copy_n(reader.Header, held, header));
  bool whole = held + piece.size() == kHeaderSize;
  size_t size = whole ? MessageFrame::sizeOf(header) : 0;
  // Checked as soon as the length is known and before any allocation. With a limit of 100, a
  // header that announces 97 bytes of body makes 101 and is refused. An incomplete header counts
  // as 0 and passes.
  if (size > reader.Limit) {
    kRead.failAt(ZERR_RANGE, ZTLS_ERROR_LIMIT, "TLS handshake message exceeds the configured limit",
                 1);
    return ZTLS_ERROR;
  }
  // The message views the caller's input here, not the reader, which records nothing. This needs
  // the header to start in this input, hence the test that none was held.
  if (whole && !held && size <= input.size()) {
    in.take(size - kHeaderSize);
    return MessageFrame::parse(bytesView(input), message);
  }
  // Either the header is incomplete and size is 0, or the body is empty and size is 4. Both fit
  // into Header, so no buffer is needed. HeaderSize below 4 makes the parse return ZTLS_AGAIN.
  if (size <= kHeaderSize) {
    std::ranges::copy(header, reader.Header);
    reader.HeaderSize = held + piece.size();
    reader.Required = size;
    reader.Ready = whole;
    return MessageFrame::parse({reader.Header, reader.HeaderSize}, message);
  }
  // Covers all that continueMessage will add from this input, so its own reserve returns at once.
  // If this fails, the header bytes held earlier are still in place.
  if (!reserve(reader, std::min(size, held + input.size()), size)) return ZTLS_ERROR;
  std::ranges::copy(header, reader.Data);
  // The header lives in Data from here on, and isReader rejects a reader that uses both places.
  reader.HeaderSize = 0;
  reader.Size = kHeaderSize;
  reader.Required = size;
  return continueMessage(reader, in, message);
}

}  // namespace
}  // namespace zrt::tls

using namespace zrt;
using namespace zrt::tls;

size_t zrtTlsHandshakeSize(size_t bodySize) {
  constexpr Syntax kSize{{kErrors, "size-handshake"}, ZTLS_ERROR_HANDSHAKE, ZERR_RANGE};
  if (bodySize > kMax24) return kSize.fail("TLS handshake body exceeds the wire limit").as(0);
  return kHeaderSize + bodySize;
}

ztlsresult zrtTlsHandshakeParse(zbytesview input, ztlshandshake* message, size_t* required) {
  if (required) *required = 0;
  if (!Syntax{{kErrors, "parse-handshake"}}.checkCall(input, message, kInvalidCall))
    return ZTLS_ERROR;
  return MessageFrame::parse(input, message, required);
}

bool zrtTlsHandshakeEncode(ztlshandshaketype type, zbytesview body, void* output, size_t capacity) {
  constexpr Syntax kEncode{{kErrors, "encode-handshake"}, ZTLS_ERROR_HANDSHAKE, ZERR_VALUE};
  constexpr Encoder kEncoder{kEncode.call, kEncode.code, "TLS handshake"};
  if (!kEncode.checkCall(body, output, kInvalidCall)) return false;
  if (uint32(type) > kMax8) return kEncode.fail("TLS handshake type does not fit the wire format");
  if (!kEncoder.checkRoom(output, capacity, zrtTlsHandshakeSize(body.Size))) return false;
  MessageFrame::write(type, body, output);
  return true;
}

void zrtTlsHandshakeReaderConfigInit(ztlshandshakereaderconfig* config) {
  constexpr Call kInit{kErrors, "init-handshake-reader-config"};
  if (!config) return void(kInit.refuse("TLS handshake reader config is null"));
  *config = kDefaults;
}

// Overwrites the reader without freeing anything, so one that already owns a buffer must go
// through zrtTlsHandshakeReaderUnit first. A null config selects the defaults.
bool zrtTlsHandshakeReaderInit(ztlshandshakereader* reader,
                               const ztlshandshakereaderconfig* config) {
  constexpr Call kInit{kErrors, "init-handshake-reader"};
  if (!reader) return kInit.refuse("TLS handshake reader is null");
  auto [limit, retain] = config ? *config : kDefaults;
  if (!areLimits(limit, retain)) {
    return kInit.fail(ZERR_RANGE, ZTLS_ERROR_LIMIT, "TLS handshake reader limits are invalid");
  }
  *reader = {.Limit = limit, .Retain = retain};
  return true;
}

void zrtTlsHandshakeReaderUnit(ztlshandshakereader* reader) {
  if (!reader) return;
  // A retain of 0 makes dropMessage free any buffer, whatever the reader was configured to keep.
  dropMessage(*reader, 0);
  *reader = {};
}

bool zrtTlsHandshakeReaderReset(ztlshandshakereader* reader) {
  if (!isReader(reader)) return Call{kErrors, "reset-handshake-reader"}.refuse(kInvalidReader);
  dropMessage(*reader, reader->Retain);
  return true;
}

// Gives the size of the whole message with its header, not what is still missing: with 10 of 50
// bytes read it returns 50. Until the header is complete it returns 4.
size_t zrtTlsHandshakeReaderRequired(const ztlshandshakereader* reader) {
  if (isReader(reader)) return reader->Required ? reader->Required : kHeaderSize;
  return Call{kErrors, "required-handshake-reader"}.refuse(kInvalidReader).as(0);
}

// Yields at most one message per call, so the caller advances by consumed and calls again for the
// rest. ZTLS_AGAIN means that all of the input was taken in.
ztlsresult zrtTlsHandshakeReaderRead(ztlshandshakereader* reader, zbytesview input,
                                     size_t* consumed, ztlshandshake* message) {
  if (consumed) *consumed = 0;
  // Input inside the reader's own buffer is refused, because dropping the old message or growing
  // the buffer would wipe or free it before it is read.
  if (!consumed || !isReader(reader) || !message || !isValid(input) ||
      Region(input).overlaps({reader->Data, reader->Capacity})) {
    return kRead.refuse("TLS handshake reader input or output is invalid").as(ZTLS_ERROR);
  }
  // A finished message is kept until the next read, so the views handed out with it stay usable up
  // to this point.
  if (reader->Ready) dropMessage(*reader, reader->Retain);
  ByteReader in(input);
  ztlsresult result =
      reader->Size ? continueMessage(*reader, in, message) : startMessage(*reader, in, message);
  // On an error consumed stays 0.
  if (result != ZTLS_ERROR) *consumed = input.Size - in.rest().size();
  return result;
}
