// A handshake must end the same way wherever the replies are cut, never ask for more than its
// limit, and never let a target add to its request. The first bytes choose the proxy, the limit,
// the cut and the length of the target.
#include "testing/fuzz.h"
#include "zrt/proxy/proxy_testing.h"

namespace zrt::test {
namespace {

void check(const uint8* choices, std::string_view text) {
  bool http = choices[0] & 1, logsIn = choices[0] & 2, optional = logsIn && (choices[0] & 4);
  ProxyPtr proxy =
      makeProxy(http ? ZNET_PROXY_HTTP_CONNECT : ZNET_PROXY_SOCKS5, "", logsIn ? "secret" : "",
                optional ? ZNET_PROXY_AUTH_OPTIONAL : ZNET_PROXY_AUTH_AUTO);
  size_t limit = choices[1] ? choices[1] + 3 : kDefaultReceiveLimit;
  std::string_view host = text.substr(0, choices[3]), replies = text.substr(host.size());
  if (host.empty()) host = "example.com";

  Conversation whole(proxy, host, replies, SIZE_MAX, limit);
  Conversation cut(proxy, host, replies, choices[2] + 1, limit);
  require(whole.state == cut.state && whole.sent == cut.sent && whole.left == cut.left &&
          whole.error == cut.error);
  require(cut.buffered < limit && replies.ends_with(whole.left));
  if (http && whole.handshake) require(std::ranges::count(whole.sent, '\n') == 3 + logsIn);
}

}  // namespace
}  // namespace zrt::test

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  if (size >= 4) zrt::test::check(data, {reinterpret_cast<const char*>(data) + 4, size - 4});
  return 0;
}
