#include "server/pack/format.h"

#include <algorithm>

#include "zrt/file/path.h"

namespace cvn::pack {

std::string_view entryName(std::string_view path, char (&buffer)[kMaxNameSize]) {
  if (path.size() > kMaxNameSize || path.find('\\') != path.npos || path.find('\0') != path.npos) {
    return {};
  }
  char* end = buffer;
  for (std::string_view segment; !(segment = zrt::kNativePaths.takeComponent(path)).empty();) {
    if (segment == "." || segment == "..") return {};
    if (end != buffer) *end++ = '/';
    end = std::copy(segment.begin(), segment.end(), end);
  }
  return {buffer, end};
}

}  // namespace cvn::pack
