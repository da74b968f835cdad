// What the tests of TLS streams share: a listener and a log of events.
#pragma once

#include "zrt/net/tcp/tcp_testing.h"
#include "zrt/tls/server/server_testing.h"
#include "zrt/tls/stream/listener.h"
#include "zrt/tls/stream/stream.h"

namespace zrt::tls {

using async::FuturePtr;
using test::endOf;
using test::eventually;
using test::pattern;
using test::soon;

// A stream's events as "open end close:0". Read is not logged, and is there only with `onRead`.
class StreamLog : public test::WordLog {
 public:
  // The table's functions look these up when the event comes, but events() decides whether Read
  // and Writable exist at all, so set those two before calling it.
  std::function<void(ztlsstream*)> onOpen, onRead, onWritable;

  // The table must be registered with this log as its data, since each function casts that pointer
  // back.
  ztlsstreamevents events() const {
    ztlsstreamevents table = {
        .Open = [](ztlsstream* stream, ptr log) { of(log).add("open", of(log).onOpen, stream); },
        .Read = [](ztlsstream* stream, znetbuf*, ptr log) { of(log).onRead(stream); },
        .End = [](ztlsstream*, ptr log) { of(log).add("end"); },
        .Writable = [](ztlsstream* stream, ptr log) { of(log).onWritable(stream); },
        .Drain = [](ztlsstream*, ptr log) { of(log).add("drain"); },
        .Close = [](ztlsstream*, znetresult result, const zerror*,
                    ptr log) { of(log).add("close:" + std::to_string(result)); },
        .Ticket = [](ztlsstream*, ptr log) { of(log).add("ticket"); }};
    // A stream without a Read behaves differently: it goes on taking input that nobody consumes.
    // An empty function must not be called either.
    if (!onRead) table.Read = nullptr;
    if (!onWritable) table.Writable = nullptr;
    return table;
  }

 private:
  static StreamLog& of(ptr log) { return *static_cast<StreamLog*>(log); }
};

// Takes out what is available now and does not wait for more.
inline std::string readAll(ztlsstream* stream) {
  std::string data(zrtTlsStreamAvailable(stream), '\0');
  size_t size;
  if (!data.empty()) zrtTlsStreamRead(stream, data.data(), data.size(), &size);
  return data;
}

// As protocol drivers send.
inline void sendCopy(ztlsstream* stream, std::string_view data) {
  std::span<uint8> room = stream->reserve(data.size());
  // A stream that takes no more sends reserves nothing. The assertion then returns before the copy
  // and the commit.
  ASSERT_GE(room.size(), data.size());
  std::ranges::copy(data, room.begin());
  stream->commit(data.size());
}

// What a receive brings, or nothing if it ends otherwise.
inline std::string textOf(const FuturePtr& future) {
  if (endOf(future.get()) != ZFUTURE_RESOLVED) return "";
  auto* received = static_cast<znetbytes*>(zrtFutureValue(future.get()));
  // The text is copied out, so it may outlive the future.
  return std::string(asText(zrtNetBytesView(received)));
}

inline std::string errorOf(const StreamPtr& stream) {
  const zerror* error = zrtTlsStreamError(stream.get());
  return error ? zrtErrorMessage(error) : "";
}

class ListenerTest : public testing::Test {
 protected:
  // Both timeouts start out generous. A test that is about a timeout shortens it before it
  // connects.
  explicit ListenerTest(uint32 workers = 2) : engine(workers) {
    zrtTlsListenerConfigInit(&config);
    config.Listen.Address = test::loopback();
    config.Tls.Identity = identity_;
    config.Stream.HandshakeTimeout = config.Stream.CloseTimeout = test::kPatience;
  }
  ~ListenerTest() {
    if (listener) zrtTlsListenerClose(listener.get());
  }

  // The same data goes to the listener's events and to those of its streams.
  void listen(const ztlslistenerevents& events, const ztlsstreamevents& streamEvents, ptr data) {
    listener.reset(zrtTlsListenerStart(engine, &config, &events, &streamEvents, data));
    znetaddr address;
    ASSERT_TRUE(zrtTlsListenerLocal(listener.get(), &address));
    // Clients connect to the port the listener reports once it runs.
    port = address.Port;
  }
  StreamPtr accept() {
    return StreamPtr(zrtTlsListenerAcceptWait(listener.get(), soon(), nullptr));
  }

  const ztlsidentity* identity_ = testIdentity().identity.get();  // It stays, and is no leak.
  // Members go in reverse order: the listener, the engine, then the log that callbacks write to,
  // and this one after them all. Keep the order when adding members.
  test::ExpectNoLeaks noLeaks;
  StreamLog log;
  test::Engine engine;
  ztlslistenerconfig config;
  ListenerPtr listener;
  uint16 port = 0;
};

}  // namespace zrt::tls
