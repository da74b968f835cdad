/*
 * Builds the library's errors and debug lines, and escapes text for URLs. Both ways to fail format
 * into a Message, which cuts the text at 511 bytes and blanks control characters, before the core
 * gets it. In the other direction, explain joins an error and its causes into one line.
 */
#include "acme/common.h"

#include <cstdio>

#include "platform/system_error.h"
#include "zrt/core/ascii.h"
#include "zrt/environment.h"

namespace zrt::acme {
namespace {

// Much of it is a CA's own text, which a terminal must not take for commands, nor a log for lines.
struct Message {
  Message(cstr format, va_list arguments) {
    std::vsnprintf(text, sizeof text, format, arguments);
    for (char* c = text; *c; ++c) {
      // In UTF-8, U+0080 to U+009F are C2 with a second byte below A0, so U+00A9, which is C2 A9,
      // stays. If C2 comes last, c[1] is the terminating zero.
      bool commands = uint8(*c) < ' ' || *c == '\x7F' || (*c == '\xC2' && uint8(c[1]) < 0xA0);
      if (commands) *c = ' ';
    }
  }
  char text[512];
};

}  // namespace

Failed ErrorCode::fail(zerrkind kind, cstr format, ...) const {
  va_list arguments;
  va_start(arguments, format);
  Message message(format, arguments);
  va_end(arguments);
  return zrt::fail({.Kind = kind, .Code = code, .Domain = domain, .Message = message.text});
}

Failed ErrorCode::wrapAs(zerrkind kind, cstr format, ...) const {
  va_list arguments;
  va_start(arguments, format);
  Message message(format, arguments);
  va_end(arguments);
  return zrt::wrapAs({.Kind = kind, .Code = code, .Domain = domain, .Message = message.text});
}

StringBuilder explain(const zerror* error) {
  StringBuilder text;
  for (; error; error = zrtErrorCause(error)) {
    // The outermost message comes first, as in "directory fetch failed: connect failed (system
    // text)".
    append(text, {text.empty() ? "" : ": ", zrtErrorMessage(error)});
    int32 code = zrtErrorSystemCode(error);
    if (code) append(text, {" (", platform::errorText(code), ")"});
  }
  return text;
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
    // The cast keeps a byte above 7F from being sign-extended: C3 becomes %C3, not %FFFFFFC3.
    unreserved ? out.append(c) : out.appendFormat("%%%02X", static_cast<uint8>(c));
  }
}

}  // namespace zrt::acme
