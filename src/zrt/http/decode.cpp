// Content decoding: a chain of inflate streams, each writing into the next.
#include "zrt/compress/gzip_frame.h"
#include "zrt/compress/push.h"
#include "zrt/compress/raw.h"
#include "zrt/core/arguments.h"
#include "zrt/http_decode.h"

using namespace zrt;
using compress::Phase;

namespace {

constexpr ErrorDomain kErrors{"zrt.http.decode"};
constexpr cstr kWrite = "write-http-decode";
// Marks a live decoder. checkDecoder compares it at the entry points, and the destructor clears
// it.
constexpr uint32 kLiveTag = guardOf("ZHDC");

constexpr zhttpdecodeconfig kDefaults = {
    ZHTTP_DECODE_OUTPUT_UNLIMITED, ZINFLATE_GZIP_HEADER_DEFAULT, ZHTTP_CONTENT_CODINGS_DEFAULT};

constexpr compress::Outlet::Errors kOutletErrors = {
    {kErrors, ZHTTP_DECODE_ERROR_LIMIT, kWrite},
    "HTTP decoded body exceeds its configured limit",
    {kErrors, ZHTTP_DECODE_ERROR_OUTPUT, "write-http-decode-output"},
    "HTTP decode output callback stopped decoding"};

Failed failState(cstr operation, cstr message) {
  return kErrors.fail(ZERR_STATE, ZHTTP_DECODE_ERROR_STATE, operation, message);
}

// What a message's fields ask for.
struct Plan {
  // Gathered completely before the decoder changes, so bad fields or a bad config leave a decoder
  // as it was.
  zhttpdecodeconfig config = kDefaults;
  zhttpdecodemode mode = ZHTTP_DECODE_IDENTITY;
  zinflateformat formats[ZHTTP_CONTENT_CODINGS_MAX] = {};  // In the order of undoing.
  size_t depth = 0;

  bool takeConfig(const zhttpdecodeconfig* given, cstr operation) {
    if (!given) return true;
    if (!areUsable({given}))
      return kErrors.refuse(operation, "HTTP decode config range is invalid");
    config = loadUnaligned(given);
    // The bounds on MaxCodings also keep the number of layers within the fixed arrays.
    bool valid = config.GzipHeaderLimit >= compress::kGzipFixedHeaderSize &&
                 config.MaxCodings >= 1 && config.MaxCodings <= ZHTTP_CONTENT_CODINGS_MAX &&
                 !(config.Flags & ~ZHTTP_DECODE_ALLOW_RAW);
    return valid || kErrors.fail(ZERR_VALUE, ZHTTP_DECODE_ERROR_CONFIG, operation,
                                 "HTTP decode config is invalid");
  }

  // Counts the codings first, then walks them again to fill `formats`. The limit is checked before
  // unknown codings, so permitting raw output doesn't lift it.
  bool takeCodings(const zhttpfield* fields, size_t count, cstr operation) {
    zhttpcontentencodingplan counted;
    if (!zrtHttpContentEncodingPlan(fields, count, &counted)) return false;
    if (counted.CodingCount > config.MaxCodings) {
      return kErrors.fail(ZERR_RANGE, ZHTTP_DECODE_ERROR_LIMIT, operation,
                          "Content-Encoding has too many coding layers");
    }
    if (counted.UnknownCount) {
      // One unknown coding makes the whole body raw. The depth stays 0, so even layers that could
      // be undone are passed on as they came.
      mode = ZHTTP_DECODE_RAW;
      return (config.Flags & ZHTTP_DECODE_ALLOW_RAW) ||
             kErrors.fail(ZERR_UNSUPPORTED, ZHTTP_DECODE_ERROR_UNSUPPORTED, operation,
                          "Content-Encoding contains an unsupported coding");
    }
    // Codings are listed in the order they were applied and must be undone in reverse, so the
    // array fills from its end. For "deflate, gzip", depth is 2: deflate goes to formats[1] and
    // gzip to formats[0], which sees the input first.
    size_t left = depth = counted.DecoderCount;
    if (depth) mode = ZHTTP_DECODE_CONTENT;
    zhttpcontentencodingcursor cursor = {};
    zhttpcontentencodingitem item;
    while (zrtHttpContentEncodingNext(fields, count, &cursor, &item) == ZHTTP_NEXT_ITEM) {
      if (item.Coding == ZHTTP_CODING_GZIP) formats[--left] = ZINFLATE_GZIP;
      if (item.Coding == ZHTTP_CODING_DEFLATE) formats[--left] = ZINFLATE_DEFLATE;
    }
    return true;
  }
};

}  // namespace

