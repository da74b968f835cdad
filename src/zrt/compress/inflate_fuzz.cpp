// A stream must be accepted or refused alike in one piece and in many, within its limit, and any
// bytes must survive the round trip at any window. The first bytes choose format, window and step.
#include "zrt/compress/compress_testing.h"
#include "zrt/core/error.h"

using namespace zrt;
using namespace zrt::test;

extern "C" int LLVMFuzzerTestOneInput(const uint8* data, size_t size) {
  if (size < 2) return 0;
  auto format = zinflateformat(data[0] & 3);
  uint8 windowBits = 8 + (data[0] >> 2 & 7);
  std::string_view input = asText(zbytesview{data + 2, size - 2});
  zinflateconfig config = reading(format, windowBits);
  config.OutputLimit = 40000;
  config.GzipHeaderLimit = 64;

  zrtClearError();
  std::string whole = inflated(input, config);
  bool accepted = !zrtGetError();
  zrtClearError();
  std::string cut = inflated(input, config, 1 + data[1]);
  if (accepted != !zrtGetError() || (accepted && whole != cut)) panic("the cut made a difference");
  if (whole.size() > config.OutputLimit) panic("the limit did not hold");

  if (data[0] >> 5 == 0) {
    auto written = format == ZINFLATE_GZIP  ? ZDEFLATE_GZIP
                   : format == ZINFLATE_RAW ? ZDEFLATE_RAW
                                            : ZDEFLATE_ZLIB;
    if (inflated(deflated(input, writing(written, windowBits)), config) != input) {
      panic("the round trip changed the bytes");
    }
  }
  zrtClearError();
  return 0;
}
