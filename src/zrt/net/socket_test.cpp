/*
 * Exercises the public socket calls on real sockets of the local machine: a connected pair that
 * sends, receives and closes, a connection that stays in progress and then fails, the rebinding of
 * a listener's port, options written and read back, and arguments that are refused. Failures are
 * checked by error kind and message, in places also by the system's code, so changing a message in
 * the socket code breaks these tests.
 */
#include <fcntl.h>

#include <cerrno>

#include "zrt/net/socket_testing.h"

namespace zrt::test {
namespace {

TEST(Socket, StreamCarriesBytesUntilItsEnd) {
  SocketPair pair;
  // Neither end may be inherited by a program that this process starts with exec.
  EXPECT_TRUE(fcntl(zrtNetSocketNative(pair.near.get()), F_GETFD) & FD_CLOEXEC);
  EXPECT_TRUE(fcntl(zrtNetSocketNative(pair.far.get()), F_GETFD) & FD_CLOEXEC);
  znetaddr local, remote;
  ASSERT_TRUE(zrtNetSocketLocal(pair.far.get(), &local) &&
              zrtNetSocketRemote(pair.near.get(), &remote));
  // What one end calls its own address is what the other calls remote.
  EXPECT_TRUE(zrtNetAddrEqual(&local, &remote));

  uint8 first[3], second[8];
  size_t size;
  // Any nonzero value turns a switch on.
  ASSERT_TRUE(zrtNetSocketSet(pair.near.get(), ZNET_OPTION_NONBLOCK, 7));
  EXPECT_EQ(zrtNetSocketRecv(pair.near.get(), first, 3, &size), ZNET_RESULT_AGAIN);
  // An empty read succeeds at once, even where a read of three bytes has to wait.
  EXPECT_EQ(zrtNetSocketRecv(pair.near.get(), nullptr, 0, &size), ZNET_RESULT_OK);
  ASSERT_TRUE(zrtNetSocketSet(pair.near.get(), ZNET_OPTION_NONBLOCK, 0));

  // The empty span in the middle has no data pointer, which is valid as long as its size is 0.
  znetspan out[] = {spanOf("he"), {}, spanOf("llo")};
  EXPECT_EQ(zrtNetSocketSendVec(pair.far.get(), out, 3, &size), ZNET_RESULT_OK);
  // Ends one direction only. The five bytes already sent still arrive, and the reader sees CLOSED
  // after them.
  ASSERT_TRUE(zrtNetSocketShutdown(pair.far.get(), ZNET_SHUTDOWN_WRITE));
  // "hello" fills the first buffer with three bytes and leaves two for the second.
  znetwspan in[] = {{first, 3}, {second, 8}};
  EXPECT_EQ(zrtNetSocketRecvVec(pair.near.get(), in, 2, &size), ZNET_RESULT_OK);
  EXPECT_EQ(size, 5u);
  EXPECT_EQ(std::string(first, first + 3) + std::string(second, second + 2), "hello");
  EXPECT_EQ(zrtNetSocketRecv(pair.near.get(), first, 3, &size), ZNET_RESULT_CLOSED);

  // Sending after the shutdown has to come back as an error. A SIGPIPE, which is the system's
  // default here, would end the test process.
  EXPECT_EQ(zrtNetSocketSend(pair.far.get(), "x", 1, &size), ZNET_RESULT_ERROR);
  EXPECT_EQ(zrtErrorSystemCode(zrtGetError()), EPIPE);
  EXPECT_ERROR(ZERR_IO, "sending socket data failed");
}

TEST(Socket, ConnectInProgressIsNotReportedAsEstablished) {
  BusyListener listener;
  SocketPtr client = openSocket(ZNET_SOCKET_STREAM, ZNET_SOCKET_NONBLOCK);
  ASSERT_EQ(zrtNetSocketConnect(client.get(), &listener.address), ZNET_RESULT_AGAIN);
  EXPECT_EQ(zrtNetSocketFinishConnect(client.get()), ZNET_RESULT_AGAIN);

  // With the listener gone the attempt can only fail, but the client learns of it some time later,
  // hence the polling.
  listener.socket.reset();
  znetresult result;
  while ((result = zrtNetSocketFinishConnect(client.get())) == ZNET_RESULT_AGAIN) zrtSleep(5);
  EXPECT_EQ(result, ZNET_RESULT_ERROR);
  EXPECT_EQ(zrtErrorSystemCode(zrtGetError()), ECONNREFUSED);
  EXPECT_ERROR(ZERR_IO, "socket connection failed");
  // The failure above has ended the pending state, so this is refused by the call's own check and
  // not by the system.
  EXPECT_EQ(zrtNetSocketFinishConnect(client.get()), ZNET_RESULT_ERROR);
  EXPECT_ERROR(ZERR_ARGUMENT, "socket has no pending connection");
}

TEST(Socket, ExclusiveListenerRestartsAtOnceButIsNeverShared) {
  // Starts with port 0. The first successful listen() stores the port that the system chose, so
  // the later calls compete for that same one.
  znetaddr address = ipAddress("127.0.0.1");
  auto listen = [&] {
    SocketPtr socket = openSocket(ZNET_SOCKET_STREAM);
    bool listens = zrtNetSocketSet(socket.get(), ZNET_OPTION_EXCLUSIVE_ADDRESS, 1) &&
                   zrtNetSocketBind(socket.get(), &address) &&
                   zrtNetSocketListen(socket.get(), 1) && zrtNetSocketLocal(socket.get(), &address);
    // On failure the handle closes the socket quietly, which keeps the error of the failed step
    // for the caller to check.
    return listens ? std::move(socket) : nullptr;
  };
  SocketPtr listener = listen(), client = openSocket(ZNET_SOCKET_STREAM);
  EXPECT_FAILS(listen(), ZERR_EXISTS, "binding socket failed");
  znetsocket accepted;
  ASSERT_EQ(zrtNetSocketConnect(client.get(), &address), ZNET_RESULT_OK);
  ASSERT_EQ(zrtNetSocketAccept(listener.get(), &accepted, nullptr), ZNET_RESULT_OK);
  // The server's side closes first, so the remains of the connection stay at its port. Without
  // address reuse they could keep the last listen() from binding.
  EXPECT_TRUE(zrtNetSocketClose(accepted));
  listener.reset();
  EXPECT_TRUE(listen());
}

TEST(Socket, OptionsReadBack) {
  const struct {
    znetoption option;
    // `read` differs from `set` where the value is normalised: switches become 1 and a negative
    // linger becomes -1.
    int64 set, read;
  } cases[] = {{ZNET_OPTION_REUSE_PORT, 1LL << 40, 1},
               {ZNET_OPTION_EXCLUSIVE_ADDRESS, 1, 1},
               {ZNET_OPTION_NO_DELAY, -1, 1},
               {ZNET_OPTION_LINGER, 65535, 65535},
               {ZNET_OPTION_LINGER, -9, -1},
               {ZNET_OPTION_HOP_LIMIT, 9, 9},
               {ZNET_OPTION_TRAFFIC_CLASS, 0x20, 0x20},
               {ZNET_OPTION_PATH_MTU_MODE, 2, 2},
               {ZNET_OPTION_PATH_MTU_MODE, 0, 0}};
  for (znetfamily family : {ZNET_FAMILY_IPV4, ZNET_FAMILY_IPV6}) {
    SocketPtr socket = openSocket(ZNET_SOCKET_STREAM, 0, family);
    int64 value;
    for (auto [option, set, read] : cases) {
      ASSERT_TRUE(zrtNetSocketSet(socket.get(), option, set) &&
                  zrtNetSocketGet(socket.get(), option, &value))
          << option;
      EXPECT_EQ(value, read) << option;
    }
    // An IPv6 socket is limited to IPv6 without this test asking for it. On an IPv4 socket the
    // query is refused, which makes the left side false.
    EXPECT_EQ(zrtNetSocketGet(socket.get(), ZNET_OPTION_IPV6_ONLY, &value) && value,
              family == ZNET_FAMILY_IPV6);
  }
}

TEST(Socket, Refusals) {
  EXPECT_FAILS(zrtNetSocketOpen(ZNET_FAMILY_UNSPEC, ZNET_SOCKET_STREAM, 0), ZERR_ARGUMENT);
  EXPECT_FAILS(zrtNetSocketOpen(ZNET_FAMILY_IPV4, ZNET_SOCKET_STREAM, 2), ZERR_ARGUMENT);
  EXPECT_FAILS(zrtNetSocketClose(nullptr), ZERR_ARGUMENT, "invalid socket object");

  SocketPtr owner = openSocket(ZNET_SOCKET_STREAM);
  znetsocket socket = owner.get();
  const struct {
    int option;
    int64 value;
    zerrkind kind;
    cstr message;
  } options[] = {
      {18, 1, ZERR_ARGUMENT, "unknown socket option"},
      {ZNET_OPTION_BROADCAST, 1, ZERR_ARGUMENT, "broadcast requires a datagram socket"},
      {ZNET_OPTION_LINGER, 65536, ZERR_RANGE, "linger value is out of range"},
      {ZNET_OPTION_RECEIVE_BUFFER, 1LL << 31, ZERR_RANGE, "socket option value is out of range"},
      {ZNET_OPTION_PATH_MTU_MODE, -1, ZERR_ARGUMENT, "invalid path MTU mode"},
      {ZNET_OPTION_ERROR, 0, ZERR_ARGUMENT, "socket error is a read-only option"}};
  for (auto [option, value, kind, message] : options) {
    EXPECT_FAILS(zrtNetSocketSet(socket, znetoption(option), value), kind, message);
  }

  znetaddr v6 = ipAddress("::1");
  EXPECT_FAILS(zrtNetSocketBind(socket, &v6), ZERR_ARGUMENT, "socket address family mismatch");
  size_t size = 1;
  // The sizes are far beyond the one byte behind the pointers, so each call has to be refused
  // before it reads any data.
  znetspan spans[65] = {{spanOf("x").Data, 1 << 30}, {spanOf("x").Data, 1 << 30}, {nullptr, 1}};
  EXPECT_EQ(zrtNetSocketSendVec(socket, spans, 65, &size), ZNET_RESULT_ERROR);
  EXPECT_ERROR(ZERR_ARGUMENT, "invalid socket vector");
  // The count was 1 before, so a refused call resets it too.
  EXPECT_EQ(size, 0u);
  // Each span is acceptable alone, but 2 * 2^30 is 2^31, one more than INT32_MAX.
  zrtNetSocketSendVec(socket, spans, 2, &size);
  EXPECT_ERROR(ZERR_RANGE, "socket vector total is out of range");
  // The third span claims a byte without a pointer. That is reported ahead of the total, which is
  // too large here as well.
  zrtNetSocketSendVec(socket, spans, 3, &size);
  EXPECT_ERROR(ZERR_RANGE, "socket vector size is out of range");
  zrtNetSocketRecvFrom(socket, nullptr, 0, &size, nullptr);
  EXPECT_ERROR(ZERR_ARGUMENT, "recv-from requires a datagram socket");
}

}  // namespace
}  // namespace zrt::test
