/*
 * Exercises a network port through its public calls, against real sockets, files and threads. Work
 * is submitted under an id that the caller picks, and the outcome comes back later as an event
 * with that id, so a typical test submits, then waits for the events in the order it expects. A
 * refused submission returns false at once and leaves no event behind. The fixture owns the port
 * and one small receive buffer shared by the operations of a test. The test's own thread submits
 * and waits, since other threads may post to the port or close a socket but not start operations.
 */
#include <fcntl.h>
#include <sys/socket.h>

#include <algorithm>
#include <cerrno>
#include <map>
#include <random>
#include <thread>
#include <vector>

#include "zrt/net/socket_testing.h"

namespace zrt::test {
namespace {

class Port : public testing::Test {
 protected:
  // Sockets are locals of the test bodies, so they are closed before this runs. Events that a test
  // left uncollected must not make the destruction fail.
  ~Port() override { EXPECT_TRUE(zrtNetPortDestroy(port)); }

  // `capacity` goes in as the room for events and comes back as their number. That number decides
  // which result is right: OK with at least one event, TIMEOUT with none.
  std::vector<znetportevent> wait(size_t capacity, uint64 timeout = 60000000) {
    std::vector<znetportevent> events(capacity);
    znetresult result =
        zrtNetPortWait(port, events.data(), capacity, zrtDeadlineAfter(timeout), &capacity);
    EXPECT_EQ(result, capacity ? ZNET_RESULT_OK : ZNET_RESULT_TIMEOUT);
    events.resize(capacity);
    return events;
  }

  // Takes a single event, so a run of these calls checks the order of completions too. If the wait
  // came back empty, a zeroed event stands in, and the comparison fails for a nonzero id instead
  // of reading past the vector.
  znetportevent expectEvent(uint64 id, znetresult result = ZNET_RESULT_OK, size_t bytes = 0) {
    std::vector<znetportevent> events = wait(1);
    znetportevent event = events.empty() ? znetportevent{} : events[0];
    EXPECT_EQ(std::tuple(event.Id, event.Result, event.Bytes), std::tuple(id, result, bytes));
    return event;
  }

  void expectQuiet() { EXPECT_TRUE(wait(1, 1).empty()); }

  // Receives share `data`, so its contents mean something only after the last of them has
  // completed.
  bool receive(const SocketPtr& socket, uint64 id) {
    return zrtNetPortRecv(port, socket.get(), data, sizeof data, id, nullptr);
  }

