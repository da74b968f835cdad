// Where blocks come from and go to. A pool keeps a stack of free blocks for each size class, so
// that a busy worker reuses the few that are warm in its cache.
#include <algorithm>

#include "zrt/core/checked.h"
#include "zrt/net/buffer.h"
#include "zrt/net/error.h"

// The counters and stacks are plain fields without a lock, so a pool and the buffers on it belong
// to one thread at a time. Live blocks point back to the pool, which therefore has to outlive
// them.
struct znetbufpool {
  znetbufpoolconfig config;
  znetblock* cached[ZNET_BUFFER_CLASS_COUNT] = {};
  size_t cachedCount[ZNET_BUFFER_CLASS_COUNT] = {};
  znetbufpoolinfo info = {};

  // The smallest class that fits, or `kDynamic` when none does. With the default sizes, 600 gives
  // the class of 2048 and 40000 gives `kDynamic`.
  znetblock::Kind classFor(size_t size) const {
    int kind = 0;
    while (kind < znetblock::kDynamic && config.BlockSize[kind] < size) kind++;
    return static_cast<znetblock::Kind>(kind);
  }

  // Takes the block if its class and the byte budget have room; otherwise the caller still owns
  // it. The subtraction cannot wrap, because `CachedBytes` grows only here, after this check.
  bool keep(znetblock* block) {
    int kind = block->kind;
    if (kind >= znetblock::kDynamic || cachedCount[kind] >= config.CacheLimit[kind] ||
        block->capacity > config.MaxCacheBytes - info.CachedBytes) {
      return false;
    }
    block->begin = block->end = 0;
    block->next = std::exchange(cached[kind], block);
    cachedCount[kind]++;
    info.CachedBlocks++;
    info.CachedBytes += block->capacity;
    return true;
  }

  // The class must have one.
  znetblock* takeCached(int kind) {
    znetblock* block = cached[kind];
    // `next` is cleared because `linkBack` relies on a null there.
    cached[kind] = std::exchange(block->next, nullptr);
    cachedCount[kind]--;
    info.CachedBlocks--;
    info.CachedBytes -= block->capacity;
    return block;
  }

  // A file extent counts as nothing, since its capacity is a length in the file. A reference
  // counts in full. Capacity stays fixed while a block is read, so the release takes off exactly
  // what was added.
  static size_t memoryOf(const znetblock* block) { return block->isFile() ? 0 : block->capacity; }

  void countLive(const znetblock* block) {
    info.PeakBlocks = std::max(info.PeakBlocks, ++info.LiveBlocks);
    info.PeakBytes = std::max(info.PeakBytes, info.LiveBytes += memoryOf(block));
  }
  void countReleased(const znetblock* block) {
    info.LiveBlocks--;
    info.LiveBytes -= memoryOf(block);
  }
};

