// Files and directories under names that nobody can guess, created so that nobody was there first.
#include <cinttypes>
#include <cstdio>

#include "zrt/core/concat.h"
#include "zrt/file/file.h"
#include "zrt/file/path.h"
#include "zrt/random.h"

namespace zrt::file {
namespace {

constexpr int kAttempts = 128;

struct TempKind {
  cstr prefix, suffix;
  const ErrorDomain& errors;
  int32 code;
  cstr exhausted;
};

constexpr TempKind kTempFile{".zrt-", ".tmp", kFileErrors, ZFILE_ERROR_TEMP,
                             "could not create a unique temporary file"};
constexpr TempKind kTempDirectory{".zrt-dir-", "", kDirectoryErrors, ZDIR_ERROR_TEMP,
                                  "could not create a unique temporary directory"};

bool isPortable(std::string_view text) {
  return std::none_of(text.begin(), text.end(), [](char c) {
    return uint8(c) < 0x20 || std::string_view("\"*/:<>?\\|").find(c) != std::string_view::npos;
  });
}

Owned<char> randomPath(cstr directory, std::string_view prefix, std::string_view suffix) {
  uint64 number;
  if (!zrtSecureRandom(&number, sizeof number)) return nullptr;
  char digits[17];
  std::snprintf(digits, sizeof digits, "%016" PRIx64, number);
  Owned<char> name = concat({prefix, digits, suffix});
  return name ? childPath(directory, name.get()) : nullptr;
}

// Offers new paths to `create` until one is not taken, and returns that one.
template <class Create>
Owned<char> createUnique(const TempKind& kind, cstr directory, cstr prefix, cstr suffix,
                         Create create) {
  std::string_view head = prefix ? prefix : kind.prefix, tail = suffix ? suffix : kind.suffix;
  if (!isPortable(head) || !isPortable(tail) || tail.ends_with('.') || tail.ends_with(' ')) {
    return fail(ZERR_ARGUMENT);
  }
  Owned<char> systemDirectory(directory ? nullptr : zrtPathTemp());
  if (!directory && !(directory = systemDirectory.get())) return nullptr;

  FreshError fresh;
  for (int attempt = 0; attempt < kAttempts; ++attempt) {
    Owned<char> path = randomPath(directory, head, tail);
    if (path && create(path.get())) return path;
    if (zrtErrorKind(zrtGetError()) != ZERR_EXISTS) return nullptr;
    zrtClearError();
  }
  return kind.errors.fail(ZERR_AGAIN, kind.code, "temp", kind.exhausted);
}

}  // namespace

FilePtr createTempFile(cstr directory, cstr prefix, cstr suffix, uint32 mode, Owned<char>* path) {
  FilePtr file;
  *path = createUnique(kTempFile, directory, prefix, suffix, [&](cstr candidate) {
    file = openFile(candidate, ZFILE_READ | ZFILE_WRITE | ZFILE_CREATE | ZFILE_EXCLUSIVE, mode);
    return file != nullptr;
  });
  return file;
}

}  // namespace zrt::file

using namespace zrt;
using namespace zrt::file;

zfile* zrtFileTemp(cstr directory, cstr prefix, cstr suffix, str* path) {
  if (path) *path = nullptr;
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
