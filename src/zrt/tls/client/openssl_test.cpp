// The client against OpenSSL's server, with a real chain and the built-in verifier.
#include <map>

#include "zrt/tls/client/client_testing.h"
#include "zrt/tls/openssl_testing.h"
#include "zrt/x509/certificate_testing.h"

namespace zrt::tls {
namespace {

// A small hierarchy: the root signs the middle, which signs the servers. The factory is declared
// first because the members after it are initialized from it.
struct Authority {
  test::CertificateFactory factory;
  const test::Credential& root = factory.authority("Root");
  const test::Credential& middle = factory.authority("Middle", &root);
  std::map<cstr, const test::Credential*> servers;

  // All tests share one authority, made at first use, so keys and certificates are generated only
  // once in a run.
  static Authority& get() {
    static Authority one;
    return one;
  }
  // Makes the credential for a kind of key when it is first asked for. The map compares pointers
  // and not text, so callers pass the test:: constants themselves.
  const test::Credential& server(cstr key) {
    if (!servers[key]) servers[key] = &factory.server("example.test", middle, key);
    return *servers[key];
  }
};

class ClientAgainstOpenSsl : public ClientTest {
 protected:
  ClientAgainstOpenSsl() {
    serveWith(test::kP256Key);
    trust(authority_.root);
  }

  // Replaces the verifier with one that has this anchor and no other. Clients made before the call
  // are not the ones to test with it.
  void trust(const test::Credential& anchor) {
    const x509::StorePtr store(zrtX509StoreCreate());
    zrtX509StoreAdd(store.get(), anchor.certificate.data(), anchor.certificate.size());
    // The clock reads clockError_ through its address at each call, so a test can shift the time
    // without making a new verifier.
    const ztlsverifierconfig config{
        .Store = store.get(),
        .Time = [](ptr clockError) { return zrtNow() + *static_cast<ztime*>(clockError); },
        .Context = &clockError_};
    verifier_.reset(zrtTlsVerifierCreate(&config));
  }

  // Starts a new context, which drops settings made on the old one, such as callbacks. The chain
  // file holds the server's certificate first, as OpenSSL requires, and then the middle one. The
  // root is left out, since the client must already have it.
  void serveWith(cstr key) {
    const test::Credential& credential = authority_.server(key);
    const std::string path = authority_.factory.dir() / "chain.pem";
    authority_.factory.dir().write("chain.pem",
                                   credential.certificatePem + authority_.middle.certificatePem);
    context_.reset(SSL_CTX_new(TLS_method()));
    EXPECT_TRUE(
        SSL_CTX_use_certificate_chain_file(context_.get(), path.c_str()) &&
        SSL_CTX_use_PrivateKey_file(context_.get(), credential.keyPath.c_str(), SSL_FILETYPE_PEM));
  }

  // The version is only an upper bound; the client offers both, so the bound decides which one is
  // chosen.
  OpenSslPeer newServer(ztlsversion highest = ZTLS_VERSION_13) {
    OpenSslPeer server(context_.get(), ZTLS_SERVER);
    SSL_set_max_proto_version(server.ssl(), highest);
    return server;
  }

