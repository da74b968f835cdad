// The build points libtcc's calls of `open` at tcc_vfs_open. A mounted or built-in file is opened
// as a copy in a nameless file of the system, so every handle is a real descriptor and reading,
// seeking and closing need no table here.
#include "server/script/vfs.h"

#include <cerrno>
#include <cstdarg>
#include <cstring>

#include "platform/file.h"
#include "server/pack/app_files.h"
#include "server/pack/compression.h"
#include "server/script/built_in.h"
#include "zrt/core/ascii.h"
#include "zrt/core/concat.h"
#include "zrt/core/error.h"
#include "zrt/core/linked_list.h"
#include "zrt/core/lock.h"
#include "zrt/core/view.h"
#include "zrt/file/path.h"

namespace cvn {
namespace {

using namespace zrt;
using platform::Descriptor;
using std::string_view;

// A path as mounts and the archive know it: relative, with '/' and without "." or a ".." that has
// something to remove.
class Name {
 public:
  // Returns an error code.
  int assign(string_view path) {
    constexpr file::PathStyle kEitherSlash(ZPATH_WINDOWS);
    size_t depth = 0;
    for (string_view segment; !(segment = kEitherSlash.takeComponent(path)).empty();) {
      if (segment == ".." && depth) {
        while (size_ && text_[--size_] != '/') continue;
        --depth;
      } else if (segment != ".") {
        if (size_) text_[size_++] = '/';
        if (size_ + segment.size() >= sizeof text_) return ENAMETOOLONG;
        size_ += segment.copy(text_ + size_, segment.size());
        depth += segment != "..";
      }
    }
    return 0;
  }

  string_view text() const { return {text_, size_}; }

 private:
  platform::PathBuffer text_;
  size_t size_ = 0;
};

struct Mount {
  Owned<char> name;
  Owned<char> content;
  size_t size;
  Link<Mount> link;
};

constinit Mutex gMutex;
constinit LinkedList<Mount, &Mount::link> gMounts GUARDED_BY(gMutex);
// Guards the content of the built-in files. It is kept, since the next script needs much the same.
constinit Mutex gDecoding;

// Keeps the best of the candidates offered: one of the same name, else one that differs in case.
template <class File>
void consider(File* candidate, string_view itsName, string_view wanted, File*& best) {
  if (best ? itsName == wanted : ascii::equalFold(itsName, wanted)) best = candidate;
}

Mount* findMount(string_view name) REQUIRES(gMutex) {
  Mount* best = nullptr;
  for (Mount* mount : gMounts) consider(mount, mount->name.get(), name, best);
  return best;
}

// ---- Opening and mounting, which return error codes ----

int openMount(string_view name, Descriptor* file) {
  Lock lock(gMutex);
  Mount* mount = findMount(name);
  if (!mount) return ENOENT;
  return platform::openMemoryFile(bytesView(string_view(mount->content.get(), mount->size)), file);
}

int openBuiltIn(string_view name, Descriptor* file) {
  const BuiltInFile* best = nullptr;
  for (const BuiltInFile& entry : cvnBuiltInFiles) consider(&entry, entry.name, name, best);
  if (!best) return ENOENT;
  IsolateError isolated;
  Lock lock(gDecoding);
  if (!best->content) best->content = decompress(best->stored, best->size).release();
  if (!best->content) return zrtGetError() ? ENOMEM : EINVAL;
  return platform::openMemoryFile({best->content, best->size}, file);
}

// A script finds the same files whether its site is packed or not. They also stand below /cvn/site.
int openPacked(cstr path, string_view name, Descriptor* file) {
  if (!appPack()) return ENOENT;
  IsolateError isolated;
  std::optional below = pathBelow("cvn/site", name);
  Owned<char> clean(below ? nullptr : zrtPathJoin(path, "."));
  if (clean) below = pathBelow(cvnAppPath(), clean.get());
  const Pack::Entry* entry = below ? findPacked(*below) : nullptr;
  zbytesview content = entry ? appPack()->read(*entry) : zbytesview{};
  return content.Data ? platform::openMemoryFile(content, file) : ENOENT;
}

int openForReading(cstr path, int flags, uint32 mode, Descriptor* file) {
  Name name;
  if (int code = name.assign(path)) return code;
  if (int code = openMount(name.text(), file); code != ENOENT) return code;
  int onDisk = platform::openNative(path, flags, mode, file);
  if (onDisk == 0 || openPacked(path, name.text(), file) == 0) return 0;
  int builtIn = openBuiltIn(name.text(), file);
  return builtIn == ENOENT ? onDisk : builtIn;
}

int assignMountName(Name& name, cstr path) {
  int code = name.assign(path ? path : "");
  return !code && name.text().empty() ? EINVAL : code;
}

int mount(cstr path, const void* data, size_t size) {
  Name name;
  if (int code = assignMountName(name, path)) return code;
  if (!zrtMemRangeValid(data, size)) return EINVAL;
  IsolateError isolated;
  string_view content(static_cast<cstr>(data), size);
  Owned<Mount> mount(new (onHeap()) Mount{concat({name.text()}), concat({content}), size});
  if (!mount || !mount->name || !mount->content) return ENOMEM;

  Lock lock(gMutex);
  if (Mount* old = findMount(name.text()); old && old->name.get() == name.text()) {
    gMounts.remove(old);
    destroy(old);
  }
  gMounts.pushBack(mount.release());
  return 0;
}

int unmount(cstr path) {
  Name name;
  if (int code = assignMountName(name, path)) return code;
  Lock lock(gMutex);
  Owned<Mount> mount(findMount(name.text()));
  if (!mount) return ENOENT;
  gMounts.remove(mount.get());
  return 0;
}

// True for no error; else sets errno.
bool report(int code) {
  if (code) errno = code;
  return code == 0;
}

}  // namespace

void unmountAll() {
  Lock lock(gMutex);
  while (Mount* mount = gMounts.popFront()) destroy(mount);
}

}  // namespace cvn

