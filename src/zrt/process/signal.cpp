// Signals, from the system's handler to the watches.
//
// The handler only counts, and wakes the dispatcher thread through a word of memory. One mutex
// guards all else. A watch is active while it is in the list, which holds a reference to it, and a
// signal is taken over exactly while it has a watch or is ignored.
#include "zrt/signal.h"

#include "platform/signal_handling.h"
#include "zrt/core/error.h"
#include "zrt/core/linked_list.h"
#include "zrt/core/lock.h"
#include "zrt/core/ownership.h"
#include "zrt/core/thread.h"

struct zsignalwatch {
  const zsignal code;
  const zsignalproc procedure;
  const ptr data;
  const zsignalfreeproc free;
  const bool once;
  zrt::RefCount refs{2};  // The caller's and the list's.
  uint64 id = 0;          // Rises along the list.
  bool active = false;
  zrt::Link<zsignalwatch> link;
};

namespace zrt::process {
namespace {

constexpr ErrorDomain kSignalErrors{"zrt.signal"};

using WatchList = LinkedList<zsignalwatch, &zsignalwatch::link>;

struct Signal {
  enum Handling { kUntouched, kWatched, kIgnored };

  const zsignal code;
  const cstr name;
  const bool supported;
  Handling handling = kUntouched;
  uint64 total = 0;
  WatchList watches;
  std::atomic<uint32> pending = 0;
};

// In the order of dispatching.
constinit Signal gSignals[] = {
    {ZSIGNAL_INT, "INT", true},           {ZSIGNAL_TERM, "TERM", true},
    {ZSIGNAL_HUP, "HUP", true},           {ZSIGNAL_BREAK, "BREAK", false},
    {ZSIGNAL_CLOSE, "CLOSE", false},      {ZSIGNAL_LOGOFF, "LOGOFF", false},
    {ZSIGNAL_SHUTDOWN, "SHUTDOWN", false}};

constinit std::atomic<uint32> gWakeUps;

constinit Mutex gMutex;
constinit Condition gChanged;  // A callback has returned, or the phase has changed.
constinit enum { kAbsent, kStarting, kRunning, kStopping } gPhase GUARDED_BY(gMutex) = kAbsent;
constinit zthread* gDispatcher;
constinit uint64 gLastId GUARDED_BY(gMutex);
constinit struct {
  zsignal code;
  uint64 id;
} gCalling GUARDED_BY(gMutex) = {};

Signal* find(zsignal code) {
  for (Signal& signal : gSignals) {
    if (signal.code == code) return &signal;
  }
  return nullptr;
}

Failed failCode(cstr operation) {
  return kSignalErrors.fail(ZERR_ARGUMENT, ZSIGNAL_ERROR_CODE, operation, "signal code is invalid");
}

Signal* findSupported(zsignal code) {
  Signal* signal = find(code);
  if (!signal) return failCode("code");
  if (signal->supported) return signal;
  return kSignalErrors.fail(ZERR_UNSUPPORTED, ZSIGNAL_ERROR_UNSUPPORTED, "code",
                            "signal is not supported on this platform");
}

void wakeDispatcher() {
  ++gWakeUps;
  platform::wakeOne(&gWakeUps);
}

// Runs inside the system's handler.
void notice(zsignal code) {
  std::atomic<uint32>& pending = find(code)->pending;
  uint32 count = pending;
  while (count < UINT32_MAX && !pending.compare_exchange_weak(count, count + 1)) continue;
  wakeDispatcher();
}

void release(zsignalwatch* watch) {
  if (!watch->refs.release()) return;
  if (watch->free) watch->free(watch->data);
  destroy(watch);
}

// Watches that have left their list. Declare it before the lock: releasing runs a caller's code.
struct Retired : WatchList {
  ~Retired() {
    while (zsignalwatch* watch = popFront()) release(watch);
  }
};

bool onDispatcher() REQUIRES(gMutex) { return gDispatcher && gDispatcher == zrtThreadCurrent(); }

void handle(Signal& signal, Signal::Handling handling) REQUIRES(gMutex) {
  if (std::exchange(signal.handling, handling) == handling) return;
  if (handling == Signal::kUntouched) return platform::giveBackSignal(signal.code);
  platform::takeOverSignal(signal.code, handling == Signal::kWatched ? notice : nullptr);
}

void retire(Signal& signal, zsignalwatch* watch, Retired& retired) REQUIRES(gMutex) {
  watch->active = false;
  signal.watches.remove(watch);
  retired.pushBack(watch);
}

void switchOff(zsignalwatch* watch, Retired& retired) REQUIRES(gMutex) {
  if (!watch->active) return;
  Signal& signal = *find(watch->code);
  retire(signal, watch, retired);
  if (signal.watches.empty()) handle(signal, Signal::kUntouched);
}

// Also waits for a callback that is under way, and retires the watches made meanwhile.
void retireAll(Signal& signal, Retired& retired) REQUIRES(gMutex) {
  for (;; gChanged.wait(gMutex)) {
    for (zsignalwatch* watch : signal.watches) retire(signal, watch, retired);
    if (gCalling.code != signal.code || onDispatcher()) return;
  }
}

void call(zsignalwatch* watch, const zsignalevent& event) REQUIRES(gMutex) {
  gCalling = {watch->code, watch->id};
  watch->refs.retain();
  {
    Retired retired;
    if (watch->once) switchOff(watch, retired);
    gMutex.unlock();
    watch->procedure(watch, &event, watch->data);
    release(watch);
  }
  gMutex.lock();
  gCalling = {};
  gChanged.notifyAll();
}

// The list may change during every call, so the next watch is found by its id.
void deliver(Signal& signal, uint32 count) REQUIRES(gMutex) {
  signal.total += count;
  const zsignalevent event{signal.code, signal.code, count, signal.total, zrtNow(), signal.name};
  for (uint64 called = 0, newest = gLastId;;) {
    zsignalwatch* watch = signal.watches.front();
    while (watch && watch->id <= called) watch = WatchList::next(watch);
    if (!watch || watch->id > newest) return;
    called = watch->id;
    call(watch, event);
  }
}

int32 dispatch(ptr) {
  Lock lock(gMutex);
  for (uint32 seen = gWakeUps; gPhase != kStopping; seen = gWakeUps) {
    for (Signal& signal : gSignals) {
      if (uint32 count = signal.pending.exchange(0)) deliver(signal, count);
    }
    Unlock unlocked(gMutex);
    platform::waitOnWord(gWakeUps, seen);
  }
  return 0;
}

// Afterwards the phase tells whether it runs.
void startDispatcher() REQUIRES(gMutex) {
  while (gPhase == kStarting) gChanged.wait(gMutex);
  if (gPhase != kAbsent) return;
  gPhase = kStarting;
  zthread* thread;
  {
    Unlock unlocked(gMutex);  // A failure calls the error handler.
    thread = zrtThreadCreate(dispatch, nullptr, 0);
  }
  gDispatcher = thread;
  gPhase = thread ? kRunning : kAbsent;
  gChanged.notifyAll();
}

void stopDispatcher() REQUIRES(gMutex) {
  gPhase = kStopping;
  wakeDispatcher();
  {
    Unlock unlocked(gMutex);
    zrtThreadWait(gDispatcher);
  }
  zrtThreadDestroy(std::exchange(gDispatcher, nullptr));
  gPhase = kAbsent;
  gChanged.notifyAll();
}

void clear(Signal& signal) REQUIRES(gMutex) {
  signal.total = 0;
  signal.pending = 0;
}

zsignalwatch* subscribe(zsignal code, zsignalproc procedure, ptr data, zsignalfreeproc free,
                        bool once) {
  constexpr Call kStart{kSignalErrors, ZSIGNAL_ERROR_STATE, "start"};
  if (!procedure) return fail(ZERR_ARGUMENT);
  Signal* signal = findSupported(code);
  if (!signal) return nullptr;
  Owned<zsignalwatch> watch(new (onHeap()) zsignalwatch{code, procedure, data, free, once});
  if (!watch) return nullptr;
  bool stopping;
  {
    Lock lock(gMutex);
    startDispatcher();
    if (gPhase == kRunning) {
      watch->id = ++gLastId;
      watch->active = true;
      signal->watches.pushBack(watch.get());
      handle(*signal, Signal::kWatched);
      return watch.release();
    }
    stopping = gPhase == kStopping;
  }
  return stopping ? kStart.fail(ZERR_STATE, "signal dispatcher is stopping")
                  : kStart.wrap("signal dispatcher thread creation failed", ZERR_STATE);
}

bool replaceWatches(zsignal code, Signal::Handling handling) {
  Signal* signal = findSupported(code);
  if (!signal) return false;
  Retired retired;
  Lock lock(gMutex);
  retireAll(*signal, retired);
  handle(*signal, handling);
  return true;
}

// Visits the signal of that code, or every one for NONE.
bool forEach(zsignal code, cstr operation, auto visit) {
  if (code != ZSIGNAL_NONE && !find(code)) return failCode(operation);
  Lock lock(gMutex);
  for (Signal& signal : gSignals) {
    if (code == ZSIGNAL_NONE || code == signal.code) visit(signal);
  }
  return true;
}

}  // namespace
}  // namespace zrt::process

