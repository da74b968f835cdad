/*
 * Queues outgoing bytes in one chain of blocks and hands them out in order. They come in through
 * reserved room, as borrowed memory or as a range of a file, which is read only when read()
 * reaches it. Both read() and clear() let go of bytes through dropFromHead, which wipes them first
 * unless the block is an extent.
 */
#include "zrt/tls/stream/backlog.h"

#include <algorithm>

#include "platform/file.h"
#include "zrt/net/buffer.h"
#include "zrt/net/error.h"
#include "zrt/net/owned_file.h"

namespace zrt::tls {
namespace {

constexpr Call kReadFile{net::kNetErrors, ZNET_ERROR_STREAM_WRITE, "send-stream-file"};

bool isExtent(const znetblock& block) { return block.kind > znetblock::kDynamic; }

// Returns how many bytes it got, and 0 after a failure.
size_t readFile(const znetblock& block, std::span<uint8> output) {
  // The data of a file block is its range, not its bytes. With Offset 1000 and begin 200, reading
  // goes on at 1200.
  auto* range = reinterpret_cast<const znetfilerange*>(block.data);
  size_t count = 0;
  int code = platform::readFile(range->Handle, range->Offset + block.begin, output.data(),
                                output.size(), &count);
  // A read that succeeds with no bytes has met the end of the file before the end of the promised
  // range.
  if (kReadFile.check(code, "reading the file to send failed") && count == 0) {
    kReadFile.fail(ZERR_IO, "the file to send has shrunk");
  }
  return count;
}

}  // namespace

bool Backlog::hasExtent() const {
  for (const znetblock* block = chain_.Head; block; block = block->next) {
    if (isExtent(*block)) return true;
  }
  return false;
}

std::span<uint8> Backlog::reserve(size_t size) {
  znetwspan room = {};
  zrtNetBufReserve(&chain_, size, &room);
  return {room.Data, room.Size};
}

bool Backlog::borrow(ByteSpan data) {
  return zrtNetBufAppendBorrow(&chain_, data.data(), data.size());
}

bool Backlog::addFile(platform::Descriptor file, uint64 offset, size_t size) {
  Owned<net::OwnedFile> owned(new (onHeap()) net::OwnedFile{.descriptor = std::move(file)});
  // The owner is let go only after the chain has accepted the range; until then a failure destroys
  // it along with the descriptor.
  return owned && owned->appendTo(&chain_, offset, size) && owned.release();
}

bool Backlog::read(std::span<uint8> output) {
  while (!output.empty()) {
    // The caller must not ask for more than is queued, as the head is used unchecked.
    const znetblock& block = *chain_.Head;
    size_t count = std::min(output.size(), block.size());
    if (!block.isFile()) {
      std::copy_n(block.readable().Data, count, output.data());
    } else if (!(count = readFile(block, output.first(count)))) {
      // Bytes copied before the failure are already gone from the chain, so the read can't be
      // repeated.
      return false;
    }
    dropFromHead(count);
    output = output.subspan(count);
  }
  return true;
}

void Backlog::clear() {
  while (!empty()) dropFromHead(chain_.Head->size());
}

// A block of our own goes back to a pool that other connections draw on.
void Backlog::dropFromHead(size_t size) {
  znetblock& block = *chain_.Head;
  if (!isExtent(block)) zrtSecureZero(block.data + block.begin, size);
  zrtNetBufConsume(&chain_, size);
}

}  // namespace zrt::tls
