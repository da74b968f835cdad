/*
 * Looks up host names on worker threads, so that requests for the same name and family share one
 * lookup and its cached answer. Submitting attaches a request to a known or new question, or
 * answers it from the cache. A worker runs the queued question, hands the answer to the requests
 * that wait on it, and then caches or forgets it. An ended request goes through the ready list
 * even after a cache hit, so callbacks run on the workers and not inside submit or cancel.
 */
#include "zrt/net/resolver.h"

#include "zrt/core/ascii.h"
#include "zrt/net/error.h"

using namespace zrt;
using namespace zrt::net;

namespace {

constexpr Call kSubmit{kNetErrors, ZNET_ERROR_RESOLVER_SUBMIT, "submit-resolve"};
constexpr Call kQuery{kNetErrors, ZNET_ERROR_RESOLVER_QUERY, "resolve"};

// The system's lookup loads libraries and keeps large buffers on the stack.
constexpr size_t kLeastStack = 1 << 20;

// Checks what a lookup returned: ports must be zero, and the family must match unless none was
// asked for. An empty list passes.
bool answers(const znetaddrlist* list, znetfamily family) {
  for (size_t index = 0; index < zrtNetAddrListCount(list); index++) {
    const znetaddr* address = zrtNetAddrListGet(list, index);
    if (address->Port || (family != ZNET_FAMILY_UNSPEC && family != address->Family)) return false;
  }
  return true;
}

}  // namespace

// The family is part of the key, so one host asked for in two families makes two questions. For
// "Example.org", 11 characters, 13 bytes follow the record: the family, the name and the
// terminator, of which the key covers the first 12. Null if there is no memory.
Owned<Question> Question::create(std::string_view host, znetfamily family) {
  Owned<Question> question(new (onHeap(host.size() + 2)) Question{host.size()});
  if (!question) return nullptr;
  auto* key = reinterpret_cast<char*>(question.get() + 1);
  key[0] = family;
  char *name = key + 1, *end = std::copy(host.begin(), host.end(), name);
  *end = '\0';
  // The name of an interface may follow a "%", and has to stay as it is.
  std::transform(name, std::find(name, end, '%'), name, ascii::toLower);
  return question;
}

znetresolver::znetresolver(const znetresolverconfig& config)
    : config_(config), stats_{.Workers = config.Workers} {
  zrtMapInit(&questions_, sizeof(Question*));
}

// Builds the cancellation error in advance, so that cancel just takes another reference to it.
bool znetresolver::prepare() {
  zerrordesc cancelled{
      ZERR_CANCELLED,  ZNET_ERROR_RESOLVER_QUERY, 0,
      kNetErrors.name, "cancel-resolve",          "DNS resolve operation was cancelled"};
  cancelled_.reset(zrtErrorBuild(&cancelled));
  return cancelled_ != nullptr;
}

bool znetresolver::startThreads() {
  if (!threads_.haveEnded()) return true;
  // Zero is passed on as it is; any other size is raised to at least 1048576 bytes.
  size_t stack = config_.ThreadStack ? std::max(config_.ThreadStack, kLeastStack) : 0;
  auto body = [](void* self, uint32) { static_cast<znetresolver*>(self)->work(); };
  FreshError fresh;
  // A start that fails part of the way still counts if some thread runs, and the error it left is
  // then cleared.
  bool started = threads_.start(config_.Workers, stack, body, this) || !threads_.haveEnded();
  if (started) zrtClearError();
  return started;
}

bool znetresolver::beginDestroy() {
  MutationScope scope;
  if (claim && !cleared) {
    return kNetErrors.fail(ZERR_STATE, ZNET_ERROR_RESOLVER_CLOSED, "destroy-resolver",
                           "resolver is claimed by an ownership plan");
  }
  // The exchange lets one call through, and later ones fail. Nothing is stopped yet: the caller
  // goes on with stop and release.
  if (Lock lock(mutex_); !std::exchange(destroyed_, true)) return true;
  return fail(ZERR_STATE);
}

void znetresolver::requestStop() {
  MutationScope scope;
  Lock lock(mutex_);
  stopping_ = true;
  // Every sleeping worker has to wake to see the flag, so one notification would not do.
  hasWork_.notifyAll();
}

void znetresolver::stop() {
  requestStop();
  // The join comes first, because workers still add to the cache and pass LookupData to the lookup
  // until they end.
  threads_.join();
  const znetresolverlookupownershipv1* policy;
  {
    MutationScope scope;
    Lock lock(mutex_);
    emptyCache();
    stopped_ = true;
    policy = std::exchange(lookupPolicy_, nullptr);
  }
  // Called without the mutex. The exchange above has cleared the pointer, so the data is not
  // dropped twice.
  if (policy) policy->Drop(config_.LookupData);
}

void znetresolver::release() {
  MutationScope scope;
  if (refs.release()) destroy(this);
}

znetresolverstats znetresolver::stats() const {
  Lock lock(mutex_);
  znetresolverstats stats = stats_;
  stats.ActiveQueries = stats.QueuedQueries + stats.RunningQueries;
  return stats;
}

