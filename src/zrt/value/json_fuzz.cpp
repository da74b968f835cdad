// Reads any bytes as JSON. The three readers must agree, and a value must survive being written and
// read again. The first byte chooses the options.
#include "testing/fuzz.h"
#include "zrt/core/error.h"
#include "zrt/json.h"

using namespace zrt;
using namespace zrt::value;

namespace {

using test::require;
using Value = Handle<zvalue, zrtValueRelease>;

zjsonreadconfig configFor(uint8 options) {
  zjsonreadconfig config;
  zrtJsonReadConfigInit(&config);
  config.Flags = options & 3;
  config.Duplicate = zjsonduplicate((options >> 2 & 3) % 3);
  config.BigInteger = zjsonbigint(options >> 4 & 1);
  if (options & 32) config.MaxDepth = config.MaxContainerItems = config.MaxStringBytes = 5;
  return config;
}

void checkRoundTrip(const zvalue* value, bool pretty) {
  size_t size, sizeAgain;
  Owned<char> text(zrtJsonStringify(value, pretty, &size));
  Value again(zrtJsonParse({text.get(), size}));
  Owned<char> textAgain(zrtJsonStringify(again.get(), pretty, &sizeAgain));
  require(textAgain && std::string_view(text.get(), size) == textAgain.get());
  // Only a scalar inside the 256th container is too deep to clone.
  Value copy(zrtValueDeepClone(value));
  require(copy ? zrtValueEqual(copy.get(), again.get())
               : zrtErrorKind(zrtGetError()) == ZERR_VALUE);
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8* data, size_t size) {
  if (size == 0) return 0;
  const zstrview text{reinterpret_cast<cstr>(data + 1), size - 1};
  const zjsonreadconfig config = configFor(data[0]);

  Value value(zrtJsonRead(text, &config));
  const bool sound = value || zrtErrorCode(zrtGetError()) == ZJSON_ERROR_DUPLICATE;
  zjsonlocation location;
  require(value ||
          (zrtJsonErrorLocation(zrtGetError(), &location) && location.Offset <= text.Size));

  auto next = [](const zjsonevent*, ptr) { return ZJSON_VISIT_NEXT; };
  const bool visited = zrtJsonVisit(text, &config, next, nullptr) == ZJSON_VISIT_DONE;
  require(visited ? sound : !value);
  if ((data[0] & 0x33) == 0) require(zrtJsonValid(text) == visited);
  if (value) checkRoundTrip(value.get(), data[0] & 64);
  zrtClearError();
  return 0;
}
