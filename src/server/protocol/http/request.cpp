/*
 * Takes a request in from the receive buffer in steps: the head is parsed and copied, the body's
 * framing is planned, and then the body is checked, as often as input arrives, until it is
 * complete. The check consumes nothing, and expects the head to have been consumed before it.
 */
#include "server/protocol/http/request.h"

#include "zrt/http1_net.h"

namespace cvn {
namespace {

constexpr size_t kMaxTrailerBytes = 16384;

}  // namespace

Verdict HttpRequest::readHead(znetbuf& input, const zhttp1limits& limits) {
  host = 0;
  zrtHttp1HeadInit(&head, fields_, kMaxFields);
  zhttp1errorinfo error{};
  zhttp1status status = zrtHttp1RequestParseBuffer(&input, &head, &limits, &error);
  if (status == ZHTTP1_MORE) return Verdict::wait();
  if (status != ZHTTP1_READY) return Verdict::of(error.Code);

  // The caller consumes the head from the input, so the views must point into a copy. The start is
  // saved first because moving Method changes it. In "GET /a", the target at offset 4 ends up at
  // offset 4 of the copy.
  cstr original = head.Method.Data;
  text_.clear();
  if (!text_.append({original, head.Bytes})) return ZHTTP_STATUS_INTERNAL_SERVER_ERROR;
  auto moveToCopy = [&](zstrview& view) { view.Data = text_.data() + (view.Data - original); };
  moveToCopy(head.Method);
  moveToCopy(head.Target);
  for (zhttpfield& field : std::span(fields_, head.FieldCount)) {
    moveToCopy(field.Name);
    moveToCopy(field.Value);
  }
  return Verdict::pass();
}

Verdict HttpRequest::planBody(uint64 maxBody) {
  if (head.Flags & ZHTTP1_TRANSFER_OTHER) return ZHTTP_STATUS_NOT_IMPLEMENTED;
  zhttp1bodyplan plan;
  if (!zrtHttp1RequestBodyPlan(&head, &plan)) return ZHTTP_STATUS_BAD_REQUEST;
  zhttp1bodylimits limits{.MaxBody = maxBody,
                          .MaxChunkLine = 8192,
                          .MaxTrailer = kMaxTrailerBytes,
                          .MaxTrailerLine = 8192,
                          .MaxTrailers = kMaxTrailers};
  if (!zrtHttp1BodyInit(&body, &plan, trailers_, kMaxTrailers, &limits)) {
    return ZHTTP_STATUS_CONTENT_TOO_LARGE;
  }
  // The check advances this copy, while `body` stays at the start for the script to read.
  checked_ = body;
  length_ = plan.Length;
  return Verdict::pass();
}

Verdict HttpRequest::checkBody(const znetbuf& input) {
  if (checked_.Mode == ZHTTP1_BODY_CHUNKED) return checkChunks(input);
  return input.Size >= length_ ? Verdict::pass() : Verdict::wait();
}

Verdict HttpRequest::checkChunks(const znetbuf& input) {
  uint8 piece[kMaxTrailerBytes + 1];  // Trailers are read only in one piece.
  for (;;) {
    // Resumes where the last check stopped, so that bytes already decoded aren't scanned again.
    const uint64 start = checked_.WireBytes;
    const size_t size = zrtNetBufPeek(&input, start, piece, sizeof piece);
    zhttp1bodystatus status;
    zhttp1errorinfo error;
    do {
      size_t done = checked_.WireBytes - start, consumed;
      zbytesview data;
      status =
          zrtHttp1BodyRead(&checked_, {piece + done, size - done}, false, &consumed, &data, &error);
    } while (status == ZHTTP1_BODY_DATA);
    if (status == ZHTTP1_BODY_DONE) return Verdict::pass();
    if (status != ZHTTP1_BODY_MORE) return Verdict::of(error.Code);
    // Waits only if the piece reached the end of the input. With 20000 bytes buffered, the first
    // piece ends at 16385, so another round follows from the last byte decoded.
    if (start + size == input.Size) return Verdict::wait();
  }
}

}  // namespace cvn
