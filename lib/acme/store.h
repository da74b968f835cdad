// Whether the store has a certificate that will do, and whether it would take another.
#pragma once

#include "acme/csr.h"
#include "zacme/zacme_store.h"

namespace zrt::acme {

// In both, the domain is the first of the certificate's, which names its folder.

// The certificate, if it names all the domains, has its key with it and so many days left, and came
// from this CA as far as is known. Sets no error: what is missing or damaged is simply due.
[[nodiscard]] bool loadGood(cstr root, cstr domain, Domains domains, int32 days,
                            std::string_view directoryUrl, zacmeissuegrant& grant);

// To ask before ordering. A certificate that can't be kept would be ordered again at each check,
// and CAs count that.
[[nodiscard]] bool hasRoom(cstr root, cstr domain);

}  // namespace zrt::acme
