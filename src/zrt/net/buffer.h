// The blocks behind zrt/net_buffer.h.
//
// Every block of a chain holds bytes, with one exception: a reserved tail stays linked when it is
// consumed, because somebody is writing behind it.
#pragma once

#include "zrt/core/ownership.h"
#include "zrt/net_buffer.h"

// One allocation: this header, followed by the bytes if they are the block's own.
struct znetblock {
  // Kinds below kDynamic are the pool's size classes.
  enum Kind : uint8 { kDynamic = ZNET_BUFFER_CLASS_COUNT, kReference, kFile };

  znetblock* next = nullptr;
  znetbufpool* pool = nullptr;
  uint8* data = nullptr;  // Of a file extent, its descriptor.
  size_t begin = 0;       // What is left to read lies from `begin` to `end`.
  size_t end = 0;
  size_t capacity = 0;  // References and file extents are full from the start.
  znetreleaseproc release = nullptr;
  ptr context = nullptr;
  Kind kind = kDynamic;

  bool isFile() const { return kind == kFile; }
  size_t size() const { return end - begin; }
  znetspan readable() const { return {data + begin, size()}; }
  znetwspan room() const { return {data + end, capacity - end}; }
};

// One allocation too.
struct znetbytes {
  zrt::RefCount references;
  size_t size = 0;

  uint8* data() const { return reinterpret_cast<uint8*>(const_cast<znetbytes*>(this + 1)); }
};

namespace zrt::net {

// In a pool of the default sizes. A larger block comes from the heap each time, which costs more
// than filling it.
inline constexpr size_t kLargestPooledBlock = 32 << 10;

// Sets the error of zrtNetBufPoolCreate.
bool checkPoolConfig(const znetbufpoolconfig& config);

// An empty block with room for at least `size` bytes. `pool` may be null.
znetblock* newBlock(znetbufpool* pool, size_t size);
// A reference or a file extent.
znetblock* newExternalBlock(znetbufpool* pool, znetblock::Kind kind, const znetref& range);
// For a block outside any chain. Its release procedure runs last, and so may use the pool.
void releaseBlock(znetblock* block);

// The caller fills the bytes before it shares them.
znetbytes* newBytes(size_t size);

}  // namespace zrt::net
