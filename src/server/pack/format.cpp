#include "server/pack/format.h"

#include <algorithm>

#include "server/pack/compression.h"
#include "zrt/file/path.h"

namespace cvn::pack {

uint32 frameChecksum(const Trailer& trailer, const Header& header) {
  uint32 ofTrailer = checksum({reinterpret_cast<cbytes>(&trailer), offsetof(Trailer, checksum)});
  return checksum({reinterpret_cast<cbytes>(&header), sizeof header}, ofTrailer);
}

std::string_view entryName(std::string_view path, char (&buffer)[kMaxNameSize]) {
  if (path.size() > kMaxNameSize || path.find('\\') != path.npos || path.find('\0') != path.npos) {
    return {};
  }
  char* end = buffer;
  for (std::string_view segment;
       !(segment = zrt::file::kNativePaths.takeComponent(path)).empty();) {
    if (segment == "." || segment == "..") return {};
    if (end != buffer) *end++ = '/';
    end = std::copy(segment.begin(), segment.end(), end);
  }
  return {buffer, end};
}

bool isEntryName(std::string_view name) {
  char buffer[kMaxNameSize];
  return !name.empty() && entryName(name, buffer) == name;
}

}  // namespace cvn::pack
