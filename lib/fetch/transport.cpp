/*
 * Builds and tears down what a blocking client keeps between its requests. open() fills the record
 * in the order verifier, engine, resolver, and hands a partly filled one to close(), which frees
 * the resolver before the engine it was used with and then empties the record. A borrowed engine
 * is left running for its owner.
 */
#include "fetch/transport.h"

#include <cstring>

#include "zrt/core/error.h"
#include "zrt/x509/store.h"

namespace zrt::fetch {
namespace {

constexpr uint64 kStopPatienceUs = 5'000'000;

ztlsverifier* makeVerifier(cstr caPem) {
  // An empty string counts as no PEM, like null, and selects the system's roots.
  bool ownRoots = caPem && *caPem;
  x509::StorePtr store(ownRoots ? zrtX509StoreCreate() : zrtX509StoreSystem());
  if (!store) return nullptr;
  if (ownRoots && !zrtX509StoreAddPem(store.get(), caPem, std::strlen(caPem), nullptr)) {
    return nullptr;
  }
  ztlsverifierconfig config;
  zrtTlsVerifierConfigInit(&config);
  config.Store = store.get();
  return zrtTlsVerifierCreate(&config);
}

}  // namespace

znetengine* startEngine() {
  znetengineconfig config;
  zrtNetEngineConfigInit(&config);
  config.Workers = 1;
  znetengine* engine = zrtNetEngineCreate(&config);
  // The exchange empties `engine` before the stop, so a failed start returns null and not a
  // destroyed engine.
  if (engine && !zrtNetEngineStart(engine)) stopEngine(std::exchange(engine, nullptr));
  return engine;
}

void stopEngine(znetengine* engine) {
  IsolateError quiet;
  // A dial that was given up lets go of the engine a moment later.
  zdeadline deadline = zrtDeadlineAfter(kStopPatienceUs);
  while (!zrtNetEngineDestroy(engine) && !zrtDeadlineExpired(deadline)) zrtSleep(1);
}

bool open(Transport& transport, znetengine* borrowed, cstr caPem, uint64 timeoutUs) {
  transport = {.bEngineOwned = !borrowed, .uTimeoutUs = timeoutUs};
  // The chain ends at the first failure. What it didn't reach is still null from the assignment
  // above, which is what close() goes by.
  bool opened = (transport.pVerifier = makeVerifier(caPem)) &&
                (transport.pEngine = borrowed ? borrowed : startEngine()) &&
                (transport.pResolver = zrtNetResolverCreate(nullptr));
  if (!opened) close(transport);
  return opened;
}

void close(Transport& transport) {
  IsolateError quiet;
  if (transport.pResolver) zrtNetResolverDestroy(transport.pResolver);
  if (transport.bEngineOwned) stopEngine(transport.pEngine);
  zrtTlsVerifierRelease(transport.pVerifier);
  transport = {};
}

}  // namespace zrt::fetch
