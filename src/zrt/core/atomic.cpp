/*
 * Exported atomic operations on 32-bit, 64-bit and pointer records. Each one validates the address
 * and the memory order, then works on the field through std::atomic_ref. The order that the caller
 * names only decides whether the call is accepted: the operation itself runs with the default,
 * sequentially consistent order, which is at least as strong as any other. A refused call sets
 * ZERR_ARGUMENT and, where it returns something, gives 0, null or false.
 */
#include "zrt/atomic.h"

#include <atomic>

#include "platform/thread.h"
#include "zrt/core/error.h"

namespace zrt {
namespace {

// Sets of orders, one bit each.
constexpr unsigned kRelaxed = 1 << ZMEMORY_RELAXED, kAcquire = 1 << ZMEMORY_ACQUIRE,
                   kRelease = 1 << ZMEMORY_RELEASE, kSequential = 1 << ZMEMORY_SEQ_CST;
// A load can't release and a store can't acquire, so each set leaves out the other's order, and
// both leave out acquire-release.
constexpr unsigned kForLoads = kRelaxed | kAcquire | kSequential;
constexpr unsigned kForStores = kRelaxed | kRelease | kSequential;
// Sets each bit up to that of the sequential order, so it also covers acquire-release, which has
// no constant here. With the sequential order as 4, this is 2 * 16 - 1 = 31.
constexpr unsigned kAny = 2 * kSequential - 1;
// What a compare-exchange may name for its failure, by the order of its success.
constexpr unsigned kForFailure[] = {kRelaxed, kRelaxed | kAcquire, kRelaxed, kRelaxed | kAcquire,
                                    kForLoads};

// The range is tested before the shift, since a shift by the width of the word or more is
// undefined. Acquire, as 1, is refused for a store: kForStores is binary 10101, and its bit 1 is
// clear.
bool checkOrder(unsigned order, unsigned allowed = kAny) {
  return (order <= ZMEMORY_SEQ_CST && (allowed >> order & 1)) || fail(ZERR_ARGUMENT);
}

template <class Record>
bool check(const Record* record, zmemoryorder order, unsigned allowed = kAny) {
  // std::atomic_ref needs an aligned object. The size of the record serves as the alignment, so an
  // 8-byte record must lie on a multiple of 8.
  if (!record || reinterpret_cast<uintptr_t>(record) % sizeof(Record)) return fail(ZERR_ARGUMENT);
  return checkOrder(order, allowed);
}

// The cast drops const, so that a load from a const record can use the same kind of reference as
// the writers, and volatile if the field has it.
template <class Record>
auto atomic(const Record* record) {
  using Value = std::remove_volatile_t<decltype(Record::Value)>;
  return std::atomic_ref(const_cast<Value&>(record->Value));
}

template <class Record, class Value>
bool compareExchange(Record* record, Value* expected, Value desired, zmemoryorder success,
                     zmemoryorder failure) {
  // `success` must pass its check first, because it is then the index into kForFailure, which has
  // one entry for each valid order.
  if (!check(record, success) || !checkOrder(failure, kForFailure[success])) return false;
  if (!expected) return fail(ZERR_ARGUMENT);
  // On a mismatch this stores the value it found in `*expected` and returns false without setting
  // an error. That is how a caller tells a lost race from a refused call. The strong form doesn't
  // fail while the values are equal.
  return atomic(record).compare_exchange_strong(*expected, desired);
}

}  // namespace
}  // namespace zrt

using namespace zrt;

// A plain write, not an atomic one, so no other thread may use the record yet. The relaxed order
// is passed only because the check wants one.
void zrtAtomic32Init(zatomic32* record, uint32 value) {
  if (check(record, ZMEMORY_RELAXED)) record->Value = value;
}
// A result of 0 may be the stored value or a refusal; only the current error tells them apart.
uint32 zrtAtomic32Load(const zatomic32* record, zmemoryorder order) {
  return check(record, order, kForLoads) ? atomic(record).load() : 0;
}
void zrtAtomic32Store(zatomic32* record, uint32 value, zmemoryorder order) {
  if (check(record, order, kForStores)) atomic(record).store(value);
}
uint32 zrtAtomic32Exchange(zatomic32* record, uint32 value, zmemoryorder order) {
  return check(record, order) ? atomic(record).exchange(value) : 0;
}
bool zrtAtomic32CompareExchange(zatomic32* record, uint32* expected, uint32 desired,
                                zmemoryorder success, zmemoryorder failure) {
  return compareExchange(record, expected, desired, success, failure);
}
// Returns the value before the addition. The sum wraps modulo 2^32 and is no error.
uint32 zrtAtomic32FetchAdd(zatomic32* record, uint32 operand, zmemoryorder order) {
  return check(record, order) ? atomic(record).fetch_add(operand) : 0;
}
uint32 zrtAtomic32FetchSub(zatomic32* record, uint32 operand, zmemoryorder order) {
  return check(record, order) ? atomic(record).fetch_sub(operand) : 0;
}
uint32 zrtAtomic32FetchAnd(zatomic32* record, uint32 operand, zmemoryorder order) {
  return check(record, order) ? atomic(record).fetch_and(operand) : 0;
}
uint32 zrtAtomic32FetchOr(zatomic32* record, uint32 operand, zmemoryorder order) {
  return check(record, order) ? atomic(record).fetch_or(operand) : 0;
}
uint32 zrtAtomic32FetchXor(zatomic32* record, uint32 operand, zmemoryorder order) {
  return check(record, order) ? atomic(record).fetch_xor(operand) : 0;
}

