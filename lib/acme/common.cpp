#include "acme/common.h"

#include <cstdio>

#include "zrt/core/ascii.h"
#include "zrt/environment.h"

namespace zrt::acme {

Failed ErrorCode::fail(zerrkind kind, cstr format, ...) const {
  char message[512];
  va_list arguments;
  va_start(arguments, format);
  std::vsnprintf(message, sizeof message, format, arguments);
  va_end(arguments);
  return zrt::fail({.Kind = kind, .Code = code, .Domain = domain, .Message = message});
}

Failed ErrorCode::wrapAs(zerrkind kind, cstr message) const {
  return zrt::wrapAs({.Kind = kind, .Code = code, .Domain = domain, .Message = message});
}

void trace(cstr format, ...) {
  IsolateError quiet;
  if (!Owned<char>(zrtEnvGet("ZACME_DEBUG"))) return;
  char line[2048];
  va_list arguments;
  va_start(arguments, format);
  std::vsnprintf(line, sizeof line, format, arguments);
  va_end(arguments);
  std::puts(line);
  std::fflush(stdout);
}

void appendPercentEncoded(StringBuilder& out, std::string_view text) {
  for (char c : text) {
    bool unreserved = ascii::isAlnum(c) || c == '-' || c == '.' || c == '_' || c == '~';
    unreserved ? out.append(c) : out.appendFormat("%%%02X", static_cast<uint8>(c));
  }
}

}  // namespace zrt::acme
