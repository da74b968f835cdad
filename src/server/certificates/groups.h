// Which hosts an ACME certificate group is for: those whose `tls_cert` lies in its `out_dir`.
#pragma once

#include "server/config/config.h"

namespace cvn {

using Group = AcmeSettings::Certificate;

// The first group with that directory, or null. The paths are compared as texts, once cleaned.
const Group* groupOf(const AcmeSettings& acme, cstr certificateFile);

// The name of a server for each of its hosts in the group. These are the servers of this moment,
// which a reload may have changed since the start.
zrt::Vector<zrt::Owned<char>> serversOf(const AcmeSettings& acme, const Group& group);

}  // namespace cvn
