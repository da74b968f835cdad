// The errors of a text format. The scanner and the writer know only classes of failure; the format
// gives them their domain and their codes.
#pragma once

#include "zrt/core/error.h"
#include "zrt/json.h"

namespace zrt::value {

struct TextFormat {
  ErrorDomain errors;
  int32 syntax, limit, number, state, unsupported, output;
};

inline constexpr TextFormat kJson = {
    {"zrt.json"},      ZJSON_ERROR_SYNTAX,      ZJSON_ERROR_LIMIT, ZJSON_ERROR_NUMBER,
    ZJSON_ERROR_STATE, ZJSON_ERROR_UNSUPPORTED, ZJSON_ERROR_OUTPUT};

// Runs a caller's visitor or sink. Its success leaves the current error as it was. Its failure
// leaves the error that it set or, if it set none, the one that `report` sets.
bool runCallback(auto callback, auto report) {
  FreshError error;
  if (callback()) {
    if (error.raised()) zrtClearError();
    return true;
  }
  if (!error.raised()) report();
  return false;
}

// The last step of checking a configuration.
inline bool reservedAreZero(const uint32 (&words)[4]) {
  return (words[0] | words[1] | words[2] | words[3]) == 0;
}

}  // namespace zrt::value