using namespace cvn;

int tcc_vfs_mount_memory(const char* path, const void* data, size_t size) {
  return report(mount(path, data, size));
}

int tcc_vfs_unmount(const char* path) { return report(unmount(path)); }

int tcc_vfs_open(const char* path, int flags, ...) {
  va_list rest;
  va_start(rest, flags);
  uint32 mode = platform::needsMode(flags) ? va_arg(rest, uint32) : 0;
  va_end(rest);
  auto open = platform::opensForWriting(flags) ? platform::openNative : openForReading;
  Descriptor file;
  return report(open(path ? path : "", flags, mode, &file)) ? file.release() : -1;
}

int64 tcc_vfs_read(int file, void* buffer, size_t size) {
  size_t done;
  return report(platform::readFile(file, platform::kAtCursor, buffer, size, &done)) ? done : -1;
}

int64 tcc_vfs_lseek(int file, int64 offset, int whence) {
  uint64 position;
  int code = uint32(whence) > ZSEEK_END
                 ? EINVAL
                 : platform::seekFile(file, offset, zseek(whence), &position);
  return report(code) ? position : -1;
}

int tcc_vfs_close(int file) { return report(file < 0 ? EBADF : Descriptor(file).close()) ? 0 : -1; }

FILE* tcc_vfs_fopen(const char* path, const char* mode) {
  if (!mode) mode = "";
  if (*mode != 'r' || std::strchr(mode, '+')) {
    char closingOnExec[32];
    std::snprintf(closingOnExec, sizeof closingOnExec, "%se", mode);
    return fopen(path ? path : "", closingOnExec);
  }
  Descriptor file(tcc_vfs_open(path, 0));
  FILE* stream = file ? fdopen(file.get(), mode) : nullptr;
  if (stream) file.release();
  return stream;
}

int tcc_vfs_fclose(FILE* stream) { return fclose(stream); }
