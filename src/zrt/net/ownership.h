// The engine, the resolver, its requests and address lists for a collector (zrt/ownership.h) that
// is built into the program. Scripts don't see these.
//
// The data of a post, a timer, a lookup or a callback can be inspected only if it came through one
// of the Owned forms here. Any other stops an inspection for as long as it is there.
#pragma once

#include "zrt/net_engine.h"
#include "zrt/net_resolver.h"
#include "zrt/ownership.h"

namespace zrt::net {

// Describes a procedure that owns one reference to its data. It outlives all that refers to it.
template <class Procedure>
struct Policy {
  bool isComplete() const {
    return size == sizeof *this && Proc && Drop && Ops && Ops->Count && Ops->Trace;
  }

  size_t size;  // Of this record.
  Procedure Proc;
  void (*Drop)(const void* data);  // After the procedure's last call.
  const zrtownershipops* Ops;
};

// How a future holds the address list that it was resolved with.
extern const zfuturepayloadownershipv1 kAddressListPayload;

}  // namespace zrt::net

using znettaskownershipv1 = zrt::net::Policy<znettaskproc>;
using znettimerownershipv1 = zrt::net::Policy<znettimerproc>;
using znetresolverlookupownershipv1 = zrt::net::Policy<znetresolverlookup>;
using znetresolveownershipv1 = zrt::net::Policy<znetresolveproc>;

// As the plain forms, and each takes over the reference to the data when it succeeds.
bool zrtNetEnginePostOwnedV1(znetengine* engine, uint64 affinity, ptr data,
                             const znettaskownershipv1* policy);
uint64 zrtNetEngineScheduleOwnedV1(znetengine* engine, uint64 affinity, zdeadline deadline,
                                   ptr data, const znettimerownershipv1* policy);
// The configuration names no lookup of its own.
znetresolver* zrtNetResolverCreateOwnedV1(const znetresolverconfig* config, ptr data,
                                          const znetresolverlookupownershipv1* policy);
znetresolveop* zrtNetResolverResolveOwnedV1(znetresolver* resolver, cstr host, znetfamily family,
                                            ptr data, const znetresolveownershipv1* policy);

zrtownershipref zrtNetEngineOwnership(const znetengine* engine);
zrtownershipref zrtNetResolverOwnership(const znetresolver* resolver);
zrtownershipref zrtNetResolveOpOwnership(const znetresolveop* request);
zrtownershipref zrtNetAddrListOwnership(const znetaddrlist* list);

// A claimed engine or resolver takes no new work, and Prepare ends its threads once they have done
// the rest. The creator's reference still goes with Destroy, which is refused until the Clear.
const zrtownershipadapterv1* zrtNetEngineOwnershipAdapterV1(
    zrtownershipref reference, const znettaskownershipv1* const* tasks, size_t taskCount,
    const znettimerownershipv1* const* timers, size_t timerCount,
    const zrtownershippreparationv1** preparation);
const zrtownershipadapterv1* zrtNetResolverOwnershipAdapterV1(
    zrtownershipref reference, const znetresolverlookupownershipv1* const* lookups, size_t count,
    const zrtownershippreparationv1** preparation);
const zrtownershipadapterv1* zrtNetResolveOpOwnershipAdapterV1(
    zrtownershipref reference, const znetresolveownershipv1* const* callbacks, size_t count,
    const zrtownershippreparationv1** preparation);
const zrtownershipadapterv1* zrtNetAddrListOwnershipAdapterV1(zrtownershipref reference);
