// The field lines after a chunked body's last chunk.
#include "zrt/http/body.h"
#include "zrt/http/fault.h"
#include "zrt/http/field.h"

namespace zrt::http {
namespace {

constexpr cstr kOperation = "parse-http1-trailers";

// Finds the section's length and counts its lines. Without a fault, a length of 0 asks for more.
Fault scan(std::string_view input, const zhttp1bodylimits& limits, uint64 base, size_t& bytes,
           size_t& count) {
  constexpr cstr kTooLarge = "trailer section exceeds its limit";
  const char* end = input.data() + input.size();
  // Marks where the section's own limit falls, while end marks where the input stops.
  const char* stop = input.data() + std::min(input.size(), limits.MaxTrailer);
  const char* next = input.data();
  auto at = [&](const char* place) { return base + (place - input.data()); };
  for (size_t number = 1;; ++number) {
    // When the last LF was the byte at stop, next is one past stop, and max then gives an empty
    // range instead of a reversed one.
    Line line = findLine(next, std::max(next, stop));
    if (line.size() > limits.MaxTrailerLine) {
      return overLimit(ZHTTP1_ERROR_TRAILER_LINE_TOO_LARGE, "trailer field line exceeds its limit",
                       at(line.begin), number);
    }
    // The input ran out before a line end. Below the limit the rest may still come, but with
    // MaxTrailer bytes or more the section can't end within its limit.
    if (line.end == end) {
      if (input.size() < limits.MaxTrailer) return {};
      return overLimit(ZHTTP1_ERROR_TRAILER_TOO_LARGE, kTooLarge, base);
    }
    if (line.end >= stop) {
      return overLimit(ZHTTP1_ERROR_TRAILER_TOO_LARGE, kTooLarge, at(line.end), number);
    }
    // The LF after a CR is the one byte that may lie beyond the limit.
    if (*line.end == '\r' && line.end + 1 == end) return {};
    // The LF test comes first because a bare LF may be the input's last byte, and line.end[1]
    // would then be read past the end.
    if (*line.end == '\n' || line.end[1] != '\n') {
      cstr message = *line.end == '\n' ? "trailer line contains a bare LF"
                                       : "trailer CR is not followed by LF";
      return malformed(ZHTTP1_ERROR_LINE_END, message, at(line.end), number);
    }
    next = line.end + 2;
    if (line.size() == 0) {
      bytes = next - input.data();
      count = number - 1;
      return {};
    }
    // The split is only a check and its result is dropped. parseTrailers splits again once it
    // knows that the caller's array is large enough.
    zhttpfield field;
    if (!splitField(line, end, field)) {
      return malformed(ZHTTP1_ERROR_FIELD_NAME, "trailer field name, colon or obs-fold is invalid",
                       at(line.begin), number);
    }
    if (line.hasControl) {
      return malformed(ZHTTP1_ERROR_FIELD_VALUE, "trailer field value is invalid", at(line.begin),
                       number);
    }
    // A blank line has returned before this, so with a MaxTrailers of 2 a third line fails only if
    // it is a field.
    if (number > limits.MaxTrailers) {
      return overLimit(ZHTTP1_ERROR_TOO_MANY_TRAILERS, "trailer field count exceeds its limit",
                       at(line.begin), number);
    }
  }
}

}  // namespace

zhttp1status parseTrailers(std::string_view input, zhttpfield* trailers, size_t capacity,
                           const zhttp1bodylimits& limits, uint64 base, size_t& bytes,
                           size_t& count, zhttp1errorinfo* info) {
  bytes = count = 0;
  if (Fault fault = scan(input, limits, base, bytes, count)) {
    return report(fault, kOperation, info).as(ZHTTP1_ERROR);
  }
  if (bytes == 0) return ZHTTP1_MORE;
  // Here bytes and count stay set and trailers is untouched, so the caller can come back with an
  // array of count elements.
  if (count > capacity) return ZHTTP1_FIELDS;
  splitFields(input.data(), input.data() + bytes, trailers, count);
  return ZHTTP1_READY;
}

}  // namespace zrt::http

using namespace zrt;
using namespace zrt::http;

zhttp1status zrtHttp1TrailersParse(zbytesview input, zhttpfield* trailers, size_t capacity,
                                   const zhttp1bodylimits* limits, size_t* bytes, size_t* count,
                                   zhttp1errorinfo* info) {
  if (bytes) *bytes = 0;
  if (count) *count = 0;
  if (info) *info = {};
  // A null array is accepted with a capacity of 0, which lets a caller ask for the count first.
  if (!isValid(input) || (!trailers && capacity) || !bytes || !count ||
      (limits && !Argument(limits).valid())) {
    return report(refuse("trailer input, output or limits are invalid"), kOperation, info)
        .as(ZHTTP1_ERROR);
  }
  return parseTrailers(asText(input), trailers, capacity,
                       limits ? loadUnaligned(limits) : kDefaultBodyLimits, 0, *bytes, *count,
                       info);
}
