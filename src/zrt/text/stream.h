// The records of readers and writers, for the modules that provide their own kinds.
#pragma once

#include "zrt/core/error.h"
#include "zrt/io.h"

struct zreader {
  zreaderops Ops;
  ptr Context;
  bool AtEnd = false;
};

struct zwriter {
  zwriterops Ops;
  ptr Context;
};

namespace zrt::text {

inline constexpr ErrorDomain kIoErrors{"zrt.io"};

// A reader or writer whose context is a copy of `state` in the same block.
template <class Stream, class State>
Stream* createStream(const decltype(Stream::Ops)& ops, const State& state, Site site = {}) {
  static_assert(std::is_trivially_destructible_v<State>, "Close must release what a state owns");
  struct Block {
    Stream stream;
    State state;
  };
  Block* block = new (onHeap(0, site)) Block{{ops, nullptr}, state};
  if (!block) return nullptr;
  block->stream.Context = &block->state;
  return &block->stream;
}

// What a stream asks of a buffer that it borrows.
inline bool isConsistent(const zbuffer* buffer) {
  return buffer && buffer->Size <= buffer->Capacity &&
         zrtMemRangeValid(buffer->Data, buffer->Capacity);
}

}  // namespace zrt::text
