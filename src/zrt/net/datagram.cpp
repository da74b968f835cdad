// Metadata, controls, batches and multicast of datagram sockets.
#include <algorithm>
#include <cstring>

#include "zrt/net/socket_checks.h"

namespace zrt::net {
namespace {

using platform::SocketOption;

constexpr uint32 kAllMeta = 0x1f, kAllControls = 0x1f;
constexpr size_t kMaxSegments = 64;
constexpr cstr kMetaNeedsDatagrams = "datagram metadata requires a datagram socket";
constexpr Call kQueryMeta{kNetErrors, ZNET_ERROR_SOCKET_OPTION, "query-datagram-metadata"};

// Which option delivers which facts.
constexpr struct {
  SocketOption option;
  uint32 flags;
} kMetaOptions[] = {
    {SocketOption::kReceivePacketInfo, ZNET_DGRAM_META_DESTINATION | ZNET_DGRAM_META_INTERFACE},
    {SocketOption::kReceiveHopLimit, ZNET_DGRAM_META_HOP_LIMIT},
    {SocketOption::kReceiveTrafficClass, ZNET_DGRAM_META_TRAFFIC_CLASS},
    {SocketOption::kReceiveSegments, ZNET_DGRAM_META_SEGMENT_SIZE},
};

bool offers(const Socket* socket, SocketOption option) {
  int value;
  return socket->getOption(option, &value) == 0;
}

bool isByte(int value) { return value >= 0 && value <= UINT8_MAX; }

// A batch that stops at a full or empty socket has succeeded if it got anywhere.
znetresult endOfBatch(znetresult last, size_t done) {
  return last == ZNET_RESULT_AGAIN && done != 0 ? ZNET_RESULT_OK : last;
}

bool checkReceiveBatch(Socket* socket, znetdgramrecv* items, size_t count, Call call) {
  if (!checkSocket(socket, call)) return false;
  if (count > ZNET_DGRAM_BATCH_MAX || (count && !items)) {
    return call.refuse("invalid datagram receive batch");
  }
  for (const znetdgramrecv& item : std::span(items, count)) {
    if (!checkBuffer(item.Data, item.Capacity, call)) return false;
  }
  for (znetdgramrecv& item : std::span(items, count)) {
    item = {.Data = item.Data, .Capacity = item.Capacity, .Result = ZNET_RESULT_AGAIN};
  }
  return checkDatagramSocket(socket, call, "recv-batch requires a datagram socket");
}

bool checkSendBatch(Socket* socket, const znetdgramsend* items, size_t count, Call call) {
  if (!checkDatagramSocket(socket, call, "send-batch requires a datagram socket")) return false;
  if (count > ZNET_DGRAM_BATCH_MAX || (count && !items)) {
    return call.refuse("invalid datagram send batch");
  }
  return std::all_of(items, items + count, [&](const znetdgramsend& item) {
    return checkBuffer(item.Data, item.Size, call) &&
           (!item.Remote || checkFamily(socket, item.Remote, call));
  });
}

bool setMembership(Socket* socket, const znetaddr* group, const znetaddr* interface, bool member) {
  Call call{kNetErrors, ZNET_ERROR_SOCKET_OPTION, member ? "join-multicast" : "leave-multicast"};
  if (!checkDatagramSocket(socket, call, "multicast membership requires a datagram socket")) {
    return false;
  }
  if (!group || group->Family != socket->family || !zrtNetAddrIsMulticast(group) ||
      (interface && interface->Family != socket->family)) {
    return call.refuse("invalid multicast group or interface");
  }
  return call.check(platform::setMembership(socket->descriptor.get(), *group,
                                            interface ? *interface : znetaddr{}, member),
                    member ? "joining multicast group failed" : "leaving multicast group failed");
}

}  // namespace

bool checkControl(Socket* socket, const znetdgramcontrol& control, size_t size, Call call) {
  // Only segments can be missing, and asking about them costs a system call.
  bool segments = control.Flags & ZNET_DGRAM_CONTROL_SEGMENT_SIZE;
  uint32 available = segments ? zrtNetSocketDgramControlAvailable(socket) : kAllControls;
  return checkControl(control, socket->family, available, size, call);
}

bool checkControl(const znetdgramcontrol& control, znetfamily family, uint32 available, size_t size,
                  Call call) {
  uint32 flags = control.Flags;
  if (flags > kAllControls) return call.refuse("unknown datagram control flag");
  const znetaddr& source = control.Source;
  if ((flags & ZNET_DGRAM_CONTROL_SOURCE) &&
      (source.Family != family || source.Port != 0 || zrtNetAddrIsUnspecified(&source))) {
    return call.refuse("datagram source address, family or port is invalid");
  }
  if ((flags & ZNET_DGRAM_CONTROL_HOP_LIMIT) && !isByte(control.HopLimit)) {
    return call.fail(ZERR_RANGE, "datagram hop limit is out of range");
  }
  if ((flags & ZNET_DGRAM_CONTROL_TRAFFIC_CLASS) && !isByte(control.TrafficClass)) {
    return call.fail(ZERR_RANGE, "datagram traffic class is out of range");
  }
  if (!(flags & ZNET_DGRAM_CONTROL_SEGMENT_SIZE)) return true;
  if (control.SegmentSize > UINT16_MAX || size == 0 || size > control.SegmentSize * kMaxSegments) {
    return call.fail(ZERR_RANGE, "datagram segmentation size or segment count is out of range");
  }
  return (available & ZNET_DGRAM_CONTROL_SEGMENT_SIZE) ||
         call.fail(ZERR_UNSUPPORTED, "requested datagram control is unavailable");
}

}  // namespace zrt::net

