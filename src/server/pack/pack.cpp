#include "server/pack/pack.h"

#include <cstring>

#include "server/pack/compression.h"
#include "zrt/core/view.h"

namespace cvn {
namespace {

using namespace zrt;
using namespace pack;

// Moves the first bytes of `rest` into a record.
bool take(std::string_view& rest, auto* record) {
  if (rest.size() < sizeof *record) return false;
  std::memcpy(record, rest.data(), sizeof *record);
  rest.remove_prefix(sizeof *record);
  return true;
}

bool takeEntry(std::string_view& rest, Pack::Entry* entry) {
  uint16 nameSize;
  if (!take(rest, &nameSize) || nameSize > rest.size()) return false;
  entry->name = rest.substr(0, nameSize);
  rest.remove_prefix(nameSize);
  return take(rest, &entry->fields);
}

bool isSound(const Pack::Entry& entry, const Header& header) {
  const IndexFields& fields = entry.fields;
  return isEntryName(entry.name) && fields.size <= kMaxEntrySize &&
         (fields.method == Method::kCompressed ||
          (fields.method == Method::kStored && fields.storedSize == fields.size)) &&
         fields.offset >= header.dataStart && fields.offset <= header.indexOffset &&
         fields.storedSize <= header.indexOffset - fields.offset;
}

}  // namespace

Owned<Pack> Pack::open(cstr path, Flaw* report) {
  IsolateError isolated;
  Owned<Pack> pack(new (onHeap()) Pack);
  Flaw flaw = pack ? pack->load(path) : Flaw::kOutOfMemory;
  if (zrtErrorKind(zrtGetError()) == ZERR_MEMORY) flaw = Flaw::kOutOfMemory;
  if (report) *report = flaw;
  return flaw == Flaw::kNone ? std::move(pack) : nullptr;
}

Pack::~Pack() {
  for (Entry& entry : entries_) zrtFree(entry.content);
}

Pack::Flaw Pack::load(cstr path) {
  constexpr uint64 kFrame = sizeof(Header) + sizeof(Trailer);
  auto read = [&](uint64 offset, auto* record) {
    return zrtReadAtFull(file_.get(), offset, record, sizeof *record, nullptr);
  };
  uint64 size;
  if (!(file_ = file::openFile(path, ZFILE_READ)) || !zrtFileSize(file_.get(), &size)) {
    return Flaw::kUnreadable;
  }
  if (size < kFrame) return Flaw::kAbsent;

  Trailer trailer;
  if (!read(size - sizeof trailer, &trailer)) return Flaw::kUnreadable;
  start_ = trailer.headerOffset;
  if (std::memcmp(trailer.magic, kTrailerMagic, sizeof trailer.magic) != 0 || start_ == 0 ||
      start_ > size - kFrame) {
    return Flaw::kAbsent;
  }

  Header header;
  if (!read(start_, &header)) return Flaw::kUnreadable;
  if (frameChecksum(trailer, header) != trailer.checksum ||
      std::memcmp(header.magic, kHeaderMagic, sizeof header.magic) != 0 ||
      header.version != kVersion) {
    return Flaw::kAbsent;
  }
  size_ = size - start_;
  return header.totalSize == size_ ? loadIndex(header) : Flaw::kWrongSize;
}

Pack::Flaw Pack::loadIndex(const Header& header) {
  uint64 end = size_ - sizeof(Trailer), size = end - header.indexOffset;
  if (header.entryCount == 0 || header.entryCount > kMaxEntries || header.indexOffset >= end ||
      size > kMaxIndexSize) {
    return Flaw::kIndexBounds;
  }
  if (!(index_ = readBlock(header.indexOffset, size))) return Flaw::kUnreadable;
  zbytesview index{index_.get(), size};
  if (checksum(index) != header.indexChecksum) return Flaw::kIndexChecksum;
  if (!entries_.reserve(header.entryCount)) return Flaw::kOutOfMemory;

  std::string_view rest = asText(index);
  while (entries_.size() < header.entryCount) {
    Entry entry;
    if (!takeEntry(rest, &entry) || !isSound(entry, header) ||
        (!entries_.empty() && entry.name <= entries_.back().name)) {
      return Flaw::kIndexMalformed;
    }
    entries_.pushReserved(entry);
  }
  return rest.empty() ? Flaw::kNone : Flaw::kIndexMalformed;
}

Owned<uint8> Pack::readBlock(uint64 offset, size_t size) const {
  Owned<uint8> block(static_cast<uint8*>(zrtMalloc(std::max<size_t>(size, 1))));
  bool read = block && zrtReadAtFull(file_.get(), start_ + offset, block.get(), size, nullptr);
  return read ? std::move(block) : nullptr;
}

Owned<uint8> Pack::decode(const Entry& entry) const {
  const IndexFields& fields = entry.fields;
  IsolateError isolated;
  Owned<uint8> content = readBlock(fields.offset, fields.storedSize);
  if (content && fields.method == Method::kCompressed) {
    content = decompress({content.get(), fields.storedSize}, fields.size);
  }
  bool intact = content && checksum({content.get(), fields.size}) == fields.checksum;
  return intact ? std::move(content) : nullptr;
}

const Pack::Entry* Pack::find(std::string_view path) const {
  char buffer[kMaxNameSize];
  std::string_view name = entryName(path, buffer);
  const Entry* entry = std::partition_point(entries_.begin(), entries_.end(),
                                            [&](const Entry& other) { return other.name < name; });
  return entry != entries_.end() && entry->name == name ? entry : nullptr;
}

zbytesview Pack::read(const Entry& entry) const {
  std::atomic_ref content(entry.content);
  if (!content.load()) {
    Lock lock(decoding_);
    if (!content.load()) content.store(decode(entry).release());
  }
  cbytes data = content.load();
  return {data, data ? entry.fields.size : 0};
}

zbytesview Pack::read(std::string_view path) const {
  const Entry* entry = find(path);
  return entry ? read(*entry) : zbytesview{};
}

}  // namespace cvn
