/*
 * Drives one stream of a network engine against a peer socket, from connecting to the last byte
 * after a close. The stream's callbacks append words such as "open", "high" or "close:-1" to a
 * log, and log.until blocks the test until a given word is there, so one expected string fixes the
 * events and their order together. engine.run executes its lambda on the engine's worker, which
 * some calls demand and which keeps the worker from polling between the lambda's steps. Limits in
 * config are set before connect() or dial().
 */
#include <fcntl.h>

#include "testing/collector_testing.h"
#include "zrt/net/ownership.h"
#include "zrt/net/tcp/tcp_testing.h"

namespace zrt::test {
namespace {

using Stream = Connection;

// ---- Connecting ----

TEST_F(Stream, RefusesBadArguments) {
  znetaddr nowhere = {};
  EXPECT_FAILS(zrtNetStreamConnect(engine, &nowhere, 0, nullptr, nullptr, nullptr), ZERR_ARGUMENT,
               "invalid TCP connect arguments");
  // The rows hold zeros, limits that do not fit one another and, last, a read mode of 3 that only
  // a cast can express. The address passed with them is good, so the limits alone can cause the
  // failure.
  const znetstreamconfig bad[] = {{0, 1, 1, 1, 1}, {2, 1, 1, 1, 1},
                                  {1, 1, 0, 0, 1}, {1, 1, 2, 1, 1},
                                  {1, 1, 1, 2, 2}, {1, 1, 1, 1, 1, 0, znetstreamreadmode(3)}};
  for (const znetstreamconfig& limits : bad) {
    EXPECT_FAILS(zrtNetStreamConnect(engine, &address, 0, &limits, nullptr, nullptr), ZERR_ARGUMENT,
                 "invalid TCP stream limits");
  }
  ASSERT_TRUE(zrtNetEngineStop(engine));
  EXPECT_FAILS(zrtNetStreamConnect(engine, &address, 0, nullptr, nullptr, nullptr), ZERR_CLOSED);
}

// Without server.listen the system refuses the connect. The log must then read "close:-1" with no
// "open" before it, and the stream has no local address to give.
TEST_F(Stream, RefusedConnectFailsWithoutOpening) {
  dial();
  EXPECT_FAILS(zrtNetStreamWait(stream, ZNET_STREAM_WAIT_OPEN, soon(), nullptr), ZERR_IO,
               "TCP connect failed");
  EXPECT_EQ(log.until("close"), "close:-1");
  EXPECT_EQ(zrtErrorSystemCode(zrtNetStreamError(stream)), ECONNREFUSED);
  EXPECT_FAILS(zrtNetStreamLocal(stream, &address), ZERR_STATE);
}

// TCP lets a socket whose own port equals its destination connect to itself. Such a stream would
// seem open with no server there, so it has to end like a refused one.
TEST_F(Stream, IsNeverItsOwnPeer) {
  // Frees the port, which the bind below could not take otherwise.
  server.close();
  engine.run([&] {
    dial();
    ASSERT_TRUE(zrtNetSocketBind(zrtNetStreamSocket(stream), &address));  // As the system may.
  });
  EXPECT_EQ(log.until("close"), "close:-1");
  EXPECT_EQ(zrtErrorSystemCode(zrtNetStreamError(stream)), ECONNREFUSED);
}

TEST_F(Stream, UnansweredConnectTimesOut) {
  // One connection that nobody accepts fills this backlog. The stream's own attempt then gets no
  // answer at all, neither acceptance nor refusal, and only its timeout can end it.
  server.listen(0);
  ASSERT_TRUE(peer.connect(address.Port));  // Fills the backlog.
  config.ConnectTimeout = 20'000;
  dial();
  EXPECT_EQ(log.until("close"), "close:4");
  EXPECT_STREQ(zrtErrorMessage(zrtNetStreamError(stream)), "TCP connect timed out");
}

TEST_F(Stream, CloseBeforeTheConnectStartsReleasesWhatWasSent) {
  server.listen(1);
  // All three calls share one turn of the worker, so the close comes before the connect has begun.
  // The result is 5, as after an abort, because "x" never left; its release must still run exactly
  // once.
  engine.run([&] {
    dial();
    EXPECT_EQ(zrtNetStreamSendRef(stream, "x", 1, countRelease, &released), ZNET_RESULT_OK);
    zrtNetStreamClose(stream);
  });
  EXPECT_EQ(log.until("close"), "close:5");
  EXPECT_EQ(released, 1);
  EXPECT_EQ(zrtNetStreamPending(stream), 0u);
}

TEST_F(Stream, WhatIsSentWhileConnectingGoesFirst) {
  server.listen(1);
  // Queued last on purpose: "a" and "b" are sent before the stream opens, "c" from the open
  // callback, and the peer must see "abc".
  log.onOpen = [&](znetstream*) { send("c"); };
  engine.run([&] {
    dial();
    // Joining here blocks the worker until the other thread's send returns. The test would hang if
    // such a send had to wait for the worker.
    std::thread([&] { send("a"); }).join();
    send("b");
  });
  EXPECT_EQ(server.accept().receive(3), "abc");
}

// The stream is open and the calls are otherwise ordinary, so being made from the test's thread is
// what makes them fail.
TEST_F(Stream, SomeCallsAreForTheWorkerOnly) {
  connect();
  znetbuf buffer = {};
  char byte;
  EXPECT_FAILS(zrtNetStreamSetData(stream, nullptr), ZERR_STATE);
  EXPECT_FAILS(zrtNetStreamSetEvents(stream, nullptr, nullptr), ZERR_STATE);
  EXPECT_FAILS(zrtNetStreamSocket(stream), ZERR_STATE);
  EXPECT_FAILS(zrtNetStreamRead(stream, &byte, 1), ZERR_STATE);
  // This call returns a result code and not a truth value, so the comparison turns an error into
  // the false that the macro looks for.
  EXPECT_FAILS(zrtNetStreamSendBuffer(stream, &buffer) != ZNET_RESULT_ERROR, ZERR_STATE);
}

// ---- Receiving ----

TEST_F(Stream, StopsReadingAtItsLimitUntilBytesAreConsumed) {
  config.ReadLimit = 3000;
  connect();
  std::string sent = pattern(10000), received;
  peer.send(sent);
  while (received.size() < sent.size()) {
    // For 10000 bytes this gives 3000, 3000, 3000 and then 1000. Reading counts as blocked in the
    // first three rounds, but not in the last, where the limit is not reached.
    size_t expected = std::min<size_t>(3000, sent.size() - received.size());
    // One of the runtime's waits would wake the stream, which must read on by itself.
    ASSERT_TRUE(eventually([&] { return zrtNetStreamAvailable(stream) == expected; }));
    EXPECT_EQ(statsOf(stream).ReadBlocked, expected == 3000);
    engine.run([&] {
      // Larger than the limit, so that one read empties the stream. That alone must start it
      // receiving again.
      char chunk[4000];
      EXPECT_EQ(zrtNetStreamRead(stream, chunk, sizeof chunk), expected);
      received.append(chunk, expected);
    });
  }
  EXPECT_EQ(received, sent);
  EXPECT_EQ(engine.pool().LiveBlocks, 0u);
}

TEST_F(Stream, PausesResumesAndGoesOnSendingAfterTheEnd) {
  connect();
  zrtNetStreamPause(stream);
  peer.send("abc");
  peer.shutdown();
  // Neither the bytes nor the end may show while the stream is paused, so this wait has to run
  // into its deadline.
  EXPECT_FAILS(zrtNetStreamWait(stream, ZNET_STREAM_WAIT_READ, zrtDeadlineAfter(20'000), nullptr),
               ZERR_TIMEOUT);
  ASSERT_TRUE(zrtNetStreamResume(stream));
  log.until("end");
  EXPECT_EQ(zrtNetStreamAvailable(stream), 3u);
  // Once the peer's end has arrived there is nothing left to resume, yet the sending half still
  // works, as "bye" shows.
  EXPECT_FAILS(zrtNetStreamResume(stream), ZERR_CLOSED, "TCP stream is not open");
  send("bye");
  zrtNetStreamClose(stream);
  EXPECT_EQ(peer.receive(), "bye");
  EXPECT_EQ(log.until("close"), "open end drain close:0");
}

TEST_F(Stream, AnOwnerWhoReadsOnGetsAllBeforeTheEnd) {
  log.onRead = [&](znetstream*, znetbuf* input) {
    zrtNetBufConsume(input, 1);
    // The peer has sent everything, so no new bytes would bring another callback. readAgain asks
    // for one while input remains: 1000 bytes are taken one by one, and "all" is logged when none
    // is left.
    input->Size ? stream->readAgain() : log.add("all");
    // Another callback has already been asked for at this point. The pause must hold it back, with
    // 500 bytes unread, until the resume.
    if (input->Size != 500) return;
    zrtNetStreamPause(stream);
    log.add("pause");
  };
  connect();
  zrtNetStreamPause(stream);
  peer.send(pattern(1000));
  peer.shutdown();
  ASSERT_TRUE(zrtNetStreamResume(stream));
  log.until("pause");
  // The word "pause" is logged from inside the callback, so the test may get here while that is
  // still running. On the worker, this lambda runs after it.
  engine.run([&] {
    EXPECT_EQ(zrtNetStreamAvailable(stream), 500u);
    EXPECT_TRUE(zrtNetStreamResume(stream));
  });
  EXPECT_EQ(log.until("end"), "open pause all end");
}

TEST_F(Stream, TrickledBytesShareABlock) {
  connect();
  // Sends each byte at once. Together with the wait for every new size, this makes 100 separate
  // receives, which must still fill a single block.
  peer.set(TCP_NODELAY, 1, IPPROTO_TCP);
  for (size_t size = 1; size <= 100; size++) {
    peer.send("x");
    ASSERT_TRUE(zrtNetStreamWaitAvailable(stream, size, soon(), nullptr));
  }
  EXPECT_EQ(engine.pool().LiveBlocks, 1u);
}

TEST_F(Stream, ReceivesKeepToReadSizeUnlessADriverReadsInBulk) {
  std::atomic<size_t> largest = 0, total = 0;
  log.onRead = [&](znetstream*, znetbuf* input) {
    largest = std::max(largest.load(), input->Size);
    total += zrtNetBufConsume(input, SIZE_MAX);
  };
  // Returns the largest input that one callback saw. The callback takes everything each time, so
  // that is also the most that came in between two callbacks. Both counters are atomic because the
  // worker writes them while this thread polls.
  auto flood = [&] {
    largest = total = 0;
    peer.send(pattern(300'000));
    EXPECT_TRUE(eventually([&] { return total == 300'000; }));
    return largest.load();
  };
  config.ReadSize = 1000;
  connect();
  engine.run([&] { stream->readInBulk(); });
  EXPECT_GT(flood(), 10'000u);
  // Setting events again ends bulk reading, so the next flood is back to pieces of ReadSize.
  engine.run([&] { stream->setEvents(log.events()); });
  EXPECT_EQ(flood(), 1000u);
}

// Measured in what it reads meanwhile: on a slow machine, that is only less.
TEST_F(Stream, OneWhoseInputNeverPausesLetsOthersHaveTheirTurn) {
  znetstream* other = nullptr;
  Peer otherPeer;
  int reads = 0, waiting = 2;  // Another stream, and a post.
  size_t readMeanwhile = 0;
  log.onRead = [&](znetstream* reader, znetbuf* input) {
    if (reader == other) {
      // A successful close counts as 1, so each of the two rivals lowers waiting by one: 2, 1, 0.
      waiting -= zrtNetStreamClose(other);
    } else if (waiting) {
      // The first read shows that input flows; on the second, both rivals start to wait. What is
      // read from the third on, until both have had their turn, adds to readMeanwhile.
      if (++reads == 2) {
        otherPeer.send("x");
        auto leave = [](znetworker*, ptr count) { --*static_cast<int*>(count); };
        zrtNetEnginePost(engine, 0, leave, &waiting);
      }
      if (reads > 2) readMeanwhile += input->Size;
      // A read of 1000 bytes takes 20 ms here, which leaves the peer ample time to have more
      // ready. Input thus does not pause by itself.
      zrtSleepUs(20 * input->Size);
    }
    zrtNetBufConsume(input, SIZE_MAX);
  };
  config.ReadSize = 1000;
  connect();
  // connect() fills the fixture's stream and peer, so the first pair is moved aside before the
  // second is made.
  std::swap(stream, other);
  otherPeer = std::move(peer);
  connect();
  engine.run([&] { stream->readInBulk(); });
  peer.send(pattern(60'000));
  EXPECT_EQ(otherPeer.receive(), "");
  otherPeer.close();
  EXPECT_TRUE(zrtNetStreamWait(other, ZNET_STREAM_WAIT_CLOSE, soon(), nullptr));
  engine.run([&] { zrtNetStreamPause(stream); });  // It reads into what ends here.
  // Of the 60,000 bytes sent, less than a sixth may be read before both rivals were served.
  EXPECT_LT(readMeanwhile, 10'000u);
  // The fixture now holds only the second stream. This one is destroyed here, after its close has
  // been waited for.
  zrtNetStreamDestroy(other);
}

// One poll finds both, and has received from both before the first hears of it.
TEST_F(Stream, MayBeClosedByAnotherThatReadsFirst) {
  znetstream* other = nullptr;
  std::atomic<int> reads = 0;
  log.onRead = [&](znetstream*, znetbuf*) {
    reads++;
    // Whichever stream is called first closes both. The other has a received byte waiting but must
    // not be called any more, hence a single read.
    for (znetstream* each : {stream, other}) zrtNetStreamClose(each);
  };
  connect();
  std::swap(stream, other);
  Peer otherPeer = std::move(peer);
  connect();
  // Sending from the worker keeps it from polling until both bytes are under way.
  engine.run([&] { EXPECT_TRUE(peer.send("a") && otherPeer.send("b")); });
  for (Peer* each : {&peer, &otherPeer}) {
    EXPECT_EQ(each->receive(), "");
    // The peers must see an orderly end and not a reset, although neither byte was consumed.
    EXPECT_EQ(each->error, 0);
    each->close();
  }
  EXPECT_TRUE(zrtNetStreamWait(other, ZNET_STREAM_WAIT_CLOSE, soon(), nullptr));
  EXPECT_TRUE(zrtNetStreamWait(stream, ZNET_STREAM_WAIT_CLOSE, soon(), nullptr));
  EXPECT_EQ(reads, 1);
  zrtNetStreamDestroy(other);
}

TEST_F(Stream, ReceivesNothingWhileACollectorHasItsEngineFrozen) {
  connect();
  const zrtownershipref node = zrtNetEngineOwnership(engine);
  ASSERT_TRUE(eventually([&] { return canInspect(node); }));
  {
    // Lives only to the end of this block. The wait below needs the engine to run again, and then
    // has to find the byte that came during the freeze.
    Freeze freeze;
    peer.send("x");
    zrtSleepUs(10'000);
    size_t count;
    EXPECT_TRUE(node.Ops->Count(node.Data, &count));
  }
  EXPECT_TRUE(zrtNetStreamWait(stream, ZNET_STREAM_WAIT_READ, soon(), nullptr));
}

TEST_F(Stream, ResetByThePeerFailsIt) {
  connect();
  peer.reset();
  EXPECT_EQ(log.until("close"), "open close:-1");
  EXPECT_STREQ(zrtErrorMessage(zrtNetStreamError(stream)), "TCP receive failed");
}

TEST_F(Stream, ResetWhileOutputIsQueuedFailsItForThatReason) {
  connect();
  // With a small send buffer, sending until a call is refused leaves output queued for certain
  // when the reset comes. A write may then meet the reset before a read does, and the error must
  // name it all the same.
  shrinkSendBuffer();
  while (send(std::string(100'000, 'x')) == ZNET_RESULT_OK) continue;
  peer.reset();
  log.until("close");
  EXPECT_EQ(zrtErrorSystemCode(zrtNetStreamError(stream)), ECONNRESET);
}

// ---- Sending ----

TEST_F(Stream, SendsOfEveryFormInOneCallbackLeaveInOneWrite) {
  log.onRead = [&](znetstream*, znetbuf* input) {
    const znetspan spans[] = {{cbytes("b"), 1}, {}, {cbytes("c"), 1}};
    // Both refs count into released, but the empty one has no bytes to send and its release is not
    // called, so the total is 1.
    const znetref refs[] = {{cbytes("e"), 1, countRelease, &released},
                            {cbytes(""), 0, countRelease, &released}};
    send("a");
    zrtNetStreamSendVec(stream, spans, 3);
    zrtNetStreamSendTake(stream, zrtMemDup("d", 1), 1);
    zrtNetStreamSendRefs(stream, refs, 2);
    // The input holds the peer's "f", which goes out again between "e" and "g".
    zrtNetStreamSendBuffer(stream, input);
    // Reserved space is not sent until it is committed. Committing 0 gives up the '?', and the
    // next reserve starts over.
    stream->reserve(1)[0] = '?';
    stream->commit(0);
    stream->reserve(1)[0] = 'g';
    stream->commit(1);
  };
  connect();
  peer.send("f");
  EXPECT_EQ(peer.receive(7), "abcdefg");
  EXPECT_EQ(log.until("drain"), "open drain");
  // Sends made inside a callback are gathered, so the seven bytes leave in one write.
  EXPECT_EQ(statsOf(stream).WriteEvents, 1u);
  EXPECT_EQ(released, 1);
  EXPECT_EQ(engine.pool().LiveBlocks, 0u);
}

TEST_F(Stream, SmallBuffersShareABlockOfTheQueue) {
  connect();
  engine.run([&] {
    znetbuf buffer = {.Pool = znetworker::current()->pool()};
    for (char c : pattern(100)) {
      // The same buffer is filled again after each send, so a send has to leave it empty. A
      // hundred one-byte sends must not hold a block each.
      zrtNetBufAppend(&buffer, &c, 1);
      zrtNetStreamSendBuffer(stream, &buffer);
    }
    znetbufpoolinfo info;
    zrtNetBufPoolGet(buffer.Pool, &info);
    EXPECT_EQ(info.LiveBlocks, 1u);
  });
  EXPECT_EQ(peer.receive(100), pattern(100));
}

TEST_F(Stream, RefusedSendsReleaseNothing) {
  config.WriteLimit = config.WriteHighWater = config.WriteLowWater = 4;
  connect();
  // The second ref lacks a release procedure, which makes the whole batch invalid. The first ref
  // is fine alone and is used so below.
  const znetref refs[] = {{cbytes("a"), 1, countRelease, &released}, {cbytes("b"), 1}};
  EXPECT_EQ(zrtNetStreamSendRefs(stream, refs, 2), ZNET_RESULT_ERROR);
  // The pointer is not heap memory, so a refused take that freed it would do damage.
  EXPECT_EQ(zrtNetStreamSendTake(stream, &released, 0), ZNET_RESULT_ERROR);
  // Five bytes exceed the limit of 4, which gives AGAIN, while the four that follow fit exactly.
  // Only AGAIN counts as a rejected send, not the errors or CLOSED.
  EXPECT_EQ(zrtNetStreamSendRef(stream, "12345", 5, countRelease, &released), ZNET_RESULT_AGAIN);
  EXPECT_EQ(send("1234"), ZNET_RESULT_OK);
  zrtNetStreamShutdownWrite(stream);
  EXPECT_EQ(zrtNetStreamSendRefs(stream, refs, 1), ZNET_RESULT_CLOSED);
  EXPECT_EQ(peer.receive(), "1234");
  EXPECT_EQ(released, 0);
  EXPECT_EQ(statsOf(stream).SendRejected, 1u);

  peer.send("still reading");
  EXPECT_TRUE(zrtNetStreamWait(stream, ZNET_STREAM_WAIT_READ, soon(), nullptr));
  EXPECT_TRUE(statsOf(stream).WriteEnded);
}

TEST_F(Stream, BatchThatRunsOutOfMemoryIsRefusedWhole) {
  connect();
  const znetref refs[] = {{cbytes("a"), 1, countRelease, &released},
                          {cbytes("b"), 1, countRelease, &released}};
  auto attempt = [&] {
    // Makes an allocation within the batch fail. The first ref must not stay queued without the
    // second, and the caller keeps both, so nothing is released.
    zrtMemDebugFailAfter(1);
    EXPECT_EQ(zrtNetStreamSendRefs(stream, refs, 2), ZNET_RESULT_ERROR);
    EXPECT_ERROR(ZERR_MEMORY);
  };
  attempt();
  engine.run(attempt);
  EXPECT_EQ(zrtNetStreamPending(stream), 0u);
  zrtNetStreamClose(stream);
  EXPECT_EQ(peer.receive(), "");
  EXPECT_EQ(released, 0);
}

TEST_F(Stream, BackPressureComesAndGoesAndACloseSendsEverything) {
  connect();
  shrinkSendBuffer();
  std::string data = pattern(1 << 20);
  // The pieces are 900,000 and 148,576 bytes. The second is accepted although the first has
  // already filled the queue past its high mark, and "high" is logged just once.
  EXPECT_EQ(send(std::string_view(data).substr(0, 900'000)), ZNET_RESULT_OK);
  EXPECT_EQ(send(std::string_view(data).substr(900'000)), ZNET_RESULT_OK);
  EXPECT_FAILS(zrtNetStreamWait(stream, ZNET_STREAM_WAIT_WRITE, zrtDeadlineAfter(20'000), nullptr),
               ZERR_TIMEOUT);
  zrtNetStreamClose(stream);
  EXPECT_TRUE(peer.receive() == data);
  peer.close();
  EXPECT_EQ(log.until("close"), "open high low drain close:0");
  EXPECT_EQ(statsOf(stream).SentBytes, data.size());
}

TEST_F(Stream, AbortEndsACloseThatIsStuck) {
  connect();
  shrinkSendBuffer();
  std::string data = pattern(1 << 20);
  zrtNetStreamSendRef(stream, data.data(), data.size(), countRelease, &released);
  zrtNetStreamClose(stream);
  // Waits until the close is in progress, so that the abort cuts into it and does not merely
  // arrive along with it.
  EXPECT_TRUE(eventually([&] { return zrtNetStreamState(stream) == ZNET_STREAM_CLOSING; }));
  zrtNetStreamAbort(stream);
  EXPECT_EQ(log.until("close"), "open high close:5");
  EXPECT_EQ(released, 1);
  EXPECT_LT(peer.receive().size(), data.size());
  EXPECT_EQ(peer.error, ECONNRESET);
}

TEST_F(Stream, ReleaseProceduresMaySend) {
  static const std::string data = pattern(100'000);
  static znetreleaseproc again = [](ptr context, cbytes, size_t) {
    auto* stream = static_cast<znetstream*>(context);
    // Each release queues the next copy when sentBytes is 0, 100,000 and 200,000, and at 300,000
    // ends the output. The count must therefore include the released bytes by the time this runs,
    // or a fourth copy would go out.
    if (stream->sentBytes() < 3 * data.size()) {
      zrtNetStreamSendRef(stream, data.data(), data.size(), again, stream);
    } else {
      zrtNetStreamShutdownWrite(stream);
    }
  };
  connect();
  // No send has happened yet; calling the procedure by hand starts the chain.
  engine.run([&] { again(stream, nullptr, 0); });
  EXPECT_TRUE(peer.receive() == data + data + data);
}

TEST_F(Stream, EndlessSenderLeavesItsWorkerToOthers) {
  const std::string piece(64 << 10, 'x');  // As much as goes out at once.
  // Each drain queues the next piece, so the output does not run dry. The 3 MiB received below are
  // 48 such pieces.
  log.onOpen = log.onDrain = [&](znetstream*) { send(piece); };
  connect();
  EXPECT_EQ(peer.receive(3 << 20).size(), 3u << 20);
  // Would not get its turn if the sender kept the worker to itself.
  engine.run([&] { zrtNetStreamAbort(stream); });
}

TEST_F(Stream, SendsFilesBetweenOtherBytes) {
  connect();
  TempDir directory;
  std::string data = pattern(3'000'000), path = directory.write("file", data);
  Handle<zfile, zrtClose> file(zrtOpen(path.c_str(), ZFILE_WRITE));
  EXPECT_EQ(zrtNetStreamSendFile(stream, file.get(), 0, 1), ZNET_RESULT_ERROR);
  EXPECT_ERROR(ZERR_PERMISSION);
  file.reset(zrtOpen(path.c_str(), ZFILE_READ));
  // The offset equals the file's size, so even one byte lies beyond its end.
  EXPECT_EQ(zrtNetStreamSendFile(stream, file.get(), data.size(), 1), ZNET_RESULT_ERROR);
  EXPECT_ERROR(ZERR_RANGE);
  EXPECT_EQ(zrtNetStreamSendFile(stream, file.get(), 0, data.size()), ZNET_RESULT_AGAIN);

  send("<");
  EXPECT_EQ(zrtNetStreamSendFile(stream, file.get(), 7, 900'000), ZNET_RESULT_OK);
  // The caller may close its file as soon as the send is accepted; the stream has to keep its own
  // hold on it.
  file.reset();
  send(">");
  engine.run([&] {
    platform::Descriptor whole(open(path.c_str(), O_RDONLY));
    // On the worker, the internal call accepts the same 3,000,000 bytes for which the public one
    // just answered AGAIN.
    EXPECT_EQ(stream->sendFile(std::move(whole), 0, data.size()), ZNET_RESULT_OK);
  });
  zrtNetStreamShutdownWrite(stream);
  EXPECT_TRUE(peer.receive() == "<" + data.substr(7, 900'000) + ">" + data);
}

TEST_F(Stream, FileThatShrinksFailsIt) {
  connect();
  TempDir directory;
  engine.run([&] {
    // Promises 3 bytes of a file that has 2. The missing byte can't be read, and the stream must
    // fail instead of trying forever.
    stream->sendFile(platform::Descriptor(open(directory.write("file", "ab").c_str(), O_RDONLY)), 0,
                     3);
  });
  EXPECT_EQ(log.until("close"), "open close:-1");
  EXPECT_STREQ(zrtErrorMessage(zrtNetStreamError(stream)), "TCP send completed without progress");
}

// ---- Closing on a peer that is still sending ----

TEST_F(Stream, ReplySurvivesUnreadInput) {
  connect();
  // Keeps the 50,000 bytes unread. Closing a TCP socket with unread input normally sends a reset,
  // which can destroy a reply that the peer has yet to read.
  engine.run([&] { zrtNetStreamPause(stream); });
  peer.send(pattern(50'000));
  std::string reply = pattern(200'000);
  send(reply);
  zrtNetStreamClose(stream);
  log.until("drain");
  EXPECT_TRUE(peer.receive() == reply);
  EXPECT_EQ(peer.error, 0);
  // The peer never closes, and is not waited for long.
  EXPECT_EQ(log.until("close"), "open drain close:0");
  EXPECT_EQ(statsOf(stream).ReceivedBytes, 0u);
}

TEST_F(Stream, ReplySurvivesASlowReaderThatSendsMuchLater) {
  // Accepted sockets take this size over from the listener. Much of the reply is then still on its
  // way when the stream reports that it has closed.
  server.set(SO_RCVBUF, 4096);
  connect();
  std::string reply = pattern(30'000);
  send(reply);
  zrtNetStreamClose(stream);
  log.until("close");
  // Once a timer has fired, the peer's bytes come well after the close. Even then they must not
  // cost it the rest of the reply.
  EXPECT_TRUE(eventually([&] { return engine.stats().TimersFired != 0; }));
  peer.send("the next request");
  EXPECT_TRUE(peer.receive() == reply);
}

TEST_F(Stream, PeerThatWritesBeforeItReadsGetsAnEarlyRefusal) {
  log.onOpen = [&](znetstream*) {
    send("too large");
    zrtNetStreamClose(stream);
  };
  connect();
  EXPECT_EQ(log.until("close"), "open drain close:0");
  EXPECT_EQ(engine.stats().TimersFired, 0u);  // Close has not waited for a peer that was quiet.
  // These 8 MiB are sent to a stream that is already closed, and the send must still succeed,
  // which takes someone to receive them. Only then does the peer look at the refusal.
  EXPECT_TRUE(peer.send(std::string(8 << 20, 'x')));
  EXPECT_EQ(peer.receive(), "too large");
  peer.close();
  // With the peer gone, no timer may linger for the closed stream.
  EXPECT_TRUE(eventually([&] { return engine.stats().ActiveTimers == 0; }));
}

}  // namespace
}  // namespace zrt::test
