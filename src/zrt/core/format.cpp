// The C library formats; this file decides what it gets to see. The library knows more flags and
// modifiers than any list of forbidden ones could follow, so a format passes only when each of its
// specifications is made of pieces known here.
#include "zrt/core/format.h"

#include <cstdio>
#include <cstring>

#include "zrt/core/ascii.h"
#include "zrt/error_format.h"

namespace zrt {
namespace {

struct Modifier {
  std::string_view written, native;  // The native one is never longer.
};

// Longest first. The empty one always matches.
constexpr Modifier kModifiers[] = {
    {"I64", "ll"}, {"I32", ""}, {"hh", "hh"}, {"ll", "ll"}, {"h", "h"}, {"l", "l"}, {"L", "L"},
    {"j", "j"},    {"t", "t"},  {"z", "z"},   {"I", "z"},   {"w", "l"}, {"", ""}};

bool isOneOf(char c, std::string_view set) { return set.find(c) != set.npos; }

cstr skipAnyOf(std::string_view set, cstr at) {
  while (isOneOf(*at, set)) ++at;
  return at;
}

bool startsWith(cstr text, std::string_view prefix) {
  return std::mismatch(prefix.begin(), prefix.end(), text).first == prefix.end();
}

cstr skipDigits(cstr at) {
  while (ascii::isDigit(*at)) ++at;
  return at;
}

cstr skipPosition(cstr at) {
  cstr end = skipDigits(at);
  return end != at && *at != '0' && *end == '$' ? end + 1 : at;
}

cstr skipAmount(cstr at) { return *at == '*' ? skipPosition(at + 1) : skipDigits(at); }

// Calls `visit(place of the modifier, modifier, conversion)` for each specification. The conversion
// of one that the format's end cuts short is 0.
void forEachSpecification(cstr format, auto visit) {
  for (cstr at = format; (at = std::strchr(at, '%'));) {
    at = skipAmount(skipAnyOf(" #'+-0", skipPosition(at + 1)));
    if (*at == '.') at = skipAmount(at + 1);
    const Modifier* modifier = kModifiers;
    while (!startsWith(at, modifier->written)) ++modifier;
    cstr conversion = at + modifier->written.size();
    visit(at, *modifier, *conversion);
    at = *conversion ? conversion + 1 : conversion;
  }
}

// A format, examined and made fit for the C library.
class SafeFormat {
 public:
  explicit SafeFormat(cstr format) : format_(format) {
    forEachSpecification(format, [&](cstr at, const Modifier& modifier, char conversion) {
      // Also behind what only the C library takes for a part of a specification.
      writesBack_ |= *skipAnyOf("0123456789$*. #'+-hlLjtzZqIw", at) == 'n';
      valid_ &= isOneOf(conversion, "diouxXcspeEfFgGaA%");
      foreign_ |= modifier.written != modifier.native;
    });
  }

  bool writesBack() const { return writesBack_; }

  // Respells the modifiers that the C library would misread. False when there is no memory.
  bool translate() {
    if (!foreign_) return true;
    translated_.reset(static_cast<char*>(zrtMalloc(std::strlen(format_) + 1)));
    if (!translated_) return false;
    char* out = translated_.get();
    cstr copied = format_;
    forEachSpecification(format_, [&](cstr at, const Modifier& modifier, char) {
      out = std::copy(modifier.native.begin(), modifier.native.end(), std::copy(copied, at, out));
      copied = at + modifier.written.size();
    });
    std::strcpy(out, copied);
    format_ = translated_.get();
    return true;
  }

  // vsnprintf, after translate().
  int write(char* buffer, size_t size, va_list arguments) const {
    if (!valid_) return -1;
    va_list copy;
    va_copy(copy, arguments);
    int length = std::vsnprintf(buffer, size, format_, copy);
    va_end(copy);
    return length;
  }

 private:
  cstr format_;
  Owned<char> translated_;
  bool valid_ = true, writesBack_ = false, foreign_ = false;
};

constexpr FormatErrors kErrors = {
    {ZERR_VALUE, 1, 0, "zrt.error", "", "%n is not allowed by the safe error formatter"},
    {ZERR_VALUE, 2, 0, "zrt.error", "", "invalid error format"},
    {ZERR_VALUE, 3, 0, "zrt.error", "", "error format result changed while writing"}};

}  // namespace

bool FormattedText::format(cstr format, va_list arguments, const FormatErrors& errors) {
  if (!format) return fail(ZERR_ARGUMENT);
  SafeFormat safe(format);
  if (safe.writesBack()) return fail(errors.writesBack);
  if (!safe.translate()) return false;
  int length = safe.write(small_, sizeof small_, arguments);
  if (length < 0) return fail(errors.invalid);
  size_ = length;
  large_.reset();
  if (size_ < sizeof small_) return true;

  large_.reset(static_cast<char*>(zrtMalloc(size_ + 1)));
  if (!large_) return false;
  return safe.write(large_.get(), size_ + 1, arguments) == length || fail(errors.changed);
}

char* FormattedText::take() {
  size_t size = std::exchange(size_, 0);
  return large_ ? large_.release() : static_cast<char*>(zrtMemDup(small_, size + 1));
}

}  // namespace zrt

using namespace zrt;

void zrtSetErrorFormat(zerrkind kind, cstr domain, int32 code, cstr format, ...) {
  va_list arguments;
  va_start(arguments, format);
  FormattedText message;
  if (message.format(format, arguments, kErrors)) {
    zrtSetErrorInfo(kind, domain, code, message.text().data());
  }
  va_end(arguments);
}

bool zrtFormatCheckSafe(cstr format) {
  if (!format) return fail(ZERR_ARGUMENT);
  return !SafeFormat(format).writesBack();
}

int zrtFormatMeasureV(cstr format, va_list arguments) {
  return zrtFormatWriteV(nullptr, 0, format, arguments);
}

int zrtFormatWriteV(str buffer, size_t size, cstr format, va_list arguments) {
  if (!format || (!buffer && size)) return fail(ZERR_ARGUMENT).as(-1);
  if (size) *buffer = 0;
  SafeFormat safe(format);
  return safe.translate() ? safe.write(buffer, size, arguments) : -1;
}
