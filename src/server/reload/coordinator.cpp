/*
 * Queues reload requests from any thread and carries them out one at a time on a thread of its
 * own. submit() builds a request, and enqueue() drops the older ones that it replaces and wakes
 * run(), which hands each request to applyReload(). The outcome goes into a ring of results that
 * cvnReloadQuery() reads by id. gMutex guards the queue, the phase and the results, and is
 * released while a reload works. start() comes first, then open(), then stop().
 */
#include "server/reload/coordinator.h"

#include <cinttypes>

#include "server/reload/apply.h"
#include "server/script/awaited_call.h"
#include "zrt/core/concat.h"
#include "zrt/core/linked_list.h"
#include "zrt/core/lock.h"
#include "zrt/core/thread.h"

namespace cvn::reload {
namespace {

using namespace zrt;

constexpr size_t kQueueLimit = 64, kResultsKept = 256;
// What a script may take for its start before a reload that has to wait says so.
constexpr uint64 kSecond = 1'000'000, kPatience = 2 * kSecond;

// No other lock but the heap's and the console's is taken under it.
constinit Mutex gMutex;

struct Request {
  // A request for all replaces every older one, and one for a server replaces those for the same
  // server, whatever host they name. One for a server doesn't replace an older one for all, as the
  // other servers would then miss their reload.
  bool replaces(const Request& older) const {
    return !server || (older.server && std::string_view(server.get()) == older.server.get());
  }

