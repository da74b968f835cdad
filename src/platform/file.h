// Open files and the names of the file system. Every function returns an error code.
#pragma once

#include "platform/descriptor.h"
#include "zrt/file.h"

namespace zrt::platform {

// A path, which starts at an open directory or, by default, at the working directory.
struct Place {
  Place(const char* path);
  Place(int directory, const char* path) : directory(directory), path(path) {}

  int directory;
  const char* path;
};

// Holds any path or link target that the system accepts or returns.
using PathBuffer = char[4096];

// Joins the zfileflag bits: opening a FIFO doesn't wait for its other end.
constexpr uint32 kOpenWithoutWaiting = 0x10000;

// Refuses a directory.
int openFile(Place place, uint32 flags, uint32 mode, Descriptor* file);
// Opens whatever is there for reading, without waiting. A final link is refused.
int openAnything(Place place, Descriptor* file);
// The same in one step for a path of many components and links, none of which may lead out of
// `place.directory`. Old kernels and some containers refuse the call itself.
int openBeneath(Place place, Descriptor* file);
int openDirectory(Place place, bool follow, Descriptor* directory);
// Opens a directory only as the start of other places, which needs no permission to list it.
int openAnchor(Place place, bool follow, Descriptor* directory);

// A nameless file in memory that holds a copy of `content`, with its cursor at the start.
int openMemoryFile(zbytesview content, Descriptor* file);

// For C code that brings the system's own open flags.
int openNative(const char* path, int nativeFlags, uint32 mode, Descriptor* file);
bool opensForWriting(int nativeFlags);
bool needsMode(int nativeFlags);

// One transfer each. An offset of kAtCursor uses and moves the file's cursor.
constexpr int64 kAtCursor = -1;
int readFile(int file, int64 offset, void* buffer, size_t size, size_t* done);
int writeFile(int file, int64 offset, const void* data, size_t size, size_t* done);

// Copies from cursor to cursor until the end. After false, reading and writing has to do the rest,
// and will meet the reason if there is a real one.
bool copyInKernel(int from, int to);

// Locks that belong to the open file, not to the process. A range includes `last`.
int lockRange(int file, zfilelock mode, uint64 first, uint64 last, bool wait);
int unlockRange(int file, uint64 first, uint64 last);

int seekFile(int file, int64 offset, zseek origin, uint64* position);
int resizeFile(int file, uint64 size);
int syncFile(int file);
int touchFile(int file);
int touchPath(const char* path);
int setFileTimes(int file, ztime accessed, ztime modified);
int setFileMode(int file, uint32 mode);
// Gives the file the owner of `model` as far as that is permitted, and its mode less `dropped`.
// With an empty path the model is `model.directory` itself, which may be any open file.
int copyOwnerAndMode(int file, Place model, uint32 dropped);

int statFile(int file, zfileinfo* info);
int statPath(Place place, bool follow, zfileinfo* info);
int setTimes(Place place, bool follow, const ztime* accessed, const ztime* modified);
int setMode(Place place, bool follow, uint32 mode);

// Whether this process may add and replace files there.
bool isWritableDirectory(const char* path);
int makeDirectory(Place place, uint32 mode);
int makeFifo(Place place, uint32 mode);
int makeSymbolicLink(const char* target, Place link);
int makeHardLink(Place existing, Place link);
// An empty path reads the link that `place.directory` itself is a descriptor of.
int readLink(Place place, PathBuffer& target);
int removeFile(Place place);
int removeDirectory(Place place);
int rename(Place source, Place target, bool replace);
// Commits the directory's entries to disk, where the file system and the permissions allow it.
int syncDirectory(Place place);

bool isCrossDevice(int code);
bool isNotDirectory(int code);

// The entries of a directory, the two dots included.
class Listing {
 public:
  Listing() = default;
  Listing(const Listing&) = delete;
  ~Listing() { close(); }

  int open(Place place, bool follow = true);
  bool isOpen() const { return stream_; }
  // The name lasts until the next call and is null at the end. The type is NONE where the file
  // system doesn't list it.
  int next(const char** name, zfiletype* type);
  Place placeOf(const char* name) const;
  int close();

 private:
  void* stream_ = nullptr;
};

}  // namespace zrt::platform
