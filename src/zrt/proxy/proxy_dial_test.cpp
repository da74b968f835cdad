/*
 * Runs proxy dials in which the test plays the proxy through a socket, and others through
 * microsocks or tinyproxy as child processes. The fixture starts a dial, stores what its
 * completion callback reports, and turns that into one string to compare. A test that scripts the
 * proxy calls startAndHear(), answers or misbehaves through `peer`, and then waits in outcome().
 * Several dials can follow each other in one test because start() first discards the last one,
 * which also checks that it completed exactly once.
 */
#include <fcntl.h>
#include <signal.h>
#include <spawn.h>
#include <sys/wait.h>

#include "zrt/net/resolver_testing.h"
#include "zrt/net/tcp/tcp_testing.h"
#include "zrt/proxy/proxy_testing.h"

namespace zrt::test {
namespace {

constexpr auto kSocks = ZNET_PROXY_SOCKS5, kHttp = ZNET_PROXY_HTTP_CONNECT;
// What the dial sends for the default arguments of start(). startAndHear() reads just this many
// bytes, so the two must change together.
constexpr std::string_view kRequest = "CONNECT host:80 HTTP/1.1\r\nHost: host:80\r\n\r\n";
constexpr std::string_view kAccepted = "HTTP/1.1 200 OK\r\n\r\n";

// A dial whose proxy is the test itself, unless it is given another.
class ProxyDial : public testing::Test {
 protected:
  ProxyDial() {
    zrtNetProxyDialConfigInit(&config);
    config.Timeout = config.Transport.Timeout = kPatience;
  }
  // The callback writes into this object and the events go to its log, so the dial has to be over
  // before the members are destroyed.
  ~ProxyDial() { discard(); }

  void start(cstr host = "host", uint16 targetPort = 80) {
    discard();
    auto done = [](znetproxydial*, znetresult result, znetstream* stream, const zerror*, ptr data) {
      auto* self = static_cast<ProxyDial*>(data);
      self->stream.reset(stream);
      self->result = result;
      // Counted last, since outcome() waits for the count and then reads the stream and the
      // result.
      self->completions++;
    };
    znetstreamevents events = log.events();
    dial = zrtNetProxyDial(engine, resolver, proxy.get(), host, targetPort, &config, &events, &log,
                           done, this);
    ASSERT_TRUE(dial);
  }
  void startAndHear() {
    server.listen(16);
    start();
    peer = server.accept();
    EXPECT_EQ(peer.receive(kRequest.size()), kRequest);
  }
  // The message of the error, or "open".
  std::string outcome() {
    // The count is left as it is, so a test can ask for the outcome and discard() can wait for it
    // again.
    EXPECT_TRUE(eventually([&] { return completions != 0; }));
    EXPECT_EQ(stream != nullptr, result == ZNET_RESULT_OK);
    return stream ? "open" : zrtErrorMessage(zrtNetProxyDialError(dial));
  }
  void discard() {
    if (!dial) return;
    // The answer doesn't matter here: a dial that has already completed refuses the cancel, and
    // outcome() then returns at once.
    zrtNetProxyDialCancel(dial);
    outcome();
    if (stream) zrtNetStreamAbort(stream.get());
    EXPECT_TRUE(eventually([&] { return engine.stats().LiveObjects == 0; }));
    engine.run([] {});
    // Checked only after the engine has no live objects and has run one more task, so that a
    // second completion would show up as 2. The exchange also sets the count back for the next
    // start().
    EXPECT_EQ(completions.exchange(0), 1);
    stream.reset();
    zrtNetProxyDialDestroy(std::exchange(dial, nullptr));
  }

