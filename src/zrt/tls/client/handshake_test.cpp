// The client against a scripted server that breaks the rules.
#include <map>
#include <set>

#include "zrt/tls/client/client_testing.h"

namespace zrt::tls {
namespace {

// Looks an extension up in the ClientHello that the script holds now, so after takeHello() it
// answers for the second hello. An absent extension gives an empty optional; tests that read Data
// straight away rely on the client having sent it.
std::optional<ztlsextension> sent(const Script& script, ztlsextensiontype type) {
  return Extensions(script.clientHello().Extensions).find(type);
}

// The cases build on each other. expectRefused() puts back config_ alone, so the ticket, the
// narrowed policy and the moved clock stay in force for all cases after them, and moving a case
// can change which error comes first.
TEST_F(ClientTest, RefusesAConfigurationThatCannotWork) {
  const ztlsclientconfig good = config_;
  auto expectRefused = [&](zerrkind kind, cstr message) {
    EXPECT_FAILS(newClient(), kind, message);
    config_ = good;
  };
  EXPECT_FAILS(zrtTlsClientCreate(&good, nullptr), ZERR_ARGUMENT,
               "TLS client requires a verifier outside resume-only mode");
  config_.ResumeOnly = true;
  expectRefused(ZERR_ARGUMENT, "TLS resume-only mode requires a resume object");
  // The length is given by hand so that the view runs across the zero byte and takes in the "b"
  // behind it.
  config_.VerifyName = {"a\0b", 3};
  expectRefused(ZERR_VALUE, "TLS client verification name contains a null byte");
  // The name fits a 16-bit length by itself, but not together with the rest. Its extension takes 9
  // bytes of headers, which makes 65509 and leaves 26 of the 65535 that the extension vector can
  // hold. An X25519 key share alone needs more than that.
  const std::string longName(65500, 'a');
  config_.ServerName = strView(longName);
  expectRefused(ZERR_RANGE, "TLS client extension vector is too long");

  // This ticket remains for the rest of the test. Each case below contradicts one thing that it is
  // bound to: its name, its protocol, its cipher or its lifetime.
  ticket_ = someTicket(sources_.time, ZTLS_AES_128_GCM_SHA256, "example.test", "h2");
  config_.VerifyName = strView("other.test");
  expectRefused(ZERR_VALUE, "TLS client resume server name does not match the request");
  const zstrview protocol = strView("http/1.1");
  config_.Protocols = &protocol;
  config_.ProtocolCount = 1;
  expectRefused(ZERR_VALUE, "TLS client resume ALPN is not present in the request");
  useOnly(ZTLS_AES_256_GCM_SHA384);
  expectRefused(ZERR_UNSUPPORTED, "TLS client resume cipher is disabled by the current policy");
  // Times are in microseconds, so this is 100 seconds on, past the ticket's life. The policy still
  // excludes the ticket's cipher, so the case also shows that the lifetime is checked before the
  // cipher.
  sources_.time += 100'000'000;
  expectRefused(ZERR_VALUE, "TLS client resume object is expired or not valid yet");
}

TEST_F(ClientTest, TakesNameAndProtocolFromItsTicketButSendsNoAddress) {
  // Without a configured name the client falls back on the one in the ticket. The two addresses
  // must not appear in the server name extension, which is for host names only, yet the ticket's
  // protocol is offered for all three.
  config_.ServerName = {};
  for (std::string name : {"example.test", "192.0.2.1", "::1"}) {
    ticket_ = someTicket(sources_.time, ZTLS_AES_128_GCM_SHA256, name, "h2");
    SessionPtr client = newClient();
    Script script(*client);
    EXPECT_EQ(sent(script, ZTLS_EXTENSION_SERVER_NAME).has_value(), name == "example.test");
    // The inner prefix is the length of the one protocol, the outer one that of the list: 00 03 02
    // 'h' '2'.
    EXPECT_EQ(asText(sent(script, ZTLS_EXTENSION_ALPN)->Data), prefixed(2, prefixed(1, "h2")));
  }
}

TEST_F(ClientTest, SendsAnAbsoluteNameWithoutItsDot) {
  config_.ServerName = strView("example.test.");
  SessionPtr client = newClient();
  const Script script(*client);
  zbytesview name;
  EXPECT_EQ(zrtTlsHostName(sent(script, ZTLS_EXTENSION_SERVER_NAME)->Data, &name), ZTLS_ITEM_VALUE);
  EXPECT_EQ(asText(name), "example.test");
}

// Without this extension, Go, Java and others send no tickets.
TEST_F(ClientTest, SaysHowItWouldUseATicketIfItKeepsAny) {
  // There is no ticket to offer here, so the limit alone decides: at 0 the client would keep no
  // ticket and says nothing, at 1 it names its mode.
  for (size_t limit : {0, 1}) {
    config_.ResumeLimit = limit;
    SessionPtr client = newClient();
    EXPECT_EQ(sent(Script(*client), ZTLS_EXTENSION_PSK_KEY_EXCHANGE_MODES).has_value(), limit == 1);
  }
}

// At every point of every handshake, every kind of message but those that belong there.
TEST_F(ClientTest, RefusesEveryMessageOutOfItsPlace) {
  // The ticket is offered in all three scripts because the resumed one needs it. In the other two
  // the server passes over it, which must not change the order of messages.
  ticket_ = someTicket(sources_.time);
  for (const Script::Lines* lines : {&Script::full13(), &Script::resumed13(), &Script::full12()}) {
    // The scripts are told apart by address, which works because the functions return references
    // to the same object at each call.
    const bool tls13 = lines != &Script::full12();
    // The last round, with done equal to the size, tests a finished handshake. Each type gets a
    // fresh client, since a refused message leaves its session failed.
    for (size_t done = 0; done <= lines->size(); ++done) {
      for (int type = 0; type <= ZTLS_HANDSHAKE_COMPRESSED_CERTIFICATE; ++type) {
        SessionPtr client = newClient();
        Script script(*client);
        ASSERT_TRUE(script.play(*lines, done));
        ASSERT_EQ(client->state() == ZTLS_STATE_READY, done == lines->size());

        // Holds a well-formed message for each type that the script can make at this point, keyed
        // by the type in its first byte. With real content, a refusal comes from the place of the
        // message and not from its form.
        std::map<int, std::string> messages;
        for (std::string message :
             {script.hello13(), script.encryptedExtensions(), script.certificateRequest(),
              script.certificate(), script.certificateVerify(), script.keyExchange(),
              script.helloDone(), script.finished(), script.ticket(), script.keyUpdate()}) {
          if (!message.empty()) messages[message[0]] = message;
        }
        // A finished TLS 1.3 session still takes tickets and key updates. After a finished TLS 1.2
        // handshake the set stays empty, so all types are refused.
        std::set<int> belong;
        if (done == lines->size() && tls13) {
          belong = {ZTLS_HANDSHAKE_NEW_SESSION_TICKET, ZTLS_HANDSHAKE_KEY_UPDATE};
        }
        // Collects what may come next. A CertificateRequest may be left out, so when it is the
        // next line, the message behind it belongs here too and the loop takes one more step; any
        // other line ends it.
        for (size_t next = done; next < lines->size(); ++next) {
          const std::string line = (*lines)[next](script);
          // The cipher change is no handshake message. While it is the next line nothing belongs,
          // and even the Finished that follows it has to be refused.
          if (line != Script::kCipherChange) belong.insert(line[0]);
          if (line[0] != ZTLS_HANDSHAKE_CERTIFICATE_REQUEST) break;  // The one that is optional.
        }
        // Leaves a real message in place and adds an empty one only for types that have none,
        // among them numbers that stand for no message at all.
        messages.emplace(type, handshakeMessage(type, ""));
        EXPECT_EQ(script.send(messages[type]) != ZTLS_ERROR, belong.contains(type))
            << "message " << type << " after " << done << " of " << lines->size();
        zrtClearError();
      }
    }
  }
}

// Flips one bit in the tenth byte from the end and keeps all lengths, so the message still parses
// and only its check can fail. In a TLS 1.2 Finished of 4 + 12 bytes that is byte 6, inside the
// verify data. The message needs at least ten bytes.
std::string spoiled(std::string message) {
  message[message.size() - 10] ^= 1;
  return message;
}

TEST_F(ClientTest, RefusesWhatItDidNotOfferOrCannotVerify) {
  // Plays just the retry, so the client has sent its second hello. The rows that start here test
  // that the following ServerHello keeps to what the retry chose and what that second hello
  // offers.
  const Script::Lines retried = {[](const Script& s) { return s.retry(); }};
  const Script::Lines &full13 = Script::full13(), &full12 = Script::full12();
  // Each row plays the first done lines as they should be, then sends one bad message and names
  // the error. The builder gets the script by reference so that it can change a suite, group,
  // scheme or random before it makes the message.
  const struct {
    const Script::Lines& lines;
    size_t done;
    std::string (*message)(Script&);
    cstr error;
  } cases[] = {
      {full13, 0, [](Script& s) { return s.retry(ZTLS_GROUP_X25519); },
       "TLS HelloRetryRequest selected an invalid retry group"},
      {full13, 0, [](Script& s) { return s.retry(ZTLS_GROUP_SECP521R1); },
       "TLS HelloRetryRequest selected an invalid retry group"},
      {full13, 0,
       [](Script& s) {
         // A retry has the form of a ServerHello and is known by its fixed random. This one has a
         // cookie but names no group, and the cookie doesn't make up for that.
         return s.hello(asText(retryRandom()), s.suite13,
                        s.version13() + extension(ZTLS_EXTENSION_COOKIE, prefixed(2, "crumbs")));
       },
       "TLS HelloRetryRequest is missing a required extension"},
      {retried, 1, [](Script& s) { return s.retry(ZTLS_GROUP_SECP256R1); },
       "TLS peer sent an invalid or repeated HelloRetryRequest"},
      {retried, 1, [](Script& s) { return s.hello12(); },
       "TLS server selected a version that the client did not offer"},
      {retried, 1, [](Script& s) { return s.suite13 = ZTLS_AES_256_GCM_SHA384, s.hello13(); },
       "TLS server selected a cipher that the client did not offer"},
      {retried, 1, [](Script& s) { return s.hello13(); },
       "TLS server selected a key share that the client did not send"},
      {full13, 0, [](Script& s) { return s.sessionId = "", s.hello13(); },
       "TLS ServerHello did not echo the client session identifier"},
      {full13, 0, [](Script& s) { return s.suite13 = s.suite12, s.hello13(); },
       "TLS server selected an unusable TLS 1.3 cipher"},
      {full13, 0, [](Script& s) { return s.hello13(selectedProtocol("h2")); },
       "TLS ServerHello contains an extension not offered for this message"},
      {full13, 0, [](Script& s) { return s.hello13(extension(ZTLS_EXTENSION_SUPPORTED_GROUPS)); },
       "TLS ServerHello contains an extension not offered for this message"},
      {full13, 0, [](Script& s) { return s.resumingHello(1); },
       "TLS server selected an unknown PSK identity"},
      {full13, 0, [](Script& s) { return s.suite13 = ZTLS_AES_256_GCM_SHA384, s.resumingHello(); },
       "TLS server selected a cipher with the wrong PSK hash"},
      {full13, 0, [](Script& s) { return s.hello13() + s.encryptedExtensions(); },
       "TLS ServerHello record contains trailing handshake data"},
      {full13, 1, [](Script& s) { return s.encryptedExtensions(selectedProtocol("h3")); },
       "TLS server selected an ALPN protocol that the client did not offer"},
      {Script::resumed13(), 1, [](Script& s) { return s.encryptedExtensions(); },
       "TLS resumed connection changed its bound ALPN protocol"},
      {full13, 2, [](Script& s) { return s.certificate(extension(ZTLS_EXTENSION_STATUS_REQUEST)); },
       "TLS server sent an unrequested Certificate extension"},
      {full13, 2,
       [](Script&) { return handshakeMessage(ZTLS_HANDSHAKE_CERTIFICATE, bigEndian(0, 4)); },
       "TLS server certificate chain is empty"},
      {full13, 4, [](Script& s) { return spoiled(s.certificateVerify()); },
       "TLS 1.3 CertificateVerify signature is invalid"},
      {full13, 4, [](Script& s) { return s.scheme = ZTLS_SIGNATURE_ED448, s.certificateVerify(); },
       "TLS server used a signature scheme that was not offered"},
      {full13, 5, [](Script& s) { return spoiled(s.finished()); },
       "TLS server Finished verification failed"},
      {full13, 5, [](Script& s) { return s.finished() + s.ticket(); },
       "TLS server Finished record contains trailing handshake data"},
      {full13, 6, [](Script& s) { return s.ticket() + s.keyUpdate(); },
       "TLS KeyUpdate is not aligned to a record boundary"},

      {full12, 0, [](Script& s) { return s.random.replace(24, 8, "DOWNGRD\1"), s.hello12(); },
       "TLS 1.2 ServerHello contains a TLS 1.3 downgrade marker"},
      {full12, 0, [](Script& s) { return s.hello(s.random, s.suite12, ""); },
       "TLS 1.2 server did not negotiate extended master secret"},
      {full12, 0, [](Script& s) { return s.hello12(extension(ZTLS_EXTENSION_SESSION_TICKET)); },
       "TLS 1.2 ServerHello contains an unoffered extension"},
      {full12, 2, [](Script& s) { return spoiled(s.keyExchange()); },
       "TLS 1.2 ServerKeyExchange signature is invalid"},
      {full12, 2, [](Script& s) { return s.group = ZTLS_GROUP_SECP521R1, s.keyExchange(); },
       "TLS 1.2 server selected an unoffered or oversized key exchange"},
      {full12, 2,
       [](Script& s) { return s.scheme = ZTLS_SIGNATURE_RSA_PSS_RSAE_SHA256, s.keyExchange(); },
       "TLS 1.2 server selected an unoffered or oversized key exchange"},
      {full12, 3, [](Script&) { return Script::kCipherChange; },
       "TLS 1.2 ChangeCipherSpec is malformed or out of order"},
      {full12, 6, [](Script& s) { return spoiled(s.finished()); },
       "TLS 1.2 server Finished verification failed"},
  };
  // Several rows depend on this ticket. It makes the client offer "h2" but not "h3", ties a
  // resumed connection to "h2", and has a SHA-256 suite, so that resuming under AES-256 with
  // SHA-384 has the wrong hash.
  ticket_ = someTicket(sources_.time, ZTLS_AES_128_GCM_SHA256, "example.test", "h2");
  for (const auto& [lines, done, message, error] : cases) {
    SCOPED_TRACE(error);
    SessionPtr client = newClient();
    Script script(*client);
    ASSERT_TRUE(script.play(lines, done));
    // The message is built only now, after the lines before it were played, so that signatures and
    // Finished values cover the handshake up to this point.
    EXPECT_EQ(script.send(message(script)), ZTLS_ERROR);
    EXPECT_ERROR(ZERR_PROTOCOL, error);
    EXPECT_EQ(client->state(), ZTLS_STATE_FAILED);
  }
}

TEST_F(ClientTest, TakesTheListOfGroupsThatSomeBalancersAddInTls12) {
  SessionPtr client = newClient();
  Script script(*client);
  script.send(script.hello12(extension(ZTLS_EXTENSION_SUPPORTED_GROUPS, prefixed(2, "\0\x1D"))));
  // The ServerHello with the extra extension was sent by hand, so the script goes on from its
  // second line. Had the client refused that hello, the rest could not be played to its end.
  EXPECT_TRUE(script.play({Script::full12().begin() + 1, Script::full12().end()}));
}

// The warning is passed over only while a TLS 1.2 handshake is possible or under way. In TLS 1.3,
// and once a TLS 1.2 handshake is done, it ends the session as any other alert would.
TEST_F(ClientTest, AWarningAboutTheNameEndsNoHandshakeOfTls12) {
  auto alert = [](Session& client, ztlsalertlevel level, ztlsalert description) {
    return Insider::send(client, ZTLS_RECORD_ALERT, alertContent(level, description));
  };
  for (const Script::Lines* lines : {&Script::full12(), &Script::full13()}) {
    for (size_t done = 0; done <= lines->size(); ++done) {
      SCOPED_TRACE(done);
      SessionPtr client = newClient();
      Script script(*client);
      ASSERT_TRUE(script.play(*lines, done));
      // Until the server has chosen, it may be one of TLS 1.2.
      const bool ignored = done == 0 || (lines == &Script::full12() && done < lines->size());
      const ztlsresult result = alert(*client, ZTLS_ALERT_WARNING, ZTLS_ALERT_UNRECOGNIZED_NAME);
      ASSERT_EQ(result, ignored ? ZTLS_AGAIN : ZTLS_ERROR);
      // The result isn't checked here, as the rest must fail wherever the alert was fatal. At the
      // last point there is nothing left to play, and the state shows what the alert alone has
      // done.
      script.play({lines->begin() + done, lines->end()});
      EXPECT_EQ(client->state() == ZTLS_STATE_READY, ignored);
    }
  }
  // Each of these differs from the tolerated alert in one respect: the level, the description, and
  // last a policy without TLS 1.2, under which even the first answer can't come from a TLS 1.2
  // server.
  EXPECT_EQ(alert(*newClient(), ZTLS_ALERT_FATAL, ZTLS_ALERT_UNRECOGNIZED_NAME), ZTLS_ERROR);
  EXPECT_EQ(alert(*newClient(), ZTLS_ALERT_WARNING, ZTLS_ALERT_HANDSHAKE_FAILURE), ZTLS_ERROR);
  useOnly(ZTLS_AES_128_GCM_SHA256);
  EXPECT_EQ(alert(*newClient(), ZTLS_ALERT_WARNING, ZTLS_ALERT_UNRECOGNIZED_NAME), ZTLS_ERROR);
}

TEST_F(ClientTest, ADowngradeMarkMeansNothingToAClientOfTls12) {
  useOnly(ZTLS_ECDHE_ECDSA_AES_128_GCM_SHA256);
  SessionPtr client = newClient();
  Script script(*client);
  // The mark fills the last eight of the 32 bytes of the random, 24 to 31. A client that also
  // offers TLS 1.3 refuses the same hello, but this one offered TLS 1.2 alone, so nothing was
  // downgraded.
  script.random.replace(24, 8, "DOWNGRD\1");
  EXPECT_TRUE(script.play(Script::full12()));
}

// In this mode no verifier is needed, because a server that resumes proves itself by the ticket's
// secret. A server that would show a certificate instead is refused, and TLS 1.2 isn't even
// offered.
TEST_F(ClientTest, ResumeOnlyTakesNothingButItsTicket) {
  constexpr cstr kRejected = "TLS server rejected the required resume object";
  config_.ResumeOnly = true;
  verifier_ = nullptr;
  ticket_ = someTicket(sources_.time);
  EXPECT_TRUE(Script(*newClient()).play(Script::resumed13()));
  EXPECT_FAILS(Script(*newClient()).play(Script::full13()), ZERR_PROTOCOL, kRejected);
  EXPECT_FAILS(Script(*newClient()).play(Script::full12()), ZERR_PROTOCOL,
               "TLS server selected a version that the client did not offer");
  // The retry names a suite with SHA-256, which rules out a ticket bound to SHA-384. Without a
  // ticket nothing acceptable can follow, so the client stops at the retry.
  ticket_ = someTicket(sources_.time, ZTLS_AES_256_GCM_SHA384);
  EXPECT_FAILS(Script(*newClient()).play({[](const Script& s) { return s.retry(); }}),
               ZERR_PROTOCOL, kRejected);
}

TEST_F(ClientTest, ASecondHelloRepeatsTheFirstAndReturnsTheCookie) {
  SessionPtr client = newClient();
  Script script(*client);
  // These are copies because takeHello() replaces the hello that they are read from.
  const std::string random(asText(script.clientHello().Random)), sessionId = script.sessionId;
  const std::string cookie = prefixed(2, "crumbs");
  script.send(script.retry(ZTLS_GROUP_X448, extension(ZTLS_EXTENSION_COOKIE, cookie)));
  script.takeHello();
  EXPECT_EQ(asText(script.clientHello().Random), random);
  EXPECT_EQ(script.sessionId, sessionId);
  EXPECT_EQ(asText(sent(script, ZTLS_EXTENSION_COOKIE)->Data), cookie);
  // The script has to make its own share in the group that it asked for, or the client would
  // refuse the ServerHello.
  script.group = ZTLS_GROUP_X448;
  EXPECT_TRUE(script.play(Script::full13()));
}

TEST_F(ClientTest, KeepsTheNewestTickets) {
  for (size_t limit : {0, 2}) {
    config_.ResumeLimit = limit;
    SessionPtr client = newClient();
    Script script(*client);
    ASSERT_TRUE(script.play(Script::full13()));
    // The ticket with a lifetime of 0 is neither kept nor counted as dropped, so three count. With
    // a limit of 2, "c" pushes out "a": one is dropped and "b" and "c" remain. With a limit of 0
    // all three are dropped.
    script.send(script.ticket("a") + script.ticket("b") + script.ticket("dead", 0) +
                script.ticket("c"));
    EXPECT_EQ(zrtTlsClientResumeCount(client.get()), limit);
    EXPECT_EQ(zrtTlsClientResumeDropped(client.get()), 3 - limit);
    std::string names;
    // Tickets come out oldest first, and a null pointer ends the loop when none is left.
    while (ResumePtr ticket{zrtTlsClientTakeResume(client.get())}) {
      names += asText(ticket->info.Ticket);
    }
    EXPECT_EQ(names, limit ? "bc" : "");
  }
}

TEST_F(ClientTest, SurvivesEveryFailedAllocation) {
  ticket_ = someTicket(sources_.time);
  for (const Script::Lines* lines : {&Script::full13(), &Script::full12()}) {
    // Client and script are made anew in each run, and any step may fail as long as it reports so
    // by returning false. Only TLS 1.3 goes on to a ticket, since the client refuses one after a
    // TLS 1.2 handshake.
    test::failEachAllocation([&] {
      SessionPtr client = newClient();
      if (!client) return false;
      Script script(*client);
      return script.play(*lines) &&
             (lines == &Script::full12() || script.send(script.ticket()) != ZTLS_ERROR);
    });
  }
}

}  // namespace
}  // namespace zrt::tls
