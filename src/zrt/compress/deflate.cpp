// The deflate stream. It writes the wrappers itself, since zlib's would announce a window of 9 bits
// for one of 8.
#include "zrt/compress/push.h"
#include "zrt/compress/raw.h"
#include "zrt/core/arguments.h"

using namespace zrt;
using namespace zrt::compress;

namespace {

// Stands in for a null config, and is what zrtDeflateConfigInit hands out.
constexpr zdeflateconfig kDefaults = {ZDEFLATE_GZIP, ZDEFLATE_LEVEL_DEFAULT,
                                      ZDEFLATE_STRATEGY_DEFAULT, ZDEFLATE_OUTPUT_UNLIMITED,
                                      ZDEFLATE_WINDOW_MAX};

// An Outlet keeps a reference to this, so it must outlive every encoder.
constexpr Outlet::Errors kOutletErrors = {{kDeflateErrors, ZDEFLATE_ERROR_LIMIT, "write-deflate"},
                                          "Deflate output exceeds the configured limit",
                                          {kDeflateErrors, ZDEFLATE_ERROR_OUTPUT, "write-deflate"},
                                          "Deflate output callback stopped encoding"};

// No flags, no time, an unknown system.
constexpr uint8 kGzipHeader[] = {0x1F, 0x8B, Z_DEFLATED, 0, 0, 0, 0, 0, 0, 0xFF};

Failed failState(cstr operation, cstr message) {
  return kDeflateErrors.fail(ZERR_STATE, ZDEFLATE_ERROR_STATE, operation, message);
}

bool checkEncoder(const zdeflate* encoder, cstr operation) {
  return encoder || kDeflateErrors.refuse(operation, "Deflate encoder is null");
}

// Looks at the pointer alone. The values are for checkConfig, once they have been copied out.
bool checkConfigRange(const zdeflateconfig* config, cstr operation) {
  return areUsable({config}) || kDeflateErrors.refuse(operation, "Deflate config range is invalid");
}

Effort effortOf(const zdeflateconfig& config) {
  return {config.Level, config.Strategy, config.WindowBits};
}

// The cast to unsigned turns a negative format into a huge one, so a single comparison bounds both
// ends.
bool checkConfig(const zdeflateconfig& config, cstr operation) {
  return (uint32(config.Format) <= ZDEFLATE_GZIP && effortOf(config).valid()) ||
         kDeflateErrors.fail(ZERR_VALUE, ZDEFLATE_ERROR_CONFIG, operation,
                             "invalid Deflate format, level, window or strategy");
}

// Window, method and level hint, rounded up to a multiple of 31 as the format demands. Rounding
// adds at most 30 and so stays in the five low bits, which are still zero. Level 6 with 15 bits
// gives 0x7880 = 30848, rounded up to 30876 = 0x789C.
uint16 zlibHeader(const zdeflateconfig& config) {
  bool fastest = config.Level < 2 || config.Strategy == ZDEFLATE_STRATEGY_HUFFMAN;
  int levelHint = fastest ? 0 : config.Level < 6 ? 1 : config.Level == 6 ? 2 : 3;
  int header = (config.WindowBits - 8) << 12 | Z_DEFLATED << 8 | levelHint << 6;
  return (header + 30) / 31 * 31;
}

}  // namespace

struct zdeflate {
 public:
  zdeflate() {}  // Leaves the output buffer as it is.

  bool reset(const zdeflateconfig& config) {
    config_ = config;
    outlet.restart(config.OutputLimit);
    begun_ = false;
    // Adler-32 starts at 1, CRC-32 at 0.
    checksum_ = config.Format == ZDEFLATE_ZLIB ? 1 : 0;
    inputSize_ = 0;
    // If zlib cannot start, the encoder refuses writes until a later reset succeeds.
    phase = raw_.start(effortOf(config)) ? Phase::kReady : Phase::kFailed;
    return phase == Phase::kReady;
  }

  // The phase that the write ends in.
  Phase write(ByteSpan input, zdeflateflush flush) {
    // The header waits for the first write, even an empty one, because a reset has no procedure to
    // send it to.
    if (!std::exchange(begun_, true) && !putHeader()) return Phase::kFailed;
    addToChecksum(input);
    if (!raw_.run(input, flush, outlet)) return Phase::kFailed;
    if (flush != ZDEFLATE_FLUSH_FINISH) return Phase::kReady;
    return putTrailer() ? Phase::kDone : Phase::kFailed;
  }

  // Failed until the first reset succeeds, so that a write cannot reach a compressor that was not
  // started.
  Phase phase = Phase::kFailed;
  Outlet outlet{kOutletErrors};

 private:
  bool putHeader() {
    if (config_.Format == ZDEFLATE_GZIP) return outlet(kGzipHeader);
    uint8 header[2];
    storeBig(header, zlibHeader(config_));
    return config_.Format == ZDEFLATE_RAW || outlet(header);
  }

