// Sending and receiving, and the control messages that travel with datagrams.
#include <netinet/in.h>
#include <netinet/udp.h>
#include <sys/sendfile.h>
#include <sys/socket.h>
#include <sys/syscall.h>

// This one needs the others first.
#include <linux/errqueue.h>

#include <cstring>

#include "platform/posix.h"
#include "platform/sanitizer.h"
#include "platform/socket.h"
#include "platform/socket_address.h"
#include "platform/system_error.h"

namespace zrt::platform {
namespace {

// Sending needs at most 160 bytes on a 64-bit system: 40 for an IPv6 packet info, 4 times 24 for
// the hop limit and traffic class in both forms, and 24 for the segment size. appendEntry checks
// no bound, so a new kind of entry has to fit in the rest.
constexpr size_t kControlSize = 256;
constexpr bool kSanitized = IF_ADDRESS_SANITIZER(true ||) IF_THREAD_SANITIZER(true ||) false;

Transfer transfer(auto&& call) {
  // A result of 0 is a success, so the end of a stream shows as no error and 0 bytes.
  ssize_t result = retry(call);
  return result < 0 ? Transfer{errno} : Transfer{0, static_cast<size_t>(result)};
}

// recv or send, given by name and by number. They are most of a server's work. In a virtual machine
// whose system calls empty the processor's caches for addresses, each return and each further page
// of code is slow behind one, so the C library's wrappers add about 3% to a request. The sanitizers
// see only those.
inline Transfer transferDirectly(auto wrapper, long number, int socket, auto span, int flags) {
  if (kSanitized) return transfer([&] { return wrapper(socket, span.Data, span.Size, flags); });
  long result;
  do {
    // recvfrom and sendto take an address and its size beyond what recv and send do; zeros make
    // them the same. Constraints have no letters for these three registers, hence the variables.
    register long fourth asm("r10") = flags, address asm("r8") = 0, addressSize asm("r9") = 0;
    // The instruction itself overwrites rcx and r11. "memory" is there because the kernel reads or
    // writes the span's bytes, which the compiler can't see.
    asm volatile("syscall"
                 : "=a"(result)
                 : "a"(number), "D"(socket), "S"(span.Data), "d"(span.Size), "r"(fourth),
                   "r"(address), "r"(addressSize)
                 : "rcx", "r11", "memory");
  } while (result == -EINTR);
  // The bare call leaves errno alone and returns the error negated: -11 becomes the error 11,
  // EAGAIN.
  return result < 0 ? Transfer{static_cast<int>(-result)}
                    : Transfer{0, static_cast<size_t>(result)};
}

int flagsFor(Blocking blocking) {
  // Without MSG_NOSIGNAL, sending on a connection that the peer has closed would raise SIGPIPE.
  // MSG_DONTWAIT holds for the one call, whatever mode the socket is in.
  return MSG_NOSIGNAL | (blocking == Blocking::kNever ? MSG_DONTWAIT : 0);
}

template <class Span>
msghdr messageOf(std::span<const Span> spans) {
  // The spans are passed as the system's own list without a copy, so they must have its layout and
  // outlive the call. The cast drops a const that msghdr has no way to express.
  static_assert(sizeof(Span) == sizeof(iovec) && offsetof(Span, Size) == offsetof(iovec, iov_len));
  return {.msg_iov = reinterpret_cast<iovec*>(const_cast<Span*>(spans.data())),
          .msg_iovlen = spans.size()};
}

// False for another kind of entry, and for one that was cut short.
template <class T>
bool readEntry(const cmsghdr* entry, int level, int type, T* value) {
  // cmsg_len counts the header and the data but no padding: an int needs 16 + 4 = 20 on a 64-bit
  // system. A longer entry passes, and its first sizeof(T) bytes are used.
  if (entry->cmsg_level != level || entry->cmsg_type != type ||
      entry->cmsg_len < CMSG_LEN(sizeof(T))) {
    return false;
  }
  // The data may not be aligned for T, so it is copied out.
  std::memcpy(value, CMSG_DATA(entry), sizeof(T));
  return true;
}

// Takes one entry into at most one kind of field. Entries of an unknown kind, and those not in
// `wanted`, leave `meta` as it was.
void decodeEntry(const cmsghdr* entry, uint32 wanted, znetdgrammeta* meta) {
  // Flag and value are set together, so a 0 in a flagged field is a real 0, and one without its
  // flag means nothing was reported.
  auto found = [&](uint32 flag, auto* field, auto value) {
    if (!(wanted & flag)) return;
    meta->Flags |= flag;
    *field = value;
  };
  auto arrived = [&](znetaddr destination, const auto& address, uint32 interface) {
    std::memcpy(destination.Address, &address, sizeof address);
    found(ZNET_DGRAM_META_DESTINATION, &meta->Destination, destination);
    found(ZNET_DGRAM_META_INTERFACE, &meta->Interface, interface);
  };
  in_pktinfo v4;
  in6_pktinfo v6;
  int number;
  // The system hands over an IPv4 traffic class as one byte and the other numbers here as an int.
  // Read as an int, its length of 17 would fall short of 20 and readEntry would refuse it.
  uint8 byte;
  if (readEntry(entry, IPPROTO_IP, IP_PKTINFO, &v4)) {
    arrived({ZNET_FAMILY_IPV4}, v4.ipi_addr, v4.ipi_ifindex);
  } else if (readEntry(entry, IPPROTO_IPV6, IPV6_PKTINFO, &v6)) {
    // The interface serves as the scope too, since a link-local address means nothing without one.
    arrived({ZNET_FAMILY_IPV6, 0, v6.ipi6_ifindex}, v6.ipi6_addr, v6.ipi6_ifindex);
  } else if (readEntry(entry, IPPROTO_IP, IP_TTL, &number) ||
             readEntry(entry, IPPROTO_IPV6, IPV6_HOPLIMIT, &number)) {
    found(ZNET_DGRAM_META_HOP_LIMIT, &meta->HopLimit, number);
  } else if (readEntry(entry, IPPROTO_IP, IP_TOS, &byte)) {
    found(ZNET_DGRAM_META_TRAFFIC_CLASS, &meta->TrafficClass, byte);
  } else if (readEntry(entry, IPPROTO_IPV6, IPV6_TCLASS, &number)) {
    found(ZNET_DGRAM_META_TRAFFIC_CLASS, &meta->TrafficClass, number);
  } else if (readEntry(entry, IPPROTO_UDP, UDP_GRO, &number) && number != 0) {
    // The system has joined several datagrams of this size, the last perhaps shorter: 3000 bytes
    // with a size of 1200 are 1200, 1200 and 600.
    found(ZNET_DGRAM_META_SEGMENT_SIZE, &meta->SegmentSize, number);
  }
}

// What the system fills in beside the bytes of a datagram.
class Envelope {
 public:
  // The message points into this object, which must therefore stay in place until the message is
  // decoded. A receive overwrites the two lengths, so each needs a fresh message.
  msghdr around(std::span<const znetwspan> spans) {
    msghdr message = messageOf(spans);
    // If the system gives no sender, fromNative finds this family and returns zeros instead of
    // reading what was on the stack.
    sender_.sin6_family = AF_UNSPEC;
    message.msg_name = &sender_;
    message.msg_namelen = sizeof sender_;
    message.msg_control = entries_;
    message.msg_controllen = sizeof entries_;
    return message;
  }

