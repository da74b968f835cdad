/*
 * Keeps served files open in a table where the hash of a path picks the one slot it may use, so a
 * newcomer displaces what was there. A file is moved out by open() and is back only after keep().
 */
#include "server/protocol/http/recent_files.h"

#include "platform/process_setup.h"
#include "server/protocol/http/response.h"
#include "zrt/core/concat.h"
#include "zrt/core/hash.h"

namespace cvn {
namespace {

using namespace zrt;

// With all workers, servers and generations together.
constinit std::atomic<uint64> gSlotsInUse;

// Connections need the rest.
uint64 slotLimit() {
  // With 1024 descriptors, for example, 128 slots may be in use.
  static const uint64 limit = platform::descriptorLimit() / 8;
  return limit;
}

}  // namespace

RecentFiles::Slot& RecentFiles::slotOf(std::string_view path) {
  // The root isn't hashed, so equal paths under two roots compete for one slot, and both callers
  // must compare it.
  return slots_[keyHash(path.data(), path.size()) % slots_.size()];
}

int RecentFiles::open(const zroot* root, cstr path, file::ServedFile* file) {
  Slot& slot = slotOf(path);
  if (slot.file.descriptor && slot.root == root && slot.path.get() == std::string_view(path)) {
    *file = std::move(slot.file);
    if (file::renew(root, path, file)) return 0;
  }
  return file::openForServing(root, path, file);
}

void RecentFiles::keep(const zroot* root, cstr path, file::ServedFile file) {
  if (!file.descriptor || file.info.Size > kInlineLimit) return;
  Slot& slot = slotOf(path);
  if (!slot.use) {
    if (gSlotsInUse >= slotLimit()) return;
    ++gSlotsInUse;
    slot.use.reset(&gSlotsInUse);
  }
  if (slot.root != root || !slot.path || slot.path.get() != std::string_view(path)) {
    slot.path = concat({path});
    slot.root = root;
  }
  // Without memory for the path, the slot is left empty.
  slot.file = slot.path ? std::move(file) : file::ServedFile{};
}

}  // namespace cvn
