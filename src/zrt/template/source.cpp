/*
 * Works out where a piece lies in its template and carries that place inside an error as text. The
 * fail functions and wrap print it through LocationText, and zrtTemplateErrorLocation reads it
 * back with the same format string, so both directions change together.
 */
#include "zrt/template/source.h"

#include <algorithm>
#include <cstdio>

namespace zrt::templates {

namespace {

constexpr cstr kLocation = "offset=%zu;size=%zu;line=%zu;column=%zu";

// A location as an error's data.
struct LocationText {
  explicit LocationText(const ztemplatelocation& at) {
    // Four 64-bit numbers of up to 20 digits, 27 bytes of labels and the final zero come to 108,
    // which fits.
    std::snprintf(data, sizeof data, kLocation, at.Offset, at.Size, at.Line, at.Column);
  }
  char data[128];
};

}  // namespace

ztemplatelocation Source::locate(string_view piece) const {
  const string_view before(text.begin(), piece.begin());
  // Without a newline before the piece, rfind gives npos and the subtraction wraps to size + 1, so
  // the first byte is in column 1. In "a\r\n  {b" the tag has 5 bytes before it, the newline at 2,
  // hence column 3.
  return {before.size(), piece.size(), 1 + size_t(std::ranges::count(before, '\n')),
          before.size() - before.rfind('\n')};
}

Failed Source::fail(zerrkind kind, ztemplateerror code, cstr operation, cstr message,
                    string_view piece, const zerror* cause) const {
  const LocationText location(locate(piece));
  return zrt::fail({kind, code, 0, kErrors.name, operation, message, location.data, cause});
}

Failed Source::failSyntax(cstr operation, cstr message, string_view piece) const {
  return fail(ZERR_VALUE, ZTEMPLATE_ERROR_SYNTAX, operation, message, piece);
}

Failed Source::failLimit(cstr operation, cstr message, string_view piece) const {
  return fail(ZERR_RANGE, ZTEMPLATE_ERROR_LIMIT, operation, message, piece);
}

Failed Source::failType(cstr operation, cstr message, string_view piece) const {
  return fail(ZERR_TYPE, ZTEMPLATE_ERROR_TYPE, operation, message, piece);
}

Failed Source::wrap(ztemplateerror code, cstr operation, cstr message, string_view piece) const {
  const LocationText location(locate(piece));
  return zrt::wrap({ZERR_INTERNAL, code, 0, kErrors.name, operation, message, location.data});
}

}  // namespace zrt::templates

using namespace zrt;
using namespace zrt::templates;

bool zrtTemplateErrorLocation(const zerror* error, ztemplatelocation* location) {
  if (!error || !location) return fail(ZERR_ARGUMENT);
  // Scanned into a local first, so the caller's location stays untouched when this returns false.
  ztemplatelocation found;
  if (string_view(zrtErrorDomain(error)) != kErrors.name ||
      std::sscanf(zrtErrorData(error), kLocation, &found.Offset, &found.Size, &found.Line,
                  &found.Column) != 4) {
    return false;
  }
  *location = found;
  return true;
}
