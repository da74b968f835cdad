// A whole HTTP/1 message in one buffer: the head parser and the body reader, one after the other.
#include "zrt/http/output.h"

using namespace zrt;
using namespace zrt::http;

namespace {

// Reads until something other than data comes, and moves `wire` past what was consumed.
template <class Take>
zhttp1bodystatus readAll(zhttp1body& body, ByteSpan& wire, bool end, zhttp1errorinfo* info,
                         Take take) {
  // Each turn reads one piece. A refusal by `take` ends the loop as a body error, but then `info`
  // has not been filled in.
  for (;;) {
    size_t consumed;
    zbytesview data;
    zhttp1bodystatus status = zrtHttp1BodyRead(&body, bytesView(wire), end, &consumed, &data, info);
    // This comes before the status is looked at, because the last step may consume bytes too, and
    // callers use what is left of `wire` to find where the message ends.
    wire = wire.subspan(consumed);
    if (status != ZHTTP1_BODY_DATA) return status;
    if (!take(data)) return ZHTTP1_BODY_ERROR;
  }
}

// The arguments of one parse. Nothing is kept between calls, so after ZHTTP1_MORE the caller
// passes the whole input again from its first byte.
struct MessageParse {
  zbytesview input;
  bool end;
  const zstrview* requestMethod;  // Null for a request.
  const zhttp1limits* headLimits;
  const zhttp1bodylimits* bodyLimits;

  zhttp1status run(zhttp1message* message, zhttp1errorinfo* info) const {
    // Gives the later steps a place to write to when the caller wants no details.
    zhttp1errorinfo unwanted;
    if (!info) info = &unwanted;
    *info = {};
    // A capacity without an array is refused before anything is written to the message.
    if (!message || (!message->Head.Fields && message->Head.FieldCapacity) ||
        (!message->Trailers && message->TrailerCapacity)) {
      return fail(refuse("HTTP/1 Message or descriptor storage is invalid"), *info);
    }
    // Only the caller's arrays and their capacities survive from the old message; results of an
    // earlier parse are dropped.
    const zhttp1message empty{
        .Head = {.Fields = message->Head.Fields, .FieldCapacity = message->Head.FieldCapacity},
        .Trailers = message->Trailers,
        .TrailerCapacity = message->TrailerCapacity};
    // The work is done on a local record. An error hands back the empty one, while ZHTTP1_MORE and
    // ZHTTP1_FIELDS hand back what is known so far.
    zhttp1message parsed = empty;
    zhttp1status status = parseHead(parsed.Head, *info);
    if (status == ZHTTP1_READY) status = parseBody(parsed, *info);
    *message = status == ZHTTP1_ERROR ? empty : parsed;
    return status;
  }

  zhttp1status parseHead(zhttp1head& head, zhttp1errorinfo& info) const {
    auto parse = requestMethod ? zrtHttp1ResponseParse : zrtHttp1RequestParse;
    zhttp1status status = parse(input, &head, headLimits, &info);
    // A head that wants more input is an error only when no more will come. It is then reported at
    // the end of the input.
    if (status != ZHTTP1_MORE || !end) return status;
    return fail(malformed(ZHTTP1_ERROR_HEAD_INCOMPLETE,
                          "HTTP/1 Header ended before its final empty line", input.Size),
                info);
  }

  zhttp1status parseBody(zhttp1message& message, zhttp1errorinfo& info) const {
    const zhttp1head& head = message.Head;
    // A response's body framing depends on the method of its request, so that has to be passed
    // along.
    bool planned = requestMethod ? zrtHttp1ResponseBodyPlan(&head, *requestMethod, &message.Plan)
                                 : zrtHttp1RequestBodyPlan(&head, &message.Plan);
    zhttp1body body;
    if (!planned || !zrtHttp1BodyInit(&body, &message.Plan, message.Trailers,
                                      message.TrailerCapacity, bodyLimits)) {
      // A failed plan is reported at 0, a failed reader setup at the end of the head.
      info = {zhttp1error(zrtErrorCode(zrtGetError())), planned ? head.Bytes : 0};
      return ZHTTP1_ERROR;
    }
    ByteSpan rest = asSpan(input).subspan(head.Bytes);
    // The data is thrown away here. This pass only checks the framing, counts the body and finds
    // its end.
    zhttp1bodystatus status = readAll(body, rest, end, &info, [](zbytesview) { return true; });
    // Stored before the status is examined, so unfinished messages carry them too. The limits are
    // needed again when a chunked body is copied.
    message.Limits = body.Limits;
    message.TrailerCount = body.TrailerCount;
    if (status == ZHTTP1_BODY_MORE) return ZHTTP1_MORE;
    if (status == ZHTTP1_BODY_FIELDS) return ZHTTP1_FIELDS;
    if (status == ZHTTP1_BODY_ERROR) {
      // The body reader counts from its own start. With a head of 40 bytes, an error at 5 becomes
      // 45.
      info.Offset += head.Bytes;
      return ZHTTP1_ERROR;
    }
    // Bytes after the message stay outside: if 20 of 100 input bytes are left, Wire covers 80.
    // Wire is set only for a complete message, which is how isConsistent tells an unfinished one.
    message.Wire = {input.Data, input.Size - rest.size()};
    message.BodyBytes = body.Received;
    return ZHTTP1_READY;
  }

