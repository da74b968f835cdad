// Five stacks from one template, over three ways of storing items. A storage says whether its
// record is sound and trusts it from then on.
#include "zrt/stack.h"

#include <span>

#include "zrt/data/array.h"

namespace zrt::data {
namespace {

// Stacks in a growing array. The record is the array's own, so the array functions do the work.
struct InArray {
  using Record = zstack;

  static bool isSound(const zstack& stack) { return isArray(stack); }
  static ptr at(const zstack* stack, size_t index) { return itemAt(stack, index); }
  static ptr add(zstack* stack) { return zrtArrayAdd(stack, 1); }
  static bool push(zstack* stack, const void* item) { return zrtArrayPush(stack, item); }
  static bool overlaps(const zstack* stack, const void* data, size_t size) {
    return overlapsBlock(stack, data, size);
  }
  static void release(zstack* stack) { zrtArrayUnit(stack); }
};

// For a storage whose items stay where they are when one is added.
template <class Storage>
bool addCopy(typename Storage::Record* stack, const void* item) {
  // memmove returns its target, so the result is true once a place was found. An `item` inside the
  // stack is still where it was after add(), which is why this needs storage that does not move.
  ptr top = Storage::add(stack);
  return top && std::memmove(top, item, stack->ItemSize);
}

struct InBuffer {
  using Record = zfixedstack;

  // A size above 0 rules out an empty item and an empty buffer. Allocation is either null, for
  // memory that the caller supplied, or the buffer itself.
  static bool isSound(const zfixedstack& stack) {
    size_t size;
    return !__builtin_mul_overflow(stack.ItemSize, stack.Capacity, &size) && size > 0 &&
           zrtMemRangeValid(stack.Data, size) && stack.Count <= stack.Capacity &&
           (!stack.Allocation || stack.Allocation == stack.Data);
  }
  static ptr at(const zfixedstack* stack, size_t index) { return itemAt(stack, index); }
  static ptr add(zfixedstack* stack) {
    // The buffer never grows. A full stack reports ZERR_AGAIN and stays unchanged.
    if (stack->Count == stack->Capacity) return fail(ZERR_AGAIN);
    return itemAt(stack, stack->Count++);
  }
  static bool push(zfixedstack* stack, const void* item) {
    size_t size = stack->ItemSize;
    // An item from the buffer itself is accepted only if it lies within the live part, not in the
    // unused room behind the top.
    if (overlaps(stack, item, size) && !isLiveRange(stack, item, size)) return fail(ZERR_ARGUMENT);
    return addCopy<InBuffer>(stack, item);
  }
  static bool overlaps(const zfixedstack* stack, const void* data, size_t size) {
    // The whole capacity counts here, not just the items in use.
    return zrtMemRangesOverlap(data, size, stack->Data, stack->Capacity * stack->ItemSize);
  }
  static void release(zfixedstack* stack) { zrtFree(stack->Allocation); }
};

// Blocks lists the heap blocks. Each starts with a header that holds its index in that list, and
// its items start at the first aligned address behind that.
struct InBlocks {
  using Record = zblockstack;

  static constexpr size_t kHeaderSize = kHeapAlignment;

