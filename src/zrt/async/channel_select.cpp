// Select, of which every send and receive is the form with one case.
//
// A select that has to wait holds the mutexes of all its channels, taken in the order of their
// addresses, whenever it isn't asleep. So nobody can choose one of its offers while it tries its
// own cases, and two selects that match can't miss each other: the later one finds the offers of
// the earlier.
#include <algorithm>

#include "zrt/async/cancel.h"
#include "zrt/async/channel.h"
#include "zrt/core/vector.h"

namespace zrt::async {
namespace {

using Cases = std::span<const zchannelcase>;
using Result = zchannelselectresult;

constexpr Result noChoice(zwaitresult reason) {
  return {reason, ZCHANNEL_SELECT_NONE, ZCHANNEL_ERROR};
}

bool isDone(zchannelresult result) { return result == ZCHANNEL_OK || result == ZCHANNEL_CLOSED; }
bool receives(const zchannelcase& request) { return request.Operation == ZCHANNEL_OP_RECV; }

bool checkCases(const zchannelcase* data, size_t count) {
  constexpr size_t kMaxCases = UINT32_MAX - 2;
  if (count == 0 || count > kMaxCases || !isAlignedArray(data, count)) return fail(ZERR_ARGUMENT);
  const Cases cases(data, count);
  auto inCases = [&](const void* other, size_t size) {
    return zrtMemRangesOverlap(other, size, data, cases.size_bytes());
  };

  // Without a receive these stay as they are, low < high is false, and the second pass skips the
  // outputs.
  uintptr_t low = UINTPTR_MAX, high = 0;  // Around all the outputs.
  for (const zchannelcase& request : cases) {
    if (inCases(request.Channel, sizeof(zchannel))) return fail(ZERR_ARGUMENT);
    if (request.Operation == ZCHANNEL_OP_SEND) continue;
    if (!receives(request) || !isAlignedArray(request.Output, 1) ||
        inCases(request.Output, sizeof(ptr))) {
      return fail(ZERR_ARGUMENT);
    }
    low = std::min(low, reinterpret_cast<uintptr_t>(request.Output));
    high = std::max(high, reinterpret_cast<uintptr_t>(request.Output + 1));
  }

  for (const zchannelcase& request : cases) {
    const Channel* channel = Channel::checked(request.Channel);
    if (!channel) return false;
    auto writesIntoIt = [&](const zchannelcase& other) {
      return receives(other) && channel->overlaps(other.Output, sizeof(ptr));
    };
    // One test of the whole range can spare the test of each output: ten receives from ten
    // channels into neighbouring variables take 10 tests instead of 100. The range may span other
    // memory too, so a hit is only a suspicion that any_of has to confirm.
    bool suspect = low < high && channel->overlaps(reinterpret_cast<void*>(low), high - low);
    if (channel->overlaps(data, cases.size_bytes()) ||
        (suspect && std::any_of(cases.begin(), cases.end(), writesIntoIt))) {
      return fail(ZERR_ARGUMENT);
    }
  }
  return true;
}

// How a call waits.
struct Manner {
  zdeadline deadline;
  zcancel* cancel = nullptr;
  // Null when a thread waits.
  Scheduled* coroutine = nullptr;
  // Set by transfer alone, so a coroutine's send or receive queues among the selects although it
  // has one case.
  bool plain = false;

  // OK while the call should go on waiting.
  zwaitresult verdict() const {
    if (zrtCancelRequested(cancel)) return ZWAIT_CANCELLED;
    return zrtDeadlineExpired(deadline) ? ZWAIT_TIMEOUT : ZWAIT_OK;
  }
};

// One call, from the first try to its result. Offers are made, and all the mutexes taken together,
// only if no case was ready and the verdict allows a wait.
class Select {
 public:
  Select(Cases cases, const Manner& manner) : cases_(cases), manner_(manner) {
    // Shared by all selects of the process. Each takes the next count, so a case that is always
    // ready can't starve the others: with two cases, counts 6 and 7 start at 0 and 1. Nothing else
    // is ordered by the counter, so relaxed is enough.
    static constinit std::atomic<uint32> rotation;
    if (cases.size() > 1) first_ = rotation.fetch_add(1, std::memory_order_relaxed) % cases.size();
  }

