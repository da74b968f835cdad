// HTTP CONNECT (RFC 9110): one request, with Basic credentials if there are any, and the head of
// its response. A refusal's body is never read.
#include <algorithm>
#include <charconv>

#include "zrt/codec.h"
#include "zrt/core/bytes.h"
#include "zrt/crypto/secret.h"
#include "zrt/http1.h"
#include "zrt/net/address.h"
#include "zrt/proxy/handshake.h"

namespace zrt::proxy {
namespace {

using std::string_view;

constexpr int kMostInterimResponses = 8;
constexpr string_view kEndOfHead = "\r\n\r\n";

constexpr cstr kStart = "start-http-connect", kRead = "read-http-connect";
constexpr Call kAllocate{kNetErrors, ZNET_ERROR_PROXY_CREATE, kStart};
constexpr Call kParse{kNetErrors, ZNET_ERROR_PROXY_PROTOCOL, kRead};

bool isIPv6(string_view text) {
  znetaddr address;
  return net::parseAddress(&address, text, 0, true) == net::AddressParse::kParsed &&
         address.Family == ZNET_FAMILY_IPV6;
}

bool mayBeInName(uint8 byte) {
  return byte > ' ' && byte != 0x7f && string_view("#/?@[]:").find(byte) == string_view::npos;
}

// False for a host that would not stay one in the request.
bool writeAuthority(ByteWriter& authority, string_view host, uint16 port) {
  if (std::all_of(host.begin(), host.end(), mayBeInName)) {
    authority.put(host);
  } else {
    if (host.starts_with('[') && host.ends_with(']')) host = host.substr(1, host.size() - 2);
    if (!isIPv6(host)) return false;
    authority.put('[');
    for (char c : host) c == '%' ? authority.put(string_view("%25")) : authority.put(c);
    authority.put(']');
  }
  char digits[5];
  authority.put(':');
  authority.put(string_view(digits, std::to_chars(digits, std::end(digits), port).ptr));
  return authority.ok();
}

bool writeAuthorization(const znetproxyinfo& proxy, SecretText* value) {
  constexpr string_view kScheme = "Basic ";
  SecretText pair;
  if (!pair.assign({asText(proxy.Username), ":", asText(proxy.Password)})) return false;
  size_t size = (pair.view().size() + 2) / 3 * 4;
  if (!value->allocate(kScheme.size() + size)) return false;
  char* digits = value->data() + kScheme.copy(value->data(), kScheme.size());
  return zrtBase64Encode(pair.data(), pair.view().size(), digits, size + 1, &size, nullptr);
}

class HttpConnectHandshake final : public znetproxyhandshake {
 private:
  bool writeFirst() override {
    crypto::SecretBytes<kLongestHost + sizeof "[25]:65535"> room;
    ByteWriter authority(room);
    if (!writeAuthority(authority, host_.view(), port_)) {
      return failConfig(ZERR_VALUE, kStart, "HTTP CONNECT target host is not a valid authority");
    }
    SecretText authorization;
    bool logsIn = proxy().Auth != ZNET_PROXY_AUTH_NONE;
    if (logsIn && !writeAuthorization(proxy(), &authorization)) {
      return kAllocate.wrap("HTTP CONNECT scratch allocation failed");
    }
    zstrview target = strView(asText(bytesView(authority.written())));
    zhttpfield fields[] = {{strView("Host"), target},
                           {strView("Proxy-Authorization"), strView(authorization.view())}};
    return writeRequest(target, std::span(fields, logsIn ? 2 : 1));
  }

  bool writeRequest(zstrview target, std::span<const zhttpfield> fields) {
    size_t size;
    auto write = [&](znetwspan room) {
      return zrtHttp1RequestWrite(strView("CONNECT"), target, ZHTTP_VERSION_1_1, fields.data(),
                                  fields.size(), room.Data, room.Size, &size);
    };
    if (!write({})) {
      return kNetErrors.fail(ZERR_PROTOCOL, ZNET_ERROR_PROXY_PROTOCOL, kStart,
                             "HTTP CONNECT request validation failed");
    }
    znetwspan room;
    if (!zrtNetBufReserve(&output_, size, &room)) {
      return kAllocate.wrap("HTTP CONNECT output allocation failed");
    }
    write(room);
    return zrtNetBufCommit(&output_, size);
  }

  bool read(znetbuf* input) override {
    while (!open_) {
      size_t size = findHead(input);
      // A transport may stop reading at the limit, so the head must have ended by then.
      if (size ? size > receiveLimit_ : input->Size >= receiveLimit_) {
        return failLimit(kRead, "HTTP CONNECT response Header exceeds the receive limit");
      }
      if (size == 0) return true;
      if (!parseHead(input, size) || !acceptStatus(*code_)) return false;
      zrtNetBufConsume(input, size);
      searched_ = 0;
    }
    return true;
  }

  // Its size, or 0 if its end has yet to come.
  size_t findHead(const znetbuf* input) {
    if (searched_ > input->Size) searched_ = 0;
    for (size_t at; (at = zrtNetBufFind(input, kEndOfHead[0], searched_)) != ZRT_NPOS;) {
      char found[kEndOfHead.size()];
      searched_ = at;
      if (zrtNetBufPeek(input, at, found, sizeof found) < sizeof found) return 0;
      if (string_view(found, sizeof found) == kEndOfHead) return at + sizeof found;
      searched_++;
    }
    searched_ = input->Size;
    return 0;
  }

  bool parseHead(znetbuf* input, size_t size) {
    znetspan text;
    if (!zrtNetBufPullup(input, size, &text)) {
      return kNetErrors.wrap(ZNET_ERROR_PROXY_CREATE, kRead, "HTTP CONNECT response pullup failed");
    }
    zhttp1limits limits;
    zrtHttp1LimitsInit(&limits);
    limits.MaxHead = receiveLimit_;
    zhttp1head head;
    zrtHttp1HeadInit(&head, nullptr, 0);
    FreshError parsing;
    zhttp1status status = zrtHttp1ResponseParse({text.Data, size}, &head, &limits, nullptr);
    if (status != ZHTTP1_READY && status != ZHTTP1_FIELDS) {
      return fail({ZERR_PROTOCOL, kParse.code, 0, kNetErrors.name, kRead,
                   "HTTP CONNECT response is malformed", nullptr, zrtGetError()});
    }
    code_ = head.Status;
    return true;
  }

  bool acceptStatus(uint32 status) {
    if (status == 101) {
      return kParse.failPeer("HTTP CONNECT cannot switch protocols with status 101");
    }
    if (status / 100 == 1) {
      return ++interimResponses_ <= kMostInterimResponses ||
             kParse.failPeer("HTTP CONNECT sent too many interim responses");
    }
    if (status == 407) {
      return kNetErrors.fail(ZERR_PERMISSION, ZNET_ERROR_PROXY_AUTH, kRead,
                             "HTTP CONNECT proxy authentication failed");
    }
    open_ = status / 100 == 2;
    return open_ || kNetErrors.fail(ZERR_IO, ZNET_ERROR_PROXY_CONNECT, kRead,
                                    "HTTP CONNECT proxy rejected the tunnel");
  }

  size_t searched_ = 0;  // The head does not end before this.
  int interimResponses_ = 0;
};

}  // namespace

HandshakePtr newHttpConnectHandshake() { return HandshakePtr(new (onHeap()) HttpConnectHandshake); }

}  // namespace zrt::proxy
