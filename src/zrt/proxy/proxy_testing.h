// What the tests and the fuzzer of handshakes share.
#pragma once

#include <algorithm>
#include <string>

#include "zrt/proxy/handshake.h"

namespace zrt::test {

using namespace proxy;

inline ProxyPtr makeProxy(znetproxytype type, std::string_view username = {},
                          std::string_view password = {}, znetproxyauth auth = ZNET_PROXY_AUTH_AUTO,
                          uint16 port = 1080) {
  znetproxyconfig config{type, strView("127.0.0.1"), port,
                         auth, bytesView(username),  bytesView(password)};
  return ProxyPtr(zrtNetProxyCreate(&config));
}

// A handshake with a proxy whose replies are known in advance.
struct Conversation {
  // They arrive in pieces of `step` bytes, each a block of its own.
  Conversation(const ProxyPtr& proxy, std::string_view host, std::string_view replies, size_t step,
               size_t limit = kDefaultReceiveLimit) {
    znetproxyhandshakeconfig config{proxy.get(), strView(host), 443, limit};
    handshake.reset(zrtNetProxyHandshakeCreate(&config));
    znetbuf input = {};
    while (handshake && (state = zrtNetProxyHandshakeStep(handshake.get(), &input)) <
                            ZNET_PROXY_HANDSHAKE_READY) {
      if (znetspan output; zrtNetProxyHandshakeOutput(handshake.get(), &output)) {
        sent.append(output.Data, output.Data + std::min(step, output.Size));
        zrtNetProxyHandshakeSent(handshake.get(), std::min(step, output.Size));
        continue;
      }
      buffered = input.Size;
      if (replies.empty()) break;
      size_t size = std::min(step, replies.size());
      zrtNetBufAppendBorrow(&input, replies.data(), size);
      replies.remove_prefix(size);
    }
    left.resize(input.Size);
    zrtNetBufRead(&input, left.data(), left.size());
    left += replies;
    if (state == ZNET_PROXY_HANDSHAKE_ERROR)
      error = zrtErrorMessage(ErrorPtr(zrtTakeError()).get());
  }

  HandshakePtr handshake;
  znetproxyhandshakestate state = ZNET_PROXY_HANDSHAKE_ERROR;
  std::string sent, left, error;
  size_t buffered = 0;  // When it last asked for more.
};

}  // namespace zrt::test
