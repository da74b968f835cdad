// What a UDP socket keeps for an owner who pulls: packets of datagrams and of datagram errors, the
// queue that each kind waits in, and batches.
#pragma once

#include <algorithm>

#include "zrt/core/linked_list.h"
#include "zrt/core/owned.h"
#include "zrt/net/udp/load.h"
#include "zrt/net/worker_object.h"
#include "zrt/udp.h"

namespace zrt::net {

// The start of one allocation, which goes on with a message and then its bytes.
struct Packet {
  static void release(Packet* packet) {
    if (packet && packet->references.release()) zrtFree(packet);
  }

  RefCount references{1};
  Link<Packet> link;
  size_t size = 0;
};

using PacketPtr = Handle<Packet, Packet::release>;

// A T that owns a copy of what `message` borrows.
template <class T>
PacketPtr newPacket(const decltype(T::message)& message) {
  T* packet = new (onHeap(message.Size)) T{{.size = message.Size}, message};
  if (!packet) return nullptr;
  auto* data = reinterpret_cast<uint8*>(packet + 1);
  std::copy_n(message.Data, message.Size, data);
  packet->message.Data = data;
  return PacketPtr(packet);
}

// Its owner locks it, though the figures may be read without.
class PacketQueue {
 public:
  PacketQueue(size_t packetLimit, size_t byteLimit, znetudpoverflow overflow)
      : load_(packetLimit, byteLimit), overflow_(overflow) {}
  ~PacketQueue() {
    while (pop()) continue;
  }

  const Load& load() const { return load_; }
  bool empty() const { return packets_.empty(); }
  bool reportsOverflow() const { return overflow_ == ZNET_UDP_DROP_ERROR; }

  // False when it was this packet that had to be dropped.
  bool push(PacketPtr packet);
  // Null when the queue is empty.
  PacketPtr pop();

  Published<uint64> droppedNewest, droppedOldest;

 private:
  LinkedList<Packet, &Packet::link> packets_;
  Load load_;
  const znetudpoverflow overflow_;
};

}  // namespace zrt::net

struct znetudppacket : zrt::net::Packet {
  znetudpmessage message;
};

struct znetudperrorpacket : zrt::net::Packet {
  znetudperrormessage message;
};

// One allocation too.
struct znetudpbatch {
  static znetudpbatch* create(size_t capacity) {
    return new (zrt::onHeap(capacity * sizeof(znetudppacket*))) znetudpbatch{.capacity = capacity};
  }

  znetudppacket** packets() const {
    return reinterpret_cast<znetudppacket**>(const_cast<znetudpbatch*>(this + 1));
  }
  void add(zrt::net::PacketPtr packet) {
    packets()[count++] = static_cast<znetudppacket*>(packet.release());
  }

  zrt::RefCount references{1};
  size_t count = 0;
  size_t capacity;
};
