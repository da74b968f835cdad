#pragma once

#include "common/state_errors.h"
#include "zoauth2.h"

namespace zrt::oauth2 {

inline constexpr common::StateErrors kErrors{"zrt.oauth2"};

}  // namespace zrt::oauth2