  // The layout comes first, as it guarantees that BlockItems is not 0 for the divisions elsewhere.
  // Capacity must match the block list exactly, so whatever changes that list has to update both.
  static bool isSound(const zblockstack& stack) {
    size_t size;
    return isLayout(stack.ItemSize, stack.Alignment, stack.BlockItems) &&
           !__builtin_mul_overflow(stack.ItemSize, stack.BlockItems, &size) &&
           isArray(stack.Blocks) && stack.Blocks.ItemSize == sizeof(ptr) &&
           stack.Capacity == stack.Blocks.Count * stack.BlockItems && stack.Count <= stack.Capacity;
  }
  // With 4 items of 8 bytes to a block, index 10 is in block 10 / 4 = 2, at item 10 % 4 = 2, 16
  // bytes behind the first. Growing adds blocks without moving old ones, so item addresses stay
  // valid.
  static ptr at(const zblockstack* stack, size_t index) {
    auto* block = static_cast<bytes>(blocksOf(stack)[index / stack->BlockItems]);
    uint8* items = alignUp(block + kHeaderSize, stack->Alignment);
    return items + index % stack->BlockItems * stack->ItemSize;
  }
  static ptr add(zblockstack* stack) {
    return reserve(stack, stack->Count + 1) ? at(stack, stack->Count++) : nullptr;
  }
  static bool push(zblockstack* stack, const void* item) { return addCopy<InBlocks>(stack, item); }
  // Finds out whether `data` lies in one of the stack's blocks without searching the list. The
  // first word of the heap block around it is taken as an index, and since a foreign block can
  // hold any number there, the list entry must be that very block.
  static bool overlaps(const zblockstack* stack, const void* data, size_t) {
    std::span<uint8> block = heapBlockAround(data);
    uint64 index = peekWord(block, block.data());
    return index < stack->Blocks.Count && blocksOf(stack)[index] == block.data();
  }
  static void release(zblockstack* stack) {
    // The block list is followed only in a sound record.
    if (isSound(*stack)) keepBlocks(stack, 0);
    zrtArrayUnit(&stack->Blocks);
  }

  // The item size must be a multiple of the alignment, so that aligning the first item of a block
  // aligns the rest. Items of 24 bytes can be aligned to 8, but not to 16.
  static bool isLayout(size_t itemSize, size_t alignment, size_t blockItems) {
    return itemSize > 0 && blockItems > 0 && isPowerOfTwo(alignment) &&
           isAligned(itemSize, alignment);
  }

  // Adds whole blocks until `count` items fit, or changes neither the blocks nor the capacity.
  // With 4 items to a block, a count of 9 needs 3 blocks and gives a capacity of 12.
  static bool reserve(zblockstack* stack, size_t count) {
    if (count <= stack->Capacity) return true;
    size_t had = stack->Blocks.Count, needed = blocksFor(stack, count), capacity;
    // Both the new capacity and the room in the list are settled before the first block is
    // allocated.
    if (!multiplySizes(needed, stack->BlockItems, &capacity) ||
        !reserveArray(&stack->Blocks, needed)) {
      return false;
    }
    while (stack->Blocks.Count < needed) {
      // This sum needs no overflow check, because zrtBlockStackInitLayout has refused layouts for
      // which it would not fit.
      ptr block =
          allocateAlignable(kHeaderSize + stack->ItemSize * stack->BlockItems, stack->Alignment);
      if (!block) {
        // Frees the blocks added so far and sets the list and the capacity back.
        keepBlocks(stack, had);
        return false;
      }
      // Writes the block's index into its header, where overlaps() looks for it. The list has room
      // reserved, so this push does not have to grow it.
      zrtPtrArrayPush(&stack->Blocks, new (block) uint64(stack->Blocks.Count));
    }
    stack->Capacity = capacity;
    return true;
  }

  // Frees the blocks behind the last item. With 4 items to a block, 5 items keep 2 blocks and an
  // empty stack keeps none.
  static void trim(zblockstack* stack) { keepBlocks(stack, blocksFor(stack, stack->Count)); }

 private:
  static std::span<ptr> blocksOf(const zblockstack* stack) {
    return {reinterpret_cast<ptr*>(stack->Blocks.Data), stack->Blocks.Count};
  }
  // Rounds up without adding to `count` first, which could overflow.
  static size_t blocksFor(const zblockstack* stack, size_t count) {
    return count / stack->BlockItems + (count % stack->BlockItems != 0);
  }
  // Frees the blocks from index `count` on, which must not exceed their number. Count and Capacity
  // change together to keep the record sound, and the list keeps its own memory.
  static void keepBlocks(zblockstack* stack, size_t count) {
    for (ptr block : blocksOf(stack).subspan(count)) zrtFree(block);
    stack->Blocks.Count = count;
    stack->Capacity = count * stack->BlockItems;
  }
};

// The operations common to all the stacks. They check the record once and then leave it to the
// storage to find, add or release items. With kOfPointers, a record whose items are not of pointer
// size is refused, as reading them as pointers would go wrong.
template <class Storage, bool kOfPointers = false>
struct Stack {
  using Record = typename Storage::Record;

