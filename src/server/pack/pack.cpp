#include "server/pack/pack.h"

#include <cstring>

#include "server/pack/compression.h"
#include "zrt/core/view.h"

namespace cvn {
namespace {

using namespace zrt;
using namespace pack;

zbytesview bytesOf(const auto& record, size_t size) {
  return {reinterpret_cast<cbytes>(&record), size};
}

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
  char buffer[kMaxNameSize];
  return !entry.name.empty() && entryName(entry.name, buffer) == entry.name &&
         fields.size <= kMaxEntrySize &&
         (fields.method == Method::kCompressed ||
          (fields.method == Method::kStored && fields.storedSize == fields.size)) &&
         fields.offset >= header.dataStart && fields.offset <= header.indexOffset &&
         fields.storedSize <= header.indexOffset - fields.offset;
}

}  // namespace

Owned<Pack> Pack::open(cstr path) {
  IsolateError isolated;
  Owned<Pack> pack(new (Heap()) Pack);
  Header header;
  bool sound = pack && (pack->file_ = openFile(path, ZFILE_READ)) && pack->readHeader(&header) &&
               pack->readIndex(header);
  return sound ? std::move(pack) : nullptr;
}

Pack::~Pack() {
  for (Entry& entry : entries_) zrtFree(entry.content);
}

bool Pack::readHeader(Header* header) {
  constexpr uint64 kFrame = sizeof(Header) + sizeof(Trailer);
  uint64 size;
  Trailer trailer;
  if (!zrtFileSize(file_.get(), &size) || size < kFrame ||
      !zrtReadAtFull(file_.get(), size - sizeof trailer, &trailer, sizeof trailer, nullptr) ||
      std::memcmp(trailer.magic, kTrailerMagic, sizeof trailer.magic) != 0) {
    return false;
  }
  start_ = trailer.headerOffset;
  if (start_ == 0 || start_ > size - kFrame ||
      !zrtReadAtFull(file_.get(), start_, header, sizeof *header, nullptr)) {
    return false;
  }
  uint32 ofTrailer = checksum(bytesOf(trailer, offsetof(Trailer, checksum)));
  return checksum(bytesOf(*header, sizeof *header), ofTrailer) == trailer.checksum &&
         std::memcmp(header->magic, kHeaderMagic, sizeof header->magic) == 0 &&
         header->version == kVersion && header->entryCount >= 1 &&
         header->entryCount <= kMaxEntries && header->totalSize == size - start_ &&
         header->dataStart <= header->indexOffset &&
         header->indexOffset < header->totalSize - sizeof trailer;
}

bool Pack::readIndex(const Header& header) {
  uint64 size = header.totalSize - sizeof(Trailer) - header.indexOffset;
  if (size > kMaxIndexSize || !(index_ = readBlock(header.indexOffset, size))) return false;
  zbytesview index{index_.get(), size};
  if (checksum(index) != header.indexChecksum) return false;

  std::string_view rest = asText(index);
  while (entries_.size() < header.entryCount) {
    Entry entry;
    if (!takeEntry(rest, &entry) || !isSound(entry, header) ||
        (!entries_.empty() && entry.name <= entries_.back().name) || !entries_.push(entry)) {
      return false;
    }
  }
  return rest.empty();
}

Owned<uint8> Pack::readBlock(uint64 offset, size_t size) const {
  Owned<uint8> block(static_cast<uint8*>(zrtMalloc(std::max<size_t>(size, 1))));
  bool read = block && zrtReadAtFull(file_.get(), start_ + offset, block.get(), size, nullptr);
  return read ? std::move(block) : nullptr;
}

Owned<uint8> Pack::decode(const IndexFields& fields) const {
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
    if (!content.load()) content.store(decode(entry.fields).release());
  }
  cbytes data = content.load();
  return {data, data ? entry.fields.size : 0};
}

zbytesview Pack::read(std::string_view path) const {
  const Entry* entry = find(path);
  return entry ? read(*entry) : zbytesview{};
}

}  // namespace cvn
