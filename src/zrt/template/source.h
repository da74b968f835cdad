// A template's text, and errors about pieces of it. Everywhere in this folder a piece is a view
// into that text, so it knows its own place.
#pragma once

#include "zrt/core/error.h"
#include "zrt/core/view.h"
#include "zrt/template.h"

namespace zrt::templates {

using std::string_view;

inline constexpr ErrorDomain kErrors{"zrt.template"};

// From the start of one piece to the end of another.
inline string_view spanning(string_view first, string_view last) {
  return {first.begin(), last.end()};
}

struct Source {
  ztemplatelocation locate(string_view piece) const;

  [[gnu::cold]] Failed fail(zerrkind kind, ztemplateerror code, cstr operation, cstr message,
                            string_view piece, const zerror* cause = nullptr) const;
  [[gnu::cold]] Failed failSyntax(cstr operation, cstr message, string_view piece) const;
  [[gnu::cold]] Failed failLimit(cstr operation, cstr message, string_view piece) const;
  [[gnu::cold]] Failed failType(cstr operation, cstr message, string_view piece) const;
  [[gnu::cold]] Failed wrap(ztemplateerror code, cstr operation, cstr message,
                            string_view piece) const;

  string_view text;
};

}  // namespace zrt::templates
