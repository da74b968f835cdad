// The inflate stream: tells the wrappers apart, and holds the input to exactly one stream.
#include "zrt/compress/gzip_frame.h"
#include "zrt/compress/push.h"
#include "zrt/compress/raw.h"
#include "zrt/core/arguments.h"

using namespace zrt;
using namespace zrt::compress;

namespace {

// This format takes a zlib wrapper or none, but not gzip.
constexpr zinflateconfig kDefaults = {ZINFLATE_DEFLATE, ZINFLATE_OUTPUT_UNLIMITED,
                                      ZINFLATE_GZIP_HEADER_DEFAULT, ZINFLATE_WINDOW_MAX};

constexpr Outlet::Errors kOutletErrors = {
    {kInflateErrors, ZINFLATE_ERROR_LIMIT, "inflate-data"},
    "Inflate output exceeds its configured limit",
    {kInflateErrors, ZINFLATE_ERROR_OUTPUT, "write-inflate-output"},
    "Inflate output callback stopped decoding"};

Failed failState(cstr operation, cstr message) {
  return kInflateErrors.fail(ZERR_STATE, ZINFLATE_ERROR_STATE, operation, message);
}

bool checkDecoder(const zinflate* decoder, cstr operation) {
  return decoder || kInflateErrors.refuse(operation, "Inflate decoder is null");
}

// Run before the config is read; checkConfig then judges the copied values.
bool checkConfigRange(const zinflateconfig* config, cstr operation) {
  return areUsable({config}) || kInflateErrors.refuse(operation, "Inflate config range is invalid");
}

// A gzip limit under the ten fixed bytes would refuse every member, so it is not accepted.
bool checkConfig(const zinflateconfig& config, cstr operation) {
  bool valid = uint32(config.Format) <= ZINFLATE_GZIP && isWindow(config.WindowBits) &&
               config.GzipHeaderLimit >= kGzipFixedHeaderSize;
  return valid || kInflateErrors.fail(ZERR_VALUE, ZINFLATE_ERROR_CONFIG, operation,
                                      "invalid Inflate format, window or gzip Header limit");
}

// The mask wants method 8 and a clear top bit, which keeps the announced window within 15 bits.
// 0x789C passes: 0x78 & 0x8F is 8, and 30876 is 996 * 31. A raw stream could match only if it
// began with a stored block that has a nonzero padding bit.
bool isZlibHeader(const uint8* bytes) {
  return (bytes[0] & 0x8F) == Z_DEFLATED && loadBig<uint16>(bytes) % 31 == 0;
}

}  // namespace

struct zinflate {
 public:
  zinflate() {}  // Leaves the output buffer as it is.

  bool reset(const zinflateconfig& config) {
    config_ = config;
    outlet.restart(config.OutputLimit);
    gzip_ = GzipFrame(config.GzipHeaderLimit);
    sniffed_ = 0;
    // For the format that sniffs, this start is provisional: sniff() starts again once it knows
    // the wrapper.
    bool started = raw_.start(config.WindowBits, config.Format == ZINFLATE_ZLIB);
    phase = started ? Phase::kReady : Phase::kFailed;
    return started;
  }

  // The phase that the write ends in.
  Phase write(ByteSpan input, bool final) {
    if (config_.Format == ZINFLATE_GZIP) return writeGzip(input, final);
    // Once both front bytes are held, later writes go straight to the stream.
    bool sniffing = config_.Format == ZINFLATE_DEFLATE && sniffed_ < sizeof front_;
    return sniffing ? sniff(input, final) : writeStream(input, final);
  }

  Phase phase = Phase::kFailed;
  Outlet outlet{kOutletErrors};

 private:
  static Phase failData(cstr message, cstr operation = kInflateData.operation) {
    return kInflateErrors.fail(ZERR_PROTOCOL, ZINFLATE_ERROR_DATA, operation, message)
        .as(Phase::kFailed);
  }

  Phase writeStream(ByteSpan input, bool final) {
    // The run moves the input on, so whatever remains at the end of the stream is trailing data.
    // Running out of input is an error only in the final write; the end itself makes the decoder
    // done even before that.
    switch (raw_.run(input, outlet)) {
      case Decompressor::kEnded:
        return input.empty() ? Phase::kDone : failData("DEFLATE stream contains trailing data");
      case Decompressor::kHungry:
        return final ? Decompressor::failCorrupt().as(Phase::kFailed) : Phase::kReady;
      default:
        return Phase::kFailed;
    }
  }

  // The first two bytes tell whether there is a zlib wrapper.
  Phase sniff(ByteSpan input, bool final) {
    // The two bytes may come in separate writes, so they are kept here and decoded later.
    for (; sniffed_ < sizeof front_ && !input.empty(); input = input.subspan(1)) {
      front_[sniffed_++] = input[0];
    }
    if (sniffed_ < sizeof front_) {
      return final ? failData("deflate stream is truncated") : Phase::kReady;
    }
    if (!raw_.start(config_.WindowBits, isZlibHeader(front_))) return Phase::kFailed;
    // Not final, because the rest of the input has yet to follow. A stream as short as 0300 may
    // already end here.
    Phase after = writeStream(front_, false);
    if (after == Phase::kDone && !input.empty()) {
      return failData("deflate stream contains trailing data");
    }
    // Runs even with no input left, so that a final write notices a stream cut off after its front
    // bytes.
    return after == Phase::kReady ? writeStream(input, final) : after;
  }

