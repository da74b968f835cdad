// A coroutine switch beside Boost.Context's own, and what the scheduler and channels add to it.
#include "zrt/coroutine.h"

#include <boost/context/detail/fcontext.hpp>
#include <cstdio>

#include "measure.h"
#include "zrt/channel.h"

namespace {

constexpr int kRounds = 1'000'000;

template <class Work>
double report(const char* what, int operations, Work work) {
  double nanoseconds = bench::bestSeconds(work) * 1e9 / operations;
  std::printf("%-46s %8.1f ns\n", what, nanoseconds);
  return nanoseconds;
}

ptr yieldOften(ptr) {
  for (int i = 0; i < kRounds; ++i) zrtCoYield();
  return nullptr;
}

void resumeToTheEnd(zcoroproc body) {
  zcoro* coroutine = zrtCoCreate(body, nullptr, nullptr);
  while (zrtCoState(coroutine) != ZCORO_DONE) zrtCoResume(coroutine);
  zrtCoDestroy(coroutine);
}

// The bare jump, with nothing around it.
void switchWithBoost() {
  using namespace boost::context::detail;
  static char stack[64 << 10];
  fcontext_t other = make_fcontext(std::end(stack), sizeof stack, [](transfer_t host) {
    for (;;) host = jump_fcontext(host.fctx, nullptr);
  });
  for (int i = 0; i < kRounds; ++i) other = jump_fcontext(other, nullptr).fctx;
}

ptr sendAll(ptr data) {
  zchannel* channel = static_cast<zchannel*>(data);
  for (int i = 0; i < kRounds; ++i) zrtChannelSendAwait(channel, nullptr);
  zrtChannelClose(channel);
  return nullptr;
}

ptr receiveAll(ptr channel) {
  ptr item;
  while (zrtChannelRecvAwait(static_cast<zchannel*>(channel), &item) == ZWAIT_OK) continue;
  return nullptr;
}

void passItems(zcosched* scheduler, size_t capacity, int receivers) {
  zchannel* channel = zrtChannelCreate(capacity);
  for (int i = 0; i < receivers; ++i) zrtCoGo(scheduler, receiveAll, channel, nullptr);
  zrtCoGo(scheduler, sendAll, channel, nullptr);
  zrtCoSchedRun(scheduler);
  zrtChannelDestroy(channel);
}

}  // namespace

int main() {
  double peer = report("Boost.Context: one switch", 2 * kRounds, switchWithBoost);
  double own =
      report("resume or yield: one switch", 2 * kRounds, [] { resumeToTheEnd(yieldOften); });
  std::printf("%-46s %8.2f\n", "ratio", own / peer);

  report("create, run and destroy", kRounds, [] {
    for (int i = 0; i < kRounds; ++i) resumeToTheEnd([](ptr data) { return data; });
  });
  zcosched* scheduler = zrtCoSchedCreate();
  report("a turn in the scheduler", kRounds, [&] {
    zrtCoGo(scheduler, yieldOften, nullptr, nullptr);
    zrtCoSchedRun(scheduler);
  });
  report("an item, no capacity", kRounds, [&] { passItems(scheduler, 0, 1); });
  report("an item, capacity 64", kRounds, [&] { passItems(scheduler, 64, 1); });
  report("an item, capacity 1", kRounds, [&] { passItems(scheduler, 1, 1); });
  report("an item, capacity 1, 1000 receivers", kRounds, [&] { passItems(scheduler, 1, 1000); });
  zrtCoSchedDestroy(scheduler);
}