using namespace zrt;
using namespace zrt::process;

zsignalwatch* zrtSignalOn(zsignal code, zsignalproc procedure, ptr data) {
  return subscribe(code, procedure, data, nullptr, false);
}

zsignalwatch* zrtSignalOnOwned(zsignal code, zsignalproc procedure, ptr data,
                               zsignalfreeproc free) {
  return subscribe(code, procedure, data, free, false);
}

zsignalwatch* zrtSignalOnce(zsignal code, zsignalproc procedure, ptr data) {
  return subscribe(code, procedure, data, nullptr, true);
}

zsignalwatch* zrtSignalOnceOwned(zsignal code, zsignalproc procedure, ptr data,
                                 zsignalfreeproc free) {
  return subscribe(code, procedure, data, free, true);
}

zsignalwatch* zrtSignalRef(zsignalwatch* watch) {
  return watch && watch->refs.tryRetain() ? watch : fail(ZERR_ARGUMENT);
}

bool zrtSignalOff(zsignalwatch* watch) {
  if (!watch) return fail(ZERR_ARGUMENT);
  Retired retired;
  Lock lock(gMutex);
  switchOff(watch, retired);
  for (uint64 id = watch->id; gCalling.id == id && !onDispatcher();) gChanged.wait(gMutex);
  return true;
}

