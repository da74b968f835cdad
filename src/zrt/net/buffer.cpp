// The chain operations. A release procedure is somebody else's code and may use the buffer again,
// so a block is released only when the chain is whole without it.
#include "zrt/net/buffer.h"

#include <algorithm>
#include <cstring>

#include "zrt/core/checked.h"
#include "zrt/net/error.h"

namespace zrt::net {
namespace {

Failed failState(cstr operation, cstr message) {
  return kNetErrors.fail(ZERR_STATE, ZNET_ERROR_BUFFER_STATE, operation, message);
}

// Guards the calls that relink or extend the chain. A reservation hands out the room behind the
// tail's `end`, so an append in between would fill the same bytes. Consuming moves only `begin`
// and needs no such guard.
bool checkIdle(const znetbuf* buffer, cstr operation) {
  if (!buffer) return fail(ZERR_ARGUMENT);
  return !buffer->Reserved ||
         failState(operation, "network buffer has an active write reservation");
}

bool checkReserving(const znetbuf* buffer, cstr operation) {
  return (buffer && buffer->Reserved) ||
         failState(operation, "network buffer has no write reservation");
}

// Compares by subtraction because the sum itself could wrap; every addition to `Size` relies on
// this having passed.
bool checkGrowth(const znetbuf* buffer, size_t size) {
  return size <= SIZE_MAX - buffer->Size || failSizeOverflow();
}

// Refusing size 0 keeps empty blocks out of the chain. Plain appends and prepends return before
// they get here with nothing to add, so for them zero is a success, while for references and file
// extents it is an error.
bool checkRange(const znetbuf* buffer, const void* data, size_t size) {
  if (!data || size == 0) return fail(ZERR_ARGUMENT);
  return checkGrowth(buffer, size);
}

// Expects `next` to be null, as it is in a new block and in one taken from the cache. `Size` grows
// by what the block holds now, so bytes added after linking must be counted by the caller, as the
// commit does.
void linkBack(znetbuf* buffer, znetblock* block) {
  (buffer->Tail ? buffer->Tail->next : buffer->Head) = block;
  buffer->Tail = block;
  buffer->Blocks++;
  buffer->Size += block->size();
}

void linkFront(znetbuf* buffer, znetblock* block) {
  block->next = std::exchange(buffer->Head, block);
  if (!buffer->Tail) buffer->Tail = block;
  buffer->Blocks++;
  buffer->Size += block->size();
}

// Unlinks the block and settles the counts before the release, so a release procedure that comes
// back to the buffer finds a consistent chain. The chain must not be empty.
void releaseHead(znetbuf* buffer) {
  znetblock* block = std::exchange(buffer->Head, buffer->Head->next);
  if (!buffer->Head) buffer->Tail = nullptr;
  buffer->Blocks--;
  buffer->Size -= block->size();
  releaseBlock(block);
}

// Zero for references and file extents, whose `end` equals their capacity, so appended bytes never
// land in memory the chain merely refers to.
size_t tailRoom(const znetbuf* buffer) {
  return buffer->Tail ? buffer->Tail->capacity - buffer->Tail->end : 0;
}

void fill(znetblock* block, const void* data, size_t size) {
  std::memcpy(block->room().Data, data, size);
  block->end += size;
}

// Until the block exists nothing has taken over the range: on failure its release procedure is not
// called, and the caller still has to dispose of it.
bool appendExternal(znetbuf* buffer, znetblock::Kind kind, const znetref& range) {
  cstr operation = kind == znetblock::kFile ? "append-buffer-file" : "append-buffer-reference";
  if (!checkIdle(buffer, operation) || !checkRange(buffer, range.Data, range.Size)) return false;
  znetblock* block = newExternalBlock(buffer->Pool, kind, range);
  if (block) linkBack(buffer, block);
  return block;
}

// A new block was never linked, so it is released directly. An old tail stays in the chain unless
// it was consumed to nothing meanwhile; consuming goes from the front, so by then it is also the
// head and can leave through `releaseHead`.
void abandonReservation(znetbuf* buffer) {
  znetblock* block = std::exchange(buffer->Reserved, nullptr);
  if (std::exchange(buffer->ReservedNew, false)) {
    releaseBlock(block);
  } else if (block->size() == 0) {
    releaseHead(buffer);
  }
}

// Gives `visit` the memory from `offset` to the first file extent, span by span, until it says no.
template <class Visit>
void forEachSpan(const znetbuf* buffer, size_t offset, Visit&& visit) {
  for (const znetblock* block = buffer->Head; block && !block->isFile(); block = block->next) {
    znetspan span = block->readable();
    // The strict comparison passes over blocks that lie before the offset and an emptied reserved
    // tail. With blocks of 3 and 4 bytes and offset 5, the first is skipped and leaves offset 2,
    // and the second gives its last 2 bytes.
    if (offset < span.Size && !visit(znetspan{span.Data + offset, span.Size - offset})) return;
    offset -= std::min(offset, span.Size);
  }
}

// Copies the prefix into one new block and puts that in front. For "ab", "cd", "ef" and size 3,
// the read leaves "d", "ef" and the chain becomes "abc", "d", "ef". The caller has checked `size`
// against `Size`, so too little memory can only mean a file extent.
bool joinPrefix(znetbuf* buffer, size_t size) {
  size_t memory = 0;
  forEachSpan(buffer, 0, [&](znetspan span) { return (memory += span.Size) < size; });
  if (memory < size) return failState("pullup-buffer", "buffer prefix contains a file extent");
  // Allocated before anything is consumed, so a failure leaves the chain as it was.
  znetblock* block = newBlock(buffer->Pool, size);
  if (!block) return false;
  block->end = zrtNetBufRead(buffer, block->data, size);
  linkFront(buffer, block);
  return true;
}

}  // namespace

znetbytes* newBytes(size_t size) {
  if (size > SIZE_MAX - sizeof(znetbytes)) return failSizeOverflow();
  return new (onHeap(size)) znetbytes{RefCount(), size};
}

}  // namespace zrt::net

