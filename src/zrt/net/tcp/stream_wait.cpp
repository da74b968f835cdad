// Futures that wait for a stream. Their conditions are looked at in the stream's turns, or, once it
// is CLOSED and nothing changes any more, by whoever asks.
#include "zrt/net/buffer.h"
#include "zrt/net/future_wait.h"
#include "zrt/net/tcp/stream.h"

using namespace zrt;
using namespace zrt::net;

namespace {

constexpr Call kWaitAvailable{kNetErrors, ZNET_ERROR_STREAM_READ, "wait-stream-available"};

// By znetstreamwait.
constexpr zneterror kWaitCodes[] = {ZNET_ERROR_STREAM_CONNECT, ZNET_ERROR_STREAM_READ,
                                    ZNET_ERROR_STREAM_WRITE, ZNET_ERROR_STREAM_WRITE,
                                    ZNET_ERROR_STREAM_CLOSE};

}  // namespace

// The waiter is prepared before the lock is taken and moved into the queue only if the stream is
// not CLOSED. If no Read callback stands in the way, a waiter left over afterwards thus means that
// the stream has closed.
zfuture* znetstream::wait(const StreamWish& wish) {
  async::FuturePtr future;
  Owned<Waits::Waiter> waiter = waits_.prepare(wish, &future);
  if (!waiter) return nullptr;
  bool pushes;
  {
    // Covers the check and the add, so that other users of this mutex can't act between them.
    Lock lock(waits_.mutex);
    pushes = wish.kind == ZNET_STREAM_WAIT_READ && events_.Read;
    if (!pushes && state_ != ZNET_STREAM_CLOSED) waits_.add(std::move(waiter));
  }
  if (pushes) {
    return kNetErrors.fail(ZERR_STATE, ZNET_ERROR_STREAM_READ, "wait-stream",
                           "read waits require a stream without a Read callback");
  }
  // In the CLOSED state the answer is final and this thread can give it. Otherwise a turn is
  // scheduled, since the condition may hold already and no later event need come to reveal it.
  waiter ? settle(*waiter, decide(wish)) : schedule();
  return future.release();
}

// A condition that holds wins over being too late: a read wait resolves in a CLOSING stream that
// still has enough bytes buffered.
zfuturestate znetstream::decide(const StreamWish& wish) const {
  bool closing = state_ >= ZNET_STREAM_CLOSING, closed = state_ == ZNET_STREAM_CLOSED;
  bool broken = closing && result_ != ZNET_RESULT_OK;
  // Whether the condition holds, and whether it is too late for it. A close or abort that has only
  // been requested so far makes it neither, until the next round.
  bool holds = false, over = closing;
  switch (wish.kind) {
    case ZNET_STREAM_WAIT_OPEN:
      holds = state_ == ZNET_STREAM_OPEN;
      break;
    case ZNET_STREAM_WAIT_READ:
      holds = !closed && buffered_ >= wish.minimum;
      // After the peer's end no bytes will be added. With 3 buffered, a wish for 5 is over.
      over = closing || readEnded_;
      break;
    case ZNET_STREAM_WAIT_WRITE: {
      size_t queued = output_.queued();
      over = closing || (requested(kShutdown) && !requested(kClose));
      // Between the two marks the answer depends on the past. With marks of 4 and 10 and 7 bytes
      // queued, the stream is writable while filling up, but not while draining after back
      // pressure.
      holds =
          state_ == ZNET_STREAM_OPEN && takesSends() &&
          (queued <= config_.WriteLowWater || (!backpressured_ && queued < config_.WriteHighWater));
      break;
    }
    case ZNET_STREAM_WAIT_DRAIN:
      // An orderly close in progress leaves this wait pending, because the queued output is still
      // going out; only a failed one ends it.
      holds = !broken && (closed || (output_.queued() == 0 && !requested(kAbort)));
      over = broken;
      break;
    case ZNET_STREAM_WAIT_CLOSE:
      holds = closed && !broken;
      over = closed;
      break;
  }
  if (holds) return ZFUTURE_RESOLVED;
  return over ? stateAfterClose(result_) : ZFUTURE_PENDING;
}

