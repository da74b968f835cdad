// A list is one heap block: the record, then its entries. Lists are short, so duplicates are found
// by a plain search.
#include <algorithm>
#include <span>

#include "zrt/core/checked.h"
#include "zrt/core/ownership.h"
#include "zrt/net/address.h"
#include "zrt/net/error.h"

struct znetaddrlist {
  zrt::RefCount references;
  size_t count = 0;

  // Entries start right behind the record, and only the first `count` are set. The room beyond
  // them is not recorded, so the span never shows it.
  std::span<const znetaddr> entries() const {
    return {reinterpret_cast<const znetaddr*>(this + 1), count};
  }

  // While it is built, within the room that it was given.
  void add(const znetaddr& address) {
    // Equality covers address, IPv6 scope and port. The earlier entry wins, so the list keeps the
    // order of its input.
    for (const znetaddr& entry : entries()) {
      if (zrtNetAddrEqual(&entry, &address)) return;
    }
    reinterpret_cast<znetaddr*>(this + 1)[count++] = address;
  }
};

namespace zrt::net {
namespace {

// The capacity is in entries and is not stored: whoever fills the list must not add more than
// that. Null if the size in bytes overflows.
Owned<znetaddrlist> newList(size_t capacity) {
  size_t room;
  if (!multiplySizes(capacity, sizeof(znetaddr), &room)) return nullptr;
  return Owned<znetaddrlist>(new (onHeap(room)) znetaddrlist);
}

}  // namespace

// The cursor also passes entries of other families and stops at `count`, so further calls keep
// returning null. The result points into the list and lives no longer than it.
const znetaddr* nextOfFamily(const znetaddrlist& list, znetfamily family, size_t* cursor) {
  while (*cursor < list.count) {
    const znetaddr& entry = list.entries()[(*cursor)++];
    if (entry.Family == family) return &entry;
  }
  return nullptr;
}

}  // namespace zrt::net

using namespace zrt;
using namespace zrt::net;

znetaddrlist* zrtNetAddrListCreate(const znetaddr* addresses, size_t count) {
  if (!addresses || count == 0) return fail(ZERR_ARGUMENT);
  Owned<znetaddrlist> list = newList(count);
  if (!list) return nullptr;
  for (const znetaddr& address : std::span(addresses, count)) {
    // One bad entry fails the whole call, and the owner frees what was built so far.
    if (!isInternetFamily(address.Family)) {
      return kNetErrors.fail(ZERR_VALUE, ZNET_ERROR_FAMILY, "create-addresses",
                             "address list contains an invalid family");
    }
    list->add(address);
  }
  return list.release();
}

// Either way the caller gets a reference of its own to drop, whether to the same list or to a new
// one. The given list is not changed.
znetaddrlist* zrtNetAddrListWithPort(znetaddrlist* list, uint16 port) {
  if (!list) return fail(ZERR_ARGUMENT);
  auto entries = list->entries();
  if (std::all_of(entries.begin(), entries.end(),
                  [&](auto& entry) { return entry.Port == port; })) {
    return zrtNetAddrListRef(list);
  }
  Owned<znetaddrlist> changed = newList(list->count);
  if (!changed) return nullptr;
  // Each entry is copied, as the list may be shared. Entries that differed only in port become
  // equal and merge, so the result can be shorter.
  for (znetaddr entry : entries) {
    entry.Port = port;
    changed->add(entry);
  }
  return changed.release();
}

znetaddrlist* zrtNetAddrListRef(znetaddrlist* list) {
  if (!list) return fail(ZERR_ARGUMENT);
  // The same pointer comes back, now with one more reference to be dropped by
  // zrtNetAddrListDestroy.
  if (zrtRefRetainScoped(list)) return list;
  return kNetErrors.fail(ZERR_STATE, ZNET_ERROR_DNS_RESULT, "retain-addresses",
                         "address list reference is invalid");
}

void zrtNetAddrListDestroy(znetaddrlist* list) {
  // Only the last reference frees the block, and the entries go with it. Null is ignored.
  if (list && zrtRefReleaseScoped(list) == 0) destroy(list);
}

size_t zrtNetAddrListCount(const znetaddrlist* list) { return list ? list->count : 0; }

const znetaddr* zrtNetAddrListGet(const znetaddrlist* list, size_t index) {
  if (!list) return fail(ZERR_ARGUMENT);
  if (index < list->count) return &list->entries()[index];
  return kNetErrors.fail(ZERR_RANGE, ZNET_ERROR_DNS_RESULT, "get-address",
                         "address list index is out of range");
}
