// Compresses the messages of one direction (RFC 7692, section 7.2.1).
#include "zrt/websocket/transform.h"

using namespace zrt;
using namespace zrt::websocket;
using compress::Compressor;

struct zwsdeflater : Transform<zwsdeflater, zwsdeflaterconfig, Compressor> {
  static constexpr cstr kName = "Deflater", kPrefix = "deflater";
  static constexpr cstr kNoCodec = "failed to create WebSocket Deflate state";
  static constexpr zwsdeflaterconfig kDefaults = {ZDEFLATE_OUTPUT_UNLIMITED, ZDEFLATE_LEVEL_DEFAULT,
                                                  ZDEFLATE_STRATEGY_DEFAULT,
                                                  ZWS_DEFLATE_WINDOW_MAX};
  static constexpr compress::Outlet::Errors kOutletErrors = {
      {kDeflateErrors, ZWS_DEFLATE_ERROR_LIMIT, "deflate-output"},
      "permessage-deflate output exceeds the message limit",
      {kDeflateErrors, ZWS_DEFLATE_ERROR_OUTPUT, "deflate-output"},
      "permessage-deflate output callback stopped encoding"};

  static compress::Effort effortOf(const zwsdeflaterconfig& config) {
    return {config.Level, config.Strategy, config.WindowBits};
  }
  static bool isValid(const zwsdeflaterconfig& config) { return effortOf(config).valid(); }
  static bool start(Compressor& codec, const zwsdeflaterconfig& config) {
    return codec.start(effortOf(config));
  }

  bool transform(ByteSpan input) { return codec_->run(input, ZDEFLATE_FLUSH_NONE, outlet_); }

  // A flush without its last four bytes, which may straddle pieces. The byte before them stays, so
  // no payload is empty.
  bool finish() {
    constexpr size_t kTail = sizeof compress::kSyncTail;
    uint8 held[2 * kTail];
    size_t heldSize = 0;
    return codec_->run({}, ZDEFLATE_FLUSH_SYNC, [&](ByteSpan piece) {
      if (piece.size() > kTail) {
        if (!outlet_({held, std::exchange(heldSize, 0)})) return false;
        if (!outlet_(piece.first(piece.size() - kTail))) return false;
        piece = piece.last(kTail);
      }
      heldSize = std::ranges::copy(piece, held + heldSize).out - held;
      size_t surplus = heldSize - std::min(heldSize, kTail);
      if (!outlet_({held, surplus})) return false;
      std::memmove(held, held + surplus, heldSize -= surplus);
      return true;
    });
  }

  static bool flush(zwsdeflater* self, zwsoutputproc output, ptr data) {
    return inMessage(self, "flush", output, data, kInMessage, [&] {
      return !self->compressed_ || self->codec_->run({}, ZDEFLATE_FLUSH_SYNC, self->outlet_);
    });
  }

  static bool abort(zwsdeflater* self) {
    if (!checkRange(self, "abort")) return false;
    if (self->stage_ == kBusy) {
      return failState("abort", "WebSocket %s cannot abort from its output callback");
    }
    self->restart(self->config_);
    return true;
  }
};

void zrtWsDeflaterConfigInit(zwsdeflaterconfig* config) { zwsdeflater::initConfig(config); }

bool zrtWsDeflaterConfigApply(zwsdeflaterconfig* config, const zwsdeflatedirection* direction) {
  return zwsdeflater::applyDirection(config, direction);
}

zwsdeflater* zrtWsDeflaterCreate(const zwsdeflaterconfig* config) {
  return zwsdeflater::create(config);
}

bool zrtWsDeflaterReset(zwsdeflater* deflater, const zwsdeflaterconfig* config) {
  return zwsdeflater::reset(deflater, config);
}

void zrtWsDeflaterDestroy(zwsdeflater* deflater) { zwsdeflater::destroy(deflater); }

bool zrtWsDeflaterBegin(zwsdeflater* deflater, bool compressed) {
  return zwsdeflater::begin(deflater, compressed);
}

bool zrtWsDeflaterWrite(zwsdeflater* deflater, zbytesview input, zwsoutputproc output, ptr data) {
  return zwsdeflater::write(deflater, input, output, data);
}

bool zrtWsDeflaterFlush(zwsdeflater* deflater, zwsoutputproc output, ptr data) {
  return zwsdeflater::flush(deflater, output, data);
}

bool zrtWsDeflaterEnd(zwsdeflater* deflater, zwsoutputproc output, ptr data) {
  return zwsdeflater::end(deflater, output, data);
}

bool zrtWsDeflaterAbort(zwsdeflater* deflater) { return zwsdeflater::abort(deflater); }

uint64 zrtWsDeflaterSize(const zwsdeflater* deflater) { return zwsdeflater::size(deflater); }

bool zrtWsDeflaterBound(size_t inputSize, size_t* outputSize) {
  constexpr Call kBound{kDeflateErrors, "bound-deflater-output"};
  if (!areUsable({outputSize})) {
    return kBound.refuse("WebSocket Deflater output size range is invalid");
  }
  uint128 size = inputSize, bound = size + (size + 7) / 8 + (size + 63) / 64 + 64;
  if (bound > SIZE_MAX) {
    return kBound.fail(ZERR_RANGE, ZWS_DEFLATE_ERROR_LIMIT,
                       "WebSocket Deflater output bound overflowed");
  }
  storeUnaligned(outputSize, bound);
  return true;
}