  Result run() {
    // Other threads can act between one channel and the next, so finding nothing here proves
    // nothing. The call to wait tries again under all the mutexes before it sleeps.
    Result result = tryEach([](Channel* channel, const zchannelcase& request) {
      Lock lock(channel->mutex);
      return channel->attempt(request);
    });
    if (result.Wait == ZWAIT_OK) return result;
    // Comes after the try, so a ready case goes through even with an expired deadline or a
    // cancelled token.
    if (zwaitresult reason = manner_.verdict()) return noChoice(reason);

    // Up to eight cases do without the heap. Both arrays live until wait returns, as the channels'
    // queues link the offers themselves. If the allocation fails, no offer has been entered and
    // there is nothing to undo.
    Offer few[8];
    Vector<Offer> many;
    if (cases_.size() > std::size(few) && !many.resize(cases_.size())) return noChoice(ZWAIT_ERROR);
    offers_ = {many.empty() ? few : many.data(), cases_.size()};
    return wait();
  }

 private:
  template <class Attempt>
  Result tryEach(Attempt attempt) {
    // Goes once round from first_: three cases starting at 2 are tried as 2, 0, 1.
    for (size_t tried = 0, i = first_; tried < cases_.size(); ++tried) {
      zchannelresult result = attempt(reinterpret_cast<Channel*>(cases_[i].Channel), cases_[i]);
      if (isDone(result)) return {ZWAIT_OK, i, result};
      if (++i == cases_.size()) i = 0;
    }
    return noChoice(ZWAIT_TIMEOUT);
  }

  Result wait() {
    // The address of the wait itself serves as a thread's runner, as it equals no other;
    // coroutines share that of their scheduler.
    ChannelWait wait{Waiter(manner_.coroutine), &wait, manner_.plain};
    if (manner_.coroutine) wait.runner = zrtCoSchedCurrent();
    // Declared after the wait that its callback uses, so it ends first. A request that came before
    // it is still noticed, because tryAndSleep asks for the verdict before sleeping.
    OnCancel wake(manner_.cancel, [&] { wait.waiter.notify(); });
    if (wake.failed()) return noChoice(ZWAIT_ERROR);

    // The index is noted before the sort, so a result names the case by its place in the caller's
    // array.
    for (size_t i = 0; i < cases_.size(); ++i) offers_[i] = {{}, &wait, i, cases_[i]};
    auto before = [](const Offer& a, const Offer& b) { return a.channel() < b.channel(); };
    // Selects over x, y and over y, x thus lock in the same order and can't deadlock. Offers of
    // one channel also end up side by side, which forEachMutex needs. From here on the offers must
    // not move, for renew puts them into queues.
    std::sort(offers_.begin(), offers_.end(), before);

    forEachMutex(&Mutex::lock);
    for (Offer& offer : offers_) offer.channel()->enter();
    Result result = tryAndSleep(wait);
    // The offers end with this call, so they leave while the mutexes are still held. Without a
    // choice the index is ZCHANNEL_SELECT_NONE, and each leaves as not chosen.
    for (Offer& offer : offers_) offer.channel()->leave(&offer, offer.index == result.Index);
    forEachMutex(&Mutex::unlock);
    return result;
  }

  // A choice that somebody else made stands, whatever ended the sleep: the item has moved.
  Result tryAndSleep(ChannelWait& wait) {
    for (;;) {
      Result result = tryEach([&](Channel* channel, const zchannelcase& request) {
        // Passing the wait keeps a select that both sends to and receives from one channel from
        // meeting itself.
        return channel->attempt(request, &wait);
      });
      if (result.Wait == ZWAIT_OK) return result;
      if (zwaitresult reason = manner_.verdict()) return noChoice(reason);

      // The mutexes have been held since the try, so nothing can become ready unseen before the
      // offers are in place. An offer still queued from an earlier round is left as it is.
      for (Offer& offer : offers_) offer.channel()->renew(&offer);
      forEachMutex(&Mutex::unlock);
      zwaitresult slept = wait.waiter.wait(manner_.deadline);
      forEachMutex(&Mutex::lock);
      if (wait.chosen != ZCHANNEL_SELECT_NONE) return {ZWAIT_OK, wait.chosen, ZCHANNEL_OK};
      // A timeout isn't returned here: the loop tries once more, so an item that came just at the
      // deadline is taken, and otherwise the verdict ends the call.
      if (slept == ZWAIT_CANCELLED || slept == ZWAIT_ERROR) return noChoice(slept);
    }
  }

