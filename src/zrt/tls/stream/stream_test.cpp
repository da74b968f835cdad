/*
 * Runs a server's TLS streams against a test client over a real socket and checks what the peer
 * receives and which events the owner gets. Callbacks go into the log before connect(), work that
 * belongs on the network worker goes through engine.run(), and the client then sends, closes or
 * hangs up. Most expectations are one string of events in order, such as "open drain end close:0",
 * where the number after "close" is the stream's result. log.until() waits for an event and
 * returns the log, so it also keeps a test from looking too early.
 */
#include <fcntl.h>

#include "zrt/http1_tls.h"
#include "zrt/tls/stream/peer_testing.h"

namespace zrt::tls {
namespace {

using TlsStream = StreamTest;

// Returns how much the stream took, which may be less than the text, or 0 when the queues are
// full. ZTLS_AGAIN is no failure here.
size_t sendText(ztlsstream* stream, std::string_view text) {
  size_t written;
  EXPECT_NE(zrtTlsStreamSend(stream, text.data(), text.size(), &written), ZTLS_ERROR);
  return written;
}

// ---- Opening and closing ----

TEST_F(TlsStream, WritesOnceForACallbackAndClosesWhenThePeerDoes) {
  // Two sends in one callback make 9 + 5 = 14 bytes of plaintext, yet must cost a single write
  // event on the transport.
  log.onRead = [](ztlsstream* stream) {
    sendText(stream, "you said ");
    sendText(stream, readAll(stream));
  };
  connect();
  uint64 writes = stream->transport().stats().WriteEvents;
  client.send("hello");
  EXPECT_EQ(client.receive(14), "you said hello");
  log.until("drain");
  EXPECT_EQ(stream->transport().stats().WriteEvents, writes + 1);
  // Once everything is drained and read, an idle stream holds no block of the pool.
  EXPECT_EQ(engine.pool().LiveBlocks, 0);

  client.sendClose();
  EXPECT_EQ(client.receive(), "");
  EXPECT_TRUE(client.sawClose());
  EXPECT_EQ(log.until("close"), "open drain end close:0");
  EXPECT_EQ(stream->state(), ZTLS_STREAM_CLOSED);
  engine.run([&] {
    size_t written;
    EXPECT_EQ(zrtTlsStreamSend(stream.get(), "x", 1, &written), ZTLS_CLOSED);
  });
}

// The stream lives on its transport's events and data, so replacing either, or attaching a second
// stream, must be refused for as long as it is attached.
TEST_F(TlsStream, NobodyElseChangesItsTransport) {
  connect();
  engine.run([&] {
    znetstream* transport = zrtTlsStreamTransport(stream.get());
    EXPECT_FAILS(zrtNetStreamSetData(transport, nullptr), ZERR_STATE);
    EXPECT_FAILS(zrtNetStreamSetEvents(transport, nullptr, nullptr), ZERR_STATE);
    SessionPtr session(Session::of(zrtTlsServerCreate(&config.Tls, nullptr)));
    ztlsstream* second;
    EXPECT_FAILS(zrtTlsStreamAttach(transport, session.get(), nullptr, nullptr, nullptr, &second),
                 ZERR_STATE);
  });
}

TEST_F(TlsStream, EchoesAndClosesInTls12) {
  log.onRead = [](ztlsstream* stream) { sendCopy(stream, readAll(stream)); };
  ASSERT_TRUE(client.useOnly(ZTLS_ECDHE_ECDSA_AES_128_GCM_SHA256));
  connect();
  const std::string sent = pattern(100'000);
  client.send(sent);
  EXPECT_TRUE(client.receive(sent.size()) == sent);
  zrtTlsStreamClose(stream.get());
  client.receive();
  EXPECT_TRUE(client.sawClose() && client.sendClose());
  EXPECT_TRUE(log.until("close").ends_with("end close:0"));
}

// A record of one byte takes 23 on the wire, so 3000 of them are 69,000 bytes, more than one read
// of 65,536. The end of the TCP stream is then known while records are still unopened, and drive()
// has to hold it back.
TEST_F(TlsStream, TheEndOfTheInputDoesNotOvertakeItsRecords) {
  std::string received;
  log.onRead = [&](ztlsstream* stream) { received += readAll(stream); };
  config.Listen.Stream.ReadSize = 65536;
  connect();
  std::string sent = pattern(3000), burst;
  for (char byte : sent) burst += client.seal({&byte, 1});
  client.socket.send(burst + client.closeNotify());
  client.socket.shutdown();
  EXPECT_EQ(log.until("close"), "open end close:0");
  EXPECT_EQ(received, sent);
}

// The close_notify arrives together with the question. The owner's answer must still go out before
// the stream's own close, hence "drain" between "end" and "close".
TEST_F(TlsStream, AnswersAPeerThatHasEndedItsOutputAndThenClosesByItself) {
  log.onRead = [](ztlsstream* stream) { sendText(stream, readAll(stream)); };
  connect();
  std::string question = client.seal("question");
  client.socket.send(question + client.closeNotify());
  EXPECT_EQ(client.receive(), "question");
  EXPECT_TRUE(client.sawClose());
  EXPECT_EQ(log.until("close"), "open end drain close:0");
}

// After stayOpen() the end of the input no longer closes the stream, so a late answer gets
// through. Setting events, even the same ones, takes that back, and the close follows.
TEST_F(TlsStream, ADriverMayAnswerAnEndedPeerLaterUntilSomebodyElseSetsEvents) {
  connect();
  engine.run([&] { stream->stayOpen(); });
  client.sendClose();
  log.until("end");
  engine.run([&] { sendCopy(stream.get(), "answer"); });
  EXPECT_EQ(client.receive(6), "answer");
  const ztlsstreamevents events = log.events();
  engine.run([&] { EXPECT_TRUE(zrtTlsStreamSetEvents(stream.get(), &events, &log)); });
  EXPECT_EQ(client.receive(), "");
  EXPECT_EQ(log.until("close"), "open end drain close:0");
}

// Without onRead the table has no Read, and wantsInput() then goes on taking input behind unread
// plaintext. That is how the close_notify is found, and the 6 bytes stay readable even after the
// close.
TEST_F(TlsStream, APeerCanLeaveAnOwnerWhoNeverReads) {
  config.Stream.CloseTimeout = 50'000;
  connect();
  client.send("unread");
  eventually([&] { return stream->availableBytes() == 6; });
  client.sendClose();
  EXPECT_EQ(log.until("close"), "open end close:0");
  engine.run([&] { EXPECT_EQ(readAll(stream.get()), "unread"); });
}

// A bare TCP end could be a truncation, so it closes with -1 instead of 0, but only after the
// records before it were delivered.
TEST_F(TlsStream, AHangUpIsAFailureAfterTheDataBeforeIt) {
  std::string received;
  log.onRead = [&](ztlsstream* stream) { received += readAll(stream); };
  connect();
  client.send("last words");
  client.socket.shutdown();
  EXPECT_EQ(log.until("close"), "open close:-1");
  EXPECT_EQ(errorOf(stream), "TLS transport ended without close_notify");
  EXPECT_EQ(received, "last words");
}

TEST_F(TlsStream, ADamagedRecordIsAnsweredWithAnAlert) {
  connect();
  std::string record = client.seal("hello");
  // The last byte belongs to the record's authentication tag, so one flipped bit makes the whole
  // record fail to open.
  record.back() ^= 1;
  client.socket.send(record);
  client.receive();
  EXPECT_NE(client.error().find("alert"), std::string::npos);
  // The stream has failed already. The abort must not replace the first error, so the log says -1
  // and not the 5 of a plain abort.
  zrtTlsStreamAbort(stream.get());
  EXPECT_EQ(log.until("close"), "open close:-1");
  EXPECT_EQ(zrtErrorKind(stream->error()), ZERR_PROTOCOL);
}

TEST_F(TlsStream, AnAbortResetsTheConnection) {
  connect();
  zrtTlsStreamAbort(stream.get());
  EXPECT_EQ(log.until("close"), "open close:5");
  EXPECT_EQ(errorOf(stream), "TLS stream was aborted");
  client.receive();
  EXPECT_EQ(client.socket.error, ECONNRESET);
}

// The close timeout must start anew whenever the peer takes something, or a slow reader would lose
// the tail of a large output.
TEST_F(TlsStream, ACloseOnFullQueuesTakesAsLongAsThePeerGoesOnReading) {
  // The reader needs longer than that in all, and a twentieth of it for each step.
  config.Stream.CloseTimeout = 2'000'000;
  connectNarrowly();
  std::string sent = pattern(2 << 20);
  engine.run([&] {
    size_t size = 0;
    // Ends when a send takes nothing, because the queues are full or the text is used up. Only the
    // accepted part is kept for the comparison.
    while (size_t written = sendText(stream.get(), std::string_view(sent).substr(size))) {
      size += written;
    }
    sent.resize(size);
    zrtTlsStreamClose(stream.get());
  });
  EXPECT_GT(sent.size(), 1 << 20);
  std::string received;
  while (!client.sawClose() && !client.socket.error) received += client.receive(1, 100);
  EXPECT_TRUE(received == sent);
  client.sendClose();
  EXPECT_EQ(log.until("close"), "open drain end close:0");
}

// The first send resolves while the client reads nothing, the second finds no room. The close then
// times out with result 4, and the waiting future has to fail with it, not hang.
TEST_F(TlsStream, ACloseGivesUpOnAPeerThatTakesNothing) {
  config.Stream.CloseTimeout = 50'000;
  connectNarrowly();
  std::string large = pattern(1 << 20);
  FuturePtr first(zrtTlsStreamSendAsync(stream.get(), large.data(), large.size()));
  EXPECT_EQ(endOf(first.get()), ZFUTURE_RESOLVED);
  FuturePtr stuck(zrtTlsStreamSendAsync(stream.get(), large.data(), large.size()));
  zrtTlsStreamClose(stream.get());
  EXPECT_EQ(log.until("close"), "open close:4");
  EXPECT_EQ(errorOf(stream), "TLS authenticated close timed out");
  EXPECT_EQ(endOf(stuck.get()), ZFUTURE_FAILED);
}

// With giveTimeToRead() the same silent peer is given at least twelve times the timeout, here 12 *
// 20'000 = 240'000 ticks of zrtClock().
TEST_F(TlsStream, ADriverCanGiveThePeerMoreTimeToRead) {
  config.Stream.CloseTimeout = 20'000;
  connectNarrowly();
  uint64 closed = zrtClock();
  engine.run([&] {
    stream->giveTimeToRead();
    sendCopy(stream.get(), pattern(1 << 20));
    stream->close();
  });
  EXPECT_EQ(log.until("close"), "open close:4");
  EXPECT_GE(zrtClock() - closed, 12 * config.Stream.CloseTimeout);
}

// The owner closes inside Read and consumes nothing. The peer's close_notify lies behind up to 1
// MiB of plaintext, so deliverInput() must discard that once the stream's own close is sent and
// the session waits for room.
TEST_F(TlsStream, ACloseFindsItsAnswerBehindPlaintextThatNobodyConsumes) {
  log.onRead = [](ztlsstream* stream) { zrtTlsStreamClose(stream); };
  connect();
  client.send(pattern(1 << 20));
  client.sendClose();
  EXPECT_EQ(log.until("close"), "open end close:0");
}

// ---- Back pressure ----

TEST_F(TlsStream, KeptPlaintextHoldsBackReadsAndTheEnd) {
  // Read comes once for "one" and not again while any of it is kept. Consuming 1 of 3 bytes leaves
  // "ne", so reads stays 1 and consuming 3 more is out of range. Only the empty queue lets "two"
  // in.
  test::Counter reads = 0;
  log.onRead = [&](ztlsstream*) { reads++; };
  connect();
  client.send("one");
  eventually([&] { return stream->transport().stats().ReadPaused; });
  std::string two = client.seal("two");
  client.socket.send(two + client.closeNotify());
  engine.run([&] { EXPECT_TRUE(zrtTlsStreamConsume(stream.get(), 1)); });
  engine.run([&] {
    EXPECT_EQ(reads, 1);
    EXPECT_FAILS(zrtTlsStreamConsume(stream.get(), 3), ZERR_RANGE);
    EXPECT_EQ(readAll(stream.get()), "ne");
  });
  eventually([&] { return reads == 2; });
  engine.run([&] {
    // The close_notify is behind "two", which is still unread, so neither the state nor the log
    // may show the end yet.
    EXPECT_EQ(stream->state(), ZTLS_STREAM_OPEN);
    EXPECT_EQ(log.until("open"), "open");
    EXPECT_EQ(readAll(stream.get()), "two");
  });
  EXPECT_EQ(log.until("close"), "open end close:0");
}

TEST_F(TlsStream, TheHeadParserAsksForMoreUntilItHasAHead) {
  std::string target, rest;
  log.onRead = [&](ztlsstream* stream) {
    zhttpfield fields[4];
    zhttp1head head;
    zrtHttp1HeadInit(&head, fields, 4);
    zhttp1status status = zrtHttp1RequestParseTls(stream, &head, nullptr, nullptr);
    if (status == ZHTTP1_MORE) {
      // While the parser waits for the rest of a head, the stream's events cannot be exchanged.
      EXPECT_FAILS(zrtTlsStreamSetEvents(stream, nullptr, nullptr), ZERR_STATE);
      return;
    }
    ASSERT_EQ(status, ZHTTP1_READY);
    target = asText(head.Target);
    zrtTlsStreamConsume(stream, head.Bytes);
    rest = readAll(stream);
    zrtTlsStreamAbort(stream);
  };
  connect();
  std::string start = "GET /page HTTP/1.1\r\n", field = "Host: " + std::string(3000, 'h');
  // Waiting for each piece makes the parser see an incomplete head twice, at 20 and at 20 + 3006 =
  // 3026 bytes. Since nothing is consumed, this works only if it asks for more.
  for (size_t sent = 0; const std::string& piece : {start, field}) {
    client.send(piece);
    sent += piece.size();
    eventually([&] { return zrtTlsStreamAvailable(stream.get()) == sent; });
  }
  client.send("\r\n\r\nbody");
  log.until("close");
  EXPECT_EQ(target, "/page");
  EXPECT_EQ(rest, "body");
}

TEST_F(TlsStream, WritableCarriesALargeSendThroughBoundedQueues) {
  const std::string sent = pattern(6 << 20);
  size_t offset = 0, mostPending = 0;
  // Each call sends from where the last one stopped. A short write is what makes the stream owe a
  // Writable, so the two callbacks carry all 6 MiB.
  log.onOpen = log.onWritable = [&](ztlsstream* stream) {
    offset += sendText(stream, std::string_view(sent).substr(offset));
    mostPending = std::max(mostPending, zrtTlsStreamPending(stream));
  };
  connect();
  EXPECT_TRUE(client.receive(sent.size()) == sent);
  engine.run([&] {
    EXPECT_LE(mostPending, (1 << 20) + (256 << 10));
    size_t bound;
    EXPECT_TRUE(zrtTlsStreamSendBound(stream.get(), 16385, &bound));
    // 16385 is one byte more than a TLS record may carry, so it takes two records with 22 bytes of
    // overhead each: 16429.
    EXPECT_EQ(bound, 16385 + 2 * 22);
    EXPECT_FAILS(zrtTlsStreamSendBound(stream.get(), SIZE_MAX, &bound), ZERR_RANGE);
  });
  size_t written;
  // Called from the test's own thread and not through engine.run(), so it must be refused.
  EXPECT_EQ(zrtTlsStreamSend(stream.get(), "x", 1, &written), ZTLS_ERROR);
  EXPECT_ERROR(ZERR_STATE, "TLS stream operation requires its network worker");
}

// ---- The face for protocol drivers ----

TEST_F(TlsStream, ADriverReadsOnWithoutAskingAndItsSmallSendsShareARecord) {
  const std::string upload = pattern(200'000);
  log.onOpen = [](ztlsstream* stream) { stream->readContinuously(); };
  log.onRead = [&](ztlsstream* stream) {
    // Nothing is consumed until all 200,000 bytes are there. Read is called again regardless, as
    // readContinuously() makes any growth of the input a reason.
    if (stream->input().Size < upload.size()) return;
    EXPECT_TRUE(readAll(stream) == upload);
    sendCopy(stream, "got ");
    // More may be reserved than is committed: of these 100 bytes only 2 are sent.
    std::copy_n("it", 2, stream->reserve(100).data());
    stream->commit(2);
  };
  connect();
  uint64 before = stream->transport().sentBytes();
  client.send(upload);
  EXPECT_EQ(client.receive(6), "got it");
  log.until("drain");
  // Both sends wait in the backlog and are sealed together: 6 bytes and one overhead of 22, not
  // two.
  EXPECT_EQ(stream->transport().sentBytes() - before, 6 + 22);
}

// Copied, file and borrowed parts must arrive in the order they were queued. The client's shutdown
// comes without a close_notify, which would be a failure if noticed early, so wantsInput() takes
// no input while the backlog holds anything.
TEST_F(TlsStream, AFileIsSealedAsThePeerTakesItAlsoWhenThePeerHasEndedItsOutput) {
  test::TempDir folder;
  const std::string content = pattern(5 << 20), large = pattern(100'000, 2);
  platform::Descriptor file(open(folder.write("file", content).c_str(), O_RDONLY));
  connectNarrowly();
  engine.run([&] {
    sendCopy(stream.get(), "head");
    sendCopy(stream.get(), large);
    EXPECT_TRUE(stream->sendFile(std::move(file), 3, content.size() - 3));
    sendCopy(stream.get(), large);
    EXPECT_TRUE(stream->sendLasting(spanOf(content)));
    stream->close();
  });
  client.socket.shutdown();
  EXPECT_TRUE(client.receive() == "head" + large + content.substr(3) + large + content);
  EXPECT_TRUE(client.sawClose());
  // The stream was given the 5 MiB twice, as a file and as lasting memory, but the pool's peak may
  // exceed one such size by less than 1 MiB.
  EXPECT_LT(engine.pool().PeakBytes - content.size(), 1 << 20);
}

// The file holds 5 of the 100 bytes promised. The peer must not take the output for complete, so
// the stream fails and no close_notify is sent, although a close was requested.
TEST_F(TlsStream, AFileThatShrinksFailsTheStreamWithoutACloseNotify) {
  test::TempDir folder;
  platform::Descriptor file(open(folder.write("file", "short").c_str(), O_RDONLY));
  connect();
  engine.run([&] {
    EXPECT_TRUE(stream->sendFile(std::move(file), 0, 100));
    stream->close();
  });
  EXPECT_EQ(client.receive(), "");
  EXPECT_FALSE(client.sawClose());
  EXPECT_EQ(log.until("close"), "open close:-1");
}

}  // namespace
}  // namespace zrt::tls
