// The command line of the pack tool, and the commands that read a pack. Building is in
// tool_build.cpp.
//
// The pack may come from anywhere. The reader lets no name through that climbs, and extraction goes
// through a root besides, since links may be waiting in the target directory.
#include "server/pack/tool.h"

#include <cinttypes>
#include <cstdarg>
#include <cstring>

#include "server/pack/compression.h"
#include "server/pack/tool_internal.h"
#include "server/pack/writer.h"
#include "zrt/core/concat.h"
#include "zrt/file/root_walk.h"
#include "zrt/random.h"

namespace cvn::tool {

using namespace zrt;
using pack::Method;

Failed complain(cstr format, ...) {
  va_list arguments;
  va_start(arguments, format);
  std::fputs("[pack] ", stdout);
  std::vprintf(format, arguments);
  std::putchar('\n');
  va_end(arguments);
  return {};
}

Failed complain(Pack::Flaw flaw, cstr path) {
  using enum Pack::Flaw;
  // clang-format off
  switch (flaw) {
    case kAbsent:         return complain("no app pack appended");
    case kWrongSize:      return complain("archive size mismatch (corrupt?)");
    case kIndexBounds:    return complain("index sanity failed");
    case kIndexChecksum:  return complain("index CRC mismatch");
    case kIndexMalformed: return complain("index malformed");
    case kOutOfMemory:    return complain("out of memory");
    default:              return complain("cannot read: %s", path);
  }
  // clang-format on
}

Totals::Totals(std::span<const Pack::Entry> entries) {
  for (const Pack::Entry& entry : entries) {
    ++(entry.fields.method == Method::kCompressed ? compressed : stored);
    size += entry.fields.size;
    storedSize += entry.fields.storedSize;
  }
}

Program::Program(cstr path) {
  bool exists;
  zfileinfo old;
  if (!zrtPathStatOrMissing(path, false, &exists, &old)) return;
  if (exists && old.Type != ZFILE_TYPE_FILE) return;
  // A pack can hold keys, so whoever could not read the old file can't read the new one.
  uint32 mode = exists ? 0700 | (old.Mode & 0077) | (old.Mode & 0044) >> 2 : 0777;
  draft_.emplace(path, ".cvn-pack-", mode);
}

namespace {

Owned<Pack> openPack(cstr path) {
  Pack::Flaw flaw;
  Owned<Pack> pack = Pack::open(path, &flaw);
  if (!pack) return complain(flaw, path);
  for (const Pack::Entry& entry : pack->entries()) {
    if (entry.fields.method == Method::kCompressed && entry.fields.storedSize < kPropertiesSize) {
      return complain(Pack::Flaw::kIndexMalformed, path);
    }
  }
  return pack;
}

bool list(cstr path, cstr) {
  Owned<Pack> pack = openPack(path);
  if (!pack) return false;
  std::printf("%-6s %10s %12s %12s %s\n", "method", "crc32", "orig", "comp", "path");
  for (const Pack::Entry& entry : pack->entries()) {
    const pack::IndexFields& fields = entry.fields;
    std::printf("%-6s %08x %12" PRIu64 " %12u %.*s\n",
                fields.method == Method::kCompressed ? "lzma" : "store", fields.checksum,
                fields.size, fields.storedSize, int(entry.name.size()), entry.name.data());
  }
  Totals totals(pack->entries());
  std::printf("-- %zu entries (lzma %zu, store %zu), %" PRIu64 " -> %" PRIu64 " bytes\n",
              pack->entries().size(), totals.compressed, totals.stored, totals.size,
              totals.storedSize);
  return std::fflush(stdout) == 0 && !std::ferror(stdout);
}

bool strip(cstr path, cstr output) {
  Owned<Pack> pack = openPack(path);
  if (!pack) return false;
  Program program(output);
  if (!program.file() || !copyBytes(pack->file(), pack->start(), program.file()) ||
      !program.publish()) {
    return complain("write failed: %s", output);
  }
  std::printf("[pack] stripped %" PRIu64 " bytes -> %s\n", pack->size(), output);
  return true;
}

void createParents(zroot* root, char* name) {
  for (char* slash = name; (slash = std::strchr(slash, '/')); *slash++ = '/') {
    *slash = '\0';
    zrtRootDirCreate(root, name, file::kSharedDirectoryMode);
  }
}

// Whatever has the name is replaced and never written into: it may be a link to elsewhere or a
// FIFO.
bool replaceFile(zroot* root, cstr name, zbytesview content) {
  file::RootWalk walk;
  uint64 unique;
  if (!walk.resolve(root, name, false) || !zrtSecureRandom(&unique, sizeof unique)) return false;
  char draftName[40];
  std::snprintf(draftName, sizeof draftName, ".cvn-pack-%016" PRIx64 ".tmp", unique);
  platform::Place target = walk.place(), draft(target.directory, draftName);

  zfileinfo old;
  bool replacing = platform::statPath(target, false, &old) == 0 && old.Type == ZFILE_TYPE_FILE;
  constexpr uint32 kFlags = ZFILE_WRITE | ZFILE_CREATE | ZFILE_EXCLUSIVE;
  zfile file{.flags = kFlags};
  if (platform::openFile(draft, kFlags, replacing ? old.Mode & 0777 : file::kSharedFileMode,
                         &file.descriptor) != 0) {
    return false;
  }
  bool written = zrtWriteFull(&file, content.Data, content.Size, nullptr) &&
                 file.descriptor.close() == 0 && platform::rename(draft, target, true) == 0;
  if (!written) platform::removeFile(draft);
  return written;
}

bool extract(cstr path, cstr directory) {
  Owned<Pack> pack = openPack(path);
  if (!pack) return false;
  std::printf("[pack] extracting %zu entries to %s\n", pack->entries().size(), directory);
  zrtDirCreate(directory);
  Handle<zroot, zrtRootClose> root(zrtRootOpen(directory));  // Without one the first write fails.
  for (const Pack::Entry& entry : pack->entries()) {
    Owned<char> name = concat({entry.name});
    if (!name) return complain("out of memory");
    Owned<uint8> content = pack->decode(entry);
    if (!content) return complain("decode/CRC failed: %s", name.get());
    createParents(root.get(), name.get());
    if (!replaceFile(root.get(), name.get(), {content.get(), entry.fields.size})) {
      return complain("write failed: %s/%s", directory, name.get());
    }
  }
  std::puts("[pack] extract ok");
  return true;
}

struct Arguments {
  cstr path = nullptr, output = nullptr, directory = nullptr;

