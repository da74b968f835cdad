// The public calls on resolvers and their requests.
#include "zrt/net/error.h"
#include "zrt/net/future_relay.h"
#include "zrt/net/resolver.h"

using namespace zrt;
using namespace zrt::net;

namespace {

constexpr znetresolverconfig kDefaults{.Workers = 2,
                                       .RequestLimit = 8192,
                                       .QueryLimit = 4096,
                                       .CacheEntries = 256,
                                       .SuccessTTL = 60'000'000,
                                       .FailureTTL = 5'000'000,
                                       .HostLimit = 1024};

void release(znetresolver* resolver) {
  MutationScope scope;
  if (resolver->references.release()) destroy(resolver);
}

}  // namespace

void zrtNetResolverConfigInit(znetresolverconfig* config) {
  if (config) *config = kDefaults;
}

znetresolver* zrtNetResolverCreate(const znetresolverconfig* config) {
  if (!config) config = &kDefaults;
  if (config->Workers < 1 || config->Workers > 32 || !config->RequestLimit || !config->QueryLimit ||
      !config->HostLimit) {
    return kNetErrors.fail(ZERR_VALUE, ZNET_ERROR_RESOLVER_CREATE, "create-resolver",
                           "resolver configuration contains a zero or unsupported limit");
  }
  Owned<znetresolver> resolver(new (onHeap()) znetresolver(*config));
  if (!resolver || resolver->start()) return resolver.release();
  resolver->stop();
  return nullptr;
}

bool zrtNetResolverDestroy(znetresolver* resolver) {
  if (!resolver) return fail(ZERR_ARGUMENT);
  if (resolver->runsThisThread()) {
    return kNetErrors.fail(ZERR_STATE, ZNET_ERROR_RESOLVER_CLOSED, "destroy-resolver",
                           "resolver cannot be destroyed by its own worker");
  }
  if (!resolver->stop()) return fail(ZERR_STATE);
  release(resolver);
  return true;
}

bool zrtNetResolverClear(znetresolver* resolver) {
  if (!resolver) return fail(ZERR_ARGUMENT);
  return resolver->clear() || kNetErrors.fail(ZERR_CLOSED, ZNET_ERROR_RESOLVER_CLOSED,
                                              "clear-resolver", "resolver is closing or destroyed");
}

bool zrtNetResolverStats(const znetresolver* resolver, znetresolverstats* stats) {
  if (!resolver || !stats) return fail(ZERR_ARGUMENT);
  *stats = resolver->stats();
  return true;
}

znetresolveop* zrtNetResolverResolve(znetresolver* resolver, cstr host, znetfamily family,
                                     znetresolveproc done, ptr data) {
  if (!resolver) return fail(ZERR_ARGUMENT);
  if (!checkQuestion(host, family, "submit-resolve")) return nullptr;
  return resolver->submit(host, family, done, data);
}

znetresolveop* zrtNetResolveOpRef(znetresolveop* request) {
  MutationScope scope;
  return request && request->references.tryRetain() ? request : fail(ZERR_ARGUMENT);
}

void zrtNetResolveOpDestroy(znetresolveop* request) {
  MutationScope scope;
  if (!request || !request->references.release()) return;
  release(request->resolver);
  destroy(request);
}

bool zrtNetResolveOpCancel(znetresolveop* request) {
  if (!request) return fail(ZERR_ARGUMENT);
  return request->resolver->cancel(request);
}

znetresolveopstate zrtNetResolveOpState(const znetresolveop* request) {
  return request ? request->state.load() : fail(ZERR_ARGUMENT).as(ZNET_RESOLVE_FAILED);
}

znetaddrlist* zrtNetResolveOpResult(const znetresolveop* request) {
  if (!request) return fail(ZERR_ARGUMENT);
  if (!request->hasEnded()) {
    return kNetErrors.fail(ZERR_AGAIN, ZNET_ERROR_RESOLVER_QUERY, "resolve-result",
                           "DNS resolve operation is not complete");
  }
  if (request->answer.addresses) return zrtNetAddrListRef(request->answer.addresses.get());
  zrtSetError(request->answer.error.get());
  return nullptr;
}

const zerror* zrtNetResolveOpError(const znetresolveop* request) {
  if (!request) return fail(ZERR_ARGUMENT);
  return request->hasEnded() ? request->answer.error.get() : nullptr;
}

zfuture* zrtNetResolveAsync(znetresolver* resolver, cstr host, znetfamily family) {
  using Relay = FutureRelay<znetresolveop, zrtNetResolveOpCancel, zrtNetResolveOpDestroy>;
  auto done = [](znetresolveop* request, ptr relay) {
    Answer answer = request->answer.share();
    Relay::end<zrtNetAddrListDestroy>(relay, answer.addresses.release(),
                                      request->state == ZNET_RESOLVE_CANCELLED, answer.error.get());
  };
  return Relay::start(
      [&](ptr relay) { return zrtNetResolverResolve(resolver, host, family, done, relay); });
}
