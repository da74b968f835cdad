// What the tests of the server share: identities, and sessions brought to a given point.
#pragma once

#include <map>

#include "zrt/tls/resume.h"
#include "zrt/tls/server/hello_testing.h"
#include "zrt/tls/server/server.h"
#include "zrt/x509/certificate_testing.h"

namespace zrt::tls {

// The credential is a reference into the factory that made it, which therefore has to live longer.
struct TestIdentity {
  const test::Credential& credential;
  IdentityPtr identity;
};

// Self-signed for "example.test", and made once for each kind of key.
inline const TestIdentity& testIdentity(std::string_view key = test::kP256Key) {
  static test::CertificateFactory factory;
  // The map keeps the view and not the text, so a key must stay in memory until the process ends,
  // as a constant does.
  static std::map<std::string_view, TestIdentity> made;
  if (!made.contains(key)) {
    const test::Credential& credential = factory.make(
        {"/CN=example.test", nullptr, "subjectAltName=DNS:example.test", std::string(key)});
    // A key that is none of the three named ones is taken for RSA.
    auto create = key == test::kP256Key      ? zrtTlsIdentityP256
                  : key == test::kP384Key    ? zrtTlsIdentityP384
                  : key == test::kEd25519Key ? zrtTlsIdentityEd25519
                                             : zrtTlsIdentityRsa;
    const zbytesview certificate = bytesView(credential.certificate);
    made.emplace(
        key,
        TestIdentity{credential, IdentityPtr(create(&certificate, 1, bytesView(credential.key)))});
  }
  return made.at(key);
}

// Tests change config_, limits_ and policy_ and then call newServer(), which reads them anew for
// each session. A session refers to sources_ and looks tickets up in tickets_, so it must not
// outlive the fixture.
class ServerTest : public testing::Test {
 protected:
  ServerTest() {
    zrtTlsServerConfigInit(&config_);
    zrtTlsLimitsInit(&limits_);
    zrtTlsPolicyInit(&policy_);
    config_.Identity = testIdentity().identity.get();
    config_.ResumeContext = &tickets_;
    // A plain function pointer can't capture the fixture, so the map comes in as the context. An
    // unknown ticket gives null, and a known one stays the map's own.
    config_.Resume = [](ptr context, const ztlsserverresumerequest* request) -> const ztlsresume* {
      auto& tickets = *static_cast<Tickets*>(context);
      auto found = tickets.find(std::string(asText(request->Ticket)));
      return found == tickets.end() ? nullptr : found->second.get();
    };
  }

  // Returns null if the limits or the policy are refused, so that tests can check for this. The
  // context goes when the function returns. It is put into a copy so that config_ never keeps a
  // pointer to it.
  SessionPtr newServer(znetbufpool* pool = nullptr) {
    const ztlscontextconfig contextConfig{&policy_, limits_};
    const ContextPtr context(zrtTlsContextCreate(&contextConfig));
    ztlsserverconfig config = config_;
    config.Context = context.get();
    return context ? SessionPtr(createServer(config, pool, sources_)) : nullptr;
  }

  // READY, with nothing left to send.
  SessionPtr readyServer(ztlsversion version = ZTLS_VERSION_13, znetbufpool* pool = nullptr) {
    SessionPtr server = newServer(pool);
    if (version == ZTLS_VERSION_13) {
      Insider::send(*server, ZTLS_RECORD_HANDSHAKE, Hello().message());
    } else {
      Insider::send(*server, ZTLS_RECORD_HANDSHAKE, Hello().for12().message());
      Insider::send(*server, ZTLS_RECORD_HANDSHAKE, clientKeyExchange());
      Insider::send(*server, ZTLS_RECORD_CHANGE_CIPHER_SPEC, "\1");
    }
    // Made last, since a Finished depends on the handshake as the server has seen it so far.
    Insider::send(*server, ZTLS_RECORD_HANDSHAKE, Insider::finished(*server));
    // Not an ASSERT, which can't be used in a function that returns a value.
    EXPECT_EQ(server->state(), ZTLS_STATE_READY);
    // What a test takes from the server later is then what the test itself has caused.
    takeOutput(*server);
    return server;
  }

  // Issues a ticket that the Resume callback will find.
  const ztlsresume* issueTicket(Session& server) {
    // The result is null on failure. Otherwise tickets_ owns it, until a ticket of the same name
    // replaces it or the fixture ends.
    ztlsresume* resume = nullptr;
    EXPECT_EQ(zrtTlsServerTicketNew(&server, &resume), ZTLS_OK);
    if (resume) tickets_[std::string(asText(resume->info.Ticket))].reset(resume);
    return resume;
  }

  // Expects the record to fail the server, and one fatal alert to be all that it then sends.
  static void expectRefusal(Session& server, std::string_view record, ztlsalert alert,
                            cstr message = nullptr) {
    takeOutput(server);
    // Copied beforehand, because failing wipes the session's keys and the alert is sealed under
    // this one.
    TrafficKey key = Insider::writeKey(server);
    ASSERT_EQ(feedAndDrive(server, record), ZTLS_ERROR);
    EXPECT_EQ(server.state(), ZTLS_STATE_FAILED);
    if (message) {
      EXPECT_STREQ(zrtErrorMessage(zrtGetError()), message);
    }
    zrtClearError();
    std::string output = takeOutput(server);
    // Opening takes the alert's record off the output, so a second record would show up in the
    // next check.
    EXPECT_EQ(Insider::open(key, output),
              char(ZTLS_RECORD_ALERT) + alertContent(ZTLS_ALERT_FATAL, alert));
    EXPECT_EQ(output, "");
  }

  using Tickets = std::map<std::string, ResumePtr>;

  ztlsserverconfig config_;
  ztlslimits limits_;
  ztlspolicy policy_;
  FixedSources sources_;
  Tickets tickets_;
};

}  // namespace zrt::tls