// ---- Requests ----

znetresolveop* znetresolver::submit(std::string_view host, znetfamily family, znetresolveproc done,
                                    ptr data, const znetresolveownershipv1* policy) {
  if (host.size() > config_.HostLimit) {
    return kSubmit.fail(ZERR_RANGE, "host name exceeds the configured limit");
  }
  MutationScope scope;
  Owned<Question> asked = Question::create(host, family);
  ResolveOpPtr request(asked ? new (onHeap()) znetresolveop{this, done, data, policy} : nullptr);
  if (!request) return nullptr;
  // From here on zrtNetResolveOpDestroy gives this reference back, also when the request is
  // refused. A refused request gets neither its callback nor its policy's Drop, so the data stays
  // with the caller.
  refs.retain();

  Admission admission;
  {
    Lock lock(mutex_);
    admission = admit(request.get(), std::move(asked));
    (admission == Admission::kAccepted ? stats_.Submitted : stats_.Rejected)++;
  }
  switch (admission) {
    case Admission::kAccepted:
      return request.release();
    case Admission::kClosing:
      return kNetErrors.fail(ZERR_CLOSED, ZNET_ERROR_RESOLVER_CLOSED, kSubmit.operation,
                             "resolver is closing");
    case Admission::kTooManyRequests:
      return kSubmit.fail(ZERR_AGAIN, "resolver request limit reached");
    case Admission::kTooManyQueries:
      return kSubmit.fail(ZERR_AGAIN, "resolver unique query limit reached");
    default:
      return nullptr;
  }
}

// Takes over the question if it is new, and otherwise lets it go in favour of the known one. With
// three requests for a new name before its answer, one question is queued, Coalesced rises by 2
// and CacheMisses by 3.
znetresolver::Admission znetresolver::admit(znetresolveop* request, Owned<Question> asked) {
  if (isClosing()) return Admission::kClosing;
  if (stats_.Outstanding >= config_.RequestLimit) return Admission::kTooManyRequests;
  Question* question = find(*asked);
  if (!question) {
    size_t active = stats_.QueuedQueries + stats_.RunningQueries;
    // Cached questions do not count here, and a request that joins a known question is not held to
    // this limit.
    if (active >= config_.QueryLimit) return Admission::kTooManyQueries;
    if (!startThreads()) return Admission::kFailed;
    // The question is still owned by asked at this point, so a failure frees it. After the release
    // below it belongs to the table.
    if (!zrtMapSetPtr(&questions_, asked->key(), asked.get())) return Admission::kFailed;
    queue_.pushBack(question = asked.release());
    stats_.QueuedQueries++;
    hasWork_.notifyOne();
  } else if (question->stage != Question::kCached) {
    stats_.Coalesced++;
  }

  // The resolver's own reference, which callBack gives up. The caller may drop its own before
  // then.
  request->refs.retain();
  stats_.Outstanding++;
  if (question->stage == Question::kCached) {
    stats_.CacheHits++;
    cache_.remove(question);
    cache_.pushBack(question);
    answer(request, question->answer);
  } else {
    stats_.CacheMisses++;
    if (question->stage == Question::kRunning) request->state = ZNET_RESOLVE_RUNNING;
    request->question = question;
    question->requests.pushBack(request);
  }
  return Admission::kAccepted;
}

bool znetresolver::cancel(znetresolveop* request) {
  MutationScope scope;
  Lock lock(mutex_);
  // Checked under the mutex, so that of a cancellation and an answer the first one wins, and the
  // request joins the ready list once.
  if (request->hasEnded()) return false;
  Question* question = request->question;
  question->requests.remove(request);
  // Nobody waits for a queued question without requests, so its lookup is spared. A running one
  // goes on, and its answer may still be cached.
  if (question->requests.empty() && question->stage == Question::kQueued) forget(question);
  stats_.Cancelled++;
  end(request, ZNET_RESOLVE_CANCELLED, {nullptr, ErrorPtr(zrtErrorRef(cancelled_.get()))});
  return true;
}

// Counts requests, not questions: one lookup with five requests waiting adds five.
void znetresolver::answer(znetresolveop* request, const Answer& answer) {
  (answer.addresses ? stats_.Resolved : stats_.Failed)++;
  end(request, answer.addresses ? ZNET_RESOLVE_RESOLVED : ZNET_RESOLVE_FAILED, answer.share());
}

// The request must have left its question's list before this, as both lists use the same link.
void znetresolver::end(znetresolveop* request, znetresolveopstate state, Answer answer) {
  request->question = nullptr;
  request->answer = std::move(answer);
  // Set after the answer, because the public calls read the state without the mutex and then trust
  // the answer to be there.
  request->state = state;
  ready_.pushBack(request);
  stats_.ReadyCallbacks++;
  hasWork_.notifyOne();
}

// ---- The table and the cache ----

