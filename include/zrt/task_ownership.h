/* Tasks and task pools for a collector (zrt/ownership.h).
 *
 * A pending future owns its task, and a pool those in its queue. A task owns its promise, its token
 * and its data. Only tasks from zrtTaskSubmitOwnedJobV1 can be inspected, and neither a task nor
 * its pool while it runs. */
#ifndef ZRT_TASK_OWNERSHIP_H
#define ZRT_TASK_OWNERSHIP_H

#include "zrt/ownership.h"
#include "zrt/task.h"

/* A task is ready once it has ended in the ordinary way. */
ZRT_API const zrtownershipadapterv1* zrtTaskOwnershipAdapterV1(
    zrtownershipref tReference, const ztaskdataownershipv1* const* pPolicies, size_t iCount,
    const zrtownershippreparationv1** ppPreparation);

/* Each asynchronous file that uses the pool counts as a reference from outside. */
ZRT_API zrtownershipref zrtTaskPoolOwnership(const ztaskpool* pPool);
/* Prepare closes the pool, and ends its threads when its tasks have run. The creator's reference
 * still goes with zrtTaskPoolDestroy, which is refused from the claim until the Clear. */
ZRT_API const zrtownershipadapterv1* zrtTaskPoolOwnershipAdapterV1(
    zrtownershipref tReference, const zrtownershippreparationv1** ppPreparation);

#endif
