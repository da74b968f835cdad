// The byte stream under a protocol driver, so that each driver is written once for TCP and for TLS.
//
// It is used on its worker only. No event comes from inside a call, and the transport outlives its
// events, so a driver is never re-entered and needs no references.
#pragma once

#include <span>

#include "cvnbase.h"
#include "zrt/net/tcp/stream.h"

namespace cvn {

class Transport {
 public:
  // A driver's side. The very last that it hears is streamClosed(), whoever has the events by then.
  class Receiver : public zrt::net::StreamKeeper {
   public:
    // What it leaves in input() stays there, and more is added up to the server's receive limit.
    virtual void onInput() = 0;
    // The peer will send no more.
    virtual void onInputEnd() = 0;
    // queuedBytes() has fallen to 0.
    virtual void onDrain() {}
    virtual void onClose(znetresult, const zerror*) {}

   protected:
    ~Receiver() = default;
  };

  // Each takes a reference of its own to the open stream.
  static zrt::Owned<Transport> overTcp(znetstream* stream);
  static zrt::Owned<Transport> overTls(ztlsstream* stream);
  virtual ~Transport() = default;

  // Starts the events. Called once.
  virtual void attach(Receiver& receiver) = 0;
  // Ends them, for somebody who goes on with stream() itself and may set other events.
  virtual void detach() = 0;
  // Lets each read grow while input streams in.
  virtual void readInBulk() {}

  // As scripts and the runtime's functions take it.
  virtual CVN_StreamConn stream() const = 0;
  // The TCP connection at the bottom.
  znetstream& wire() const { return *wire_; }

  // ---- Input ----

  // May be pulled up, but is consumed only through consume().
  virtual znetbuf& input() = 0;
  virtual void consume(size_t size) = 0;
  // Has onInput() called again soon for what it leaves there, though nothing more may come. The end
  // of the input waits for that.
  virtual void readAgain() = 0;

  // ---- Output, which no write limit holds back. False if it is closing or memory is short. ----

  virtual bool takesSends() const = 0;
  virtual size_t queuedBytes() const = 0;

  // Room for `size` bytes, not 0, or null. After a success commit() must be the next call, and
  // sends so many of them, which may be none.
  virtual uint8* reserve(size_t size) = 0;
  virtual void commit(size_t size) = 0;
  bool send(std::string_view bytes) {
    uint8* room = reserve(bytes.size());
    if (room) commit(std::copy(bytes.begin(), bytes.end(), room) - room);
    return room;
  }
  // Memory that outlives the transport.
  virtual bool sendLasting(zbytesview data) = 0;
  // The first `size` bytes of a file, which take no memory however slow the peer is. The next send
  // has to wait for onDrain().
  virtual bool sendFile(zrt::platform::Descriptor file, uint64 size) = 0;

  // ---- The end ----

  // Once all that is queued has been sent.
  virtual void close() = 0;
  // For one that is closing: ends it if only the peer's answer to that is missing.
  virtual void closeIfDelivered() {}
  // At once, with a reset.
  virtual void abort() = 0;

 protected:
  explicit Transport(znetstream* wire) : wire_(zrtNetStreamRef(wire)) {}

 private:
  zrt::net::StreamPtr wire_;
};

}  // namespace cvn
