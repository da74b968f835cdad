/*
 * Sets and reads socket options for the public calls, driven by one table. findOption() checks the
 * socket, the name and the kind of socket, and yields the table row. The setter then treats the
 * options with rules of their own by name and sends the others through a common range check to the
 * system. Nonblocking mode and the exclusive address are kept in the socket object, and the getter
 * answers them from there.
 */
#include <utility>

#include "zrt/net/socket_checks.h"

namespace zrt::net {
namespace {

using platform::SocketOption;

constexpr Call kSet{kNetErrors, ZNET_ERROR_SOCKET_OPTION, "set-option"};
constexpr Call kGet{kNetErrors, ZNET_ERROR_SOCKET_OPTION, "get-option"};

enum Value { kSwitch, kNumber };
enum Need { kAnySocket, kStream, kDatagram, kIPv6 };

struct Option {
  SocketOption native;
  Value value;
  Need need = kAnySocket;
  // The message for a socket that doesn't meet `need`, so a row with a need has to have one.
  cstr unmet = nullptr;
};

// By znetoption, from 1. Rows without a native option are handled by name.
using enum SocketOption;
// The position is the key: option n is row n - 1, so a new option has to go where its number puts
// it.
constexpr Option kOptions[] = {
    {{}, kSwitch},
    {kReuseAddress, kSwitch},
    {kReusePort, kSwitch},
    {{}, kSwitch},
    {kNoDelay, kSwitch, kStream, "no-delay requires a stream socket"},
    {kKeepAlive, kSwitch, kStream, "keep-alive requires a stream socket"},
    {kBroadcast, kSwitch, kDatagram, "broadcast requires a datagram socket"},
    {kIPv6Only, kSwitch, kIPv6, "IPv6-only option requires an IPv6 socket"},
    {kReceiveBuffer, kNumber},
    {kSendBuffer, kNumber},
    {kLinger, kNumber, kStream, "linger requires a stream socket"},
    {kHopLimit, kNumber},
    {kTrafficClass, kNumber},
    {kPathMtuMode, kNumber},
    {kPathMtu, kNumber},
    {kReceiveErrors, kSwitch, kDatagram, "datagram errors require a datagram socket"},
    {kError, kNumber},
};
// Compares the count but not the order, so two swapped rows would still compile.
static_assert(std::size(kOptions) == ZNET_OPTION_ERROR);

bool meets(const Socket* socket, Need need) {
  if (need == kIPv6) return socket->family == ZNET_FAMILY_IPV6;
  // For kStream both sides are true with a stream socket; for kDatagram both are false with a
  // datagram socket.
  return need == kAnySocket || socket->isStream() == (need == kStream);
}

const Option* findOption(const Socket* socket, znetoption name, Call call) {
  if (!checkSocket(socket, call)) return nullptr;
  // Has to precede the table access, as callers may pass numbers that are no option at all.
  if (name < ZNET_OPTION_NONBLOCK || name > ZNET_OPTION_ERROR) {
    return call.refuse("unknown socket option");
  }
  const Option* option = &kOptions[name - 1];
  if (!meets(socket, option->need)) return call.refuse(option->unmet);
  return option;
}

}  // namespace

bool setNativeOption(const Socket* socket, SocketOption option, int value) {
  return kSet.check(socket->setOption(option, value), "setting socket option failed");
}

}  // namespace zrt::net

using namespace zrt;
using namespace zrt::net;

bool zrtNetSocketSet(znetsocket socket, znetoption name, int64 value) {
  const Option* option = findOption(socket, name, kSet);
  if (!option) return false;
  // Done before the range check, so that a switch takes any nonzero value: 1 << 40 doesn't fit an
  // int32 but arrives there as 1.
  if (option->value == kSwitch) value = value != 0;
  switch (name) {
    case ZNET_OPTION_NONBLOCK:
      if (int error = platform::setNonBlocking(socket->descriptor.get(), value)) {
        return kSet.failSystem(error, "setting nonblocking mode failed");
      }
      // Stored after the system has agreed, because WithoutBlocking and accepted clients go by
      // this field.
      socket->nonBlocking = value;
      return true;
    case ZNET_OPTION_EXCLUSIVE_ADDRESS:
      // An address is exclusive anyway. For TCP, reuse leaves it so and lets a server restart at
      // once.
      if (value && socket->isStream() && !setNativeOption(socket, kReuseAddress, 1)) return false;
      socket->exclusiveAddress = value;
      return true;
    case ZNET_OPTION_DGRAM_ERRORS:
      if (!setNativeOption(socket, kReceiveErrors, value)) return false;
      socket->errorsEnabled = value;
      return true;
    case ZNET_OPTION_LINGER:
      if (value > UINT16_MAX) return kSet.fail(ZERR_RANGE, "linger value is out of range");
      // Every negative value becomes -1, so -9 reads back as -1. With the upper bound above, the
      // value fits an int without the common check below.
      return kSet.check(socket->setOption(kLinger, value < 0 ? -1 : value),
                        "setting linger failed");
    case ZNET_OPTION_PATH_MTU_MODE:
      if (value < ZNET_PMTU_SYSTEM || value > ZNET_PMTU_PROBE) {
        return kSet.refuse("invalid path MTU mode");
      }
      break;
    case ZNET_OPTION_PATH_MTU:
      return kSet.refuse("path MTU is a read-only option");
    case ZNET_OPTION_ERROR:
      return kSet.refuse("socket error is a read-only option");
    default:
      break;
  }
  // The system takes an int, and a larger value would be cut off silently. 1 << 31 is the first
  // positive one to be refused.
  if (!std::in_range<int32>(value)) {
    return kSet.fail(ZERR_RANGE, "socket option value is out of range");
  }
  return setNativeOption(socket, option->native, value);
}

// Writes `value` only on success.
bool zrtNetSocketGet(znetsocket socket, znetoption name, int64* value) {
  if (!value) return fail(ZERR_ARGUMENT);
  const Option* option = findOption(socket, name, kGet);
  if (!option) return false;
  // Filled by one of the branches below. The third fills it inside its condition, so the last one
  // can already test what the system returned.
  int result;
  if (name == ZNET_OPTION_NONBLOCK) {
    result = socket->nonBlocking;
  } else if (name == ZNET_OPTION_EXCLUSIVE_ADDRESS) {
    result = socket->exclusiveAddress;
  } else if (int error = socket->getOption(option->native, &result)) {
    return kGet.failSystem(error, name == ZNET_OPTION_LINGER ? "querying linger failed"
                                                             : "querying socket option failed");
  } else if (name == ZNET_OPTION_PATH_MTU_MODE && result < 0) {
    return kGet.fail(ZERR_VALUE, "platform returned an unknown path MTU mode");
  }
  *value = result;
  return true;
}
