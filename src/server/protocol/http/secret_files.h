// The files that are never served, wherever a site's directory happens to lie: those with secret
// names, the server's own output, what crashes leave and the executable.
//
// They are told by device and inode, so no link or spelling gets past. Editors, renewals and
// releases replace files while the server runs, so the names are looked up anew whenever what is
// known could be out of date for the file in question. A secret stays one until it changes, even if
// no secret name leads to it any more, since a site goes on serving a directory that has lost its
// name.
#pragma once

#include "server/protocol/http/secret_names.h"
#include "zrt/core/lock.h"
#include "zrt/file.h"

namespace cvn {

class SecretFiles {
 public:
  // Any site's directory may hold any server's files, so there is one list.
  static SecretFiles& ofProcess();

  // Takes the place of earlier names. It comes before the sites' directories are opened. False if
  // memory is short.
  [[nodiscard]] bool hide(SecretNamesRef names);

  enum class Finding {
    kSecret,
    kPublic,
    // The names were only looked up after the file was opened. If `path` no longer leads to it, it
    // may have had a secret name until then.
    kPublicIfInPlace,
    kUnknown,  // For want of memory or descriptors.
  };

  // Both from any thread. `path` is how the site was asked for the file, and `asked` a time before
  // that was opened.
  Finding judge(const zroot* site, std::string_view path, const zfileinfo& file, ztime asked);
  bool contains(const Pack::Entry& entry);

 private:
  struct Search;
  struct Secret {
    std::pair<uint64, uint64> identity;
    ztime seen;  // When the last search began that found it.
  };

  ztime lastSeen(const zfileinfo& file) const REQUIRES(mutex_);
  [[nodiscard]] bool learn(const Search& search) REQUIRES(mutex_);

  zrt::Mutex mutex_;  // Nobody holds it while asking the system.
  SecretNamesRef names_ GUARDED_BY(mutex_);
  zrt::Vector<Secret> secrets_ GUARDED_BY(mutex_);  // In the order of their identities.
  // When the search began whose findings are in `secrets_`, and when they were put there.
  ztime searched_ GUARDED_BY(mutex_) = 0, learned_ GUARDED_BY(mutex_) = 0;
  // When a search last began because the interval was over.
  ztime renewed_ GUARDED_BY(mutex_) = 0;
};

}  // namespace cvn
