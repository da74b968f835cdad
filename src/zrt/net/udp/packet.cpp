/*
 * Keeps received datagrams in a queue with limits on number and bytes, and gives callers counted
 * references to packets, error packets and batches. A packet is charged to the load when pushed
 * and refunded when popped, so the load matches what is queued. The accessors lend pointers into
 * the object, which last no longer than the caller's reference; for null they return null, 0 or
 * false.
 */
#include "zrt/net/udp/packet.h"

using namespace zrt;
using namespace zrt::net;

namespace {

template <class T>
T* retained(T* object) {
  if (!object || !object->references.tryRetain()) return fail(ZERR_ARGUMENT);
  return object;
}

}  // namespace

bool PacketQueue::push(PacketPtr packet) {
  // A packet too large even for an empty queue must not enter the loop, which would drop
  // everything and never end. With a limit of 1000 bytes and three packets of 300 queued, one of
  // 350 drops the oldest: 600 + 350 fits.
  if (overflow_ == ZNET_UDP_DROP_OLDEST && load_.fitsAlone(packet->size)) {
    for (; !load_.fits(packet->size); droppedOldest += 1) pop();
  }
  if (!load_.fits(packet->size)) {
    droppedNewest += 1;
    return false;
  }
  load_.charge(packet->size);
  packets_.pushBack(packet.release());
  return true;
}

PacketPtr PacketQueue::pop() {
  PacketPtr packet(packets_.popFront());
  if (packet) load_.refund(packet->size);
  return packet;
}

znetudppacket* zrtNetUdpPacketRef(znetudppacket* packet) { return retained(packet); }

void zrtNetUdpPacketDestroy(znetudppacket* packet) { Packet::release(packet); }

const znetaddr* zrtNetUdpPacketRemote(const znetudppacket* packet) {
  return packet ? &packet->message.Remote : nullptr;
}

const znetdgrammeta* zrtNetUdpPacketMeta(const znetudppacket* packet) {
  return packet ? &packet->message.Meta : nullptr;
}

cbytes zrtNetUdpPacketData(const znetudppacket* packet) {
  return packet ? packet->message.Data : nullptr;
}

size_t zrtNetUdpPacketSize(const znetudppacket* packet) { return packet ? packet->size : 0; }

bool zrtNetUdpPacketTruncated(const znetudppacket* packet) {
  return packet && (packet->message.Flags & ZNET_UDP_MESSAGE_TRUNCATED);
}

znetudperrorpacket* zrtNetUdpErrorPacketRef(znetudperrorpacket* packet) { return retained(packet); }

void zrtNetUdpErrorPacketDestroy(znetudperrorpacket* packet) { Packet::release(packet); }

const znetdgramerror* zrtNetUdpErrorPacketInfo(const znetudperrorpacket* packet) {
  return packet ? &packet->message.Error : nullptr;
}

cbytes zrtNetUdpErrorPacketData(const znetudperrorpacket* packet) {
  return packet ? packet->message.Data : nullptr;
}

size_t zrtNetUdpErrorPacketSize(const znetudperrorpacket* packet) {
  return packet ? packet->size : 0;
}

znetudpbatch* zrtNetUdpBatchRef(znetudpbatch* batch) { return retained(batch); }

void zrtNetUdpBatchDestroy(znetudpbatch* batch) {
  if (!batch || !batch->references.release()) return;
  // Slots emptied by zrtNetUdpBatchTake are null here.
  std::for_each_n(batch->packets(), batch->count, Packet::release);
  destroy(batch);
}

size_t zrtNetUdpBatchCount(const znetudpbatch* batch) { return batch ? batch->count : 0; }

// The packet still belongs to the batch; a caller who keeps it longer needs a reference of its
// own.
znetudppacket* zrtNetUdpBatchPacket(const znetudpbatch* batch, size_t index) {
  if (index >= zrtNetUdpBatchCount(batch)) return fail(ZERR_ARGUMENT);
  return batch->packets()[index];
}

// Moves the batch's reference to the caller. The count stays the same, and taking the same index
// again gives null without an error.
znetudppacket* zrtNetUdpBatchTake(znetudpbatch* batch, size_t index) {
  if (index >= zrtNetUdpBatchCount(batch)) return fail(ZERR_ARGUMENT);
  return std::exchange(batch->packets()[index], nullptr);
}
