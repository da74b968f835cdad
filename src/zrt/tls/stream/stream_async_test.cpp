/*
 * Drives a stream's futures through the public calls while a client at the other end of the socket
 * reads, stalls, closes or resets. The fixture's helpers put each result into a FuturePtr, so a
 * refused call shows up as null with its error still set. Some tests use a narrow connection, on
 * which large sends stay unfinished long enough to be cancelled, closed over or failed. Others
 * race submissions with cancels, closes and aborts, and then compare the bytes that arrived with
 * the futures that resolved.
 */
#include "zrt/tls/stream/peer_testing.h"

namespace zrt::tls {
namespace {

class TlsFutures : public StreamTest {
 protected:
  // Dropping the returned pointer is what lets a waiting send be joined to its neighbours.
  FuturePtr send(std::string_view data) {
    return FuturePtr(zrtTlsStreamSendAsync(stream.get(), data.data(), data.size()));
  }
  FuturePtr wait(ztlsstreamwait kind) {
    return FuturePtr(zrtTlsStreamWaitAsync(stream.get(), kind));
  }
  // A limit of 0 means whatever is there.
  FuturePtr receive(size_t most = 0) {
    return FuturePtr(zrtTlsStreamRecvAsync(stream.get(), most));
  }
};

TEST_F(TlsFutures, SendsKeepTheirOrderAndTheirLimitsAndComeBeforeAClose) {
  // Room for the large payload and exactly 10 bytes more: "dropped" takes 7 and "end" 3, so a
  // single further byte is too much.
  config.Stream.AsyncBytesLimit = (4 << 20) + 10;
  config.Stream.AsyncCountLimit = 4;
  connectNarrowly();
  const std::string large = pattern(4 << 20);
  FuturePtr begun = send(large), dropped = send("dropped"), last = send("end");
  EXPECT_FAILS(send("x"), ZERR_AGAIN, "TLS stream asynchronous payload queue is full");
  // Larger than the whole limit, so waiting would not help: a range error instead of "again".
  EXPECT_FAILS(send(large + large), ZERR_RANGE);
  // The fourth operation. Now even an empty send is refused, for the count and not for its bytes.
  FuturePtr drained = wait(ZTLS_STREAM_WAIT_DRAIN);
  EXPECT_FAILS(send(""), ZERR_AGAIN, "TLS stream asynchronous operation queue is full");

  // Once bytes are queued, the first send has left the waiting list, so cancelling it comes too
  // late, while the second can still be taken out.
  eventually([&] { return zrtTlsStreamPending(stream.get()) != 0; });
  zrtFutureCancel(begun.get());
  zrtFutureCancel(dropped.get());
  EXPECT_EQ(endOf(dropped.get()), ZFUTURE_CANCELLED);
  // A send that is partly written counts with its full size until it ends.
  EXPECT_EQ(zrtTlsStreamAsyncBytes(stream.get()), large.size() + 3);
  zrtTlsStreamClose(stream.get());
  EXPECT_FAILS(send("x"), ZERR_STATE, "TLS stream no longer accepts asynchronous sends");

  EXPECT_TRUE(client.receive() == large + "end");
  for (auto* future : {&begun, &last, &drained}) EXPECT_EQ(endOf(future->get()), ZFUTURE_RESOLVED);
  client.sendClose();
  EXPECT_EQ(endOf(wait(ZTLS_STREAM_WAIT_CLOSE).get()), ZFUTURE_RESOLVED);
  // After the close has completed a send is no longer refused but gets a future that is already
  // closed.
  EXPECT_EQ(zrtFutureState(send("late").get()), ZFUTURE_CLOSED);
  EXPECT_EQ(zrtTlsStreamAsyncCount(stream.get()), 0);
}

TEST_F(TlsFutures, SendsThatNobodyWaitsForAreJoinedAndSoCountLittle) {
  // Six sends cannot be joined: four exceed a record, and two can still be cancelled. The five
  // runs between them shrink to one send each, which makes 11 and stays below 12.
  config.Stream.AsyncCountLimit = 12;
  connect();
  std::string sent;
  FuturePtr kept, cancelled;
  async::CancelPtr token;
  engine.run([&] {
    for (int i = 0; i < 2000; i++) {
      std::string piece = i % 500 ? std::to_string(i) : pattern(20'000);
      FuturePtr future = send(piece);
      ASSERT_TRUE(future) << i;
      if (i == 1000) kept = std::move(future);
      if (i == 1001) cancelled = std::move(future);
      // The future itself is dropped here, but the token can still cancel it, so this send must
      // stay separate.
      if (i == 1010) token.reset(zrtFutureCancelToken(future.get()));
      if (i != 1001 && i != 1010) sent += piece;
    }
    zrtFutureCancel(cancelled.get());
    zrtCancelRequest(token.get());
  });
  EXPECT_TRUE(client.receive(sent.size()) == sent);
  EXPECT_EQ(endOf(kept.get()), ZFUTURE_RESOLVED);
  EXPECT_EQ(endOf(cancelled.get()), ZFUTURE_CANCELLED);
}

TEST_F(TlsFutures, PlaintextOutlastsTheConnectionAndHoldsNothingOfTheWorker) {
  connect();
  // The pending receive is what makes setting a Read callback fail below.
  FuturePtr first = receive(4), ended = wait(ZTLS_STREAM_WAIT_END);
  engine.run([&] {
    ztlsstreamevents pushing{.Read = [](ztlsstream*, znetbuf*, ptr) {}};
    EXPECT_FAILS(zrtTlsStreamSetEvents(stream.get(), &pushing, nullptr), ZERR_STATE);
  });
  std::string data = client.seal("one two three");
  client.socket.send(data + client.closeNotify());
  client.socket.shutdown();
  EXPECT_EQ(log.until("close"), "open end close:0");
  // The unread plaintext must have left the worker's pool by the time the stream has closed.
  EXPECT_EQ(engine.pool().LiveBlocks, 0);
  EXPECT_EQ(endOf(ended.get()), ZFUTURE_RESOLVED);
  EXPECT_EQ(textOf(first), "one ");
  EXPECT_EQ(textOf(receive(4)), "two ");
  EXPECT_EQ(textOf(receive()), "three");
  EXPECT_EQ(endOf(receive().get()), ZFUTURE_CLOSED);
}

TEST_F(TlsFutures, AFailureFailsThemWithItsCause) {
  connect();
  EXPECT_EQ(endOf(wait(ZTLS_STREAM_WAIT_WRITE).get()), ZFUTURE_RESOLVED);
  FuturePtr waiting = receive();
  client.socket.reset();
  ASSERT_EQ(endOf(waiting.get()), ZFUTURE_FAILED);
  // The very same error object, not one with equal text.
  EXPECT_EQ(zrtFutureError(waiting.get()), stream->error());
  EXPECT_EQ(errorOf(stream), "TLS transport closed before authenticated shutdown");
}

// Only then can the engine be stopped.
TEST_F(TlsFutures, AFailedStreamIsClosedOnceItsConnectionIs) {
  // The peer reads nothing, so a short timeout lets the stream give up on it soon.
  config.Stream.CloseTimeout = 50'000;
  connectNarrowly();
  FuturePtr unread = send(pattern(1 << 20));
  eventually([&] { return zrtTlsStreamPending(stream.get()) != 0; });
  client.socket.send("This is no TLS record.");
  EXPECT_EQ(endOf(receive().get()), ZFUTURE_FAILED);
  // The receive fails as soon as the stream does, but this wait ends only when the transport has
  // closed too, which the next line relies on.
  EXPECT_EQ(endOf(wait(ZTLS_STREAM_WAIT_CLOSE).get()), ZFUTURE_FAILED);
  EXPECT_EQ(zrtNetStreamState(zrtTlsStreamTransport(stream.get())), ZNET_STREAM_CLOSED);
}

TEST_F(TlsFutures, ACancelledReceiveTakesNoBytes) {
  connect();
  const std::string sent = pattern(300'000);
  std::string received;
  test::race({[&] {
                for (size_t at = 0; at < sent.size(); at += 1000)
                  client.send(sent.substr(at, 1000));
              },
              [&] {
                for (int round = 0; received.size() < sent.size(); round++) {
                  FuturePtr future = receive(700);
                  // The varying delay lets the cancel come sometimes before the data and sometimes
                  // after it.
                  zrtSleepUs(round % 30);
                  zrtFutureCancel(future.get());
                  received += textOf(future);
                }
              }});
  EXPECT_TRUE(received == sent);
}

// Whatever was accepted before a close arrives, and after an abort nothing is left pending.
TEST_F(TlsFutures, SendsRaceWithTheEndOfTheirStream) {
  // With so few futures handled at a time, the close or abort finds many still waiting.
  config.Stream.AsyncBatch = 2;
  listen({}, {}, nullptr);
  for (size_t round = 0; round < test::rounds(30, 300); round++) {
    SocketClient peer;
    ASSERT_TRUE(peer.connect(port));
    stream = accept();
    std::atomic<size_t> resolved = 0;
    test::Step sender = [&] {
      std::vector<FuturePtr> futures;
      for (int i = 0; i < 50; i++) {
        futures.push_back(send("x"));
        if (futures.back() && i % 3 == 0) zrtFutureCancel(futures.back().get());
        if (futures.back() && i % 3 == 1) {  // It may be joined to others, and arrives with them.
          // Nobody can ask this future any more, so it is counted now: having been accepted, it
          // must arrive unless the stream is aborted.
          futures.pop_back();
          resolved += 1;
        }
      }
      // Waiting for each future also shows that none stays pending, even after an abort.
      for (auto& future : futures) resolved += future && endOf(future.get()) == ZFUTURE_RESOLVED;
      zrtClearError();
    };
    bool aborts = round % 2;
    test::race({sender, sender, [&] {
                  zrtSleepUs(round * 7 % 200);
                  aborts ? stream->abort() : stream->close();
                }});
    // Each send is one byte, so the length received is the number of sends that resolved.
    EXPECT_TRUE(aborts || peer.receive().size() == resolved);
    stream.reset();
  }
}

}  // namespace
}  // namespace zrt::tls
