// Both roles against each other, at random limits, in the hands of owners who do only what their
// session says it waits for. Whatever is left out of that stalls them.
#include "zrt/tls/client/client.h"
#include "zrt/tls/server/server_testing.h"
#include "zrt/tls/verifier.h"

namespace zrt::tls {
namespace {

using Random = std::minstd_rand;

// Both owners of a round draw from one generator, held by reference, so it must outlive them. What
// is still unsent stays in `toSend_`, and `received_` gathers what has come in.
class Owner {
 public:
  Owner(ztlssession* session, Random& random, std::string toSend)
      : session_(Session::of(session)), random_(random), toSend_(std::move(toSend)) {}

  // Moves bytes between the session and the two ends of a wire. False if there is nothing to do.
  bool act(std::string& incoming, std::string& outgoing) {
    // A drive that ends in ZTLS_OK counts as progress, so the loop comes round again and asks for
    // the wait bits afresh.
    bool acted = drive() == ZTLS_OK;
    // Only a random part of the front span goes out, so the other side gets records cut at
    // arbitrary places. The bytes are copied to the wire before the session is told to drop them.
    if (znetspan span; waitsFor(ZTLS_WAIT_OUTPUT) && zrtTlsSessionSendFront(get(), &span)) {
      const size_t size = upTo(span.Size);
      outgoing.append(span.Data, span.Data + size);
      acted = zrtTlsSessionSendConsume(get(), size);
    }
    if (waitsFor(ZTLS_WAIT_INPUT) && !incoming.empty()) {
      // With a feed limit of 20000 and 15000 bytes queued, at most 5000 go in. Without room the
      // size is 0 and `incoming` stays as it is.
      const size_t room = session_->feedQueue().roomBelow(session_->limits().FeedLimit);
      const size_t size = upTo(std::min(room, incoming.size()));
      acted = zrtTlsSessionFeed(get(), incoming.data(), size) == ZTLS_OK;
      incoming.erase(0, size);
    }
    if (waitsFor(ZTLS_WAIT_APPLICATION)) acted = read(upTo(zrtTlsSessionPlainSize(get())));
    if (session_->state() == ZTLS_STATE_READY) {
      // `writePlain` may take less than it is offered. Only what it took is erased, and the rest
      // is offered again in a later round.
      const size_t written = writePlain(*session_, toSend_.substr(0, upTo(toSend_.size())));
      toSend_.erase(0, written);
      acted |= written != 0;
      // TLS 1.2 has no key update. Asking for `written` too ties updates to data going out;
      // otherwise they would go on by chance after the last byte, each counting as progress.
      if (written && session_->version() == ZTLS_VERSION_13 && random_() % 8 == 0) {
        acted = session_->updateKeys(ztlskeyupdate(random_() % 2)) != ZTLS_ERROR;
      }
    }
    return acted;
  }
  bool close() { return zrtTlsSessionClose(get()) != ZTLS_ERROR; }

  // Drains the session first, so that plaintext not yet read counts too. `read` cuts SIZE_MAX down
  // to what is there.
  const std::string& received() {
    read(SIZE_MAX);  // Of what the session could hold.
    return received_;
  }
  ztlsstate state() const { return session_->state(); }

 private:
  ztlssession* get() const { return session_.get(); }
  // The reasons are bits and several can be set at once. They are asked for at each call because
  // the steps of `act` change them.
  bool waitsFor(ztlswait reason) const { return zrtTlsSessionWait(get()) & reason; }
  // From 1 to `most`, and 0 only for 0, so a step with bytes at hand moves at least one. With
  // `most` 10, a draw of 27 gives 1 + 7 = 8.
  size_t upTo(size_t most) { return most ? 1 + random_() % most : 0; }

  ztlsresult drive() {
    return session_->role() == ZTLS_CLIENT ? zrtTlsClientDrive(get()) : zrtTlsServerDrive(get());
  }
  bool read(size_t most) {
    std::string data(std::min(most, zrtTlsSessionPlainSize(get())), 0);
    size_t size = 0;
    if (!data.empty()) zrtTlsSessionRead(get(), data.data(), data.size(), &size);
    received_ += data;
    return size != 0;
  }

  SessionPtr session_;
  Random& random_;
  std::string toSend_, received_;
};

// Up to 199,999 bytes, more than any limit that `anyContext` draws, and possibly none at all.
std::string anyData(Random& random) {
  std::string data(random() % 200'000, 0);
  for (char& byte : data) byte = random();
  return data;
}

ContextPtr anyContext(Random& random) {
  static constexpr ztlsversion kVersions[] = {ZTLS_VERSION_13, ZTLS_VERSION_12};
  ztlspolicy policy;
  zrtTlsPolicyInit(&policy);
  ztlscipher suites[] = {ZTLS_AES_128_GCM_SHA256, ZTLS_ECDHE_ECDSA_AES_128_GCM_SHA256};
  // At 1, both lists start at their second entry and have one item; at 0, both have two. They must
  // move together, since a policy is refused if a cipher lacks its version or a version lacks a
  // cipher.
  const size_t without13 = random() % 3 == 0;
  policy.Versions = kVersions + without13;
  policy.Ciphers = suites + without13;
  policy.VersionCount = policy.CipherCount = 2 - without13;
  auto atLeast = [&](size_t least) { return least + random() % 40000; };
  const ztlscontextconfig config{&policy,
                                 {atLeast(18437), atLeast(18437), atLeast(16384), 1 << 16,
                                  uint32(1 + random() % 9), uint32(1 + random() % 3)}};
  return ContextPtr(zrtTlsContextCreate(&config));
}

TEST(SessionOwner, FollowingTheWaitBitsIsEnough) {
  const ztlsverifierconfig trust{.Verify = [](auto, ptr) { return ZTLS_VERIFY_ACCEPT; }};
  const VerifierPtr verifier(zrtTlsVerifierCreate(&trust));
  for (uint32 seed = 1; seed <= test::rounds(100, 5000) && !testing::Test::HasFailure(); seed++) {
    SCOPED_TRACE(seed);
    Random random(seed);
    // Drawn separately, so one side may lack TLS 1.3. Both keep TLS 1.2 and its suite, so there is
    // common ground.
    const ContextPtr contexts[] = {anyContext(random), anyContext(random)};
    ztlsserverconfig serverConfig{.Context = contexts[0].get(),
                                  .Identity = testIdentity().identity.get()};
    ztlsclientconfig clientConfig{.Context = contexts[1].get(),
                                  .ServerName = strView("example.test"),
                                  .Verifier = verifier.get()};
    const std::string request = anyData(random);
    const std::string answer = anyData(random);
    Owner client(zrtTlsClientCreate(&clientConfig, nullptr), random, request);
    Owner server(zrtTlsServerCreate(&serverConfig, nullptr), random, answer);
    std::string up, down;
    auto run = [&] {
      // The single `|` lets both owners act in each round, where `||` would pass over the server
      // while the client makes progress. The loop ends once neither acted, so a missing wait bit
      // shows as data that did not arrive.
      while (int(client.act(down, up)) | int(server.act(up, down))) {
      }
    };
    run();
    EXPECT_TRUE(server.received() == request && client.received() == answer);
    // Only one side closes. The other has to reach CLOSED through what comes over the wire.
    EXPECT_TRUE((random() % 2 ? client : server).close());
    run();
    EXPECT_EQ(client.state(), ZTLS_STATE_CLOSED);
    EXPECT_EQ(server.state(), ZTLS_STATE_CLOSED);
  }
}

}  // namespace
}  // namespace zrt::tls
