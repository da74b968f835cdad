// Ownership of one of the system's descriptors.
#pragma once

#include <utility>

namespace zrt::platform {

// Closes its descriptor when it ends. Every descriptor is made close-on-exec by the call that
// creates it.
class Descriptor {
 public:
  constexpr Descriptor() = default;
  // Takes over `number`; a negative one, as a failed call returns it, makes an empty descriptor.
  constexpr explicit Descriptor(int number) : number_(number) {}
  Descriptor(Descriptor&& other) : number_(other.release()) {}
  Descriptor& operator=(Descriptor other) {
    std::swap(number_, other.number_);
    return *this;
  }
  ~Descriptor() {
    if (*this) close();
  }

  explicit operator bool() const { return number_ >= 0; }
  int get() const { return number_; }
  int release() { return std::exchange(number_, -1); }

  // For callers who care about the error code. The descriptor is gone either way.
  int close();

 private:
  int number_ = -1;
};

// A second descriptor for the same open file or socket. Returns an error code.
int duplicate(int descriptor, Descriptor* copy);

}  // namespace zrt::platform