  // Declared first and therefore destroyed last, after the engine, the streams and the proxy.
  ExpectNoLeaks noLeaks;
  EventLog log;
  Engine engine{1};
  FakeResolver resolver;
  Peer server, peer;
  // Bound but not yet listening: until startAndHear() calls listen(), a connection to this port
  // fails. The proxy below is made with this port, so the order of the members matters.
  uint16 port = server.bind();
  ProxyPtr proxy = makeProxy(kHttp, "", "", ZNET_PROXY_AUTH_AUTO, port);
  znetproxydialconfig config;
  znetproxydial* dial = nullptr;
  Counter completions = 0;
  znetresult result;
  StreamPtr stream;
};

TEST_F(ProxyDial, HandsOverWhatFollowsTheReplyBeforeItCompletes) {
  // The request has 43 bytes, so with a limit of 7 it has to leave in several parts.
  config.Transport.Stream.WriteLimit = config.Transport.Stream.WriteHighWater = 7;
  config.Transport.Stream.WriteLowWater = 0;
  std::string early(5, 0);
  log.onRead = [&](znetstream*, znetbuf* input) {
    EXPECT_EQ(completions, 0);
    zrtNetBufRead(input, early.data(), early.size());
  };
  startAndHear();
  EXPECT_EQ(zrtNetProxyDialState(dial), ZNET_PROXY_DIAL_HANDSHAKE);
  // Reply and payload go out in one send, so the dial may read them together and must still pass
  // on the five bytes behind the blank line.
  peer.send(std::string(kAccepted) + "hello");
  peer.shutdown();
  EXPECT_EQ(outcome(), "open");
  EXPECT_EQ(log.until("end"), "open end");
  EXPECT_EQ(early, "hello");
  EXPECT_FALSE(zrtNetProxyDialCancel(dial));
}

TEST_F(ProxyDial, TellsWhatAProxyDidWrong) {
  // Nothing listens yet, so the transport fails. The dial reports its own message and keeps that
  // of the transport as the cause.
  start();
  EXPECT_EQ(outcome(), "proxy dial failed before the tunnel opened");
  EXPECT_STREQ(zrtErrorMessage(zrtErrorCause(zrtNetProxyDialError(dial))),
               "all TCP connection attempts failed");

  // The second case sends exactly 4096 bytes without the end of a header, which fills this limit.
  config.ReceiveLimit = config.Transport.Stream.ReadLimit = 4096;
  const std::pair<Step, cstr> cases[] = {
      {[&] { peer.send("HTTP/1.1 403 No\r\n\r\n"); }, "HTTP CONNECT proxy rejected the tunnel"},
      {[&] { peer.send(std::string(4096, 'x')); },
       "HTTP CONNECT response Header exceeds the receive limit"},
      {[&] { peer.send("HTTP/1.1"), peer.shutdown(); },
       "proxy closed before completing the handshake"},
      {[&] { peer.reset(); }, "proxy dial failed before the tunnel opened"}};
  for (const auto& [misbehave, message] : cases) {
    startAndHear();
    misbehave();
    EXPECT_EQ(outcome(), message);
    EXPECT_EQ(result, ZNET_RESULT_ERROR);
    EXPECT_EQ(zrtNetProxyDialState(dial), ZNET_PROXY_DIAL_FAILED);
  }
  // A bad host is reported through the callback like other failures; start() still expects a dial.
  start("not a host");
  EXPECT_EQ(outcome(), "HTTP CONNECT target host is not a valid authority");
  // None of these dials opened, so no stream event may have been logged.
  EXPECT_EQ(log.until(""), "");
}

TEST_F(ProxyDial, GivesUpOnAProxyThatStalls) {
  startAndHear();
  EXPECT_TRUE(zrtNetProxyDialCancel(dial));
  EXPECT_EQ(outcome(), "proxy dial was cancelled");
  EXPECT_EQ(zrtNetProxyDialState(dial), ZNET_PROXY_DIAL_CANCELLED);

  // The server still listens, so the connection is made, but nobody accepts or answers it. Only
  // the limit of the whole dial is lowered; that of the transport stays at kPatience.
  config.Timeout = 20'000;
  start();
  EXPECT_EQ(outcome(), "proxy dial timed out before the tunnel opened");
  EXPECT_EQ(result, ZNET_RESULT_TIMEOUT);
}

TEST_F(ProxyDial, ACancelThatWasAcceptedIsTheResultWhateverItRaces) {
  for (size_t round = 0; round < rounds(100, 5000); round++) {
    bool cancelled;
    // Odd rounds race the cancel against the accepting reply. Even rounds race it against a
    // failing connection, which takes a new server each time, because the one before is listening
    // since the odd round.
    if (round % 2) {
      startAndHear();
      race({[&] { peer.send(kAccepted); }, [&] { cancelled = zrtNetProxyDialCancel(dial); }});
    } else {
      server = Peer();
      proxy = makeProxy(kHttp, "", "", ZNET_PROXY_AUTH_AUTO, server.bind());
      start();
      cancelled = zrtNetProxyDialCancel(dial);
    }
    outcome();
    // Either side may win, but a cancel that returned true must give CANCELLED, and one that
    // returned false must not.
    ASSERT_EQ(result == ZNET_RESULT_CANCELLED, cancelled);
  }
}

// A real proxy, for as long as this lives.
class ProxyProcess {
 public:
  explicit ProxyProcess(std::vector<std::string> words) {
    std::vector<char*> arguments;
    for (std::string& word : words) arguments.push_back(word.data());
    arguments.push_back(nullptr);
    posix_spawn_file_actions_t quiet;
    posix_spawn_file_actions_init(&quiet);
    for (int output : {1, 2}) {
      posix_spawn_file_actions_addopen(&quiet, output, "/dev/null", O_WRONLY, 0);
    }
    // The id is unspecified after a failed spawn, so it is set to 0, which the destructor and
    // operator bool take as no process.
    if (posix_spawnp(&id_, arguments[0], &quiet, nullptr, arguments.data(), environ)) id_ = 0;
    posix_spawn_file_actions_destroy(&quiet);
  }
  ~ProxyProcess() {
    // Waiting after the kill reaps the child, so none is left as a zombie.
    if (id_ && kill(id_, SIGKILL) == 0) waitpid(id_, nullptr, 0);
  }
  explicit operator bool() const { return id_ != 0; }

