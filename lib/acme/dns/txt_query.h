// Asking resolvers whether a TXT record can be seen yet.
#pragma once

#include <string_view>

#include "zrt/net_engine.h"

namespace zrt::acme {

// One query, to a resolver such as "192.0.2.1" or "[2001:db8::1]:5353". Sets no error.
[[nodiscard]] bool resolverSees(znetengine* engine, cstr resolver, cstr name,
                                std::string_view value);

}  // namespace zrt::acme