using namespace zrt;
using namespace zrt::net;

void zrtNetReleaseFreeProc(ptr, cbytes data, size_t) { zrtFree(const_cast<bytes>(data)); }

// Overwrites whatever was there without releasing it, so a buffer that holds blocks has to be
// cleared first.
bool zrtNetBufInit(znetbuf* buffer, znetbufpool* pool) {
  if (!buffer) return fail(ZERR_ARGUMENT);
  *buffer = {.Pool = pool};
  return true;
}

// The chain moves to a local first, so the buffer is already empty and usable while release
// procedures run. A new reserved block is not linked and needs its own release; a reserved tail
// goes with the chain.
void zrtNetBufClear(znetbuf* buffer) {
  if (!buffer) return;
  znetbuf chain = std::exchange(*buffer, {.Pool = buffer->Pool});
  if (chain.ReservedNew) releaseBlock(chain.Reserved);
  while (chain.Head) releaseHead(&chain);
}

size_t zrtNetBufSize(const znetbuf* buffer) { return buffer ? buffer->Size : 0; }
bool zrtNetBufEmpty(const znetbuf* buffer) { return !buffer || buffer->Size == 0; }
// Counts file extents too, so it can exceed what `zrtNetBufSpans` returns. The test for empty
// hides a consumed tail that is still linked for its writer.
size_t zrtNetBufSpanCount(const znetbuf* buffer) {
  return zrtNetBufEmpty(buffer) ? 0 : buffer->Blocks;
}

// Returns how many spans were written, not how many there are. `capacity` is tested before the
// store because the first span is visited even when there is no room for it.
size_t zrtNetBufSpans(const znetbuf* buffer, znetspan* spans, size_t capacity) {
  if (!buffer || (!spans && capacity)) return fail(ZERR_ARGUMENT).as(0);
  size_t count = 0;
  forEachSpan(buffer, 0, [&](znetspan span) {
    if (count < capacity) spans[count++] = span;
    return count < capacity;
  });
  return count;
}

bool zrtNetBufFront(const znetbuf* buffer, znetspan* span) {
  if (span) *span = {};
  return zrtNetBufSpans(buffer, span, 1) == 1;
}

// May return less than `size`, at the end of the data or at a file extent.
size_t zrtNetBufPeek(const znetbuf* buffer, size_t offset, void* output, size_t size) {
  if (!buffer || (!output && size)) return fail(ZERR_ARGUMENT).as(0);
  if (size == 0) return 0;
  size_t copied = 0;
  forEachSpan(buffer, offset, [&](znetspan span) {
    size_t count = std::min(span.Size, size - copied);
    std::memcpy(static_cast<bytes>(output) + copied, span.Data, count);
    return (copied += count) < size;
  });
  return copied;
}