  // Both sums cover the plain input, not the compressed output.
  void addToChecksum(ByteSpan input) {
    inputSize_ += input.size();
    if (config_.Format == ZDEFLATE_GZIP) checksum_ = extendCrc(checksum_, input);
    // An empty span may have a null pointer, for which adler32_z returns its starting value 1 and
    // would lose the sum so far.
    if (config_.Format == ZDEFLATE_ZLIB && !input.empty()) {
      checksum_ = adler32_z(checksum_, input.data(), input.size());
    }
  }

  // zlib ends in four bytes of Adler-32, high byte first; gzip in CRC-32 and input size, low byte
  // first; raw in nothing. For "a" these are 00620062 and 43beb7e8 01000000.
  bool putTrailer() {
    uint8 trailer[8];
    if (config_.Format == ZDEFLATE_ZLIB) {
      storeBig(trailer, checksum_);
      return outlet({trailer, sizeof checksum_});
    }
    storeLittle(trailer, checksum_);
    storeLittle(trailer + sizeof checksum_, inputSize_);
    return config_.Format == ZDEFLATE_RAW || outlet(trailer);
  }

  zdeflateconfig config_ = {};
  bool begun_ = false;
  uint32 checksum_ = 0;
  uint32 inputSize_ = 0;  // Modulo 2^32, as in gzip's trailer.
  Compressor raw_;
};

void zrtDeflateConfigInit(zdeflateconfig* config) {
  if (checkConfigRange(config, "init-deflate-config")) storeUnaligned(config, kDefaults);
}

bool zrtDeflateConfigValid(const zdeflateconfig* config) {
  return checkArguments({config}) && checkConfig(loadUnaligned(config), "validate-deflate-config");
}

// If the reset fails, the owner frees the encoder on return. On success the caller owns it and
// ends it with zrtDeflateDestroy.
zdeflate* zrtDeflateCreate(const zdeflateconfig* config) {
  Owned<zdeflate> encoder(new (onHeap()) zdeflate);
  return encoder && zrtDeflateReset(encoder.get(), config) ? encoder.release() : nullptr;
}

// Starts a new stream from any phase but busy. The config is checked on a private copy before the
// encoder is touched, so a refused one leaves the current stream as it was.
bool zrtDeflateReset(zdeflate* encoder, const zdeflateconfig* given) {
  constexpr cstr kOperation = "reset-deflate";
  if (!checkEncoder(encoder, kOperation)) return false;
  if (encoder->phase == Phase::kBusy) {
    return failState(kOperation, "Deflate encoder cannot reset from its output callback");
  }
  if (given && !checkConfigRange(given, kOperation)) return false;
  zdeflateconfig config = given ? loadUnaligned(given) : kDefaults;
  return checkConfig(config, kOperation) && encoder->reset(config);
}

// While busy, the write that called the procedure still has to return into this object. It is
// therefore left alive with an error raised, and the caller must destroy it again later.
void zrtDeflateDestroy(zdeflate* encoder) {
  if (!encoder || encoder->phase != Phase::kBusy) return destroy(encoder);
  failState("destroy-deflate", "Deflate encoder cannot be destroyed from its output callback");
}

bool zrtDeflateWrite(zdeflate* encoder, zbytesview input, zdeflateflush flush,
                     zdeflateoutputproc output, ptr data) {
  constexpr cstr kOperation = "write-deflate";
  // The bound on the flush matters beyond the message, since the compressor uses it as an index
  // into a table of zlib's flushes.
  if (!encoder || !isValid(input) || uint32(flush) > ZDEFLATE_FLUSH_FINISH) {
    return kDeflateErrors.refuse(kOperation, "Deflate encoder, input view or Flush is invalid");
  }
  if (encoder->phase != Phase::kReady) {
    return failState(kOperation, "Deflate encoder is busy or already terminal");
  }
  encoder->outlet.connect(output, data);
  // Busy for as long as the procedure may run, so that calls from inside it to write, reset or
  // destroy are refused. The result then replaces it, and a failure lasts until a reset.
  encoder->phase = Phase::kBusy;
  encoder->phase = encoder->write(asSpan(input), flush);
  return encoder->phase != Phase::kFailed;
}

bool zrtDeflateDone(const zdeflate* encoder) {
  return checkEncoder(encoder, "query-deflate-done") && encoder->phase == Phase::kDone;
}

// Wrappers count too, but a piece that the limit or the procedure refused does not.
uint64 zrtDeflateOutputSize(const zdeflate* encoder) {
  return checkEncoder(encoder, "query-deflate-output") ? encoder->outlet.size() : 0;
}

bytes zrtDeflateAll(zbytesview input, const zdeflateconfig* config, size_t* size) {
  if (!areUsable({input, size})) {
    return kDeflateErrors.refuse("deflate-all", "Deflate input view or output length is invalid");
  }
  Owned<zdeflate> encoder(zrtDeflateCreate(config));
  // A failed creation is carried into the lambda as a failed write, so collect returns null and
  // leaves the size unset.
  return collect(size, [&](zdeflateoutputproc output, ptr data) {
    return encoder && zrtDeflateWrite(encoder.get(), input, ZDEFLATE_FLUSH_FINISH, output, data);
  });
}
