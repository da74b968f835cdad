// What is the same in both roles, tried on a server: queues, waiting, key limits and closing.
#include "testing/memory_testing.h"
#include "zrt/tls/server/server_testing.h"

namespace zrt::tls {
namespace {

// Each test that sends or expects this wraps it in a record itself: in the clear through
// plainRecord, or sealed through Insider.
const std::string kCloseNotify = alertContent(ZTLS_ALERT_WARNING, ZTLS_ALERT_CLOSE_NOTIFY);

// The form in which Insider::open returns a record, so that one comparison checks both its type
// and its content.
std::string typed(ztlsrecordtype type, const std::string& content) { return char(type) + content; }
std::string keyUpdate(ztlskeyupdate request) {
  return handshakeMessage(ZTLS_HANDSHAKE_KEY_UPDATE, std::string(1, request));
}

class SessionTest : public ServerTest {
 protected:
  // The session's next records, in one piece.
  static std::string dataRecords(Session& session, int count, const std::string& content) {
    // A copy, so sealing doesn't advance the session's own key and the first record is still the
    // one it expects. A second call before the first batch is read would repeat the same sequence
    // numbers.
    TrafficKey key = Insider::readKey(session);
    std::string records;
    while (count--) records += Insider::seal(key, ZTLS_RECORD_APPLICATION_DATA, content);
    return records;
  }

