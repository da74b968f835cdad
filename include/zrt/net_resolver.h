/* Host names to addresses: at once on the calling thread, or through a resolver.
 *
 * The system's lookup blocks, so a resolver runs it on threads of its own. Requests for the same
 * host, in whatever case of letters, and the same family share one lookup, and both its successes
 * and its failures are cached. Any thread may call the functions here. */
#ifndef ZRT_NET_RESOLVER_H
#define ZRT_NET_RESOLVER_H

#include "zrt/future.h"
#include "zrt/net_addr.h"

/* ---- Blocking lookups ----
 *
 * A numeric host, which may stand in brackets, needs no lookup. The addresses keep the system's
 * order. When the system fails, the error's SystemCode is that of getaddrinfo. */

/* New lists, with the port 0 and with the given port. */
ZRT_API znetaddrlist* zrtNetLookup(cstr sHost, znetfamily eFamily);
ZRT_API znetaddrlist* zrtNetResolve(cstr sHost, uint16 iPort, znetfamily eFamily);
/* Only the first address. */
ZRT_API bool zrtNetResolveOne(znetaddr* pAddress, cstr sHost, uint16 iPort, znetfamily eFamily);

/* ---- Resolvers ---- */

typedef struct znetresolver znetresolver;

/* Runs on a resolver's thread and gets the host in small letters, but for an interface after "%".
 * It returns a new list, all of the family asked for and with the port 0, or NULL with the current
 * error set. */
typedef znetaddrlist* (*znetresolverlookup)(cstr sHost, znetfamily eFamily, ptr pData);

/* Start from zrtNetResolverConfigInit: zeros are not the defaults. */
typedef struct znetresolverconfig {
  uint32 Workers;      /* threads, 1 to 32 (default 2) */
  size_t RequestLimit; /* requests whose callback has yet to return, at least 1 (default 8192) */
  size_t QueryLimit;   /* lookups queued or running, at least 1 (default 4096) */
  size_t CacheEntries; /* 0 turns the cache off (default 256) */
  uint64 SuccessTTL;   /* microseconds in the cache, 0 for none (default 60 s) */
  uint64 FailureTTL;   /* likewise (default 5 s) */
  size_t HostLimit;    /* bytes, at least 1 (default 1024) */
  size_t ThreadStack;  /* 0 is the system's default; less than 1 MiB counts as that (default 0) */
  znetresolverlookup Lookup; /* (default NULL, which means zrtNetLookup) */
  ptr LookupData;
} znetresolverconfig;

typedef struct znetresolverstats {
  uint32 Workers;
  uint64 Submitted;
  uint64 Rejected; /* by a limit, or while closing */
  uint64 CacheHits;
  uint64 CacheMisses;
  uint64 Coalesced; /* misses that joined another's lookup */
  uint64 QueriesStarted;
  uint64 Resolved;
  uint64 Failed;
  uint64 Cancelled;
  size_t Outstanding;
  size_t ActiveQueries; /* queued or running */
  size_t QueuedQueries;
  size_t RunningQueries;
  size_t ReadyCallbacks;
  size_t CachedResults;
} znetresolverstats;

/* Fills in the defaults named above. NULL is ignored. */
ZRT_API void zrtNetResolverConfigInit(znetresolverconfig* pConfig);
/* NULL means the defaults. The threads start with the first lookup. */
ZRT_API znetresolver* zrtNetResolverCreate(const znetresolverconfig* pConfig);
/* Waits for every lookup and callback that was accepted, so never call it from one of them.
 * Requests that the caller still holds stay usable. */
ZRT_API bool zrtNetResolverDestroy(znetresolver* pResolver);
/* Empties the cache. */
ZRT_API bool zrtNetResolverClear(znetresolver* pResolver);
ZRT_API bool zrtNetResolverStats(const znetresolver* pResolver, znetresolverstats* pStats);

/* ---- Requests ---- */

typedef struct znetresolveop znetresolveop;

/* Only ever moves forward, and stays at one of the last three. */
typedef enum znetresolveopstate {
  ZNET_RESOLVE_PENDING = 0,
  ZNET_RESOLVE_RUNNING = 1,
  ZNET_RESOLVE_RESOLVED = 2,
  ZNET_RESOLVE_FAILED = 3,
  ZNET_RESOLVE_CANCELLED = 4
} znetresolveopstate;

/* Runs exactly once for each request, however that ends, on one of the resolver's threads. So while
 * all of them hang in lookups, even an answer from the cache waits. The request is borrowed. */
typedef void (*znetresolveproc)(znetresolveop* pOperation, ptr pData);

/* The caller gets one reference. `procDone` may be NULL. A limit refuses with ZERR_AGAIN. */
ZRT_API znetresolveop* zrtNetResolverResolve(znetresolver* pResolver, cstr sHost,
                                             znetfamily eFamily, znetresolveproc procDone,
                                             ptr pData);
/* Add and drop a reference. Destroy accepts NULL and cancels nothing. */
ZRT_API znetresolveop* zrtNetResolveOpRef(znetresolveop* pOperation);
ZRT_API void zrtNetResolveOpDestroy(znetresolveop* pOperation);
/* False without an error when the request has ended already. A lookup that has begun goes on. */
ZRT_API bool zrtNetResolveOpCancel(znetresolveop* pOperation);

ZRT_API znetresolveopstate zrtNetResolveOpState(const znetresolveop* pOperation);
/* A new reference to the addresses. Otherwise NULL with the request's error, or with ZERR_AGAIN
 * while it has not ended. */
ZRT_API znetaddrlist* zrtNetResolveOpResult(const znetresolveop* pOperation);
/* Borrowed. NULL unless the request has failed or was cancelled. */
ZRT_API const zerror* zrtNetResolveOpError(const znetresolveop* pOperation);

/* The value is a znetaddrlist that the future owns. Cancelling the future cancels the request. */
ZRT_API zfuture* zrtNetResolveAsync(znetresolver* pResolver, cstr sHost, znetfamily eFamily);

#endif