  Owned<char> server, host;  // Null for all.
  // Points into gResults. takeResult() passes over unfinished entries, so the entry stays this
  // request's until a final state is reported.
  CVN_ReloadResult* result = nullptr;
  bool superseded GUARDED_BY(gMutex) = false, committing GUARDED_BY(gMutex) = false;
  Link<Request> link;
};

// Fixed while the thread runs.
constinit znetengine* gEngine = nullptr;
constinit cstr gConfigPath = nullptr;
constinit zthread* gThread = nullptr;

constinit Condition gChanged;
constinit enum { kStarting, kOpen, kStopping } gPhase GUARDED_BY(gMutex) = kStarting;
constinit LinkedList<Request, &Request::link> gQueue GUARDED_BY(gMutex);
constinit Request* gRunning GUARDED_BY(gMutex) = nullptr;
constinit CVN_ReloadId gLastId GUARDED_BY(gMutex) = 0;
// By id modulo their number.
constinit CVN_ReloadResult gResults[kResultsKept] GUARDED_BY(gMutex) = {};

// A message too long for the result is cut, with one byte left for the terminator.
void report(const Request& request, CVN_ReloadState state, cstr message) REQUIRES(gMutex) {
  CVN_ReloadResult& result = *request.result;
  result.State = state;
  result.Message[std::string_view(message).copy(result.Message, sizeof result.Message - 1)] = 0;
  if (state == CVN_RELOAD_SUPERSEDED || state == CVN_RELOAD_CANCELLED) {
    std::printf("[cvn] reload dropped (%s): %s\n", result.Target, message);
  }
}

CVN_ReloadId refuse(cstr reason) {
  std::printf("[cvn] reload refused: %s\n", reason);
  return 0;
}

// The report comes first because it reads the request, which is destroyed at the end. Callers do
// this to the element at which their loop over gQueue stands, so the list's iteration has to bear
// its removal.
void drop(Request* queued, CVN_ReloadState state, cstr message) REQUIRES(gMutex) {
  report(*queued, state, message);
  gQueue.remove(queued);
  destroy(queued);
}

// Far fewer requests are unfinished than there are results, so this finds one.
CVN_ReloadResult& takeResult() REQUIRES(gMutex) {
  for (;;) {
    // Id 300 goes to entry 300 % 256 = 44. If that one is still accepted or preparing, the id is
    // skipped and 301 tries entry 45.
    CVN_ReloadResult& result = gResults[++gLastId % kResultsKept];
    if (result.State != CVN_RELOAD_ACCEPTED && result.State != CVN_RELOAD_PREPARING) {
      return result = {.Id = gLastId};
    }
  }
}

void describeTarget(const Request& request, CVN_ReloadResult& result) {
  cstr format = request.host ? "host:%s/%s" : request.server ? "server:%s" : "all";
  std::snprintf(result.Target, sizeof result.Target, format, request.server.get(),
                request.host.get());
}

CVN_ReloadId enqueue(Owned<Request> request) {
  Lock lock(gMutex);
  if (gPhase == kStarting) return refuse("the servers don't run yet");
  if (gPhase == kStopping) return refuse("the process is stopping");
  size_t waiting = 0;
  for (Request* older : gQueue) {
    if (request->replaces(*older)) {
      drop(older, CVN_RELOAD_SUPERSEDED, "superseded by newer desired state");
    } else {
      ++waiting;
    }
  }
  // The queue holds 64 at most, so a request that has just replaced one finds no more than 63
  // others and isn't refused here. Nothing is therefore dropped for a request that is then turned
  // away.
  if (waiting >= kQueueLimit) return refuse("too many others wait");
  // A reload that hasn't committed will learn of this in mayCommit() and end. One that has is left
  // to finish, and the new request runs after it.
  if (gRunning && !gRunning->committing && request->replaces(*gRunning))
    gRunning->superseded = true;
  request->result = &takeResult();
  describeTarget(*request, *request->result);
  report(*request, CVN_RELOAD_ACCEPTED, "accepted");
  gQueue.pushBack(request.release());
  gChanged.notifyOne();
  // Still the id that takeResult() gave out, since the lock has been held throughout.
  return gLastId;
}

CVN_ReloadId submit(cstr server, cstr host) {
  IsolateError isolated;
  Owned<Request> request(new (onHeap()) Request);
  // A null name has to stay null, as it means all, so only a failed copy of a given name counts as
  // out of memory.
  if (!request || (server && !(request->server = concat({server}))) ||
      (host && !(request->host = concat({host})))) {
    return refuse("out of memory");
  }
  CVN_ReloadId id = enqueue(std::move(request));
  // This only informs: the request is queued already and its id is returned either way. The time
  // is in microseconds, so a call of 2,500,000 is reported as 2 s.
  if (AwaitedCall call = awaitedCall(Awaited::kStart); id && call.time() >= kPatience) {
    std::printf("[cvn] the next reload has to wait: %s for %" PRIu64 " s\n", call.problem.text(),
                call.time() / kSecond);
  }
  return id;
}

// Reading `superseded` and setting `committing` under one lock leaves no gap: a newer request
// either stops this reload here or finds it committing and waits its turn.
bool mayCommit() {
  Lock lock(gMutex);
  return gRunning->committing = !gRunning->superseded;
}

// Lets go of the mutex meanwhile.
void carryOut(Request& request) REQUIRES(gMutex) {
  report(request, CVN_RELOAD_PREPARING, "preparing immutable snapshot");
  Problem problem;
  bool active;
  uint64 revision;
  {
    // The snapshot is declared after the unlocking, so it is destroyed before the mutex is taken
    // again, and its files are freed without holding up others. The revision has to be copied out
    // before that.
    Unlock unlocked(gMutex);
    Snapshot snapshot;
    active =
        applyReload({gEngine, gConfigPath, request.server.get(), request.host.get(), mayCommit},
                    snapshot, problem);
    revision = snapshot.revision();
  }
  request.result->Revision = revision;
  // Success is tested first. A failed reload that was also superseded is reported as superseded,
  // even if its own error ended it, because the newer request will decide the server's state.
  if (active) {
    report(request, CVN_RELOAD_SUCCEEDED, "active");
  } else if (request.superseded) {
    report(request, CVN_RELOAD_SUPERSEDED, "superseded before publication");
  } else {
    report(request, CVN_RELOAD_FAILED, problem.text());
  }
}

int32 run(ptr) {
  Lock lock(gMutex);
  for (;;) {
    // The queue is checked before the phase, so the thread ends only when it is empty. popFront()
    // then gives null, which is the sign to leave.
    gChanged.waitUntil(gMutex, ZRT_DEADLINE_NEVER,
                       []() REQUIRES(gMutex) { return !gQueue.empty() || gPhase == kStopping; });
    Owned<Request> request(gQueue.popFront());
    if (!request) return 0;
    gRunning = request.get();
    carryOut(*request);
    gRunning = nullptr;
  }
}

}  // namespace

// The engine and path are set before the thread exists, so it can read them without the lock.
bool start(znetengine* engine, cstr configPath) {
  gEngine = engine;
  gConfigPath = configPath;
  gThread = zrtThreadCreate(run, nullptr, 0);
  return gThread != nullptr;
}

void open() {
  Lock lock(gMutex);
  gPhase = kOpen;
}

void stop() {
  {
    Lock lock(gMutex);
    gPhase = kStopping;
    // A reload past mayCommit() has begun to run scripts and is allowed to finish. An earlier one
    // ends when it asks.
    if (gRunning && !gRunning->committing) gRunning->superseded = true;
    for (Request* queued : gQueue) drop(queued, CVN_RELOAD_CANCELLED, "cancelled by shutdown");
    gChanged.notifyOne();
  }
  // The wait is outside the lock because the thread needs gMutex to report and leave. Taking the
  // pointer out of gThread makes a second stop() find nothing to wait for.
  if (ThreadPtr thread{std::exchange(gThread, nullptr)}) zrtThreadWait(thread.get());
}

}  // namespace cvn::reload

using namespace cvn::reload;

CVN_ReloadId cvnReloadHostSubmit(CVN_HostInfo* host) {
  // Each link is checked before it is followed, and 0 is the id that stands for a refusal.
  bool named = host && host->Name && host->Server && host->Server->Name;
  return named ? submit(host->Server->Name, host->Name) : 0;
}
CVN_ReloadId cvnReloadServerSubmit(cstr name) { return name ? submit(name, nullptr) : 0; }
CVN_ReloadId cvnReloadAllSubmit() { return submit(nullptr, nullptr); }

bool cvnReloadHost(CVN_HostInfo* host) { return cvnReloadHostSubmit(host) != 0; }
bool cvnReloadServer(cstr name) { return cvnReloadServerSubmit(name) != 0; }
bool cvnReloadAll() { return cvnReloadAllSubmit() != 0; }

bool cvnReloadQuery(CVN_ReloadId id, CVN_ReloadResult* result) {
  Lock lock(gMutex);
  // Ids 44 and 300 share an entry, so once 300 has been accepted, a query for 44 returns false. Id
  // 0 is refused outright, since entries not yet used also hold 0.
  const CVN_ReloadResult& kept = gResults[id % kResultsKept];
  if (id == 0 || !result || kept.Id != id) return false;
  *result = kept;
  return true;
}
