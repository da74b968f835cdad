// A socket's life: opening, connecting, accepting and closing, each unchecked and in public form.
#include "zrt/net/socket.h"

#include "platform/system_error.h"
#include "zrt/net/address.h"
#include "zrt/net/proactor.h"
#include "zrt/net/socket_checks.h"

namespace zrt::net {
namespace {

// Accepting, connecting and sending a file have no flag that keeps one call from blocking.
class WithoutBlocking {
 public:
  explicit WithoutBlocking(const Socket* socket) : socket_(socket) { change(true); }
  WithoutBlocking(const WithoutBlocking&) = delete;
  ~WithoutBlocking() { change(false); }

 private:
  void change(bool enabled) {
    // A socket that is nonblocking by its own setting is left alone; otherwise the destructor
    // would turn it into a blocking one.
    if (!socket_->nonBlocking) platform::setNonBlocking(socket_->descriptor.get(), enabled);
  }

  const Socket* socket_;
};

// Takes over the descriptor and returns null when memory runs out. The fields not given here keep
// their defaults, so each lane starts as ready and no proactor is set.
Socket* newSocket(platform::Descriptor descriptor, znetfamily family, znetsockettype type,
                  bool nonBlocking) {
  return new (onHeap()) Socket{std::move(descriptor), family, type, nonBlocking};
}

// The client inherits the listener's family, type and blocking mode. `client` and `remote` are
// written on success alone.
Outcome acceptClient(const Socket* listener, znetsocket* client, znetaddr* remote) {
  platform::Descriptor descriptor;
  znetaddr address;
  int error = platform::acceptSocket(listener->descriptor.get(), listener->nonBlocking, &descriptor,
                                     &address);
  if (error) return outcomeOf({error});
  // The unchecked accept must not set an error, so a failed allocation is reported through the
  // outcome, as an error code.
  IsolateError isolated;
  Socket* socket =
      newSocket(std::move(descriptor), listener->family, listener->type, listener->nonBlocking);
  if (!socket) return outcomeOf({platform::kOutOfMemory});
  *client = socket;
  if (remote) *remote = address;
  return {};
}

Outcome noteConnect(Socket* socket, int error) {
  // Pending exactly while the system says that the connection is in progress. Success clears the
  // flag and so does failure, after which there is nothing left to finish.
  socket->connectPending = platform::wouldBlock(error);
  return outcomeOf({error});
}

// Returns an error code.
int closeSocket(Socket* socket) {
  // When the proactor answers false, the socket is not deleted here and closing counts as a
  // success.
  if (!Proactor::dismiss(socket)) return 0;
  // The temporary owner lives until the end of the statement: the descriptor is closed and its
  // error code fetched first, then the socket is deleted, even if closing failed.
  return Owned<Socket>(socket)->descriptor.close();
}

bool queryAddress(Socket* socket, znetaddr* address, bool remote) {
  Call call{kNetErrors, ZNET_ERROR_NATIVE, remote ? "remote-address" : "local-address"};
  if (!address) return fail(ZERR_ARGUMENT);
  return checkSocket(socket, call) &&
         call.check(platform::socketAddress(socket->descriptor.get(), remote, address),
                    "querying socket address failed");
}

}  // namespace

void closeQuietly(Socket* socket) {
  if (socket) closeSocket(socket);
}

}  // namespace zrt::net

using namespace zrt;
using namespace zrt::net;

Outcome Socket::accept(znetsocket* client, znetaddr* remote) {
  // Changes the descriptor's mode but not the `nonBlocking` field, from which acceptClient() gives
  // the client its mode. The outcome, error code included, is complete before the mode is
  // restored.
  WithoutBlocking scope(this);
  return reads.note(acceptClient(this, client, remote));
}

Outcome Socket::connect(const znetaddr& remote) {
  WithoutBlocking scope(this);
  // Noted for writing, because the system announces the end of a connection attempt as room to
  // write. AGAIN thus marks that lane as not ready.
  return writes.note(noteConnect(this, platform::connectSocket(descriptor.get(), remote)));
}

Outcome Socket::finishConnect() {
  int outcome;
  // `error` tells whether the query itself worked, and `outcome` how the connection went. The
  // latter is read only if the query succeeded.
  int error = platform::queryConnect(descriptor.get(), &outcome);
  return writes.note(noteConnect(this, error ? error : outcome));
}

// Sends at most kSendTurn bytes a call: of 5 MiB, the first call offers 1048576 bytes to the
// system, and the caller goes on from `offset` plus what was taken.
Outcome Socket::sendFile(int file, uint64 offset, size_t size) {
  WithoutBlocking scope(this);
  return writes.note(
      outcomeOf(platform::sendFile(descriptor.get(), file, offset, std::min(size, kSendTurn))));
}

znetsocket zrtNetSocketOpen(znetfamily family, znetsockettype type, uint32 flags) {
  // After this check `flags` is either 0 or the nonblocking flag, so it can serve as the bool that
  // newSocket() expects.
  if (!isInternetFamily(family) || (type != ZNET_SOCKET_STREAM && type != ZNET_SOCKET_DGRAM) ||
      flags > ZNET_SOCKET_NONBLOCK) {
    return fail(ZERR_ARGUMENT);
  }
  platform::Descriptor descriptor;
  if (int error = platform::openSocket(family, type, flags, &descriptor)) {
    return kNetErrors.failSystem(ZNET_ERROR_SOCKET_OPEN, "open", error, "opening socket failed");
  }
  return newSocket(std::move(descriptor), family, type, flags);
}

