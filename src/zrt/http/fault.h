// How the HTTP/1 codec reports what is wrong, and where.
#pragma once

#include "zrt/core/error.h"
#include "zrt/http1.h"

namespace zrt::http {

// The empty one, which is false, means that all is well.
struct Fault {
  zhttp1error code{};
  zerrkind kind = ZERR_NONE;
  const char* message = nullptr;
  uint64 offset = 0;
  uint64 line = 0;

  explicit operator bool() const { return message; }
};

constexpr Fault malformed(zhttp1error code, cstr message, uint64 offset = 0, uint64 line = 0) {
  return {code, ZERR_PROTOCOL, message, offset, line};
}

constexpr Fault overLimit(zhttp1error code, cstr message, uint64 offset = 0, uint64 line = 0) {
  return {code, ZERR_RANGE, message, offset, line};
}

constexpr Fault refuse(cstr message, uint64 offset = 0) {
  return {ZHTTP1_ERROR_ARGUMENT, ZERR_ARGUMENT, message, offset};
}

// Sets the current error and fills `info`, which may be null.
[[gnu::cold]] Failed report(const Fault& fault, cstr operation, zhttp1errorinfo* info = nullptr);

}  // namespace zrt::http
