// A TLS server needs a certificate to start, and its first one from ACME comes only when it runs.
// Meanwhile its hosts present a self-signed stand-in, which exists only in memory.
//
// A file that has once given a real certificate gets no stand-in: if it breaks, the reload or the
// refresh fails, and the certificate in use stays. Any thread may call these.
#pragma once

#include "server/config/config.h"
#include "zrt/tls/identity.h"

namespace cvn::stand_in {

// For the hosts of this configuration's groups. It outlives the next call; null forgets everything.
void allow(const Config* config);

// Whether a host has got one since the last call.
bool anyNew();

// Forgets the stand-ins of files that no host names any more, so that one which comes back is new.
// `isNamed` is called under a mutex, and may take none.
void forgetUnless(bool (*isNamed)(cstr file));

// What the host presents: what was loaded from its files, or else a stand-in if it may have one.
// `problem` says why nothing was loaded, and gets a hint if ACME puts its files elsewhere.
zrt::tls::IdentityPtr unless(zrt::tls::IdentityPtr loaded, const CVN_HostInfo& host,
                             Problem& problem);

}  // namespace cvn::stand_in
