// TCP and UDP sockets. Calls return an error code and trust their arguments.
#pragma once

#include <span>

#include "platform/descriptor.h"
#include "zrt/net_dgram.h"

namespace zrt::platform {

// An IPv6 socket starts as IPv6 only, and a datagram socket hears only the groups that it joins.
int openSocket(znetfamily family, znetsockettype type, bool nonBlocking, Descriptor* socket);
int setNonBlocking(int socket, bool enabled);

int bindSocket(int socket, const znetaddr& address);
int listenOnSocket(int socket, int backlog);
int acceptSocket(int listener, bool nonBlocking, Descriptor* client, znetaddr* remote);
int connectSocket(int socket, const znetaddr& remote);
// `outcome` is what connectSocket would have returned had it been called until now.
int queryConnect(int socket, int* outcome);
int shutDownSocket(int socket, znetshutdown direction);

int socketAddress(int socket, bool remote, znetaddr* address);
int readableBytes(int socket, size_t* size);
// What the system has taken and the peer has not acknowledged; 0 if that is unknown.
size_t undeliveredBytes(int socket);
// Whether a receive would return at once, with whatever result.
bool isReadable(int socket);

enum class SocketOption {
  kReuseAddress,
  kReusePort,
  kNoDelay,
  kAcknowledgeNow,  // What has arrived, instead of waiting for data to carry that.
  kKeepAlive,
  kBroadcast,
  kIPv6Only,
  kReceiveBuffer,
  kSendBuffer,
  kLinger,  // Seconds, or -1 for off.
  kHopLimit,
  kTrafficClass,
  kPathMtuMode,  // A znetpmtumode; it reads as -1 when the system's mode is none of them.
  kPathMtu,
  kError,
  kMulticastLoop,
  kMulticastHopLimit,
  kMulticastInterface,  // The bytes of an IPv4 address, or an IPv6 interface's index.
  kReceivePacketInfo,
  kReceiveHopLimit,
  kReceiveTrafficClass,
  kReceiveSegments,
  kSendSegments,
  kReceiveErrors,
};

int setOption(int socket, znetfamily family, SocketOption option, int value);
int getOption(int socket, znetfamily family, SocketOption option, int* value);
// An all-zero interface is the system's choice.
int setMembership(int socket, const znetaddr& group, const znetaddr& interface, bool member);

struct Transfer {
  int error = 0;
  size_t bytes = 0;
  bool truncated = false;
};

enum class Blocking { kAsSocket, kNever };

Transfer receiveStream(int socket, std::span<const znetwspan> spans, Blocking blocking);
// With `more`, a packet that is not full waits for the next send.
Transfer sendStream(int socket, std::span<const znetspan> spans, Blocking blocking,
                    bool more = false);
// Blocks as the socket does, and raises SIGPIPE unless that is ignored.
Transfer sendFile(int socket, int file, uint64 offset, size_t size);

// The pointers may be null. `meta` gets those of the facts in `wanted` that arrived.
Transfer receiveDatagram(int socket, std::span<const znetwspan> spans, Blocking blocking,
                         znetaddr* remote, znetdgrammeta* meta, uint32 wanted);
Transfer sendDatagram(int socket, znetfamily family, std::span<const znetspan> spans,
                      Blocking blocking, const znetaddr* remote, const znetdgramcontrol* control);

// These two move up to ZNET_DGRAM_BATCH_MAX datagrams with one call that never blocks. An error
// means that none was moved. One that the first item did not meet only ends the batch early.
struct BatchTransfer {
  int error = 0;
  size_t count = 0;
};
BatchTransfer receiveDatagrams(int socket, std::span<znetdgramrecv> items, uint32 wantedMeta);
BatchTransfer sendDatagrams(int socket, std::span<const znetdgramsend> items);

// Takes the oldest entry of the error queue, with the beginning of its datagram. Never blocks.
Transfer receiveDatagramError(int socket, znetwspan room, znetdgramerror* error);

}  // namespace zrt::platform
