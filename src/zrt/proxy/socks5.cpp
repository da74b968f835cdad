// SOCKS5 (RFC 1928): agreeing on a method, perhaps a password (RFC 1929), and then CONNECT.
#include <algorithm>

#include "zrt/core/bytes.h"
#include "zrt/crypto/secret.h"
#include "zrt/net/lookup.h"
#include "zrt/proxy/handshake.h"

namespace zrt::proxy {
namespace {

constexpr uint8 kVersion = 5, kPasswordVersion = 1, kConnectCommand = 1;
enum Method : uint8 { kAnonymous = 0, kPassword = 2, kNoMethod = 0xff };
enum AddressType : uint8 { kIPv4 = 1, kName = 3, kIPv6 = 4 };

// A reply to CONNECT is a header, an address and a port.
constexpr size_t kHeaderSize = 4, kPortSize = 2;
// The password message is the longest one sent: a version, two length bytes and two fields. With
// fields of 255 bytes, the most that one length byte can tell, that makes 513. The same size
// bounds what read() looks at, and the longest CONNECT reply, 4 + 1 + 255 + 2 = 262 bytes, fits as
// well.
constexpr size_t kLongestMessage = 3 + 2 * kLongestSocksField;

constexpr cstr kAuthenticate = "authenticate-socks5", kConnect = "connect-socks5";

// By znetsocks5reply.
constexpr cstr kRefusals[] = {nullptr,
                              "SOCKS5 proxy reported a general failure",
                              "SOCKS5 proxy denied the connection by policy",
                              "SOCKS5 proxy could not reach the network",
                              "SOCKS5 proxy could not reach the host",
                              "SOCKS5 target refused the connection",
                              "SOCKS5 proxy reported an expired TTL",
                              "SOCKS5 proxy does not support CONNECT",
                              "SOCKS5 proxy does not support the target address type"};

Failed failPeer(cstr operation, cstr message) {
  return kNetErrors.fail(ZERR_PROTOCOL, ZNET_ERROR_PROXY_PROTOCOL, operation, message);
}

Failed failAuth(cstr message) {
  return kNetErrors.fail(ZERR_PERMISSION, ZNET_ERROR_PROXY_AUTH, kAuthenticate, message);
}

// Codes 1 to 8 pick a message from the table, and 9 to 255 get the general one. The null at 0
// belongs to success, with which readConnect() doesn't come here.
Failed failRefused(uint8 code) {
  return kNetErrors.fail(ZERR_IO, ZNET_ERROR_PROXY_CONNECT, kConnect,
                         code < std::size(kRefusals)
                             ? kRefusals[code]
                             : "SOCKS5 proxy returned an unknown failure code");
}

// Works as a chain in which each message sent also sets the reader of its reply. It goes from
// writeFirst() to readMethod(), through writePassword() and readVerdict() if the proxy picks the
// password, then from writeConnect() to readConnect(), which sets open_. A reader returns false
// after raising an error, and true without consuming anything if it needs more bytes.
class Socks5Handshake final : public znetproxyhandshake {
 public:
  const znetproxyendpoint* bound() const override { return &bound_; }

 private:
  using Reader = bool (Socks5Handshake::*)(znetbuf* input, ByteSpan reply);

  // A password is ruled out only by NONE and anonymity only by REQUIRED; with another setting both
  // are offered and the proxy chooses.
  bool allows(Method method) const {
    return proxy().Auth != (method == kPassword ? ZNET_PROXY_AUTH_NONE : ZNET_PROXY_AUTH_REQUIRED);
  }

  // Queues what `write(ByteWriter&)` puts. `reader` is for the reply.
  bool send(Reader reader, auto write) {
    crypto::SecretBytes<kLongestMessage> room;
    ByteWriter message(room);
    write(message);
    reader_ = reader;
    constexpr Call call{kNetErrors, ZNET_ERROR_PROXY_CREATE, "queue-proxy-handshake"};
    return zrtNetBufAppend(&output_, room.data(), message.size()) ||
           call.wrap("proxy output allocation failed");
  }

  // No reply is shorter than two bytes.
  bool read(znetbuf* input) override {
    crypto::SecretBytes<kLongestMessage> room;
    // Peeking leaves the bytes in the input, so a reader sees its reply from the first byte again
    // on each call until it consumes it.
    size_t size = zrtNetBufPeek(input, 0, room.data(), room.size());
    return size < 2 || (this->*reader_)(input, {room.data(), size});
  }

  bool writeFirst() override {
    return send(&Socks5Handshake::readMethod, [&](ByteWriter& message) {
      message.u8(kVersion);
      // One byte in front counts the methods: with both allowed the message is 5, 2, 0, 2, and
      // with anonymity alone 5, 1, 0.
      auto methods = message.prefixed<1>();
      for (Method method : {kAnonymous, kPassword}) {
        if (allows(method)) message.u8(method);
      }
    });
  }

  bool readMethod(znetbuf* input, ByteSpan reply) {
    if (reply[0] != kVersion) {
      return failPeer("negotiate-socks5", "SOCKS5 method reply has an invalid version");
    }
    auto method = static_cast<Method>(reply[1]);
    if (method == kNoMethod) return failAuth("SOCKS5 proxy rejected all authentication methods");
    // The proxy may answer with a method that it wasn't offered, so the choice goes through
    // allows() once more.
    if ((method != kAnonymous && method != kPassword) || !allows(method)) {
      return failAuth("SOCKS5 proxy selected a disallowed authentication method");
    }
    // Consumes the two bytes of this reply and no more; what lies behind them is for the next
    // reader.
    return (method == kPassword ? writePassword() : writeConnect()) && zrtNetBufConsume(input, 2);
  }

