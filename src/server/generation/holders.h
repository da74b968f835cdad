// The two ways to hold a generation (generation.h).
#pragma once

#include "zrt/core/owned.h"

namespace cvn {

class Generation;

void endUse(Generation* generation);
void releaseGeneration(Generation* generation);

using Use = zrt::Handle<Generation, endUse>;
using GenerationRef = zrt::Handle<Generation, releaseGeneration>;

}  // namespace cvn
