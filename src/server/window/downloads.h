// Where the files go that a page saves.
#pragma once

#include "platform/desktop.h"
#include "zrt/core/owned.h"

namespace cvn {

// Makes an empty file of that name, or of a similar one that is free, and returns its path. The
// name may be anything, and doesn't lead out of the folder.
zrt::Owned<char> createDownload(cstr folder, cstr proposedName);

void saveDownload(const zrt::platform::desktop::Download& download, cstr proposedName);
// Leaves no trace of it, and tells the user.
void dropDownload(const zrt::platform::desktop::Download& download, cstr reason);

}  // namespace cvn
