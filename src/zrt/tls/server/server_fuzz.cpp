// Plays a script of a client's deeds against a server. Records are sealed under whatever key the
// server reads with, so the script gets past the encryption, the Finished and a ticket's binder.
//
// It must hold that the server is READY only after the right Finished, delivers only what was
// sealed as application data after that, fails only with an error and an end to all output, and
// does the same wherever its input is cut.
#include <fuzzer/FuzzedDataProvider.h>

#include "testing/fuzz.h"
#include "zrt/tls/resume.h"
#include "zrt/tls/server/hello_testing.h"
#include "zrt/tls/server/server.h"

namespace zrt::tls {
namespace {

using test::require;

// A server never checks its own signatures, so none need be real.
const ztlsidentity* identity() {
  // Made on the first call and kept for the life of the process, so one identity serves every
  // input.
  static const ztlsidentity* const made = [] {
    const std::string certificate = unsignedCertificate(kSomeKey);
    const zbytesview view = bytesView(certificate);
    // Reports 64 bytes, the length of an Ed25519 signature, and writes none of them.
    auto sign = [](ptr, ztlsversion, ztlssignature, zbytesview, void*, size_t, size_t* size) {
      *size = 64;
      return true;
    };
    const ztlsidentityconfig config{&view, 1, ZTLS_IDENTITY_ED25519, nullptr, sign};
    return zrtTlsIdentityCreate(&config);
  }();
  require(made);
  return made;
}

// As long as a SHA-256 digest, to go with the ticket's cipher. hello() computes its binder from
// the same secret, and so the two must not drift apart.
const std::string kTicketSecret(32, 's');

// Answers with one and the same ticket whatever the request names. Its time of issue comes from a
// FixedSources, the kind of clock that the server under test is given too.
const ztlsresume* findTicket(ptr, const ztlsserverresumerequest*) {
  static const ztlsresume* const made = [] {
    const ztlsresumeconfig config{.Version = ZTLS_VERSION_13,
                                  .Cipher = ZTLS_AES_128_GCM_SHA256,
                                  .Ticket = bytesView("t"),
                                  .Secret = bytesView(kTicketSecret),
                                  .Lifetime = 60,
                                  .IssuedAt = FixedSources().now()};
    return zrtTlsResumeCreate(&config);
  }();
  return made;
}

// Everything a client does here is read from the script. Two clients with the same script must
// consume it in step, or their results could not be compared.
class Client {
 public:
  Client(const uint8* data, size_t size, bool cuts) : script_(data, size) {
    ztlscontextconfig context;
    zrtTlsContextConfigInit(&context);
    // Room for one record of the largest size, so a script soon meets a full send queue. The
    // budgets below run from 1 to 4, which makes the server stop often in the middle of its input.
    context.Limits.SendLimit = kRecordHeaderSize + ZTLS12_RECORD_CIPHERTEXT_MAX;
    context.Limits.RecordBudget = context.Limits.HandshakeBudget = 1 + number(3);
    const zstrview protocols[] = {strView("h2"), strView("x")};
    const ContextPtr created(zrtTlsContextCreate(&context));
    const ztlsserverconfig config{.Context = created.get(),
                                  .Identity = identity(),
                                  .Protocols = protocols,
                                  .ProtocolCount = 2,
                                  .Resume = findTicket};
    server_.reset(createServer(config, nullptr, sources_));
    // Drawn even when nothing is to be cut: if one run skipped it, the two would read different
    // acts from there on. Pieces are 1 to 41 bytes long.
    const size_t pieceSize = 1 + number(40);
    pieceSize_ = cuts ? pieceSize : SIZE_MAX;
  }

  // Returns all that the server has sent and delivered.
  std::string play() {
    // A failed server ends the script early, and what is left of it goes unread.
    while (script_.remaining_bytes() && server_->state() != ZTLS_STATE_FAILED) {
      act();
      const ztlsstate state = server_->state();
      // CLOSING and CLOSED count as READY does here: none of them may show before act 5 has been
      // played.
      require(state == ZTLS_STATE_HANDSHAKE || state == ZTLS_STATE_FAILED || saidFinished_);
      require(server_->sendQueue().Size <= server_->limits().SendLimit);
      delivered_ += takePlain(*server_);
    }
    // A prefix and not the whole, since the server may have failed or stopped before the last of
    // it. Bytes lost from the middle, doubled or swapped would break it.
    require(said_.starts_with(delivered_));
    // Empties the send queue first, so that the check below sees whether a failed server adds to
    // it.
    output_ += takeOutput(*server_);
    if (server_->state() == ZTLS_STATE_FAILED) {
      require(server_->drive() == ZTLS_ERROR && !writePlain(*server_, "x") &&
              server_->sendQueue().empty());
    }
    return output_ + delivered_;
  }

 private:
  // Both ends are included. A script that has run out yields 0, and this ends the loops on
  // number(1).
  size_t number(size_t most) { return script_.ConsumeIntegralInRange<size_t>(0, most); }
  std::string text() { return script_.ConsumeRandomLengthString(); }

