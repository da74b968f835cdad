// What the fuzzers share.
#pragma once

namespace zrt::test {

// What must hold for every input. libFuzzer keeps an input for which it doesn't, and its report
// names the line.
inline void require(bool holds) {
  if (!holds) __builtin_trap();
}

}  // namespace zrt::test
