// Temporary arenas. Regular blocks form a chain that is filled from the front: those after Current
// are empty, and those before it are not looked at again until a reset or the end of a scope.
#include "zrt/temp.h"

#include <algorithm>
#include <cstring>

#include "zrt/core/checked.h"
#include "zrt/core/heap/backing.h"
#include "zrt/core/heap/stats.h"
#include "zrt/core/heap/thread_heap.h"

// The header sits directly before its data. Its size is a multiple of 16, so the data is aligned
// whenever the header is.
struct alignas(16) ztempblock {
  ztempblock* next;
  size_t capacity;
  size_t used;

  char* data() { return reinterpret_cast<char*>(this + 1); }
};

namespace zrt {
namespace {

constexpr uint32 kInitialised = 1;
constexpr size_t kAlignment = alignof(ztempblock);

// A zeroed arena is ready for use: the first call that needs it sets it up with the defaults. For
// a null arena zrtTempInit sets the error.
bool prepare(ztemparena* arena) {
  return (arena && (arena->Flags & kInitialised)) || zrtTempInit(arena, nullptr);
}

// Does not link the block into the arena; that is left to the caller.
ztempblock* newBlock(size_t capacity, ztempblock* next) {
  size_t size;
  if (!addSizes(capacity, sizeof(ztempblock), &size)) return nullptr;
  void* memory = heap::backingAllocate(size);
  if (!memory) return fail(ZERR_MEMORY);
  return new (memory) ztempblock{next, capacity, 0};
}

// Frees the chain at `link`, up to `end`.
void freeBlocks(ztempblock*& link, const ztempblock* end = nullptr) {
  while (link != end) heap::backingFree(std::exchange(link, link->next));
}

// Empties the regular blocks from `first` on, and makes that one current.
void rewindTo(ztemparena& arena, ztempblock* first) {
  // Blocks after Current are empty already, so the walk stops there. The cost follows the blocks
  // in use, not those retained.
  ztempblock* unused = arena.Current ? arena.Current->next : nullptr;
  for (ztempblock* block = first; block != unused; block = block->next) block->used = 0;
  arena.Current = first;
}

// Covers the whole capacity and not just `used`, because a rewind lowers `used` and leaves the old
// bytes in place.
void wipeBlocks(const ztemparena& arena) {
  for (ztempblock* block : {arena.Blocks, arena.Spill}) {
    for (; block; block = block->next) zrtSecureZero(block->data(), block->capacity);
  }
}

size_t countBlocks(const ztempblock* block) {
  size_t count = 0;
  for (; block; block = block->next) ++count;
  return count;
}

// Searches from Current onwards. Room left in a block that is passed over stays unused until a
// rewind. A new block is larger than BlockSize if the request is, and goes to the end of the
// chain.
ztempblock* regularBlock(ztemparena& arena, size_t size) {
  ztempblock* block = arena.Current;
  while (block && block->capacity - block->used < size) block = block->next;
  if (!block) {
    block = newBlock(std::max(arena.BlockSize, size), nullptr);
    if (!block) return nullptr;
    (arena.Tail ? arena.Tail->next : arena.Blocks) = block;
    arena.Tail = block;
    arena.RetainedBytes += block->capacity;
  }
  return arena.Current = block;
}

// Spill blocks fit one request exactly and are pushed at the front. Those newer than a mark thus
// come before the one that the mark remembers.
ztempblock* spillBlock(ztemparena& arena, size_t size) {
  ztempblock* block = newBlock(size, arena.Spill);
  if (block) arena.Spill = block;
  return block;
}

// Keeps as many of the first regular blocks as `limit` bytes hold. All are empty.
void retain(ztemparena& arena, size_t limit) {
  // Rebuilds Tail and RetainedBytes from nothing. The subtraction cannot wrap, as a block is
  // counted only if it fits in what is left. With a limit of 5000 and blocks of 4096, the first
  // leaves 904, so the second and all after it are freed.
  arena.Tail = nullptr;
  arena.RetainedBytes = 0;
  ztempblock** link = &arena.Blocks;
  for (; *link && (*link)->capacity <= limit - arena.RetainedBytes; link = &(*link)->next) {
    arena.Tail = *link;
    arena.RetainedBytes += (*link)->capacity;
  }
  freeBlocks(*link);
  arena.Current = arena.Blocks;
}

// Changes the count of bytes handed out, and tells the memory debugger.
void setCurrentBytes(ztemparena& arena, size_t byteCount, zmemdebugeventkind reason) {
  // The unsigned difference may wrap, and the signed type turns it back into a negative change:
  // from 48 to 0 gives -48.
  int64 change = byteCount - std::exchange(arena.CurrentBytes, byteCount);
  arena.PeakBytes = std::max(arena.PeakBytes, byteCount);
  if (change == 0) return;
  if (heap::ThreadHeap* own = heap::threadHeap()) own->journal.temporary(reason, change);
}

bool checkNoScope(ztemparena* arena) {
  return prepare(arena) && (arena->ScopeDepth == 0 || fail(ZERR_STATE));
}

// The serial number tells a stale copy of a mark from a later scope at the same depth. The mark's
// spill block must still be in the chain, since zrtTempEnd frees up to it and would otherwise run
// past the end.
bool isInnermost(const ztempmark& mark) {
  const ztemparena* arena = mark.Arena;
  if (!arena || mark.Depth != arena->ScopeDepth || mark.Id != arena->ActiveScopeId) return false;
  const ztempblock* spill = arena->Spill;
  while (spill && spill != mark.Spill) spill = spill->next;
  return spill == mark.Spill;
}

// Ends the scope and returns a copy of the data that has outlived it.
Owned<char> endKeeping(ztempmark* mark, const void* data, size_t size) {
  if (!mark || (!data && size)) return fail(ZERR_ARGUMENT);
  // Ending an inactive mark is harmless in zrtTempEnd, but here it is an error.
  if (!mark->Active) return fail(ZERR_STATE);
  Owned<char> copy(static_cast<char*>(zrtMemDup(data, size)));
  return copy && zrtTempEnd(mark) ? std::move(copy) : nullptr;
}

}  // namespace
}  // namespace zrt

