// A server that issues a ticket and echoes, and what a client needs to reach it.
#pragma once

#include "zrt/net/resolver_testing.h"
#include "zrt/tls/stream/dial.h"
#include "zrt/tls/stream/stream_testing.h"
#include "zrt/tls/verifier.h"

namespace zrt::tls {

// Logs the names that both sides see, and keeps the last completion where the test's thread can
// wait for it.
class DialTest : public ListenerTest {
 protected:
  static constexpr ztlsstreamevents kEchoEvents = {
      .Open =
          [](ztlsstream* stream, ptr) {
            // Only the sending of the ticket matters here, so the server's own copy is released at
            // once.
            ztlsresume* ticket = nullptr;
            zrtTlsServerTicketNew(zrtTlsStreamSession(stream), &ticket);
            zrtTlsResumeRelease(ticket);
          },
      .Read = [](ztlsstream* stream, znetbuf*, ptr) { sendCopy(stream, readAll(stream)); }};

  DialTest() {
    config.Tls.SelectContext = this;
    config.Tls.Select = [](ptr self, const ztlsserverrequest* request, ztlsserverchoice*) {
      of(self).names.add("asked:" + std::string(asText(request->ServerName)));
      return true;
    };
    // Takes the reference and drops it straight away. The stream keeps running and echoing without
    // an owner.
    auto take = [](ztlslistener*, ztlsstream* stream, ptr) { return bool(StreamPtr(stream)); };
    auto closed = [](ztlslistener*, ptr self) { of(self).names.add("closed"); };
    listen({.Accept = take, .Close = closed}, kEchoEvents, this);

    auto verify = [](const ztlspeer* peer, ptr self) {
      of(self).names.add("verify:" + std::string(asText(peer->Name)));
      return of(self).trusts ? ZTLS_VERIFY_ACCEPT : ZTLS_VERIFY_REJECT;
    };
    ztlsverifierconfig verifierConfig{.Verify = verify, .Context = this};
    verifier.reset(zrtTlsVerifierCreate(&verifierConfig));
    zrtTlsClientConfigInit(&tls);
    tls.Verifier = verifier.get();
    zrtTlsDialConfigInit(&dialConfig);
    // Gives the client the same stream limits as the server.
    dialConfig.Stream = config.Stream;
  }
  ~DialTest() {
    zrtTlsListenerClose(listener.get());
    // The listener's callbacks write to this object, so it has to stay until the last of them has
    // run.
    names.until("closed");
  }

  static DialTest& of(ptr self) { return *static_cast<DialTest*>(self); }

  static void onDone(ztlsdial*, znetresult result, ztlsstream* stream, const zerror* error,
                     ptr self) {
    // A completion has either a stream or an error, never both and never neither.
    EXPECT_NE(!stream, !error);
    of(self).result = result;
    of(self).dialled.reset(stream);
    // Counted last, because outcome() reads the other two fields as soon as it sees the count.
    of(self).completions++;
  }
  DialPtr start(cstr host) {
    ztlsstreamevents events = log.events();
    return DialPtr(
        zrtTlsDial(engine, resolver, host, port, &tls, &dialConfig, &events, &log, onDone, this));
  }
  // The message of the error, or "open" for a stream that works.
  std::string outcome(const DialPtr& dial) {
    EXPECT_TRUE(eventually([&] { return completions != 0; }));
    // Catches a second completion and resets the count for the next dial.
    EXPECT_EQ(completions.exchange(0), 1);
    if (!dialled) return zrtErrorMessage(zrtTlsDialError(dial.get()));
    std::string answer = echo(dialled.get(), "open");
    // Empties the field, so that the next outcome() can't mistake this stream for its own.
    std::exchange(dialled, nullptr)->abort();
    return answer;
  }

  static std::string echo(ztlsstream* stream, std::string_view text) {
    // Dropping the future doesn't stop the send, or no echo would come back.
    zrtFutureDestroy(zrtTlsStreamSendAsync(stream, text.data(), text.size()));
    return textOf(FuturePtr(zrtTlsStreamRecvAsync(stream, 0)));
  }

  test::WordLog names;
  test::FakeResolver resolver;
  std::atomic<bool> trusts = true;
  VerifierPtr verifier;
  ztlsclientconfig tls;
  ztlsdialconfig dialConfig;
  test::Counter completions = 0;
  znetresult result = ZNET_RESULT_OK;
  StreamPtr dialled;
};

}  // namespace zrt::tls
