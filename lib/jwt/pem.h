// The DER of a key that came as PEM.
#pragma once

#include <initializer_list>

#include "zrt/core/owned.h"
#include "zrt/core/view.h"
#include "zrt/pem.h"

namespace zrt::jwt {

class KeyDer {
 public:
  KeyDer() = default;
  KeyDer(const KeyDer&) = delete;
  ~KeyDer() {
    if (data_) zrtSecureZero(data_.get(), size_);
  }

  // The block with the first label that the text has, or a failure with the message.
  [[nodiscard]] bool find(std::string_view pem, std::initializer_list<cstr> labels, cstr missing);
  // Fails with the PEM reader's error.
  [[nodiscard]] bool decode();
  // Both steps, with this library's errors.
  [[nodiscard]] bool read(std::string_view pem, std::initializer_list<cstr> labels, cstr missing);
  zbytesview view() const { return {data_.get(), size_}; }

 private:
  zpemblock block_;
  Owned<uint8> data_;
  size_t size_ = 0;
};

}  // namespace zrt::jwt
