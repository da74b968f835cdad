// The client against a server that has the keys. The input is a list of moves: the next line of a
// right handshake or any other line, each perhaps spoiled; records of any content, sealed so that
// they open; raw bytes; and the owner's calls.
//
// A failure must leave an error and be final, and no client may become ready without a ticket or a
// signature by the script.
#include <fuzzer/FuzzedDataProvider.h>

#include "testing/fuzz.h"
#include "zrt/tls/client/script_testing.h"

namespace zrt::tls {
namespace {

using test::require;

// Plays one input against one client. move() makes a single move and then checks the rules that
// must hold after any. `next_` is the place in the chosen handshake, and `signed_` says whether a
// line with a signature was ever made.
class Game {
 public:
  Game(FuzzedDataProvider& input, Session& client)
      : input_(input),
        client_(client),
        script_(client),
        lines_(
            *input.PickValueInArray({&Script::full13(), &Script::resumed13(), &Script::full12()})) {
  }

  void move() {
    // Taken before the move, because the rules differ: a client that had failed must still be
    // failed, while one that fails now must have left an error.
    const bool hadFailed = client_.state() == ZTLS_STATE_FAILED;
    // An error found after the move then stems from the move itself.
    zrtClearError();
    play();
    const ztlsstate state = client_.state();
    require(hadFailed ? state == ZTLS_STATE_FAILED : state != ZTLS_STATE_FAILED || zrtGetError());
    // `signed_` is set when a line is made, even if it is spoiled afterwards. So this finds a
    // client that became ready with no such line at all, not one that took a bad signature.
    require(state != ZTLS_STATE_READY || signed_ || zrtTlsClientResumed(&client_));
    // Empties both queues between moves. A second ClientHello goes with them, so after a retry the
    // script still works from the first.
    takeOutput(client_);
    takePlain(client_);
  }

 private:
  void play() {
    // Two choices in ten send the right line unspoiled, which lets a run get deep into a
    // handshake.
    switch (input_.ConsumeIntegralInRange(0, 9)) {
      case 0:
      case 1:
        return send(nextLine());
      case 2:
        return send(spoiled(nextLine()));
      case 3:
        return send(anyLine());
      case 4:
        return send(spoiled(anyLine()));
      case 5:
        return send(spoiled(nextLine() + anyLine()));
      case 6:
        return send(handshakeMessage(input_.ConsumeIntegral<uint8>(), text()));
      case 7:
        // The types 20 to 23 are ChangeCipherSpec, alert, handshake and application data.
        return feed(Insider::record(client_, input_.ConsumeIntegralInRange(20, 23), text(),
                                    input_.ConsumeIntegral<uint8>()));
      case 8:
        return feed(text());
      default:
        return call();
    }
  }

  std::string text() { return input_.ConsumeRandomLengthString(600); }

  std::string noted(std::string line) {
    // The first byte is the type of a handshake message. The text for ChangeCipherSpec is a 1 and
    // matches neither type.
    signed_ |= line[0] == ZTLS_HANDSHAKE_CERTIFICATE_VERIFY ||
               line[0] == ZTLS_HANDSHAKE_SERVER_KEY_EXCHANGE;
    return line;
  }
  std::string nextLine() {
    // After the last line come tickets, which a TLS 1.3 server may send once the handshake is
    // over.
    return next_ < lines_.size() ? noted(lines_[next_++](script_)) : script_.ticket();
  }
  std::string anyLine() {
    switch (input_.ConsumeIntegralInRange(0, 6)) {
      case 0:
        // Stays changed, so that a later hello13() has a share of the group that this retry asks
        // for.
        script_.group = ZTLS_GROUP_X448;
        return script_.retry(script_.group, text());
      case 1:
        // The line takes the place of the next one, so the handshake moves on. `next_` may pass
        // the end, which nextLine() allows for.
        return ++next_, input_.ConsumeBool() ? script_.hello13(text()) : script_.hello12(text());
      case 2:
        return ++next_, script_.encryptedExtensions(text());
      case 3:
        return script_.keyUpdate();
      case 4:
        return noted(anyOf(Script::full12())(script_));
      default:
        return noted(anyOf(Script::full13())(script_));
    }
  }
  Script::Line anyOf(const Script::Lines& lines) {
    return lines[input_.ConsumeIntegralInRange<size_t>(0, lines.size() - 1)];
  }

  std::string spoiled(std::string line) {
    // A position at the very end appends, and replace() clips a size that runs past the end, so no
    // choice throws.
    const size_t at = input_.ConsumeIntegralInRange<size_t>(0, line.size());
    const size_t size = input_.ConsumeIntegralInRange<size_t>(0, 4);
    return line.replace(at, size,
                        input_.ConsumeBool() ? input_.ConsumeBytesAsString(size) : text());
  }

  // Perhaps in two records.
  void send(std::string_view line) {
    // With a cut of 4 a message of 100 bytes goes as its header and then the other 96. A cut of 0,
    // or one not inside the line, sends one record.
    const size_t cut = input_.ConsumeIntegral<uint8>();
    if (cut && cut < line.size()) {
      script_.send(line.substr(0, cut));
      line.remove_prefix(cut);
    }
    // The first piece may already have failed the client.
    if (client_.state() != ZTLS_STATE_FAILED) script_.send(line);
  }
  void feed(std::string_view data) {
    // Adding 1 keeps the last argument between 1 and 256, never zero.
    feedAndDrive(client_, data, 1 + input_.ConsumeIntegral<uint8>());
  }

  void call() {
    switch (input_.ConsumeIntegralInRange(0, 3)) {
      case 0:
        return void(writePlain(client_, "request"));
      case 1:
        return void(zrtTlsClientKeyUpdate(&client_, ZTLS_KEY_UPDATE_REQUESTED));
      case 2:
        return zrtTlsResumeRelease(zrtTlsClientTakeResume(&client_));
      default:
        return void(zrtTlsSessionClose(&client_));
    }
  }

  FuzzedDataProvider& input_;
  Session& client_;
  Script script_;
  const Script::Lines& lines_;
  size_t next_ = 0;
  bool signed_ = false;
};

void run(FuzzedDataProvider& input) {
  static const VerifierPtr verifier = trustingVerifier();
  FixedSources sources;
  const ResumePtr ticket = input.ConsumeBool() ? someTicket(sources.time) : nullptr;
  const zstrview protocol = strView("h2");
  // The protocol is asked for only without a ticket: someTicket() has none here, and
  // readSettings() refuses such a pair. Likewise resume-only needs a ticket, or checkModes() would
  // refuse it.
  const ztlsclientconfig config{.ServerName = strView("example.test"),
                                .Protocols = &protocol,
                                .ProtocolCount = !ticket,
                                .Verifier = verifier.get(),
                                .Resume = ticket.get(),
                                .ResumeLimit = 2,
                                .ResumeOnly = ticket && input.ConsumeBool()};
  const SessionPtr client(createClient(config, nullptr, sources));
  Game game(input, *client);
  // Counts the moves that end in failure. The one that fails is followed by one more, which shows
  // that the failure is final.
  for (int moves = 0, afterFailure = 0; moves < 40 && afterFailure < 2 && input.remaining_bytes();
       ++moves) {
    game.move();
    afterFailure += client->state() == ZTLS_STATE_FAILED;
  }
  zrtClearError();
}

}  // namespace
}  // namespace zrt::tls

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  FuzzedDataProvider input(data, size);
  zrt::tls::run(input);
  return 0;
}
