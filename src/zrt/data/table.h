// The hash table under maps and sets, which name its fields alike.
//
// Each entry is a heap block of its own, so it never moves. It is in two lists: its bucket's chain,
// and the order of insertion from First to Last. It keeps its hash, so a rehash needs no keys and
// equality is asked only when the hashes agree. The buckets double at a load of three quarters.
//
// A record adds, found through its entry type, the flags kInCallback and kFrozen and the functions
// isSound(record), sizeOf(record, entry) and dropPayload(record, entry).
//
// Apart from the checks at the end, everything here trusts the record, and finding writes nothing.
#pragma once

#include <algorithm>
#include <type_traits>

#include "zrt/core/record.h"

namespace zrt::data::table {

constexpr size_t kMinBuckets = 16;
constexpr size_t kMaxBuckets = size_t{1} << 60;

// What a lookup reads comes last, next to the payload.
template <class Entry>
struct EntryHeader {
  ptr allocation;
  Entry* previous;
  Entry* next;
  Entry* chain;
  uint64 hash;
};

template <class Record>
using EntryOf = std::remove_pointer_t<decltype(Record::First)>;

template <class Record>
RaisedFlag<uint32> enterCallback(const Record* record) {
  return {record->Flags, EntryOf<Record>::kInCallback};
}

template <class Record>
RaisedFlag<uint32> freeze(const Record* record) {
  return {record->Flags, EntryOf<Record>::kFrozen};
}

// ---- Buckets ----

constexpr size_t thresholdOf(size_t bucketCount) { return bucketCount - bucketCount / 4; }

// The fewest buckets for `count` entries; more than kMaxBuckets if that can't be.
constexpr size_t bucketsFor(size_t count) {
  size_t buckets = kMinBuckets;
  while (thresholdOf(buckets) < count && buckets <= kMaxBuckets) buckets *= 2;
  return buckets;
}

// The head of a chain. Addresses leave the top 16 bits of the word free, and each entry sets one of
// them by its hash, so that most lookups of a missing key end here without touching an entry. The
// bits are cleared only when the chain runs empty.
template <class Entry>
class Bucket {
 public:
  bool mayHold(uint64 hash) const { return word_ & bitFor(hash); }
  Entry* head() const { return reinterpret_cast<Entry*>(word_ & kAddress); }

  void push(Entry* entry) {
    entry->chain = head();
    setHead(entry);
    word_ |= bitFor(entry->hash);
  }

  void remove(Entry* entry) {
    if (entry == head()) return setHead(entry->chain);
    Entry* before = head();
    while (before->chain != entry) before = before->chain;
    before->chain = entry->chain;
  }

 private:
  static constexpr uint64 kAddress = (uint64{1} << 48) - 1;

  static uint64 bitFor(uint64 hash) { return (kAddress + 1) << (hash >> 60); }
  void setHead(Entry* entry) {
    word_ = entry ? (word_ & ~kAddress) | reinterpret_cast<uintptr_t>(entry) : 0;
  }

