// A stream on plain TCP. Frames are built right in the send queue.
#include "zrt/websocket/stream.h"

using namespace zrt;
using namespace zrt::websocket;

namespace {

constexpr Call kAttach{kStreamErrors, "attach-websocket"};

class OverTcp final : public zwsstream {
 public:
  OverTcp(znetworker* worker, const Attachment& attachment) : zwsstream(worker, attachment) {}

  // Until the events are set nothing has changed on `tcp`, and `tcp_` is still empty if that step
  // fails. The pointer is taken only afterwards, so a failed start leaves no owner behind in
  // `tcp_`.
  zwsstream* attach(znetstream* tcp, size_t prefix) {
    return start([&] {
      if (!zrtNetStreamSetEvents(tcp, &kEvents, this)) return false;
      tcp->carriesAnother = true;
      tcp_.reset(tcp);
      // This runs the override below, which goes through `tcp_`, so it must follow the reset. It
      // drops the bytes at the front of the input that the caller has already used.
      consume(prefix);
      // The input may have ended before the handlers were in place, so its end is looked up here
      // as well as heard through End.
      if (tcp->stats().ReadEnded) noteInputEnded();
      return true;
    });
  }

 private:
  // The cast is right because attach() registers `this` as an OverTcp pointer. A pointer to the
  // base class must not be registered instead.
  static OverTcp& of(ptr self) { return *static_cast<OverTcp*>(self); }
  static const znetstreamevents kEvents;

  znetstream& tcp() const override { return *tcp_; }
  ztlsstream* tls() const override { return nullptr; }
  size_t pending() const override { return tcp_->queuedBytes(); }
  void abortTransport() override { zrtNetStreamAbort(tcp_.get()); }
  void closeTransport() override { zrtNetStreamClose(tcp_.get()); }
  bool takesSends() const override { return tcp_->takesSends(); }
  uint8* reserve(size_t size) override { return tcp_->reserve(size).data(); }
  void commit(size_t size) override { tcp_->commit(size); }
  const znetbuf& input() override { return tcp_->input(); }
  void consume(size_t size) override { tcp_->consume(size); }

  net::StreamPtr tcp_;
};

const znetstreamevents OverTcp::kEvents = {
    .Read = [](znetstream*, znetbuf*, ptr self) { of(self).onInput(); },
    .End = [](znetstream*, ptr self) { of(self).noteInputEnded(); },
    .HighWater = [](znetstream*, size_t, ptr self) { of(self).raiseBackpressure(); },
    .LowWater = [](znetstream*, size_t, ptr self) { of(self).checkWritable(); },
    .Drain = [](znetstream*, ptr self) { of(self).checkDrained(); },
    .Close = [](znetstream*, znetresult result, const zerror* error,
                ptr self) { of(self).onTransportClosed(result, error); }};

}  // namespace

zwsstream* zrtWsStreamAttach(znetstream* tcp, size_t prefix, const zwsstreamconfig* config,
                             const zwsstreamevents* events, ptr data) {
  if (!tcp) return kAttach.refuse("WebSocket TCP Stream is null");
  // The prefix may be the whole buffered input but no more: with 120 bytes buffered, 120 passes
  // and 121 is refused. The consume() in attach() relies on this.
  if (!tcp->onWorker() || tcp->state() != ZNET_STREAM_OPEN || tcp->input().Size < prefix) {
    return kAttach.fail(ZERR_STATE, ZWS_STREAM_ERROR_STATE,
                        "WebSocket TCP Stream or consumed prefix is invalid");
  }
  Attachment attachment;
  if (!attachment.take(config, events, data)) return nullptr;
  // The smaller limit wins, so the budget cannot promise more than the TCP Stream's own write
  // limit. It has to be lowered before valid() looks at it, as a budget that was fine may no
  // longer be.
  attachment.budget.limit = std::min(attachment.budget.limit, tcp->config().WriteLimit);
  if (!attachment.budget.valid()) {
    return kAttach.fail(ZERR_RANGE, ZWS_STREAM_ERROR_CONFIG,
                        "WebSocket send budget is incompatible with its TCP Stream");
  }
  auto* stream = attachment.create<OverTcp>(tcp->worker());
  return stream ? stream->attach(tcp, prefix) : nullptr;
}
