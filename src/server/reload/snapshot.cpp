/*
 * Reads files from disk and keeps their bytes, so the views it hands out last no longer than the
 * snapshot.
 */
#include "server/reload/snapshot.h"

#include "zrt/core/concat.h"
#include "zrt/core/error.h"
#include "zrt/core/view.h"

namespace cvn {
namespace {

using namespace zrt;

// FNV-1a, which gives the same revision in every process.
uint64 fingerprint(uint64 before, std::string_view bytes) {
  // A revision of 0 means that nothing has been hashed yet, so the hash starts from its standard
  // basis. Otherwise it goes on from the earlier files, which makes the order of reading count.
  uint64 hash = before ? before : 0xcbf29ce484222325;
  for (uint8 byte : bytes) hash = (hash ^ byte) * 0x100000001b3;
  return hash;
}

}  // namespace

AppFile Snapshot::read(cstr path) {
  for (const File& file : files_) {
    if (std::string_view(file.path.get()) == path) return {{file.content.get(), file.size}};
  }
  File file{concat({path})};
  file.content.reset(zrtFileReadAll(path, &file.size));
  if (!file.content) return {{}, nullptr, zrtErrorSystemCode(zrtGetError())};
  zbytesview content{file.content.get(), file.size};
  if (!file.path || !files_.push(std::move(file))) return {{}, nullptr, platform::kOutOfMemory};
  // Reached only once the file is kept. A failed read leaves the revision alone and is tried again
  // at the next call.
  revision_ = fingerprint(fingerprint(revision_, path), asText(content));
  return {content};
}

}  // namespace cvn
