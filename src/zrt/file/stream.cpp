// Readers and writers over an open file.
#include "zrt/text/stream.h"

#include "zrt/file/file.h"

using namespace zrt;
using namespace zrt::file;

namespace {

// Travels by value into the stream's context. `owned` decides only what closing the stream does to
// the file.
struct Backing {
  zfile* file;
  bool owned;
};

// A function of files as a procedure whose context is a Backing.
template <auto Function>
constexpr auto kOnFile = nullptr;
// Deduces the parameters after `zfile*` from the function's own type, so one template serves read,
// seek, tell and the rest. A function of another shape falls back to the null primary template.
template <class... Arguments, bool (*Function)(zfile*, Arguments...)>
constexpr auto kOnFile<Function> = +[](ptr backing, Arguments... arguments) {
  return Function(static_cast<Backing*>(backing)->file, arguments...);
};

// A borrowed file is left open and the close counts as a success.
bool closeIfOwned(ptr context) {
  auto* backing = static_cast<Backing*>(context);
  return !backing->owned || zrtClose(backing->file);
}

zreader* makeReader(Backing backing) {
  constexpr zreaderops kOps{kOnFile<zrtRead>, kOnFile<zrtSeek>, kOnFile<zrtTell>,
                            kOnFile<zrtFileSize>, closeIfOwned};
  if (!backing.file) return fail(ZERR_ARGUMENT);
  // Checking the open flags here refuses a write-only file at once instead of at the first read.
  if (backing.file->flags & ZFILE_READ) return text::createStream<zreader>(kOps, backing);
  return text::kIoErrors.fail(ZERR_STATE, ZIO_ERROR_READ, "reader-file",
                              "file was not opened for reading");
}

zwriter* makeWriter(Backing backing) {
  constexpr zwriterops kOps{kOnFile<zrtWrite>,    kOnFile<zrtSeek>,  kOnFile<zrtTell>,
                            kOnFile<zrtFileSize>, kOnFile<zrtFlush>, closeIfOwned};
  if (!backing.file) return fail(ZERR_ARGUMENT);
  if (backing.file->flags & ZFILE_WRITE) return text::createStream<zwriter>(kOps, backing);
  return text::kIoErrors.fail(ZERR_STATE, ZIO_ERROR_WRITE, "writer-file",
                              "file was not opened for writing");
}

// The slot is emptied only once the stream exists, so after a failure the caller still owns the
// file. A null slot becomes a null file, which `make` refuses before `*slot` could be touched.
template <class Stream>
Stream* take(Stream* (*make)(Backing), zfile** slot) {
  Stream* stream = make({slot ? *slot : nullptr, true});
  if (stream) *slot = nullptr;
  return stream;
}

template <class Stream>
Stream* open(Stream* (*make)(Backing), cstr path, uint32 flags) {
  zfile* file = zrtOpen(path, flags);
  Stream* stream = file ? take(make, &file) : nullptr;
  // `file` is null here if the open failed or the stream took it. Otherwise no stream could be
  // made, and the file just opened would leak.
  destroy(file);
  return stream;
}

}  // namespace

zreader* zrtReaderFromFile(zfile* file) { return makeReader({file, false}); }
zreader* zrtReaderTakeFile(zfile** slot) { return take(makeReader, slot); }
zreader* zrtReaderOpen(cstr path) { return open(makeReader, path, ZFILE_READ); }

zwriter* zrtWriterFromFile(zfile* file) { return makeWriter({file, false}); }
zwriter* zrtWriterTakeFile(zfile** slot) { return take(makeWriter, slot); }

zwriter* zrtWriterOpen(cstr path) {
  return open(makeWriter, path, ZFILE_WRITE | ZFILE_CREATE | ZFILE_TRUNCATE);
}

zwriter* zrtWriterOpenAppend(cstr path) {
  return open(makeWriter, path, ZFILE_WRITE | ZFILE_CREATE | ZFILE_APPEND);
}