// Consumes only what was copied, so it never eats into a file extent.
size_t zrtNetBufRead(znetbuf* buffer, void* output, size_t size) {
  size_t copied = zrtNetBufPeek(buffer, 0, output, size);
  return copied ? zrtNetBufConsume(buffer, copied) : 0;
}

// The result counts from the front of the buffer, not from `offset`. Looking for 'd' in "ab", "cd"
// from 1 passes "b", which brings the position to 2, and then adds 1 for a result of 3.
size_t zrtNetBufFind(const znetbuf* buffer, uint8 byte, size_t offset) {
  if (!buffer) return ZRT_NPOS;
  cbytes found = nullptr;
  size_t position = offset;
  forEachSpan(buffer, offset, [&](znetspan span) {
    found = static_cast<cbytes>(std::memchr(span.Data, byte, span.Size));
    position += found ? found - span.Data : span.Size;
    return !found;
  });
  return found ? position : ZRT_NPOS;
}

// File extents count by their length, so unlike a read this goes through them.
size_t zrtNetBufConsume(znetbuf* buffer, size_t size) {
  if (!buffer) return fail(ZERR_ARGUMENT).as(0);
  size = std::min(size, buffer->Size);
  size_t left = size;
  // `Size` is tested again each time because a release procedure may have used the buffer, even
  // emptied it.
  while (left && buffer->Size) {
    znetblock* block = buffer->Head;
    size_t count = std::min(left, block->size());
    block->begin += count;
    buffer->Size -= count;
    left -= count;
    // `Size` has already been lowered, so releasing the empty head takes off nothing more. The
    // reserved tail stays because its writer still holds a span into it.
    if (block->size() == 0 && block != buffer->Reserved) releaseHead(buffer);
  }
  return size - left;
}

bool zrtNetBufAppend(znetbuf* buffer, const void* data, size_t size) {
  if (!checkIdle(buffer, "append-buffer")) return false;
  if (size == 0) return true;
  if (!checkRange(buffer, data, size)) return false;
  size_t inTail = std::min(size, tailRoom(buffer));
  znetblock* block = nullptr;
  // The only step that can fail comes before the tail is touched. With 510 bytes of room, an
  // append of 600 needs a block for the other 90.
  if (inTail < size && !(block = newBlock(buffer->Pool, size - inTail))) return false;
  if (inTail) {
    fill(buffer->Tail, data, inTail);
    buffer->Size += inTail;
  }
  if (block) {
    fill(block, static_cast<cbytes>(data) + inTail, size - inTail);
    linkBack(buffer, block);
  }
  return true;
}

bool zrtNetBufPrepend(znetbuf* buffer, const void* data, size_t size) {
  if (!checkIdle(buffer, "prepend-buffer")) return false;
  if (size == 0) return true;
  if (!checkRange(buffer, data, size)) return false;
  znetblock* block = newBlock(buffer->Pool, size);
  if (!block) return false;
  fill(block, data, size);
  linkFront(buffer, block);
  return true;
}

// The bytes are read in place, so they must stay valid until they are consumed or cleared.
bool zrtNetBufAppendBorrow(znetbuf* buffer, const void* data, size_t size) {
  return appendExternal(buffer, znetblock::kReference, {static_cast<cbytes>(data), size});
}

// `data` must be memory that `zrtFree` accepts. It belongs to the buffer only after success.
bool zrtNetBufAppendTake(znetbuf* buffer, ptr data, size_t size) {
  return zrtNetBufAppendRef(buffer, data, size, zrtNetReleaseFreeProc, nullptr);
}

bool zrtNetBufAppendRef(znetbuf* buffer, const void* data, size_t size, znetreleaseproc release,
                        ptr context) {
  if (!release) return fail(ZERR_ARGUMENT);
  return appendExternal(buffer, znetblock::kReference,
                        {static_cast<cbytes>(data), size, release, context});
}

// The block keeps the descriptor's pointer, not a copy, and hands it to `release` at the end.
// `length` counts towards `Size` although the readers stop in front of it.
bool zrtNetBufAppendFile(znetbuf* buffer, const void* descriptor, size_t length,
                         znetreleaseproc release, ptr context) {
  if (!release) return fail(ZERR_ARGUMENT);
  return appendExternal(buffer, znetblock::kFile,
                        {static_cast<cbytes>(descriptor), length, release, context});
}