// Completes the oldest wait that is decided, if there is one.
bool znetstream::settleOne() {
  auto [waiter, state] = waits_.takeDecided([&](const StreamWish& wish) { return decide(wish); });
  if (waiter) settle(*waiter, state);
  return waiter != nullptr;
}

void znetstream::settle(const Waits::Waiter& waiter, zfuturestate state) {
  // Only receives set take, and to something other than 0. Their bytes leave the input here, when
  // the future is settled, so a receive that is cancelled earlier has taken none.
  if (state == ZFUTURE_RESOLVED && waiter.wish.take) {
    return deliver(waiter.promise.get(), waiter.wish.take);
  }
  settlePromise(waiter.promise.get(), state, error_.get());
}

void znetstream::deliver(zpromise* promise, size_t most) {
  // Allocated before anything is consumed: if that fails, the promise is rejected and the bytes
  // stay for the next reader.
  znetbytes* received = newBytes(std::min(most, input_.Size));
  if (!received) {
    zrtPromiseReject(promise, ErrorPtr(zrtTakeError()).get());
    return;
  }
  consume(zrtNetBufPeek(&input_, 0, received->data(), received->size));
  resolveWith<zrtNetBytesDestroy>(promise, received);
}

zfuture* zrtNetStreamWaitAsync(znetstream* stream, znetstreamwait kind) {
  // The cast turns a negative kind into a large number, so one comparison checks both ends.
  if (!stream || static_cast<uint32>(kind) > ZNET_STREAM_WAIT_CLOSE) return fail(ZERR_ARGUMENT);
  return stream->wait({kind, 1});
}

zfuture* zrtNetStreamWaitAvailableAsync(znetstream* stream, size_t minimum) {
  if (!stream) return fail(ZERR_ARGUMENT);
  // Receiving stops at ReadLimit, so a larger minimum could not be met and the future would stay
  // pending.
  if (minimum > stream->config().ReadLimit) {
    return kWaitAvailable.fail(ZERR_RANGE, "minimum readable bytes exceed the TCP receive limit");
  }
  return stream->wait({ZNET_STREAM_WAIT_READ, minimum});
}

zfuture* zrtNetStreamRecvAsync(znetstream* stream, size_t maxBytes) {
  if (!stream) return fail(ZERR_ARGUMENT);
  // A maxBytes of 0 means no limit. It must not be passed on as 0, which would make this a plain
  // wait that delivers no bytes.
  return stream->wait({ZNET_STREAM_WAIT_READ, 1, maxBytes ? maxBytes : SIZE_MAX});
}

bool zrtNetStreamWait(znetstream* stream, znetstreamwait kind, zdeadline deadline,
                      zcancel* cancel) {
  async::FuturePtr future(zrtNetStreamWaitAsync(stream, kind));
  // A null stream or an unknown kind gives no future. Testing that first keeps both from being
  // used in the call and the table lookup.
  return future &&
         await(future, stream->worker(), deadline, cancel,
               {kNetErrors, kWaitCodes[kind], "wait-stream"}, "TCP stream wait did not complete");
}

bool zrtNetStreamWaitAvailable(znetstream* stream, size_t minimum, zdeadline deadline,
                               zcancel* cancel) {
  async::FuturePtr future(zrtNetStreamWaitAvailableAsync(stream, minimum));
  return await(future, zrtNetStreamWorker(stream), deadline, cancel, kWaitAvailable,
               "TCP stream readable byte wait did not complete");
}

znetbytes* zrtNetStreamRecv(znetstream* stream, size_t maxBytes, zdeadline deadline,
                            zcancel* cancel) {
  async::FuturePtr future(zrtNetStreamRecvAsync(stream, maxBytes));
  if (!await(future, zrtNetStreamWorker(stream), deadline, cancel,
             {kNetErrors, ZNET_ERROR_STREAM_READ, "receive-stream"},
             "TCP stream receive did not complete")) {
    return nullptr;
  }
  // The future owns its value and dies on return, so the caller gets a reference of its own to
  // destroy.
  return zrtNetBytesRef(static_cast<znetbytes*>(zrtFutureValue(future.get())));
}