  Phase writeGzip(ByteSpan input, bool final) {
    while (!input.empty()) {
      if (!advanceGzip(input)) return Phase::kFailed;
    }
    // Without the final flag a complete member does not make the decoder done, since another may
    // follow.
    if (!final) return Phase::kReady;
    if (gzip_.inData()) return Decompressor::failCorrupt().as(Phase::kFailed);
    if (gzip_.complete()) return Phase::kDone;
    return failData("gzip stream is truncated", "inflate-gzip-data");
  }

  // Takes one step: begins a member, reads one wrapper byte, or decodes what it can of the data.
  bool advanceGzip(ByteSpan& input) {
    // Waits for a byte beyond the trailer, so input that ends with a member stays complete. The
    // header limit starts afresh with each member, while the outlet goes on counting across them
    // all.
    if (gzip_.complete()) {
      gzip_ = GzipFrame(config_.GzipHeaderLimit);
      return raw_.start(config_.WindowBits, false);
    }
    if (!gzip_.inData()) return gzip_.take(std::exchange(input, input.subspan(1))[0]);
    Decompressor::Status status = raw_.run(input, [&](ByteSpan piece) {
      gzip_.addDecoded(piece);
      return outlet(piece);
    });
    // The input left over belongs to the trailer and goes to take() in the next turns.
    if (status == Decompressor::kEnded) gzip_.endData();
    return status != Decompressor::kFailed;
  }

  zinflateconfig config_ = {};
  GzipFrame gzip_;
  // Holds nothing meaningful beyond sniffed_ bytes, and is read only when both are there.
  uint8 front_[2];
  uint8 sniffed_ = 0;
  Decompressor raw_;
};

void zrtInflateConfigInit(zinflateconfig* config) {
  if (checkConfigRange(config, "init-inflate-config")) storeUnaligned(config, kDefaults);
}

bool zrtInflateConfigValid(const zinflateconfig* config) {
  return checkArguments({config}) && checkConfig(loadUnaligned(config), "validate-inflate-config");
}

// A null config means the defaults, by way of the reset. A decoder that cannot start is freed here
// and null returned.
zinflate* zrtInflateCreate(const zinflateconfig* config) {
  Owned<zinflate> decoder(new (onHeap()) zinflate);
  return decoder && zrtInflateReset(decoder.get(), config) ? decoder.release() : nullptr;
}

// The only way on from a done or failed decoder. Everything is checked before the old stream is
// given up.
bool zrtInflateReset(zinflate* decoder, const zinflateconfig* given) {
  constexpr cstr kOperation = "reset-inflate";
  if (!checkDecoder(decoder, kOperation)) return false;
  if (decoder->phase == Phase::kBusy) {
    return failState(kOperation, "Inflate decoder cannot reset from its output callback");
  }
  if (given && !checkConfigRange(given, kOperation)) return false;
  zinflateconfig config = given ? loadUnaligned(given) : kDefaults;
  return checkConfig(config, kOperation) && decoder->reset(config);
}

// A procedure that calls this runs inside the decoder's own write, which needs the object after it
// returns. The call then raises an error and frees nothing.
void zrtInflateDestroy(zinflate* decoder) {
  if (!decoder || decoder->phase != Phase::kBusy) return destroy(decoder);
  failState("destroy-inflate", "Inflate decoder cannot be destroyed from its output callback");
}

bool zrtInflateWrite(zinflate* decoder, zbytesview input, bool final, zinflateoutputproc output,
                     ptr data) {
  constexpr cstr kOperation = "write-inflate";
  if (!decoder || !isValid(input)) {
    return kInflateErrors.refuse(kOperation, "Inflate decoder or input view is invalid");
  }
  // Done is refused like failed, so even an empty write after the end of a stream is an error.
  if (decoder->phase != Phase::kReady) {
    return failState(kOperation, "Inflate decoder is busy or already terminal");
  }
  decoder->outlet.connect(output, data);
  // Set before any output can reach the procedure, which makes the phase checks catch its calls
  // back into this decoder.
  decoder->phase = Phase::kBusy;
  decoder->phase = decoder->write(asSpan(input), final);
  return decoder->phase != Phase::kFailed;
}

// False also for a decoder that is merely waiting for input; only a null one raises an error. A
// gzip stream is done only after a final write.
bool zrtInflateDone(const zinflate* decoder) {
  return checkDecoder(decoder, "query-inflate-done") && decoder->phase == Phase::kDone;
}

// Counts the decoded bytes the outlet let through since the last reset, over all gzip members.
uint64 zrtInflateOutputSize(const zinflate* decoder) {
  return checkDecoder(decoder, "query-inflate-output") ? decoder->outlet.size() : 0;
}

// Decodes in one final write, so truncated input fails instead of waiting for more. On success the
// size leaves out the zero that ends the block; on failure it is not written.
bytes zrtInflateAll(zbytesview input, const zinflateconfig* config, size_t* size) {
  if (!areUsable({input, size})) {
    return kInflateErrors.refuse("inflate-all", "Inflate input view or output length is invalid");
  }
  Owned<zinflate> decoder(zrtInflateCreate(config));
  return collect(size, [&](zinflateoutputproc output, ptr data) {
    return decoder && zrtInflateWrite(decoder.get(), input, true, output, data);
  });
}
