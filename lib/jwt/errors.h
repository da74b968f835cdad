/*
 * Defines the one error domain that this library's refusals share.
 */
#pragma once

#include "common/state_errors.h"
#include "zjwt.h"

namespace zrt::jwt {

inline constexpr common::StateErrors kErrors{"zrt.jwt"};

}  // namespace zrt::jwt
