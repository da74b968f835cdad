// The current error around a caller's procedure.
#pragma once

#include "zrt/core/error.h"

namespace zrt {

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

}  // namespace zrt
