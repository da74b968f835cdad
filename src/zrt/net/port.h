// The port: a proactor, and around it what the public calls add. Those are checks, identities,
// posts from other threads, files, and watches.
#pragma once

#include "zrt/core/lock.h"
#include "zrt/net/error.h"
#include "zrt/net/file_queue.h"
#include "zrt/net/proactor.h"
#include "zrt/net/request.h"
#include "zrt/net/watch_table.h"

namespace zrt::net {

// What callers can learn of a backend, and what their calls are checked against.
struct Backend {
  znetportbackend value;
  cstr name;
  uint32 capabilities;
  size_t watchLimit, operationLimit;  // Unless the configuration has its own.
};

// For a file transfer of at least one byte.
bool checkFileRange(uint64 offset, size_t size, Call call);

}  // namespace zrt::net

struct znetport {
 public:
  // Owned by the calling thread. A poll learns of up to `batch` sockets.
  static zrt::Owned<znetport> create(znetportconfig config, size_t batch);

  znetport(const zrt::net::Backend& backend, const znetportconfig& config);
  ~znetport();

  bool checkOwner(zrt::Call call) const;
  bool checkCapability(znetportcap capability, zrt::Call call, cstr message) const {
    return (backend.capabilities & capability) || call.fail(ZERR_UNSUPPORTED, message);
  }

  // As the proactor's, for sockets, files and watches.
  int poll(uint64 timeout);
  void collect();
  znetresult wait(std::span<znetportevent> events, zdeadline deadline, size_t* count);

  // For any thread.
  bool post(uint64 id, ptr user);
  bool wake();
  bool hasUserEvents() const { return signalled_.load(); }

  // For the owner. Returns how many it wrote.
  size_t takeUserEvents(std::span<znetportevent> events);

  const zrt::net::Backend& backend;
  const znetportconfig config;
  const uint64 id;  // No other port has had it.
  zrt::net::WatchTable watches;
  // In this order, because each refers to the one before until it is destroyed.
  zrt::net::RequestTable requests;
  zrt::net::Proactor proactor;
  zrt::net::FileQueue files;

 private:
  struct Post {
    zrt::Link<Post> link;
    uint64 id;
    ptr user;
  };

  bool signal();
  size_t takeCompletions(std::span<znetportevent> events);

  bool completionsFirst_ = false;  // The last wait favoured user events.

  zrt::Mutex mutex_;
  zrt::LinkedList<Post, &Post::link> posts_ GUARDED_BY(mutex_);
  size_t postCount_ GUARDED_BY(mutex_) = 0;
  bool wakePending_ GUARDED_BY(mutex_) = false;
  std::atomic<bool> signalled_ = false;  // There is a post or a wake, and the owner has been woken.
};
