// A TLS stream that reads continuously and stays open offers all that a transport promises.
#include "server/listener/transport.h"
#include "zrt/tls/stream/stream.h"

namespace cvn {
namespace {

using namespace zrt;

Transport::Receiver& receiverOf(ztlsstream* stream) {
  // Valid from attach() on, which sets the keeper before the events.
  return static_cast<Transport::Receiver&>(*stream->keeper);
}

class TlsTransport final : public Transport {
 public:
  // Two references are held: the base class has the TCP stream at the bottom, and tls_ the TLS
  // stream above it.
  explicit TlsTransport(ztlsstream* stream)
      : Transport(&stream->transport()), tls_(zrtTlsStreamRef(stream)) {
    tls_->giveTimeToRead();
  }

  void attach(Receiver& receiver) override {
    tls_->keeper = &receiver;
    setEvents({.Read = [](ztlsstream* stream, auto*, ptr) { receiverOf(stream).onInput(); },
               .End = [](ztlsstream* stream, ptr) { receiverOf(stream).onInputEnd(); },
               .Drain = [](ztlsstream* stream, ptr) { receiverOf(stream).onDrain(); },
               .Close = [](ztlsstream* stream, znetresult result, const zerror* error,
                           ptr) { receiverOf(stream).onClose(result, error); }});
  }
  // This goes through setEvents() too, so the stream still reads continuously and stays open for
  // whoever takes it over.
  void detach() override { setEvents({}); }

  CVN_StreamConn stream() const override { return {.tls = tls_.get()}; }

  znetbuf& input() override { return tls_->input(); }
  void consume(size_t size) override { tls_->consume(size); }
  void readAgain() override { tls_->readAgain(); }

  bool takesSends() const override { return tls_->takesSends(); }
  // What only the session itself has queued, such as the end of the handshake, brings no Drain.
  size_t queuedBytes() const override {
    // With 300 bytes queued and no Drain owed this is 0, so a driver doesn't wait for an onDrain()
    // that never comes. With one owed, 1000 queued and 200 asynchronous bytes make 1200.
    return tls_->owesDrain() ? tls_->queuedBytes() + tls_->asyncBytes() : 0;
  }
  uint8* reserve(size_t size) override { return tls_->reserve(size).data(); }
  void commit(size_t size) override { tls_->commit(size); }
  bool sendLasting(zbytesview data) override { return tls_->sendLasting({data.Data, data.Size}); }
  bool sendFile(platform::Descriptor file, uint64 size) override {
    return tls_->sendFile(std::move(file), 0, size);
  }

  void close() override { tls_->close(); }
  void closeIfDelivered() override {
    // Closes the TCP connection below and not the session, whose closing would go on waiting for
    // the peer. While the peer still lacks something, nothing happens.
    if (tls_->peerHasAll()) zrtNetStreamClose(&wire());
  }
  void abort() override { tls_->abort(); }

 private:
  // The events and both modes are set together, so that attach() and detach() can't leave the
  // stream in different modes.
  void setEvents(const ztlsstreamevents& events) {
    tls_->setEvents(events, nullptr);
    tls_->readContinuously();
    tls_->stayOpen();
  }

  // Released before the base class's reference to the TCP stream, as members of a derived class go
  // first.
  tls::StreamPtr tls_;
};

}  // namespace

Owned<Transport> Transport::overTls(ztlsstream* stream) {
  return Owned<Transport>(new (onHeap()) TlsTransport(stream));
}

}  // namespace cvn
