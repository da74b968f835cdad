// How logging reports failures, its own and those of callbacks.
#pragma once

#include "zrt/core/error.h"
#include "zrt/logger.h"

namespace zrt::log {

inline constexpr ErrorDomain kLogErrors{"zrt.log"};

// Runs a step that calls somebody else's code. Success leaves the caller's error as it was, and a
// failure that set no error gets `message`.
bool runCallback(const Call& call, cstr message, auto step) {
  FreshError fresh;
  if (!step()) return fresh.raised() ? false : call.fail(ZERR_IO, message);
  if (fresh.raised()) zrtClearError();
  return true;
}

// For steps that all run whatever fails. The first failure's error is the one that stays.
class AllSteps {
 public:
  void run(auto step) {
    if (ok_) {
      ok_ = step();
    } else {
      IsolateError isolated;
      step();
    }
  }
  bool ok() const { return ok_; }

 private:
  bool ok_ = true;
};

}  // namespace zrt::log