using namespace zrt;

// Overwrites the arena without freeing anything, so one that holds blocks needs zrtTempUnit first.
// After a refused configuration it is left zeroed, and its next use would set the defaults. A
// RetainLimit of 0 is allowed and makes a reset free every block.
bool zrtTempInit(ztemparena* arena, const ztempconfig* config) {
  if (!arena) return fail(ZERR_ARGUMENT);
  const ztempconfig chosen =
      config ? *config
             : ztempconfig{ZRT_TEMP_BLOCK_SIZE_DEFAULT, ZRT_TEMP_SPILL_LIMIT_DEFAULT,
                           ZRT_TEMP_RETAIN_LIMIT_DEFAULT};
  *arena = {};
  if (chosen.BlockSize == 0 || chosen.SpillLimit == 0) return fail(ZERR_ARGUMENT);
  *arena = {.BlockSize = chosen.BlockSize,
            .SpillLimit = chosen.SpillLimit,
            .RetainLimit = chosen.RetainLimit,
            .Flags = kInitialised};
  return true;
}

void zrtTempUnit(ztemparena* arena) {
  if (!arena) return;
  // Must come before the arena is cleared, or the bytes still handed out would never be taken off
  // the count.
  setCurrentBytes(*arena, 0, ZMEMDEBUG_TEMP_RESET);
  freeBlocks(arena->Blocks);
  freeBlocks(arena->Spill);
  *arena = {};
}

void zrtTempSecureUnit(ztemparena* arena) {
  if (arena) wipeBlocks(*arena);
  zrtTempUnit(arena);
}

ptr zrtTempAlloc(ztemparena* arena, size_t size) {
  size_t rounded;
  // An empty request counts as one byte, so it too gets an address of its own. Adding 15 and
  // cutting to a multiple of 16 rounds up: 2049 becomes 2064, and 2048 stays.
  if (!prepare(arena) || !addSizes(std::max(size, size_t{1}), kAlignment - 1, &rounded)) {
    return nullptr;
  }
  rounded -= rounded % kAlignment;
  ztempblock* block =
      rounded > arena->SpillLimit ? spillBlock(*arena, rounded) : regularBlock(*arena, rounded);
  if (!block) return nullptr;
  setCurrentBytes(*arena, arena->CurrentBytes + rounded, ZMEMDEBUG_TEMP_ALLOC);
  // Counts the size asked for, whereas CurrentBytes grows by the rounded size.
  heap::count(&zmemstats::TempCalls, &zmemstats::TempBytes, size);
  // The old `used` is the offset of the new piece.
  return block->data() + std::exchange(block->used, block->used + rounded);
}

ptr zrtTempDup(ztemparena* arena, const void* data, size_t size) {
  if (!data && size) return fail(ZERR_ARGUMENT);
  ptr copy = zrtTempAlloc(arena, size);
  // Null data is allowed with size 0, but memcpy must not be given it.
  return copy && size ? std::memcpy(copy, data, size) : copy;
}

str zrtTempStr(ztemparena* arena, zstrview text) {
  if (!text.Data && text.Size) return fail(ZERR_ARGUMENT);
  // The terminator would make the size wrap to 0.
  if (text.Size == SIZE_MAX) return failSizeOverflow();
  str copy = static_cast<str>(zrtTempAlloc(arena, text.Size + 1));
  if (copy) *std::copy_n(text.Data, text.Size, copy) = 0;
  return copy;
}

