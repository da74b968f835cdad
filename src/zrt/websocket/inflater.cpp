// Decompresses the messages of one direction (RFC 7692, section 7.2.2).
#include "zrt/websocket/transform.h"

using namespace zrt;
using namespace zrt::websocket;
using compress::Decompressor;

struct zwsinflater : Transform<zwsinflater, zwsinflaterconfig, Decompressor> {
  static constexpr cstr kName = "Inflater", kPrefix = "inflater";
  static constexpr cstr kNoCodec = "failed to create WebSocket Inflate state";
  static constexpr zwsinflaterconfig kDefaults = {ZWS_INFLATE_OUTPUT_DEFAULT,
                                                  ZWS_DEFLATE_WINDOW_MAX};
  static constexpr compress::Outlet::Errors kOutletErrors = {
      {kDeflateErrors, ZWS_DEFLATE_ERROR_LIMIT, "inflate-output"},
      "permessage-deflate output exceeds the message limit",
      {kDeflateErrors, ZWS_DEFLATE_ERROR_OUTPUT, "inflate-output"},
      "permessage-deflate output callback stopped decoding"};

  static bool isValid(const zwsinflaterconfig& config) {
    return compress::isWindow(config.WindowBits);
  }
  static bool start(Decompressor& codec, const zwsinflaterconfig& config) {
    return codec.start(config.WindowBits, false);
  }

  // A sender that can't flush ends its blocks with a final one, and goes on with the same history.
  bool transform(ByteSpan input) {
    bool delivered = true;
    while (!input.empty()) {
      auto status = codec_->run(input, [&](ByteSpan piece) { return delivered = outlet_(piece); });
      if (status == Decompressor::kFailed) {
        inStream_ = false;
        return delivered && failPayload({});
      }
      inStream_ = status != Decompressor::kEnded;
      if (!inStream_) codec_->startAnother();
    }
    return true;
  }

  // Puts back what the sender took off its last flush. Without this, a payload that was cut short
  // would mostly pass as a shorter message.
  bool finish() {
    if (!inStream_) return true;
    if (!transform(compress::kSyncTail)) return false;
    inStream_ = false;
    return codec_->atBlockEnd() || failPayload(Decompressor::failCorrupt());
  }

 private:
  // The current error becomes the cause.
  static Failed failPayload(Failed) {
    return Call{kDeflateErrors, "inflate"}.wrap(ZWS_DEFLATE_ERROR_DATA,
                                                "invalid permessage-deflate payload");
  }

  bool inStream_ = false;  // This message has had input since its last final block.
};

void zrtWsInflaterConfigInit(zwsinflaterconfig* config) { zwsinflater::initConfig(config); }

bool zrtWsInflaterConfigApply(zwsinflaterconfig* config, const zwsdeflatedirection* direction) {
  return zwsinflater::applyDirection(config, direction);
}

zwsinflater* zrtWsInflaterCreate(const zwsinflaterconfig* config) {
  return zwsinflater::create(config);
}

bool zrtWsInflaterReset(zwsinflater* inflater, const zwsinflaterconfig* config) {
  return zwsinflater::reset(inflater, config);
}

void zrtWsInflaterDestroy(zwsinflater* inflater) { zwsinflater::destroy(inflater); }

bool zrtWsInflaterBegin(zwsinflater* inflater, bool compressed) {
  return zwsinflater::begin(inflater, compressed);
}

bool zrtWsInflaterWrite(zwsinflater* inflater, zbytesview input, zwsoutputproc output, ptr data) {
  return zwsinflater::write(inflater, input, output, data);
}

bool zrtWsInflaterEnd(zwsinflater* inflater, zwsoutputproc output, ptr data) {
  return zwsinflater::end(inflater, output, data);
}

uint64 zrtWsInflaterSize(const zwsinflater* inflater) { return zwsinflater::size(inflater); }
