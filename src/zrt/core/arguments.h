// The argument rules of the codecs: every range exists, no output overlaps anything else, and a
// caller's records need not be aligned.
#pragma once

#include <initializer_list>

#include "zrt/core/output.h"

namespace zrt {

// Memory that an argument refers to: a view, a record, or an array whose items consist of views,
// together with all that those views show.
class Argument {
 public:
  Argument(const void* data, size_t size) : memory_(data, size) {}
  Argument(zstrview view) : Argument(view.Data, view.Size) {}
  Argument(zbytesview view) : Argument(view.Data, view.Size) {}
  template <class T>
  Argument(const T* record) : Argument(record, sizeof(T)) {}

  // A record that the caller may leave out.
  template <class T>
  static Argument optional(const T* record) {
    return {record, record ? sizeof(T) : 0};
  }

  template <class T>
  static Argument views(const T* items, size_t count) {
    static_assert(sizeof(T) % sizeof(zstrview) == 0);
    Argument array(items, count > SIZE_MAX / sizeof(T) ? SIZE_MAX : count * sizeof(T));
    array.viewCount_ = array.memory_.size / sizeof(zstrview);
    return array;
  }

  bool valid() const {
    return memory_.valid() && !anyView([](zstrview view) { return !isValid(view); });
  }

  // `other` is a plain range.
  bool overlaps(const Argument& other) const {
    auto touches = [&](Region piece) { return piece.overlaps(other.memory_); };
    return touches(memory_) || anyView(touches);
  }

 private:
  template <class Test>
  bool anyView(Test test) const {
    for (size_t i = 0; i < viewCount_; ++i) {
      if (test(loadUnaligned(static_cast<const zstrview*>(memory_.data) + i))) return true;
    }
    return false;
  }

  Region memory_;
  size_t viewCount_ = 0;
};

using Arguments = std::initializer_list<Argument>;

// Whether all are valid and each output overlaps nothing else. The second fails with ARGUMENT.
[[nodiscard]] bool areUsable(Arguments inputs, Arguments outputs = {});
[[nodiscard]] bool checkArguments(Arguments inputs, Arguments outputs = {});

// The Init function of a record that starts as zeros.
template <class T>
void initRecord(T* record) {
  if (checkArguments({}, {record})) storeUnaligned(record, {});
}

// A whole exported writer, into the caller's buffer (no terminator) or into a new text. `emit` is
// as for `deliverEmitted`.

bool writeText(Arguments inputs, void* output, size_t capacity, size_t* size, auto emit) {
  return checkArguments(inputs, {size, {output, capacity}}) &&
         deliverEmitted(CallerBuffer(output, capacity, size, Terminator::kNone), emit);
}

char* buildText(Arguments inputs, size_t* size, auto emit) {
  size_t unwanted;
  if (!checkArguments(inputs, {size ? size : &unwanted})) return nullptr;
  return deliverEmitted(NewBlock(size), emit);
}

}  // namespace zrt
