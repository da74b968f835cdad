/*
 * Refuses an argument list when a range in it is invalid, or when an output shares memory with an
 * input or another output.
 */
#include "zrt/http/arguments.h"

#include <algorithm>

namespace zrt::http {

bool checkArguments(Regions inputs, Regions outputs) {
  for (const Region& input : inputs) {
    if (!input.valid()) return fail(ZERR_ARGUMENT);
  }
  for (const Region& output : outputs) {
    // Outputs are compared just with those listed before them, which still covers each pair once.
    auto clashes = [&](const Region& other) { return other.overlaps(output); };
    if (!output.valid() || std::any_of(inputs.begin(), inputs.end(), clashes) ||
        std::any_of(outputs.begin(), &output, clashes)) {
      return fail(ZERR_ARGUMENT);
    }
  }
  return true;
}

}  // namespace zrt::http
