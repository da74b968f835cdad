// Thread keys. A thread keeps its few values in one list, newest first, and each of them keeps its
// key alive. A destructor may do anything to that list, so an entry leaves it before its
// destructor runs, and no link is held across the call.
#include "zrt/core/error.h"
#include "zrt/core/ownership.h"
#include "zrt/thread.h"

struct zthreadkey {
  zthreadkeyproc destructor;
  zrt::RefCount count;  // One while it is open, and one for each thread's value.
  std::atomic<bool> closed = false;
};

namespace zrt {
namespace {

constexpr int kClearRounds = 4;

void releaseKey(zthreadkey* key) {
  if (key->count.release()) destroy(key);
}

struct Entry {
  Entry* older;
  Handle<zthreadkey, releaseKey> key;
  ptr value;            // Never null.
  bool doomed = false;  // By the running round of a clear.
};

thread_local constinit Entry* tNewest = nullptr;

// The link to the newest entry that matches, or the null one at the end.
Entry*& findEntry(auto matches) {
  Entry** link = &tNewest;
  while (*link && !matches(**link)) link = &(*link)->older;
  return *link;
}

Entry*& entryOf(const zthreadkey* key) {
  return findEntry([&](const Entry& entry) { return entry.key.get() == key; });
}

Owned<Entry> unlink(Entry*& link) {
  return Owned<Entry>(link ? std::exchange(link, link->older) : nullptr);
}

// False when there was none. The entry keeps the key alive for the destructor.
bool destroyValue(Entry*& link) {
  Owned<Entry> entry = unlink(link);
  if (entry && entry->key->destructor) entry->key->destructor(entry->value);
  return entry != nullptr;
}

bool checkOpen(const zthreadkey* key) {
  return (key && !key->closed) || fail(key ? ZERR_STATE : ZERR_ARGUMENT);
}

bool addEntry(zthreadkey* key, ptr value) {
  key->count.retain();
  Handle<zthreadkey, releaseKey> reference(key);
  Entry* entry = new (onHeap()) Entry{tNewest, std::move(reference), value};
  if (entry) tNewest = entry;
  return entry;
}

}  // namespace
}  // namespace zrt

using namespace zrt;

zthreadkey* zrtThreadKeyCreate(zthreadkeyproc destructor) {
  return new (onHeap()) zthreadkey{destructor, RefCount()};
}

bool zrtThreadKeyDestroy(zthreadkey* key) {
  if (!key) return true;
  if (key->closed.exchange(true)) return fail(ZERR_STATE);
  destroyValue(entryOf(key));
  releaseKey(key);
  return true;
}

ptr zrtThreadKeyGet(const zthreadkey* key) {
  Entry* entry = checkOpen(key) ? entryOf(key) : nullptr;
  return entry ? entry->value : nullptr;
}

bool zrtThreadKeySet(zthreadkey* key, ptr value) {
  if (!checkOpen(key)) return false;
  Entry*& entry = entryOf(key);
  if (!value) {
    destroyValue(entry);
  } else if (!entry) {
    return addEntry(key, value);
  } else if (ptr old = std::exchange(entry->value, value); old != value && key->destructor) {
    key->destructor(old);
  }
  return true;
}

ptr zrtThreadKeyTake(zthreadkey* key) {
  Owned<Entry> entry = checkOpen(key) ? unlink(entryOf(key)) : nullptr;
  return entry ? entry->value : nullptr;
}

bool zrtThreadKeysClear() {
  for (int round = 0; round < kClearRounds; ++round) {
    for (Entry* entry = tNewest; entry; entry = entry->older) entry->doomed = true;
    while (destroyValue(findEntry([](const Entry& entry) { return entry.doomed; }))) continue;
  }
  return !tNewest || fail(ZERR_STATE);
}