  static void fillSendQueue(Session& session) {
    // Each size is written until it is refused, then halved down to 1, so in the end not even a
    // record of one byte finds room.
    for (size_t size = kMaxContent; size; size /= 2) {
      while (writePlain(session, std::string(size, 'x'))) {
      }
    }
  }
};

TEST_F(SessionTest, WritesWholeRecordsWhileTheyFit) {
  // Room for one full record but not for two. A second write takes nothing, although part of the
  // limit is still free.
  limits_.SendLimit = 20000;
  SessionPtr session = readyServer();
  const std::string data(40000, 'x');
  size_t written;
  EXPECT_EQ(zrtTlsSessionWrite(session.get(), data.data(), data.size(), &written), ZTLS_OK);
  EXPECT_EQ(written, kMaxContent);
  EXPECT_EQ(zrtTlsSessionWrite(session.get(), data.data(), data.size(), &written), ZTLS_AGAIN);
  EXPECT_EQ(session->wait(), ZTLS_WAIT_OUTPUT | ZTLS_WAIT_INPUT);
  // Consuming more than is queued fails and takes nothing off, since the next line still gets the
  // whole record.
  EXPECT_FAILS(zrtTlsSessionSendConsume(session.get(), session->sendQueue().Size + 1), ZERR_RANGE);
  EXPECT_EQ(takeOutput(*session).size(), kMaxContent + session->recordOverhead());

  // Copied once the queue is empty, so it opens the records written from here on, in order.
  TrafficKey key = Insider::writeKey(*session);
  // The pieces are gathered into one record of 5 + 0 + 4 bytes, and the empty one in the middle
  // doesn't end it.
  const znetspan pieces[] = {{spanOf("head ").data(), 5}, {}, {spanOf("body").data(), 4}};
  EXPECT_EQ(session->write(pieces, &written), ZTLS_OK);
  // When the callback fails, no record is queued and no sequence number is used up, or "next"
  // wouldn't open right after "head body".
  EXPECT_EQ(session->writeRecord(10, [](bytes) { return false; }), ZTLS_ERROR);
  writePlain(*session, "next");
  std::string output = takeOutput(*session);
  EXPECT_EQ(Insider::open(key, output), typed(ZTLS_RECORD_APPLICATION_DATA, "head body"));
  EXPECT_EQ(Insider::open(key, output), typed(ZTLS_RECORD_APPLICATION_DATA, "next"));
}

TEST_F(SessionTest, ReadingStopsAtTheBudgetAndAtAFullPlainQueue) {
  limits_.PlainLimit = kMaxContent;
  SessionPtr session = readyServer();
  // One record more than the 64 that a single drive reads. That drive returns OK with input left
  // over, so the caller has to drive again.
  const std::string small = dataRecords(*session, 65, "x");
  ASSERT_EQ(zrtTlsSessionFeedBorrow(session.get(), small.data(), small.size()), ZTLS_OK);
  EXPECT_EQ(zrtTlsServerDrive(session.get()), ZTLS_OK);
  EXPECT_EQ(session->plainQueue().Size, 64u);
  EXPECT_TRUE(session->hasInput());
  EXPECT_EQ(driveFully(*session), ZTLS_AGAIN);

  const std::string large(kMaxContent, 'y');
  // With 65 bytes unread, a full record would exceed PlainLimit. It stays in the input, and the
  // session waits for the application alone, not for more input.
  EXPECT_EQ(feedAndDrive(*session, dataRecords(*session, 1, large)), ZTLS_AGAIN);
  EXPECT_EQ(session->wait(), ZTLS_WAIT_APPLICATION);
  EXPECT_EQ(takePlain(*session), std::string(65, 'x'));
  // Nothing new is fed: reading the plaintext made the room that the waiting record needed.
  EXPECT_EQ(zrtTlsServerDrive(session.get()), ZTLS_OK);
  EXPECT_EQ(takePlain(*session), large);
  EXPECT_EQ(session->wait(), ZTLS_WAIT_INPUT);
  EXPECT_FALSE(session->hasInput());

  const std::string tooMuch(limits_.FeedLimit + 1, 0);
  EXPECT_EQ(zrtTlsSessionFeed(session.get(), tooMuch.data(), tooMuch.size()), ZTLS_AGAIN);
}

TEST_F(SessionTest, InputThatIsHandedOverIsReleasedOnceAndRefusedInputNever) {
  SessionPtr session = readyServer();
  const std::string record = dataRecords(*session, 1, "in three parts");
  int released = 0;
  // Counts its calls through the pointer that was handed over with the input.
  auto release = [](ptr count, cbytes, size_t) { ++*static_cast<int*>(count); };
  // Allocated with zrtMalloc and not freed here, because FeedTake hands the ownership to the
  // session.
  void* taken = std::memcpy(zrtMalloc(3), record.data(), 3);
  Queue chain(nullptr);
  // The record is cut at 3 and 10: 3 bytes are taken, 7 referenced, and the rest comes in this
  // chain.
  ASSERT_TRUE(chain.append(spanOf(record).subspan(10)));

  EXPECT_EQ(zrtTlsSessionFeedTake(session.get(), taken, 3), ZTLS_OK);
  // Together with the 3 bytes already queued this is over FeedLimit. A refused call leaves the
  // ownership with the caller, so release must not run for it.
  EXPECT_EQ(zrtTlsSessionFeedRef(session.get(), &record[3], limits_.FeedLimit, release, &released),
            ZTLS_AGAIN);
  EXPECT_EQ(zrtTlsSessionFeedRef(session.get(), &record[3], 7, release, &released), ZTLS_OK);
  EXPECT_EQ(zrtTlsSessionFeedBuffer(session.get(), &chain), ZTLS_OK);
  EXPECT_EQ(zrtTlsServerDrive(session.get()), ZTLS_OK);
  EXPECT_EQ(takePlain(*session), "in three parts");
  // One release, for the 7 bytes, as the refused call would have made it two. The chain is empty
  // because its blocks moved to the session.
  EXPECT_TRUE(released == 1 && chain.empty());
}

TEST_F(SessionTest, TheEndOfTheHandshakeIsSeenBeforeAnyData) {
  SessionPtr session = newServer();
  Insider::send(*session, ZTLS_RECORD_HANDSHAKE, Hello().message());
  // Finished depends on the transcript, so it can be made only after the session has handled the
  // hello. The 5 bytes behind it are as long as a record header, but 'j' is no content type.
  const std::string input =
      Insider::record(*session, ZTLS_RECORD_HANDSHAKE, Insider::finished(*session)) + "junk!";
  zrtTlsSessionFeed(session.get(), input.data(), input.size());
  // A single drive, since driveFully would go on into the junk and fail. It stops where the
  // handshake ends, so the caller sees READY first.
  EXPECT_EQ(zrtTlsServerDrive(session.get()), ZTLS_OK);
  EXPECT_EQ(session->state(), ZTLS_STATE_READY);
  EXPECT_EQ(zrtTlsSessionFeedSize(session.get()), 5u);
}

TEST_F(SessionTest, RecordsTakeTheirBlocksFromThePoolAndAnIdleSessionHoldsNone) {
  // Declared before the session, so that it is destroyed after it.
  const Handle<znetbufpool, zrtNetBufPoolDestroy> pool(zrtNetBufPoolCreate(nullptr));
  auto liveBlocks = [&] {
    znetbufpoolinfo info;
    zrtNetBufPoolGet(pool.get(), &info);
    return info.LiveBlocks;
  };
  SessionPtr session = readyServer(ZTLS_VERSION_13, pool.get());
  // Pieces of 5000 bytes make the records straddle the feeds. The check on the written size also
  // shows that both records arrived whole.
  auto echo = [&] {
    feedAndDrive(*session, dataRecords(*session, 2, std::string(kMaxContent, 'x')), 5000);
    EXPECT_EQ(writePlain(*session, takePlain(*session)), 2 * kMaxContent);
    takeOutput(*session);
  };
  echo();
  // The first echo left its blocks in the pool, and the second has to manage with those while
  // allocations fail.
  zrtMemDebugFailAfter(0);
  echo();
  zrtMemDebugFailClear();
  EXPECT_EQ(liveBlocks(), 0u);

  // Nor can a peer tie up a block with each byte, of a record or of plaintext.
  feedAndDrive(*session, dataRecords(*session, 400, "x"));
  // With its header and tag the record is longer than 1000 bytes, so the loop never completes it
  // and its bytes pile up as input.
  const std::string record = dataRecords(*session, 1, std::string(1000, 'x'));
  for (size_t i = 0; i < 1000; i++) {
    zrtTlsSessionFeedBorrow(session.get(), &record[i], 1);
    driveFully(*session);
  }
  EXPECT_LT(liveBlocks(), 20u);
}

TEST_F(SessionTest, PaddingTakesNoRoomInThePlainQueue) {
  SessionPtr session = readyServer();
  const std::string sent = "a byte to a record, each of them padded to a block of its own";
  for (char byte : sent) {
    // One byte of content, one for the type and 2046 of padding make 2048 bytes to decrypt, of
    // which only one may stay in the queue.
    feedAndDrive(*session,
                 Insider::record(*session, ZTLS_RECORD_APPLICATION_DATA, {&byte, 1}, 2046));
  }
  EXPECT_EQ(session->plainQueue().Blocks, 1u);
  EXPECT_EQ(takePlain(*session), sent);
}

TEST_F(SessionTest, ConsumedPlaintextIsWiped) {
  SecretQueue queue(nullptr);
  const std::string first(500, 'a'), second(500, 'b');
  ASSERT_TRUE(queue.append(spanOf(first)) && queue.append(spanOf(second)));
  // Taken before front() joins the blocks, to be able to look at the second block's old place
  // afterwards.
  znetspan spans[2];
  ASSERT_EQ(zrtNetBufSpans(&queue, spans, 2), 2u);
  // 600 bytes span both blocks: 500 of 'a' and 100 of 'b'. The 100 moved out of the second block
  // leave zeros behind, and the byte after them is untouched.
  cbytes joined = queue.front(600);
  EXPECT_EQ(textOf({joined, 600}), first + second.substr(400));
  EXPECT_EQ(textOf({spans[1].Data, 101}), std::string(100, 0) + "b");
  queue.consume(10);
  EXPECT_EQ(textOf({joined, 11}), std::string(10, 0) + "a");
}

TEST_F(SessionTest, DamagedRecordsAreRefused) {
  for (ztlsversion version : {ZTLS_VERSION_12, ZTLS_VERSION_13}) {
    SessionPtr session = readyServer(version);
    const std::string record = dataRecords(*session, 1, "once");
    // Good the first time. Fed again, the same bytes meet the next sequence number and fail
    // authentication.
    feedAndDrive(*session, record);
    expectRefusal(*session, record, ZTLS_ALERT_HANDSHAKE_FAILURE,
                  "TLS record authentication failed");
    // Plaintext accepted before the failure can still be read, but the session stays failed for
    // later drives.
    EXPECT_EQ(takePlain(*session), "once");
    EXPECT_EQ(zrtTlsServerDrive(session.get()), ZTLS_ERROR);
    EXPECT_ERROR(ZERR_STATE, "TLS server has failed");

    session = readyServer(version);
    expectRefusal(*session, dataRecords(*session, 1, std::string(kMaxContent + 1, 'x')),
                  ZTLS_ALERT_RECORD_OVERFLOW);
    session = readyServer(version);
    // An alert has two bytes, a level and a description, and this one ends after the level.
    expectRefusal(*session, Insider::record(*session, ZTLS_RECORD_ALERT, "\1"),
                  ZTLS_ALERT_DECODE_ERROR);
    // Once keys are in use, a close_notify in the clear must count as an error and not as a close.
    EXPECT_EQ(feedAndDrive(*readyServer(version), plainRecord(ZTLS_RECORD_ALERT, kCloseNotify)),
              ZTLS_ERROR);
  }
  // Five bytes are a whole record header, so 'G' is refused as a type without waiting for more.
  expectRefusal(*newServer(), "GET /", ZTLS_ALERT_UNEXPECTED_MESSAGE,
                "TLS record has an unknown content type");
}

TEST_F(SessionTest, AWornWriteKeyIsReplacedWithItsLastRecord) {
  SessionPtr session = readyServer();
  // Leaves two records under this key: "a" takes the first and the KeyUpdate the last, so "b" has
  // to go under the next key.
  Insider::writeKey(*session).Sequence = ZTLS_AES_GCM_RECORD_LIMIT - 2;
  TrafficKey key = Insider::writeKey(*session), next = key.next();
  writePlain(*session, "a");
  writePlain(*session, "b");
  std::string output = takeOutput(*session);
  EXPECT_EQ(Insider::open(key, output), typed(ZTLS_RECORD_APPLICATION_DATA, "a"));
  EXPECT_EQ(Insider::open(key, output),
            typed(ZTLS_RECORD_HANDSHAKE, keyUpdate(ZTLS_KEY_UPDATE_NOT_REQUESTED)));
  EXPECT_EQ(Insider::open(next, output), typed(ZTLS_RECORD_APPLICATION_DATA, "b"));

  // TLS 1.2 has no KeyUpdate, so a worn key ends the session. Not even an alert goes out, as it
  // would need the same key.
  session = readyServer(ZTLS_VERSION_12);
  Insider::writeKey(*session).Sequence = ZTLS_AES_GCM_RECORD_LIMIT;
  EXPECT_EQ(writePlain(*session, "a"), 0u);
  EXPECT_ERROR(ZERR_RANGE, "TLS record key usage limit is exhausted");
  EXPECT_EQ(session->state(), ZTLS_STATE_FAILED);
  EXPECT_EQ(takeOutput(*session), "");
}

TEST_F(SessionTest, ThePeerIsAskedOnceToRenewItsKey) {
  SessionPtr session = readyServer();
  // The five records run from two below half the limit to two above it. Several of them are past
  // the mark, yet only one request may go out.
  Insider::readKey(*session).Sequence = ZTLS_AES_GCM_RECORD_LIMIT / 2 - 2;
  TrafficKey key = Insider::writeKey(*session);
  feedAndDrive(*session, dataRecords(*session, 5, "x"));
  std::string output = takeOutput(*session);
  EXPECT_EQ(Insider::open(key, output),
            typed(ZTLS_RECORD_HANDSHAKE, keyUpdate(ZTLS_KEY_UPDATE_REQUESTED)));
  EXPECT_EQ(output, "");
}

TEST_F(SessionTest, AnswersThatFindNoRoomAreSentLaterWhileReadingGoesOn) {
  for (bool closes : {true, false}) {
    SessionPtr session = readyServer();
    fillSendQueue(*session);
    const size_t full = session->sendQueue().Size;
    // Copied after the filling, so it opens the first record behind the filler.
    TrafficKey key = Insider::writeKey(*session);
    ztlsresume* resume;
    // Neither refused call is remembered: if the peer doesn't close, only the KeyUpdate follows
    // the filler and the session stays READY.
    EXPECT_EQ(zrtTlsServerTicketNew(session.get(), &resume), ZTLS_AGAIN);
    EXPECT_EQ(zrtTlsSessionClose(session.get()), ZTLS_AGAIN);

    Insider::send(*session, ZTLS_RECORD_HANDSHAKE, keyUpdate(ZTLS_KEY_UPDATE_REQUESTED));
    // Sealed under the renewed key, as send() copies the read key that the session has moved on to
    // by now.
    Insider::send(*session, ZTLS_RECORD_APPLICATION_DATA, "more");
    EXPECT_EQ(takePlain(*session), "more");
    if (closes) {
      EXPECT_EQ(Insider::send(*session, ZTLS_RECORD_ALERT, kCloseNotify), ZTLS_AGAIN);
      EXPECT_EQ(session->state(), ZTLS_STATE_CLOSING);
      EXPECT_EQ(session->wait(), ZTLS_WAIT_OUTPUT);
    }
    // Taking the filler makes room, and what is owed then comes out in the same loop.
    std::string output = takeOutput(*session).substr(full);
    // The answer to a close takes the place of the owed KeyUpdate and doesn't follow it.
    EXPECT_EQ(Insider::open(key, output),
              closes ? typed(ZTLS_RECORD_ALERT, kCloseNotify)
                     : typed(ZTLS_RECORD_HANDSHAKE, keyUpdate(ZTLS_KEY_UPDATE_NOT_REQUESTED)));
    EXPECT_EQ(output, "");
    EXPECT_EQ(session->state(), closes ? ZTLS_STATE_CLOSED : ZTLS_STATE_READY);
  }
}

TEST_F(SessionTest, AHandshakeMessageWaitsUntilItsAnswerFits) {
  SessionPtr session = newServer();
  Insider::send(*session, ZTLS_RECORD_HANDSHAKE, Hello().for12().message());
  Insider::send(*session, ZTLS_RECORD_HANDSHAKE, clientKeyExchange());
  Insider::send(*session, ZTLS_RECORD_CHANGE_CIPHER_SPEC, "\1");
  // Leaves 10 bytes of room. The server's ChangeCipherSpec record takes 6 of them, and its
  // Finished doesn't fit in the rest.
  ASSERT_TRUE(session->sendQueue().append(
      spanOf(std::string(limits_.SendLimit - session->sendQueue().Size - 10, 0))));
  EXPECT_EQ(Insider::send(*session, ZTLS_RECORD_HANDSHAKE, Insider::finished(*session)),
            ZTLS_AGAIN);
  EXPECT_EQ(session->wait(), ZTLS_WAIT_OUTPUT);
  takeOutput(*session);
  // The Finished was kept while there was no room, so the handshake completes without feeding it
  // again.
  EXPECT_EQ(zrtTlsServerDrive(session.get()), ZTLS_OK);
  EXPECT_EQ(session->state(), ZTLS_STATE_READY);
}

TEST_F(SessionTest, ClosingFirstLeavesTheOtherDirectionOpen) {
  EXPECT_EQ(zrtTlsSessionClose(newServer().get()), ZTLS_ERROR);
  EXPECT_ERROR(ZERR_STATE, "TLS session is not ready to close");

  SessionPtr session = readyServer();
  size_t size;
  char byte;
  EXPECT_EQ(zrtTlsSessionClose(session.get()), ZTLS_OK);
  // Closing again queues no second alert. AGAIN means that the close isn't complete: the alert is
  // unsent and the peer hasn't closed.
  EXPECT_EQ(zrtTlsSessionClose(session.get()), ZTLS_AGAIN);
  EXPECT_EQ(zrtTlsSessionWrite(session.get(), "x", 1, &size), ZTLS_CLOSED);
  EXPECT_EQ(session->wait(), ZTLS_WAIT_OUTPUT | ZTLS_WAIT_INPUT);

  Insider::send(*session, ZTLS_RECORD_APPLICATION_DATA, "late");
  Insider::send(*session, ZTLS_RECORD_ALERT, kCloseNotify);
  // Data behind the peer's close_notify is dropped, while "late", which came before it, can still
  // be read.
  Insider::send(*session, ZTLS_RECORD_APPLICATION_DATA, "too late");
  // The peer has closed properly, so the end of the transport is no error, but CLOSED has to wait
  // until our own alert is taken.
  EXPECT_EQ(zrtTlsSessionEof(session.get()), ZTLS_OK);
  EXPECT_EQ(takeOutput(*session).size(), kCloseNotify.size() + session->recordOverhead());
  EXPECT_EQ(zrtTlsSessionEof(session.get()), ZTLS_CLOSED);
  EXPECT_EQ(takePlain(*session), "late");
  EXPECT_EQ(zrtTlsSessionRead(session.get(), &byte, 1, &size), ZTLS_CLOSED);
}

TEST_F(SessionTest, EndsThatGetNoAlertInAnswer) {
  SessionPtr session = readyServer();
  // Without a close_notify the data may have been cut short, so this end is an error.
  EXPECT_EQ(zrtTlsSessionEof(session.get()), ZTLS_ERROR);
  EXPECT_ERROR(ZERR_PROTOCOL, "TLS transport ended without close_notify");
  EXPECT_EQ(takeOutput(*session), "");

  session = readyServer();
  // A warning of this kind doesn't end the session, which just waits for more.
  EXPECT_EQ(Insider::send(*session, ZTLS_RECORD_ALERT,
                          alertContent(ZTLS_ALERT_WARNING, ZTLS_ALERT_USER_CANCELED)),
            ZTLS_AGAIN);
  // The fatal level decides, even though the description is that of an orderly close.
  EXPECT_EQ(Insider::send(*session, ZTLS_RECORD_ALERT,
                          alertContent(ZTLS_ALERT_FATAL, ZTLS_ALERT_CLOSE_NOTIFY)),
            ZTLS_ERROR);
  EXPECT_ERROR(ZERR_PROTOCOL, "TLS peer sent a fatal alert");
  EXPECT_EQ(takeOutput(*session), "");
  ztlsalertlevel level;
  ztlsalert alert;
  // The alert reported is the fatal one, not the warning before it.
  EXPECT_TRUE(zrtTlsSessionPeerAlert(session.get(), &level, &alert) && level == ZTLS_ALERT_FATAL);
}

TEST_F(SessionTest, AnUnauthenticatedCloseIsAFailure) {
  SessionPtr session = newServer();
  // No read key is ready yet, so Insider sends this in the clear, where nothing proves that it
  // came from the peer.
  EXPECT_EQ(Insider::send(*session, ZTLS_RECORD_ALERT, kCloseNotify), ZTLS_ERROR);
  EXPECT_ERROR(ZERR_PROTOCOL, "TLS peer closed during the server handshake");
  EXPECT_EQ(session->state(), ZTLS_STATE_FAILED);
}

}  // namespace
}  // namespace zrt::tls