void zrtAtomic64Init(zatomic64* record, uint64 value) {
  if (check(record, ZMEMORY_RELAXED)) record->Value = value;
}
uint64 zrtAtomic64Load(const zatomic64* record, zmemoryorder order) {
  return check(record, order, kForLoads) ? atomic(record).load() : 0;
}
void zrtAtomic64Store(zatomic64* record, uint64 value, zmemoryorder order) {
  if (check(record, order, kForStores)) atomic(record).store(value);
}
uint64 zrtAtomic64Exchange(zatomic64* record, uint64 value, zmemoryorder order) {
  return check(record, order) ? atomic(record).exchange(value) : 0;
}
bool zrtAtomic64CompareExchange(zatomic64* record, uint64* expected, uint64 desired,
                                zmemoryorder success, zmemoryorder failure) {
  return compareExchange(record, expected, desired, success, failure);
}
uint64 zrtAtomic64FetchAdd(zatomic64* record, uint64 operand, zmemoryorder order) {
  return check(record, order) ? atomic(record).fetch_add(operand) : 0;
}
uint64 zrtAtomic64FetchSub(zatomic64* record, uint64 operand, zmemoryorder order) {
  return check(record, order) ? atomic(record).fetch_sub(operand) : 0;
}
uint64 zrtAtomic64FetchAnd(zatomic64* record, uint64 operand, zmemoryorder order) {
  return check(record, order) ? atomic(record).fetch_and(operand) : 0;
}
uint64 zrtAtomic64FetchOr(zatomic64* record, uint64 operand, zmemoryorder order) {
  return check(record, order) ? atomic(record).fetch_or(operand) : 0;
}
uint64 zrtAtomic64FetchXor(zatomic64* record, uint64 operand, zmemoryorder order) {
  return check(record, order) ? atomic(record).fetch_xor(operand) : 0;
}

void zrtAtomicPtrInit(zatomicptr* record, ptr value) {
  if (check(record, ZMEMORY_RELAXED)) record->Value = value;
}
ptr zrtAtomicPtrLoad(const zatomicptr* record, zmemoryorder order) {
  return check(record, order, kForLoads) ? atomic(record).load() : nullptr;
}
void zrtAtomicPtrStore(zatomicptr* record, ptr value, zmemoryorder order) {
  if (check(record, order, kForStores)) atomic(record).store(value);
}
ptr zrtAtomicPtrExchange(zatomicptr* record, ptr value, zmemoryorder order) {
  return check(record, order) ? atomic(record).exchange(value) : nullptr;
}
// Pointers are compared by address alone, so a value that was changed and then changed back still
// matches.
bool zrtAtomicPtrCompareExchange(zatomicptr* record, ptr* expected, ptr desired,
                                 zmemoryorder success, zmemoryorder failure) {
  return compareExchange(record, expected, desired, success, failure);
}

// The fence is the same for each valid order, even a relaxed one.
void zrtAtomicThreadFence(zmemoryorder order) {
  if (checkOrder(order)) platform::fenceMemory();
}

// Restrains only the compiler, between a thread and a signal handler on that thread; it emits no
// processor fence.
void zrtAtomicSignalFence(zmemoryorder order) {
  if (checkOrder(order)) std::atomic_signal_fence(std::memory_order_seq_cst);
}

void zrtAtomicPause() { platform::pauseProcessor(); }

// These are the widths of the 32-bit and 64-bit values above; any other size gives false.
bool zrtAtomicIsLockFree(size_t size) { return size == 4 || size == 8; }
