// What the compressor and the decompressor of messages share: their life cycle, and the bodies of
// their exported functions.
//
// `Self` derives from Transform, and supplies its names and defaults, isValid(config),
// start(codec, config), and for a compressed message transform(input) and finish().
#pragma once

#include <cstdio>

#include "zrt/compress/push.h"
#include "zrt/compress/raw.h"
#include "zrt/websocket/errors.h"

namespace zrt::websocket {

// The stage decides which calls are allowed. begin() leads from idle into a message, write() stays
// there, and end() returns to idle. Any step that fails in its work leads to kFailed, which only
// reset() leaves. The functions are static and take `self` as a pointer because it comes straight
// from a caller and has to be checked first.
template <class Self, class Config, class Codec>
class Transform {
 public:
  static void initConfig(Config* config) {
    if (areUsable({config})) return storeUnaligned(config, Self::kDefaults);
    refuse("config-init", "WebSocket %s config range is invalid");
  }

  // Changes a copy and stores it last, so a refusal leaves `target` as it was. The target must
  // already hold a valid config, whose other settings are kept.
  static bool applyDirection(Config* target, const zwsdeflatedirection* direction) {
    auto failApply = [](cstr message) {
      return fail(ZERR_ARGUMENT, ZWS_DEFLATE_ERROR_CONFIG, "config-apply", message);
    };
    if (!areUsable({direction}, {target})) {
      return failApply("invalid WebSocket %s configuration ranges");
    }
    Config config = loadUnaligned(target);
    if (!Self::isValid(config) || !compress::isWindow(direction->WindowBits)) {
      return failApply("invalid WebSocket %s direction");
    }
    config.WindowBits = direction->WindowBits;
    config.NoContextTakeover = direction->NoContextTakeover;
    storeUnaligned(target, config);
    return true;
  }

  // Makes no codec yet: begin() does so for the first compressed message, so an object that only
  // passes plain ones never pays for it.
  static Self* create(const Config* given) {
    Config config;
    if (!takeConfig(given, config, "create")) return nullptr;
    Self* self = new (onHeap()) Self;
    if (self) self->config_ = config;
    return self;
  }

  // Allowed when idle or failed. The new config is checked before anything changes, so a bad one
  // leaves the object in its old state.
  static bool reset(Self* self, const Config* given) {
    if (!checkRange(self, "reset")) return false;
    if (self->stage_ == kInMessage || self->stage_ == kBusy) {
      return failState("reset", "WebSocket %s is processing a message");
    }
    Config config;
    if (!takeConfig(given, config, "reset")) return false;
    self->restart(config);
    return true;
  }

  static void destroy(Self* self) {
    if (!self || !checkRange(self, "destroy")) return;
    // While busy, the caller is inside an output callback, and the step that called it would
    // return into freed memory.
    if (self->stage_ != kBusy) return zrt::destroy(self);
    failState("destroy", "WebSocket %s cannot be destroyed from its output callback");
  }

  static bool begin(Self* self, bool compressed) {
    if (!checkRange(self, "begin")) return false;
    if (self->stage_ != kIdle) return failState("begin", "WebSocket %s is busy or failed");
    // Failed until proven otherwise, so that the early return below needs no clean-up of its own.
    self->stage_ = kFailed;
    if (compressed && !self->codec_ && !self->createCodec()) {
      return Call{kDeflateErrors, Name("begin").text}.wrap(ZWS_DEFLATE_ERROR_CODEC, Self::kNoCodec);
    }
    self->outlet_.restart(self->config_.OutputLimit);
    self->compressed_ = compressed;
    self->stage_ = kInMessage;
    return true;
  }

  // The input may not overlap the object itself. A refusal for that reason leaves the message
  // active, while a failure in the work ends it.
  static bool write(Self* self, zbytesview input, zwsoutputproc output, ptr data) {
    if (!areUsable({input}, {self})) return refuse("write", "invalid WebSocket %s input");
    return inMessage(self, "write", output, data, kInMessage, [&] {
      return self->compressed_ ? self->transform(asSpan(input)) : self->outlet_(asSpan(input));
    });
  }

