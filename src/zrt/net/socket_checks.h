// What the public socket and port calls share: argument checks, and turning outcomes into errors.
#pragma once

#include <climits>

#include "zrt/net/error.h"
#include "zrt/net/socket.h"

namespace zrt::net {

// The most bytes that one call may be offered.
constexpr size_t kMaxTransfer = INT32_MAX;

constexpr bool isValidBuffer(const void* data, size_t size) {
  return data ? size <= kMaxTransfer : size == 0;
}

inline bool checkSocket(const Socket* socket, Call call) {
  return socket || call.refuse("invalid socket object");
}

// `message` is for a stream socket.
inline bool checkDatagramSocket(const Socket* socket, Call call, cstr message) {
  return checkSocket(socket, call) && (!socket->isStream() || call.refuse(message));
}

inline bool checkFamily(const Socket* socket, const znetaddr* address, Call call,
                        cstr message = "socket address family mismatch") {
  return (address && address->Family == socket->family) || call.refuse(message);
}

inline bool checkBuffer(const void* data, size_t size, Call call) {
  return isValidBuffer(data, size) || call.refuse("invalid socket buffer or size");
}

// For a control that goes with `size` bytes.
bool checkControl(Socket* socket, const znetdgramcontrol& control, size_t size, Call call);
// The same away from the socket, which has this family and these controls available.
bool checkControl(const znetdgramcontrol& control, znetfamily family, uint32 available, size_t size,
                  Call call);

// Socket::setOption with the error of zrtNetSocketSet.
bool setNativeOption(const Socket* socket, platform::SocketOption option, int value);

// Sets the error for ERROR.
inline znetresult report(const Outcome& outcome, Call call, cstr message) {
  call.check(outcome.systemCode, message);
  return outcome.result;
}

// Checks a required count, and gives it the value that it keeps after a failure.
inline bool resetCount(size_t* count) {
  if (!count) return fail(ZERR_ARGUMENT);
  *count = 0;
  return true;
}

}  // namespace zrt::net
