// An answer that is accepted gives the same values with bytes behind it, and its first value with
// room for only one. A name that is accepted makes a question that the reader can pass over.
#include <string>
#include <vector>

#include "acme/dns/txt_message.h"
#include "testing/fuzz.h"

using namespace zrt;
using namespace zrt::acme;

namespace {

using test::require;
using Values = std::vector<std::string>;

template <size_t kCapacity>
bool read(ByteSpan message, Values& out) {
  TxtValue values[kCapacity];
  size_t count;
  if (!readTxtAnswer(message, values, count)) return false;
  require(count <= kCapacity);
  out.assign(values, values + count);
  return true;
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8* data, size_t size) {
  Values all, again;
  if (read<4>({data, size}, all)) {
    std::vector<uint8> longer(data, data + size);
    longer.resize(size + 300, 1);
    require(read<4>(longer, again) && again == all);
    all.resize(std::min<size_t>(all.size(), 1));
    require(read<1>({data, size}, again) && again == all);
  }

  uint8 room[kDnsHeaderSize + 255 + 4];
  ByteWriter question(room);
  if (writeTxtQuery(question, 7, asText(zbytesview{data, size}))) {
    room[2] |= 0x80;  // Now it is a response.
    require(read<1>(question.written(), again) && again.empty());
    require(!read<1>(question.written().first(question.size() - 1), again));
  }
  return 0;
}
