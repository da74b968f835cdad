// Certificate signing requests (PKCS#10, RFC 2986).
#pragma once

#include "acme/keys.h"

namespace zrt::acme {

using Domains = std::span<const zstrview>;

// A distinguished name with nothing but a common name.
void writeName(x509::DerWriter& out, std::string_view commonName);

// The first of the domains is the common name, and all of them are alternative names.
[[nodiscard]] bool writeCsr(x509::DerWriter& out, const zacmecertkey& key, Domains domains);

}  // namespace zrt::acme
