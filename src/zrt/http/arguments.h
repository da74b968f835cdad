// The argument rules and the writer convention of the HTTP functions, written once.
#pragma once

#include <cstring>
#include <initializer_list>

#include "zrt/core/error.h"
#include "zrt/core/region.h"
#include "zrt/core/view.h"
#include "zrt/http.h"

namespace zrt::http {

// Callers' records need not be aligned.
template <class T>
T load(const T* record) {
  T value;
  std::memcpy(&value, static_cast<const void*>(record), sizeof value);
  return value;
}

template <class T>
void store(T* record, const std::type_identity_t<T>& value) {
  std::memcpy(static_cast<void*>(record), &value, sizeof value);
}

// Memory that an argument refers to: a view, a record, or an array whose items consist of views,
// together with all that those views show.
class Argument {
 public:
  Argument(const void* data, size_t size) : memory_(data, size) {}
  Argument(zstrview view) : Argument(view.Data, view.Size) {}
  Argument(zbytesview view) : Argument(view.Data, view.Size) {}
  template <class T>
  Argument(const T* record) : Argument(record, sizeof(T)) {}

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
      if (test(load(static_cast<const zstrview*>(memory_.data) + i))) return true;
    }
    return false;
  }

  Region memory_;
  size_t viewCount_ = 0;
};

using Arguments = std::initializer_list<Argument>;

// Fails with ARGUMENT unless all are valid and each output overlaps nothing else.
bool checkArguments(Arguments inputs, Arguments outputs = {});

// The Init function of a record that starts as zeros.
template <class T>
void initRecord(T* record) {
  if (checkArguments({}, {record})) store(record, {});
}

// Takes a writer's text. Without an output it only measures.
class Sink {
 public:
  explicit Sink(void* output = nullptr) : output_(static_cast<char*>(output)) {}

  void put(std::string_view text) {
    if (output_ && !text.empty()) std::memcpy(output_ + size_, text.data(), text.size());
    overflowed_ |= __builtin_add_overflow(size_, text.size(), &size_);
  }
  void put(zstrview text) { put(asText(text)); }
  void put(char c) { put(std::string_view(&c, 1)); }

  size_t size() const { return size_; }
  bool overflowed() const { return overflowed_; }

 private:
  char* output_;
  size_t size_ = 0;
  bool overflowed_ = false;
};

// A writer is an `emit(Sink&)` that returns false for input that can't be written. It runs twice,
// to measure and to write.

template <class Emit>
bool measure(Emit& emit, size_t* size) {
  Sink counter;
  if (!emit(counter)) return fail(ZERR_VALUE);
  *size = counter.size();
  return !counter.overflowed() || failSizeOverflow();
}

template <class Emit>
bool writeText(Arguments inputs, void* output, size_t capacity, size_t* size, Emit emit) {
  size_t needed;
  if (!checkArguments(inputs, {size, {output, capacity}}) || !measure(emit, &needed)) return false;
  store(size, needed);
  if (!output) return true;
  if (capacity < needed) return fail(ZERR_RANGE);
  Sink sink(output);
  return emit(sink);
}

template <class Emit>
char* buildText(Arguments inputs, size_t* size, Emit emit) {
  size_t length;
  if (!checkArguments(inputs, {size ? size : &length}) || !measure(emit, &length)) return nullptr;
  if (length == SIZE_MAX) return failSizeOverflow();
  char* text = static_cast<char*>(zrtMalloc(length + 1));
  if (!text) return nullptr;
  Sink sink(text);
  emit(sink);
  text[length] = 0;
  if (size) store(size, length);
  return text;
}

}  // namespace zrt::http
