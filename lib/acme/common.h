// What all of the ACME library uses: its way to fail, its trace, and a few kinds of text.
#pragma once

#include "common/base64url.h"
#include "common/json.h"
#include "common/secret.h"
#include "fetch/exchange.h"
#include "zrt/core/error.h"

namespace zrt::acme {

using common::appendBase64Url;
using common::appendJsonString;
using common::Json;
using common::JsonDocument;
using common::PemBlock;
using common::SecretText;
using fetch::Request;
using fetch::Response;
using text::StringBuilder;

// One code of one domain: `constexpr ErrorCode kOrder{"zrt.acme.flow", ZACME_FLOW_ERROR_ORDER};`
struct ErrorCode {
  cstr domain;
  int32 code;

  [[gnu::cold, gnu::format(printf, 3, 4)]] Failed fail(zerrkind kind, cstr format, ...) const;
  // For a step that has just failed: its error becomes the cause.
  [[gnu::cold, gnu::format(printf, 3, 4)]] Failed wrapAs(zerrkind kind, cstr format, ...) const;
  Failed refuse(cstr message) const { return fail(ZERR_ARGUMENT, "%s", message); }
};

// Clears the current error if it is of this kind, and says whether it was.
inline bool forgive(zerrkind kind) {
  if (zrtErrorKind(zrtGetError()) != kind) return false;
  zrtClearError();
  return true;
}

// The messages of an error and of all its causes, for only the deepest may be what an operator can
// act on.
StringBuilder explain(const zerror* error);

// Prints a line if ZACME_DEBUG is set. Never give it a key or a credential.
[[gnu::format(printf, 1, 2)]] void trace(cstr format, ...);

inline bool hasText(cstr text) { return text && *text; }

// Appends all the pieces. Like every step of a builder, it is checked by `failed()` at the end.
inline void append(StringBuilder& out, std::initializer_list<std::string_view> pieces) {
  for (std::string_view piece : pieces) out.append(piece);
}

// Escapes all but the unreserved characters of a URL.
void appendPercentEncoded(StringBuilder& out, std::string_view text);

}  // namespace zrt::acme
