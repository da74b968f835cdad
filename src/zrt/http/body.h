// What the writers and the message layer need of the body reader.
#pragma once

#include <string_view>

#include "zrt/http1.h"

namespace zrt::http {

inline constexpr zhttp1bodylimits kDefaultBodyLimits{UINT64_MAX, 8192, 16384, 8192, 100};

// Whether the reader accepts this between a chunk's size and the CRLF.
bool isChunkExtensions(std::string_view text);

// zrtHttp1TrailersParse for arguments known to be good. Errors count their offset from `base`.
zhttp1status parseTrailers(std::string_view input, zhttpfield* trailers, size_t capacity,
                           const zhttp1bodylimits& limits, uint64 base, size_t& bytes,
                           size_t& count, zhttp1errorinfo* info);

}  // namespace zrt::http
