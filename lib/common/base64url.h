// Base64 for URLs without padding (RFC 4648, section 5), the spelling of bytes in all that JOSE
// signs.
#pragma once

#include "zrt/codec.h"
#include "zrt/text/text.h"

namespace zrt::common {

inline constexpr zbase64config kBase64Url{nullptr, ZBASE64_URL | ZBASE64_NO_PADDING};

// A failure is remembered by `output`.
inline void appendBase64Url(text::StringBuilder& output, zbytesview data) {
  size_t size = (data.Size * 4 + 2) / 3;
  char* room = output.room(size);
  if (room && zrtBase64Encode(data.Data, data.Size, room, size + 1, &size, &kBase64Url)) {
    output.setEnd(room + size);
  }
}

}  // namespace zrt::common
