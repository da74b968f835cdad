#pragma once

#include "fetch/state_errors.h"
#include "zjwt.h"

namespace zrt::jwt {

inline constexpr fetch::StateErrors kErrors{"zrt.jwt"};

}  // namespace zrt::jwt
