/*
 * Appends bytes to a chain of blocks, and wipes secret ones as they leave it. Room is reserved,
 * filled, then committed. Reading and joining both remove bytes through the wiping `consume`.
 */
#include "zrt/tls/queue.h"

#include <cstring>

#include "zrt/memory.h"
#include "zrt/net/buffer.h"

namespace zrt::tls {

bytes Queue::reserve(size_t size) {
  // Without a pool a block has the size that is asked for, and tiny records would get one each.
  constexpr size_t kSmallestBlock = 512;
  size = std::max(size, size_t{1});
  // If the tail has 100 bytes left, 40 are asked for as 40; rounding up to 512 would pass that
  // room by.
  bool fits = Tail && Tail->room().Size >= size;
  znetwspan room;
  return zrtNetBufReserve(this, fits ? size : std::max(size, kSmallestBlock), &room) ? room.Data
                                                                                     : nullptr;
}

bool Queue::append(ByteSpan data) {
  bytes room = reserve(data.size());
  if (!room) return false;
  std::copy(data.begin(), data.end(), room);
  commit(data.size());
  return true;
}

void SecretQueue::consume(size_t size) {
  size_t left = size;
  for (znetblock* block = Head; left; block = block->next) {
    size_t count = std::min(left, block->size());
    // Wiped before the release below, after which the block may be gone.
    zrtSecureZero(block->data + block->begin, count);
    left -= count;
  }
  zrtNetBufConsume(this, size);
}

void SecretQueue::read(std::span<uint8> output) {
  consume(zrtNetBufPeek(this, 0, output.data(), output.size()));
}

cbytes SecretQueue::front(size_t size) {
  if (Head->size() < size) {
    // For blocks of 3 and 10 bytes and `size` 5, five bytes are joined, the other 8 move in behind
    // them, and the whole chain moves back. If there is no memory, nothing has been taken yet.
    Queue joined(Pool);
    bytes room = joined.reserve(size);
    if (!room) return nullptr;
    read({room, size});
    joined.commit(size);
    zrtNetBufMove(&joined, this);
    zrtNetBufMove(this, &joined);
  }
  return Head->readable().Data;
}

}  // namespace zrt::tls
