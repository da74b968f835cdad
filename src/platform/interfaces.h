// The machine's network interfaces and its name. Calls return an error code.
#pragma once

#include <span>

#include "zrt/net_interface.h"

namespace zrt::platform {

// The list and all that it points to lie in one block from `allocate`, which begins at its Items.
int listInterfaces(void* (*allocate)(size_t size), znetinterfacelist* list);

// With its terminator.
constexpr size_t kHostNameSize = 256;
int hostName(std::span<char, kHostNameSize> name);

}  // namespace zrt::platform
