// The record of a combinator. combinator.cpp says who holds it and how it is decided.
#pragma once

#include <span>

#include "zrt/async/future_core.h"

namespace zrt::async {

enum class Rule { kAll, kAny, kRace };

// The caller's mapper with its data, or all zeros.
struct Mapper {
  zfutureallmapproc all;
  zfuturepickmapproc pick;
  ptr data;
  zfuturefreeproc destroy;
  ptr context;
  zfutureownershiptrace trace;
  const zfuturecombineownershipv1* policy;
};

struct Combinator;

struct CombinatorSlot {
  zfuturewatch watch;
  Combinator* owner;
};

// `capacity` slots and then as many sources follow it.
struct Combinator {
  union {  // First, so that the output's value is the combinator's address as well.
    zfutureall all;
    zfuturepick pick;
  } value;
  Rule rule;
  size_t capacity;
  size_t count = 0;  // The sources taken so far.
  std::atomic<size_t> remaining = 0;
  std::atomic<zpromise*> output = nullptr;  // Until the decision.
  zcancelwatch* cancelWatch = nullptr;
  Mapper mapper = {};
  RefCount refs{1};
  bool cleared = false;  // This and the claim belong to a collector.
  const void* claim = nullptr;

  CombinatorSlot* slots() { return reinterpret_cast<CombinatorSlot*>(this + 1); }
  std::span<zfuture*> sources() { return {reinterpret_cast<zfuture**>(slots() + capacity), count}; }
};

extern const zrtownershipops kCombinatorOps;

void releaseCombinator(const void* combinator);
// Gives up the mapper's data and the sources.
void releaseInputs(Combinator* combinator);

}  // namespace zrt::async
