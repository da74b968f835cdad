// The map without its checks, for the runtime's own maps. Entries are walked from First along
// `next`, and leave through table::remove (dropped) or table::erase (not dropped).
#pragma once

#include "zrt/data/table.h"
#include "zrt/map.h"

// Followed by the slot at ValueOffset, and the key with a zero byte at KeyOffset.
struct zmapentry : zrt::data::table::EntryHeader<zmapentry> {
  enum : uint32 { kReady = 1, kInCallback = 2, kFrozen = 4, kReleaseBackwards = 8 };

  size_t keySize;

  uint8* slot(const zmap* map) { return reinterpret_cast<uint8*>(this) + map->ValueOffset; }
  zbytesview key(const zmap* map) const {
    return {reinterpret_cast<cbytes>(this) + map->KeyOffset, keySize};
  }

  friend size_t sizeOf(const zmap* map, const zmapentry* entry) {
    return map->KeyOffset + entry->keySize + 1;
  }
  friend void dropPayload(zmap* map, zmapentry* entry) {
    auto callback = zrt::data::table::enterCallback(map);
    map->Drop(entry->key(map), entry->slot(map), map->DropUserData);
  }
};

namespace zrt::data {

// Makes Clear, Unit and Destroy drop the newest value first.
inline void setReleaseBackwards(zmap* map, bool on) {
  map->Flags &= ~zmapentry::kReleaseBackwards;
  if (on) map->Flags |= zmapentry::kReleaseBackwards;
}

// Under the default key policy this writes nothing, so threads may share a map that none changes.
zmapentry* findEntry(const zmap* map, zbytesview key);

// With one lookup. A new entry's slot is zeroed. Null only when memory runs out.
zmapentry* findOrAddEntry(zmap* map, zbytesview key, bool* added);

// For a key that is known to be missing, with its hash: that of an entry of a like map, say.
zmapentry* addEntry(zmap* map, zbytesview key, uint64 hash);

}  // namespace zrt::data
