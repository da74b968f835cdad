#pragma once

#include "fetch/state_errors.h"
#include "zoauth2.h"

namespace zrt::oauth2 {

inline constexpr fetch::StateErrors kErrors{"zrt.oauth2"};

}  // namespace zrt::oauth2
