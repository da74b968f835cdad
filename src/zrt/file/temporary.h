// Creating something under a name that nobody can guess, so that nobody was there first.
#pragma once

#include "zrt/core/error.h"

namespace zrt::file {

struct TempKind {
  cstr prefix, suffix;  // The defaults.
  Call call;
  cstr exhausted;
};

// One candidate. A null directory is the system's, an empty one the working directory.
Owned<char> randomPath(const TempKind& kind, cstr directory, cstr prefix, cstr suffix);

// Offers new paths to `create` until one is not taken, and returns that one.
template <class Create>
Owned<char> createUnique(const TempKind& kind, cstr directory, cstr prefix, cstr suffix,
                         Create create) {
  constexpr int kAttempts = 128;
  FreshError fresh;
  for (int attempt = 0; attempt < kAttempts; ++attempt) {
    Owned<char> path = randomPath(kind, directory, prefix, suffix);
    if (path && create(path.get())) return path;
    if (zrtErrorKind(zrtGetError()) != ZERR_EXISTS) return nullptr;
    zrtClearError();
  }
  return kind.call.fail(ZERR_AGAIN, kind.exhausted);
}

}  // namespace zrt::file