  static bool check(const Record* stack) {
    if (!stack) return fail(ZERR_ARGUMENT);
    return (Storage::isSound(*stack) && (!kOfPointers || stack->ItemSize == sizeof(ptr))) ||
           fail(ZERR_STATE);
  }

  // Works without check(), so a damaged record can be given up too. What is freed then is up to
  // the storage.
  static void unit(Record* stack) {
    if (!stack) return;
    Storage::release(stack);
    *stack = {};
  }

  static void destroy(Record* stack) {
    unit(stack);
    zrtFree(stack);
  }

  static void clear(Record* stack) {
    // Only the count is reset. The storage is kept for later items.
    if (check(stack)) stack->Count = 0;
  }

  // Counts from the bottom, so index 0 is the oldest item.
  static ptr get(const Record* stack, size_t index) {
    return check(stack) && checkIndex(stack, index) ? Storage::at(stack, index) : nullptr;
  }

  static ptr peek(const Record* stack, size_t depth) {
    if (!check(stack) || !checkIndex(stack, depth)) return nullptr;
    // Depth 0 is the top. In a stack of 5, depth 1 gives index 5 - 1 - 1 = 3. The depth was
    // checked against Count above, so this cannot wrap.
    return Storage::at(stack, stack->Count - 1 - depth);
  }

  // Returns the place of the new top item, which already counts, for the caller to fill.
  static ptr add(Record* stack) { return check(stack) ? Storage::add(stack) : nullptr; }

  static bool push(Record* stack, const void* item) {
    return check(stack) && (item || fail(ZERR_ARGUMENT)) && Storage::push(stack, item);
  }

  static bool pop(Record* stack, ptr item) {
    // Also covers the check of the record and the empty stack, which fails like any index out of
    // range.
    ptr top = peek(stack, 0);
    if (!top) return false;
    if (item) {
      // Refused before the count changes, so the item stays on the stack. It also keeps the ranges
      // apart, as memcpy requires.
      if (Storage::overlaps(stack, item, stack->ItemSize)) return fail(ZERR_ARGUMENT);
      std::memcpy(item, top, stack->ItemSize);
    }
    stack->Count--;
    return true;
  }
};

using ArrayStack = Stack<InArray>;
using PointerStack = Stack<InArray, true>;
using FixedStack = Stack<InBuffer>;
using FixedPointerStack = Stack<InBuffer, true>;
using BlockStack = Stack<InBlocks>;

}  // namespace
}  // namespace zrt::data

using namespace zrt;
using namespace zrt::data;

// clang-format off
#define DEFINE_STACK(Name, Kind)                                                                  \
  void Name##Unit(Kind::Record* stack) { Kind::unit(stack); }                                     \
  void Name##Destroy(Kind::Record* stack) { Kind::destroy(stack); }                               \
  void Name##Clear(Kind::Record* stack) { Kind::clear(stack); }

// The plain and the Const functions share one implementation. They differ in whether the caller
// may write through the result.
#define DEFINE_ITEM_STACK(Name, Kind)                                                             \
  DEFINE_STACK(Name, Kind)                                                                        \
  ptr Name##Add(Kind::Record* stack) { return Kind::add(stack); }                                 \
  bool Name##Push(Kind::Record* stack, const void* item) { return Kind::push(stack, item); }      \
  bool Name##Pop(Kind::Record* stack, ptr item) { return Kind::pop(stack, item); }                \
  ptr Name##Get(Kind::Record* stack, size_t index) { return Kind::get(stack, index); }            \
  ptr Name##Peek(Kind::Record* stack, size_t depth) { return Kind::peek(stack, depth); }          \
  ptr Name##Top(Kind::Record* stack) { return Kind::peek(stack, 0); }                             \
  const void* Name##ConstGet(const Kind::Record* stack, size_t index) {                           \
    return Kind::get(stack, index);                                                               \
  }                                                                                               \
  const void* Name##ConstPeek(const Kind::Record* stack, size_t depth) {                          \
    return Kind::peek(stack, depth);                                                              \
  }                                                                                               \
  const void* Name##ConstTop(const Kind::Record* stack) { return Kind::peek(stack, 0); }

