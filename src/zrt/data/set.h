// The set without its checks, for set algebra. Entries are walked from First along `next`.
#pragma once

#include "zrt/data/table.h"
#include "zrt/set.h"

// Followed by the item at ItemOffset.
struct zsetentry : zrt::data::table::EntryHeader<zsetentry> {
  enum : uint32 { kReady = 1, kCreated = 2, kInCallback = 4, kFrozen = 8 };

  uint8* item(const zset* set) { return reinterpret_cast<uint8*>(this) + set->ItemOffset; }

  friend size_t sizeOf(const zset* set, const zsetentry*) {
    return set->ItemOffset + set->ItemSize;
  }
  friend void dropPayload(zset* set, zsetentry* entry) {
    auto callback = zrt::data::table::enterCallback(set);
    set->Drop(entry->item(set), set->LifecycleUserData);
  }
};

// Beside the record, where the table looks for it.
bool isSound(const zset* set);

namespace zrt::data {

// These follow the set's callbacks. The copy is in no list yet.
zsetentry* findItem(const zset* set, const void* item, uint64 hash);
zsetentry* copyItem(zset* set, const void* item, uint64 hash);

// Whether the two hash, compare, copy and drop the same items in the same way.
bool areAlike(const zset* left, const zset* right);
// An empty set that is alike.
zset* createAlike(const zset* model);

}  // namespace zrt::data
