// The names of the files that are never served: the configuration, scripts, private keys and the
// certificate store.
#pragma once

#include "server/config/config.h"
#include "server/generation/generation.h"
#include "server/pack/pack.h"

namespace cvn {

struct SecretNames;
void releaseNames(SecretNames* names);
using SecretNamesRef = zrt::Handle<SecretNames, releaseNames>;

// They never change, so any thread reads them without a lock.
struct SecretNames {
  // Those of a configuration and of the servers that run beside it: a reload may leave some of
  // those alone, whose secrets the new configuration doesn't name. Null if memory is short.
  static SecretNamesRef collect(Config& config, std::span<const GenerationRef> running);

  SecretNamesRef retain() {
    references.retain();
    return SecretNamesRef(this);
  }

  // Whether `path` could come to lead to a secret though the file there doesn't change, because a
  // directory is renamed.
  bool resemble(std::string_view path) const;
  bool contain(const Pack::Entry& entry) const;

  zrt::Vector<zrt::Owned<char>> paths;  // In the order of their last names.
  zrt::Owned<char> store;               // A directory, with all that it holds.
  zrt::RefCount references;
};

}  // namespace cvn