// Pushes the address of the parameter, which is never null, so a null pointer can be stored like
// any other value. The getters return the stored pointer instead of its place.
#define DEFINE_POINTER_STACK(Name, Kind)                                                          \
  DEFINE_STACK(Name, Kind)                                                                        \
  bool Name##Push(Kind::Record* stack, ptr value) { return Kind::push(stack, &value); }           \
  bool Name##Pop(Kind::Record* stack, ptr* value) { return Kind::pop(stack, value); }             \
  ptr Name##Get(const Kind::Record* stack, size_t index) {                                        \
    return pointerIn(Kind::get(stack, index));                                                    \
  }                                                                                               \
  ptr Name##Peek(const Kind::Record* stack, size_t depth) {                                       \
    return pointerIn(Kind::peek(stack, depth));                                                   \
  }                                                                                               \
  ptr Name##Top(const Kind::Record* stack) { return Name##Peek(stack, 0); }
// clang-format on

DEFINE_ITEM_STACK(zrtStack, ArrayStack)
DEFINE_ITEM_STACK(zrtFixedStack, FixedStack)
DEFINE_ITEM_STACK(zrtBlockStack, BlockStack)
DEFINE_POINTER_STACK(zrtPtrStack, PointerStack)
DEFINE_POINTER_STACK(zrtPtrFixedStack, FixedPointerStack)

// ---- In an array ----

bool zrtStackInit(zstack* stack, size_t itemSize) { return zrtArrayInit(stack, itemSize); }

// The functions that set up, reserve and trim pass straight to the array, since the stack adds no
// state of its own.
bool zrtStackInitAligned(zstack* stack, size_t itemSize, size_t alignment) {
  return zrtArrayInitAligned(stack, itemSize, alignment);
}

zstack* zrtStackCreate(size_t itemSize) { return zrtArrayCreate(itemSize); }

zstack* zrtStackCreateAligned(size_t itemSize, size_t alignment) {
  return zrtArrayCreateAligned(itemSize, alignment);
}

bool zrtStackReserve(zstack* stack, size_t capacity) { return zrtArrayReserve(stack, capacity); }
bool zrtStackTrim(zstack* stack) { return zrtArrayTrim(stack); }

// The same holds for stacks of pointers, over the array of pointers.
bool zrtPtrStackInit(zptrstack* stack) { return zrtPtrArrayInit(stack); }
zptrstack* zrtPtrStackCreate() { return zrtPtrArrayCreate(); }

bool zrtPtrStackReserve(zptrstack* stack, size_t capacity) {
  return zrtPtrArrayReserve(stack, capacity);
}

bool zrtPtrStackTrim(zptrstack* stack) { return zrtPtrArrayTrim(stack); }

// ---- In a fixed buffer ----

bool zrtFixedStackInit(zfixedstack* stack, ptr memory, size_t size, size_t itemSize) {
  // At least one item must fit, and the record must not lie in the memory it manages, where a push
  // could overwrite it. Bytes left over at the end stay unused: 100 bytes hold 4 items of 24.
  // Allocation stays null, so the memory remains the caller's.
  if (!stack || itemSize == 0 || itemSize > size || !zrtMemRangeValid(memory, size) ||
      zrtMemRangesOverlap(memory, size, stack, sizeof *stack)) {
    return fail(ZERR_ARGUMENT);
  }
  *stack = {.Data = static_cast<bytes>(memory), .ItemSize = itemSize, .Capacity = size / itemSize};
  return true;
}

