// The layout of an app pack, a site's files appended to a copy of the executable:
//
//   executable | header | the entries' data | index | trailer
//
// Integers are little-endian like the processor's. Offsets count from the header, except the
// trailer's, which finds it. The index holds one record an entry, in byte order of the names: the
// name's size in 16 bits, the name, then an IndexFields.
#pragma once

#include <bit>
#include <string_view>

#include "zrt/core.h"

namespace cvn::pack {

static_assert(std::endian::native == std::endian::little);

constexpr char kHeaderMagic[8] = "CVNFHDR";
constexpr char kTrailerMagic[8] = "CVNPACK";
constexpr uint16 kVersion = 1;

constexpr uint32 kMaxEntries = 100'000;
constexpr size_t kMaxNameSize = 4096;
constexpr uint64 kMaxIndexSize = 64 << 20;
constexpr uint64 kMaxEntrySize = 1 << 30;

struct Header {
  char magic[8];
  uint16 version;
  uint16 headerSize;
  uint32 entryCount;
  uint64 dataStart;
  uint64 indexOffset;
  uint64 totalSize;  // From the header to the end of the file.
  uint32 indexChecksum;
  uint8 reserved[20];
};

struct Trailer {
  char magic[8];
  uint64 headerOffset;
  uint32 checksum;  // Of the two fields above, then the header.
  uint32 reserved;
};

enum class Method : uint8 { kStored, kCompressed };

struct [[gnu::packed]] IndexFields {
  Method method;
  uint8 reserved;
  uint64 offset;
  uint32 storedSize;
  uint64 size;
  uint32 checksum;  // Of the decoded bytes.
};

static_assert(sizeof(Header) == 64 && sizeof(Trailer) == 24 && sizeof(IndexFields) == 26);

// What the trailer's checksum has to be.
uint32 frameChecksum(const Trailer& trailer, const Header& header);

// The name of the entry for a path: its segments with one '/' between them, written to `buffer`.
// Empty for a path that no entry can have: too long, or with ".", "..", a backslash or a zero byte.
std::string_view entryName(std::string_view path, char (&buffer)[kMaxNameSize]);
bool isEntryName(std::string_view name);

}  // namespace cvn::pack
