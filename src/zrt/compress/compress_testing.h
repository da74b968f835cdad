// What the tests of push codecs share.
#pragma once

#include <string>

#include "zrt/compress.h"
#include "zrt/core/owned.h"
#include "zrt/core/view.h"

namespace zrt::test {

using Inflate = Handle<zinflate, zrtInflateDestroy>;
using Deflate = Handle<zdeflate, zrtDeflateDestroy>;

// An output procedure whose data is a std::string.
inline bool appendTo(zbytesview piece, ptr text) {
  static_cast<std::string*>(text)->append(asText(piece));
  return true;
}

inline zinflateconfig reading(zinflateformat format, uint8 windowBits = ZINFLATE_WINDOW_MAX) {
  return {format, ZINFLATE_OUTPUT_UNLIMITED, ZINFLATE_GZIP_HEADER_DEFAULT, windowBits};
}

inline zdeflateconfig writing(zdeflateformat format, uint8 windowBits = ZDEFLATE_WINDOW_MAX) {
  return {format, ZDEFLATE_LEVEL_DEFAULT, ZDEFLATE_STRATEGY_DEFAULT, ZDEFLATE_OUTPUT_UNLIMITED,
          windowBits};
}

inline std::string deflated(std::string_view text, const zdeflateconfig& config) {
  size_t size = 0;
  Owned<uint8> data(zrtDeflateAll(bytesView(text), &config, &size));
  return std::string(asText(zbytesview{data.get(), size}));
}

// The output, or "!" and the error's message, for input that comes `step` bytes at a time.
inline std::string inflated(std::string_view data, const zinflateconfig& config,
                            size_t step = SIZE_MAX) {
  Inflate decoder(zrtInflateCreate(&config));
  std::string text;
  do {
    std::string_view piece = data.substr(0, step);
    data.remove_prefix(piece.size());
    if (!zrtInflateWrite(decoder.get(), bytesView(piece), data.empty(), appendTo, &text)) {
      return std::string("!") + zrtErrorMessage(zrtGetError());
    }
  } while (!data.empty());
  return text;
}

}  // namespace zrt::test
