/* Looking at the graph of strong references, and taking apart the cycles that counting never frees.
 *
 * The runtime collects nothing by itself. An inspection only reads, and needs the graph at rest:
 * hold a freeze (zrt/core.h) around it. A collector then goes on through each object's adapter:
 *
 *   frozen    inspect; Hold and Claim all that is unreachable
 *   thawed    Prepare what isn't Ready, and inspect again after each READY; then Finalize
 *   frozen    inspect again, with the holds as internal slots; Clear all, if none is reachable
 *   thawed    Finish all, then Drop all
 *
 * Up to the first Clear it may give up: Restore all under a freeze, then Drop all. A hook that is
 * called out of this order, or with another token than that of the claim, ends the process.
 *
 * The participants are in zrt/value_ownership.h, zrt/future_ownership.h and zrt/task_ownership.h.
 * Their adapter queries run under the freeze too, and refuse with NULL and without an error. They
 * know a policy by its address, and admit only objects whose policies the collector has listed. */
#ifndef ZRT_OWNERSHIP_H
#define ZRT_OWNERSHIP_H

#include "zrt/error.h"

/* ---- Inspection ----
 *
 * It discovers all that the anchors and the internal slots lead to. An anchor is only a place to
 * start; an internal slot is a strong reference that shall not count as one from outside. An object
 * with more strong references than the graph explains is an external root. Empty references are
 * ignored.
 *
 * Nothing is retained or released, and a failure leaves the outputs as they were: ZERR_STATE when
 * an object refuses, has fewer references than were found, or comes with two different Ops. */

typedef struct zrtownershipresult {
  size_t NodeCount;
  size_t EdgeCount; /* the internal slots included */
  size_t ExternalRootCount;
  size_t ReachableAnchorCount; /* distinct anchors that a root leads to */
} zrtownershipresult;

/* True makes the object a root, whatever its count. */
typedef bool (*zrtownershiprootproc)(zrtownershipref tReference, ptr pContext);
/* Sees each object once, before its Ops are called. False fails the inspection. */
typedef bool (*zrtownershipadmitproc)(zrtownershipref tReference, ptr pContext);

ZRT_API ZRT_NODISCARD bool zrtOwnershipInspect(const zrtownershipref* pAnchors, size_t iAnchorCount,
                                               const zrtownershipref* pInternalSlots,
                                               size_t iSlotCount, zrtownershipresult* pResult);
/* Also tells, for each anchor, whether a root leads to it. `procRoot` may be NULL. */
ZRT_API ZRT_NODISCARD bool zrtOwnershipInspectReachable(
    const zrtownershipref* pAnchors, size_t iAnchorCount, const zrtownershipref* pInternalSlots,
    size_t iSlotCount, bool* pReachable, zrtownershipresult* pResult, zrtownershiprootproc procRoot,
    ptr pRootContext);

/* What one inspection found, in the order of discovery: anchors, internal slots, all the rest. It
 * keeps none of the objects alive. */
typedef struct zrtownershipsnapshot zrtownershipsnapshot;

typedef struct zrtownershipnode {
  zrtownershipref Reference;
  size_t StrongCount;
  size_t InternalCount; /* the references that the graph explains */
  bool Reachable;
} zrtownershipnode;

/* `procAdmit` may be NULL. */
ZRT_API ZRT_NODISCARD bool zrtOwnershipSnapshotCreate(
    const zrtownershipref* pAnchors, size_t iAnchorCount, const zrtownershipref* pInternalSlots,
    size_t iSlotCount, zrtownershipadmitproc procAdmit, ptr pAdmitContext,
    zrtownershipsnapshot** ppSnapshot);
/* 0 for NULL. */
ZRT_API size_t zrtOwnershipSnapshotNodeCount(const zrtownershipsnapshot* pSnapshot);
ZRT_API bool zrtOwnershipSnapshotNode(const zrtownershipsnapshot* pSnapshot, size_t iIndex,
                                      zrtownershipnode* pNode);
/* NULL is ignored. */
ZRT_API void zrtOwnershipSnapshotDestroy(zrtownershipsnapshot* pSnapshot);

/* ---- Adapters ----
 *
 * The token is an address that belongs to one collector. In both tables `size` is the table's. */

typedef struct zrtownershipadapterv1 {
  size_t size;
  /* Add and give up one ordinary strong reference. Only Drop may call other code. */
  bool (*Hold)(const void* pData);
  void (*Drop)(const void* pData);
  /* Keeps weak references and other collectors away. False changes nothing. */
  bool (*Claim)(const void* pData, const void* pToken);
  void (*Restore)(const void* pData, const void* pToken);
  /* Optional. Runs the finalizer while all is intact, and never again, even if the collector gives
   * up. */
  bool (*Finalize)(const void* pData, const void* pToken);
  /* Optional. The point of no return: can't fail, and neither waits nor calls other code. */
  void (*Clear)(const void* pData, const void* pToken);
  /* Optional. Releases what the object still owns, and may wait. After false, try again. */
  bool (*Finish)(const void* pData, const void* pToken);
} zrtownershipadapterv1;

typedef enum zrtownershipprepareresult {
  ZRT_OWNERSHIP_PREPARE_FAILED = -1,
  ZRT_OWNERSHIP_PREPARE_BUSY = 0, /* try the others, and this one again later */
  ZRT_OWNERSHIP_PREPARE_READY = 1 /* callbacks may have changed any edge */
} zrtownershipprepareresult;

/* For an object whose work must end before it can be cleared. The runtime's own never wait, and
 * never skip or cancel what they have accepted; they are BUSY while they can't get a freeze. What
 * Prepare has stopped stays stopped when the collector gives up. */
typedef struct zrtownershippreparationv1 {
  size_t size;
  const zrtownershipadapterv1* Adapter;
  bool (*Ready)(const void* pData); /* under a freeze */
  zrtownershipprepareresult (*Prepare)(const void* pData, const void* pToken);
} zrtownershippreparationv1;

/* ---- Errors ---- */

/* An error owns its cause. NULL and the static errors give the empty reference. */
ZRT_API zrtownershipref zrtErrorOwnership(const zerror* pError);
ZRT_API const zrtownershipadapterv1* zrtErrorOwnershipAdapterV1(zrtownershipref tReference);

#endif