  static zhttp1status fail(const Fault& fault, zhttp1errorinfo& info) {
    return report(fault, "parse-http1-message", &info).as(ZHTTP1_ERROR);
  }
};

// The record is in the caller's hands, so its sizes are checked before pointers are built from
// them.
bool isConsistent(const zhttp1message* message) {
  if (!message || !message->Wire.Data || !message->Head.Bytes ||
      message->Head.Bytes > message->Wire.Size) {
    return false;
  }
  size_t framed = message->Wire.Size - message->Head.Bytes;
  switch (message->Plan.Mode) {
    case ZHTTP1_BODY_NONE:
    case ZHTTP1_BODY_TUNNEL:
      return framed == 0 && message->BodyBytes == 0;
    case ZHTTP1_BODY_FIXED:
    case ZHTTP1_BODY_CLOSE:
      return message->BodyBytes == framed;
    case ZHTTP1_BODY_CHUNKED:
      // Chunk framing takes space of its own, so the body can only be smaller than the bytes after
      // the head.
      return message->BodyBytes <= framed;
    default:
      return false;
  }
}

}  // namespace

void zrtHttp1MessageInit(zhttp1message* message, zhttpfield* fields, size_t fieldCapacity,
                         zhttpfield* trailers, size_t trailerCapacity) {
  if (!message || (!fields && fieldCapacity) || (!trailers && trailerCapacity)) {
    return zrtSetErrorKind(ZERR_ARGUMENT);
  }
  *message = {.Head = {.Fields = fields, .FieldCapacity = fieldCapacity},
              .Trailers = trailers,
              .TrailerCapacity = trailerCapacity};
}

zhttp1status zrtHttp1RequestMessageParse(zbytesview input, bool end, zhttp1message* message,
                                         const zhttp1limits* headLimits,
                                         const zhttp1bodylimits* bodyLimits,
                                         zhttp1errorinfo* info) {
  return MessageParse{input, end, nullptr, headLimits, bodyLimits}.run(message, info);
}

zhttp1status zrtHttp1ResponseMessageParse(zbytesview input, bool end, zstrview requestMethod,
                                          zhttp1message* message, const zhttp1limits* headLimits,
                                          const zhttp1bodylimits* bodyLimits,
                                          zhttp1errorinfo* info) {
  return MessageParse{input, end, &requestMethod, headLimits, bodyLimits}.run(message, info);
}

zbytesview zrtHttp1MessageBodyView(const zhttp1message* message) {
  if (!isConsistent(message)) return fail(ZERR_ARGUMENT).as(zbytesview{});
  // Chunked data is interrupted by framing and has no single view. The result is then empty
  // without an error, and zrtHttp1MessageBodyCopy has to be used.
  if (message->Plan.Mode == ZHTTP1_BODY_CHUNKED || message->BodyBytes == 0) return {};
  return {message->Wire.Data + message->Head.Bytes, message->BodyBytes};
}

bool zrtHttp1MessageBodyCopy(const zhttp1message* message, void* data, size_t capacity,
                             size_t* size) {
  const Output output{"copy-http1-message-body", data, capacity, size};
  if (!size || !isConsistent(message)) {
    if (size) storeUnaligned(size, 0);
    return report(refuse("HTTP/1 Message or output size is invalid"), output.operation);
  }
  if (!output.prepare(message->BodyBytes, {message->Wire})) return false;
  // A null buffer only asks for the size, which `prepare` has stored.
  if (!data) return true;

  ByteSpan wire = asSpan(message->Wire).subspan(message->Head.Bytes);
  ByteWriter sink(data, capacity);
  auto take = [&](zbytesview piece) {
    // The sink never holds more than BodyBytes, so the subtraction cannot wrap. The test stops
    // chunks that yield more than was counted at the parse.
    if (piece.Size > message->BodyBytes - sink.size()) return false;
    sink.put(asText(piece));
    return true;
  };
  if (message->Plan.Mode != ZHTTP1_BODY_CHUNKED) return take(bytesView(wire));

  // A chunked body is decoded again from Wire, with the limits of the first parse and the same
  // trailer array, which must therefore still exist.
  zhttp1body body{};
  if (zrtHttp1BodyInit(&body, &message->Plan, message->Trailers, message->TrailerCapacity,
                       &message->Limits) &&
      readAll(body, wire, true, nullptr, take) == ZHTTP1_BODY_DONE && wire.empty() &&
      sink.size() == message->BodyBytes) {
    return true;
  }
  // Takes back the size stored by `prepare`. Pieces copied before the mismatch showed up stay in
  // the buffer.
  storeUnaligned(size, 0);
  return report({ZHTTP1_ERROR_BODY_INCOMPLETE, ZERR_STATE,
                 "HTTP/1 Message Body no longer matches its parsed wire data", body.WireBytes},
                output.operation);
}