using namespace zrt;
using namespace zrt::net;

uint32 zrtNetSocketDgramMetaAvailable(znetsocket socket) {
  if (!checkDatagramSocket(socket, kQueryMeta, kMetaNeedsDatagrams)) return 0;
  uint32 available = 0;
  for (auto [option, flags] : kMetaOptions) {
    if (offers(socket, option)) available |= flags;
  }
  return available;
}

uint32 zrtNetSocketDgramMetaEnabled(znetsocket socket) {
  return checkDatagramSocket(socket, kQueryMeta, kMetaNeedsDatagrams) ? socket->metaEnabled : 0;
}

bool zrtNetSocketDgramMetaSet(znetsocket socket, uint32 wanted) {
  constexpr Call call{kNetErrors, ZNET_ERROR_SOCKET_OPTION, "set-datagram-metadata"};
  if (!checkDatagramSocket(socket, call, kMetaNeedsDatagrams)) return false;
  if (wanted > kAllMeta) return call.refuse("unknown datagram metadata flag");
  if (wanted & ~zrtNetSocketDgramMetaAvailable(socket)) {
    return call.fail(ZERR_UNSUPPORTED, "requested datagram metadata is unavailable");
  }
  for (auto [option, flags] : kMetaOptions) {
    if (!((wanted | socket->metaEnabled) & flags)) continue;
    if (!setNativeOption(socket, option, (wanted & flags) != 0)) return false;
    socket->metaEnabled = (socket->metaEnabled & ~flags) | (wanted & flags);
  }
  return true;
}

uint32 zrtNetSocketDgramControlAvailable(znetsocket socket) {
  constexpr Call call{kNetErrors, ZNET_ERROR_SOCKET_OPTION, "query-datagram-control"};
  if (!checkDatagramSocket(socket, call, "datagram control requires a datagram socket")) return 0;
  return offers(socket, SocketOption::kSendSegments)
             ? kAllControls
             : kAllControls & ~ZNET_DGRAM_CONTROL_SEGMENT_SIZE;
}

uint32 zrtNetSocketDgramCapabilities(znetsocket socket) {
  constexpr Call call{kNetErrors, ZNET_ERROR_SOCKET_OPTION, "query-datagram-capabilities"};
  if (!checkDatagramSocket(socket, call, "datagram capabilities require a datagram socket")) {
    return 0;
  }
  uint32 capabilities =
      ZNET_DGRAM_CAP_PATH_MTU_MODE | ZNET_DGRAM_CAP_PATH_MTU_QUERY | ZNET_DGRAM_CAP_ERROR_QUEUE;
  if (offers(socket, SocketOption::kSendSegments)) capabilities |= ZNET_DGRAM_CAP_SEGMENT_SEND;
  if (offers(socket, SocketOption::kReceiveSegments)) {
    capabilities |= ZNET_DGRAM_CAP_SEGMENT_RECEIVE;
  }
  return capabilities;
}

