// The HTTP/1 body reader: a state machine that takes framing byte by byte and data in runs.
#include "zrt/http/body.h"

#include "zrt/core/arguments.h"
#include "zrt/http.h"
#include "zrt/http/fault.h"
#include "zrt/http/grammar.h"

namespace zrt::http {
namespace {

// Callers can see these numbers in zhttp1body.
enum State : uint32 {
  // The order carries meaning: takeLineByte treats the values up to kSize as the size part of the
  // line and later ones as extensions.
  kSizeStart = 1,
  kSize,
  kNameStart,  // From here to kValueSpace: inside the extensions, ";name = value".
  kName,
  kNameSpace,
  kValueStart,
  kTokenValue,
  kQuotedValue,
  kQuotedPair,
  kQuoteClosed,
  kValueSpace,
  kLineFeed,
  kChunkData,
  kDataReturn,
  kDataLineFeed,
  kTrailers,
  kFixed,
  kUntilClose,
  kDone,
  kFailed,
};

// The next state for one byte of the extensions, without side effects, so that the reader and
// isChunkExtensions accept the same text. ";a=b" and a CR go from kNameStart through kName,
// kValueStart and kTokenValue to kLineFeed.
State afterExtensionByte(uint32 state, char c) {
  // After a name or a value comes another extension, or directly the line's end.
  auto afterWord = [c](State space) {
    return isOws(c) ? space : c == ';' ? kNameStart : c == '\r' ? kLineFeed : kFailed;
  };
  bool token = is(kToken, c);
  switch (state) {
    case kNameStart:
      return isOws(c) ? kNameStart : token ? kName : kFailed;
    case kName:
      return token ? kName : c == '=' ? kValueStart : afterWord(kNameSpace);
    case kNameSpace:
      return isOws(c) ? kNameSpace : c == '=' ? kValueStart : c == ';' ? kNameStart : kFailed;
    // A value can't be missing: the CR of ";a=" is neither a quote nor a token byte and fails
    // here. An empty quoted value passes.
    case kValueStart:
      return isOws(c) ? kValueStart : c == '"' ? kQuotedValue : token ? kTokenValue : kFailed;
    case kTokenValue:
      return token ? kTokenValue : afterWord(kValueSpace);
    case kQuotedValue:
      return is(kQuotedText, c) ? kQuotedValue
             : c == '"'         ? kQuoteClosed
             : c == '\\'        ? kQuotedPair
                                : kFailed;
    case kQuotedPair:
      return is(kFieldValue, c) ? kQuotedValue : kFailed;
    case kQuoteClosed:
      return afterWord(kValueSpace);
    // Whitespace is taken just when another ';' follows. In ";a=b " the CR arrives in this state
    // and fails, as it does in kNameSpace.
    case kValueSpace:
      return isOws(c) ? kValueSpace : c == ';' ? kNameStart : kFailed;
    default:
      return kFailed;
  }
}

// Builds the size from hex digits, most significant first: "1A" gives 1, then 1 << 4 | 10 = 26. A
// line without a digit is refused, since ';' and CR count just after kSize is reached.
Fault takeSizeByte(zhttp1body& body, char c) {
  if (int digit = ascii::hexValue(c); digit >= 0) {
    // Tested before the shift, which would push the top four bits out. Sixteen digits fit; the
    // 17th of "10000000000000000" is refused. Leading zeros don't trip this, but they do count
    // towards the line limit.
    if (body.ChunkSize >> 60) {
      return overLimit(ZHTTP1_ERROR_CHUNK_SIZE, "chunk size overflows uint64");
    }
    body.ChunkSize = body.ChunkSize << 4 | digit;
    body.State = kSize;
  } else if (body.State == kSize && (c == ';' || c == '\r')) {
    body.State = c == ';' ? kNameStart : kLineFeed;
  } else {
    return malformed(ZHTTP1_ERROR_CHUNK_SIZE, "chunk size line is invalid");
  }
  return {};
}

// Takes a byte of the size or the extensions. The count leaves out the CR and is compared before
// it grows, so a limit of 5 admits "5;abc" and refuses a sixth byte.
Fault takeLineByte(zhttp1body& body, char c) {
  if (c != '\r' && body.ChunkLineBytes++ == body.Limits.MaxChunkLine) {
    return overLimit(ZHTTP1_ERROR_CHUNK_LINE_TOO_LARGE, "chunk line exceeds its limit");
  }
  if (body.State <= kSize) return takeSizeByte(body, c);
  body.State = afterExtensionByte(body.State, c);
  if (body.State == kFailed) {
    return malformed(ZHTTP1_ERROR_CHUNK_EXTENSION, "chunk extension is invalid");
  }
  return {};
}

// The fault has no position yet.
Fault takeFramingByte(zhttp1body& body, char c) {
  auto unterminated = [](cstr message) {
    return malformed(ZHTTP1_ERROR_CHUNK_TERMINATOR, message);
  };
  switch (body.State) {
    case kLineFeed:
      if (c != '\n') return unterminated("chunk line CR is not followed by LF");
      // Checked before the chunk's data is delivered, which keeps Received at or below MaxBody.
      // That is why the subtraction can't wrap, whereas adding a size of ffffffffffffffff to
      // Received could.
      if (body.ChunkSize > body.Limits.MaxBody - body.Received) {
        return overLimit(ZHTTP1_ERROR_BODY_TOO_LARGE, "chunked body exceeds its limit");
      }
      body.Remaining = body.ChunkSize;
      body.State = body.ChunkSize ? kChunkData : kTrailers;
      return {};
    case kDataReturn:
      if (c != '\r') return unterminated("chunk data is not followed by CRLF");
      body.State = kDataLineFeed;
      return {};
    case kDataLineFeed:
      if (c != '\n') return unterminated("chunk data CR is not followed by LF");
      // Both are per chunk. A ChunkSize left over would become the leading digits of the next
      // size.
      body.ChunkSize = body.ChunkLineBytes = 0;
      body.State = kSizeStart;
      return {};
    default:
      return takeLineByte(body, c);
  }
}

// One call of zrtHttp1BodyRead.
struct Read {
  // The members are references to the caller's body and data view, so progress is kept in the body
  // between calls and this object can go after one.
  zhttp1body& body;
  std::string_view input;  // What is not consumed yet.
  bool end;
  zbytesview& data;
  zhttp1errorinfo* info;

