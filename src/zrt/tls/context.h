// A context: a valid policy and valid limits in one block that never changes but for its count.
#pragma once

#include "zrt/core/owned.h"
#include "zrt/core/ownership.h"
#include "zrt/tls/policy.h"
#include "zrt/tls/registry.h"

struct ztlscontext {
  mutable zrt::RefCount references;
  ztlspolicy policy;  // Its lists are the arrays below.
  ztlslimits limits;

  ztlsversion versions[zrt::tls::kVersionCount];
  ztlscipher ciphers[zrt::tls::kCipherCount];
  ztlssignature signatures[zrt::tls::kSignatureCount];
  uint16 groups[zrt::tls::kGroupCount];
};

namespace zrt::tls {

using ContextPtr = Handle<ztlscontext, zrtTlsContextRelease>;

}  // namespace zrt::tls
