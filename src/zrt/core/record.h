// What the caller-owned records of pools and containers have in common.
#pragma once

#include <span>

#include "zrt/core/checked.h"

namespace zrt {

constexpr size_t kHeapAlignment = 16;

constexpr bool isPowerOfTwo(size_t number) { return (number ^ (number - 1)) > number - 1; }

// Here and below, `alignment` is a power of two.
constexpr size_t alignUp(size_t size, size_t alignment) {
  return (size + alignment - 1) & -alignment;
}
inline uint8* alignUp(void* address, size_t alignment) {
  return static_cast<uint8*>(address) + (-reinterpret_cast<uintptr_t>(address) & (alignment - 1));
}
constexpr bool isAligned(size_t size, size_t alignment) { return (size & (alignment - 1)) == 0; }
inline bool isAligned(const void* address, size_t alignment) {
  return isAligned(reinterpret_cast<uintptr_t>(address), alignment);
}

// What a heap block needs in addition, so that `alignUp` finds an aligned start inside it.
constexpr size_t alignmentSlack(size_t alignment) {
  return alignment > kHeapAlignment ? alignment - 1 : 0;
}

// A heap block with room for `size` bytes from `alignUp(block, alignment)` on.
inline ptr allocateAlignable(size_t size, size_t alignment, Site site = {}) {
  if (!addSizes(size, alignmentSlack(alignment), &size)) return nullptr;
  return zrtMallocAt(size, site.file, site.line);
}

// Where a payload of `size` bytes starts behind a header, if that and its end can be expressed.
inline bool placeBehind(size_t header, size_t size, size_t alignment, size_t* offset) {
  if (size == 0 || !isPowerOfTwo(alignment)) return fail(ZERR_ARGUMENT);
  *offset = alignUp(header, alignment);
  return addSizes(*offset, size, &size);
}

// Whether `placeBehind` could have given this offset.
constexpr bool isPlacedBehind(size_t header, size_t size, size_t alignment, size_t offset) {
  return offset >= header && offset + size > offset && isPowerOfTwo(alignment) &&
         isAligned(offset, alignment);
}

// Every Create: `createRecord(zrtMapInit)(valueSize)` is a record on the heap, set up by its Init.
// The arguments come apart, because behind any number of them there is no place for the site.
template <class Record, class... Parameters>
auto createRecord(bool (*init)(Record*, Parameters...), Site site = {}) {
  return [=](Parameters... arguments) -> Record* {
    Owned<Record> record(new (onHeap(0, site)) Record);
    return record && init(record.get(), arguments...) ? record.release() : nullptr;
  };
}

// Every Destroy of a record with Flags. Unit zeroes them unless it refuses, and then the record
// must stay too.
template <class Record>
void destroyRecord(void (*unit)(Record*), Record* record) {
  if (!record) return;
  if (record->Flags) unit(record);
  if (!record->Flags) zrtFree(record);
}

// The Guard of a state record: four characters, the first in the highest byte.
consteval uint32 guardOf(const char (&name)[5]) {
  return name[0] << 24 | name[1] << 16 | name[2] << 8 | name[3];
}

// Marks a structural change, which ends the iterators. 0 is skipped.
inline void advanceVersion(uint64& version) {
  if (++version == 0) version = 1;
}

// How every iteration begins, so that an iterator that was refused reads as ended.
bool resetIterator(auto* iterator) {
  if (!iterator) return fail(ZERR_ARGUMENT);
  *iterator = {};
  return true;
}

// Stores a result that the caller may not have asked for.
template <class T>
void setOptional(T* output, std::type_identity_t<T> value) {
  if (output) *output = value;
}

// Keeps a flag raised for a scope, and leaves it raised if it was before. The flags of a const
// record may be raised too: they are how a query defends itself against its own callbacks.
template <class Flags>
class RaisedFlag {
 public:
  RaisedFlag(const Flags& flags, std::type_identity_t<Flags> flag)
      : flags_(const_cast<Flags&>(flags)), raised_(flag & ~flags) {
    flags_ |= raised_;
  }
  RaisedFlag(const RaisedFlag&) = delete;
  ~RaisedFlag() { flags_ &= ~raised_; }

 private:
  Flags& flags_;
  Flags raised_;
};

// For a container that must tell in constant time whether an output lies in one of its blocks. An
// output lies within one object, so its first byte decides.

// The live heap block that an address lies in; empty if there is none.
std::span<uint8> heapBlockAround(const void* address);
// A word of a block that may be anybody's, so its value is only a hint. 0 outside the block.
uint64 peekWord(std::span<const uint8> block, const void* place);

}  // namespace zrt