  uint64 word_;
};

template <class Record>
auto& bucketOf(const Record* record, uint64 hash) {
  auto* buckets = reinterpret_cast<Bucket<EntryOf<Record>>*>(record->Buckets);
  return buckets[hash & (record->BucketCount - 1)];
}

void chain(auto* record, auto* entry) { bucketOf(record, entry->hash).push(entry); }

// Rehashes into the buckets for `count` entries. `prepare` runs when these are allocated and
// nothing has changed yet, and may call it off.
template <class Record>
bool rehash(Record* record, size_t count, auto prepare) {
  using Entry = EntryOf<Record>;
  size_t bucketCount = bucketsFor(count);
  if (bucketCount > kMaxBuckets) return failSizeOverflow();
  Owned<Entry*> buckets(static_cast<Entry**>(zrtCalloc(bucketCount, sizeof(Entry*))));
  if (!buckets || !prepare()) return false;

  buckets.reset(std::exchange(record->Buckets, buckets.release()));
  record->BucketCount = bucketCount;
  record->Threshold = thresholdOf(bucketCount);
  for (Entry* entry = record->First; entry; entry = entry->next) chain(record, entry);
  return true;
}

bool reserve(auto* record, size_t count) {
  return count <= record->Threshold || rehash(record, count, [] { return true; });
}

bool trim(auto* record) {
  if (record->Count > 0) {
    return bucketsFor(record->Count) == record->BucketCount ||
           rehash(record, record->Count, [] { return true; });
  }
  zrtFree(std::exchange(record->Buckets, nullptr));
  record->BucketCount = record->Threshold = 0;
  return true;
}

// ---- Entries ----

// The entry of this hash that `matches`, or null.
template <class Record>
inline EntryOf<Record>* find(const Record* record, uint64 hash, auto matches) {
  if (!record->Buckets || !bucketOf(record, hash).mayHold(hash)) return nullptr;
  auto* entry = bucketOf(record, hash).head();
  while (entry && !(entry->hash == hash && matches(entry))) entry = entry->chain;
  return entry;
}

// An entry of `size` bytes, header included, that is in no list yet.
template <class Record>
EntryOf<Record>* allocate(const Record* record, uint64 hash, size_t size) {
  ptr block = allocateAlignable(size, record->Alignment);
  if (!block) return nullptr;
  auto* entry = reinterpret_cast<EntryOf<Record>*>(alignUp(block, record->Alignment));
  entry->allocation = block;
  entry->hash = hash;
  return entry;
}

// Drops the payload of an entry that is in no list, and frees it.
void release(auto* record, auto* entry) {
  if (record->Drop) dropPayload(record, entry);
  zrtFree(entry->allocation);
}

// There must be room.
void link(auto* record, auto* entry) {
  chain(record, entry);
  entry->next = nullptr;
  entry->previous = std::exchange(record->Last, entry);
  (entry->previous ? entry->previous->next : record->First) = entry;
  record->Count++;
  advanceVersion(record->Version);
}

void unlink(auto* record, auto* entry) {
  bucketOf(record, entry->hash).remove(entry);
  (entry->previous ? entry->previous->next : record->First) = entry->next;
  (entry->next ? entry->next->previous : record->Last) = entry->previous;
  record->Count--;
  advanceVersion(record->Version);
}

// Adds the entry that `make` returns, for a key that is missing. Nothing can fail after `make`, so
// what it did never needs undoing.
template <class Record>
EntryOf<Record>* insert(Record* record, auto make) {
  EntryOf<Record>* entry = nullptr;
  auto prepare = [&] { return (entry = make()) != nullptr; };
  if (record->Count < record->Threshold ? prepare() : rehash(record, record->Count + 1, prepare)) {
    link(record, entry);
  }
  return entry;
}

void remove(auto* record, auto* entry) {
  unlink(record, entry);
  release(record, entry);
}

// Removes an entry whose payload the caller has taken over.
void erase(auto* record, auto* entry) {
  unlink(record, entry);
  zrtFree(entry->allocation);
}

// Leaves the record's fields dangling.
void releaseAll(auto* record) {
  for (auto* entry = record->First; entry;) {
    release(record, std::exchange(entry, entry->next));
  }
}

void clear(auto* record) {
  if (record->Count == 0) return;
  releaseAll(record);
  std::fill_n(record->Buckets, record->BucketCount, nullptr);
  record->First = record->Last = nullptr;
  record->Count = 0;
  advanceVersion(record->Version);
}

void unit(auto* record) {
  releaseAll(record);
  if (record->Buckets) zrtFree(record->Buckets);
  *record = {};
}

// ---- The checks of the exported operations ----

inline bool hasSoundBuckets(const auto* record) {
  size_t buckets = record->BucketCount;
  bool empty = record->Count == 0;
  return record->Version != 0 && !record->Buckets == !buckets &&
         (buckets & ((buckets - 1) | (kMinBuckets - 1) | ~(2 * kMaxBuckets - 1))) == 0 &&
         record->Threshold == thresholdOf(buckets) && record->Count <= record->Threshold &&
         !record->First == empty && !record->Last == empty;
}

inline bool checkWithout(const auto* record, uint32 flags) {
  if (!record) return fail(ZERR_ARGUMENT);
  return (!(record->Flags & flags) && isSound(record) && hasSoundBuckets(record)) ||
         fail(ZERR_STATE);
}

template <class Record>
inline bool checkReadable(const Record* record) {
  return checkWithout(record, EntryOf<Record>::kInCallback);
}

template <class Record>
inline bool checkWritable(const Record* record) {
  return checkWithout(record, EntryOf<Record>::kInCallback | EntryOf<Record>::kFrozen);
}

bool checkEmpty(const auto* record) {
  return checkWritable(record) && (record->Count == 0 || fail(ZERR_STATE));
}

bool overlapsTable(const auto* record, const void* data, size_t size) {
  return zrtMemRangesOverlap(data, size, record, sizeof *record) ||
         zrtMemRangesOverlap(data, size, record->Buckets, record->BucketCount * sizeof(ptr));
}

bool overlapsEntry(const auto* record, const auto* entry, const void* data, size_t size) {
  size_t blockSize = sizeOf(record, entry) + alignmentSlack(record->Alignment);
  return zrtMemRangesOverlap(data, size, entry->allocation, blockSize);
}

template <class Record>
bool overlapsAnything(const Record* record, const void* data, size_t size) {
  if (overlapsTable(record, data, size)) return true;
  std::span<uint8> block = heapBlockAround(data);
  if (block.empty()) return false;
  // If the block is one of the entries, its hash leads to it.
  auto* suspect = reinterpret_cast<EntryOf<Record>*>(alignUp(block.data(), record->Alignment));
  uint64 hash = peekWord(block, &suspect->hash);
  return find(record, hash, [&](auto* entry) { return entry == suspect; });
}

// ---- Walks, with their checks ----

size_t visit(const auto* record, bool hasVisitor, auto visitor) {
  if (!checkWritable(record)) return 0;
  if (!hasVisitor) return fail(ZERR_ARGUMENT).as(0);
  auto frozen = freeze(record);
  size_t calls = 0;
  for (auto* entry = record->First; entry; entry = entry->next) {
    calls++;
    if (!visitor(entry)) break;
  }
  return calls;
}

bool beginIteration(auto* record, auto* iterator, int direction) {
  if (!resetIterator(iterator) || !checkReadable(record)) return false;
  *iterator = {record, direction > 0 ? record->First : record->Last, record->Version, direction};
  return true;
}

// The record was checked at the beginning. Any legal change since shows in its version or flags.
template <class Iterator, class Entry = std::remove_pointer_t<decltype(Iterator::Next)>>
inline Entry* nextEntry(Iterator* iterator) {
  if (!iterator) return fail(ZERR_ARGUMENT);
  auto& [record, next, version, direction] = *iterator;
  if (!record) return nullptr;
  Entry* entry = next;
  if (record->Version != version || record->Flags & Entry::kInCallback) entry = fail(ZERR_STATE);
  if (entry) {
    next = direction > 0 ? entry->next : entry->previous;
  } else {
    *iterator = {};
  }
  return entry;
}

}  // namespace zrt::data::table
