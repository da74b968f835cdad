// The server against OpenSSL's client. A wrong order of keys works against itself; it fails here.
#include "zrt/tls/openssl_testing.h"
#include "zrt/tls/policy.h"
#include "zrt/tls/server/server_testing.h"

namespace zrt::tls {
namespace {

// Both ends are set up from one identity: the server shows its certificate and the client accepts
// no other. A test that changes only one end has to keep the other able to verify it.
class ServerAgainstOpenSsl : public ServerTest {
 protected:
  ServerAgainstOpenSsl() { trust(testIdentity()); }

  // Call this before making the sessions it is meant for. The config gets a bare pointer, so the
  // identity must outlive its use there. The client's context is replaced as a whole, which drops
  // the trust in the identity before.
  void trust(const TestIdentity& identity) {
    config_.Identity = identity.identity.get();
    context_.reset(SSL_CTX_new(TLS_method()));
    SSL_CTX_load_verify_file(context_.get(), identity.credential.certificatePath.c_str());
    SSL_CTX_set_verify(context_.get(), SSL_VERIFY_PEER, nullptr);
  }

  OpenSslPeer newClient(cstr name = "example.test") {
    OpenSslPeer client(context_.get(), ZTLS_CLIENT);
    SSL_set_tlsext_host_name(client.ssl(), name);
    return client;
  }

  // In TLS 1.3 the ticket comes after the handshake, and OpenSSL takes it in only while reading.
  // Hence the order: finish the handshake, issue, talk once more, and only then ask for the
  // session, which by now can be resumed.
  SslSessionPtr fetchTicket() {
    SessionPtr server = newServer();
    OpenSslPeer client = newClient();
    EXPECT_TRUE(client.exchange(*server) && issueTicket(*server));
    expectConversation(*server, client);
    return SslSessionPtr(SSL_get1_session(client.ssl()));
  }

