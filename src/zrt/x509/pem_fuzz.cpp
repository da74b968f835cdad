// Each block of a text must be found again in its own lines, and survive being written and read.
#include <string>

#include "zrt/pem.h"
#include "zrt/x509/fuzz_testing.h"

namespace zrt::test {

extern "C" int LLVMFuzzerTestOneInput(const char* text, size_t size) {
  zpemcursor cursor{{text, size}, 0};
  for (zpemblock block, again; checked(zrtPemRead, &cursor, &block) == ZPEM_BLOCK;) {
    std::string label(asText(block.Label));
    require(zrtPemFind(block.Raw.Data, block.Raw.Size, label.c_str(), &again));
    require(asText(again.Raw) == asText(block.Raw));
    size_t dataSize, copySize;
    Owned<uint8> data(zrtPemDecodeNew(&block, &dataSize));
    if (!data) continue;
    Owned<char> written(zrtPemEncodeNew(label.c_str(), data.get(), dataSize));
    require(
        zrtPemFind(written.get(), std::string_view(written.get()).size(), label.c_str(), &again));
    Owned<uint8> copy(zrtPemDecodeNew(&again, &copySize));
    require(asText(zbytesview{copy.get(), copySize}) == asText(zbytesview{data.get(), dataSize}));
  }
  return 0;
}

}  // namespace zrt::test
