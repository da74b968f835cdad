// The records of a cancel token and of a watch. cancel.cpp says how they are linked.
#pragma once

#include <span>

#include "zrt/async/cancel.h"
#include "zrt/async/policy.h"
#include "zrt/core/linked_list.h"
#include "zrt/core/lock.h"

namespace zrt::async {

struct CancelNode {
  Link<CancelNode> link;
  zcancelwatch* watch;
  zcancel* token;
};

}  // namespace zrt::async

struct zcancel {
  zrt::RefCount refs;
  std::atomic<bool> requested = false;
  bool dispatching = false;
  bool cleared = false;  // This and the claim belong to a collector.
  const void* claim = nullptr;
  zcancel* parent = nullptr;  // Owned.
  zcancel* nextPostponed = nullptr;
  zrt::Mutex mutex;
  zrt::LinkedList<zrt::async::CancelNode, &zrt::async::CancelNode::link> nodes;  // Newest first.
};

// Its nodes follow it in the same block.
struct zcancelwatch {
  zrt::RefCount refs;  // The registration, and each request that is looking at the watch.
  zrt::async::CancelPtr token;
  zcancelproc procedure;
  ptr data;
  const zcancelwatchownershipv1* policy;
  size_t nodeCount;

  zrt::Mutex mutex;
  zrt::Condition returned;
  std::atomic<bool> triggered = false;
  bool unwatched = false;
  uint32 runningOn = 0;  // The thread that is inside the procedure.

  bool cleared = false;
  const void* claim = nullptr;

  std::span<zrt::async::CancelNode> nodes() {
    return {reinterpret_cast<zrt::async::CancelNode*>(this + 1), nodeCount};
  }
};

namespace zrt::async {

// Gives up one reference to a watch.
void release(zcancelwatch* watch);
// Requests a token that has no watches, under a freeze.
void markRequested(zcancel* token);

}  // namespace zrt::async
