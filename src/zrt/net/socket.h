// The socket object, and its unchecked calls.
//
// The calls here trust their arguments, set no error and never block. They are for the thread that
// owns the socket's proactor, whose knowledge of the socket's readiness they keep up to date.
#pragma once

#include <span>

#include "platform/socket.h"
#include "platform/system_error.h"
#include "zrt/core/linked_list.h"
#include "zrt/core/owned.h"
#include "zrt/net/operation.h"
#include "zrt/net_dgram.h"

namespace zrt::net {

class Proactor;

// The most that one send hands to the system, so that a fast peer can't keep the thread to itself.
constexpr size_t kSendTurn = 1024 * 1024;

// One direction of a socket. Not ready means that the system will announce it when that changes.
struct Lane {
  Outcome note(Outcome outcome) {
    if (outcome.result == ZNET_RESULT_AGAIN) ready = false;
    return outcome;
  }

  bool ready = true;
  OperationList waiting;
};

}  // namespace zrt::net

struct znetsocketobject {
  bool isStream() const { return type == ZNET_SOCKET_STREAM; }

  // One system call each. AGAIN: wait for the socket. A send may take only some of the bytes.
  zrt::net::Outcome receive(std::span<const znetwspan> spans, znetaddr* remote = nullptr,
                            znetdgrammeta* meta = nullptr);
  zrt::net::Outcome send(std::span<const znetspan> spans, const znetaddr* remote = nullptr,
                         const znetdgramcontrol* control = nullptr);
  // For datagram sockets, and 1 to ZNET_DGRAM_BATCH_MAX items.
  zrt::net::BatchOutcome receiveBatch(std::span<znetdgramrecv> items);
  zrt::net::BatchOutcome sendBatch(std::span<const znetdgramsend> items);
  zrt::net::Outcome receiveError(znetwspan room, znetdgramerror* error);
  // For a stream whose next send follows at once, and may share a packet with this one.
  zrt::net::Outcome sendMore(std::span<const znetspan> spans);
  // OK without bytes: the file ends before `offset`.
  zrt::net::Outcome sendFile(int file, uint64 offset, size_t size);
  // The client blocks if this socket does.
  zrt::net::Outcome accept(znetsocket* client, znetaddr* remote);
  zrt::net::Outcome connect(const znetaddr& remote);
  zrt::net::Outcome finishConnect();

  // Both return an error code.
  int setOption(zrt::platform::SocketOption option, int value) const {
    return zrt::platform::setOption(descriptor.get(), family, option, value);
  }
  int getOption(zrt::platform::SocketOption option, int* value) const {
    return zrt::platform::getOption(descriptor.get(), family, option, value);
  }

  zrt::platform::Descriptor descriptor;
  znetfamily family;
  znetsockettype type;
  bool nonBlocking;
  bool exclusiveAddress = false;
  bool connectPending = false;
  bool errorsEnabled = false;
  bool shared = false;  // Other proactors wait for clients of the same listening socket.
  uint32 metaEnabled = 0;

  // Set by the first operation that is submitted for the socket.
  zrt::net::Proactor* proactor = nullptr;
  zrt::net::Lane reads, writes;
  zrt::net::Lane errors;  // Of the error queue.
  // A read that leaves room in its buffer has emptied the socket, which saves the call that would
  // find that out. Not so once a hang-up, an error or urgent data waits behind the bytes: nothing
  // would announce those again.
  bool shortReadDrains = true;
  // Whether the system is to announce room to write. To a datagram socket it would do so after
  // every send, at the cost of a poll, so there it is asked only while an operation waits for room.
  bool hearsOfRoom = false;
  znetsocket nextAbandoned = nullptr;
};

namespace zrt::net {

using Socket = znetsocketobject;

// Closes a socket and leaves the current error as it is. Null is ignored.
void closeQuietly(Socket* socket);

using SocketPtr = Handle<Socket, closeQuietly>;

inline Outcome outcomeOf(platform::Transfer transfer) {
  if (platform::wouldBlock(transfer.error)) return {ZNET_RESULT_AGAIN};
  if (transfer.error) return {ZNET_RESULT_ERROR, transfer.error};
  return {transfer.truncated ? ZNET_RESULT_TRUNCATED : ZNET_RESULT_OK, 0, transfer.bytes};
}

template <class Span>
size_t totalSize(std::span<Span> spans) {
  size_t total = 0;
  for (const Span& span : spans) total += span.Size;
  return total;
}

}  // namespace zrt::net
