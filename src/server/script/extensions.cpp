// Which libraries are built in for scripts.
#include "cvnbase.h"
#include "server/script/built_in.h"
#include "zrt/core/ascii.h"

using namespace cvn;

uint32 cvnExtensionCount() { return cvnBuiltInExtensions.count; }

// Null from the count on, so no index reads past the table.
cstr cvnExtensionName(uint32 index) {
  return index < cvnBuiltInExtensions.count ? cvnBuiltInExtensions.rows[index] : nullptr;
}

// A null name is never enabled. Only ASCII letters match regardless of case.
bool cvnExtensionEnabled(cstr name) {
  return name && std::any_of(cvnBuiltInExtensions.begin(), cvnBuiltInExtensions.end(),
                             [&](cstr each) { return zrt::ascii::equalFold(each, name); });
}