namespace zrt::net {
namespace {

// Full stacks would hold 128, 256, 512 and 512 KiB, 1408 in all. That is below the 2 MiB budget,
// so with these values the limits of the classes apply first.
constexpr znetbufpoolconfig kDefaults = {{512, 2048, 8192, 32768}, {256, 128, 64, 16}, 2 << 20};

// Leaves room for the header, so that header plus capacity cannot wrap. The assertion holds the 80
// to the real size.
constexpr size_t kMaxBlockSize = SIZE_MAX - 80;
static_assert(sizeof(znetblock) <= 80);

Failed failConfig(cstr message) {
  return kNetErrors.fail(ZERR_VALUE, ZNET_ERROR_BUFFER_STATE, "create-buffer-pool", message);
}

znetblock* allocateBlock(znetbufpool* pool, znetblock::Kind kind, size_t capacity) {
  if (capacity > kMaxBlockSize) return failSizeOverflow();
  auto* block = new (onHeap(capacity)) znetblock{.pool = pool, .capacity = capacity, .kind = kind};
  if (block) block->data = reinterpret_cast<uint8*>(block + 1);
  return block;
}

}  // namespace

bool checkPoolConfig(const znetbufpoolconfig& config) {
  if (config.MaxCacheBytes == 0) return failConfig("buffer pool cache budget must be non-zero");
  size_t previous = 0;
  for (size_t size : config.BlockSize) {
    // `previous` starts at 0, so a first class of zero fails the same comparison as a repeated
    // size.
    if (size <= std::exchange(previous, size) || size > kMaxBlockSize) {
      return failConfig("buffer pool classes must be non-zero and strictly increasing");
    }
  }
  return true;
}

// Without a pool the block gets exactly `size` bytes and is not counted. With one it gets the full
// size of its class, or exactly `size` if it is too large for any. Nothing is counted when the
// allocation fails.
znetblock* newBlock(znetbufpool* pool, size_t size) {
  if (!pool) return allocateBlock(nullptr, znetblock::kDynamic, size);
  znetblock::Kind kind = pool->classFor(size);
  bool dynamic = kind == znetblock::kDynamic;
  znetblock* block;
  if (!dynamic && pool->cached[kind]) {
    block = pool->takeCached(kind);
    pool->info.ReuseCount++;
  } else {
    block = allocateBlock(pool, kind, dynamic ? size : pool->config.BlockSize[kind]);
    if (!block) return nullptr;
    pool->info.AllocCount++;
    pool->info.DynamicCount += dynamic;
  }
  pool->countLive(block);
  return block;
}

znetblock* newExternalBlock(znetbufpool* pool, znetblock::Kind kind, const znetref& range) {
  // The same memory can be referenced many times over, so the sum of live bytes could wrap though
  // no allocation is that large. File extents add nothing to it.
  if (pool && kind != znetblock::kFile && range.Size > SIZE_MAX - pool->info.LiveBytes) {
    return failSizeOverflow();
  }
  auto* block = new (onHeap()) znetblock{.pool = pool,
                                         .data = const_cast<uint8*>(range.Data),
                                         .end = range.Size,
                                         .capacity = range.Size,
                                         .release = range.Release,
                                         .context = range.Context,
                                         .kind = kind};
  if (block && pool) {
    pool->info.AllocCount++;
    pool->info.RefCount++;
    pool->countLive(block);
  }
  return block;
}

// The pool is told first, while the header can still be read. The range is copied out because
// `destroy` takes the header away. Reading moves `begin` but not `data`, so the release procedure
// gets the whole original range.
void releaseBlock(znetblock* block) {
  if (znetbufpool* pool = block->pool) {
    pool->countReleased(block);
    if (pool->keep(block)) return;
  }
  znetref range{block->data, block->capacity, block->release, block->context};
  destroy(block);
  if (range.Release) range.Release(range.Context, range.Data, range.Size);
}

}  // namespace zrt::net

using namespace zrt;
using namespace zrt::net;

void zrtNetBufPoolConfigInit(znetbufpoolconfig* config) {
  if (config) *config = kDefaults;
}

// The configuration is copied, so the caller's need not outlive the call.
znetbufpool* zrtNetBufPoolCreate(const znetbufpoolconfig* config) {
  if (!config) config = &kDefaults;
  return checkPoolConfig(*config) ? new (onHeap()) znetbufpool{*config} : nullptr;
}

// Refuses while blocks are live, since each would later return to a pool that is gone. The pool
// stays usable after the refusal.
bool zrtNetBufPoolDestroy(znetbufpool* pool) {
  if (!pool) return true;
  if (pool->info.LiveBlocks) {
    return kNetErrors.fail(ZERR_STATE, ZNET_ERROR_POOL_BUSY, "destroy-buffer-pool",
                           "buffer pool still owns live blocks");
  }
  zrtNetBufPoolTrim(pool, 0);
  destroy(pool);
  return true;
}

// Frees the largest classes first and returns the number of blocks, not bytes. It stops once the
// cache is within `retainBytes`, and 0 empties it.
size_t zrtNetBufPoolTrim(znetbufpool* pool, size_t retainBytes) {
  if (!pool) return 0;
  size_t freed = 0;
  for (int kind = ZNET_BUFFER_CLASS_COUNT - 1; kind >= 0; kind--) {
    for (; pool->cached[kind] && pool->info.CachedBytes > retainBytes; freed++) {
      destroy(pool->takeCached(kind));
    }
  }
  return freed;
}

void zrtNetBufPoolGet(const znetbufpool* pool, znetbufpoolinfo* info) {
  if (info) *info = pool ? pool->info : znetbufpoolinfo{};
}
