// The resolver, its requests and address lists for a collector. Questions are part of the resolver.
#include "zrt/core/participant.h"
#include "zrt/net/resolver.h"

namespace zrt::net {
namespace {

struct ListRules : ImmutableParticipant<znetaddrlist> {
  static void drop(znetaddrlist* list) { zrtNetAddrListDestroy(list); }
};

bool traceAnswer(const Answer& answer, Edges edges) {
  return edges(zrtNetAddrListOwnership(answer.addresses.get())) &&
         edges(zrtErrorOwnership(answer.error.get()));
}

// Each edge stands for the reference that the resolver holds on a request until its callback has
// returned.
bool traceRequests(const RequestList& requests, Edges edges) {
  for (znetresolveop* request : requests) {
    if (!edges(zrtNetResolveOpOwnership(request))) return false;
  }
  return true;
}

// Describes a request to a collector: it refers to its resolver and its answer, and to the
// callback's data until the callback has returned.
struct RequestRules : Participant<znetresolveop> {
  static bool holdsData(znetresolveop& request) { return request.done && !isReady(request); }

  // A running callback may be using the data, so the request cannot be examined then. Data without
  // a policy cannot be described, so such a request has to wait until its callback has returned.
  static bool isSteady(znetresolveop& request) {
    return request.callback != znetresolveop::kRunning && (request.policy || !holdsData(request));
  }
  static bool trace(znetresolveop& request, Edges edges) {
    return edges(zrtNetResolverOwnership(request.resolver)) && traceAnswer(request.answer, edges) &&
           (!holdsData(request) || edges({request.data, request.policy->Ops}));
  }
  static void drop(znetresolveop* request) { zrtNetResolveOpDestroy(request); }

  static bool isReady(znetresolveop& request) {
    return request.callback == znetresolveop::kReturned;
  }
  static bool finish(znetresolveop& request) {
    request.answer = {};
    // Sets the pointer to null, so that zrtNetResolveOpDestroy does not release the resolver a
    // second time.
    if (request.resolver) std::exchange(request.resolver, nullptr)->release();
    return true;
  }
};

}  // namespace

// Describes a resolver to a collector, and stops it in two steps: settle asks the threads to end,
// and finish cleans up after they have.
struct ResolverRules : Participant<znetresolver> {
  static const znetresolverlookupownershipv1* policyOf(znetresolver& resolver) {
    return resolver.lookupPolicy_;
  }

  UNCHECKED_LOCKING static bool isSteady(znetresolver& resolver) {
    // A custom lookup without a policy has data that cannot be described, until the resolver has
    // stopped.
    bool described = !resolver.config_.Lookup || policyOf(resolver) || resolver.stopped_;
    // A running question is in neither the queue nor the cache, and a request being called back
    // has left the ready list. trace would miss both, so there must be none.
    return described && !resolver.stats_.RunningQueries && !resolver.runningCallbacks_;
  }
  UNCHECKED_LOCKING static bool trace(znetresolver& resolver, Edges edges) {
    auto* policy = policyOf(resolver);
    if (!edges(zrtErrorOwnership(resolver.cancelled_.get()))) return false;
    if (policy && !edges({resolver.config_.LookupData, policy->Ops})) return false;
    // Queued questions have requests but no answer yet, and cached ones an answer but no requests,
    // so each list is followed for one of them.
    for (Question* question : resolver.queue_) {
      if (!traceRequests(question->requests, edges)) return false;
    }
    if (!traceRequests(resolver.ready_, edges)) return false;
    for (Question* question : resolver.cache_) {
      if (!traceAnswer(question->answer, edges)) return false;
    }
    return true;
  }
  static void drop(znetresolver* resolver) { resolver->release(); }

  static bool isReady(znetresolver& resolver) { return resolver.threads_.haveEnded(); }
  // Does not join, as that could block on a lookup. It reports busy, and isReady tells when the
  // threads have ended.
  static zrtownershipprepareresult settle(znetresolver& resolver) {
    resolver.requestStop();
    return ZRT_OWNERSHIP_PREPARE_BUSY;
  }
  static bool finish(znetresolver& resolver) {
    // The threads have ended by now, so this goes on to drop the cache and the lookup's data.
    resolver.stop();
    return true;
  }
};

// Lets a future own an address list: the first function drops it, and the second reports it to a
// visitor as a single edge.
constexpr zfuturepayloadownershipv1 kAddressListPayload{
    sizeof kAddressListPayload, [](ptr list, ptr) { Hooks<ListRules>::drop(list); },
    [](const void* list, const void*, zrtownershipvisitor visit, ptr context) {
      return visit(referenceTo(list, kOps<ListRules>), context);
    }};

}  // namespace zrt::net

using namespace zrt;
using namespace zrt::net;

zrtownershipref zrtNetResolverOwnership(const znetresolver* resolver) {
  return referenceTo(resolver, kOps<ResolverRules>);
}

zrtownershipref zrtNetResolveOpOwnership(const znetresolveop* request) {
  return referenceTo(request, kOps<RequestRules>);
}

zrtownershipref zrtNetAddrListOwnership(const znetaddrlist* list) {
  return referenceTo(list, kOps<ListRules>);
}

const zrtownershipadapterv1* zrtNetResolverOwnershipAdapterV1(
    zrtownershipref reference, const znetresolverlookupownershipv1* const* list, size_t count,
    const zrtownershippreparationv1** preparation) {
  Accepted<znetresolverlookupownershipv1> policies{list, count};
  znetresolver* resolver = recognise<ResolverRules>(reference);
  if (!resolver || !policies.isValid()) return nullptr;
  auto* policy = ResolverRules::policyOf(*resolver);
  // A resolver whose lookup data has a policy is admitted if the caller's list contains that
  // policy. Without one, any valid list will do.
  return admitIf<ResolverRules>(!policy || policies.has(policy), preparation);
}

const zrtownershipadapterv1* zrtNetResolveOpOwnershipAdapterV1(
    zrtownershipref reference, const znetresolveownershipv1* const* list, size_t count,
    const zrtownershippreparationv1** preparation) {
  Accepted<znetresolveownershipv1> policies{list, count};
  znetresolveop* request = recognise<RequestRules>(reference);
  if (!request || !policies.isValid()) return nullptr;
  // The policy matters while the request still holds its data. Once the callback has returned, the
  // list need not contain it.
  return admitIf<RequestRules>(!RequestRules::holdsData(*request) || policies.has(request->policy),
                               preparation);
}

// A list takes no policies and no preparation, so recognising the reference is enough.
const zrtownershipadapterv1* zrtNetAddrListOwnershipAdapterV1(zrtownershipref reference) {
  return recognise<ListRules>(reference) ? &kPassiveAdapter<ListRules> : nullptr;
}
