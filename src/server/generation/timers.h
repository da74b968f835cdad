// The timers that one generation's scripts have started (cvnTimerAfter).
//
// A timer that falls due before its generation is published is parked, and runs after that: a
// worker never waits for a publication, since ServiceInit may be waiting for that very worker.
//
// The engine knows a timer only by its id. Whoever takes the record out of the table owns it, so a
// cancellation works at once, even if the engine's own timer can't be reached and fires in vain.
#pragma once

#include "server/generation/holders.h"
#include "server/script/script.h"
#include "zrt/core/linked_list.h"
#include "zrt/core/lock.h"
#include "zrt/net_engine.h"

namespace cvn {

extern zrt::Mutex gTimersMutex;  // One for all timers of the process.

class Timers {
 public:
  explicit Timers(Generation& generation);

  // All of these from any thread. 0 once closed.
  uint64 start(ScriptRef script, uint32 milliseconds, CVN_TimerProc procedure, ptr data);
  static bool cancel(uint64 id);

  // Lets them fire.
  void open();
  // Cancels them all, and refuses new ones.
  void close();

 private:
  struct Timer {
    Use use;  // Before the script, which must go first.
    ScriptRef script;
    CVN_TimerProc procedure;
    ptr data;
    uint64 id = 0, engineId = 0;
    bool parked = false;
    zrt::Link<Timer> link;
  };
  using List = zrt::LinkedList<Timer, &Timer::link>;

  static Timer* find(uint64 id) REQUIRES(gTimersMutex);
  static zrt::Owned<Timer> take(Timer* timer) REQUIRES(gTimersMutex);
  static void run(zrt::Owned<Timer> timer);
  static void onDue(znetworker*, uint64, znetresult result, ptr id);
  static void runParked(znetworker*, ptr generation);

  Generation& generation_;
  enum { kUnpublished, kOpen, kClosed } state_ GUARDED_BY(gTimersMutex) = kUnpublished;
  List pending_ GUARDED_BY(gTimersMutex), parked_ GUARDED_BY(gTimersMutex);
  znetpost post_;
};

}  // namespace cvn