// The socket must not be used or closed again after a failure of the close itself, since
// closeSocket() has deleted it by then. Only a null socket is refused beforehand.
bool zrtNetSocketClose(znetsocket socket) {
  constexpr Call call{kNetErrors, ZNET_ERROR_SOCKET_CLOSE, "close"};
  return checkSocket(socket, call) && call.check(closeSocket(socket), "closing socket failed");
}

// Lends the descriptor, which the socket still owns and closes. Returns -1 with an error for a
// null socket.
intptr_t zrtNetSocketNative(znetsocket socket) {
  return checkSocket(socket, {kNetErrors, ZNET_ERROR_NATIVE, "native"}) ? socket->descriptor.get()
                                                                        : -1;
}

znetfamily zrtNetSocketFamily(znetsocket socket) {
  return checkSocket(socket, {kNetErrors, ZNET_ERROR_NATIVE, "family"}) ? socket->family
                                                                        : znetfamily{};
}

znetsockettype zrtNetSocketType(znetsocket socket) {
  return checkSocket(socket, {kNetErrors, ZNET_ERROR_NATIVE, "type"}) ? socket->type
                                                                      : znetsockettype{};
}

bool zrtNetSocketAvailable(znetsocket socket, size_t* size) {
  constexpr Call call{kNetErrors, ZNET_ERROR_SOCKET_READ, "available"};
  if (!size) return fail(ZERR_ARGUMENT);
  return checkSocket(socket, call) &&
         call.check(platform::readableBytes(socket->descriptor.get(), size),
                    "querying available socket data failed");
}

bool zrtNetSocketLocal(znetsocket socket, znetaddr* address) {
  return queryAddress(socket, address, false);
}

bool zrtNetSocketRemote(znetsocket socket, znetaddr* address) {
  return queryAddress(socket, address, true);
}

bool zrtNetSocketBind(znetsocket socket, const znetaddr* address) {
  constexpr Call call{kNetErrors, ZNET_ERROR_SOCKET_BIND, "bind"};
  // The order matters: checkFamily() reads the socket's family and so needs the null check before
  // it. It also refuses a null address, which makes the dereference below valid.
  return checkSocket(socket, call) && checkFamily(socket, address, call) &&
         call.check(platform::bindSocket(socket->descriptor.get(), *address),
                    "binding socket failed");
}

bool zrtNetSocketListen(znetsocket socket, int backlog) {
  constexpr Call call{kNetErrors, ZNET_ERROR_SOCKET_LISTEN, "listen"};
  if (!checkSocket(socket, call)) return false;
  if (!socket->isStream() || backlog <= 0) {
    return call.refuse("listen requires a stream socket and positive backlog");
  }
  return call.check(platform::listenOnSocket(socket->descriptor.get(), backlog),
                    "listening on socket failed");
}

znetresult zrtNetSocketAccept(znetsocket socket, znetsocket* client, znetaddr* remote) {
  constexpr Call call{kNetErrors, ZNET_ERROR_SOCKET_ACCEPT, "accept"};
  if (!client) return fail(ZERR_ARGUMENT).as(ZNET_RESULT_ERROR);
  if (!checkSocket(socket, call)) return ZNET_RESULT_ERROR;
  if (!socket->isStream()) {
    return call.refuse("accept requires a stream socket").as(ZNET_RESULT_ERROR);
  }
  // Unlike Socket::accept, this blocks if the socket does, and leaves the lane's readiness as it
  // is.
  return report(acceptClient(socket, client, remote), call, "accepting socket failed");
}

znetresult zrtNetSocketConnect(znetsocket socket, const znetaddr* remote) {
  constexpr Call call{kNetErrors, ZNET_ERROR_SOCKET_CONNECT, "connect"};
  if (!checkSocket(socket, call) || !checkFamily(socket, remote, call)) return ZNET_RESULT_ERROR;
  int error = platform::connectSocket(socket->descriptor.get(), *remote);
  // AGAIN leaves the connection pending, and zrtNetSocketFinishConnect is then the call that
  // learns how it ended.
  return report(noteConnect(socket, error), call, "connecting socket failed");
}

znetresult zrtNetSocketFinishConnect(znetsocket socket) {
  constexpr Call call{kNetErrors, ZNET_ERROR_SOCKET_CONNECT, "finish-connect"};
  if (!checkSocket(socket, call)) return ZNET_RESULT_ERROR;
  // Without a pending attempt there is no result to fetch. This is also what a second call gets
  // after the first one has reported success or failure.
  if (!socket->connectPending) {
    return call.refuse("socket has no pending connection").as(ZNET_RESULT_ERROR);
  }
  int outcome;
  // A failed query gets a message of its own, apart from that of a failed connection. Either one
  // ends the pending state unless the error means that the socket would block.
  if (int error = platform::queryConnect(socket->descriptor.get(), &outcome)) {
    return report(noteConnect(socket, error), call, "querying socket connection failed");
  }
  return report(noteConnect(socket, outcome), call, "socket connection failed");
}

bool zrtNetSocketShutdown(znetsocket socket, znetshutdown direction) {
  constexpr Call call{kNetErrors, ZNET_ERROR_SOCKET_SHUTDOWN, "shutdown"};
  if (!checkSocket(socket, call)) return false;
  // Relies on the directions being consecutive values between these two.
  if (direction < ZNET_SHUTDOWN_READ || direction > ZNET_SHUTDOWN_BOTH) return fail(ZERR_ARGUMENT);
  return call.check(platform::shutDownSocket(socket->descriptor.get(), direction),
                    "shutting down socket failed");
}