  bool writePassword() {
    // For "user" and "secret" this is 1, 4, the name, 6, the password: 13 bytes.
    return send(&Socks5Handshake::readVerdict, [&](ByteWriter& message) {
      message.u8(kPasswordVersion);
      message.putPrefixed<1>(proxy().Username);
      message.putPrefixed<1>(proxy().Password);
    });
  }

  bool readVerdict(znetbuf* input, ByteSpan reply) {
    // This exchange has a version number of its own, 1 and not 5.
    if (reply[0] != kPasswordVersion) {
      return failPeer(kAuthenticate, "SOCKS5 password reply has an invalid version");
    }
    if (reply[1] != 0) return failAuth("SOCKS5 username or password was rejected");
    return writeConnect() && zrtNetBufConsume(input, 2);
  }

  bool writeConnect() {
    return send(&Socks5Handshake::readConnect, [&](ByteWriter& message) {
      message.u8(kVersion);
      message.u8(kConnectCommand);
      message.u8(0);
      if (znetaddr address; net::parseNumericHost(host_.view(), 0, &address)) {
        bool v4 = address.Family == ZNET_FAMILY_IPV4;
        message.u8(v4 ? kIPv4 : kIPv6);
        message.put(ByteSpan(address.Address, v4 ? 4 : 16));
      } else {
        message.u8(kName);
        message.putPrefixed<1>(host_.view());
      }
      message.u16(port_);
    });
  }

  bool readConnect(znetbuf* input, ByteSpan reply) {
    if (reply.size() < kHeaderSize) return true;
    if (reply[0] != kVersion || reply[2] != 0) {
      return failPeer(kConnect, "SOCKS5 CONNECT reply header is invalid");
    }
    // Stored before the check, so that the code is kept for a refusal too.
    code_ = reply[1];
    // The header is enough to tell a refusal, so the address behind it isn't waited for.
    if (reply[1] != ZNET_SOCKS5_SUCCEEDED) return failRefused(reply[1]);
    size_t size;
    if (!measureReply(reply, &size)) return false;
    // Has to come before the wait below: a reply larger than the limit might never arrive in full,
    // and the handshake would hang.
    if (size > receiveLimit_) {
      return failLimit(kConnect, "SOCKS5 CONNECT reply exceeds the receive limit");
    }
    if (reply.size() < size) return true;
    readBound(reply.first(size));
    open_ = true;
    // Bytes behind the reply already belong to the tunnel and stay in the input.
    return zrtNetBufConsume(input, size);
  }

  // Until a name's length has come, the least that the size can be. That byte is not even looked at
  // if it lies beyond the limit, where a transport may have stopped reading.
  bool measureReply(ByteSpan reply, size_t* size) const {
    switch (reply[kHeaderSize - 1]) {
      case kIPv4:
        *size = kHeaderSize + 4 + kPortSize;
        return true;
      case kIPv6:
        *size = kHeaderSize + 16 + kPortSize;
        return true;
      case kName:
        *size = kHeaderSize + 1;
        // With a limit of 4, the size stays at 5 and readConnect() fails on the limit. With a
        // higher limit and only 4 bytes here, it waits for the fifth.
        if (std::min(reply.size(), receiveLimit_) < *size) return true;
        *size += reply[kHeaderSize] + kPortSize;
        return reply[kHeaderSize] || failPeer(kConnect, "SOCKS5 bound host is empty");
      default:
        return failPeer(kConnect, "SOCKS5 CONNECT reply address type is invalid");
    }
  }

  // Needs the whole reply, as measured by measureReply(). Reading begins at the address type, the
  // last byte of the header.
  void readBound(ByteSpan reply) {
    ByteReader fields(reply.subspan(kHeaderSize - 1));
    if (uint8 type = fields.u8(); type == kName) {
      ByteSpan name = fields.takePrefixed<1>();
      // Copied because `reply` lies in a local buffer of read(), while bound() hands out the
      // endpoint later. Host points into this object and is valid only as long as it lives.
      std::ranges::copy(name, boundName_.begin());
      bound_.Host = {boundName_.data(), name.size()};
    } else {
      bound_.Address.Family = type == kIPv4 ? ZNET_FAMILY_IPV4 : ZNET_FAMILY_IPV6;
      std::ranges::copy(fields.take(type == kIPv4 ? 4 : 16), bound_.Address.Address);
    }
    bound_.Address.Port = fields.u16();
  }

  // Has no value before writeFirst(), so read() must not be called earlier.
  Reader reader_;
  znetproxyendpoint bound_ = {};
  crypto::SecretArray<char, kLongestSocksField + 1> boundName_ = {};
};

}  // namespace

HandshakePtr newSocks5Handshake() { return HandshakePtr(new (onHeap()) Socks5Handshake); }

// True if the target can be sent. A numeric host passes whatever its length, because
// writeConnect() sends it as 4 or 16 bytes and not behind a length byte.
bool checkSocks5Target(const znetproxy* proxy, std::string_view host, cstr operation) {
  znetaddr address;
  return proxy->info.Type != ZNET_PROXY_SOCKS5 || host.size() <= kLongestSocksField ||
         net::parseNumericHost(host, 0, &address) ||
         failLimit(operation, "SOCKS5 target host exceeds the protocol limit");
}

}  // namespace zrt::proxy
