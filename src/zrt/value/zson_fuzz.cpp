// Reads any bytes as ZSON, JSONL and ZSONL. What JSON takes, ZSON takes; what is read is valid; and
// it is written the same before and after one more round. The first byte chooses the options.
#include "testing/fuzz.h"
#include "zrt/core/error.h"
#include "zrt/core/view.h"
#include "zrt/jsonl.h"
#include "zrt/zsonl.h"

using namespace zrt;

namespace {

using test::require;
using Value = Handle<zvalue, zrtValueRelease>;

void checkRoundTrip(const zvalue* value, auto write, auto read) {
  size_t size;
  Owned<char> text(write(value, &size));
  // An offset can move a time out of the years that can be written.
  if (!text) return require(zrtErrorKind(zrtGetError()) == ZERR_RANGE);
  Value again(read({text.get(), size}));
  Owned<char> textAgain(write(again.get(), &size));
  require(textAgain && std::string_view(text.get()) == textAgain.get());
}

void checkZson(zstrview text, uint8 options) {
  zzsonreadconfig config;
  zrtZsonReadConfigInit(&config);
  config.Flags = options & 7;
  config.Duplicate = zzsonduplicate((options >> 3 & 3) % 3);
  config.Decode = [](zstrview, zstrview payload, ptr) { return zrtValueString(payload); };
  Value value(zrtZsonRead(text, &config));
  require(value || !Value(zrtJsonParse(text)));
  auto next = [](const zzsonevent*, ptr) { return ZZSON_VISIT_NEXT; };
  const bool visited = zrtZsonVisit(text, &config, next, nullptr) == ZZSON_VISIT_DONE;
  if (config.Flags == 0) require(zrtZsonValid(text) == visited);
  if (!value) return;
  require(visited);
  auto write = [&](const zvalue* it, size_t* size) {
    return zrtZsonStringify(it, options & 32, size);
  };
  checkRoundTrip(value.get(), write, zrtZsonParse);
}

template <class Location>
void checkLines(zstrview text, auto read, auto valid, auto write,
                bool (*locate)(const zerror*, Location*)) {
  Value records(read(text));
  Location place;
  if (!records) return require(locate(zrtGetError(), &place) && place.Offset <= text.Size);
  require(valid(text));
  checkRoundTrip(records.get(), write, read);
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8* data, size_t size) {
  if (size == 0) return 0;
  const zstrview text{reinterpret_cast<cstr>(data + 1), size - 1};
  checkZson(text, data[0]);
  checkLines(text, zrtJsonlParse, zrtJsonlValid, zrtJsonlStringify, zrtJsonlErrorLocation);
  checkLines(text, zrtZsonlParse, zrtZsonlValid, zrtZsonlStringify, zrtZsonlErrorLocation);
  zrtClearError();
  return 0;
}