  Authority& authority_ = Authority::get();
  SslContextPtr context_;
  // In microseconds, added to the present time.
  ztime clockError_ = 0;
};

constexpr ztlsversion kVersions[] = {ZTLS_VERSION_12, ZTLS_VERSION_13};

TEST_F(ClientAgainstOpenSsl, EveryKindOfKeyWithEverySuiteAndScheme) {
  // The loops need the full lists, while policy_ is narrowed to one suite and one scheme in each
  // round.
  const ztlspolicy all = policy_;
  const std::pair<cstr, ztlsidentitytype> keys[] = {{test::kP256Key, ZTLS_IDENTITY_ECDSA_P256},
                                                    {test::kP384Key, ZTLS_IDENTITY_ECDSA_P384},
                                                    {test::kEd25519Key, ZTLS_IDENTITY_ED25519},
                                                    {test::kRsaKey, ZTLS_IDENTITY_RSA},
                                                    {test::kRsaPssKey, ZTLS_IDENTITY_RSA_PSS}};
  for (auto [key, type] : keys) {
    serveWith(key);
    for (ztlscipher cipher : ciphersOf(all)) {
      const ztlsversion version = zrtTlsCipherInfo(cipher)->Version;
      // Pairs that can't work together are passed over, such as an RSA key with an ECDSA suite of
      // TLS 1.2. The scheme is checked in the same way below.
      if (!zrtTlsCipherCompatible(version, cipher, type)) continue;
      for (const ztlssignature& scheme : signaturesOf(all)) {
        if (!zrtTlsSignatureCompatible(version, scheme, type)) continue;
        SCOPED_TRACE(testing::Message() << key << " " << zrtTlsCipherName(cipher) << " " << scheme);
        useOnly(cipher);
        policy_.Signatures = &scheme;
        policy_.SignatureCount = 1;
        SessionPtr client = newClient();
        OpenSslPeer server = newServer();
        expectConversation(*client, server);
        EXPECT_EQ(zrtTlsSessionCipher(client.get()), cipher);
        // The server's own certificate and the middle one, as they were sent; the root isn't
        // counted.
        ASSERT_EQ(zrtTlsClientCertificateCount(client.get()), 2u);
        EXPECT_EQ(asText(zrtTlsClientCertificate(client.get(), 0)->Raw),
                  authority_.server(key).certificate);
      }
    }
  }
}

// In TLS 1.3 all but the first take a retry.
TEST_F(ClientAgainstOpenSsl, EveryGroup) {
  serveWith(test::kEd25519Key);
  for (cstr group : {"X25519", "X448", "P-256", "P-384"}) {
    for (ztlsversion version : kVersions) {
      SCOPED_TRACE(testing::Message() << group << " " << version);
      SessionPtr client = newClient();
      OpenSslPeer server = newServer(version);
      // The server knows this group alone. The client's first share is for X25519, so with any
      // other group a TLS 1.3 server has to ask for a second hello.
      ASSERT_TRUE(SSL_set1_groups_list(server.ssl(), group));
      expectConversation(*client, server);
      EXPECT_EQ(client->version(), version);
    }
  }
}

TEST_F(ClientAgainstOpenSsl, RecordsMayBeCutAnywhereAndMessagesSpanRecords) {
  limits_.RecordBudget = limits_.HandshakeBudget = 1;
  for (ztlsversion version : kVersions) {
    // Pieces of one byte cut even the five bytes of a record's header, and larger ones end at odd
    // places within a record.
    for (size_t pieceSize : {1, 7, 1000}) {
      SessionPtr client = newClient();
      OpenSslPeer server = newServer(version);
      // The chain is longer than 512 bytes, so the Certificate message is spread over several
      // records. The padding applies to TLS 1.3 only and fills its records up to a multiple of 200
      // bytes.
      SSL_set_max_send_fragment(server.ssl(), 512);
      SSL_set_block_padding(server.ssl(), 200);
      expectConversation(*client, server, pieceSize);
    }
  }
}

TEST_F(ClientAgainstOpenSsl, SendsItsNameAndGetsAProtocol) {
  const zstrview protocols[] = {strView("h2"), strView("http/1.1")};
  config_.Protocols = protocols;
  config_.ProtocolCount = std::size(protocols);
  // The offer is a list of names with a length byte before each: 3 bytes for "h2" and 9 for
  // "http/1.1", 12 in all. The last name starts at 12 - 8 = 4, just behind its length byte.
  // Choosing the last shows that the whole list has arrived.
  auto selectLast = [](SSL* ssl, cbytes* name, uint8* size, cbytes offer, unsigned total, ptr) {
    EXPECT_STREQ(SSL_get_servername(ssl, TLSEXT_NAMETYPE_host_name), "example.test");
    *name = offer + total - (*size = 8);
    return SSL_TLSEXT_ERR_OK;
  };
  SSL_CTX_set_alpn_select_cb(context_.get(), selectLast, nullptr);
  for (ztlsversion version : kVersions) {
    SessionPtr client = newClient();
    OpenSslPeer server = newServer(version);
    expectConversation(*client, server);
    EXPECT_EQ(textOf(client->protocol()), "http/1.1");
  }
}

TEST_F(ClientAgainstOpenSsl, SaysThatItHasNoCertificate) {
  for (ztlsversion version : kVersions) {
    SessionPtr client = newClient();
    OpenSslPeer server = newServer(version);
    // Without the flag that demands a certificate, OpenSSL asks for one but goes on when the
    // client's answer is empty.
    SSL_set_verify(server.ssl(), SSL_VERIFY_PEER, nullptr);
    SSL_set_session_id_context(server.ssl(), spanOf("id").data(), 2);
    expectConversation(*client, server);
  }
}

TEST_F(ClientAgainstOpenSsl, KeysAreUpdatedAtEitherSidesWish) {
  SessionPtr client = newClient();
  OpenSslPeer server = newServer();
  ASSERT_TRUE(server.exchange(*client));
  EXPECT_EQ(zrtTlsClientKeyUpdate(client.get(), ZTLS_KEY_UPDATE_REQUESTED), ZTLS_OK);
  // The first exchange brings the client's update and the answer to its request. The "x" that
  // follows is then read under the server's new keys.
  EXPECT_TRUE(server.exchange(*client) && server.write("x") && server.exchange(*client));
  EXPECT_EQ(takePlain(*client), "x");
  // This only schedules the update; it goes out with the conversation that follows, which also
  // tests both directions afterwards.
  SSL_key_update(server.ssl(), SSL_KEY_UPDATE_REQUESTED);
  expectConversation(*client, server);
}

// Whether a ticket is taken depends on the hash of its suite, and the groups decide if a retry
// comes in between. X25519 needs none, while P-256 and X448 do.
TEST_F(ClientAgainstOpenSsl, ResumesWithATicketOrGoesOnWithout) {
  const struct {
    cstr groups;
    ztlscipher cipher;
    bool resumes;
  } cases[] = {
      {"X25519", ZTLS_AES_128_GCM_SHA256, true},
      {"P-256", ZTLS_AES_128_GCM_SHA256, true},

      {"X25519", ZTLS_AES_256_GCM_SHA384, false},
      {"P-256", ZTLS_AES_256_GCM_SHA384, false},  // The retry names another hash than the ticket's.
      {"X448", ZTLS_AES_256_GCM_SHA384, true},
  };
  auto connect = [&](cstr groups, ztlscipher cipher) {
    SessionPtr client = newClient();
    OpenSslPeer server = newServer();
    EXPECT_TRUE(server.useOnly(cipher) && SSL_set1_groups_list(server.ssl(), groups));
    expectConversation(*client, server);
    // Both sides have to agree on whether they resumed.
    EXPECT_EQ(SSL_session_reused(server.ssl()), zrtTlsClientResumed(client.get()));
    return client;
  };
  for (auto [groups, cipher, resumes] : cases) {
    SCOPED_TRACE(testing::Message() << groups << " " << zrtTlsCipherName(cipher));
    // Must come before the connection below: the argument of reset() is evaluated first, and its
    // client would otherwise offer the ticket of the previous case.
    ticket_ = nullptr;
    ticket_.reset(zrtTlsClientTakeResume(
        connect("X25519", resumes ? cipher : ZTLS_AES_128_GCM_SHA256).get()));
    ASSERT_TRUE(ticket_);
    SessionPtr client = connect(groups, cipher);
    EXPECT_EQ(zrtTlsClientResumed(client.get()), resumes);
    // A resumed handshake carries no certificates; a full one brings the usual two.
    EXPECT_EQ(zrtTlsClientCertificateCount(client.get()), resumes ? 0u : 2u);

    ResumePtr next(zrtTlsClientTakeResume(client.get()));
    if (!next && !resumes) continue;  // OpenSSL before 3.0.22 sends none here.
    ASSERT_TRUE(next);
    // The identity was established when the certificate was verified, and has to pass unchanged
    // from one ticket to the next.
    EXPECT_EQ(asText(next->info.PeerIdentity), asText(ticket_->info.PeerIdentity));
    // The new ticket must work as well as the first, including one that came from a resumed
    // connection.
    ticket_ = std::move(next);
    EXPECT_TRUE(zrtTlsClientResumed(connect(groups, cipher).get()));
  }
}

TEST_F(ClientAgainstOpenSsl, RefusesAnExpiredMisnamedOrUntrustedServer) {
  constexpr cstr kBadPath = "TLS peer certification path is invalid";
  auto expectRefusal = [&](cstr message) {
    for (ztlsversion version : kVersions) {
      SessionPtr client = newClient();
      OpenSslPeer server = newServer(version);
      EXPECT_FALSE(server.exchange(*client));
      EXPECT_STREQ(zrtErrorMessage(zrtGetError()), message);
      // The client must also tell the server why it leaves, so the server's error has to mention
      // an alert.
      EXPECT_NE(server.error().find("alert"), std::string::npos) << server.error();
      // Certificates that failed the check are not handed out.
      EXPECT_EQ(zrtTlsClientCertificateCount(client.get()), 0u);
      zrtClearError();
    }
  };
  // A day is 86,400,000,000 microseconds, so the clock is 31 days ahead, beyond the validity of
  // the certificates.
  clockError_ = ztime{31} * 86'400'000'000;
  expectRefusal(kBadPath);
  clockError_ = 0;
  config_.VerifyName = strView("other.test");
  expectRefusal("TLS peer certificate does not match the requested name");
  config_.VerifyName = {};
  trust(authority_.factory.authority("Root"));  // The same name with another key.
  expectRefusal(kBadPath);
}

}  // namespace
}  // namespace zrt::tls
