// Work for a worker: any thread pushes onto a stack, and the worker takes the stack whole
// and turns it round, so posts run in the order of their arrival.
#pragma once

#include <atomic>
#include <utility>

#include "zrt/net_engine.h"

namespace zrt::net {

// Adds one unless the count has reached `limit`.
inline bool incrementBelow(std::atomic<size_t>& count, size_t limit) {
  size_t value = count.load(std::memory_order_relaxed);
  while (value < limit) {
    if (count.compare_exchange_weak(value, value + 1)) return true;
  }
  return false;
}

// Lives inside the object that posts it.
struct PostNode {
  PostNode* next = nullptr;
  znettaskproc procedure = nullptr;
  ptr data = nullptr;
};

class PostList {
 public:
  // Never less than the number of posts that wait.
  size_t size() const { return size_.load(); }

  // False when `limit` posts are waiting already.
  bool push(PostNode* node, size_t limit = SIZE_MAX) {
    if (!incrementBelow(size_, limit)) return false;
    node->next = newest_.load(std::memory_order_relaxed);
    while (!newest_.compare_exchange_weak(node->next, node)) {
    }
    return true;
  }

  // Runs up to `limit` posts, but none that arrives meanwhile, and returns how many.
  size_t run(znetworker* worker, size_t limit) {
    if (!taken_ && size() != 0) take();
    size_t count = 0;
    for (; taken_ && count < limit; count++) {
      PostNode post = std::exchange(*taken_, {});
      taken_ = post.next;
      size_.fetch_sub(1);
      post.procedure(worker, post.data);
    }
    return count;
  }

  // Whether the test holds for the data of every waiting post. The worker must be standing still.
  template <class Test>
  bool all(Test test) const {
    for (PostNode* node : {taken_, newest_.load()}) {
      for (; node; node = node->next) {
        if (!test(node->data)) return false;
      }
    }
    return true;
  }

 private:
  void take() {
    for (PostNode* node = newest_.exchange(nullptr); node;) {
      node = std::exchange(node->next, std::exchange(taken_, node));
    }
  }

  std::atomic<PostNode*> newest_ = nullptr;
  std::atomic<size_t> size_ = 0;
  PostNode* taken_ = nullptr;  // Oldest first.
};

}  // namespace zrt::net