  void forEachMutex(void (Mutex::*operation)()) {
    const Channel* previous = nullptr;
    for (Offer& offer : offers_) {
      // With offers for x, x and y this locks x once and y once. It relies on the sort.
      if (offer.channel() != previous) (offer.channel()->mutex.*operation)();
      previous = offer.channel();
    }
  }

  const Cases cases_;
  const Manner manner_;
  size_t first_ = 0;
  std::span<Offer> offers_;  // By the address of their channel.
};

Result select(const zchannelcase* cases, size_t count, const Manner& manner) {
  return checkCases(cases, count) ? Select({cases, count}, manner).run() : noChoice(ZWAIT_ERROR);
}

// A closed channel comes as Wait OK with Result CLOSED. The one-case calls fold this into
// ZWAIT_CLOSED, while a timeout passes through as it is.
zwaitresult asWaitResult(const Result& result) {
  return result.Result == ZCHANNEL_CLOSED ? ZWAIT_CLOSED : result.Wait;
}

// A thread's send or receive, which clears its output first.
Result transfer(const zchannelcase& request, zdeadline deadline, zcancel* cancel) {
  const Channel* channel = Channel::checked(request.Channel);
  if (!channel) return noChoice(ZWAIT_ERROR);
  if (receives(request)) {
    // Checked before the output is cleared, so that the null isn't written into the channel's
    // record or ring.
    if (!isAlignedArray(request.Output, 1) || channel->overlaps(request.Output, sizeof(ptr))) {
      return fail(ZERR_ARGUMENT).as(noChoice(ZWAIT_ERROR));
    }
    *request.Output = nullptr;
  }
  return Select({&request, 1}, {deadline, cancel, nullptr, true}).run();
}

// A try is a transfer whose deadline has already passed. Its timeout becomes FULL or EMPTY; a
// failure already carries ZCHANNEL_ERROR as its result.
zchannelresult tryTransfer(const zchannelcase& request, zchannelresult otherwise) {
  Result result = transfer(request, 0, nullptr);
  return result.Wait == ZWAIT_TIMEOUT ? otherwise : result.Result;
}

// Goes through select and so, unlike transfer, doesn't clear the output first.
zwaitresult awaitOne(const zchannelcase& request, zdeadline deadline) {
  return asWaitResult(zrtChannelSelectAwaitUntil(&request, 1, deadline));
}

}  // namespace
}  // namespace zrt::async

using namespace zrt;
using namespace zrt::async;

zchannelcase zrtChannelCaseSend(zchannel* channel, ptr item) {
  return {channel, ZCHANNEL_OP_SEND, item, nullptr};
}

zchannelcase zrtChannelCaseRecv(zchannel* channel, ptr* item) {
  return {channel, ZCHANNEL_OP_RECV, nullptr, item};
}

Result zrtChannelSelectTry(const zchannelcase* cases, size_t count) {
  return select(cases, count, {0});
}

Result zrtChannelSelect(const zchannelcase* cases, size_t count) {
  return select(cases, count, {ZRT_DEADLINE_NEVER});
}

Result zrtChannelSelectFor(const zchannelcase* cases, size_t count, uint64 timeout) {
  return select(cases, count, {zrtDeadlineAfter(timeout)});
}

Result zrtChannelSelectUntil(const zchannelcase* cases, size_t count, zdeadline deadline) {
  return select(cases, count, {deadline});
}

Result zrtChannelSelectUntilCancel(const zchannelcase* cases, size_t count, zdeadline deadline,
                                   zcancel* cancel) {
  return select(cases, count, {deadline, cancel});
}

Result zrtChannelSelectAwait(const zchannelcase* cases, size_t count) {
  return zrtChannelSelectAwaitUntil(cases, count, ZRT_DEADLINE_NEVER);
}

Result zrtChannelSelectAwaitFor(const zchannelcase* cases, size_t count, uint64 timeout) {
  return zrtChannelSelectAwaitUntil(cases, count, zrtDeadlineAfter(timeout));
}

// Outside a coroutine this fails before the cases are looked at. It passes no token, since
// cancelling the coroutine itself ends the sleep with CANCELLED.
Result zrtChannelSelectAwaitUntil(const zchannelcase* cases, size_t count, zdeadline deadline) {
  Scheduled* self = runningScheduled();
  return self ? select(cases, count, {deadline, nullptr, self}) : noChoice(ZWAIT_ERROR);
}

