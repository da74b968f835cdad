// Which hosts an ACME certificate group is for: those whose `tls_cert` lies in its `out_dir`.
#pragma once

#include "server/config/config.h"

namespace cvn {

// The first group with that directory, or null. The paths are compared as texts, once cleaned.
const AcmeSettings::Group* groupOf(const AcmeSettings& acme, cstr certificateFile);

// The name of a server for each of its hosts in the group. These are the servers of this moment,
// which a reload may have changed since the start.
zrt::Vector<zrt::Owned<char>> serversOf(const AcmeSettings& acme, const AcmeSettings::Group& group);

}  // namespace cvn
