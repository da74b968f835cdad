// A short text that a signal handler can put together. What doesn't fit is left out.
#pragma once

#include <unistd.h>

#include <charconv>
#include <cstdint>
#include <string_view>

namespace zrt::platform {

class CrashText {
 public:
  CrashText& add(std::string_view text) {
    end_ += text.copy(end_, std::end(buffer_) - end_ - 1);
    return *this;
  }
  CrashText& add(uint64_t number, int width = 0, int base = 10) {
    char digits[20];
    char* last = std::to_chars(digits, std::end(digits), number, base).ptr;
    for (int i = last - digits; i < width; ++i) add("0");
    return add({digits, last});
  }
  CrashText& addAddress(uint64_t address) { return add(address, 16, 16); }

  const char* data() const { return buffer_; }
  size_t size() const { return end_ - buffer_; }

 private:
  char buffer_[5000] = {};
  char* end_ = buffer_;
};

inline bool writeText(int file, const CrashText& text) {
  return write(file, text.data(), text.size()) >= 0;
}

}  // namespace zrt::platform