  void act() {
    switch (number(9)) {
      case 0:
        return feed(text());
      case 1:
        // Types 20 to 24: the four that TLS 1.3 has and one above them.
        return say(ZTLS_RECORD_CHANGE_CIPHER_SPEC + number(4), text());
      case 2:
        // Types 0 to 25 take in Finished, which is 20, and KeyUpdate, which is 24.
        return say(ZTLS_RECORD_HANDSHAKE, handshakeMessage(number(25), text()));
      case 3:
        return say(ZTLS_RECORD_HANDSHAKE, damaged(hello()));
      case 4:
        say(ZTLS_RECORD_HANDSHAKE, damaged(clientKeyExchange()));
        return say(ZTLS_RECORD_CHANGE_CIPHER_SPEC, "\1");
      case 5:
        // Marks the try and not its success, as the message may be damaged on its way.
        saidFinished_ = true;
        return say(ZTLS_RECORD_HANDSHAKE, damaged(Insider::finished(*server_)));
      case 6:
        // Taking the output makes room in the queue, and feeding nothing then drives the server on
        // from where it had to wait.
        output_ += takeOutput(*server_);
        return feed("");
      case 7:
        // Writes until the server refuses, with sizes that shrink to fill the last of the queue:
        // 100, 58, 37, 27, 22, 19, 18, and then 17 for good. A size of 0 climbs to 16 instead, so
        // the loop can't spin on empty writes.
        for (size_t size = number(kMaxContent); writePlain(*server_, std::string(size, 'x'));)
          size = (size + 1) / 2 + 8;
        return;
      case 8:
        return void(number(1) ? server_->close() : server_->updateKeys(ZTLS_KEY_UPDATE_REQUESTED));
      default:
        ztlsresume* ticket;
        zrtTlsServerTicketNew(server_.get(), &ticket);
        return zrtTlsResumeRelease(ticket);
    }
  }

  // Each builds on the one before, as the hello after a retry must.
  std::string hello() {
    if (number(1)) hello_ = hello_.for12();
    hello_ = number(1)
                 ? hello_.forRetry()
                 : hello_.with(ZTLS_EXTENSION_KEY_SHARE, prefixed(2, keyShare(ZTLS_GROUP_X25519)));
    if (number(1)) {
      hello_ = hello_.withName(text()).with(ZTLS_EXTENSION_ALPN, prefixed(2, prefixed(1, text())));
    }
    while (number(1)) {
      // Reaches past key_share, which is 51. Three times in four the extension is set to random
      // bytes, and else it is taken out.
      const int type = number(63);
      hello_ = number(3) ? hello_.with(type, text()) : hello_.without(type);
    }
    if (!number(1)) return hello_.message();
    std::string message = hello_.withTickets({"t"}).message();
    // A binder covers the hello up to the list of binders. That list is the last 35 bytes: 2 for
    // its length, 1 for the length of the one binder, and 32 for the binder itself.
    const ByteSpan bound = spanOf(message).first(message.size() - 35);
    // The Transcript is empty, as nothing comes before a first hello.
    const Digest binder =
        resumptionBinder(spanOf(kTicketSecret), Transcript(ZCRYPTO_HASH_SHA256), bound);
    return message.replace(message.size() - binder.size(), binder.size(), textOf(binder));
  }

  std::string damaged(std::string message) {
    // Each round replaces up to 4 bytes by random text, which may be shorter or longer, so lengths
    // inside the message go wrong as well. The position may be the very end, where text is
    // appended.
    while (number(1)) {
      const size_t at = number(message.size()), size = number(4);
      message.replace(at, size, text());
    }
    return message;
  }

  // In one record or, cut in two, in a pair.
  void say(int type, std::string content) {
    // Trimmed before said_ grows, so that said_ holds no more than what is sent.
    content.resize(std::min(content.size(), kMaxContent / 2));
    if (type == ZTLS_RECORD_APPLICATION_DATA) said_ += content;
    // A cut of 0 means one record, and a cut at the end leaves the second one empty. The second is
    // made after the first was fed, since that may have changed the key the server reads with.
    if (const size_t cut = number(1) ? number(content.size()) : 0) {
      feed(Insider::record(*server_, type, content.substr(0, cut)));
      content.erase(0, cut);
    }
    feed(Insider::record(*server_, type, content, number(3)));
  }

  void feed(std::string_view data) {
    // Without this, an error left by an earlier call could pass for the reason of this one.
    zrtClearError();
    const ztlsresult result = feedAndDrive(*server_, data, pieceSize_);
    require((result == ZTLS_ERROR) == (server_->state() == ZTLS_STATE_FAILED));
    require(result != ZTLS_ERROR || zrtGetError());
    // A server that asks to be called again must also say what it waits for.
    require(result != ZTLS_AGAIN || server_->wait() != ZTLS_WAIT_NONE);
  }

  FuzzedDataProvider script_;
  // Stands before server_ so that it is destroyed after it: the session holds a reference to its
  // sources.
  FixedSources sources_;
  SessionPtr server_;
  size_t pieceSize_;
  Hello hello_;
  bool saidFinished_ = false;
  // In turn: application data given to the server, what it has delivered, and the records it has
  // sent.
  std::string said_, delivered_, output_;
};

}  // namespace
}  // namespace zrt::tls

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  using zrt::tls::Client;
  // The first run gets each record whole and the second gets it in pieces. Each client has fixed
  // sources of its own, so random numbers and time can't make the two differ.
  zrt::tls::require(Client(data, size, false).play() == Client(data, size, true).play());
  return 0;
}