  static bool end(Self* self, zwsoutputproc output, ptr data) {
    return inMessage(self, "end", output, data, kIdle, [&] {
      if (!self->compressed_) return true;
      if (!self->finish()) return false;
      // Without context takeover the next message must not refer to this one. Retain chooses
      // whether the codec is restarted in place or freed.
      if (self->config_.NoContextTakeover) self->forget(self->config_.Retain);
      return true;
    });
  }

  static uint64 size(const Self* self) { return areUsable({self}) ? self->outlet_.size() : 0; }

 protected:
  enum Stage { kIdle, kInMessage, kBusy, kFailed };

  // A step that may call the output procedure.
  static bool inMessage(Self* self, cstr step, zwsoutputproc output, ptr data, Stage after,
                        auto work) {
    if (!checkRange(self, step)) return false;
    if (self->stage_ != kInMessage) return failState(step, "WebSocket %s has no active message");
    self->outlet_.connect(output, data);
    // During the work the output callback may call back into this object. This stage makes begin,
    // write, end, reset and destroy all refuse.
    self->stage_ = kBusy;
    self->stage_ = work() ? after : kFailed;
    return self->stage_ == after;
  }

  // The config has to be stored first, as forget() restarts the codec with it.
  void restart(const Config& config) {
    config_ = config;
    stage_ = kIdle;
    outlet_.restart(0);
    forget(true);
  }

  static bool checkRange(const Self* self, cstr step) {
    return areUsable({self}) || refuse(step, "WebSocket %s range is invalid");
  }
  static Failed failState(cstr step, cstr message) {
    return fail(ZERR_STATE, ZWS_DEFLATE_ERROR_STATE, step, message);
  }

  Config config_;
  Stage stage_ = kIdle;
  bool compressed_ = false;
  // Null until a compressed message needs it, and again whenever forget() frees it.
  Owned<Codec> codec_;
  compress::Outlet outlet_{Self::kOutletErrors};

 private:
  struct Name {
    // Joins prefix and step with a hyphen. A longer name is cut to 31 characters, not written past
    // the array.
    explicit Name(cstr step) { std::snprintf(text, sizeof text, "%s-%s", Self::kPrefix, step); }
    char text[32];
  };

  // In `message`, %s stands for Self's name.
  [[gnu::cold]] static Failed fail(zerrkind kind, zwsdeflateerror code, cstr step, cstr message) {
    char text[96];
    std::snprintf(text, sizeof text, message, Self::kName);
    return kDeflateErrors.fail(kind, code, Name(step).text, text);
  }
  static Failed refuse(cstr step, cstr message) {
    return fail(ZERR_ARGUMENT, ZWS_DEFLATE_ERROR_ARGUMENT, step, message);
  }

  // A null `given` stands for the defaults. The config is copied first and the copy is checked, so
  // what passes is what gets used.
  static bool takeConfig(const Config* given, Config& config, cstr step) {
    return (areUsable({Argument::optional(given)}) &&
            Self::isValid(config = given ? loadUnaligned(given) : Self::kDefaults)) ||
           fail(ZERR_VALUE, ZWS_DEFLATE_ERROR_CONFIG, step, "invalid WebSocket %s config");
  }

  // The codec is kept only once it has started, so codec_ never holds one that is half made.
  bool createCodec() {
    Owned<Codec> codec(new (onHeap()) Codec);
    if (codec && Self::start(*codec, config_)) codec_ = std::move(codec);
    return codec_ != nullptr;
  }

  // Drops the history. A codec that can't be restarted is left for the next message to make anew.
  void forget(bool retain) {
    // A restart that fails here is made good by freeing the codec, so its error must not reach the
    // caller.
    IsolateError ignored;
    if (codec_ && !(retain && Self::start(*codec_, config_))) codec_.reset();
  }
};

}  // namespace zrt::websocket
