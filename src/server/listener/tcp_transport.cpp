// A TCP stream offers all that a transport promises.
#include "server/listener/transport.h"

namespace cvn {
namespace {

using namespace zrt;

// Not through the stream's data, which belongs to the script.
Transport::Receiver& receiverOf(znetstream* stream) {
  // The cast holds because attach() stores a Receiver here before it sets any event.
  return static_cast<Transport::Receiver&>(*stream->keeper);
}

class TcpTransport final : public Transport {
 public:
  explicit TcpTransport(znetstream* stream) : Transport(stream) {}

  void attach(Receiver& receiver) override {
    // The keeper goes first, since each handler below finds its receiver through it.
    wire().keeper = &receiver;
    wire().setEvents(
        {.Read = [](znetstream* stream, znetbuf*, ptr) { receiverOf(stream).onInput(); },
         .End = [](znetstream* stream, ptr) { receiverOf(stream).onInputEnd(); },
         .Drain = [](znetstream* stream, ptr) { receiverOf(stream).onDrain(); },
         .Close = [](znetstream* stream, znetresult result, const zerror* error,
                     ptr) { receiverOf(stream).onClose(result, error); }});
  }
  // Only the handlers go. The keeper stays, so the receiver can still hear streamClosed() when
  // somebody else has the events.
  void detach() override { wire().setEvents({}); }
  void readInBulk() override { wire().readInBulk(); }

  // The pointer is only lent: whoever keeps it beyond the transport's life needs a reference of
  // their own.
  CVN_StreamConn stream() const override { return {.tcp = &wire()}; }

  znetbuf& input() override { return wire().input(); }
  void consume(size_t size) override { wire().consume(size); }
  void readAgain() override { wire().readAgain(); }

  bool takesSends() const override { return wire().takesSends(); }
  size_t queuedBytes() const override { return wire().queuedBytes(); }
  uint8* reserve(size_t size) override { return wire().reserve(size).data(); }
  void commit(size_t size) override { wire().commit(size); }
  // Any result but ZNET_RESULT_OK becomes false, so a driver can't tell a closing stream from a
  // lack of memory.
  bool sendLasting(zbytesview data) override { return wire().sendLasting(data) == ZNET_RESULT_OK; }
  bool sendFile(platform::Descriptor file, uint64 size) override {
    // The descriptor is moved into the call, so the caller has nothing left to close, whatever the
    // result.
    return wire().sendFile(std::move(file), 0, size) == ZNET_RESULT_OK;
  }

  void close() override { zrtNetStreamClose(&wire()); }
  void abort() override { zrtNetStreamAbort(&wire()); }
};

}  // namespace

// The base class takes the reference, so the caller keeps its own and has to drop it, as
// acceptPlain() does. The result may be null, which deliver() checks for.
Owned<Transport> Transport::overTcp(znetstream* stream) {
  return Owned<Transport>(new (onHeap()) TcpTransport(stream));
}

}  // namespace cvn