 private:
  // The larger of the two forms, so it has room for an IPv4 sender as well.
  sockaddr_in6 sender_;
  alignas(cmsghdr) char entries_[kControlSize];
};

znetdgrammeta decodeMeta(msghdr* message, uint32 wanted) {
  znetdgrammeta meta = {};
  // Some entries didn't fit in the buffer. Those that did are still decoded, and add their flags
  // to this one.
  if (message->msg_flags & MSG_CTRUNC) meta.Flags = ZNET_DGRAM_META_TRUNCATED;
  for (cmsghdr* entry = CMSG_FIRSTHDR(message); entry; entry = CMSG_NXTHDR(message, entry)) {
    decodeEntry(entry, wanted, &meta);
  }
  return meta;
}

// The offender's address follows the report, in as many bytes as the socket's family needs.
template <class Address>
struct ErrorEntry {
  sock_extended_err report;
  Address offender;
};

void decodeError(const sock_extended_err& report, const void* offender, znetdgramerror* error) {
  static_assert(ZNET_DGRAM_ERROR_LOCAL == SO_EE_ORIGIN_LOCAL &&
                ZNET_DGRAM_ERROR_ICMP == SO_EE_ORIGIN_ICMP &&
                ZNET_DGRAM_ERROR_ICMP6 == SO_EE_ORIGIN_ICMP6);
  // The numbers match up to this origin. A later one, such as that of timestamps, leaves Origin as
  // the caller set it.
  if (report.ee_origin <= SO_EE_ORIGIN_ICMP6) {
    error->Origin = static_cast<znetdgramerrororigin>(report.ee_origin);
  }
  // The datagram was larger than the path allows, and ee_info holds the size that would pass: 1400
  // there gives a PathMtu of 1400. errorKind has no case for this code and would call it ZERR_IO.
  bool tooLarge = report.ee_errno == EMSGSIZE;
  error->Kind = tooLarge ? ZERR_RANGE : errorKind(report.ee_errno);
  error->SystemCode = report.ee_errno;
  error->Type = report.ee_type;
  error->Code = report.ee_code;
  error->Info = report.ee_info;
  error->Data = report.ee_data;
  error->PathMtu = tooLarge ? report.ee_info : 0;
  // An offender that the system doesn't know has no internet family and comes out as zeros, by
  // which receiveDatagramError leaves its flag off.
  error->Offender = fromNative(offender);
}

BatchTransfer transferBatch(auto&& call) {
  // The batch calls return a number of messages, so what transfer() calls bytes is a count here.
  Transfer result = transfer(call);
  return {result.error, result.bytes};
}

// msg_controllen is both the length so far and the place of the next entry. It must start at 0, as
// messageOf leaves it, with msg_control already set.
void appendEntry(msghdr* message, int level, int type, const auto& value) {
  auto* entry = reinterpret_cast<cmsghdr*>(static_cast<char*>(message->msg_control) +
                                           message->msg_controllen);
  // Clears the padding too, so that no stray bytes of the stack go along.
  std::memset(entry, 0, CMSG_SPACE(sizeof value));
  *entry = {CMSG_LEN(sizeof value), level, type};
  std::memcpy(CMSG_DATA(entry), &value, sizeof value);
  // CMSG_SPACE includes the padding that aligns the next entry, and CMSG_LEN doesn't: for an int,
  // 24 against 20.
  message->msg_controllen += CMSG_SPACE(sizeof value);
}

// `family` is that of the socket, not of the peer. A source and an interface share a single entry,
// so either flag calls for it.
void encodeControl(const znetdgramcontrol& control, znetfamily family, msghdr* message) {
  bool v6 = family == ZNET_FAMILY_IPV6;
  if (control.Flags & (ZNET_DGRAM_CONTROL_SOURCE | ZNET_DGRAM_CONTROL_INTERFACE)) {
    // With only an interface given, the zero address leaves the choice of source to the system.
    znetaddr source = control.Flags & ZNET_DGRAM_CONTROL_SOURCE ? control.Source : znetaddr{};
    bool named = control.Flags & ZNET_DGRAM_CONTROL_INTERFACE;
    if (v6) {
      // An interface that is named outright wins over the scope of the source.
      in6_pktinfo info{.ipi6_ifindex = named ? control.Interface : source.Scope};
      std::memcpy(&info.ipi6_addr, source.Address, sizeof(in6_addr));
      appendEntry(message, IPPROTO_IPV6, IPV6_PKTINFO, info);
    } else {
      in_pktinfo info{.ipi_ifindex = named ? static_cast<int>(control.Interface) : 0};
      // On sending, the system takes the source from ipi_spec_dst; ipi_addr matters only on
      // receipt.
      std::memcpy(&info.ipi_spec_dst, source.Address, sizeof(in_addr));
      appendEntry(message, IPPROTO_IP, IP_PKTINFO, info);
    }
  }
  // An IPv6 socket may be sending to an IPv4 peer, so it gets both forms; the system uses one.
  auto appendNumber = [&](uint32 flag, int v4Type, int v6Type, int value) {
    if (!(control.Flags & flag)) return;
    appendEntry(message, IPPROTO_IP, v4Type, value);
    if (v6) appendEntry(message, IPPROTO_IPV6, v6Type, value);
  };
  appendNumber(ZNET_DGRAM_CONTROL_HOP_LIMIT, IP_TTL, IPV6_HOPLIMIT, control.HopLimit);
  appendNumber(ZNET_DGRAM_CONTROL_TRAFFIC_CLASS, IP_TOS, IPV6_TCLASS, control.TrafficClass);
  if (control.Flags & ZNET_DGRAM_CONTROL_SEGMENT_SIZE) {
    // The system accepts this entry only with a 16-bit value; an int would make the send fail.
    appendEntry(message, IPPROTO_UDP, UDP_SEGMENT, static_cast<uint16>(control.SegmentSize));
  }
}

}  // namespace

// For a single span the plain calls spare the system copying a header and a list.

Transfer receiveStream(int socket, std::span<const znetwspan> spans, Blocking blocking) {
  int flags = flagsFor(blocking);
  if (spans.size() == 1) return transferDirectly(recv, SYS_recvfrom, socket, spans[0], flags);
  msghdr message = messageOf(spans);
  return transfer([&] { return recvmsg(socket, &message, flags); });
}

Transfer sendStream(int socket, std::span<const znetspan> spans, Blocking blocking, bool more) {
  // MSG_MORE lets the system hold back a segment that isn't full, as the next send will add to it.
  int flags = flagsFor(blocking) | (more ? MSG_MORE : 0);
  if (spans.size() == 1) return transferDirectly(send, SYS_sendto, socket, spans[0], flags);
  msghdr message = messageOf(spans);
  return transfer([&] { return sendmsg(socket, &message, flags); });
}

Transfer sendFile(int socket, int file, uint64 offset, size_t size) {
  // Given a position, sendfile leaves the file's own offset alone. The advanced copy is dropped,
  // so the caller moves on by the bytes returned.
  off_t position = offset;
  return transfer([&] { return sendfile(socket, file, &position, size); });
}

Transfer receiveDatagram(int socket, std::span<const znetwspan> spans, Blocking blocking,
                         znetaddr* remote, znetdgrammeta* meta, uint32 wanted) {
  Envelope envelope;
  msghdr message = envelope.around(spans);
  Transfer result = transfer([&] { return recvmsg(socket, &message, flagsFor(blocking)); });
  // On failure `remote` and `meta` stay untouched.
  if (result.error) return result;
  // The rest of a datagram that didn't fit is lost, and `bytes` counts only what was stored.
  result.truncated = message.msg_flags & MSG_TRUNC;
  if (remote) *remote = fromNative(message.msg_name);
  if (meta) *meta = decodeMeta(&message, wanted);
  return result;
}

// `items` may hold no more than ZNET_DGRAM_BATCH_MAX, the length of the arrays here. The first
// `count` items are filled in and the others left alone.
BatchTransfer receiveDatagrams(int socket, std::span<znetdgramrecv> items, uint32 wantedMeta) {
  Envelope envelopes[ZNET_DGRAM_BATCH_MAX];
  znetwspan rooms[ZNET_DGRAM_BATCH_MAX];
  mmsghdr messages[ZNET_DGRAM_BATCH_MAX];
  for (size_t i = 0; i < items.size(); i++) {
    // The message keeps a pointer to this span, so it needs a place that lasts until the call.
    rooms[i] = {static_cast<bytes>(items[i].Data), items[i].Capacity};
    messages[i] = {envelopes[i].around({&rooms[i], 1})};
  }
  BatchTransfer result = transferBatch(
      [&] { return recvmmsg(socket, messages, items.size(), MSG_DONTWAIT, nullptr); });
  for (size_t i = 0; i < result.count; i++) {
    msghdr& message = messages[i].msg_hdr;
    items[i].Remote = fromNative(message.msg_name);
    items[i].Meta = decodeMeta(&message, wantedMeta);
    items[i].Size = messages[i].msg_len;
    // A datagram that was cut short marks its own item and doesn't fail the batch.
    items[i].Result = message.msg_flags & MSG_TRUNC ? ZNET_RESULT_TRUNCATED : ZNET_RESULT_OK;
  }
  return result;
}

// Takes one report from the socket's error queue. `room` gets the payload of the datagram that
// failed, and the message's name is where that was going. Reading this queue doesn't wait, even on
// a blocking socket, so there is no Blocking to pass.
Transfer receiveDatagramError(int socket, znetwspan room, znetdgramerror* error) {
  Envelope envelope;
  msghdr message = envelope.around({&room, 1});
  Transfer result = transfer([&] { return recvmsg(socket, &message, MSG_ERRQUEUE); });
  if (result.error) return result;
  result.truncated = message.msg_flags & MSG_TRUNC;
  *error = {.Remote = fromNative(message.msg_name)};
  for (cmsghdr* entry = CMSG_FIRSTHDR(&message); entry; entry = CMSG_NXTHDR(&message, entry)) {
    if (ErrorEntry<sockaddr_in> v4; readEntry(entry, IPPROTO_IP, IP_RECVERR, &v4)) {
      decodeError(v4.report, &v4.offender, error);
    } else if (ErrorEntry<sockaddr_in6> v6; readEntry(entry, IPPROTO_IPV6, IPV6_RECVERR, &v6)) {
      decodeError(v6.report, &v6.offender, error);
    }
  }
  // The flags follow from what was found, so this has to come after all entries are decoded.
  if (error->Remote.Family) error->Flags |= ZNET_DGRAM_ERROR_REMOTE;
  if (error->Offender.Family) error->Flags |= ZNET_DGRAM_ERROR_OFFENDER;
  if (error->PathMtu) error->Flags |= ZNET_DGRAM_ERROR_PATH_MTU;
  if (result.truncated) error->Flags |= ZNET_DGRAM_ERROR_PAYLOAD_TRUNCATED;
  if (message.msg_flags & MSG_CTRUNC) error->Flags |= ZNET_DGRAM_ERROR_META_TRUNCATED;
  return result;
}

Transfer sendDatagram(int socket, znetfamily family, std::span<const znetspan> spans,
                      Blocking blocking, const znetaddr* remote, const znetdgramcontrol* control) {
  sockaddr_in6 native;
  alignas(cmsghdr) char entries[kControlSize];
  msghdr message = messageOf(spans);
  // Without a remote the datagram goes to the peer that the socket is connected to.
  if (remote) {
    message.msg_name = &native;
    message.msg_namelen = toNative(*remote, &native);
  }
  if (control) {
    message.msg_control = entries;
    encodeControl(*control, family, &message);
  }
  return transfer([&] { return sendmsg(socket, &message, flagsFor(blocking)); });
}

// `items` has the same limit as in receiveDatagrams. The count may fall short of it: if a later
// datagram fails, the system reports those already sent and not the error.
BatchTransfer sendDatagrams(int socket, std::span<const znetdgramsend> items) {
  sockaddr_in6 remotes[ZNET_DGRAM_BATCH_MAX];
  znetspan payloads[ZNET_DGRAM_BATCH_MAX];
  mmsghdr messages[ZNET_DGRAM_BATCH_MAX];
  for (size_t i = 0; i < items.size(); i++) {
    payloads[i] = {static_cast<cbytes>(items[i].Data), items[i].Size};
    messages[i] = {messageOf<znetspan>({&payloads[i], 1})};
    if (!items[i].Remote) continue;
    messages[i].msg_hdr.msg_name = &remotes[i];
    messages[i].msg_hdr.msg_namelen = toNative(*items[i].Remote, &remotes[i]);
  }
  return transferBatch(
      [&] { return sendmmsg(socket, messages, items.size(), flagsFor(Blocking::kNever)); });
}

}  // namespace zrt::platform
