#include "server/pack/writer.h"

#include <cstring>

#include "server/pack/compression.h"

namespace cvn {
namespace {

using namespace zrt;
using namespace pack;

constexpr size_t kLargestUncompressed = 64;

bool write(zfile* file, const void* data, size_t size) {
  return zrtWriteFull(file, data, size, nullptr);
}

bool buildIndex(std::span<const Pack::Entry> entries, Vector<uint8>* index) {
  auto add = [&](const void* data, size_t size) {
    return index->append({static_cast<cbytes>(data), size});
  };
  return std::all_of(entries.begin(), entries.end(), [&](const Pack::Entry& entry) {
    uint16 nameSize = entry.name.size();
    return add(&nameSize, sizeof nameSize) && add(entry.name.data(), nameSize) &&
           add(&entry.fields, sizeof entry.fields);
  });
}

}  // namespace

file::FilePtr createScratchFile() {
  str path;
  file::FilePtr file(zrtFileTemp(nullptr, ".cvn-pack-", nullptr, &path));
  Owned<char> owner(path);
  return file && zrtFileDelete(path) ? std::move(file) : nullptr;
}

bool copyBytes(zfile* from, uint64 size, zfile* to) {
  char block[65536];
  for (uint64 done = 0, count; done < size; done += count) {
    count = std::min<uint64>(size - done, sizeof block);
    if (!zrtReadAtFull(from, done, block, count, nullptr) || !write(to, block, count)) return false;
  }
  return true;
}

bool storeEntry(zfile* data, zbytesview content, IndexFields* fields) {
  Compressed compressed = content.Size > kLargestUncompressed ? compress(content) : Compressed{};
  zbytesview stored =
      compressed.data ? zbytesview{compressed.data.get(), compressed.size} : content;
  uint64 before;
  if (!zrtTell(data, &before)) return false;
  *fields = {.method = compressed.data ? Method::kCompressed : Method::kStored,
             .offset = sizeof(Header) + before,
             .storedSize = uint32(stored.Size),
             .size = content.Size,
             .checksum = checksum(content)};
  return write(data, stored.Data, stored.Size);
}

uint64 indexSize(std::span<const Pack::Entry> entries) {
  uint64 size = 0;
  for (const Pack::Entry& entry : entries) {
    size += sizeof(uint16) + entry.name.size() + sizeof entry.fields;
  }
  return size;
}

cstr appendPack(zfile* output, zfile* data, std::span<const Pack::Entry> entries) {
  Vector<uint8> index;
  if (!buildIndex(entries, &index)) return "out of memory";
  uint64 start, dataSize;
  if (!zrtTell(output, &start) || !zrtFileSize(data, &dataSize)) return "write header failed";

  Header header{.version = kVersion,
                .headerSize = sizeof(Header),
                .entryCount = uint32(entries.size()),
                .dataStart = sizeof(Header),
                .indexOffset = sizeof(Header) + dataSize,
                .totalSize = sizeof(Header) + dataSize + index.size() + sizeof(Trailer),
                .indexChecksum = checksum({index.data(), index.size()})};
  std::memcpy(header.magic, kHeaderMagic, sizeof header.magic);
  Trailer trailer{.headerOffset = start};
  std::memcpy(trailer.magic, kTrailerMagic, sizeof trailer.magic);
  trailer.checksum = frameChecksum(trailer, header);

  if (!write(output, &header, sizeof header)) return "write header failed";
  if (!copyBytes(data, dataSize, output)) return "copy data failed";
  if (!write(output, index.data(), index.size())) return "write index failed";
  if (!write(output, &trailer, sizeof trailer)) return "write trailer failed";
  return nullptr;
}

}  // namespace cvn
