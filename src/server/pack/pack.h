// Reading an app pack (format.h).
//
// The index is verified as a whole when the pack is opened and never changes, so finding takes no
// lock. An entry is decoded and verified on its first read and stays in memory from then on. Any
// thread may call any function, and none prints anything or sets an error.
#pragma once

#include <atomic>

#include "server/pack/format.h"
#include "zrt/core/lock.h"
#include "zrt/core/vector.h"
#include "zrt/file/file.h"

namespace cvn {

class Pack {
 public:
  struct Entry {
    std::string_view name;
    pack::IndexFields fields;
    mutable uint8* content = nullptr;  // Set once, under the pack's mutex; read atomically.
  };

  enum class Flaw {
    kNone,
    kUnreadable,
    kAbsent,
    kWrongSize,
    kIndexBounds,
    kIndexChecksum,
    kIndexMalformed,
    kOutOfMemory
  };

  // Null when the file ends in no pack, or in one that fails any check.
  static zrt::Owned<Pack> open(cstr path, Flaw* report = nullptr);
  ~Pack();

  // The pack takes up the file from `start` to its end.
  zfile* file() const { return file_.get(); }
  uint64 start() const { return start_; }
  uint64 size() const { return size_; }

  // Sorted by name.
  std::span<const Entry> entries() const { return entries_; }
  // Leading, trailing and repeated '/' don't count; the case of letters does.
  const Entry* find(std::string_view path) const;

  // The content, which lasts as long as the pack. Data is null when the entry is damaged or
  // missing, and only then.
  zbytesview read(const Entry& entry) const;
  zbytesview read(std::string_view path) const;
  // A copy of the content that is not kept; null when the entry is damaged.
  zrt::Owned<uint8> decode(const Entry& entry) const;

 private:
  Flaw load(cstr path);
  Flaw loadIndex(const pack::Header& header);
  zrt::Owned<uint8> readBlock(uint64 offset, size_t size) const;

  zrt::file::FilePtr file_;
  uint64 start_ = 0;
  uint64 size_ = 0;
  zrt::Owned<uint8> index_;  // The entries' names point into it.
  zrt::Vector<Entry> entries_;
  mutable zrt::Mutex decoding_;
};

}  // namespace cvn
