// OpenSSL on a blocking socket as the client of a stream.
#pragma once

#include "zrt/tls/openssl_testing.h"
#include "zrt/tls/stream/stream_testing.h"

namespace zrt::tls {

class SocketClient {
 public:
  bool useOnly(ztlscipher cipher) { return tls_.useOnly(cipher); }

  bool connect(uint16 port) {
    if (!socket.connect(port)) return false;
    for (std::string input; socket.send(tls_.step(input)) && !SSL_is_init_finished(tls_.ssl());) {
      if ((input = socket.receiveSome()).empty()) return false;
    }
    return SSL_is_init_finished(tls_.ssl());
  }

  // These two only return what would go on the wire.
  std::string seal(std::string_view data) {
    tls_.write(data);
    return tls_.step();
  }
  std::string closeNotify() {
    SSL_shutdown(tls_.ssl());
    return tls_.step();
  }

  bool send(std::string_view data) { return socket.send(seal(data)); }
  bool sendClose() { return socket.send(closeNotify()); }

  // At least `size` bytes, or all up to the close_notify or the end. `pause` follows each receive.
  std::string receive(size_t size = SIZE_MAX, uint32 pause = 0) {
    std::string data;
    while (data.size() < size && !sawClose()) {
      std::string input = socket.receiveSome();
      if (input.empty()) break;
      tls_.step(input);
      data += tls_.takeReceived();
      if (pause) zrtSleep(pause);
    }
    return data;
  }

  bool sawClose() const { return SSL_get_shutdown(tls_.ssl()) & SSL_RECEIVED_SHUTDOWN; }
  const std::string& error() const { return tls_.error(); }

  test::Peer socket;

 private:
  SslContextPtr context_{SSL_CTX_new(TLS_client_method())};
  OpenSslPeer tls_{context_.get(), ZTLS_CLIENT};
};

// One server stream and its client, with a single worker: of two, a listener would pass over the
// first whenever a busy machine holds that up, and the tests expect the stream there.
class StreamTest : public ListenerTest {
 protected:
  StreamTest() : ListenerTest(1) {}
  ~StreamTest() {
    if (!stream) return;
    stream->abort();
    log.until("close");
  }

  void connect() {
    listen({}, log.events(), &log);
    ASSERT_TRUE(client.connect(port));
    stream = accept();
    log.until("open");
  }
  // So that the kernel takes little of what the client does not read.
  void connectNarrowly() {
    client.socket.set(SO_RCVBUF, 32768);
    connect();
    engine.run(
        [&] { zrtNetSocketSet(stream->transport().socket(), ZNET_OPTION_SEND_BUFFER, 32768); });
  }

  SocketClient client;
  StreamPtr stream;
};

}  // namespace zrt::tls