  znetport* port = zrtNetPortCreate(nullptr);
  char data[64];
};

TEST_F(Port, AcceptsConnectsAndCarriesAStream) {
  BoundSocket listener(ZNET_SOCKET_STREAM);
  SocketPtr client = openSocket(ZNET_SOCKET_STREAM);
  // `this` serves only as a recognizable user pointer that the event has to hand back.
  ASSERT_TRUE(zrtNetPortConnect(port, client.get(), &listener.address, 1, this));
  znetportevent connected = expectEvent(1);
  EXPECT_EQ(std::tuple(connected.Type, connected.Socket, connected.User),
            std::tuple(ZNET_PORT_EVENT_CONNECT, client.get(), this));
  EXPECT_TRUE(zrtNetAddrEqual(&connected.Address, &listener.address));

  // The connect could complete before any accept was submitted, because the kernel finishes the
  // handshake for a listening socket by itself.
  ASSERT_TRUE(zrtNetPortAccept(port, listener.get(), 2, nullptr));
  // No second client comes, so this accept is still waiting when the listener is closed at the end
  // of the test.
  ASSERT_TRUE(zrtNetPortAccept(port, listener.get(), 3, nullptr));
  znetportevent accepted = expectEvent(2);
  SocketPtr server(accepted.Accepted);
  znetaddr local;
  // An accept reports the address of the peer, which is the client's local one.
  EXPECT_TRUE(zrtNetSocketLocal(client.get(), &local) &&
              zrtNetAddrEqual(&local, &accepted.Address));
  // The port must leave the listener's own blocking mode as it was.
  EXPECT_FALSE(fcntl(zrtNetSocketNative(listener.get()), F_GETFL) & O_NONBLOCK);

  ASSERT_TRUE(zrtNetPortReadProbe(port, server.get(), 4, nullptr));
  expectQuiet();
  sendText(client, "hi");
  expectEvent(4);
  size_t size;  // Read behind the port's back, the bytes are no reason for a probe to end.
  ASSERT_EQ(zrtNetSocketRecv(server.get(), data, sizeof data, &size), ZNET_RESULT_OK);
  ASSERT_TRUE(zrtNetPortReadProbe(port, server.get(), 5, nullptr));
  expectQuiet();
  // The end of the stream also counts as something to read, so it completes the probe.
  client.reset();
  expectEvent(5);
  // The probe took nothing from the socket, so the receive still finds the end.
  ASSERT_TRUE(receive(server, 6));
  EXPECT_EQ(expectEvent(6, ZNET_RESULT_CLOSED).Flags, ZNET_PORT_EVENT_EOF);
}

TEST_F(Port, ConnectFailsOrIsCancelledByEvent) {
  BusyListener listener;
  SocketPtr client = openSocket(ZNET_SOCKET_STREAM);
  ASSERT_TRUE(zrtNetPortConnect(port, client.get(), &listener.address, 1, nullptr));
  // Refused at submission, so id 2 gets no event, which the quiet wait confirms.
  EXPECT_FAILS(zrtNetPortConnect(port, client.get(), &listener.address, 2, nullptr), ZERR_AGAIN,
               "socket already has an active connect");
  expectQuiet();
  ASSERT_TRUE(zrtNetPortCancel(port, 1));
  expectEvent(1, ZNET_RESULT_CANCELLED);

  // With the listener gone, the same address refuses connections. Id 1 may be used again because
  // its event has been taken.
  listener.socket.reset();
  client = openSocket(ZNET_SOCKET_STREAM);
  ASSERT_TRUE(zrtNetPortConnect(port, client.get(), &listener.address, 1, nullptr));
  znetportevent event = expectEvent(1, ZNET_RESULT_ERROR);
  EXPECT_EQ(event.Flags, ZNET_PORT_EVENT_ERROR);
  EXPECT_EQ(event.SystemCode, ECONNREFUSED);
}

// In both cases one edge announces everything, and the first read comes up short.
TEST_F(Port, ShortReadHidesNeitherTheEndNorWhatFollowsUrgentData) {
  SocketPair ended, urgent;
  sendText(ended.far, "last");
  ended.far.reset();
  // Four bytes arrive in a buffer of 64. The short read must not be taken to mean that the socket
  // is drained, for no further edge would announce the end.
  ASSERT_TRUE(receive(ended.near, 1));
  expectEvent(1, ZNET_RESULT_OK, 4);
  ASSERT_TRUE(receive(ended.near, 2));
  expectEvent(2, ZNET_RESULT_CLOSED);

  // Without a delay, "cde" is sent at once and not held back until the first bytes are
  // acknowledged.
  ASSERT_TRUE(zrtNetSocketSet(urgent.far.get(), ZNET_OPTION_NO_DELAY, 1));
  // Only the last byte, "!", is urgent. It stays out of the normal stream, and a read stops at its
  // place: first "ab", 2 bytes, then "cde", 3 bytes.
  ASSERT_EQ(send(zrtNetSocketNative(urgent.far.get()), "ab!", 3, MSG_OOB), 3);
  sendText(urgent.far, "cde");
  ASSERT_TRUE(receive(urgent.near, 3));
  expectEvent(3, ZNET_RESULT_OK, 2);
  ASSERT_TRUE(receive(urgent.near, 4));
  expectEvent(4, ZNET_RESULT_OK, 3);
}

TEST_F(Port, LargeSendsAndFilesGoOutWholeAndInOrder) {
  // 9 MiB, far more than the socket takes at once, so the sends have to wait for room repeatedly.
  // The generator has its default seed, so the text is the same in each run.
  std::string text(9 << 20, 0);
  std::generate(text.begin(), text.end(), std::minstd_rand());
  std::string_view view = text;
  TempDir directory;
  platform::Descriptor file(open(directory.write("f", text).c_str(), O_RDONLY));
  SocketPair pair;
  // An empty span in the middle must be skipped. The others hold 5, 3145728 and 6291451 bytes,
  // which add up to the 9437184 of the text.
  znetspan spans[] = {spanOf(view.substr(0, 5)),
                      {},
                      spanOf(view.substr(5, 3 << 20)),
                      spanOf(view.substr(5 + (3 << 20)))};
  ASSERT_TRUE(zrtNetPortSendVec(port, pair.near.get(), spans, 4, 1, nullptr));
  // From offset 7 the file has 9437184 - 7 = 9437177 bytes left, and the event reports that many.
  ASSERT_TRUE(zrtNetPortSendFileOp(port, pair.near.get(), file.get(), 7, text.size(), 2, nullptr));
  ASSERT_TRUE(zrtNetPortSend(port, pair.near.get(), "end", 3, 3, nullptr));
  // Starts after all three submissions, so they queue up behind each other. The shutdown below
  // gives it the end of the stream, and it is joined before `pair` goes away.
  std::jthread reader([&] { EXPECT_TRUE(receiveAll(pair.far) == text + text.substr(7) + "end"); });
  expectEvent(1, ZNET_RESULT_OK, text.size());
  expectEvent(2, ZNET_RESULT_OK, text.size() - 7);
  expectEvent(3, ZNET_RESULT_OK, 3);

  ASSERT_TRUE(zrtNetSocketShutdown(pair.near.get(), ZNET_SHUTDOWN_WRITE));
  // The submission is accepted even though writing has been shut down; the error arrives with the
  // event.
  ASSERT_TRUE(zrtNetPortSendFileOp(port, pair.near.get(), file.get(), 0, 1, 4, nullptr));
  EXPECT_EQ(expectEvent(4, ZNET_RESULT_ERROR).SystemCode, EPIPE);
}

TEST_F(Port, DatagramsComeWithAddressAndMetadata) {
  BoundSocket socket(ZNET_SOCKET_DGRAM);
  // Refused until the socket has been told to deliver metadata, which the next line does.
  EXPECT_FAILS(zrtNetPortRecvMsg(port, socket.get(), data, 2, 1, nullptr), ZERR_STATE);
  ASSERT_TRUE(zrtNetSocketDgramMetaSet(socket.get(), ZNET_DGRAM_META_HOP_LIMIT));
  znetdgramcontrol control{.Flags = ZNET_DGRAM_CONTROL_HOP_LIMIT, .HopLimit = 5};
  ASSERT_TRUE(
      zrtNetPortSendMsg(port, socket.get(), "long", 4, &socket.address, &control, 1, nullptr));
  // A null buffer of length 0 is a valid, empty datagram. Without a control record the same call
  // is reported as SEND_TO and not as SEND_MSG.
  ASSERT_TRUE(
      zrtNetPortSendMsg(port, socket.get(), nullptr, 0, &socket.address, nullptr, 2, nullptr));
  EXPECT_EQ(expectEvent(1, ZNET_RESULT_OK, 4).Type, ZNET_PORT_EVENT_SEND_MSG);
  EXPECT_EQ(expectEvent(2).Type, ZNET_PORT_EVENT_SEND_TO);
  // Room for 2 of the 4 bytes of "long": the event says TRUNCATED and still carries the metadata.
  ASSERT_TRUE(zrtNetPortRecvMsg(port, socket.get(), data, 2, 3, nullptr));
  EXPECT_EQ(expectEvent(3, ZNET_RESULT_TRUNCATED, 2).Meta.HopLimit, 5);
  ASSERT_TRUE(zrtNetPortRecvFrom(port, socket.get(), nullptr, 0, 4, nullptr));
  EXPECT_EQ(expectEvent(4).Address.Port, socket.address.Port);
}

TEST_F(Port, ReadsAndWritesFilesAtOffsets) {
  TempDir directory;
  platform::Descriptor file(open(directory.write("f", "0123").c_str(), O_RDWR));
  // Writing at offset 3 replaces the "3" and extends the file to "012abc". The read from offset 1
  // therefore gets the 5 bytes "12abc", and the one at offset 6 is at the end, which is OK with 0
  // bytes.
  ASSERT_TRUE(zrtNetPortFileWrite(port, file.get(), 3, "abc", 3, 1, nullptr, nullptr));
  ASSERT_TRUE(zrtNetPortFileRead(port, file.get(), 1, data, sizeof data, 2, nullptr, nullptr));
  ASSERT_TRUE(zrtNetPortFileRead(port, file.get(), 6, data, 1, 3, nullptr, nullptr));
  expectEvent(1, ZNET_RESULT_OK, 3);
  expectEvent(2, ZNET_RESULT_OK, 5);
  expectEvent(3);
  EXPECT_EQ(std::string(data, 5), "12abc");
  // Offset plus length would exceed the largest signed 64-bit value.
  EXPECT_FAILS(zrtNetPortFileRead(port, file.get(), INT64_MAX, data, 2, 4, nullptr, nullptr),
               ZERR_RANGE);

  for (uint64 id = 1; id <= 200; id++) {
    ASSERT_TRUE(zrtNetPortFileRead(port, file.get(), 0, data, 1, id, nullptr, nullptr));
  }
  // Cancelling must succeed whether or not the read has finished, as long as its event has not
  // been taken. Either way there is one event per id, 200 in total.
  for (uint64 id = 200; id > 100; id--) ASSERT_TRUE(zrtNetPortCancel(port, id));
  for (size_t count = 0; count < 200;) count += wait(16).size();
  expectQuiet();
}

TEST_F(Port, PostsAndCompletionsTakeTurnsAndWakesMerge) {
  SocketPair pair;
  ASSERT_TRUE(zrtNetPortSend(port, pair.near.get(), "x", 1, 99, nullptr));
  for (uint64 id = 1; id <= 4096; id++) {
    ASSERT_TRUE(zrtNetPortWake(port) && zrtNetPortPost(port, id, nullptr));
  }
  // The queue holds 4096 posts, so one more is refused.
  EXPECT_FAILS(zrtNetPortPost(port, 0, nullptr), ZERR_AGAIN, "network port post queue is full");
  // One post, then the finished send, then the other posts: a full queue must not hold back
  // completions. The 4096 wakes end up as a single event with id 0.
  expectEvent(1);
  expectEvent(99, ZNET_RESULT_OK, 1);
  for (uint64 id = 2; id <= 4096; id++) expectEvent(id);
  EXPECT_EQ(expectEvent(0).Type, ZNET_PORT_EVENT_WAKE);
  expectQuiet();
  std::jthread other([&] { zrtNetPortPost(port, 5, nullptr); });
  expectEvent(5);
}

TEST_F(Port, OperationsThatEndAtOnceStarveNoOtherSocket) {
  SocketPair busy, quiet;
  ASSERT_TRUE(receive(quiet.near, 1));
  expectQuiet();
  sendText(quiet.far, "x");
  do {
    // An empty send ends at once, so there is always another completion at hand. The loop ends
    // only when the receive on the quiet socket gets its turn.
    ASSERT_TRUE(zrtNetPortSend(port, busy.near.get(), nullptr, 0, 2, nullptr));
  } while (wait(1).at(0).Id == 2);
}

TEST_F(Port, SocketClosedByAnotherThreadCancelsItsOperations) {
  SocketPair pair;
  ASSERT_TRUE(receive(pair.near, 1));
  std::jthread other([&] {
    EXPECT_FAILS(receive(pair.near, 2), ZERR_STATE,
                 "network port operation must run on its owner thread");
    EXPECT_FAILS(zrtNetPortClaimThread(port), ZERR_STATE,
                 "network port is owned by another thread");
    // Closing is allowed from any thread. The waiting owner sees the receive cancelled, and the
    // far end sees the stream end.
    pair.near.reset();
  });
  expectEvent(1, ZNET_RESULT_CANCELLED);
  EXPECT_EQ(receiveAll(pair.far), "");
}

TEST_F(Port, Refusals) {
  EXPECT_EQ(zrtNetPortCapabilities(port), 0xff2u);
  EXPECT_STREQ(zrtNetPortName(port), "epoll");
  znetportconfig config{.Backend = ZNET_PORT_IOCP, .PostLimit = 1, .OperationLimit = 1};
  EXPECT_FAILS(zrtNetPortCreate(&config), ZERR_UNSUPPORTED,
               "requested network port backend is unavailable");
  config.Backend = ZNET_PORT_AUTO;
  znetport* small = zrtNetPortCreate(&config);

  SocketPair pair;
  znetsocket socket = pair.near.get();
  // Uses up the limit of one operation, and ties the socket to `small` until that port is
  // destroyed.
  ASSERT_TRUE(zrtNetPortReadProbe(small, socket, 1, nullptr));
  EXPECT_FAILS(zrtNetPortReadProbe(small, socket, 2, nullptr), ZERR_AGAIN,
               "network completion operation limit reached");
  EXPECT_FAILS(receive(pair.near, 1), ZERR_EXISTS,
               "socket is already associated with another network port");
  EXPECT_TRUE(zrtNetPortDestroy(small));

  ASSERT_TRUE(receive(pair.near, 1));
  EXPECT_FAILS(receive(pair.near, 1), ZERR_EXISTS,
               "network completion operation id is already active");
  EXPECT_FAILS(receive(pair.near, 0), ZERR_ARGUMENT, "invalid network completion submission");
  EXPECT_FAILS(zrtNetPortRecv(port, socket, data, 0, 2, nullptr), ZERR_ARGUMENT,
               "stream receive requires a non-empty buffer");
  // Two spans of 1 << 30 bytes make 2147483648, one more than a signed 32-bit integer holds. The
  // sizes are mere claims over a single byte, so the refusal must come before anything is read.
  // Passing all 65 spans fails earlier, on the spans themselves.
  znetspan spans[65] = {{spanOf("x").Data, 1 << 30}, {spanOf("x").Data, 1 << 30}};
  EXPECT_FAILS(zrtNetPortSendVec(port, socket, spans, 65, 2, nullptr), ZERR_ARGUMENT,
               "invalid network send spans");
  EXPECT_FAILS(zrtNetPortSendVec(port, socket, spans, 2, 2, nullptr), ZERR_RANGE,
               "network send span total is too large");
  EXPECT_FAILS(zrtNetPortCancel(port, 2), ZERR_NOT_FOUND);
  EXPECT_FAILS(zrtNetPortWatch(port, socket, 2, ZNET_POLL_READ, nullptr), ZERR_UNSUPPORTED,
               "network port backend has no readiness capability");
}

TEST_F(Port, EverySubmissionHasOneEventOnRandomSchedules) {
  // The fixed seed repeats the same choices in each run, though the timing of events may differ.
  std::mt19937 random(6);
  std::vector<SocketPair> pairs(8);
  std::map<uint64, std::unique_ptr<char[]>> inFlight;  // Freed at the event, for the sanitizer.
  // Erasing exactly one entry proves that the id was in flight and had no event before. A failed
  // assertion only leaves this lambda, so the last loop also checks HasFailure().
  auto collect = [&](uint64 timeout) {
    for (const znetportevent& event : wait(1 + random() % 8, timeout)) {
      ASSERT_EQ(inFlight.erase(event.Id), 1u);
    }
  };
  for (uint64 id = 1, end = rounds(20000, 1000000); id < end; id++) {
    SocketPair& pair = pairs[random() % pairs.size()];
    SocketPtr& socket = random() % 2 ? pair.near : pair.far;
    // About one size in 50 is drawn from up to 300000 bytes, the others from up to 100.
    size_t size = 1 + random() % (random() % 50 ? 100 : 300000);
    // Records the id as in flight while the arguments are evaluated, before the submission itself.
    // A probe needs no buffer and passes it as the user pointer.
    auto buffer = [&] { return (inFlight[id] = std::make_unique<char[]>(size)).get(); };
    int choice = random() % 100;
    if (!socket) {
      if (choice < 30) pair = {};
    } else if (choice < 25) {
      ASSERT_TRUE(zrtNetPortRecv(port, socket.get(), buffer(), size, id, nullptr));
    } else if (choice < 50) {
      ASSERT_TRUE(zrtNetPortSend(port, socket.get(), buffer(), size, id, nullptr));
    } else if (choice < 55) {
      ASSERT_TRUE(zrtNetPortReadProbe(port, socket.get(), id, buffer()));
    } else if (choice < 70) {
      // One of the last 30 ids, never below 1. It may be the current id, which was not submitted,
      // or one whose event was taken; cancelling must then fail.
      uint64 victim = id - random() % std::min<uint64>(id, 30);
      ASSERT_EQ(zrtNetPortCancel(port, victim), inFlight.contains(victim));
    } else if (choice == 70) {
      // With a linger time of 0, closing resets the connection and drops unsent data.
      zrtNetSocketSet(socket.get(), ZNET_OPTION_LINGER, 0);
      socket.reset();
    } else {
      collect(0);
    }
  }
  // Closing the sockets ends whatever still waits, so the rest of the events can be collected.
  pairs.clear();
  while (!inFlight.empty() && !HasFailure()) collect(60000000);
  expectQuiet();
}

}  // namespace
}  // namespace zrt::test