  bool parse(std::span<char* const> words) {
    for (auto word = words.begin(); word != words.end(); ++word) {
      std::string_view text = *word;
      cstr& value = text == "-o" ? output : text == "-d" ? directory : path;
      bool option = &value != &path;
      if (value || (option ? ++word == words.end() : text.starts_with('-'))) return false;
      value = *word;
    }
    return path;
  }
};

struct Command {
  std::string_view name;
  bool (*run)(cstr path, cstr target);
  cstr Arguments::*target;
};

constexpr Command kBuild{"", build, &Arguments::output};
constexpr Command kNamedCommands[] = {{"--list", list, &Arguments::path},
                                      {"--extract", extract, &Arguments::directory},
                                      {"--strip", strip, &Arguments::output}};

// Takes the command's name off `words`. Null for an unknown one.
const Command* takeCommand(std::span<char* const>& words) {
  if (words.empty() || *words[0] != '-') return &kBuild;
  std::string_view name = words[0];
  words = words.subspan(1);
  for (const Command& command : kNamedCommands) {
    if (command.name == name) return &command;
  }
  return nullptr;
}

}  // namespace
}  // namespace cvn::tool

int cvn::runPackTool(std::span<char* const> words) {
  const tool::Command* command = tool::takeCommand(words);
  tool::Arguments arguments;
  bool understood = command && arguments.parse(words);
  if (understood && arguments.*command->target) {
    return command->run(arguments.path, arguments.*command->target) ? 0 : 1;
  }
  std::fputs(tool::kUsage, stdout);
  if (understood) {
    tool::complain("missing: %s", command->target == &tool::Arguments::output ? "-o" : "-d");
  }
  return 2;
}
