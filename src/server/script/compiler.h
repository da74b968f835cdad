// Compiler states that are ready for scripts: cvnCreateTCC (sdk/cvnbase.h) and a host's own paths.
#pragma once

#include <libtcc.h>

#include "cvnbase.h"
#include "server/config/problem.h"
#include "zrt/core/owned.h"

// libtcc's own function, which ends the call of libtcc under way. The build gives it this name.
extern "C" [[noreturn, gnu::format(printf, 1, 2)]] void tcc_error(cstr format, ...);

namespace cvn {

// For one thread at a time. Diagnostics go to the standard error stream.
using Compiler = zrt::Handle<TCCState, cvnDestroyTCC>;

// What cvnCreateTCC does, unless an error ends it.
TCCState* createCompiler();

// Add the directories of a list (takeListItem), which may be null. A relative one starts at the
// application directory, and one that doesn't exist is skipped.
bool addIncludeDirectories(TCCState* compiler, cstr list);
bool addLibraryDirectories(TCCState* compiler, cstr list);

// Also keeps the latest diagnostic in `latest`, until that is replaced by another or null.
// Meanwhile a call of a function that nothing declares is an error.
void keepDiagnostics(TCCState* compiler, Problem* latest);

// Whatever the file's name ends in, it is C.
bool compileFile(TCCState* compiler, cstr file);

}  // namespace cvn
