// The key of an object's member: an immutable, counted text that knows its hash.
//
// Names are shared, so copying an object copies no text, a parsed document holds a recurring name
// only once, and a key's view stays good while its table grows.
#pragma once

#include <algorithm>
#include <string_view>

#include "zrt/core/hash.h"
#include "zrt/core/owned.h"
#include "zrt/core/ownership.h"
#include "zrt/core/view.h"

namespace zrt::value {

// Seeded for each run of the program, so that nobody outside can make keys collide.
inline uint64 hashText(std::string_view text) { return keyHash(text.data(), text.size()); }

class Name {
 public:
  static Name* create(std::string_view text, uint64 hash) {
    return new (onHeap(text.size() + 1)) Name(text, hash);
  }

  std::string_view text() const { return {reinterpret_cast<const char*>(this + 1), size_}; }
  uint64 hash() const { return hash_; }
  bool is(std::string_view other) const {
    return size_ == other.size() &&
           equalBytes(reinterpret_cast<cbytes>(this + 1), bytesView(other).Data, size_);
  }

  Name* retain() {
    count_.retain();
    return this;
  }
  // The same without a locked instruction, while no other thread can know the name.
  Name* retainUnshared() {
    count_.set(count_.value() + 1);
    return this;
  }
  void release() {
    if (count_.value() == 1 || count_.release()) zrtFree(this);
  }

 private:
  Name(std::string_view text, uint64 hash) : size_(text.size()), hash_(hash) {
    *std::copy(text.begin(), text.end(), reinterpret_cast<char*>(this + 1)) = '\0';
  }

  RefCount count_;
  size_t size_;
  uint64 hash_;
};

}  // namespace zrt::value