 private:
  pid_t id_ = 0;
};

class RealProxy : public ProxyDial,
                  public testing::WithParamInterface<std::tuple<znetproxytype, bool>> {};

TEST_P(RealProxy, CarriesAStreamAndRefusesAWrongPassword) {
  auto [type, logsIn] = GetParam();
  Peer reservation;  // Keeps others from being given the port, and lets the proxy have it.
  reservation.set(SO_REUSEADDR, 1);
  uint16 proxyPort = reservation.bind();
  std::string number = std::to_string(proxyPort);
  TempDir dir;
  std::vector<std::string> command = {"microsocks", "-i", "127.0.0.1", "-p", number};
  if (logsIn) command.insert(command.end(), {"-u", "user", "-P", "secret"});
  if (type == kHttp) {
    std::string settings = "Listen 127.0.0.1\nPort " + number + "\n";
    if (logsIn) settings += "BasicAuth user secret\n";
    command = {"tinyproxy", "-d", "-c", dir.write("tinyproxy.conf", settings)};
  }
  ProxyProcess process(command);
  if (!process) GTEST_SKIP() << command[0] << " is not installed";
  // The process needs time to start listening, so connections are tried until one succeeds.
  ASSERT_TRUE(eventually([&] { return Peer().connect(proxyPort); }));

  // Here the fixture's server is the target behind the proxy, not the proxy itself.
  server.listen(1);
  proxy = makeProxy(type, logsIn ? "user" : "", logsIn ? "secret" : "", ZNET_PROXY_AUTH_AUTO,
                    proxyPort);
  start("127.0.0.1", port);
  ASSERT_EQ(outcome(), "open");
  peer = server.accept();
  std::string text = pattern(100'000);
  zrtNetStreamSend(stream.get(), text.data(), text.size());
  // Compared inside EXPECT_TRUE, so a mismatch doesn't print 100,000 bytes.
  EXPECT_TRUE(peer.receive(text.size()) == text);
  peer.send("!");
  znetbytes* answer = zrtNetStreamRecv(stream.get(), 0, soon(), nullptr);
  EXPECT_EQ(asText(zrtNetBytesView(answer)), "!");
  zrtNetBytesDestroy(answer);

  if (!logsIn) return;
  proxy = makeProxy(type, "user", "wrong", ZNET_PROXY_AUTH_AUTO, proxyPort);
  start("127.0.0.1", port);
  // The message depends on the type of proxy, so only the failure itself is checked.
  EXPECT_NE(outcome(), "open");
  EXPECT_EQ(result, ZNET_RESULT_ERROR);
}

INSTANTIATE_TEST_SUITE_P(, RealProxy,
                         testing::Combine(testing::Values(kSocks, kHttp), testing::Bool()));

}  // namespace
}  // namespace zrt::test