  SslContextPtr context_;
};

TEST_F(ServerAgainstOpenSsl, EveryKindOfKeyWithEverySuiteAndScheme) {
  // A copy with the full lists, since the loop below narrows policy_ to one scheme at a time.
  const ztlspolicy all = policy_;
  for (cstr key :
       {test::kP256Key, test::kP384Key, test::kEd25519Key, test::kRsaKey, test::kRsaPssKey}) {
    trust(testIdentity(key));
    for (ztlscipher cipher : ciphersOf(all)) {
      const ztlsversion version = zrtTlsCipherInfo(cipher)->Version;
      // A TLS 1.2 suite names the kind of key it needs, so an ECDHE_ECDSA suite is skipped for an
      // RSA key. TLS 1.3 suites leave the key open.
      if (!zrtTlsCipherCompatible(version, cipher, config_.Identity->type())) continue;
      for (const ztlssignature& scheme : signaturesOf(all)) {
        if (!config_.Identity->canSign(version, scheme)) continue;
        SCOPED_TRACE(testing::Message() << key << " " << zrtTlsCipherName(cipher) << " " << scheme);
        // With a single scheme in the policy the handshake can't fall back on another. The pointer
        // goes to the element in the list itself, not to a copy that would end with the loop's
        // round.
        policy_.Signatures = &scheme;
        policy_.SignatureCount = 1;
        SessionPtr server = newServer();
        OpenSslPeer client = newClient();
        ASSERT_TRUE(client.useOnly(cipher));
        expectConversation(*server, client);
        EXPECT_EQ(zrtTlsSessionCipher(server.get()), cipher);
      }
    }
  }
}

TEST_F(ServerAgainstOpenSsl, EveryGroupDirectlyAndAfterARetry) {
  trust(testIdentity(test::kEd25519Key));  // In TLS 1.2 an ECDSA key's curve must be listed too.
  for (std::string group : {"X25519", "X448", "P-256", "P-384"}) {
    for (int version : {TLS1_2_VERSION, TLS1_3_VERSION}) {
      for (std::string first : {"", "P-521:"}) {
        SCOPED_TRACE(testing::Message() << first << group << " " << version);
        SessionPtr server = newServer();
        OpenSslPeer client = newClient();
        SSL_set_max_proto_version(client.ssl(), version);
        ASSERT_TRUE(SSL_set1_groups_list(client.ssl(), (first + group).c_str()));
        expectConversation(*server, client);
      }
    }
  }
}

TEST_F(ServerAgainstOpenSsl, RecordsMayBeCutAnywhereAndMessagesSpanRecords) {
  limits_.RecordBudget = limits_.HandshakeBudget = 1;
  for (int version : {TLS1_2_VERSION, TLS1_3_VERSION}) {
    // One byte at a time splits even the 5-byte record header, 7 bytes end shortly after a header,
    // and 1000 can take in the end of one record and the start of the next.
    for (size_t pieceSize : {1, 7, 1000}) {
      SessionPtr server = newServer();
      OpenSslPeer client = newClient();
      SSL_set_max_proto_version(client.ssl(), version);
      // 512 bytes is the least OpenSSL allows for a fragment.
      SSL_set_max_send_fragment(client.ssl(), 512);
      // Pads TLS 1.3 records to multiples of 200 bytes, so the server must find the end of the
      // content behind the zeros. It changes nothing in TLS 1.2.
      SSL_set_block_padding(client.ssl(), 200);
      // Two names of 1 + 255 bytes are 512 bytes of protocols alone, so with its other fields the
      // ClientHello can't fit in one fragment.
      client.offer(prefixed(1, std::string(255, 'a')) + prefixed(1, std::string(255, 'b')));
      expectConversation(*server, client, pieceSize);
    }
  }
}

TEST_F(ServerAgainstOpenSsl, ALongChainSpansRecords) {
  const test::Credential& credential = testIdentity().credential;
  // A record carries at most 16384 bytes of content, so 60 copies outgrow it once the certificate
  // has 274 bytes: 60 * 274 = 16440. The client verifies the first, which it trusts, and the rest
  // are ballast.
  const std::vector chain(60, bytesView(credential.certificate));
  const IdentityPtr identity(
      zrtTlsIdentityP256(chain.data(), chain.size(), bytesView(credential.key)));
  config_.Identity = identity.get();
  for (int version : {TLS1_2_VERSION, TLS1_3_VERSION}) {
    SessionPtr server = newServer();
    OpenSslPeer client = newClient();
    SSL_set_max_proto_version(client.ssl(), version);
    expectConversation(*server, client);
    // On the client's side OpenSSL counts the server's own certificate as part of this chain, so
    // all 60 are here.
    EXPECT_EQ(sk_X509_num(SSL_get_peer_cert_chain(client.ssl())), 60);
  }
}

TEST_F(ServerAgainstOpenSsl, TheSelectorPicksIdentityAndProtocol) {
  trust(testIdentity(test::kEd25519Key));
  // trust() was called for the client's sake. With no identity in the config, the certificate can
  // only come from the selector.
  config_.Identity = nullptr;
  const zstrview protocols[] = {strView("unknown"), strView("h2"), strView("http/1.1")};
  config_.Protocols = protocols;
  config_.ProtocolCount = std::size(protocols);
  config_.Select = [](ptr, const ztlsserverrequest* request, ztlsserverchoice* choice) {
    // What is filled in beforehand follows the server's order: "unknown" at 0 isn't offered, so
    // "h2" at 1 comes before "http/1.1", though the client lists that first. The selector then
    // overrules it with index 2 and sets the cookie to 77.
    EXPECT_EQ(choice->Protocol, 1u);
    *choice = {testIdentity(test::kEd25519Key).identity.get(), 2, 77};
    return asText(request->ServerName) == "example.test";
  };
  for (int version : {TLS1_2_VERSION, TLS1_3_VERSION}) {
    SessionPtr server = newServer();
    OpenSslPeer client = newClient();
    SSL_set_max_proto_version(client.ssl(), version);
    client.offer(prefixed(1, "http/1.1") + prefixed(1, "h2"));
    expectConversation(*server, client);

    cbytes agreed;
    unsigned size;
    SSL_get0_alpn_selected(client.ssl(), &agreed, &size);
    EXPECT_EQ(textOf({agreed, size}), "http/1.1");
    zbytesview name, protocol;
    uint64 cookie;
    ASSERT_TRUE(zrtTlsServerName(server.get(), &name) &&
                zrtTlsServerCookie(server.get(), &cookie) &&
                zrtTlsSessionProtocol(server.get(), &protocol));
    EXPECT_EQ(asText(name), "example.test");
    EXPECT_EQ(asText(protocol), "http/1.1");
    EXPECT_EQ(cookie, 77u);
  }
}

TEST_F(ServerAgainstOpenSsl, KeysAreUpdatedAtEitherSidesWish) {
  SessionPtr server = newServer();
  OpenSslPeer client = newClient();
  ASSERT_TRUE(client.exchange(*server));
  // Read afresh at each call, as texts that can be compared after the keys have moved on.
  auto secrets = [&] {
    return std::pair(textOf(Insider::readKey(*server).secret),
                     textOf(Insider::writeKey(*server).secret));
  };
  // Whoever asks changes its own sending key and requests the same of its peer, so in both rounds
  // both directions must end with new secrets.
  for (bool clientAsks : {true, false}) {
    const auto before = secrets();
    if (clientAsks) {
      SSL_key_update(client.ssl(), SSL_KEY_UPDATE_REQUESTED);
    } else {
      EXPECT_EQ(zrtTlsServerKeyUpdate(server.get(), ZTLS_KEY_UPDATE_REQUESTED), ZTLS_OK);
    }
    // The first exchange lets a request from the server reach the client. The write takes along
    // whatever key update the client still has to send, and the second exchange brings that and
    // the "x" to the server.
    EXPECT_TRUE(client.exchange(*server) && client.write("x") && client.exchange(*server));
    EXPECT_EQ(takePlain(*server), "x");
    EXPECT_NE(secrets().first, before.first);
    EXPECT_NE(secrets().second, before.second);
  }
  // Different secrets alone could still be wrong ones; talking on after two updates shows that
  // both ends agree.
  expectConversation(*server, client);
}

TEST_F(ServerAgainstOpenSsl, ATicketResumesOnlyWhatItWasIssuedFor) {
  // ztime counts microseconds, while ticket ages are in milliseconds.
  constexpr ztime kSecond = 1'000'000;
  // A case names only what departs from the connection that got the ticket. In "dropped at the
  // retry" the server's HelloRetryRequest already names a SHA-384 suite, so the client leaves its
  // SHA-256 ticket out of the second ClientHello.
  const struct {
    cstr what;
    bool resumes;
    cstr name = "example.test", groups = "X25519", protocols = "";
    ztlscipher cipher = ZTLS_AES_128_GCM_SHA256;
    ztime later = 0;
  } kCases[] = {
      {"as it was", true},
      {.what = "after a retry", .resumes = true, .groups = "P-521:X25519"},
      {.what = "same hash", .resumes = true, .cipher = ZTLS_CHACHA20_POLY1305_SHA256},
      {.what = "other hash", .resumes = false, .cipher = ZTLS_AES_256_GCM_SHA384},
      {.what = "dropped at the retry",
       .resumes = false,
       .groups = "P-521:X25519",
       .cipher = ZTLS_AES_256_GCM_SHA384},
      {.what = "other name", .resumes = false, .name = "other.test"},
      {.what = "other protocol", .resumes = false, .protocols = "\2h2"},
      {.what = "wrong age", .resumes = false, .later = 7200 * kSecond},
      {.what = "not yet issued", .resumes = false, .later = -1},
  };
  // fetchTicket() offers no protocol, so its tickets carry none. A client that then offers "h2"
  // gets it chosen, and the ticket no longer fits.
  const zstrview protocol = strView("h2");
  config_.Protocols = &protocol;
  config_.ProtocolCount = 1;
  config_.ResumeAgeTolerance = 3'600'000;  // The client's clock is the real one.
  for (const auto& one : kCases) {
    SCOPED_TRACE(one.what);
    SslSessionPtr ticket = fetchTicket();
    // Moves only the server's clock. Two hours make its age for the ticket 7,200,000 ms against
    // about 0 by the client's count, beyond the tolerance of 3,600,000; -1 puts the present before
    // the issue. The shifts add up over the cases, which does no harm, as each case gets its
    // ticket at the time then reached.
    sources_.time += one.later;
    SessionPtr server = newServer();
    OpenSslPeer client = newClient(one.name);
    SSL_set1_groups_list(client.ssl(), one.groups);
    SSL_set_ciphersuites(client.ssl(), zrtTlsCipherName(one.cipher));
    client.offer(one.protocols);
    SSL_set_session(client.ssl(), ticket.get());
    // The conversation has to work in every case: a ticket that is passed over costs a full
    // handshake, not the connection.
    expectConversation(*server, client);
    EXPECT_EQ(zrtTlsServerResumed(server.get()), one.resumes);
    EXPECT_EQ(SSL_session_reused(client.ssl()), one.resumes);
  }
}

TEST_F(ServerAgainstOpenSsl, EarlyDataIsSkippedUpToABound) {
  // With the second list the early data lies between the two ClientHellos, and the server must
  // skip it before it can read the second one.
  for (cstr groups : {"X25519", "P-521:X25519"}) {
    for (size_t size : {30000, 100000}) {
      SslSessionPtr ticket = fetchTicket();
      SSL_SESSION_set_max_early_data(ticket.get(), size);  // As an earlier server might have.
      SessionPtr server = newServer();
      OpenSslPeer client = newClient();
      SSL_set1_groups_list(client.ssl(), groups);
      SSL_set_session(client.ssl(), ticket.get());
      size_t written;
      // Written before anything is exchanged, so the data follows the first ClientHello without
      // waiting for the server.
      ASSERT_TRUE(
          SSL_write_early_data(client.ssl(), std::string(size, 'e').data(), size, &written));
      // The bound lies between the two sizes: 30000 bytes are dropped and the handshake goes on,
      // 100000 end it.
      if (size == 30000) {
        expectConversation(*server, client);
        EXPECT_EQ(SSL_get_early_data_status(client.ssl()), SSL_EARLY_DATA_REJECTED);
      } else {
        EXPECT_FALSE(client.exchange(*server));
        EXPECT_ERROR(ZERR_PROTOCOL);
      }
    }
  }
}

TEST_F(ServerAgainstOpenSsl, OnlyAServerThatHasTls13MarksADowngrade) {
  const std::string hello = plainRecord(ZTLS_RECORD_HANDSHAKE, Hello().for12().message());
  auto marks = [&] {
    SessionPtr server = newServer();
    feedAndDrive(*server, hello);
    // The mark fills the last 8 bytes of the ServerHello's random. Before the random come a record
    // header of 5 bytes, a message header of 4 and a version of 2, so it starts at 11 and its last
    // 8 bytes at 11 + 24 = 35.
    return takeOutput(*server).find("DOWNGRD\1") == 35;
  };
  EXPECT_TRUE(marks());

  // From here on the server knows TLS 1.2 only, so agreeing on it is no downgrade and must not be
  // marked.
  const ztlsversion version = ZTLS_VERSION_12;
  const ztlscipher cipher = ZTLS_ECDHE_ECDSA_AES_128_GCM_SHA256;
  policy_.Versions = &version;
  policy_.Ciphers = &cipher;
  policy_.VersionCount = policy_.CipherCount = 1;
  EXPECT_FALSE(marks());
  SessionPtr server = newServer();
  OpenSslPeer client = newClient();
  // Says that the client has fallen back to a lower version. A server refuses that only if it has
  // a higher version to give, which this one hasn't.
  SSL_set_mode(client.ssl(), SSL_MODE_SEND_FALLBACK_SCSV);
  expectConversation(*server, client);
}

}  // namespace
}  // namespace zrt::tls
