// One check of one certificate group: obtain its certificate, publish it in `out_dir`, and have the
// servers read it. Each outcome is a line on the console, and a failure waits for the next check.
//
// What is published is compared with what was obtained every time, not only after a renewal. So
// whatever an earlier check, or an earlier process, has left half done is finished now.
#pragma once

#include "server/renewal/plan.h"

namespace cvn {

// Blocks, for minutes if need be. A request to stop leaves time to remove the TXT records. False if
// the next check should come soon: the servers have no good certificate, or not for much longer.
bool checkGroup(const RenewalPlan& plan, size_t index, znetengine* engine, zcancel* stop);

// The names of the servers with a host in the group. These are the servers of this moment, which a
// reload may have changed since the start.
zrt::Vector<zrt::Owned<char>> serversOf(const AcmeSettings& acme, const AcmeSettings::Group& group);

}  // namespace cvn
