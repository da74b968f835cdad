// What the files of the pack tool share.
#pragma once

#include <cstdio>
#include <optional>

#include "server/pack/pack.h"
#include "zrt/file/draft.h"

namespace cvn::tool {

inline constexpr cstr kUsage =
    "usage:\n"
    "  cvn pack <site-dir> -o <out.exe>       pack site onto cvn (base = self)\n"
    "  cvn pack --list <exe>                  list archive entries\n"
    "  cvn pack --extract <exe> -d <dir>      extract archive\n"
    "  cvn pack --strip <exe> -o <orig.exe>   restore unpacked binary\n";

// Prints why the command fails: `return complain("cannot read: %s", path);`
[[gnu::format(printf, 1, 2)]] zrt::Failed complain(cstr format, ...);
zrt::Failed complain(Pack::Flaw flaw, cstr path);

struct Totals {
  explicit Totals(std::span<const Pack::Entry> entries);

  size_t compressed = 0, stored = 0;  // Entries.
  uint64 size = 0, storedSize = 0;
};

// An executable that is being written. Until it is published, whatever has its path stays as it is.
class Program {
 public:
  explicit Program(cstr path);

  // Null when it can't be created, or when anything but a regular file has the path.
  zfile* file() const { return draft_ ? draft_->file() : nullptr; }
  bool publish() { return zrtFlush(file()) && draft_->close() && draft_->publish(true) == 0; }

 private:
  std::optional<zrt::file::Draft> draft_;
};

// What to warn of in a file that is packed, or null.
cstr remarkOn(std::string_view name, std::string_view content);

// Warns of each host whose path leads to none of the packed files.
void remarkOnHosts(std::string_view configuration, std::span<const Pack::Entry> entries);

// False after a refusal.
bool build(cstr site, cstr output);

}  // namespace cvn::tool