Question* znetresolver::find(const Question& asked) {
  auto* known = static_cast<Question*>(zrtMapGetPtr(&questions_, asked.key()));
  bool expired = known && known->stage == Question::kCached && zrtDeadlineExpired(known->expiry);
  if (expired) forget(known);
  return expired ? nullptr : known;
}

// For a question that has just got its answer.
void znetresolver::remember(Question* question) {
  uint64 lifetime = question->answer.addresses ? config_.SuccessTTL : config_.FailureTTL;
  // A lifetime of zero turns caching off for that kind of answer. The question is still marked as
  // running, so forget just takes it out of the table and destroys it.
  if (lifetime == 0) return forget(question);
  question->stage = Question::kCached;
  question->expiry = zrtDeadlineAfter(lifetime);
  cache_.pushBack(question);
  // With 256 entries, the 257th pushes out the front one. With zero entries the front is the
  // question just added, so it may be gone on return.
  if (++stats_.CachedResults > config_.CacheEntries) forget(cache_.front());
}

// Undoes whatever its stage has set up; a running question is in neither list. No request may
// still wait on it. The key lies inside the question, so the table entry goes before the record.
void znetresolver::forget(Question* question) {
  if (question->stage == Question::kQueued) {
    queue_.remove(question);
    stats_.QueuedQueries--;
  } else if (question->stage == Question::kCached) {
    cache_.remove(question);
    stats_.CachedResults--;
  }
  zrtMapRemove(&questions_, question->key());
  destroy(question);
}

void znetresolver::emptyCache() {
  for (Question* question : cache_) forget(question);
}

bool znetresolver::clear() {
  MutationScope scope;
  Lock lock(mutex_);
  if (!isClosing()) emptyCache();
  return !isClosing();
}

// ---- The threads ----

void znetresolver::work() {
  // Ready requests go before queued questions, so that a callback does not wait behind a slow
  // lookup. If another thread was faster, both takes return null and the loop goes round.
  while (awaitWork()) {
    if (znetresolveop* request = takeReady()) {
      callBack(request);
    } else if (Question* question = takeQueued()) {
      run(question);
    }
  }
}

// False when the thread shall end. Another may take the work first.
bool znetresolver::awaitWork() {
  Lock lock(mutex_);
  while (ready_.empty() && queue_.empty()) {
    // Looked at once both lists are empty, so work already accepted is finished first. A thread
    // still in a lookup comes back here afterwards and can serve the requests it has ended.
    if (stopping_) return false;
    hasWork_.wait(mutex_);
  }
  return true;
}

znetresolveop* znetresolver::takeReady() {
  MutationScope scope;
  Lock lock(mutex_);
  znetresolveop* request = ready_.popFront();
  if (!request) return nullptr;
  request->callback = znetresolveop::kRunning;
  stats_.ReadyCallbacks--;
  runningCallbacks_++;
  return request;
}

Question* znetresolver::takeQueued() {
  MutationScope scope;
  Lock lock(mutex_);
  Question* question = queue_.popFront();
  if (!question) return nullptr;
  question->stage = Question::kRunning;
  for (znetresolveop* request : question->requests) request->state = ZNET_RESOLVE_RUNNING;
  stats_.QueuedQueries--;
  stats_.RunningQueries++;
  stats_.QueriesStarted++;
  return question;
}

void znetresolver::callBack(znetresolveop* request) {
  if (request->done) request->done(request, request->data);
  if (request->policy) request->policy->Drop(request->data);
  MutationScope scope;
  // Has to be set before the reference is given up, since that may destroy the request.
  request->callback = znetresolveop::kReturned;
  zrtNetResolveOpDestroy(request);
  Lock lock(mutex_);
  runningCallbacks_--;
  // Lowered at the very end, so a request counts towards RequestLimit until its callback has
  // returned.
  stats_.Outstanding--;
}

void znetresolver::run(Question* question) {
  // Runs without the mutex. The question stays valid meanwhile, because cancel forgets queued
  // questions, and expiry, eviction and clearing touch cached ones.
  question->answer = lookUp(*question);
  MutationScope scope;
  Lock lock(mutex_);
  stats_.RunningQueries--;
  while (znetresolveop* request = question->requests.popFront()) answer(request, question->answer);
  // Comes last, as it may destroy the question.
  remember(question);
}

Answer znetresolver::lookUp(const Question& question) const {
  IsolateError isolated;
  AddressListPtr list(config_.Lookup
                          ? config_.Lookup(question.host(), question.family(), config_.LookupData)
                          : zrtNetLookup(question.host(), question.family()));
  if (list && answers(list.get(), question.family())) return {std::move(list), nullptr};
  if (list) {
    kQuery.fail(ZERR_VALUE, "resolver lookup returned an invalid address list");
  } else if (!zrtGetError()) {
    // A lookup that returns null without setting an error gets one here, so that an answer without
    // addresses has something to report.
    kQuery.fail(ZERR_IO, "resolver lookup failed without an error");
  }
  return {nullptr, ErrorPtr(zrtTakeError())};
}
