// A changing set of patterns. An id is a slot and its generation, so an old id never names the
// pattern that has taken its slot since.
#include "zrt/pattern/program.h"

using namespace zrt;
using namespace zrt::pattern;

// Removed slots are kept for reuse, so `slots` never shrinks and ids can index it directly.
// `version` moves with each change and `compiledVersion` remembers the one that `program` was
// built from.
struct zpatternbuilder {
  struct Slot {
    Entry entry;  // Without an id while the slot is free.
    // Rank by time of adding, which the slot index stops showing once slots are reused.
    uint64 order = 0;
    uint32 generation = 1;
  };

  size_t count() const { return slots.size() - freeSlots.size(); }

  // Both lists get the same capacity, because clearing can put every slot on the free list, and
  // `vacate` has no way to report a failed push.
  bool reserve(size_t capacity) { return slots.reserve(capacity) && freeSlots.reserve(capacity); }

  // There is room.
  zpatternid add(Entry entry) {
    // A new slot first goes on the free list, under the index it is about to get, so that the code
    // below handles new and reused slots alike.
    if (freeSlots.empty()) {
      freeSlots.pushReserved(slots.size());
      slots.pushReserved({});
    }
    Slot& slot = slots[freeSlots.back()];
    entry.id = makeId(slot.generation, freeSlots.back());
    freeSlots.pop();
    slot.entry = std::move(entry);
    slot.order = added++;
    return slot.entry.id;
  }

  Slot* find(zpatternid id) {
    // The low 32 bits of `id - 1` are the slot's index. The comparison with the stored id then
    // rejects ids of an earlier generation, and free slots too, whose id is 0.
    const size_t index = uint32(id - 1);
    return id && index < slots.size() && slots[index].entry.id == id ? &slots[index] : nullptr;
  }

  void vacate(Slot& slot) {
    slot.entry = {};
    // A wrap from 4294967295 goes to 1, so generation 0 is not used.
    if (++slot.generation == 0) slot.generation = 1;
    freeSlots.pushReserved(&slot - slots.data());
  }

  Settings settings;
  Vector<Slot> slots;
  Vector<uint32> freeSlots;  // The last is used first.
  uint64 added = 0;
  // They differ from the start, so that even an empty new builder compiles once.
  uint64 version = 1, compiledVersion = 0;
  ProgramPtr program;
};

zpatternbuilder* zrtPatternBuilderCreateConfig(const zpatternconfig* config) {
  Settings settings;
  return settings.read(config, {"builder_create"}) ? new (onHeap()) zpatternbuilder{settings}
                                                   : nullptr;
}

zpatternbuilder* zrtPatternBuilderCreate() { return zrtPatternBuilderCreateConfig(&kDefaults); }

void zrtPatternBuilderFree(zpatternbuilder* builder) { destroy(builder); }

bool zrtPatternBuilderReserve(zpatternbuilder* builder, size_t capacity) {
  constexpr Work work{"builder_reserve"};
  if (!builder) return refuse();
  if (capacity <= builder->settings.maxPatterns) return builder->reserve(capacity);
  return work.fail(ZPATTERN_ERROR_LIMIT, "builder capacity exceeds its pattern limit");
}

size_t zrtPatternBuilderCount(const zpatternbuilder* builder) {
  return builder ? builder->count() : refuse().as(0u);
}

uint64 zrtPatternBuilderVersion(const zpatternbuilder* builder) {
  return builder ? builder->version : refuse().as(0u);
}

bool zrtPatternBuilderDirty(const zpatternbuilder* builder) {
  return builder ? builder->version != builder->compiledVersion : refuse();
}