zfixedstack* zrtFixedStackCreate(size_t capacity, size_t itemSize) {
  size_t size;
  if (!multiplySizes(capacity, itemSize, &size)) return nullptr;
  if (size == 0) return fail(ZERR_ARGUMENT);
  // Owned frees the buffer if creating the record fails. Only a finished record takes it over,
  // through Allocation.
  Owned<uint8> buffer(static_cast<bytes>(zrtMalloc(size)));
  zfixedstack* stack =
      buffer ? createRecord(zrtFixedStackInit)(buffer.get(), size, itemSize) : nullptr;
  if (stack) stack->Allocation = buffer.release();
  return stack;
}

// Returns 0 for a full stack as well as for a refused one.
size_t zrtFixedStackSpace(const zfixedstack* stack) {
  return FixedStack::check(stack) ? stack->Capacity - stack->Count : 0;
}

bool zrtPtrFixedStackInit(zptrfixedstack* stack, ptr* memory, size_t capacity) {
  if (!stack || !memory) return fail(ZERR_ARGUMENT);
  size_t size;
  // A capacity of 0 gives a size of 0, which zrtFixedStackInit refuses.
  return multiplySizes(capacity, sizeof(ptr), &size) &&
         zrtFixedStackInit(stack, memory, size, sizeof(ptr));
}

zptrfixedstack* zrtPtrFixedStackCreate(size_t capacity) {
  return zrtFixedStackCreate(capacity, sizeof(ptr));
}

size_t zrtPtrFixedStackSpace(const zptrfixedstack* stack) {
  // The functions for plain items accept any item size, so the pointer size is checked here.
  return holdsPointers(stack) ? zrtFixedStackSpace(stack) : 0;
}

// ---- In blocks ----

bool zrtBlockStackInit(zblockstack* stack, size_t itemSize) {
  // Has to come first, because the next line divides by the size.
  if (itemSize == 0) return fail(ZERR_ARGUMENT);
  // The lowest set bit is the largest power of two that divides the size, 8 for an item of 24
  // bytes. It serves as the alignment unless the heap's is smaller. An item larger than the
  // default block gives a `fitting` of 0, which is raised to 1.
  size_t fitting = ZRT_BLOCK_STACK_BYTES_DEFAULT / itemSize, lowestBit = itemSize & -itemSize;
  return zrtBlockStackInitLayout(stack, itemSize, std::min(lowestBit, kHeapAlignment),
                                 std::clamp<size_t>(fitting, 1, ZRT_BLOCK_STACK_ITEMS_MAX));
}

bool zrtBlockStackInitLayout(zblockstack* stack, size_t itemSize, size_t alignment,
                             size_t blockItems) {
  if (!stack || !InBlocks::isLayout(itemSize, alignment, blockItems)) return fail(ZERR_ARGUMENT);
  size_t size;
  // Tests the size of a whole block, with its header and the room for aligning the items, so that
  // reserve() can compute it freely.
  if (!multiplySizes(itemSize, blockItems, &size) ||
      !addSizes(size, alignment + InBlocks::kHeaderSize, &size)) {
    return false;
  }
  *stack = {.ItemSize = itemSize, .BlockItems = blockItems, .Alignment = alignment};
  // Only the empty list is set up here. The first add or reserve allocates blocks.
  return zrtPtrArrayInit(&stack->Blocks);
}

zblockstack* zrtBlockStackCreate(size_t itemSize) {
  return createRecord(zrtBlockStackInit)(itemSize);
}

zblockstack* zrtBlockStackCreateLayout(size_t itemSize, size_t alignment, size_t blockItems) {
  return createRecord(zrtBlockStackInitLayout)(itemSize, alignment, blockItems);
}

bool zrtBlockStackReserve(zblockstack* stack, size_t capacity) {
  // InBlocks::reserve relies on a sound record, so the check must stay in front.
  return BlockStack::check(stack) && InBlocks::reserve(stack, capacity);
}

// Fails only for a refused record, as freeing blocks needs no new memory.
bool zrtBlockStackTrim(zblockstack* stack) {
  if (!BlockStack::check(stack)) return false;
  InBlocks::trim(stack);
  return true;
}
