// The server against clients that don't keep the rules, or keep them in unusual ways.
#include "testing/memory_testing.h"
#include "zrt/tls/server/server_testing.h"

namespace zrt::tls {
namespace {

using ServerHandshakeTest = ServerTest;

std::string recordOf(const Hello& hello) {
  return plainRecord(ZTLS_RECORD_HANDSHAKE, hello.message());
}

// What a client sends in one record: a message, or else a record of another type.
struct Say {
  // Unused in records of another type, but isLike still compares it, so those entries all carry 0.
  int message;
  int recordType = ZTLS_RECORD_HANDSHAKE;
  Hello hello = {};

  // Leaves out the hello, so kHello in an allowed list stands for a ClientHello of any content.
  bool isLike(const Say& other) const {
    return message == other.message && recordType == other.recordType;
  }

  // Well formed where the server knows the message, so that only its place can be wrong.
  std::string content(Session& server) const {
    // A single 1 is the proper body of a ChangeCipherSpec and serves as well for application data.
    if (recordType != ZTLS_RECORD_HANDSHAKE) return "\1";
    if (message == ZTLS_HANDSHAKE_CLIENT_HELLO) return hello.message();
    if (message == ZTLS_HANDSHAKE_CLIENT_KEY_EXCHANGE) return clientKeyExchange();
    // A valid Finished depends on the secrets of this very handshake, so it is taken from the
    // server. Where the server has none yet, the one-byte message below stands in.
    if (message == ZTLS_HANDSHAKE_FINISHED && !Insider::finished(server).empty())
      return Insider::finished(server);
    // A body of one zero byte makes a valid KeyUpdate, one that asks for no update in return.
    return handshakeMessage(message, std::string(1, 0));
  }
  ztlsresult to(Session& server) const {
    // Clears the send queue first, so that replies to earlier records don't pile up.
    takeOutput(server);
    return Insider::send(server, recordType, content(server));
  }
};

const Say kChange{0, ZTLS_RECORD_CHANGE_CIPHER_SPEC}, kData{0, ZTLS_RECORD_APPLICATION_DATA};
const Say kHello{ZTLS_HANDSHAKE_CLIENT_HELLO}, kFinished{ZTLS_HANDSHAKE_FINISHED};
const Say kKeyExchange{ZTLS_HANDSHAKE_CLIENT_KEY_EXCHANGE}, kKeyUpdate{ZTLS_HANDSHAKE_KEY_UPDATE};
const Say kHello12{ZTLS_HANDSHAKE_CLIENT_HELLO, ZTLS_RECORD_HANDSHAKE, Hello().for12()};
const Say kHelloWithoutKey{ZTLS_HANDSHAKE_CLIENT_HELLO, ZTLS_RECORD_HANDSHAKE, Hello().forRetry()};

const struct {
  std::vector<Say> before, allowed;
} kStates[] = {
    {{}, {kHello}},
    {{kHelloWithoutKey}, {kHello, kChange}},
    {{kHello}, {kFinished, kChange}},
    {{kHelloWithoutKey, kHello}, {kFinished, kChange}},
    {{kHello, kFinished}, {kKeyUpdate, kData}},
    {{kHello12}, {kKeyExchange}},
    {{kHello12, kKeyExchange}, {kChange}},
    {{kHello12, kKeyExchange, kChange}, {kFinished}},
    {{kHello12, kKeyExchange, kChange, kFinished}, {kData}},
};

TEST_F(ServerHandshakeTest, EveryStateRefusesAllThatDoesNotBelongThere) {
  std::vector<Say> everything = {kChange, kData, {ZTLS_HANDSHAKE_MESSAGE_HASH}};
  // Goes one past the last named type, to try a number beyond it too. ZTLS_HANDSHAKE_MESSAGE_HASH
  // is added by hand because it lies far outside this range.
  for (int type = 0; type <= ZTLS_HANDSHAKE_COMPRESSED_CERTIFICATE + 1; type++)
    everything.push_back({type});
  for (const auto& state : kStates) {
    for (const Say& say : everything) {
      SCOPED_TRACE(testing::Message() << "state " << &state - kStates << ", record "
                                      << say.recordType << ", message " << say.message);
      // Every pair gets its own server, because a refusal leaves a session failed for good.
      SessionPtr server = newServer();
      for (const Say& earlier : state.before) ASSERT_EQ(earlier.to(*server), ZTLS_AGAIN);
      bool allowed = std::any_of(state.allowed.begin(), state.allowed.end(),
                                 [&](auto& one) { return one.isLike(say); });
      // ZTLS_AGAIN means that the server took the record and waits for more.
      ASSERT_EQ(say.to(*server), allowed ? ZTLS_AGAIN : ZTLS_ERROR);
      if (allowed) continue;
      EXPECT_ERROR(ZERR_PROTOCOL);
      EXPECT_EQ(server->state(), ZTLS_STATE_FAILED);
      // Refused application data must not reach the host either.
      EXPECT_TRUE(server->plainQueue().empty());
    }
  }
}

// Two ways of misplacing the start of a message: a record of another type cuts in after its first
// byte, or that byte trails a message which has to end its record.
TEST_F(ServerHandshakeTest, NothingSlipsPastAChangeOfKeysOrIntoAMessage) {
  for (const auto& state : kStates) {
    for (const Say& say : state.allowed) {
      SCOPED_TRACE(testing::Message()
                   << "state " << &state - kStates << ", record " << say.recordType);
      SessionPtr server = newServer();
      for (const Say& earlier : state.before) earlier.to(*server);
      // The type byte of a Finished, whose length and body never follow.
      const std::string start(1, ZTLS_HANDSHAKE_FINISHED);
      if (say.recordType != ZTLS_RECORD_HANDSHAKE) {
        // Some states refuse the fragment at once, which settles the case; elsewhere the record
        // that interrupts it must be refused.
        if (Insider::send(*server, ZTLS_RECORD_HANDSHAKE, start) == ZTLS_ERROR) continue;
        expectRefusal(*server, Insider::record(*server, say.recordType, "\1"),
                      ZTLS_ALERT_UNEXPECTED_MESSAGE);
      } else if (!say.isLike(kKeyExchange)) {
        expectRefusal(*server,
                      Insider::record(*server, say.recordType, say.content(*server) + start),
                      ZTLS_ALERT_UNEXPECTED_MESSAGE);
      }
    }
  }
}

TEST_F(ServerHandshakeTest, AWrongFinishedIsRefused) {
  for (const std::vector<Say>& before : {std::vector{kHello}, {kHello12, kKeyExchange, kChange}}) {
    SessionPtr server = newServer();
    for (const Say& earlier : before) earlier.to(*server);
    std::string finished = Insider::finished(*server);
    // Flips one bit of the verify data and leaves type and length right, so the refusal can only
    // come from the comparison.
    finished.back() ^= 1;
    expectRefusal(*server, Insider::record(*server, ZTLS_RECORD_HANDSHAKE, finished),
                  ZTLS_ALERT_DECRYPT_ERROR);
  }
}

// Unknown values stand among the suites, extensions, versions, groups and key shares, and each has
// to be passed over. One suite and one signature scheme are listed twice, which must be tolerated.
// The hybrid group comes first with a filler key, yet the X25519 key in the same hello has to be
// enough.
TEST_F(ServerHandshakeTest, ABrowsersHelloIsAnsweredWithoutARetry) {
  constexpr int kGrease = 0x4A4A, kHybridGroup = 0x11EC, kEncryptedHello = 0xFE0D;
  Hello hello{
      .sessionId = std::string(32, 's'),
      .suites = idList({kGrease, ZTLS_AES_128_GCM_SHA256, 0x002F, ZTLS_AES_128_GCM_SHA256})};
  hello =
      hello.withName("example.test")
          .with(kGrease, "")
          .with(kEncryptedHello, std::string(282, 'e'))
          .with(ZTLS_EXTENSION_STATUS_REQUEST, {1, 0, 0, 0, 0})
          .with(ZTLS_EXTENSION_ALPN, prefixed(2, prefixed(1, "h2") + prefixed(1, "http/1.1")))
          .with(ZTLS_EXTENSION_SUPPORTED_VERSIONS,
                idList({kGrease, ZTLS_VERSION_13, ZTLS_VERSION_12}, 1))
          .with(ZTLS_EXTENSION_SUPPORTED_GROUPS, idList({kGrease, kHybridGroup, ZTLS_GROUP_X25519}))
          .with(ZTLS_EXTENSION_SIGNATURE_ALGORITHMS,
                idList({ZTLS_SIGNATURE_ECDSA_SECP256R1_SHA256, ZTLS_SIGNATURE_RSA_PSS_RSAE_SHA384,
                        ZTLS_SIGNATURE_RSA_PSS_RSAE_SHA384}))
          .with(
              ZTLS_EXTENSION_KEY_SHARE,
              prefixed(2, keyShare(kGrease, "g") + keyShare(kHybridGroup, std::string(1216, 'k')) +
                              keyShare(ZTLS_GROUP_X25519)))
          .withTickets({"of another server"});
  SessionPtr server = newServer();
  ASSERT_EQ(feedAndDrive(*server, recordOf(hello), 1400), ZTLS_AGAIN);

  std::string output = takeOutput(*server);
  TrafficKey none;
  // The ServerHello is sent in the clear, so an empty key opens it, and it must echo the session
  // id.
  EXPECT_NE(Insider::open(none, output).find(hello.sessionId), std::string::npos);
  // The second record is the ChangeCipherSpec that TLS 1.3 servers send for the sake of
  // middleboxes to clients that gave a session id.
  EXPECT_EQ(Insider::open(none, output), char(ZTLS_RECORD_CHANGE_CIPHER_SPEC) + std::string("\1"));
  // The client's own ChangeCipherSpec has to be dropped without disturbing the Finished behind it.
  kChange.to(*server);
  kFinished.to(*server);
  EXPECT_EQ(server->state(), ZTLS_STATE_READY);
}

TEST_F(ServerHandshakeTest, HellosThatCannotBeServed) {
  const Hello good;
  // Each case departs from a hello that can be served, and the expected text shows which check
  // caught it.
  const struct {
    Hello hello;
    ztlsalert alert;
    cstr message;
  } kCases[] = {
      {good.with(ZTLS_EXTENSION_SUPPORTED_VERSIONS, idList({0x0302}, 1)),
       ZTLS_ALERT_PROTOCOL_VERSION, "TLS client and server have no supported protocol version"},
      {Hello{.suites = idList({ZTLS_ECDHE_ECDSA_AES_128_GCM_SHA256, ZTLS_FALLBACK_SCSV})}.for12(),
       ZTLS_ALERT_PROTOCOL_VERSION, "TLS client sent an inappropriate fallback signal"},
      {Hello{.suites = idList({ZTLS_ECDHE_RSA_AES_128_GCM_SHA256})}.for12(),
       ZTLS_ALERT_HANDSHAKE_FAILURE,
       "TLS client and server have no usable cipher for the selected version"},
      {good.with(ZTLS_EXTENSION_SIGNATURE_ALGORITHMS, idList({ZTLS_SIGNATURE_ED25519})),
       ZTLS_ALERT_HANDSHAKE_FAILURE, "TLS client and server have no usable signature scheme"},
      {good.without(ZTLS_EXTENSION_KEY_SHARE), ZTLS_ALERT_DECODE_ERROR,
       "TLS ClientHello is missing a required extension"},
      {good.forRetry().with(ZTLS_EXTENSION_SUPPORTED_GROUPS, idList({ZTLS_GROUP_FFDHE2048})),
       ZTLS_ALERT_HANDSHAKE_FAILURE, "TLS client and server have no common key share"},
      {good.with(ZTLS_EXTENSION_KEY_SHARE,
                 prefixed(2, keyShare(ZTLS_GROUP_X25519, std::string(32, 0)))),
       ZTLS_ALERT_UNEXPECTED_MESSAGE, "TLS server random or key-share operation failed"},
      {good.for12().without(ZTLS_EXTENSION_EXTENDED_MASTER_SECRET), ZTLS_ALERT_DECODE_ERROR,
       "TLS 1.2 requires an empty extended_master_secret extension"},
      {good.for12().with(ZTLS_EXTENSION_RENEGOTIATION_INFO, prefixed(1, "old finished")),
       ZTLS_ALERT_DECODE_ERROR, "TLS initial renegotiation_info is not empty"},
      {good.withTickets({"t"}).without(ZTLS_EXTENSION_PSK_KEY_EXCHANGE_MODES),
       ZTLS_ALERT_DECODE_ERROR, "TLS ClientHello with PSK is missing psk_key_exchange_modes"},
  };
  for (const auto& one : kCases)
    expectRefusal(*newServer(), recordOf(one.hello), one.alert, one.message);

  // Changes to config_ last for the rest of the test, so the two cases below run with this set as
  // well.
  config_.RequireProtocol = true;
  expectRefusal(*newServer(), recordOf(good), ZTLS_ALERT_HANDSHAKE_FAILURE,
                "TLS server requires an ALPN protocol");
  // Index 0 gets past the check for a required protocol, which looks only for
  // ZTLS_SERVER_PROTOCOL_NONE, and then fails the lookup in the client's list.
  config_.Select = [](ptr, const ztlsserverrequest*, ztlsserverchoice* choice) {
    choice->Protocol = 0;
    return true;
  };
  expectRefusal(*newServer(), recordOf(good), ZTLS_ALERT_HANDSHAKE_FAILURE,
                "TLS server selected an ALPN protocol that was not offered");
  // The selector's false ends askHost before any protocol is looked at, so RequireProtocol plays
  // no part here.
  config_.Select = [](ptr, const ztlsserverrequest*, ztlsserverchoice*) { return false; };
  expectRefusal(*newServer(), recordOf(good), ZTLS_ALERT_INTERNAL_ERROR,
                "TLS server identity selector rejected the ClientHello");
}

TEST_F(ServerHandshakeTest, TheSecondHelloMayChangeOnlyWhatARetryAllows) {
  const Hello named = Hello().withName("a");
  // The first three cases are allowed: the same tickets with new ages, padding added with one
  // ticket dropped, and no tickets at all. Tickets that remain must keep their order, so "two",
  // "one" is refused after "one", "two". The last case is refused because it still brings no key
  // for the group asked for. A null refusal means that the handshake goes on.
  const struct {
    Hello second;
    cstr refusal = nullptr;
  } kCases[] = {
      {named.withTickets({"one", "two"}, 1000)},
      {named.with(ZTLS_EXTENSION_PADDING, "").withTickets({"two"})},
      {named},
      {named.withTickets({"two", "one"}), "TLS second ClientHello changed its PSK identities"},
      {Hello{.random = std::string(32, 'x')}.withName("a"),
       "TLS second ClientHello changed a fixed field"},
      {Hello(), "TLS second ClientHello removed a stable extension"},
      {named.withName("b"), "TLS second ClientHello changed a stable extension value"},
      {named.with(ZTLS_EXTENSION_HEARTBEAT, "\1"), "TLS second ClientHello added an extension"},
      {named.with(ZTLS_EXTENSION_EARLY_DATA, ""),
       "TLS second ClientHello added a forbidden extension"},
      {named.forRetry(), "TLS second ClientHello has an invalid retry key share"},
  };
  for (const auto& one : kCases) {
    SessionPtr server = newServer();
    // Every case starts from the same first hello, which has the name "a", both tickets and no
    // usable key, so that it draws a retry.
    ASSERT_EQ(feedAndDrive(*server, recordOf(named.forRetry().withTickets({"one", "two"}))),
              ZTLS_AGAIN);
    takeOutput(*server);
    EXPECT_EQ(feedAndDrive(*server, recordOf(one.second)), one.refusal ? ZTLS_ERROR : ZTLS_AGAIN);
    if (one.refusal) {
      EXPECT_ERROR(ZERR_PROTOCOL, one.refusal);
    }
  }
}

TEST_F(ServerHandshakeTest, ASecondHelloMayComeBeforeTheRetryHasLeft) {
  const Hello hello{.sessionId = std::string(32, 's')};
  // The session id makes the server put a ChangeCipherSpec behind its retry: a record header and
  // one byte of content.
  constexpr size_t kChangeSize = kRecordHeaderSize + 1;
  for (size_t left = 1; left <= kChangeSize; left++) {
    SessionPtr server = newServer();
    feedAndDrive(*server, recordOf(hello.forRetry()));
    // Leaves only the last `left` bytes unsent, so from one byte up to the whole ChangeCipherSpec
    // is still queued when the second hello comes.
    zrtTlsSessionSendConsume(server.get(), server->sendQueue().Size - left);
    EXPECT_EQ(feedAndDrive(*server, recordOf(hello)), ZTLS_AGAIN);
    // Behind those old bytes a handshake record must start at once: the new flight neither
    // overwrites them nor sends a second ChangeCipherSpec.
    EXPECT_EQ(takeOutput(*server).substr(left, 1), std::string(1, ZTLS_RECORD_HANDSHAKE));
    kFinished.to(*server);
    EXPECT_EQ(server->state(), ZTLS_STATE_READY);
  }
}

TEST_F(ServerHandshakeTest, AKnownTicketNeedsItsBinderAndAnExpiredOneIsPassedOver) {
  const ztlsresumeinfo& info = issueTicket(*readyServer())->info;
  // Sets the server's clock and builds a hello that fits it. TLS counts a ticket's age in
  // milliseconds, so the elapsed time is divided by 1000: 5,000,000 adds 5000 to AgeAdd.
  auto offerAt = [&](ztime time) {
    sources_.time = time;
    return recordOf(Hello().withTickets({"unknown", asText(info.Ticket)},
                                        info.AgeAdd + (time - info.IssuedAt) / 1000));
  };
  // Just before expiry the unknown ticket is skipped, but the known one counts, and its wrong
  // binder ends the handshake instead of leading to a full one.
  expectRefusal(*newServer(), offerAt(info.ExpiresAt - 1), ZTLS_ALERT_DECRYPT_ERROR,
                "TLS client PSK binder verification failed");
  SessionPtr server = newServer();
  // At ExpiresAt itself the ticket has expired. Its binder no longer matters, and the server does
  // a full handshake.
  EXPECT_EQ(feedAndDrive(*server, offerAt(info.ExpiresAt)), ZTLS_AGAIN);
  EXPECT_FALSE(zrtTlsServerResumed(server.get()));
}

TEST_F(ServerHandshakeTest, AFlightThatFailsHalfwayLeavesOnlyAReadableAlert) {
  const zbytesview certificate = bytesView(testIdentity().credential.certificate);
  // The callback refuses every signature. The identity still passes the choice of a scheme, so the
  // failure comes only while the flight is being built.
  const ztlsidentityconfig broken{
      &certificate, 1, ZTLS_IDENTITY_ECDSA_P256, nullptr,
      [](ptr, ztlsversion, ztlssignature, zbytesview, void*, size_t, size_t*) { return false; }};
  const IdentityPtr identity(zrtTlsIdentityCreate(&broken));
  config_.Identity = identity.get();
  // Both versions sign at a different point of their flight, so both are tried.
  for (const Hello& hello : {Hello(), Hello().for12()}) {
    expectRefusal(*newServer(), recordOf(hello), ZTLS_ALERT_INTERNAL_ERROR,
                  "TLS identity signature sizing failed");
  }
}

TEST_F(ServerHandshakeTest, AnOversizedMessageIsRefusedByItsHeader) {
  // Builds a record with nothing but a message header. `size` counts the four header bytes too, so
  // 1001 announces a body of 997.
  auto header = [](size_t size) {
    return plainRecord(ZTLS_RECORD_HANDSHAKE,
                       char(ZTLS_HANDSHAKE_CLIENT_HELLO) + bigEndian(size - 4, 3));
  };
  constexpr size_t kLongestHello = 131'400;
  // The first round runs under the default limit; the last line of the loop lowers it to 1000 for
  // the second.
  for (size_t largest : {kLongestHello, size_t{1000}}) {
    // A message of exactly the limit is merely incomplete, so the server waits for the rest.
    EXPECT_NE(feedAndDrive(*newServer(), header(largest)), ZTLS_ERROR);
    expectRefusal(*newServer(), header(largest + 1), ZTLS_ALERT_INTERNAL_ERROR,
                  "TLS handshake message exceeds the configured limit");
    limits_.HandshakeLimit = 1000;
  }
}

TEST_F(ServerHandshakeTest, OnlyAHelloMayClaimAnyVersion3) {
  auto claiming = [](int version, std::string record) {
    // In a record the two version bytes come right after the type byte.
    return record.replace(1, 2, bigEndian(version, 2));
  };
  const std::string change = plainRecord(ZTLS_RECORD_CHANGE_CIPHER_SPEC, "\1");
  // The lowest and highest versions with a major byte of 3. They pass on the record of the first
  // hello, but not on the record that follows it.
  for (int version : {0x0300, 0x03FF}) {
    SessionPtr server = newServer();
    EXPECT_EQ(feedAndDrive(*server, claiming(version, recordOf(Hello()))), ZTLS_AGAIN);
    takeOutput(*server);
    EXPECT_EQ(feedAndDrive(*server, claiming(version, change)), ZTLS_ERROR);
    EXPECT_ERROR(ZERR_PROTOCOL, "TLS record has an invalid legacy version");
  }
  // A major byte other than 3 is refused even on a hello.
  for (int version : {0x0200, 0x0403}) {
    expectRefusal(*newServer(), claiming(version, recordOf(Hello())), ZTLS_ALERT_PROTOCOL_VERSION);
  }
}

TEST_F(ServerHandshakeTest, WithTheSameSourcesAHandshakeRepeats) {
  auto flight = [&] {
    // Resets the clock and the random source, so both runs draw the same values. Equal output then
    // shows that nothing else flows into the flight, the signature included.
    sources_ = {};
    SessionPtr server = newServer();
    kHello.to(*server);
    return takeOutput(*server);
  };
  EXPECT_EQ(flight(), flight());
}

TEST_F(ServerHandshakeTest, SurvivesEveryFailedAllocation) {
  // A protocol and a host name are set so that the allocations made for them are covered too.
  const zstrview protocol = strView("h2");
  config_.Protocols = &protocol;
  config_.ProtocolCount = 1;
  const Hello named = Hello().withName("example.test");
  const Say first{kHello.message, kHello.recordType, named.forRetry()},
      second{kHello.message, kHello.recordType, named};
  // One conversation goes through a retry and TLS 1.3, the other through TLS 1.2; both end with
  // application data to a ready server.
  for (const std::vector<Say>& says : {std::vector{first, second, kFinished, kData},
                                       {kHello12, kKeyExchange, kChange, kFinished, kData}}) {
    test::failEachAllocation([&] {
      // Each run needs a new server. all_of stops at the first record that isn't answered with
      // ZTLS_AGAIN, so nothing more is sent to a session that has failed.
      SessionPtr server = newServer();
      return server && std::all_of(says.begin(), says.end(),
                                   [&](const Say& say) { return say.to(*server) == ZTLS_AGAIN; });
    });
  }
}

TEST_F(ServerHandshakeTest, ConfigurationsAndTicketsAreChecked) {
  EXPECT_FAILS(zrtTlsServerCreate(nullptr, nullptr), ZERR_ARGUMENT,
               "TLS server requires a static identity or selector");
  ztlsresume* resume;
  // A new server has no finished handshake to issue a ticket from, which is an error of state; a
  // ready TLS 1.2 session is refused for its version instead.
  EXPECT_EQ(zrtTlsServerTicketNew(newServer().get(), &resume), ZTLS_ERROR);
  EXPECT_ERROR(ZERR_STATE, "TLS server session is not ready to issue a ticket");
  EXPECT_EQ(zrtTlsServerTicketNew(readyServer(ZTLS_VERSION_12).get(), &resume), ZTLS_ERROR);
  EXPECT_ERROR(ZERR_UNSUPPORTED, "TLS session tickets require a TLS 1.3 session");
  SessionPtr server = readyServer();
  // A ticket too large is the host's mistake, so the call fails but the session stays ready.
  EXPECT_EQ(zrtTlsServerTicket(server.get(), bytesView(std::string(20000, 't')), 60, &resume),
            ZTLS_ERROR);
  EXPECT_ERROR(ZERR_RANGE);
  EXPECT_EQ(server->state(), ZTLS_STATE_READY);

  // The duplicate is found when the server is created, before any client is involved.
  const zstrview twice[] = {strView("h2"), strView("h2")};
  config_.Protocols = twice;
  config_.ProtocolCount = 2;
  EXPECT_FAILS(newServer(), ZERR_EXISTS, "TLS server ALPN protocol list contains a duplicate");
}

}  // namespace
}  // namespace zrt::tls
