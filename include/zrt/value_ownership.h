/* Values for a collector (zrt/ownership.h).
 *
 * A container owns its storage, which is an object of the graph too and owns the elements. An
 * object's storage also owns its lifetime context and its finalizer's context. A weak reference
 * owns nothing, and doesn't lock while its target is claimed. What can't be described stops an
 * inspection: a handle or a finalizer's context without a trace, an identity with user data.
 *
 * A cleared value can only be released. Every other call on it fails with ZERR_STATE. */
#ifndef ZRT_VALUE_OWNERSHIP_H
#define ZRT_VALUE_OWNERSHIP_H

#include "zrt/ownership.h"
#include "zrt/value.h"

/* The count of an immortal value is SIZE_MAX. An iterator has one owner, and no adapter. */
ZRT_API zrtownershipref zrtValueOwnership(const zvalue* pValue);
ZRT_API zrtownershipref zrtValueIterOwnership(const zvalueiter* pIter);
ZRT_API zrtownershipref zrtValueCursorOwnership(const zvaluecursor* pCursor);

/* For values and storage that involve none of the caller's procedures. */
ZRT_API const zrtownershipadapterv1* zrtValueOwnershipAdapterV1(zrtownershipref tReference);
ZRT_API const zrtownershipadapterv1* zrtValueCursorOwnershipAdapterV1(zrtownershipref tReference);

/* ---- Handles ---- */

/* Gives a handle that has one owner its trace, once; otherwise ZERR_STATE. The trace is called with
 * the value. After BindPhased the handle's Drop runs outside the mutation scope, and may wait. */
ZRT_API bool zrtValueHandleOwnershipBind(zvalue* pValue, zrtownershiptrace procTrace);
ZRT_API bool zrtValueHandleOwnershipBindPhased(zvalue* pValue, zrtownershiptrace procTrace);
/* For a handle with this very table and trace, and without user data. Finish drops the resource. */
ZRT_API const zrtownershipadapterv1* zrtValueHandleOwnershipAdapterV1(zrtownershipref tReference,
                                                                      const zvaluehandleops* pOps,
                                                                      zrtownershiptrace procTrace);

/* ---- Objects with a lifetime context, and perhaps a finalizer ---- */

/* Names the procedures that such objects are bound with; all are required. The finalizers and the
 * releases run outside the mutation scope, and may wait. */
typedef struct zvalueobjectownershipv1 {
  size_t size; /* of this record */
  zvalueobjectfinalizer Finalize;
  zrtownershiptrace FinalizerTrace;
  zvalueobjectfinalizerrelease FinalizerRelease;
  zrtownershiptrace LifetimeTrace;
  zvalueobjectfinalizerrelease LifetimeRelease;
  /* What a collector calls instead of Finalize. It fails with false or by leaving an error. */
  bool (*FinalizeChecked)(zvalue* pObject, ptr pUserData);
} zvalueobjectownershipv1;

/* Certifies an object, and its copies to come. It must be prepared and not yet committed, known
 * only to the caller, and bound with the policy's procedures; otherwise ZERR_STATE. */
ZRT_API bool zrtValueObjectOwnershipBindV1(zvalue* pObject, const zvalueobjectownershipv1* pPolicy);
/* zrtValueIdentityBind without user data, for a certified object that shall stay so. */
ZRT_API bool zrtValueObjectIdentityBindV1(zvalue* pObject, zvalueidentityhash procHash,
                                          zvalueidentityequal procEqual,
                                          const zvalueobjectownershipv1* pPolicy);
/* For a committed object under this policy, for its storage and for its lifetime context. To
 * finalize the storage, one of its values must be claimed too. */
ZRT_API const zrtownershipadapterv1* zrtValueObjectOwnershipAdapterV1(
    zrtownershipref tReference, const zvalueobjectownershipv1* pPolicy);

#endif
