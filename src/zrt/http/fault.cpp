/*
 * Turns a Fault into the current error, with its position as text, and copies it to the caller's
 * record if there is one.
 */
#include "zrt/http/fault.h"

#include <cinttypes>
#include <cstdio>

namespace zrt::http {

Failed report(const Fault& fault, cstr operation, zhttp1errorinfo* info) {
  if (info) *info = {fault.code, fault.offset, fault.line};
  // Two numbers of 20 digits, 13 characters of labels and the terminator take at most 54 bytes.
  char data[64];
  std::snprintf(data, sizeof data, "offset=%" PRIu64 ";line=%" PRIu64, fault.offset, fault.line);
  return ErrorDomain{"zrt.http1"}.fail(fault.kind, fault.code, operation, fault.message, data);
}

}  // namespace zrt::http