struct zhttpdecode {
 public:
  // The volatile access keeps the compiler from dropping this write as useless at the end of the
  // object's life.
  ~zhttpdecode() { static_cast<volatile uint32&>(tag) = 0; }

  // Shared by creation and reset. It works out the plan, prepares the streams, and sets the
  // counters last.
  bool reset(const zhttpfield* fields, size_t count, const zhttpdecodeconfig* config,
             cstr operation) {
    Plan plan;
    if (!plan.takeConfig(config, operation) || !plan.takeCodings(fields, count, operation)) {
      return false;
    }
    // From here on the streams may be half prepared, so a failure must leave the decoder unusable
    // until a reset succeeds.
    phase = Phase::kFailed;
    for (size_t i = 0; i < plan.depth; i++) {
      zinflateconfig own = {plan.formats[i], plan.config.OutputLimit, plan.config.GzipHeaderLimit,
                            ZINFLATE_WINDOW_MAX};
      // Streams of an earlier message are kept and reset. A shorter chain leaves the spare ones in
      // place, and depth_ keeps them out of use.
      if (!layers_[i]) layers_[i].reset(zrtInflateCreate(&own));
      if (!layers_[i] || !zrtInflateReset(layers_[i].get(), &own)) return false;
    }
    depth_ = plan.depth;
    mode = plan.mode;
    inputSize = 0;
    outlet.restart(plan.config.OutputLimit);
    phase = Phase::kReady;
    return true;
  }

  // Finishing goes from the first layer to the last, because ending one can push its last output
  // into the next. With two layers, a final write runs feed(0, input, true) and then feed(1, {},
  // true).
  bool write(zbytesview input, bool final) {
    if (!feed(0, input, final)) return false;
    for (size_t i = 1; final && i < depth_; i++) {
      if (!feed(i, {}, true)) return false;
    }
    return true;
  }

  uint32 tag = kLiveTag;
  Phase phase = Phase::kFailed;
  zhttpdecodemode mode = ZHTTP_DECODE_IDENTITY;
  uint64 inputSize = 0;
  compress::Outlet outlet{kOutletErrors};

 private:
  // Passes input to one layer, whose output comes back through `onward` to the next level. The
  // level past the last layer is the outlet, so with depth 0 the input goes straight there.
  bool feed(size_t level, zbytesview input, bool final) {
    if (level == depth_) return outlet(asSpan(input));
    zinflate* layer = layers_[level].get();
    // A deflate stream ends by itself, perhaps before the caller knows that the body has.
    if (zrtInflateDone(layer)) {
      // Empty input is accepted, as the closing round of write() also reaches layers that have
      // already ended. Further bytes are an error.
      return input.Size == 0 ||
             compress::kInflateData.failPeer("deflate stream contains trailing data");
    }
    // Passes false because this layer can't tell which piece is its last; write() finishes the
    // later layers itself.
    auto onward = [&](zbytesview piece) { return feed(level + 1, piece, false); };
    // The callback is a plain function pointer and can't capture, so `onward` travels as its data
    // pointer. It lives on this stack frame, for the duration of the write below.
    auto call = [](zbytesview piece, ptr step) {
      return (*static_cast<decltype(onward)*>(step))(piece);
    };
    return zrtInflateWrite(layer, input, final, call, &onward);
  }

  Handle<zinflate, zrtInflateDestroy> layers_[ZHTTP_CONTENT_CODINGS_MAX];
  size_t depth_ = 0;
};

namespace {

bool checkDecoder(const zhttpdecode* decoder, cstr operation) {
  return (areUsable({decoder}) && decoder->tag == kLiveTag) ||
         kErrors.refuse(operation, "HTTP decoder range is invalid");
}

void initConfig(zhttpdecodeconfig* target, uint64 outputLimit) {
  zhttpdecodeconfig config = kDefaults;
  config.OutputLimit = outputLimit;
  if (areUsable({target})) return storeUnaligned(target, config);
  kErrors.refuse("initialize-http-decode-config", "HTTP decode config is null");
}

}  // namespace

