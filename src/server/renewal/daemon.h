// The thread that keeps the certificates of the "acme" groups fresh. It has an engine of its own,
// so it never occupies a worker of the servers, and it reaches those as a script would.
//
// The main thread calls these, in this order, but for the two that belong to a reload.
#pragma once

#include "server/config/config.h"

namespace cvn::acme_daemon {

// Before the servers are assembled, so that their hosts may start with stand-ins.
void prepare(Config& config);
// Once they run. A failure is printed, and they go on without the daemon.
void start(Config& config);
// Before a reload builds its servers, so that this explains a refusal, too. Says that a change
// takes a restart, unless the last reload brought it, or it leads back to the settings of the
// start.
void compareSettings(const Config& running, const Config& wanted);
// After a reload: checks at once if that has given a host a stand-in. A check that ran before the
// host did has passed its certificate over. From any thread.
void replaceStandIns();
// Waits 15 seconds for a check that is under way.
void stop();
// Whether the thread has outlasted `stop`. The process must then end without its destructors.
bool lingers();

// From a moment of the local day to the next check; a whole day if that is this very second.
uint32 secondsUntilDailyCheck(const AcmeSettings& acme, uint32 secondOfDay);

// Before a check that can't wait for the regular one: ten minutes, and then twice the last pause.
uint64 pauseBeforeRetry(uint64 last, uint64 untilCheck);

}  // namespace cvn::acme_daemon
