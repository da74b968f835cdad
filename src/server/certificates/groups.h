// Which hosts an ACME certificate group is for: those whose `tls_cert` lies in its `out_dir`.
#pragma once

#include "server/config/config.h"

namespace cvn {

// The first group with that directory, or null. The paths are compared as texts, once cleaned.
const AcmeSettings::Group* groupOf(const AcmeSettings& acme, cstr certificateFile);

// An earlier group with the same directory, which gets all the hosts of this one; or null.
const AcmeSettings::Group* rivalOf(const AcmeSettings& acme, const AcmeSettings::Group& group);

bool hasCertificate(const AcmeSettings::Group& group);
// Whether it has one without some of its domains, as when they were added since.
bool lacksDomain(const AcmeSettings::Group& group);

// For a file that is missing: says so if a group would have it, did its `out_dir` start at the
// configuration's folder as `tls_cert` does.
void hintAtOutDir(const Config& config, cstr certificateFile, Problem& problem);

}  // namespace cvn
