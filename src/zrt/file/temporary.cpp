/*
 * Creates temporary files and directories under random names. Both public functions go through
 * createUnique, which asks randomPath for a candidate, tries to create it, and draws another name
 * only when that one already exists. Creation itself is the test for a free name, so no gap opens
 * between checking and taking it.
 */
#include "zrt/file/temporary.h"

#include <cinttypes>
#include <cstdio>

#include "zrt/core/concat.h"
#include "zrt/file/file.h"
#include "zrt/file/path.h"
#include "zrt/random.h"

namespace zrt::file {
namespace {

constexpr TempKind kTempFile{".zrt-",
                             ".tmp",
                             {kFileErrors, ZFILE_ERROR_TEMP, "temp"},
                             "could not create a unique temporary file"};
constexpr TempKind kTempDirectory{".zrt-dir-",
                                  "",
                                  {kDirectoryErrors, ZDIR_ERROR_TEMP, "temp"},
                                  "could not create a unique temporary directory"};

bool isPortable(std::string_view text) {
  return std::all_of(text.begin(), text.end(), isPortableInName);
}

}  // namespace

Owned<char> randomPath(const TempKind& kind, cstr directory, cstr prefix, cstr suffix) {
  // Null asks for the default, while "" really means no prefix or suffix.
  std::string_view head = prefix ? prefix : kind.prefix, tail = suffix ? suffix : kind.suffix;
  // Windows drops a trailing dot or space, which would change the name. With an empty tail the
  // name ends in a digit.
  if (!isPortable(head) || !isPortable(tail) || tail.ends_with('.') || tail.ends_with(' ')) {
    return fail(ZERR_ARGUMENT);
  }
  Owned<char> systemDirectory(directory ? nullptr : zrtPathTemp());
  if (!directory && !(directory = systemDirectory.get())) return nullptr;

  uint64 number;
  if (!zrtSecureRandom(&number, sizeof number)) return nullptr;
  // Sixteen hex digits and the terminator: 255 becomes 00000000000000ff.
  char digits[17];
  std::snprintf(digits, sizeof digits, "%016" PRIx64, number);
  Owned<char> name = concat({head, digits, tail});
  return name ? childPath(directory, name.get()) : nullptr;
}

FilePtr createTempFile(platform::Place directory, cstr prefix, cstr suffix, uint32 mode,
                       Owned<char>* path) {
  // ZFILE_EXCLUSIVE makes an existing file an error, which createUnique needs in order to move on
  // to another name.
  constexpr uint32 kFlags = ZFILE_READ | ZFILE_WRITE | ZFILE_CREATE | ZFILE_EXCLUSIVE;
  FilePtr file;
  *path = createUnique(kTempFile, directory.path, prefix, suffix, [&](cstr candidate) {
    file = openFile({directory.directory, candidate}, kFlags, mode);
    return file != nullptr;
  });
  return file;
}

}  // namespace zrt::file

using namespace zrt;
using namespace zrt::file;

zfile* zrtFileTemp(cstr directory, cstr prefix, cstr suffix, str* path) {
  if (path) *path = nullptr;
  // randomPath would take an empty directory for the working directory, so it is refused here.
  if (!path || (directory && !*directory)) return fail(ZERR_ARGUMENT);
  Owned<char> created;
  FilePtr file = createTempFile(directory, prefix, suffix, kPrivateFileMode, &created);
  *path = created.release();
  return file.release();
}

str zrtDirTemp(cstr directory, cstr prefix, cstr suffix) {
  if (directory && !*directory) return fail(ZERR_ARGUMENT);
  auto create = [](cstr candidate) { return zrtDirCreateMode(candidate, kPrivateDirectoryMode); };
  return createUnique(kTempDirectory, directory, prefix, suffix, create).release();
}
