// The message rules for callers who bring their own state.
#include "zrt/websocket/frame.h"
#include "zrt/websocket/message.h"

using namespace zrt;
using namespace zrt::websocket;

namespace {

constexpr cstr kNotInitialized = "WebSocket message state is not initialized";

// The RSV masks stay zero, so no reserved bit is admitted until a caller who negotiated an
// extension allows it.
constexpr zwsmessageconfig defaultsFor(size_t maxSize) {
  return {.MaxSize = maxSize, .ValidateText = true};
}

void initConfig(zwsmessageconfig* config, size_t maxSize) {
  initRecord(Call{kMessageErrors, "config-init"}, config, defaultsFor(maxSize),
             "WebSocket message configuration range is invalid");
}

bool isValid(const zwsmessageconfig& config) {
  return !((config.FirstRsv | config.ContinuationRsv | config.ControlRsv) & ~kRsvFlags);
}

bool isInitialized(const zwsmessagestate& state) {
  return state.Initialized && isValid(state.Config);
}

// One exported step. It works on a copy of the caller's state, and reports to the caller's record.
class PublicStep {
 public:
  // The calls go in the order load(), requireTurn(), commit(), and stop at the first false. `call`
  // is kept by reference and must outlive the step.
  PublicStep(const Call& call, zwsmessagestate* target, zwsmessageerrorinfo* error)
      : call_(call), target_(target), error_(error) {}

  // `inputs` and `output` are the arguments besides the two records.
  bool load(Arguments inputs, Argument output, cstr refusal) {
    Argument error = Argument::optional(error_);
    if (areUsable(inputs, {target_, output, error})) {
      state = loadUnaligned(target_);
      return true;
    }
    // The error record is written only if it is usable and overlaps none of the other arguments.
    // Otherwise the report would overwrite one of them.
    auto clashes = [&](const Argument& other) { return other.overlaps(error); };
    bool writable = error.valid() && std::ranges::none_of(inputs, clashes) && !clashes(target_);
    if (writable && !clashes(output)) report({ZWS_MESSAGE_ERROR_ARGUMENT, 0, ZRT_NPOS});
    return call_.refuse(refusal);
  }

  bool requireTurn(bool inFrame, cstr message) {
    // A call out of turn is reported but leaves the caller's state as it was, so a frame in
    // progress can go on.
    bool usable = isInitialized(state) && !state.Failed && !state.Closed;
    if (usable && state.FrameActive == inFrame) return true;
    report({ZWS_MESSAGE_ERROR_STATE, 0, state.Size});
    return call_.fail(ZERR_STATE, ZWS_MESSAGE_ERROR_STATE, message);
  }

  bool commit(bool succeeded) {
    // A failed step may have changed part of the copy, so the caller's state is read again and
    // just marked as failed. From then on requireTurn() refuses it until an init or reset. After a
    // success the report carries the initial `fault`, which replaces an older one in the caller's
    // record.
    if (!succeeded) {
      state = loadUnaligned(target_);
      state.Failed = true;
    }
    storeUnaligned(target_, state);
    report(steps.fault);
    return succeeded;
  }

  zwsmessagestate state;
  // Refers to the member above, so it works on whatever load() has put there.
  MessageSteps steps{state};

 private:
  void report(const zwsmessageerrorinfo& info) {
    if (error_) storeUnaligned(error_, info);
  }

  const Call& call_;
  zwsmessagestate* target_;
  zwsmessageerrorinfo* error_;
};

}  // namespace

void zrtWsMessageConfigInit(zwsmessageconfig* config) { initConfig(config, SIZE_MAX); }

void zrtWsMessageConfigInitSafe(zwsmessageconfig* config) {
  initConfig(config, ZWS_MESSAGE_SIZE_SAFE_DEFAULT);
}

bool zrtWsMessageInit(zwsmessagestate* state, const zwsmessageconfig* given) {
  constexpr Call kInit{kMessageErrors, "init"};
  if (!areUsable({Argument::optional(given)}, {state})) {
    return kInit.refuse("WebSocket message init ranges are invalid or overlap");
  }
  zwsmessageconfig config = given ? loadUnaligned(given) : defaultsFor(SIZE_MAX);
  if (!isValid(config)) {
    return kInit.fail(ZERR_VALUE, ZWS_MESSAGE_ERROR_CONFIG,
                      "invalid WebSocket message configuration");
  }
  storeUnaligned(state, initialMessageState(config));
  return true;
}

void zrtWsMessageReset(zwsmessagestate* target) {
  constexpr Call kReset{kMessageErrors, "reset"};
  if (!areUsable({target})) {
    kReset.refuse("WebSocket message state range is invalid");
  } else if (zwsmessagestate state = loadUnaligned(target); isInitialized(state)) {
    // Keeps the configuration and drops all else, including Failed and Closed. A state that was
    // not initialized has no configuration to keep, and needs zrtWsMessageInit().
    storeUnaligned(target, initialMessageState(state.Config));
  } else {
    kReset.fail(ZERR_STATE, ZWS_MESSAGE_ERROR_STATE, kNotInitialized);
  }
}

bool zrtWsMessageFrameBegin(zwsmessagestate* state, const zwsframe* frame, zwsmessageinfo* result,
                            zwsmessageerrorinfo* error) {
  PublicStep step(kBeginFrame, state, error);
  if (!step.load({frame}, result, "invalid WebSocket message frame arguments")) return false;
  cstr outOfTurn = isInitialized(step.state) ? "WebSocket message state cannot begin another frame"
                                             : kNotInitialized;
  zwsmessageinfo info;
  // beginFrame() runs as the argument of commit(), once the turn is checked. `info` is filled on
  // success alone, so `result` is not written on a failure.
  if (!step.requireTurn(false, outOfTurn) ||
      !step.commit(step.steps.beginFrame(loadUnaligned(frame), info))) {
    return false;
  }
  storeUnaligned(result, info);
  return true;
}

bool zrtWsMessagePayload(zwsmessagestate* state, zbytesview chunk, zwsmessageerrorinfo* error) {
  PublicStep step(kAddPayload, state, error);
  // The empty range stands for an output that this step doesn't have. The chain keeps addPayload()
  // from running on a state that was not loaded or is out of turn.
  return step.load({chunk}, {nullptr, 0}, "invalid WebSocket message payload arguments") &&
         step.requireTurn(true, "WebSocket message state has no writable frame") &&
         step.commit(step.steps.addPayload(asSpan(chunk)));
}

// Ending a frame with less payload than it declares marks the state as failed, unless an RSV bit
// is in effect.
bool zrtWsMessageFrameEnd(zwsmessagestate* state, zwsmessageerrorinfo* error) {
  PublicStep step(kEndFrame, state, error);
  return step.load({}, {nullptr, 0}, "invalid WebSocket message frame-end arguments") &&
         step.requireTurn(true, "WebSocket message state has no frame to finish") &&
         step.commit(step.steps.endFrame());
}
