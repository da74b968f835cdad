// Freed direct blocks are held back for a while, so that a second free or a late write meets no new
// owner: the latest 256, and no more than 64 MiB, since poisoning makes every page resident.
#pragma once

#include "zrt/memory_debug.h"

namespace zrt::heap::quarantine {

// Takes a claimed block, and releases it in time.
void admit(void* block, size_t size);
// Fills in the quarantine's fields.
void summarise(zmemdebugsnapshot* snapshot);
void clear();

}  // namespace zrt::heap::quarantine
