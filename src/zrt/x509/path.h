// What searching for a path shares with validating one.
#pragma once

#include "zrt/x509/effort.h"
#include "zrt/x509_path.h"

namespace zrt::x509 {

using Path = std::span<const zx509cert* const>;

bool isUsable(const zx509pathconfig* config);
inline bool isUsable(const zx509cert* cert) { return cert && hasBytes(cert->Raw); }
inline bool isUsable(const zx509anchor* anchor) {
  return anchor && hasBytes(anchor->Name) && isValid(anchor->Certificate);
}

// Whether the path has a certificate with the same encoding.
[[nodiscard]] zx509result isOnPath(const zx509cert& cert, Path path, Effort& effort);

[[nodiscard]] bool validatePath(Path path, const zx509anchor& anchor, const zx509pathconfig& config,
                                Effort& effort);

}  // namespace zrt::x509