bool zrtTempReset(ztemparena* arena) {
  if (!checkNoScope(arena)) return false;
  setCurrentBytes(*arena, 0, ZMEMDEBUG_TEMP_RESET);
  // Needs the old Current to know which blocks were filled, and must empty them before `retain`
  // runs.
  rewindTo(*arena, arena->Blocks);
  freeBlocks(arena->Spill);
  retain(*arena, arena->RetainLimit);
  ++arena->ResetCount;
  return true;
}

bool zrtTempSecureReset(ztemparena* arena) {
  // Checked before wiping, so that a refused reset leaves the data of open scopes intact.
  if (!checkNoScope(arena)) return false;
  wipeBlocks(*arena);
  return zrtTempReset(arena);
}

bool zrtTempTrim(ztemparena* arena, size_t retainBytes) {
  if (!checkNoScope(arena)) return false;
  // Trimming may free any regular block, so nothing may still be handed out.
  if (arena->CurrentBytes) return fail(ZERR_STATE);
  retain(*arena, retainBytes);
  return true;
}

ztempmark zrtTempBegin(ztemparena* arena) {
  if (!prepare(arena)) return {};
  if (arena->ScopeDepth == UINT32_MAX || arena->ScopeSerial == UINT64_MAX) {
    // The mark returned is inactive, and ending it does nothing.
    return failSizeOverflow().as(ztempmark{});
  }
  // The initialisers run in the order written, and Id must come before ParentId: it advances
  // ScopeSerial, which then becomes the active scope while the former one is kept as the parent. A
  // first scope gets Id 1 and parent 0, one nested in it Id 2 and parent 1.
  return {.Arena = arena,
          .Current = arena->Current,
          .Spill = arena->Spill,
          .Used = arena->Current ? arena->Current->used : 0,
          .CurrentBytes = arena->CurrentBytes,
          .Id = ++arena->ScopeSerial,
          .ParentId = std::exchange(arena->ActiveScopeId, arena->ScopeSerial),
          .Depth = ++arena->ScopeDepth,
          .Active = true};
}

bool zrtTempEnd(ztempmark* mark) {
  if (!mark) return fail(ZERR_ARGUMENT);
  if (!mark->Active) return true;
  if (!isInnermost(*mark)) return fail(ZERR_STATE);
  ztemparena& arena = *mark->Arena;
  freeBlocks(arena.Spill, mark->Spill);
  // Without a block at the scope's start there is no Current to return to, so the first block
  // serves. Otherwise the rewind also empties the marked block, and the next line restores its
  // fill.
  rewindTo(arena, mark->Current ? mark->Current : arena.Blocks);
  if (mark->Current) mark->Current->used = mark->Used;
  setCurrentBytes(arena, mark->CurrentBytes, ZMEMDEBUG_TEMP_REWIND);
  --arena.ScopeDepth;
  arena.ActiveScopeId = mark->ParentId;
  mark->Active = false;
  return true;
}

// The result belongs to the enclosing scope, or to the arena if there is none. Should the second
// copy fail, the scope has ended all the same.
ptr zrtTempEndDup(ztempmark* mark, const void* data, size_t size) {
  Owned<char> kept = endKeeping(mark, data, size);
  return kept ? zrtTempDup(mark->Arena, kept.get(), size) : nullptr;
}

str zrtTempEndStr(ztempmark* mark, zstrview text) {
  Owned<char> kept = endKeeping(mark, text.Data, text.Size);
  return kept ? zrtTempStr(mark->Arena, {kept.get(), text.Size}) : nullptr;
}

bool zrtTempGet(const ztemparena* arena, ztempinfo* info) {
  // Does not set up a zeroed arena, which simply reports zeros.
  if (!arena || !info) return fail(ZERR_ARGUMENT);
  *info = {countBlocks(arena->Blocks), countBlocks(arena->Spill), arena->RetainedBytes,
           arena->CurrentBytes,        arena->PeakBytes,          arena->ResetCount,
           arena->ScopeDepth};
  return true;
}

ztemparena* zrtTempCurrent() {
  FiberLocal& local = fiberLocal();
  // An arena set for the fiber takes precedence over its own.
  ztemparena* arena = local.tempArena ? local.tempArena : &local.ownTempArena;
  prepare(arena);
  return arena;
}

ptr zrtTemp(size_t size) { return zrtTempAlloc(zrtTempCurrent(), size); }

bool zrtTempClear() { return zrtTempReset(zrtTempCurrent()); }
