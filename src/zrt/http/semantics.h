// What the head parser needs to know about methods, lengths and upgrades.
#pragma once

#include "zrt/http/list.h"
#include "zrt/http_upgrade.h"

namespace zrt::http {

zhttpmethod classifyMethod(std::string_view method);

enum class Length { kValid, kMalformed, kConflicting };
Length parseContentLength(std::string_view value, uint64& length);

zhttpnext nextUpgrade(Scanner& scanner, zhttpupgradeitem& item);

}  // namespace zrt::http
