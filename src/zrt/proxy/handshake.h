// A handshake: what its driver sees, and the base of the two protocols.
//
// A protocol only writes messages and reads replies. It has one message under way at a time, takes
// a reply from the input only when that is whole and accepted, and gives the same answer wherever
// the input is cut.
#pragma once

#include <optional>

#include "zrt/proxy/proxy.h"

struct znetproxyhandshake {
 public:
  znetproxyhandshake() = default;
  znetproxyhandshake(const znetproxyhandshake&) = delete;
  virtual ~znetproxyhandshake() { dropOutput(output_.Size); }

  // With a checked configuration.
  [[nodiscard]] bool start(const znetproxyhandshakeconfig& config);
  znetproxyhandshakestate step(znetbuf* input);
  // Wipes them too.
  void dropOutput(size_t size);

  znetproxyhandshakestate state() const {
    if (error_) return ZNET_PROXY_HANDSHAKE_ERROR;
    if (open_) return ZNET_PROXY_HANDSHAKE_READY;
    return output_.Size ? ZNET_PROXY_HANDSHAKE_WRITE : ZNET_PROXY_HANDSHAKE_READ;
  }
  const znetbuf& output() const { return output_; }
  const zerror* error() const { return error_.get(); }
  std::optional<uint32> code() const { return code_; }
  virtual const znetproxyendpoint* bound() const { return nullptr; }

 protected:
  // Both are false with the current error set. Having to wait for input is no failure.
  [[nodiscard]] virtual bool writeFirst() = 0;
  [[nodiscard]] virtual bool read(znetbuf* input) = 0;

  const znetproxyinfo& proxy() const { return proxy_->info; }

  zrt::proxy::SecretText host_;
  uint16 port_;
  size_t receiveLimit_;

  znetbuf output_ = {};  // One block at most.
  std::optional<uint32> code_;
  bool open_ = false;

 private:
  zrt::proxy::ProxyPtr proxy_;
  zrt::ErrorPtr error_;
};

namespace zrt::proxy {

using HandshakePtr = Owned<znetproxyhandshake>;

constexpr size_t kDefaultReceiveLimit = 65536, kSmallestReceiveLimit = 4;

HandshakePtr newSocks5Handshake();
HandshakePtr newHttpConnectHandshake();

// Whether a SOCKS5 request can name the host, if that is the proxy's protocol.
[[nodiscard]] bool checkSocks5Target(const znetproxy* proxy, std::string_view host, cstr operation);

}  // namespace zrt::proxy