zpatternid zrtPatternBuilderAdd(zpatternbuilder* builder, const zpatternspec* spec) {
  constexpr Work work{"builder_add"};
  if (!builder || !spec) return refuse().as(ZPATTERN_ID_INVALID);
  if (builder->count() == builder->settings.maxPatterns) {
    return work.fail(ZPATTERN_ERROR_LIMIT, "builder cannot accept another pattern")
        .as(ZPATTERN_ID_INVALID);
  }
  Entry entry;
  // All that can fail comes before the first change, so a refused pattern leaves the builder as it
  // was.
  if (!entry.read(*spec, builder->settings, work) || !builder->reserve(builder->count() + 1)) {
    return ZPATTERN_ID_INVALID;
  }
  ++builder->version;
  return builder->add(std::move(entry));
}

bool zrtPatternBuilderAddMany(zpatternbuilder* builder, const zpatternspec* specs, size_t count,
                              zpatternid* ids) {
  constexpr Work work{"builder_add_many"};
  if (!builder || (!specs && count)) return refuse();
  // The count never exceeds the limit, so this cannot underflow, whereas adding `count` could
  // overflow.
  if (count > builder->settings.maxPatterns - builder->count()) {
    return work.fail(ZPATTERN_ERROR_LIMIT, "builder batch exceeds its pattern limit");
  }
  // Entries are read aside first, so one bad spec rejects the whole batch without touching the
  // builder or `ids`.
  Vector<Entry> entries;
  if (!entries.resize(count)) return false;
  for (size_t i = 0; i < count; ++i) {
    if (!entries[i].read(specs[i], builder->settings, work.on(i))) return false;
  }
  // Enough also when slots are reused: with 5 slots of which 2 are free, adding 4 reserves 7, and
  // the batch fills the 2 and appends 2.
  if (!builder->reserve(builder->count() + count)) return false;
  for (Entry& entry : entries) {
    zpatternid id = builder->add(std::move(entry));
    if (ids) *ids++ = id;
  }
  // A batch is one change, and an empty one is none.
  builder->version += count != 0;
  return true;
}

bool zrtPatternBuilderSet(zpatternbuilder* builder, zpatternid id, const zpatternspec* spec) {
  if (!builder || !spec) return refuse();
  zpatternbuilder::Slot* slot = builder->find(id);
  Entry entry{.id = id};
  if (!slot || !entry.read(*spec, builder->settings, {"builder_set"})) return false;
  // The slot keeps its id and its order, so a replaced pattern does not move behind later ones.
  slot->entry = std::move(entry);
  ++builder->version;
  return true;
}

bool zrtPatternBuilderRemove(zpatternbuilder* builder, zpatternid id) {
  if (!builder) return refuse();
  zpatternbuilder::Slot* slot = builder->find(id);
  if (!slot) return false;
  builder->vacate(*slot);
  ++builder->version;
  return true;
}

void zrtPatternBuilderClear(zpatternbuilder* builder) {
  if (!builder) return void(refuse());
  if (builder->count() == 0) return;
  // The loop vacates free slots as well, which would otherwise be listed twice. It runs backwards
  // so that slot 0 ends up last in the list and is used first.
  builder->freeSlots.clear();
  for (size_t i = builder->slots.size(); i-- > 0;) builder->vacate(builder->slots[i]);
  ++builder->version;
}

zpattern* zrtPatternBuilderCompile(zpatternbuilder* builder) {
  if (!builder) return refuse();
  if (builder->compiledVersion != builder->version) {
    Vector<const Entry*> entries;
    for (const zpatternbuilder::Slot& slot : builder->slots) {
      if (slot.entry.id && !entries.push(&slot.entry)) return nullptr;
    }
    // If slot 0 is removed and filled again, its pattern was added last and must sort behind the
    // others.
    std::ranges::sort(entries, {},
                      [&](const Entry* entry) { return builder->find(entry->id)->order; });
    ProgramPtr program = compile(entries, builder->settings, {"builder_compile"});
    // The previous program and its version stay, so the builder is still dirty and the next call
    // tries again.
    if (!program) return nullptr;
    builder->program = std::move(program);
    builder->compiledVersion = builder->version;
  }
  // The builder keeps its own reference, so an unchanged builder hands out the same program again.
  return zrtPatternRef(builder->program.get());
}
