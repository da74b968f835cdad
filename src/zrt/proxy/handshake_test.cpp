#include "testing/memory_testing.h"
#include "zrt/proxy/proxy_testing.h"

namespace zrt::test {
namespace {

constexpr auto kSocks = ZNET_PROXY_SOCKS5, kHttp = ZNET_PROXY_HTTP_CONNECT;
constexpr size_t kSteps[] = {1, SIZE_MAX};

std::string repeat(std::string_view text, int times) {
  std::string all;
  while (times--) all += text;
  return all;
}

TEST(Proxy, ChecksCredentialsAgainstTheProtocolAndThePolicy) {
  EXPECT_FAILS(makeProxy(kSocks, std::string(256, 'u')), ZERR_RANGE);
  EXPECT_TRUE(makeProxy(kHttp, std::string(256, 'u'), "a:b"));
  EXPECT_FAILS(makeProxy(kHttp, "a:b"), ZERR_VALUE, "HTTP Basic proxy username contains a colon");
  EXPECT_FAILS(makeProxy(kSocks, "u", "", ZNET_PROXY_AUTH_NONE), ZERR_VALUE);
  EXPECT_FAILS(makeProxy(kSocks, "", "", ZNET_PROXY_AUTH_OPTIONAL), ZERR_VALUE);

  ProxyPtr proxy = makeProxy(kSocks, "", "pw");
  znetproxyinfo info;
  ASSERT_TRUE(zrtNetProxyInfo(proxy.get(), &info));
  EXPECT_EQ(info.Auth, ZNET_PROXY_AUTH_REQUIRED);
  EXPECT_STREQ(info.Host.Data, "127.0.0.1");
  EXPECT_EQ(asText(info.Password), "pw");
}

TEST(Socks5, OpensTunnelsAndLeavesWhatFollowsTheReply) {
  const struct {
    znetproxyauth auth;
    cstr host, replies, sent, bound;
  } cases[] = {{ZNET_PROXY_AUTH_NONE, "1.2.3.4",
                "0500"
                "050000010a0000010050",
                "050100"
                "050100010102030401bb",
                "10.0.0.1"},
               {ZNET_PROXY_AUTH_NONE, "[::1]",
                "0500"
                "050000010a0000010050",
                "050100"
                "050100040000000000000000000000000000000101bb",
                "10.0.0.1"},
               {ZNET_PROXY_AUTH_REQUIRED, "ab",
                "0502"
                "0100"
                "050000030268690050",
                "050102"
                "010175027077"
                "0501000302616201bb",
                "hi"},
               {ZNET_PROXY_AUTH_OPTIONAL, "::1%7",
                "0500"
                "05000004000000000000000000000000000000020050",
                "05020002"
                "050100040000000000000000000000000000000101bb",
                "::2"}};
  for (auto [auth, host, replies, sent, bound] : cases) {
    ProxyPtr proxy =
        auth == ZNET_PROXY_AUTH_NONE ? makeProxy(kSocks) : makeProxy(kSocks, "u", "pw", auth);
    for (size_t step : kSteps) {
      Conversation talk(proxy, host, fromHex(replies) + "hello", step);
      EXPECT_EQ(toHex(talk.sent), sent);
      EXPECT_EQ(talk.left, "hello");
      znetproxyendpoint far;
      ASSERT_TRUE(zrtNetProxyHandshakeBound(talk.handshake.get(), &far));
      EXPECT_EQ(far.Host.Data ? far.Host.Data : takeText(zrtNetAddrString(&far.Address)), bound);
      EXPECT_EQ(far.Address.Port, 80);
    }
  }
}

TEST(Socks5, RefusesWhatAProxyMustNotSay) {
  const struct {
    cstr replies, error;
    size_t limit = 16;
  } cases[] = {{"0402", "SOCKS5 method reply has an invalid version"},
               {"05ff", "SOCKS5 proxy rejected all authentication methods"},
               {"0500", "SOCKS5 proxy selected a disallowed authentication method"},
               {"05020500", "SOCKS5 password reply has an invalid version"},
               {"05020101", "SOCKS5 username or password was rejected"},
               {"0502010005000101", "SOCKS5 CONNECT reply header is invalid"},
               {"0502010005050001", "SOCKS5 target refused the connection"},
               {"0502010005090001", "SOCKS5 proxy returned an unknown failure code"},
               {"0502010005000002", "SOCKS5 CONNECT reply address type is invalid"},
               {"050201000500000300", "SOCKS5 bound host is empty"},
               {"0502010005000004", "SOCKS5 CONNECT reply exceeds the receive limit"},
               {"0502010005000003", "SOCKS5 CONNECT reply exceeds the receive limit", 4}};
  ProxyPtr proxy = makeProxy(kSocks, "u", "pw");
  for (auto [replies, error, limit] : cases) {
    EXPECT_EQ(Conversation(proxy, "host", fromHex(replies), 1, limit).error, error);
  }
  EXPECT_EQ(Conversation(proxy, std::string(256, 'h'), "", 1).error,
            "SOCKS5 target host exceeds the protocol limit");
}

TEST(HttpConnect, WritesOnlyTargetsThatStayTargets) {
  EXPECT_EQ(Conversation(makeProxy(kHttp, "Aladdin", "open sesame"), "example.com", "", 7).sent,
            "CONNECT example.com:443 HTTP/1.1\r\nHost: example.com:443\r\n"
            "Proxy-Authorization: Basic QWxhZGRpbjpvcGVuIHNlc2FtZQ==\r\n\r\n");
  ProxyPtr proxy = makeProxy(kHttp);
  for (cstr host : {"fe80::1%7", "[fe80::1%7]"}) {
    EXPECT_EQ(Conversation(proxy, host, "", 7).sent,
              "CONNECT [fe80::1%257]:443 HTTP/1.1\r\nHost: [fe80::1%257]:443\r\n\r\n");
  }
  for (cstr host : {"[example]", "[1.2.3.4]", "[", "a:80", "a@b", "a\r\nX: y", "a b"}) {
    EXPECT_EQ(Conversation(proxy, host, "", 7).error,
              "HTTP CONNECT target host is not a valid authority");
  }
}

TEST(HttpConnect, JudgesResponses) {
  std::string ok = "HTTP/1.1 200 OK\r\n\r\n", interim = "HTTP/1.1 100 Continue\r\n\r\n";
  constexpr cstr kTooLong = "HTTP CONNECT response Header exceeds the receive limit";
  const struct {
    std::string replies;
    cstr error;
    uint32 code;
    size_t limit = 100;
  } cases[] = {
      {repeat(interim, 8) + "HTTP/1.0 204 Fine\r\nContent-Length: 3\r\n\r\nhello", "", 204},
      {ok + "hello", "", 200, ok.size()},
      {ok, kTooLong, 0, ok.size() - 1},
      {repeat("x", 100), kTooLong, 0},
      {repeat(interim, 9) + ok, "HTTP CONNECT sent too many interim responses", 100},
      {"HTTP/1.1 101 Go\r\n\r\n", "HTTP CONNECT cannot switch protocols with status 101", 101},
      {"HTTP/1.1 407 Who\r\n\r\n", "HTTP CONNECT proxy authentication failed", 407},
      {"HTTP/1.1 502 No\r\n\r\n", "HTTP CONNECT proxy rejected the tunnel", 502},
      {"SSH-2.0\r\r\n\r\n", "HTTP CONNECT response is malformed", 0}};
  ProxyPtr proxy = makeProxy(kHttp);
  for (const auto& [replies, error, code, limit] : cases) {
    for (size_t step : kSteps) {
      Conversation talk(proxy, "host", replies, step, limit);
      EXPECT_EQ(talk.error, error) << replies;
      EXPECT_EQ(talk.handshake->code().value_or(0), code);
      EXPECT_TRUE(*error || (talk.state == ZNET_PROXY_HANDSHAKE_READY && talk.left == "hello"));
    }
  }
}

TEST(ProxyHandshake, WipesWhatItHasSentAndSurvivesALackOfMemory) {
  Handle<znetbufpool, zrtNetBufPoolDestroy> pool(zrtNetBufPoolCreate(nullptr));
  ProxyPtr proxy = makeProxy(kHttp, "u", "pw");
  znetproxyhandshakeconfig config{proxy.get(), strView("host"), 1, 100};
  failEachAllocation([&] { return HandshakePtr(zrtNetProxyHandshakeCreate(&config)) != nullptr; });

  config.Pool = pool.get();  // Which keeps the block, so that it can be looked at afterwards.
  HandshakePtr handshake(zrtNetProxyHandshakeCreate(&config));
  znetspan output;
  ASSERT_TRUE(zrtNetProxyHandshakeOutput(handshake.get(), &output));
  EXPECT_FAILS(zrtNetProxyHandshakeSent(handshake.get(), output.Size + 1), ZERR_STATE);
  EXPECT_EQ(zrtNetProxyHandshakeSent(handshake.get(), 10), 10u);
  handshake.reset();
  EXPECT_EQ(std::count(output.Data, output.Data + output.Size, 0), ptrdiff_t(output.Size));
}

}  // namespace
}  // namespace zrt::test
