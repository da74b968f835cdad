// A stream on TLS. Frames go into that stream's backlog, so those of one turn share a record.
#include "zrt/tls/stream/stream.h"
#include "zrt/websocket/stream.h"

using namespace zrt;
using namespace zrt::websocket;

namespace {

constexpr Call kAttach{kStreamErrors, "attach-websocket-tls"};

class OverTls final : public zwsstream {
 public:
  OverTls(znetworker* worker, const Attachment& attachment) : zwsstream(worker, attachment) {}

  // Same order as over TCP: set the events, which may fail, then take the pointer, then use it.
  // The overrides below all go through `tls_`, so none of them may run before the reset.
  zwsstream* attach(ztlsstream* tls, size_t prefix) {
    return start([&] {
      if (!zrtTlsStreamSetEvents(tls, &kEvents, this)) return false;
      tls->carriesAnother = true;
      tls_.reset(tls);
      tls->stayOpen();
      consume(prefix);
      // A closing alert that was handled before the events were set would otherwise go unnoticed,
      // so the session is asked for it once.
      if (tls->session().closeReceived()) noteInputEnded();
      return true;
    });
  }

 private:
  static OverTls& of(ptr self) { return *static_cast<OverTls*>(self); }
  static const ztlsstreamevents kEvents;

  // This is the TCP Stream underneath. Frames must not be written to it, since they would bypass
  // encryption; reserve() and commit() use `tls_`.
  znetstream& tcp() const override { return tls_->transport(); }
  ztlsstream* tls() const override { return tls_.get(); }
  size_t pending() const override { return tls_->queuedBytes(); }
  void abortTransport() override { tls_->abort(); }
  void closeTransport() override { tls_->close(); }
  bool takesSends() const override { return tls_->takesSends(); }
  uint8* reserve(size_t size) override { return tls_->reserve(size).data(); }
  void commit(size_t size) override { tls_->commit(size); }
  const znetbuf& input() override { return tls_->input(); }
  void consume(size_t size) override { tls_->consume(size); }

  tls::StreamPtr tls_;
};

// There are no water marks here, unlike in the table for TCP, so Drain is the one handler in it
// that reports progress in sending.
const ztlsstreamevents OverTls::kEvents = {
    .Read = [](ztlsstream*, znetbuf*, ptr self) { of(self).onInput(); },
    .End = [](ztlsstream*, ptr self) { of(self).noteInputEnded(); },
    .Drain = [](ztlsstream*, ptr self) { of(self).checkDrained(); },
    .Close = [](ztlsstream*, znetresult result, const zerror* error,
                ptr self) { of(self).onTransportClosed(result, error); }};

}  // namespace

zwsstream* zrtWsStreamAttachTls(ztlsstream* tls, size_t prefix, const zwsstreamconfig* config,
                                const zwsstreamevents* events, ptr data) {
  if (!tls) return kAttach.refuse("WebSocket TLS Stream is null");
  // The prefix is measured against the TLS Stream's own input, the same buffer that consume()
  // later shortens, and not against the bytes waiting on TCP.
  if (!tls->onWorker() || tls->state() != ZTLS_STREAM_OPEN || tls->input().Size < prefix) {
    return kAttach.fail(ZERR_STATE, ZWS_STREAM_ERROR_STATE,
                        "WebSocket TLS Stream or consumed prefix is invalid");
  }
  Attachment attachment;
  if (!attachment.take(config, events, data)) return nullptr;
  // The overhead of a record has to be in the budget before valid() judges it. No write limit of
  // the transport is merged in here, as is done over TCP.
  attachment.budget.recordOverhead = tls->session().recordOverhead();
  if (!attachment.budget.valid()) {
    return kAttach.fail(ZERR_RANGE, ZWS_STREAM_ERROR_CONFIG,
                        "WebSocket send budget is incompatible with its TLS Stream");
  }
  auto* stream = attachment.create<OverTls>(tls->worker());
  // None of the checks above changes `tls`, so after a refusal, or when no stream could be
  // created, its events and its owner are as they were.
  return stream ? stream->attach(tls, prefix) : nullptr;
}
