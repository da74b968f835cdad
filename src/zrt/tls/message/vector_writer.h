// What the exported functions that append to a ztlswriter share.
#pragma once

#include "zrt/tls/message/extensions.h"

namespace zrt::tls {

bool isWriter(const ztlswriter* writer);

// That the writer is valid, lacks this type and has room for this much data.
[[nodiscard]] bool checkAppend(const ztlswriter* writer, ztlsextensiontype type, size_t dataSize);

// The extension that `write(ByteWriter&)` puts, measured but not yet appended.
template <class Write>
class NewExtension {
 public:
  NewExtension(ztlswriter* writer, ztlsextensiontype type, Write write)
      : writer_(writer), type_(type), write_(write), size_(measure(write)) {}

  size_t dataSize() const { return size_ - ZTLS_EXTENSION_HEADER_SIZE; }

  // Whether the writer is valid, and appending would leave the input as it is.
  bool spares(Region input) const { return isWriter(writer_) && !input.overlaps(destination()); }

  bool append() const {
    if (!checkAppend(writer_, type_, dataSize())) return false;
    ByteWriter out(writer_->Data + writer_->Size, size_);
    write_(out);
    writer_->Size += size_;
    return true;
  }

 private:
  Region destination() const { return {writer_->Data + writer_->Size, size_}; }

  ztlswriter* writer_;
  ztlsextensiontype type_;
  Write write_;
  size_t size_;
};

bool appendNumber(ztlswriter* writer, ztlsextensiontype type, uint16 number);

}  // namespace zrt::tls
