// What the executable says about itself.
#pragma once

namespace cvn {

void printUsage();
// The version, and the extensions that are built in.
void printVersion();

}  // namespace cvn
