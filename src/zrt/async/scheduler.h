// What the rest of this folder needs of the coroutine scheduler.
#pragma once

#include "zrt/coroutine.h"

namespace zrt::async {

// A coroutine together with its place in a scheduler.
struct Scheduled;

bool isOwnThread(const zcosched* scheduler);

// The running coroutine, if it has a scheduler. Otherwise null with the STATE error.
Scheduled* runningScheduled();

// Ends the coroutine's park, or else its next one, as zrtCoWake does, but can be withdrawn. Any
// thread may nudge; only the coroutine itself withdraws.
void nudge(Scheduled* coroutine);
void withdrawNudge(Scheduled* coroutine);

// zrtCoResume and zrtCoDestroy, after their checks.
bool resumeOutOfTurn(Scheduled* coroutine);
void destroyScheduled(Scheduled* coroutine);

}  // namespace zrt::async
