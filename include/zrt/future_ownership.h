/* Cancel tokens, futures and combinators for a collector (zrt/ownership.h).
 *
 * A query writes the preparation only when it returns an adapter. An empty list of policies admits
 * only objects that need none. */
#ifndef ZRT_FUTURE_OWNERSHIP_H
#define ZRT_FUTURE_OWNERSHIP_H

#include "zrt/future.h"
#include "zrt/ownership.h"

/* ---- Tokens and their watches ----
 *
 * A token owns its parent, but not its watches. A watch owns its token and, under a policy, its
 * data. Both are ready once the watches' owners have unwatched them, which Prepare leaves to them.
 */

ZRT_API zrtownershipref zrtCancelOwnership(const zcancel* pCancel);
ZRT_API zrtownershipref zrtCancelWatchOwnership(const zcancelwatch* pWatch);

/* For a token that nobody watches. */
ZRT_API const zrtownershipadapterv1* zrtCancelOwnershipAdapterV1(zrtownershipref tReference);
ZRT_API const zrtownershipadapterv1* zrtCancelOwnershipAdapterV2(
    zrtownershipref tReference, const zcancelwatchownershipv1* const* pPolicies, size_t iCount,
    const zrtownershippreparationv1** ppPreparation);
ZRT_API const zrtownershipadapterv1* zrtCancelWatchOwnershipAdapterV1(
    zrtownershipref tReference, const zcancelwatchownershipv1* const* pPolicies, size_t iCount,
    const zrtownershippreparationv1** ppPreparation);

/* ---- Futures ----
 *
 * A future and its promise are one object. It owns its watches' data, its producer, its token and
 * its outcome. A watch or an owned value without a trace stops an inspection, and so does a
 * continuation until it has run.
 *
 * A pending future that has a producer is ready when that has completed it. Prepare closes any
 * other, with the usual notifications, if somebody watches it or its token; Clear closes the rest.
 */

ZRT_API zrtownershipref zrtFutureOwnership(const zfuture* pFuture);
ZRT_API zrtownershipref zrtPromiseOwnership(const zpromise* pPromise);

/* The policies that a collector accepts. */
typedef struct zfutureownershipadmissionv1 {
  size_t size; /* of this record */
  const zfuturepayloadownershipv1* const* PayloadPolicies;
  size_t PayloadPolicyCount;
  const zfutureproducerownershipv1* const* ProducerPolicies;
  size_t ProducerPolicyCount;
  const zfuturewatchownershipv1* const* WatchPolicies;
  size_t WatchPolicyCount;
  const zfuturewatchownershipv2* const* ProjectedWatchPolicies;
  size_t ProjectedWatchPolicyCount;
  const zcancelwatchownershipv1* const* CancelWatchPolicies; /* on the producer's token */
  size_t CancelWatchPolicyCount;
} zfutureownershipadmissionv1;

/* All return the same adapter. The earlier versions are V4 with the missing lists empty. */
ZRT_API const zrtownershipadapterv1* zrtFutureOwnershipAdapterV1(
    zrtownershipref tReference, const zfuturepayloadownershipv1* const* pPayloads,
    size_t iPayloadCount);
ZRT_API const zrtownershipadapterv1* zrtFutureOwnershipAdapterV2(
    zrtownershipref tReference, const zfuturepayloadownershipv1* const* pPayloads,
    size_t iPayloadCount, const zfutureproducerownershipv1* const* pProducers,
    size_t iProducerCount);
ZRT_API const zrtownershipadapterv1* zrtFutureOwnershipAdapterV3(
    zrtownershipref tReference, const zfuturepayloadownershipv1* const* pPayloads,
    size_t iPayloadCount, const zfutureproducerownershipv1* const* pProducers,
    size_t iProducerCount, const zfuturewatchownershipv1* const* pWatches, size_t iWatchCount,
    const zrtownershippreparationv1** ppPreparation);
ZRT_API const zrtownershipadapterv1* zrtFutureOwnershipAdapterV4(
    zrtownershipref tReference, const zfutureownershipadmissionv1* pAdmission,
    const zrtownershippreparationv1** ppPreparation);

/* ---- Combinators ----
 *
 * One is found through its output or its sources, under the policies that zrt/future.h publishes.
 * It owns its sources and its mapper's data, and is ready once it has completed its output. */

/* For a combinator without a mapper, or with one under a listed policy. */
ZRT_API const zrtownershipadapterv1* zrtFutureCombineOwnershipAdapterV1(
    zrtownershipref tReference, const zfuturecombineownershipv1* const* pPolicies, size_t iCount,
    const zrtownershippreparationv1** ppPreparation);

typedef enum zfuturewaitrule {
  ZFUTURE_WAIT_ALL_TERMINAL = 1,
  ZFUTURE_WAIT_ANY_TERMINAL = 2
} zfuturewaitrule;

/* All of it is borrowed, for as long as the freeze lasts. */
typedef struct zfuturecombinewaitv1 {
  size_t size; /* of this record */
  zpromise* Output;
  zfuture* const* Sources;
  size_t Count;
  zfuturewaitrule Rule;
  bool CancelRemaining; /* a Race */
} zfuturecombinewaitv1;

/* Under a freeze: what a combinator that is claimed with this token still waits for. False, without
 * an error, when it is decided or something is under way that may decide it. */
ZRT_API bool zrtFutureCombineWaitV1(zrtownershipref tReference, const void* pToken,
                                    zfuturecombinewaitv1* pWait);

#endif
