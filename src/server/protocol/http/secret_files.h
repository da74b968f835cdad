// The files that are never served, wherever a site's directory happens to lie: the configuration,
// scripts, private keys, the certificate store, the server's own output, crash files and the
// executable.
//
// They are told by device and inode, so no link or spelling gets past. Editors and renewals replace
// files while the server runs, so the list is made anew whenever it could be out of date for the
// file in question.
#pragma once

#include "server/config/config.h"
#include "server/generation/generation.h"
#include "server/pack/pack.h"
#include "zrt/core/lock.h"
#include "zrt/file.h"

namespace cvn {

class SecretFiles {
 public:
  // Any site's directory may hold any server's files, so there is one list.
  static SecretFiles& ofProcess();

  // Makes it for a configuration and the servers that run beside it: a reload may leave some of
  // those alone, whose secrets the new configuration doesn't name. False if memory is short.
  [[nodiscard]] bool collect(Config& config, std::span<const GenerationRef> running);

  // Both from any thread. `path` is how the file was asked for.
  bool contains(std::string_view path, const zfileinfo& file);
  bool contains(const Pack::Entry& entry);

 private:
  struct Identity {
    uint64 device, inode;
    bool operator==(const Identity&) const = default;
  };

  bool scan();
  bool scanStore();
  bool note(cstr path, zfileinfo& info);

  zrt::Mutex mutex_;                     // Guards all.
  zrt::Vector<zrt::Owned<char>> paths_;  // In the order of their last names.
  zrt::Owned<char> store_;
  zrt::Vector<Identity> identities_;
  ztime coveredUntil_ = INT64_MIN;  // What last changed before this, the list knows about.
};

}  // namespace cvn
