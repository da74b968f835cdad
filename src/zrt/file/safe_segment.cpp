// Whether a name from outside, such as an archive entry's, is harmless on every system.
#include "zrt/charset.h"
#include "zrt/core/view.h"
#include "zrt/file/path.h"

using namespace zrt;
using namespace zrt::file;

namespace {

// Starts as zero bytes. The base is what comes before the first dot.
struct Segment {
  bool feed(uint8 byte) {
    unsafe = unsafe || byte == 0x7F || !isPortableInName(byte);
    if (unsafe) return false;
    last = byte;
    dotted = dotted || byte == '.';
    if (dotted) return true;
    if (baseSize < sizeof base) base[baseSize] = byte;
    ++baseSize;
    if (byte != ' ') trimmedSize = baseSize;
    return true;
  }

  bool isSafe() const {
    return !unsafe && last != 0 && last != ' ' && last != '.' &&
           (trimmedSize > sizeof base || !isDeviceName({base, trimmedSize}));
  }

  char base[7];  // No device has a longer name.
  uint8 last;
  size_t baseSize, trimmedSize;
  bool dotted, unsafe;
};
static_assert(sizeof(Segment) <= sizeof(zpathsafesegment));

bool isSafeSegment(std::string_view name) {
  Segment segment{};
  for (char byte : name) segment.feed(byte);
  return segment.isSafe();
}

}  // namespace

void zrtPathSafeSegmentInit(zpathsafesegment* segment) {
  if (segment) *segment = {.Storage = {}};
}

bool zrtPathSafeSegmentFeed(zpathsafesegment* segment, uint8 byte) {
  return segment && reinterpret_cast<Segment*>(segment)->feed(byte);
}

bool zrtPathSafeSegmentFinish(const zpathsafesegment* segment) {
  return segment && reinterpret_cast<const Segment*>(segment)->isSafe();
}

bool zrtPathIsSafeEntry(zstrview path, bool directory) {
  if (!checkPathText(path, "safe-entry") || !zrtUtf8Valid(path, nullptr)) return false;
  std::string_view rest = asText(path);
  if (directory && rest.ends_with('/')) rest.remove_suffix(1);
  for (size_t slash; (slash = rest.find('/')) != rest.npos; rest.remove_prefix(slash + 1)) {
    if (!isSafeSegment(rest.substr(0, slash))) return false;
  }
  return isSafeSegment(rest);
}
