// The quick way to a file below a root, for serving it.
#pragma once

#include "platform/descriptor.h"
#include "zrt/file.h"

namespace zrt::file {

struct ServedFile {
  platform::Descriptor descriptor;  // Open for reading.
  zfileinfo info;
};

// Opens whatever `path` names below the root, following links that stay inside, and never waits on
// a FIFO: look at `info.Type`. The root itself is ".". A file that is there, and one that plainly
// is not, cost two system calls at most and no memory. Returns an error code.
//
// Nothing keeps writers out, so the file may shrink while it is being sent.
int openForServing(const zroot* root, cstr path, ServedFile* file);

// Whether `path` still leads to an open file. This look follows links out of the root, but all that
// they can lead to is a file that lay inside.
bool leadsTo(const zroot* root, cstr path, const ServedFile& file);
// The same for one that was kept open, and whether it has not changed either.
bool renew(const zroot* root, cstr path, ServedFile* file);

}  // namespace zrt::file