// Hands out all the room there is, often more than `minimum`. A new block stays outside the chain
// until the commit. Refusing a minimum of 0 also ensures that an empty buffer takes a new block
// instead of its null tail.
bool zrtNetBufReserve(znetbuf* buffer, size_t minimum, znetwspan* span) {
  if (!buffer || !span || minimum == 0) return fail(ZERR_ARGUMENT);
  if (buffer->Reserved) {
    return failState("reserve-buffer", "network buffer already has a write reservation");
  }
  bool fresh = tailRoom(buffer) < minimum;
  znetblock* block = fresh ? newBlock(buffer->Pool, minimum) : buffer->Tail;
  if (!block) return false;
  buffer->Reserved = block;
  buffer->ReservedNew = fresh;
  *span = block->room();
  return true;
}

bool zrtNetBufCommit(znetbuf* buffer, size_t size) {
  if (!checkReserving(buffer, "commit-buffer")) return false;
  // Committing nothing must not link an empty block.
  if (size == 0) return zrtNetBufCancel(buffer);
  znetblock* block = buffer->Reserved;
  // A failed check leaves the reservation open, to be committed with a smaller size or cancelled.
  if (size > block->room().Size) {
    return kNetErrors.fail(ZERR_RANGE, ZNET_ERROR_BUFFER, "commit-buffer",
                           "committed byte count exceeds the reservation");
  }
  if (!checkGrowth(buffer, size)) return false;
  if (std::exchange(buffer->ReservedNew, false)) linkBack(buffer, block);
  block->end += size;
  buffer->Size += size;
  buffer->Reserved = nullptr;
  return true;
}

bool zrtNetBufCancel(znetbuf* buffer) {
  if (!checkReserving(buffer, "cancel-buffer")) return false;
  abandonReservation(buffer);
  return true;
}

// Wipes the whole reserved room before letting go of it, since the block may go back to the pool
// or the heap. Bytes committed earlier lie before the room and stay.
void zrtNetBufCancelChecked(znetbuf* buffer) {
  if (!buffer || !buffer->Reserved) return;
  znetwspan room = buffer->Reserved->room();
  zrtSecureZero(room.Data, room.Size);
  abandonReservation(buffer);
}

// Relinks the blocks without copying. Each keeps the pool it came from, so the source's pool must
// outlive them even in the target.
bool zrtNetBufMove(znetbuf* target, znetbuf* source) {
  if (!target || !source || target == source) return fail(ZERR_ARGUMENT);
  if (!checkIdle(target, "move-buffer") || !checkIdle(source, "move-buffer")) return false;
  if (!checkGrowth(target, source->Size)) return false;
  // An empty source has a null tail, which would otherwise replace the target's.
  if (!source->Head) return true;
  (target->Tail ? target->Tail->next : target->Head) = source->Head;
  target->Tail = source->Tail;
  target->Size += source->Size;
  target->Blocks += source->Blocks;
  *source = {.Pool = source->Pool};
  return true;
}

// The span points into the head block and holds only as long as that block does. Nothing is copied
// when the head already has enough bytes.
bool zrtNetBufPullup(znetbuf* buffer, size_t size, znetspan* span) {
  if (!span) return fail(ZERR_ARGUMENT);
  if (!checkIdle(buffer, "pullup-buffer")) return false;
  if (size > buffer->Size) {
    return kNetErrors.fail(ZERR_RANGE, ZNET_ERROR_BUFFER, "pullup-buffer",
                           "requested prefix exceeds buffered data");
  }
  if (size == 0) {
    *span = {};
    return true;
  }
  bool inPlace = !buffer->Head->isFile() && buffer->Head->size() >= size;
  if (!inPlace && !joinPrefix(buffer, size)) return false;
  *span = {buffer->Head->readable().Data, size};
  return true;
}

bool zrtNetBufContiguousPrefix(znetbuf* buffer, size_t size, znetspan* span) {
  return zrtNetBufPullup(buffer, size, span);
}

znetbytes* zrtNetBytesRef(znetbytes* received) {
  if (!received || !received->references.tryRetain()) return fail(ZERR_ARGUMENT);
  return received;
}

void zrtNetBytesDestroy(znetbytes* received) {
  if (received && received->references.release()) destroy(received);
}

zbytesview zrtNetBytesView(const znetbytes* received) {
  return received ? zbytesview{received->data(), received->size} : zbytesview{};
}
