// Request targets as a server has to take them.
#pragma once

#include "zrt/http1.h"

namespace zrt::http {

// As zrtHttpTargetParse, but it sets no error and accepts what browsers leave unescaped: in a query
// all visible ASCII but '#', a stray '%' included, and in a path also '[', ']', '|' and '^'.
[[nodiscard]] bool parseBrowserTarget(const zhttp1head& request, zhttptarget& target);

}  // namespace zrt::http
