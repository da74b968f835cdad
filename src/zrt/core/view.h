// Between the C views of the public interface and the standard library's.
#pragma once

#include <span>
#include <string_view>

#include "zrt/core.h"

namespace zrt {

using ByteSpan = std::span<const uint8>;

// The conversions below don't check anything, so views from a caller need this first.
inline bool isValid(zstrview view) { return zrtMemRangeValid(view.Data, view.Size); }
inline bool isValid(zbytesview view) { return zrtMemRangeValid(view.Data, view.Size); }

// Borrows the memory without copying, and may contain null bytes.
constexpr std::string_view asText(zstrview view) { return {view.Data, view.Size}; }
// Not constexpr, because constant expressions forbid reinterpret_cast.
inline std::string_view asText(zbytesview view) {
  return {reinterpret_cast<const char*>(view.Data), view.Size};
}
constexpr ByteSpan asSpan(zbytesview view) { return {view.Data, view.Size}; }

// The text needn't end in a null, as the size goes along with it.
constexpr zstrview strView(std::string_view text) { return {text.data(), text.size()}; }
constexpr zbytesview bytesView(ByteSpan data) { return {data.data(), data.size()}; }
inline zbytesview bytesView(std::string_view text) {
  return {reinterpret_cast<cbytes>(text.data()), text.size()};
}

}  // namespace zrt
