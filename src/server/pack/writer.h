// Writing an app pack (format.h), in two steps: the entries' data collects in a scratch file, and
// then the whole pack is appended to the output. So only one entry is in memory at a time, and the
// output is not begun before the slow step is over.
#pragma once

#include "server/pack/pack.h"

namespace cvn {

// An empty file without a name, which is gone when it is closed.
zrt::file::FilePtr createScratchFile();

// Writes the first `size` bytes of `from` at the cursor of `to`.
bool copyBytes(zfile* from, uint64 size, zfile* to);

// Appends `content` to `data`, compressed if that pays, and describes it in `fields`.
bool storeEntry(zfile* data, zbytesview content, pack::IndexFields* fields);

uint64 indexSize(std::span<const Pack::Entry> entries);

// Writes the pack at the cursor of `output`. Returns null, or the message for the step that failed.
// The order, the names and the limits of the entries are the caller's business.
cstr appendPack(zfile* output, zfile* data, std::span<const Pack::Entry> entries);

}  // namespace cvn