void zrtSignalFree(zsignalwatch* watch) {
  if (watch && zrtSignalOff(watch)) release(watch);
}

bool zrtSignalActive(const zsignalwatch* watch) {
  Lock lock(gMutex);
  return watch && watch->active;
}

zsignal zrtSignalCode(const zsignalwatch* watch) { return watch ? watch->code : ZSIGNAL_NONE; }

bool zrtSignalIgnore(zsignal code) { return replaceWatches(code, Signal::kIgnored); }

bool zrtSignalRestore(zsignal code) { return replaceWatches(code, Signal::kUntouched); }

bool zrtSignalRestoreAll(void) {
  for (Signal& signal : gSignals) {
    if (signal.supported) zrtSignalRestore(signal.code);
  }
  return true;
}

bool zrtSignalShutdown(void) {
  {
    Retired retired;
    Lock lock(gMutex);
    if (!onDispatcher()) {
      while (gPhase == kStarting || gPhase == kStopping) gChanged.wait(gMutex);
      for (Signal& signal : gSignals) {
        for (zsignalwatch* watch : signal.watches) retire(signal, watch, retired);
      }
      if (gPhase == kRunning) stopDispatcher();
      for (Signal& signal : gSignals) {
        handle(signal, Signal::kUntouched);
        clear(signal);
      }
      return true;
    }
  }
  return kSignalErrors.fail(ZERR_STATE, ZSIGNAL_ERROR_STATE, "shutdown",
                            "signal dispatcher cannot shut itself down");
}

bool zrtSignalRaise(zsignal code) {
  Signal* signal = findSupported(code);
  if (!signal) return false;
  {
    // Not through the system, which might deliver it only after the last watch has gone.
    Lock lock(gMutex);
    if (signal->handling == Signal::kWatched) notice(code);
    if (signal->handling != Signal::kUntouched) return true;
  }
  return kSignalErrors.check(platform::raiseSignal(code), ZSIGNAL_ERROR_SYSTEM, "raise",
                             "native signal raise failed");
}

uint64 zrtSignalCount(zsignal code) {
  uint64 sum = 0;
  forEach(code, "count", [&](Signal& signal) { sum += signal.total; });
  return sum;
}

bool zrtSignalReceived(zsignal code) { return zrtSignalCount(code) != 0; }

bool zrtSignalClear(zsignal code) { return forEach(code, "clear", clear); }

bool zrtSignalSupported(zsignal code) {
  Signal* signal = find(code);
  return signal && signal->supported;
}

cstr zrtSignalName(zsignal code) {
  Signal* signal = find(code);
  return signal ? signal->name : "UNKNOWN";
}

bool zrtSignalHealthy(void) { return true; }
