/*
 * Runs TLS dials through a CONNECT tunnel that the test serves itself. startAndHear() accepts the
 * dial's connection at `gate` and checks the request, which leaves `near` as the proxy's end of
 * it. A test then either connects `far` to the target and relays between the two, or ends the dial
 * early by closing or cancelling.
 */
#include "zrt/proxy/proxy_testing.h"
#include "zrt/tls/stream/dial_testing.h"
#include "zrt/tls_proxy.h"

namespace zrt::tls {
namespace {

// The test itself is the proxy.
class TlsThroughProxy : public DialTest {
 protected:
  DialPtr startAndHear() {
    gate.listen(1);
    DialPtr dial(zrtTlsDialProxy(engine, resolver, proxy.get(), "far.test", 443, &tls, &dialConfig,
                                 nullptr, nullptr, onDone, this));
    near = gate.accept();
    std::string request = "CONNECT far.test:443 HTTP/1.1\r\nHost: far.test:443\r\n\r\n";
    EXPECT_EQ(near.receive(request.size()), request);
    EXPECT_EQ(zrtTlsDialState(dial.get()), ZTLS_DIAL_CONNECTING);
    return dial;
  }

  // An empty read is the end of the data; shutting down the other side passes that end on.
  static void relay(test::Peer& from, test::Peer& to) {
    for (std::string data; !(data = from.receiveSome()).empty();) to.send(data);
    to.shutdown();
  }

  test::Peer gate, near, far;
  proxy::ProxyPtr proxy =
      test::makeProxy(ZNET_PROXY_HTTP_CONNECT, "", "", ZNET_PROXY_AUTH_AUTO, gate.bind());
};

TEST_F(TlsThroughProxy, ShakesHandsWithTheHostInsideTheTunnel) {
  DialPtr dial = startAndHear();
  far.connect(port);
  near.send("HTTP/1.1 200 OK\r\n\r\n");
  // Both directions must run at once with the wait for the outcome, because the TLS handshake
  // needs bytes to flow both ways before the dial can complete.
  test::race({[&] { relay(near, far); }, [&] { relay(far, near); },
              [&] { EXPECT_EQ(outcome(dial), "open"); }});
  EXPECT_EQ(names.until("verify"), "asked:far.test verify:far.test");
  EXPECT_EQ(resolver.lookups, 1);
}

TEST_F(TlsThroughProxy, EndsWithTheProxysRefusalOrACancel) {
  DialPtr dial = startAndHear();
  near.close();
  EXPECT_EQ(outcome(dial), "proxy closed before completing the handshake");
  dial = startAndHear();
  EXPECT_TRUE(zrtTlsDialCancel(dial.get()));
  EXPECT_EQ(outcome(dial), "TLS dial was cancelled");
}

}  // namespace
}  // namespace zrt::tls