zchannelresult zrtChannelTrySend(zchannel* channel, ptr item) {
  return tryTransfer(zrtChannelCaseSend(channel, item), ZCHANNEL_FULL);
}

zwaitresult zrtChannelSend(zchannel* channel, ptr item) {
  return zrtChannelSendUntilCancel(channel, item, ZRT_DEADLINE_NEVER, nullptr);
}

// The timeout becomes a fixed deadline once, so being woken for nothing doesn't lengthen the wait.
zwaitresult zrtChannelSendFor(zchannel* channel, ptr item, uint64 timeout) {
  return zrtChannelSendUntilCancel(channel, item, zrtDeadlineAfter(timeout), nullptr);
}

zwaitresult zrtChannelSendUntil(zchannel* channel, ptr item, zdeadline deadline) {
  return zrtChannelSendUntilCancel(channel, item, deadline, nullptr);
}

zwaitresult zrtChannelSendCancel(zchannel* channel, ptr item, zcancel* cancel) {
  return zrtChannelSendUntilCancel(channel, item, ZRT_DEADLINE_NEVER, cancel);
}

zwaitresult zrtChannelSendForCancel(zchannel* channel, ptr item, uint64 timeout, zcancel* cancel) {
  return zrtChannelSendUntilCancel(channel, item, zrtDeadlineAfter(timeout), cancel);
}

zwaitresult zrtChannelSendUntilCancel(zchannel* channel, ptr item, zdeadline deadline,
                                      zcancel* cancel) {
  return asWaitResult(transfer(zrtChannelCaseSend(channel, item), deadline, cancel));
}

zwaitresult zrtChannelSendAwait(zchannel* channel, ptr item) {
  return awaitOne(zrtChannelCaseSend(channel, item), ZRT_DEADLINE_NEVER);
}

zwaitresult zrtChannelSendAwaitFor(zchannel* channel, ptr item, uint64 timeout) {
  return awaitOne(zrtChannelCaseSend(channel, item), zrtDeadlineAfter(timeout));
}

zwaitresult zrtChannelSendAwaitUntil(zchannel* channel, ptr item, zdeadline deadline) {
  return awaitOne(zrtChannelCaseSend(channel, item), deadline);
}

zchannelresult zrtChannelTryRecv(zchannel* channel, ptr* item) {
  return tryTransfer(zrtChannelCaseRecv(channel, item), ZCHANNEL_EMPTY);
}

zwaitresult zrtChannelRecv(zchannel* channel, ptr* item) {
  return zrtChannelRecvUntilCancel(channel, item, ZRT_DEADLINE_NEVER, nullptr);
}

zwaitresult zrtChannelRecvFor(zchannel* channel, ptr* item, uint64 timeout) {
  return zrtChannelRecvUntilCancel(channel, item, zrtDeadlineAfter(timeout), nullptr);
}

zwaitresult zrtChannelRecvUntil(zchannel* channel, ptr* item, zdeadline deadline) {
  return zrtChannelRecvUntilCancel(channel, item, deadline, nullptr);
}

zwaitresult zrtChannelRecvCancel(zchannel* channel, ptr* item, zcancel* cancel) {
  return zrtChannelRecvUntilCancel(channel, item, ZRT_DEADLINE_NEVER, cancel);
}

zwaitresult zrtChannelRecvForCancel(zchannel* channel, ptr* item, uint64 timeout, zcancel* cancel) {
  return zrtChannelRecvUntilCancel(channel, item, zrtDeadlineAfter(timeout), cancel);
}

zwaitresult zrtChannelRecvUntilCancel(zchannel* channel, ptr* item, zdeadline deadline,
                                      zcancel* cancel) {
  return asWaitResult(transfer(zrtChannelCaseRecv(channel, item), deadline, cancel));
}

zwaitresult zrtChannelRecvAwait(zchannel* channel, ptr* item) {
  return awaitOne(zrtChannelCaseRecv(channel, item), ZRT_DEADLINE_NEVER);
}

zwaitresult zrtChannelRecvAwaitFor(zchannel* channel, ptr* item, uint64 timeout) {
  return awaitOne(zrtChannelCaseRecv(channel, item), zrtDeadlineAfter(timeout));
}

zwaitresult zrtChannelRecvAwaitUntil(zchannel* channel, ptr* item, zdeadline deadline) {
  return awaitOne(zrtChannelCaseRecv(channel, item), deadline);
}
