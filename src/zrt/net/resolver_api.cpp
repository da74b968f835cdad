// The public calls on resolvers and their requests.
#include "zrt/net/error.h"
#include "zrt/net/future_relay.h"
#include "zrt/net/resolver.h"

using namespace zrt;
using namespace zrt::net;

namespace {

// A success is kept twelve times as long as a failure. The lookup fields are left out and so are
// null, which selects zrtNetLookup.
constexpr znetresolverconfig kDefaults{.Workers = 2,
                                       .RequestLimit = 8192,
                                       .QueryLimit = 4096,
                                       .CacheEntries = 256,
                                       .SuccessTTL = 60'000'000,
                                       .FailureTTL = 5'000'000,
                                       .HostLimit = 1024};

// Shared by the plain and the owned call; the plain one has no policy. The host is checked before
// it is turned into a string view.
znetresolveop* resolve(znetresolver* resolver, cstr host, znetfamily family, znetresolveproc done,
                       ptr data, const znetresolveownershipv1* policy) {
  if (!resolver) return fail(ZERR_ARGUMENT);
  if (!checkQuestion(host, family, "submit-resolve")) return nullptr;
  return resolver->submit(host, family, done, data, policy);
}

}  // namespace

void zrtNetResolverConfigInit(znetresolverconfig* config) {
  if (config) *config = kDefaults;
}

// A null configuration means the defaults. No thread starts here, but at the first question that
// has to be queued.
znetresolver* zrtNetResolverCreate(const znetresolverconfig* config) {
  if (!config) config = &kDefaults;
  // CacheEntries and the two lifetimes may be zero, which turns caching off.
  if (config->Workers < 1 || config->Workers > 32 || !config->RequestLimit || !config->QueryLimit ||
      !config->HostLimit) {
    return kNetErrors.fail(ZERR_VALUE, ZNET_ERROR_RESOLVER_CREATE, "create-resolver",
                           "resolver configuration contains a zero or unsupported limit");
  }
  Owned<znetresolver> resolver(new (onHeap()) znetresolver(*config));
  return resolver && resolver->prepare() ? resolver.release() : nullptr;
}

znetresolver* zrtNetResolverCreateOwnedV1(const znetresolverconfig* given, ptr data,
                                          const znetresolverlookupownershipv1* policy) {
  znetresolverconfig config = given ? *given : kDefaults;
  // The lookup and its data come from the policy, so a configuration that already names either is
  // refused.
  if (!data || !policy || !policy->isComplete() || config.Lookup || config.LookupData) {
    return fail(ZERR_ARGUMENT);
  }
  config.Lookup = policy->Proc;
  config.LookupData = data;
  znetresolver* resolver = zrtNetResolverCreate(&config);
  // Adopted once the resolver exists. If creation fails, Drop is not called and the data stays
  // with the caller.
  if (resolver) resolver->adoptLookupData(policy);
  return resolver;
}

bool zrtNetResolverDestroy(znetresolver* resolver) {
  if (!resolver) return fail(ZERR_ARGUMENT);
  // Stopping joins the workers, so a callback that got this far would wait for its own thread.
  if (resolver->runsThisThread()) {
    return kNetErrors.fail(ZERR_STATE, ZNET_ERROR_RESOLVER_CLOSED, "destroy-resolver",
                           "resolver cannot be destroyed by its own worker");
  }
  if (!resolver->beginDestroy()) return false;
  // Returns after the accepted requests have been called back. The release then gives up the
  // creator's reference, and requests that callers still hold keep the record alive.
  resolver->stop();
  resolver->release();
  return true;
}

// Drops cached answers. Questions that are queued or running stay, and their answers may enter the
// cache afterwards.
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
  return resolve(resolver, host, family, done, data, nullptr);
}

// When this returns null, the data has not been taken over and its policy has not been used to
// drop it.
znetresolveop* zrtNetResolverResolveOwnedV1(znetresolver* resolver, cstr host, znetfamily family,
                                            ptr data, const znetresolveownershipv1* policy) {
  if (!data || !policy || !policy->isComplete()) return fail(ZERR_ARGUMENT);
  return resolve(resolver, host, family, policy->Proc, data, policy);
}

znetresolveop* zrtNetResolveOpRef(znetresolveop* request) {
  MutationScope scope;
  return request && !request->cleared && request->refs.tryRetain() ? request : fail(ZERR_ARGUMENT);
}

// Gives up one reference and does not cancel: a pending request still gets its callback, as the
// resolver holds a reference of its own.
void zrtNetResolveOpDestroy(znetresolveop* request) {
  MutationScope scope;
  if (!request || !request->refs.release()) return;
  // Null once a collector has finished the request, which gives this reference back early.
  if (request->resolver) request->resolver->release();
  destroy(request);
}

bool zrtNetResolveOpCancel(znetresolveop* request) {
  if (!request) return fail(ZERR_ARGUMENT);
  // The first test saves taking the mutex, and keeps away from the resolver pointer, which may be
  // null after the end. cancel tests again under the mutex. False for an ended request sets no
  // error here.
  return !request->hasEnded() && request->resolver->cancel(request);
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
  // The caller gets a reference of its own and has to destroy it. After a failure or a
  // cancellation, the stored error is set instead.
  if (request->answer.addresses) return zrtNetAddrListRef(request->answer.addresses.get());
  zrtSetError(request->answer.error.get());
  return nullptr;
}

// The error is lent and lasts no longer than the request. Null can mean not ended, resolved or a
// null argument; the last also sets an error.
const zerror* zrtNetResolveOpError(const znetresolveop* request) {
  if (!request) return fail(ZERR_ARGUMENT);
  return request->hasEnded() ? request->answer.error.get() : nullptr;
}

zfuture* zrtNetResolveAsync(znetresolver* resolver, cstr host, znetfamily family) {
  using Relay = FutureRelay<znetresolveop, zrtNetResolveOpCancel, zrtNetResolveOpDestroy>;
  auto done = [](znetresolveop* request, ptr relay) {
    // The request keeps its own answer, so the relay is given a separate reference to the
    // addresses. The error is lent for the call, and the share releases it on return.
    Answer answer = request->answer.share();
    Relay::end<zrtNetAddrListDestroy>(relay, answer.addresses.release(),
                                      request->state == ZNET_RESOLVE_CANCELLED, answer.error.get(),
                                      &kAddressListPayload);
  };
  return Relay::start(
      [&](ptr relay) { return zrtNetResolverResolve(resolver, host, family, done, relay); });
}
