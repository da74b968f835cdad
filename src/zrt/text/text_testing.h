// What the tests of this folder share.
#pragma once

#include <string>

#include "testing/memory_testing.h"
#include "testing/test.h"
#include "zrt/core/owned.h"
#include "zrt/string.h"

namespace zrt::test {

constexpr zstrview V(std::string_view text) { return strView(text); }
inline zbytesview B(std::string_view text) { return bytesView(text); }

inline constexpr zstrview kBrokenView{nullptr, 5};

// Clears the current error and returns "operation: message", with " (data)" if it has any.
inline std::string takeDescription() {
  zerror* error = zrtTakeError();
  if (!error) return "no error";
  std::string data = zrtErrorData(error);
  std::string text = std::string(zrtErrorOperation(error)) + ": " + zrtErrorMessage(error);
  zrtErrorFree(error);
  return data.empty() ? text : text + " (" + data + ")";
}

// The new string, which is freed, or the description of the error.
inline std::string outcome(char* text) { return text ? takeText(text) : takeDescription(); }

}  // namespace zrt::test
