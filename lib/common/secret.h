// Secrets on the heap, which are wiped before they are freed.
#pragma once

#include "zrt/core/owned.h"
#include "zrt/pem.h"

namespace zrt::common {

// Accepts null.
void freeSecretText(char* text);
using SecretText = Handle<char, freeSecretText>;

// The content of a PEM block, such as a private key.
class PemBlock {
 public:
  PemBlock() = default;
  PemBlock(const PemBlock&) = delete;
  ~PemBlock() { clear(); }

  // The first block with the label.
  [[nodiscard]] bool read(std::string_view pem, cstr label);
  [[nodiscard]] bool decode(const zpemblock& block);
  zbytesview der() const { return {der_.get(), size_}; }

 private:
  void clear();

  Owned<uint8> der_;
  size_t size_ = 0;
};

}  // namespace zrt::common
