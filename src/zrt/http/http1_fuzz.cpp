// Heads and bodies must get the same answer in one piece and cut anywhere, and an accepted head
// must survive being written and read again. The first bytes choose the limits and the cut.
#include "testing/fuzz.h"
#include "zrt/core/error.h"
#include "zrt/http/http_testing.h"
#include "zrt/http_encoding.h"
#include "zrt/http_expect.h"
#include "zrt/http_te.h"

namespace zrt::test {
namespace {

// The base's field pointer refers to this object's own `fields`, so a copy would still point into
// the original. Heads are therefore built in place and passed by reference.
struct Head : zhttp1head {
  Head(bool request, std::string_view text, const zhttp1limits* limits) {
    zrtHttp1HeadInit(this, fields, std::size(fields));
    status = (request ? zrtHttp1RequestParse : zrtHttp1ResponseParse)(bytesView(text), this, limits,
                                                                      &info);
  }
  // What two parses must agree on. The byte count is left out, since a head that is written again
  // may have other spacing and so another length.
  std::string meaning() const {
    return describe(info) + copyOf(Method) + copyOf(Target) + copyOf(Reason) +
           std::to_string(Flags) + describe(fields, FieldCount);
  }

  zhttp1status status;
  zhttp1errorinfo info;
  zhttpfield fields[100];
};

void checkAccepted(const Head& head) {
  bool request = head.Kind == ZHTTP_REQUEST;
  // Ample: the fuzzed limit keeps an accepted head within 1024 bytes and 100 fields, so `require`
  // can treat a failed write as a bug.
  char text[4096];
  size_t size;
  require(request ? zrtHttp1RequestWrite(head.Method, head.Target, head.Version, head.fields,
                                         head.FieldCount, text, sizeof text, &size)
                  : zrtHttp1ResponseWrite(head.Version, head.Status, head.Reason, head.fields,
                                          head.FieldCount, text, sizeof text, &size));
  // Parsed with the default limits, as the written form may be longer than the fuzzed ones allow.
  require(Head(request, {text, size}, nullptr).meaning() == head.meaning());
}

void checkHead(bool request, std::string_view text, const zhttp1limits& limits, size_t cut) {
  Head whole(request, text, &limits);
  // A copy of just the bytes before the cut, so that a sanitizer can catch a read past them, which
  // within `text` would go unnoticed.
  std::vector<char> copy(text.begin(), text.begin() + std::min(cut, text.size()));
  Head part(request, {copy.data(), copy.size()}, &limits);
  require(part.status == ZHTTP1_MORE || part.meaning() == whole.meaning());
  if (whole.status == ZHTTP1_READY) checkAccepted(whole);
}

void checkBody(std::string_view wire, const zhttp1bodylimits& limits, size_t step) {
  // An overlong trailer section is placed at its start while its next byte is yet to come.
  auto read = [&](size_t size) {
    std::string result = readBody({ZHTTP1_BODY_CHUNKED}, wire, size, &limits);
    bool overlong = zrtErrorCode(ErrorPtr(zrtTakeError()).get()) == ZHTTP1_ERROR_TRAILER_TOO_LARGE;
    // Searches from the back, because the body's data comes first in the result and may itself
    // contain " at ".
    return overlong ? result.substr(0, result.rfind(" at ")) : result;
  };
  // Drops any error from the head checks, so that the code read after each run belongs to that
  // run.
  zrtClearError();
  require(read(step) == read(SIZE_MAX));
}

// The results are ignored: the calls only have to survive arbitrary text without a crash or a
// sanitizer report.
void readAsEveryValue(zstrview text) {
  size_t count;
  zhttptarget target;
  zhttpacceptencoding accept{};
  zrtHttpTargetParse("GET"_v, text, &target);
  zrtHttpAcceptEncodingAdd(&accept, text);
  for (auto counter : {zrtHttpParamCount, zrtHttpDirectiveCount, zrtHttpExpectCount, zrtHttpTeCount,
                       zrtHttpFieldBlockCount}) {
    counter(text, &count);
  }
  zhttpparam quoted{{}, text, ZHTTP_PARAM_HAS_VALUE | ZHTTP_PARAM_QUOTED};
  zrtHttpParamHostValid(&quoted);
  zrtHttpQuotedRead(text, nullptr, 0, &count);
}

}  // namespace
}  // namespace zrt::test

extern "C" int LLVMFuzzerTestOneInput(const uint8* data, size_t size) {
  using namespace zrt::test;
  if (size < 5) return 0;
  std::string_view text = zrt::asText(zbytesview{data + 5, size - 5});
  // The head limit runs from 4 to 1024, as less than 4 may be refused as an argument. The field
  // limit stops at 100, the size of Head's array, so the parser never has to ask for a larger one.
  zhttp1limits limits{data[0] * 4u + 4, data[1] + 1u, data[2] + 1u, data[3] % 101u};
  checkHead(!text.starts_with("HTTP"), text, limits, data[4]);
  // The step is at least 1; with 0, readBody would wait for more input forever.
  checkBody(text, {data[0] * 4u, data[1], data[2], data[3], data[3] / 8u}, data[4] + 1);
  readAsEveryValue(zrt::strView(text));
  // Keeps an error from one input out of the next, which runs in the same process.
  zrtClearError();
  return 0;
}
