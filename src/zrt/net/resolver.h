// The resolver: requests, the questions that they ask, and the threads that answer them.
//
// One table holds every question that the resolver knows. A question is queued, then running, and
// then cached until it expires or is pushed out; while it has no answer, requests wait on it. A
// request that has ended, for whatever reason, joins the ready list, from which one thread takes it
// and calls it back. So there is one callback whatever races.
//
// The mutex guards all of that, and is never held during a lookup or a callback. References,
// lists and their counts change inside a mutation scope, which is entered before it.
#pragma once

#include "zrt/async/worker_threads.h"
#include "zrt/core/linked_list.h"
#include "zrt/core/lock.h"
#include "zrt/core/ownership.h"
#include "zrt/map.h"
#include "zrt/net/lookup.h"
#include "zrt/net/ownership.h"

namespace zrt::net {

// One of the two.
struct Answer {
  AddressListPtr addresses;
  ErrorPtr error;

  Answer share() const {
    return {AddressListPtr(addresses ? zrtNetAddrListRef(addresses.get()) : nullptr),
            ErrorPtr(error ? zrtErrorRef(error.get()) : nullptr)};
  }
};

struct Question;
struct ResolverRules;

}  // namespace zrt::net

// The resolver holds a reference until the callback has returned.
struct znetresolveop {
  bool hasEnded() const { return state >= ZNET_RESOLVE_RESOLVED; }

  znetresolver* resolver;  // A reference.
  const znetresolveproc done;
  const ptr data;
  const znetresolveownershipv1* const policy;  // If the callback owns its data.
  zrt::RefCount refs{1};
  enum { kDue, kRunning, kReturned } callback = kDue;
  std::atomic<znetresolveopstate> state = ZNET_RESOLVE_PENDING;
  zrt::net::Answer answer;  // Fixed once the request has ended.

  zrt::net::Question* question = nullptr;  // Until then.
  zrt::Link<znetresolveop> link;           // In that question's list, and then in the ready list.

  bool cleared = false;  // This and the claim belong to a collector.
  const void* claim = nullptr;
};

namespace zrt::net {

using RequestList = LinkedList<znetresolveop, &znetresolveop::link>;
using ResolveOpPtr = Handle<znetresolveop, zrtNetResolveOpDestroy>;

// One block: this record, a byte for the family, and the host in small letters with a terminator.
struct Question {
  static Owned<Question> create(std::string_view host, znetfamily family);

  zbytesview key() const { return {reinterpret_cast<cbytes>(this + 1), 1 + hostSize}; }
  znetfamily family() const { return static_cast<znetfamily>(key().Data[0]); }
  cstr host() const { return reinterpret_cast<cstr>(key().Data + 1); }

  size_t hostSize;
  enum { kQueued, kRunning, kCached } stage = kQueued;
  Link<Question> link;  // In the queue or in the cache.
  RequestList requests;
  Answer answer;
  zdeadline expiry = 0;
};

}  // namespace zrt::net

// Its creator and each request hold a reference.
struct znetresolver {
 public:
  explicit znetresolver(const znetresolverconfig& config);
  ~znetresolver() { zrtMapUnit(&questions_); }

  [[nodiscard]] bool prepare();
  // From now on the resolver owns the data of its lookup.
  void adoptLookupData(const znetresolverlookupownershipv1* policy) { lookupPolicy_ = policy; }
  // For the creator. False, with the error set, when it has been here or a collector has the claim.
  bool beginDestroy();
  // Refuses new requests, and lets the threads end when they have done all the others.
  void requestStop();
  // Also waits for that, and gives up the cache and the lookup's data.
  void stop();
  void release();
  bool runsThisThread() const { return threads_.includeCaller(); }

  znetresolveop* submit(std::string_view host, znetfamily family, znetresolveproc done, ptr data,
                        const znetresolveownershipv1* policy);
  bool cancel(znetresolveop* request);
  // False while stopping.
  bool clear();
  znetresolverstats stats() const;

  zrt::RefCount refs;
  bool cleared = false;  // This and the claim belong to a collector.
  const void* claim = nullptr;

 private:
  friend zrt::net::ResolverRules;
  using Question = zrt::net::Question;
  using Questions = zrt::LinkedList<Question, &Question::link>;
  enum class Admission { kAccepted, kClosing, kTooManyRequests, kTooManyQueries, kFailed };

  // At the first question, as many resolvers are made and never asked. One thread is enough.
  bool startThreads() REQUIRES(mutex_);
  Admission admit(znetresolveop* request, zrt::Owned<Question> asked) REQUIRES(mutex_);
  Question* find(const Question& asked) REQUIRES(mutex_);
  void end(znetresolveop* request, znetresolveopstate state, zrt::net::Answer answer)
      REQUIRES(mutex_);
  void answer(znetresolveop* request, const zrt::net::Answer& answer) REQUIRES(mutex_);
  void remember(Question* question) REQUIRES(mutex_);
  void forget(Question* question) REQUIRES(mutex_);
  void emptyCache() REQUIRES(mutex_);
  bool isClosing() const REQUIRES(mutex_) { return stopping_ || claim; }

  void work();
  bool awaitWork();
  znetresolveop* takeReady();
  Question* takeQueued();
  void callBack(znetresolveop* request);
  void run(Question* question);
  zrt::net::Answer lookUp(const Question& question) const;

  const znetresolverconfig config_;
  const znetresolverlookupownershipv1* lookupPolicy_ = nullptr;
  zrt::ErrorPtr cancelled_;  // The error of every cancelled request.
  zrt::async::WorkerThreads threads_;

  mutable zrt::Mutex mutex_;
  zrt::Condition hasWork_;
  bool stopping_ GUARDED_BY(mutex_) = false;
  bool stopped_ GUARDED_BY(mutex_) = false;
  bool destroyed_ GUARDED_BY(mutex_) = false;
  size_t runningCallbacks_ GUARDED_BY(mutex_) = 0;
  zmap questions_ GUARDED_BY(mutex_);
  Questions queue_ GUARDED_BY(mutex_);  // The oldest comes first,
  Questions cache_ GUARDED_BY(mutex_);  // and here the least recently used.
  zrt::net::RequestList ready_ GUARDED_BY(mutex_);
  znetresolverstats stats_ GUARDED_BY(mutex_);  // But for ActiveQueries, which is a sum.
};