  // A finished body takes no input, which leaves the bytes of a following message to the caller. A
  // failed one keeps refusing with a state error.
  zhttp1bodystatus run() {
    switch (body.State) {
      case kDone:
        return ZHTTP1_BODY_DONE;
      case kFailed:
        return zrt::fail(ZERR_STATE).as(ZHTTP1_BODY_ERROR);
      case kFixed:
        // Remaining is above zero in this state: a zero length starts as kDone, and
        // deliverRemaining leaves the state when the count runs out.
        return input.empty() ? starved("fixed body ended before Content-Length")
                             : deliverRemaining(kDone);
      case kUntilClose:
        return untilClose();
      default:
        return chunked();
    }
  }

  // Input comes before `end`: a call that has both delivers the data, and a further call with
  // empty input and `end` reports completion. An input that would pass the limit is refused whole,
  // without delivering the part that fits.
  zhttp1bodystatus untilClose() {
    if (input.empty()) return end ? finish() : ZHTTP1_BODY_MORE;
    if (input.size() > body.Limits.MaxBody - body.Received) {
      return fail(overLimit(ZHTTP1_ERROR_BODY_TOO_LARGE, "close-delimited body exceeds its limit"));
    }
    return deliver(input.size());
  }

  // Walks the framing until there is data to hand out. The loop consumes a byte after it was
  // accepted, so on a fault WireBytes still points at the offending byte.
  zhttp1bodystatus chunked() {
    for (; !input.empty(); consume(1)) {
      if (body.State == kChunkData) return deliverRemaining(kDataReturn);
      if (body.State == kTrailers) return trailers();
      if (Fault fault = takeFramingByte(body, input[0])) return fail(fault);
    }
    return starved("chunked body ended before the last chunk");
  }

  // Takes the trailer section in one piece. Nothing is consumed on MORE or FIELDS, so the caller
  // must offer the section again from its start, after FIELDS with a larger array set by
  // zrtHttp1BodyTrailers.
  zhttp1bodystatus trailers() {
    size_t bytes = 0;
    switch (parseTrailers(input, body.Trailers, body.TrailerCapacity, body.Limits, body.WireBytes,
                          bytes, body.TrailerCount, info)) {
      case ZHTTP1_MORE:
        return starved("chunked body ended before trailers");
      case ZHTTP1_FIELDS:
        return ZHTTP1_BODY_FIELDS;
      case ZHTTP1_READY:
        consume(bytes);
        return finish();
      default:
        // This error doesn't pass through fail(), so the state has to be set here.
        body.State = kFailed;
        return ZHTTP1_BODY_ERROR;
    }
  }

  void consume(size_t count) {
    input.remove_prefix(count);
    body.WireBytes += count;
  }

  // The view points into the caller's input; nothing is copied. It must be taken before consume()
  // moves the input on.
  zhttp1bodystatus deliver(size_t count) {
    data = bytesView(input.substr(0, count));
    body.Received += count;
    consume(count);
    return ZHTTP1_BODY_DATA;
  }

