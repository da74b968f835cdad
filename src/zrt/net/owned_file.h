// A file that a buffer keeps open for as long as it holds a range of it.
#pragma once

#include "platform/descriptor.h"
#include "zrt/core/owned.h"
#include "zrt/net_buffer.h"

namespace zrt::net {

struct OwnedFile {
  // For a record on the heap, which the buffer destroys when it releases the range.
  [[nodiscard]] bool appendTo(znetbuf* buffer, uint64 offset, size_t size) {
    range = {descriptor.get(), offset};
    auto release = [](ptr self, cbytes, size_t) { destroy(static_cast<OwnedFile*>(self)); };
    return zrtNetBufAppendFile(buffer, &range, size, release, this);
  }

  znetfilerange range;
  platform::Descriptor descriptor;
};

}  // namespace zrt::net
