// Where a request is to go, as a server has to take it. Nothing here sets an error.
#pragma once

#include <string_view>

#include "zrt/http1.h"

namespace zrt::http {

// As zrtHttpHostParse, but a failure may leave anything in `authority`.
[[nodiscard]] bool parseHost(std::string_view value, zhttpauthority& authority);

// As zrtHttpTargetParse, but it accepts what browsers leave unescaped: in a query all visible ASCII
// but '#', a stray '%' included, and in a path also '[', ']', '|' and '^'.
[[nodiscard]] bool parseBrowserTarget(const zhttp1head& request, zhttptarget& target);

}  // namespace zrt::http