  zhttp1bodystatus deliverRemaining(State afterwards) {
    size_t count = std::min<uint64>(input.size(), body.Remaining);
    body.Remaining -= count;
    // Switches as soon as the last byte is handed out. With 5 remaining, "helloworld" yields
    // "hello", and the next call reports the end with "world" untouched.
    if (body.Remaining == 0) body.State = afterwards;
    return deliver(count);
  }

  zhttp1bodystatus finish() {
    body.State = kDone;
    return ZHTTP1_BODY_DONE;
  }

  zhttp1bodystatus starved(cstr ifEnded) {
    return end ? fail(malformed(ZHTTP1_ERROR_BODY_INCOMPLETE, ifEnded)) : ZHTTP1_BODY_MORE;
  }

  // The offset is the number of bytes consumed since the body began, over all calls, not a
  // position within the current input.
  zhttp1bodystatus fail(Fault fault) {
    body.State = kFailed;
    fault.offset = body.WireBytes;
    return report(fault, "read-http1-body", info).as(ZHTTP1_BODY_ERROR);
  }
};

// Bodies without content, tunnels and a fixed length of 0 start out done, so reading them takes no
// bytes.
State firstState(const zhttp1bodyplan& plan) {
  if (plan.Mode == ZHTTP1_BODY_CHUNKED) return kSizeStart;
  if (plan.Mode == ZHTTP1_BODY_CLOSE) return kUntilClose;
  return plan.Mode == ZHTTP1_BODY_FIXED && plan.Length ? kFixed : kDone;
}

}  // namespace

// Runs the reader's own transitions and then a CR. A failure sticks, and a CR within the text also
// fails, because no transition leads out of kLineFeed here.
bool isChunkExtensions(std::string_view text) {
  if (text.empty()) return true;
  State state = text[0] == ';' ? kNameStart : kFailed;
  for (char c : text.substr(1)) state = afterExtensionByte(state, c);
  return afterExtensionByte(state, '\r') == kLineFeed;
}

}  // namespace zrt::http

using namespace zrt;
using namespace zrt::http;

void zrtHttp1BodyLimitsInit(zhttp1bodylimits* limits) {
  if (checkArguments({}, {limits})) storeUnaligned(limits, kDefaultBodyLimits);
}

bool zrtHttp1BodyInit(zhttp1body* body, const zhttp1bodyplan* given, zhttpfield* trailers,
                      size_t capacity, const zhttp1bodylimits* limits) {
  // The cast turns a negative mode into a large number, so one comparison covers both ends. A null
  // trailer array is fine if its capacity is zero.
  if (!body || !given || uint32(given->Mode) > ZHTTP1_BODY_TUNNEL || (!trailers && capacity) ||
      (limits && !Argument(limits).valid())) {
    return fail(ZERR_ARGUMENT);
  }
  const zhttp1bodyplan plan = *given;
  *body = {.Mode = plan.Mode,
           .Remaining = plan.Mode == ZHTTP1_BODY_FIXED ? plan.Length : 0,
           .Trailers = trailers,
           .TrailerCapacity = capacity,
           .Limits = limits ? loadUnaligned(limits) : kDefaultBodyLimits,
           .State = firstState(plan)};
  // Just a fixed body can fail here, since Remaining is 0 for the other modes. The body is then
  // left failed, so a later read is refused too.
  if (body->Remaining <= body->Limits.MaxBody) return true;
  body->State = kFailed;
  return report(overLimit(ZHTTP1_ERROR_BODY_TOO_LARGE, "fixed body exceeds its limit"),
                "init-http1-body");
}

// Swaps the trailer array while the reader waits at the trailers. The count restarts because the
// section is parsed again from its first field.
bool zrtHttp1BodyTrailers(zhttp1body* body, zhttpfield* trailers, size_t capacity) {
  if (!body || (!trailers && capacity)) return fail(ZERR_ARGUMENT);
  if (body->State != kTrailers) return fail(ZERR_STATE);
  body->Trailers = trailers;
  body->TrailerCapacity = capacity;
  body->TrailerCount = 0;
  return true;
}

zhttp1bodystatus zrtHttp1BodyRead(zhttp1body* body, zbytesview input, bool end, size_t* consumed,
                                  zbytesview* data, zhttp1errorinfo* info) {
  if (consumed) *consumed = 0;
  if (data) *data = {};
  if (info) *info = {};
  if (!body || !consumed || !data || !isValid(input)) {
    // A bad call ends the body for good; reading can't resume with corrected arguments.
    if (body) body->State = kFailed;
    report(refuse("Body Reader, input or output is invalid"), "read-http1-body", info);
    return ZHTTP1_BODY_ERROR;
  }
  Read read{*body, asText(input), end, *data, info};
  zhttp1bodystatus status = read.run();
  *consumed = input.Size - read.input.size();
  return status;
}

bool zrtHttp1BodyDone(const zhttp1body* body) {
  return body ? body->State == kDone : fail(ZERR_ARGUMENT);
}