znetresult zrtNetSocketRecvBatch(znetsocket socket, znetdgramrecv* items, size_t capacity,
                                 size_t* received) {
  constexpr Call call{kNetErrors, ZNET_ERROR_SOCKET_READ, "recv-batch"};
  if (!resetCount(received) || !checkReceiveBatch(socket, items, capacity, call)) {
    return ZNET_RESULT_ERROR;
  }
  if (!socket->nonBlocking) capacity = std::min<size_t>(capacity, 1);
  for (znetdgramrecv& item : std::span(items, capacity)) {
    item.Result =
        zrtNetSocketRecvMsg(socket, item.Data, item.Capacity, &item.Size, &item.Remote, &item.Meta);
    if (item.Result != ZNET_RESULT_OK && item.Result != ZNET_RESULT_TRUNCATED) {
      return endOfBatch(item.Result, *received);
    }
    ++*received;
  }
  return ZNET_RESULT_OK;
}

znetresult zrtNetSocketSendBatch(znetsocket socket, const znetdgramsend* items, size_t count,
                                 size_t* sent) {
  constexpr Call call{kNetErrors, ZNET_ERROR_SOCKET_WRITE, "send-batch"};
  if (!resetCount(sent) || !checkSendBatch(socket, items, count, call)) return ZNET_RESULT_ERROR;
  for (const znetdgramsend& item : std::span(items, count)) {
    size_t size;
    znetresult result = item.Remote
                            ? zrtNetSocketSendTo(socket, item.Data, item.Size, &size, item.Remote)
                            : zrtNetSocketSend(socket, item.Data, item.Size, &size);
    if (result != ZNET_RESULT_OK) return endOfBatch(result, *sent);
    if (size != item.Size) {
      return call.fail(ZERR_IO, "datagram batch item was only partially sent")
          .as(ZNET_RESULT_ERROR);
    }
    ++*sent;
  }
  return ZNET_RESULT_OK;
}

znetresult zrtNetSocketDgramRecvError(znetsocket socket, void* data, size_t size, size_t* received,
                                      znetdgramerror* error) {
  constexpr Call call{kNetErrors, ZNET_ERROR_SOCKET_DGRAM_ERROR, "receive-datagram-error"};
  if (error) *error = {};
  if (!resetCount(received) || !error) return fail(ZERR_ARGUMENT).as(ZNET_RESULT_ERROR);
  if (!checkSocket(socket, call) || !checkBuffer(data, size, call) ||
      !checkDatagramSocket(socket, call, "datagram error queue requires a datagram socket")) {
    return ZNET_RESULT_ERROR;
  }
  Outcome outcome = outcomeOf(platform::receiveDatagramError(
      socket->descriptor.get(), {static_cast<bytes>(data), size}, error));
  *received = outcome.bytes;
  return report(outcome, call, "receiving datagram error failed");
}

bool zrtNetSocketMulticastJoin(znetsocket socket, const znetaddr* group,
                               const znetaddr* interface) {
  return setMembership(socket, group, interface, true);
}

bool zrtNetSocketMulticastLeave(znetsocket socket, const znetaddr* group,
                                const znetaddr* interface) {
  return setMembership(socket, group, interface, false);
}

bool zrtNetSocketMulticastLoop(znetsocket socket, bool enabled) {
  constexpr Call call{kNetErrors, ZNET_ERROR_SOCKET_OPTION, "set-multicast-loop"};
  return checkDatagramSocket(socket, call, "multicast loop requires a datagram socket") &&
         call.check(socket->setOption(SocketOption::kMulticastLoop, enabled),
                    "setting multicast loop failed");
}

bool zrtNetSocketMulticastHopLimit(znetsocket socket, int limit) {
  constexpr Call call{kNetErrors, ZNET_ERROR_SOCKET_OPTION, "set-multicast-hop-limit"};
  if (!checkDatagramSocket(socket, call, "multicast hop limit requires a datagram socket")) {
    return false;
  }
  if (!isByte(limit)) return call.fail(ZERR_RANGE, "multicast hop limit is out of range");
  return call.check(socket->setOption(SocketOption::kMulticastHopLimit, limit),
                    "setting multicast hop limit failed");
}

bool zrtNetSocketMulticastInterface(znetsocket socket, const znetaddr* interface) {
  constexpr Call call{kNetErrors, ZNET_ERROR_SOCKET_OPTION, "set-multicast-interface"};
  if (!checkDatagramSocket(socket, call, "multicast interface requires a datagram socket")) {
    return false;
  }
  int value = 0;
  if (interface) {
    if (!checkFamily(socket, interface, call,
                     "multicast interface family does not match the socket")) {
      return false;
    }
    value = interface->Scope;
    if (socket->family == ZNET_FAMILY_IPV4) std::memcpy(&value, interface->Address, sizeof value);
  }
  return call.check(socket->setOption(SocketOption::kMulticastInterface, value),
                    "setting multicast interface failed");
}
