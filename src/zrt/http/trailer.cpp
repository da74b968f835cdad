// Which fields may follow a chunked body, and the Trailer field that announces them.
#include "zrt/http/list.h"
#include "zrt/http_trailer.h"

using namespace zrt;
using namespace zrt::http;

namespace {

// A recipient needs these before the content, so they can't come after it.
// clang-format off
constexpr std::string_view kForbidden[] = {
    "age", "authorization", "cache-control", "connection", "content-encoding", "content-language",
    "content-length", "content-location", "content-range", "content-type", "cookie", "date",
    "expect", "expires", "host", "if-match", "if-modified-since", "if-none-match", "if-range",
    "if-unmodified-since", "keep-alive", "location", "max-forwards", "pragma", "proxy-authenticate",
    "proxy-authorization", "proxy-connection", "range", "retry-after", "set-cookie", "te", "trailer",
    "transfer-encoding", "upgrade", "vary", "warning", "www-authenticate"};
// clang-format on

bool isTrailerName(zstrview name) {
  // The table is in lower case but compared without regard to case, so "Content-Length" is refused
  // too.
  auto matches = [&](std::string_view each) { return ascii::equalFold(each, asText(name)); };
  return isToken(asText(name)) &&
         std::none_of(std::begin(kForbidden), std::end(kForbidden), matches);
}

// A forbidden name is an error of the list and isn't skipped: "X-A, Host" is malformed as a whole.
bool readName(Scanner& scanner, zstrview& name) {
  return readToken(scanner, name) && isTrailerName(name);
}

constexpr Step<zstrview> nextName = commaStep<zstrview, readName>;

// Lists the names of a trailer section for its Trailer field, in their order and with their first
// spelling. A name that may not be a trailer makes the whole output fail.
auto namesEmitter(const zhttpfield* trailers, size_t count) {
  return [=](ByteWriter& sink) {
    for (const zhttpfield& trailer : Fields(trailers, count)) {
      if (!isTrailerName(trailer.Name)) return false;
      auto same = [&](const zhttpfield& earlier) { return hasName(earlier, asText(trailer.Name)); };
      // Looks back over the fields before this one, so X-A, X-B, x-a comes out as "X-A, X-B". It
      // needs `trailer` to be a reference into the caller's array, as its address ends the search.
      if (std::any_of(trailers, &trailer, same)) continue;
      if (sink.size()) sink.put(", ");
      sink.put(trailer.Name);
    }
    return true;
  };
}

}  // namespace

bool zrtHttpTrailerNameValid(zstrview name) { return isValid(name) && isTrailerName(name); }

// Checks values as well as names, and stops at the first bad field. A section without fields is
// valid.
bool zrtHttpTrailerSectionValid(const zhttpfield* trailers, size_t count) {
  if (!checkArguments({Argument::views(trailers, count)})) return false;
  for (const zhttpfield& trailer : Fields(trailers, count)) {
    if (!isTrailerName(trailer.Name) || !isFieldValue(asText(trailer.Value))) {
      return fail(ZERR_VALUE);
    }
  }
  return true;
}

// Counts the names as they are written, so one that is announced twice counts twice.
bool zrtHttpTrailerCount(const zhttpfield* fields, size_t count, size_t* result) {
  if (!checkArguments({Argument::views(fields, count)}, {result})) return false;
  size_t names = 0;
  bool wellFormed = walk(nextName, {fields, count}, "Trailer", [&](zstrview) { ++names; });
  storeUnaligned(result, wellFormed ? names : 0);
  return wellFormed || fail(ZERR_VALUE);
}

zhttpnext zrtHttpTrailerFind(const zhttpfield* fields, size_t count, zstrview name) {
  if (!zrtHttpTrailerNameValid(name)) return failNext(ZERR_ARGUMENT);
  size_t names;
  // This pass is for validation, and its count isn't used. The search below reads plain tokens and
  // would accept a list that also names Host, which here is an error even if `name` is in it.
  if (!zrtHttpTrailerCount(fields, count, &names)) return ZHTTP_NEXT_ERROR;
  return zrtHttpFieldTokenFind(fields, count, strView("Trailer"), name);
}

bool zrtHttpTrailerNamesWrite(const zhttpfield* trailers, size_t count, void* output,
                              size_t capacity, size_t* size) {
  return writeText({Argument::views(trailers, count)}, output, capacity, size,
                   namesEmitter(trailers, count));
}

str zrtHttpTrailerNamesBuild(const zhttpfield* trailers, size_t count, size_t* size) {
  return buildText({Argument::views(trailers, count)}, size, namesEmitter(trailers, count));
}