void zrtHttpDecodeConfigInit(zhttpdecodeconfig* config) {
  initConfig(config, ZHTTP_DECODE_OUTPUT_UNLIMITED);
}

void zrtHttpDecodeConfigInitSafe(zhttpdecodeconfig* config) {
  initConfig(config, ZHTTP_DECODE_OUTPUT_SAFE_DEFAULT);
}

zhttpdecode* zrtHttpDecodeCreate(const zhttpfield* fields, size_t count,
                                 const zhttpdecodeconfig* config) {
  // The owner destroys the decoder again if reset fails; release() hands it to the caller on
  // success.
  Owned<zhttpdecode> decoder(new (onHeap()) zhttpdecode);
  bool ready = decoder && decoder->reset(fields, count, config, "create-http-decode");
  return ready ? decoder.release() : nullptr;
}

bool zrtHttpDecodeReset(zhttpdecode* decoder, const zhttpfield* fields, size_t count,
                        const zhttpdecodeconfig* config) {
  constexpr cstr kOperation = "reset-http-decode";
  if (!checkDecoder(decoder, kOperation)) return false;
  // Busy means that a write is further up the stack and still uses the streams that a reset would
  // change. A failed or finished decoder may be reset.
  if (decoder->phase == Phase::kBusy) {
    return failState(kOperation, "HTTP decoder cannot reset from its output callback");
  }
  return decoder->reset(fields, count, config, kOperation);
}

void zrtHttpDecodeDestroy(zhttpdecode* decoder) {
  constexpr cstr kOperation = "destroy-http-decode";
  if (!decoder || !checkDecoder(decoder, kOperation)) return;
  // Freeing the decoder during a write would pull the streams from under it, so the call is
  // refused and the decoder stays alive.
  if (decoder->phase != Phase::kBusy) return destroy(decoder);
  failState(kOperation, "HTTP decoder cannot be destroyed from its output callback");
}

bool zrtHttpDecodeWrite(zhttpdecode* decoder, zbytesview input, bool final,
                        zhttpdecodeoutputproc output, ptr data) {
  if (!checkDecoder(decoder, kWrite)) return false;
  if (!isValid(input)) {
    // A nested call from the output callback must leave the phase to the outer write, which sets
    // it on return.
    if (decoder->phase != Phase::kBusy) decoder->phase = Phase::kFailed;
    return kErrors.refuse(kWrite, "HTTP decode input range is invalid");
  }
  // Turns away nested writes as well as writes after the final one or after a failure.
  if (decoder->phase != Phase::kReady) {
    return failState(kWrite, "HTTP decoder is busy or already terminal");
  }
  decoder->outlet.connect(output, data);
  decoder->phase = Phase::kBusy;
  bool written = decoder->write(input, final);
  if (written) decoder->inputSize += input.Size;
  // A failure lasts until the next reset, since the layers may have taken part of the input. The
  // input size then leaves out the failed piece.
  decoder->phase = !written ? Phase::kFailed : final ? Phase::kDone : Phase::kReady;
  return written;
}

// A refused decoder also reads as identity, so the reported error is what tells the two apart. The
// size queries do the same with 0.
zhttpdecodemode zrtHttpDecodeMode(const zhttpdecode* decoder) {
  return checkDecoder(decoder, "query-http-decode-mode") ? decoder->mode : ZHTTP_DECODE_IDENTITY;
}

bool zrtHttpDecodeDone(const zhttpdecode* decoder) {
  return checkDecoder(decoder, "query-http-decode-done") && decoder->phase == Phase::kDone;
}

uint64 zrtHttpDecodeInputSize(const zhttpdecode* decoder) {
  return checkDecoder(decoder, "query-http-decode-input") ? decoder->inputSize : 0;
}

uint64 zrtHttpDecodeOutputSize(const zhttpdecode* decoder) {
  return checkDecoder(decoder, "query-http-decode-output") ? decoder->outlet.size() : 0;
}
