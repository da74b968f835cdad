#include "zrt/core/arguments.h"

#include <algorithm>

namespace zrt {

bool areUsable(Arguments inputs, Arguments outputs) {
  for (const Argument& input : inputs) {
    if (!input.valid()) return false;
  }
  for (const Argument& output : outputs) {
    auto clashes = [&](const Argument& other) { return other.overlaps(output); };
    if (!output.valid() || std::any_of(inputs.begin(), inputs.end(), clashes) ||
        std::any_of(outputs.begin(), &output, clashes)) {
      return false;
    }
  }
  return true;
}

bool checkArguments(Arguments inputs, Arguments outputs) {
  return areUsable(inputs, outputs) || fail(ZERR_ARGUMENT);
}

}  // namespace zrt
