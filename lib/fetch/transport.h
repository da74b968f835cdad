// What a blocking HTTP client keeps between its requests: an engine, a resolver and whom it trusts.
// It holds no connection.
#pragma once

#include <cstddef>

#include "zrt/net_engine.h"
#include "zrt/net_resolver.h"
#include "zrt/tls_verify.h"

namespace zrt::fetch {

// The libraries' public records for a transport have these very members.
struct Transport {
  znetengine* pEngine;
  bool bEngineOwned;
  znetresolver* pResolver;
  ztlsverifier* pVerifier;
  uint64 uTimeoutUs;  // For each step of an exchange, not for the whole.
};

template <class Record>
Transport& asTransport(Record& record) {
  static_assert(sizeof(Record) == sizeof(Transport) &&
                offsetof(Record, pVerifier) == offsetof(Transport, pVerifier));
  return reinterpret_cast<Transport&>(record);
}

// Without an engine it starts its own, and without `caPem` it trusts the system's roots. A failure
// leaves the record empty, and its reason as the current error.
[[nodiscard]] bool open(Transport& transport, znetengine* borrowed, cstr caPem, uint64 timeoutUs);
// Leaves the record empty, and accepts an empty one.
void close(Transport& transport);

// A running engine with one worker, which is plenty for a caller who blocks.
znetengine* startEngine();
// Waits for the objects that were closed on it to be gone. Accepts null.
void stopEngine(znetengine* engine);

}  // namespace zrt::fetch
