// A continuation is one record with a watch on its source. The watch's notification runs the
// procedure, and its release frees the record.
#include "zrt/async/future_core.h"

namespace zrt::async {
namespace {

// Pending can stand for any state because a source that has a result is no longer pending.
constexpr zfuturestate kAnyState = ZFUTURE_PENDING;

// What the caller asked for.
struct Request {
  zfuturestate only;  // The state in which `procedure` runs.
  // The entry points below fill this record by position, so the order of the fields matters. They
  // set either `procedure` or `finally`, and attach() refuses a request with neither.
  zfuturecontinueproc procedure = nullptr;
  zfuturefinallyproc finally = nullptr;
  ptr data = nullptr;
  zfuturefreeproc destroy = nullptr;
  ptr context = nullptr;
  bool cancelsSource = false;
};

struct Continuation {
  Request request;
  FuturePtr source;
  PromisePtr output;
  CancelWatchPtr cancelWatch;
  // Part of the record, so the record must stay at its address until release() is called.
  zfuturewatch watch;
};

// Settles the output from the ended source. In order: the finally procedure, a cancelled output,
// forwarding, and last the caller's procedure.
void completeOutput(const Request& request, zfuture* source, zpromise* output) {
  zfutureresult input;
  // Without a result nothing is settled here, and run() then drops the promise.
  if (!zrtFutureResult(source, &input)) return;
  // Comes before the test for cancellation, so that it runs even when the output has been
  // cancelled.
  if (request.finally) request.finally(&input, request.data);
  // A cancelled output ends as cancelled whatever the source brought, and `procedure` isn't
  // called.
  if (zrtCancelRequested(producerToken(output))) {
    zrtPromiseCancel(output);
  } else if (request.finally || (request.only != kAnyState && request.only != input.State)) {
    // For example, a request for ZFUTURE_RESOLVED whose source failed passes the failure on. A
    // finally request always passes on its source's outcome.
    zrtPromiseForward(output, source);
  } else {
    // The procedure may settle the output now or take a reference to the promise and settle it
    // later.
    request.procedure(&input, output, request.data);
  }
}

void run(ptr data) {
  auto* self = static_cast<Continuation*>(data);
  completeOutput(self->request, self->source.get(), self->output.get());
  // Gives up the record's promise. If the procedure neither settled nor kept it, the output
  // closes.
  self->output.reset();
}

void release(ptr data) {
  // Takes the record back from the watch; it is deleted on return, after the caller's `destroy`.
  Owned<Continuation> self(static_cast<Continuation*>(data));
  // The cancel callback uses the source without a reference of its own, so its watch goes while
  // the record still holds the source.
  self->cancelWatch.reset();
  if (self->request.destroy) self->request.destroy(self->request.data, self->request.context);
}

// Until the record is handed to the watch, a failure returns null without calling `destroy`, so
// the data remains the caller's.
zfuture* attach(zfuture* source, const Request& request) {
  if (!source || !(request.procedure || request.finally)) return fail(ZERR_ARGUMENT);
  MutationScope scope;
  FuturePtr held(zrtFutureRef(source));
  FuturePair output;
  if (!held || !output.create()) return nullptr;
  Owned<Continuation> self(new (onHeap())
                               Continuation{request, std::move(held), std::move(output.promise)});
  if (!self) return nullptr;
  if (request.cancelsSource) {
    auto cancel = [](ptr future) { zrtFutureCancel(static_cast<zfuture*>(future)); };
    // The callback gets the bare source pointer, which `held`, now in the record, keeps valid.
    self->cancelWatch.reset(zrtCancelWatch(producerToken(self->output.get()), cancel, source));
    if (!self->cancelWatch) return nullptr;
  }
  Continuation* continuation = self.release();
  // A source that has already ended runs and frees the record within this call, so neither may be
  // touched afterwards. The output's future is held separately for that reason.
  watchOrRun(source, &continuation->watch, run, release, continuation);
  return output.future.release();
}

// An owned request must say how to free its data. The plain variants leave `destroy` null, and
// release() then leaves the data alone.
zfuture* attachOwned(zfuture* source, const Request& request) {
  if (!request.destroy) return fail(ZERR_ARGUMENT);
  return attach(source, request);
}

}  // namespace
}  // namespace zrt::async

using namespace zrt;
using namespace zrt::async;

zfuture* zrtFutureContinue(zfuture* source, zfuturecontinueproc procedure, ptr data) {
  return attach(source, {kAnyState, procedure, nullptr, data});
}

zfuture* zrtFutureThen(zfuture* source, zfuturecontinueproc procedure, ptr data) {
  return attach(source, {ZFUTURE_RESOLVED, procedure, nullptr, data});
}

zfuture* zrtFutureCatch(zfuture* source, zfuturecontinueproc procedure, ptr data) {
  // Only a failure reaches the procedure; a cancelled or closed source is forwarded like a
  // resolved one.
  return attach(source, {ZFUTURE_FAILED, procedure, nullptr, data});
}

zfuture* zrtFutureFinally(zfuture* source, zfuturefinallyproc procedure, ptr data) {
  return attach(source, {kAnyState, nullptr, procedure, data});
}

zfuture* zrtFutureContinueOwned(zfuture* source, zfuturecontinueproc procedure, ptr data,
                                zfuturefreeproc destroy, ptr context) {
  return attachOwned(source, {kAnyState, procedure, nullptr, data, destroy, context});
}

zfuture* zrtFutureThenOwned(zfuture* source, zfuturecontinueproc procedure, ptr data,
                            zfuturefreeproc destroy, ptr context) {
  return attachOwned(source, {ZFUTURE_RESOLVED, procedure, nullptr, data, destroy, context});
}

zfuture* zrtFutureCatchOwned(zfuture* source, zfuturecontinueproc procedure, ptr data,
                             zfuturefreeproc destroy, ptr context) {
  return attachOwned(source, {ZFUTURE_FAILED, procedure, nullptr, data, destroy, context});
}

zfuture* zrtFutureFinallyOwned(zfuture* source, zfuturefinallyproc procedure, ptr data,
                               zfuturefreeproc destroy, ptr context) {
  return attachOwned(source, {kAnyState, nullptr, procedure, data, destroy, context});
}

zfuture* zrtFutureContinueOwnedCancelSource(zfuture* source, zfuturecontinueproc procedure,
                                            ptr data, zfuturefreeproc destroy, ptr context) {
  // The last value sets `cancelsSource`: cancelling the output then asks the source to cancel too,
  // instead of merely waiting for it to end.
  return attachOwned(source, {kAnyState, procedure, nullptr, data, destroy, context, true});
}

zfuture* zrtFutureThenOwnedCancelSource(zfuture* source, zfuturecontinueproc procedure, ptr data,
                                        zfuturefreeproc destroy, ptr context) {
  return attachOwned(source, {ZFUTURE_RESOLVED, procedure, nullptr, data, destroy, context, true});
}
