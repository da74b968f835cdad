// Clients, however they come by their TCP stream, against our own listener and against OpenSSL.
#include "zrt/tls/openssl_testing.h"
#include "zrt/tls/stream/dial_testing.h"

namespace zrt::tls {
namespace {

using TlsDial = DialTest;

// The server logs the name it was asked for, the client's verifier the name it is to check. An
// address shows up only in the second.
TEST_F(TlsDial, NamesTheHostButNeverAnAddress) {
  // Nothing listens for the fixture at the first address, so the dial has to go on to the second.
  resolver.names["example.test"] = {test::ipAddress("127.0.0.9"), test::loopback()};
  EXPECT_EQ(outcome(start("example.test")), "open");
  EXPECT_EQ(outcome(start("127.0.0.1")), "open");
  tls.ServerName = strView("other.test");
  EXPECT_EQ(outcome(start("example.test")), "open");
  // The second dial asks for an empty name and verifies the address text. In the third, the name
  // set by the caller replaces the host in both places.
  EXPECT_EQ(names.until("verify:other"),
            "asked:example.test verify:example.test asked: verify:127.0.0.1 "
            "asked:other.test verify:other.test");
}

// Sends the text and a close_notify to one client, and hangs up without waiting for the answer.
void serveOnce(test::Peer& door, const test::Credential& credential, ztlsversion version,
               std::string_view text) {
  const SslContextPtr context(SSL_CTX_new(TLS_server_method()));
  SSL_CTX_use_certificate_chain_file(context.get(), credential.certificatePath.c_str());
  SSL_CTX_use_PrivateKey_file(context.get(), credential.keyPath.c_str(), SSL_FILETYPE_PEM);
  // The version goes to OpenSSL unconverted, so ztlsversion must use the protocol's own numbers.
  // Setting the maximum is enough to choose, as the client offers both.
  SSL_CTX_set_max_proto_version(context.get(), version);
  OpenSslPeer server(context.get(), ZTLS_SERVER);
  test::Peer socket = door.accept();
  // Each round feeds in what the client sent and returns the answer.
  while (!SSL_is_init_finished(server.ssl())) {
    const std::string input = socket.receiveSome();
    // A client that refuses the certificate hangs up in mid-handshake. Without this return the
    // loop would never end.
    if (input.empty()) return;
    socket.send(server.step(input));
  }
  server.write(text);
  SSL_shutdown(server.ssl());
  // Carries the last records and the close_notify together. The socket closes on return, so the
  // client must still deliver everything it has buffered.
  socket.send(server.step());
}

TEST_F(TlsDial, VerifiesOpenSslInBothVersionsAndGetsAllItSentBeforeHangingUp) {
  test::CertificateFactory factory;
  const test::Credential& root = factory.authority("Root");
  const test::Credential& credential = factory.server("example.test", root);
  const x509::StorePtr store(zrtX509StoreCreate());
  zrtX509StoreAdd(store.get(), root.certificate.data(), root.certificate.size());
  const ztlsverifierconfig trust{store.get()};
  const VerifierPtr builtIn(zrtTlsVerifierCreate(&trust));
  // Replaces the fixture's callback, so that the certificate chain and the name are really
  // checked.
  tls.Verifier = builtIn.get();
  // Both names lead to the same server, but its certificate isn't for "other.test". Only the name
  // check can tell them apart.
  resolver.names["example.test"] = resolver.names["other.test"] = {test::loopback()};
  test::Peer door;
  port = door.bind();
  door.listen(1);

  // A record holds at most 16,384 bytes of plaintext, so this takes at least 31 of them.
  const std::string sent = pattern(500'000);
  // Gives the error message of a failed dial, "all" for a complete and clean transfer, or "cut"
  // for anything else.
  auto fetch = [&](cstr host) {
    FuturePtr future(zrtTlsDialAsync(engine, resolver, host, port, &tls, &dialConfig, nullptr, {}));
    if (endOf(future.get()) != ZFUTURE_RESOLVED) {
      return std::string(zrtErrorMessage(zrtFutureError(future.get())));
    }
    auto* stream = static_cast<ztlsstream*>(zrtFutureValue(future.get()));
    std::string received, piece;
    // An empty piece marks the end of the stream.
    while (!(piece = textOf(FuturePtr(zrtTlsStreamRecvAsync(stream, 0)))).empty())
      received += piece;
    // Resolves only if the close was clean, so data that is complete but lacks a proper end would
    // also count as "cut".
    FuturePtr closed(zrtTlsStreamWaitAsync(stream, ZTLS_STREAM_WAIT_CLOSE));
    return std::string(endOf(closed.get()) == ZFUTURE_RESOLVED && received == sent ? "all" : "cut");
  };
  const std::pair<cstr, cstr> cases[] = {
      {"example.test", "all"},
      {"127.0.0.1", "all"},
      {"other.test", "TLS peer certificate does not match the requested name"}};
  for (ztlsversion version : {ZTLS_VERSION_12, ZTLS_VERSION_13}) {
    for (const auto& one : cases) {
      // The server's accept and the client's dial each wait for the other, so they have to run
      // side by side.
      test::race({[&] { serveOnce(door, credential, version, sent); },
                  [&] { EXPECT_EQ(fetch(one.first), one.second) << version; }});
    }
  }
}

TEST_F(TlsDial, ReportsTheStepThatFailed) {
  // The resolver has no such name, and the error of the route comes through unwrapped.
  EXPECT_EQ(outcome(start("unknown")), "TCP host resolution failed");
  // The fixture's verifier now rejects, so TCP succeeds and the handshake fails.
  trusts = false;
  DialPtr dial = start("127.0.0.1");
  outcome(dial);
  EXPECT_EQ(zrtErrorCode(zrtTlsDialError(dial.get())), ZTLS_ERROR_VERIFY);
  znetdialstats stats;
  // The TCP part had a winner although the TLS dial failed, and its numbers outlive the failure.
  EXPECT_TRUE(zrtTlsDialTransportStats(dial.get(), &stats) && stats.HasWinner);
  // The caller's stream events are installed only once the stream is open, so this failure must
  // not have reached them.
  EXPECT_EQ(log.until(""), "");

  // From here on the dials are refused at the call: there is no dial object and no completion.
  EXPECT_FAILS(start(""), ZERR_ARGUMENT, "invalid TLS dial arguments");
  dialConfig.Transport.MaxAttempts = 0;
  EXPECT_FAILS(start("127.0.0.1"), ZERR_ARGUMENT, "invalid TCP dial policy");
  // MaxAttempts is still 0, yet the limit is what gets reported, because the stream limits are
  // checked before the TCP dial is tried.
  dialConfig.Transport.Stream.WriteLimit = 1000;
  EXPECT_FAILS(start("127.0.0.1"), ZERR_RANGE,
               "TCP write limit is smaller than the TLS send limit");
}

TEST_F(TlsDial, ADeadlineOrACancelEndsEveryStep) {
  // A connection to this one stays pending, while one to the next is made but gets no TLS answer.
  // Together with the slow name they hold a dial at each of its three steps.
  test::BusyListener silent;
  test::BoundSocket mute(ZNET_SOCKET_STREAM);
  std::tuple<cstr, uint16, ztlsdialstate> steps[] = {
      {"slow", 1, ZTLS_DIAL_RESOLVING},
      {"127.0.0.1", silent.address.Port, ZTLS_DIAL_CONNECTING},
      {"127.0.0.1", mute.address.Port, ZTLS_DIAL_HANDSHAKE}};
  for (const auto& step : steps) {
    port = std::get<uint16>(step);
    // The round before has left its timeout here, which could end this dial before the cancel.
    dialConfig.Timeout = 0;
    DialPtr dial = start(std::get<cstr>(step));
    // Waiting for the state makes sure that the cancel hits the step it is meant for.
    eventually([&] { return zrtTlsDialState(dial.get()) == std::get<ztlsdialstate>(step); });
    EXPECT_TRUE(zrtTlsDialCancel(dial.get()));
    EXPECT_EQ(outcome(dial), "TLS dial was cancelled");
    dialConfig.Timeout = 20'000;
    EXPECT_EQ(outcome(start(std::get<cstr>(step))),
              "TLS dial timed out before the secure stream opened");
    EXPECT_EQ(result, ZNET_RESULT_TIMEOUT);
  }
}

TEST_F(TlsDial, CancelDeadlineAndSuccessRaceToOneCompletion) {
  zdeadline begun = zrtClock();
  outcome(start("127.0.0.1"));
  // One undisturbed dial gives the scale, so that the races stay close on slow and fast machines
  // alike.
  uint64 usual = zrtClock() - begun;
  for (size_t round = 0; round < test::rounds(100, 1000); round++) {
    // Runs from 1 to three usual dials plus 1. The 1 matters, since a timeout of 0 would mean no
    // deadline.
    dialConfig.Timeout = 1 + usual * (round % 7) / 2;
    DialPtr dial = start("127.0.0.1");
    // Waits from 0 to 1.25 usual dials. As 7 and 11 share no factor, 77 rounds go through every
    // pairing of timeout and delay.
    zrtSleepUs(usual * (round % 11) / 8);
    bool cancelled = zrtTlsDialCancel(dial.get());
    outcome(dial);
    // cancel() must return true exactly when the completion says cancelled. That there was just
    // one completion is checked in outcome().
    ASSERT_EQ(result == ZNET_RESULT_CANCELLED, cancelled);
  }
}

TEST_F(TlsDial, AFutureBringsAStreamThatGetsTicketsAndClosesCleanly) {
  ztlsstreamevents events = log.events();
  FuturePtr future(
      zrtTlsDialAsync(engine, resolver, "127.0.0.1", port, &tls, nullptr, &events, &log));
  ASSERT_EQ(endOf(future.get()), ZFUTURE_RESOLVED);
  auto* stream = static_cast<ztlsstream*>(zrtFutureValue(future.get()));
  // Waits for the ticket before any data is sent, which fixes the order of the words expected
  // below.
  log.until("ticket");
  EXPECT_EQ(echo(stream, "hello"), "hello");
  zrtTlsStreamClose(stream);
  EXPECT_EQ(log.until("close"), "open ticket drain end close:0");
}

TEST_F(TlsDial, ConnectTakesSendsBeforeItIsOpenAndACloseCancelsIt) {
  auto connect = [&](znetaddr address) {
    // This call takes addresses and no host, so there is nothing to derive a server name from; the
    // test sets it itself.
    return StreamPtr(
        zrtTlsStreamConnect(engine, &address, 1, nullptr, &tls, nullptr, nullptr, nullptr));
  };
  auto end = [](const StreamPtr& stream) {
    endOf(FuturePtr(zrtTlsStreamWaitAsync(stream.get(), ZTLS_STREAM_WAIT_CLOSE)).get());
    return errorOf(stream);
  };
  tls.ServerName = strView("example.test");
  StreamPtr stream = connect(test::loopback(port));
  // Sent right after the connect, so the text has to wait in the stream until the handshake is
  // done.
  EXPECT_EQ(echo(stream.get(), "early"), "early");
  stream->close();
  EXPECT_EQ(end(stream), "");

  EXPECT_EQ(end(connect(test::ipAddress("127.0.0.9", port))),
            "TLS transport closed before authenticated shutdown");
  test::BusyListener silent;
  stream = connect(silent.address);
  EXPECT_EQ(stream->state(), ZTLS_STREAM_CONNECTING);
  // With nothing waiting to be sent, a close ends the attempt at once.
  stream->close();
  EXPECT_EQ(end(stream), "TLS stream closed before the handshake completed");
}

TEST_F(TlsDial, ACloseWaitsForEarlierSendsOnlyUntilTheyAreCancelled) {
  test::BusyListener silent;
  tls.ServerName = strView("example.test");
  const ztlsstreamevents events = log.events();
  StreamPtr stream(
      zrtTlsStreamConnect(engine, &silent.address, 1, nullptr, &tls, nullptr, &events, &log));
  // The handshake can't complete here, so this send stays pending and holds up the close after it.
  FuturePtr sending(zrtTlsStreamSendAsync(stream.get(), "x", 1));
  stream->close();
  engine.run([&] { EXPECT_EQ(stream->state(), ZTLS_STREAM_CONNECTING); }, 1);
  zrtFutureCancel(sending.get());
  // There is no "open" in the log: once the send is cancelled the stream closes without ever
  // having opened.
  EXPECT_EQ(log.until("close"), "close:5");
}

// Both sides go over from TCP to TLS, the server with the ClientHello in its buffer already.
TEST_F(TlsDial, AStreamCanStartOnAConnectionInUse) {
  znetlistenconfig plainConfig = test::loopbackConfig();
  plainConfig.Distribution = ZNET_ACCEPT_LOCAL;
  test::ListenerPtr plain(zrtNetListen(engine, &plainConfig, nullptr, nullptr, nullptr));
  znetstream* near = zrtNetConnect(engine, resolver, "127.0.0.1", test::portOf(plain), nullptr,
                                   nullptr, nullptr, soon(), nullptr);
  znetstream* far = zrtNetListenerAcceptWait(plain.get(), soon(), nullptr);
  zrtNetListenerClose(plain.get());
  tls.ServerName = strView("example.test");
  ztlsstream *client, *server;
  // Refused on the test's own thread; the same call succeeds below inside engine.run(), on a
  // worker.
  EXPECT_FAILS(zrtTlsStreamClient(near, &tls, nullptr, nullptr, nullptr, &client), ZERR_STATE);
  zrtNetStreamSend(near, "GO", 2);
  engine.run(
      [&] { EXPECT_TRUE(zrtTlsStreamClient(near, &tls, nullptr, nullptr, nullptr, &client)); });

  // "GO" is two bytes, so a third one proves that the ClientHello has begun to arrive behind it.
  ASSERT_TRUE(zrtNetStreamWaitAvailable(far, 3, soon(), nullptr));
  // A read that is still waiting, which makes the connection busy for the attempts below.
  FuturePtr reading(zrtNetStreamWaitAvailableAsync(far, 10'000));
  engine.run([&] {
    // Takes "GO" out of the buffer, so that TLS finds the ClientHello at its front.
    zrtNetStreamConsume(far, 2);
    EXPECT_FAILS(zrtTlsStreamAccept(far, &config.Tls, nullptr, nullptr, nullptr, &server),
                 ZERR_STATE);
    ztlssession* session = zrtTlsServerCreate(&config.Tls, nullptr);
    // The failed attach leaves the session with the caller, and the same one is attached again
    // below.
    EXPECT_FAILS(zrtTlsStreamAttach(far, session, nullptr, &kEchoEvents, nullptr, &server),
                 ZERR_STATE);
    // With the pending read gone, the connection is free to be taken over.
    zrtFutureCancel(reading.get());
    EXPECT_TRUE(zrtTlsStreamAttach(far, session, nullptr, &kEchoEvents, nullptr, &server));
  });
  EXPECT_EQ(echo(client, "secret"), "secret");
  StreamPtr(client)->close();
  zrtTlsStreamDestroy(server);
}

}  // namespace
}  // namespace zrt::tls
