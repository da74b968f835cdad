/*
 * Tests each output against all inputs and the outputs before it; inputs may overlap one another.
 */
#include "zrt/core/arguments.h"

namespace zrt {

bool areUsable(Arguments inputs, Arguments outputs) {
  for (const Argument& input : inputs) {
    if (!input.valid()) return false;
  }
  for (const Argument& output : outputs) {
    if (!output.valid()) return false;
    for (const Argument& input : inputs) {
      if (input.overlaps(output)) return false;
    }
    // Stopping at `output` itself compares each pair of outputs once, and no range with itself.
    for (const Argument* other = outputs.begin(); other != &output; ++other) {
      if (other->overlaps(output)) return false;
    }
  }
  return true;
}

bool checkArguments(Arguments inputs, Arguments outputs) {
  return areUsable(inputs, outputs) || fail(ZERR_ARGUMENT);
}

}  // namespace zrt
