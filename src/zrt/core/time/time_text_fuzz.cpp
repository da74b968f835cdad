// The input is a format, a newline and a text. Whatever parses must be written and read back
// unchanged.
#include "zrt/core/error.h"
#include "zrt/core/view.h"
#include "zrt/time.h"

using namespace zrt;

extern "C" int LLVMFuzzerTestOneInput(const uint8* data, size_t size) {
  std::string_view input = asText(zbytesview{data, size});
  zstrview format = strView(input.substr(0, input.find('\n')));
  zstrview text = strView(input.substr(input.find('\n') + 1));
  ztime time, again;
  if (!zrtTimeParse(text, format, &time) && !zrtTimeParseAny(text, &time)) return 0;

  Owned<char> anyForm(zrtTimeFormat(time, 0, format));
  const zstrview complete = strView("%a %F %T.%f%z");
  Owned<char> written(zrtTimeFormat(time, -3600, complete)), rfc3339(zrtTimeRFC3339(time, 60));
  if (!zrtTimeParse(strView(written.get()), complete, &again) || again != time) panic("format");
  if (rfc3339 && (!zrtTimeParseAny(strView(rfc3339.get()), &again) || again != time)) {
    panic("RFC 3339");
  }
  return 0;
}
