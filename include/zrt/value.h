/* The dynamic value: scalars, handles, arrays, integer maps, sets and objects.
 *
 * Values are reference counted. Constructors, clones and the functions that take an element out
 * return a reference for zrtValueRelease; whatever Get, At, Edit and the iterators return is
 * borrowed from its container. Scalars never change. Containers are copied on write: clones and
 * iterators share one storage until somebody edits it.
 *
 * Any number of threads may retain, release and read a value. While a container is edited, nobody
 * else may use that same zvalue*; its clones stay safe.
 *
 * Failures set one of the runtime's static errors and change nothing: ARGUMENT for NULL and for an
 * output that lies inside the value, TYPE for the wrong kind, RANGE for a bad index, STATE for a
 * value that is dead or busy. A value is busy for the callbacks (a handle's policy, a finalizer)
 * that an operation on it calls. A missing key is no failure and sets no error. */
#ifndef ZRT_VALUE_H
#define ZRT_VALUE_H

#include "zrt/memory.h"
#include "zrt/time.h"

/* How deep containers may nest for inserting and in the text formats. zrtValueEqual and
 * zrtValueDeepClone count every value as a level, so for them the 256th container must be empty. */
#define ZRT_VALUE_DEPTH_MAX 256

typedef struct zvalue zvalue;

typedef enum zvaluetype {
  ZVALUE_INVALID = -1,
  ZVALUE_NULL = 0,
  ZVALUE_BOOL = 1,
  ZVALUE_INT = 2,
  ZVALUE_FLOAT = 3,
  ZVALUE_STRING = 4,
  ZVALUE_BYTES = 5,
  ZVALUE_TIME = 6,
  ZVALUE_POINTER = 7,
  ZVALUE_HANDLE = 8,
  ZVALUE_ARRAY = 9,
  ZVALUE_INT_MAP = 10, /* in ascending key order */
  ZVALUE_SET = 11,     /* in insertion order */
  ZVALUE_OBJECT = 12,  /* in the order in which the keys were first set */
  ZVALUE_UINT = 13
} zvaluetype;

typedef enum zvaluekeytype {
  ZVALUE_KEY_NONE = 0, /* of a set's element, or of a root */
  ZVALUE_KEY_INDEX = 1,
  ZVALUE_KEY_INT = 2,
  ZVALUE_KEY_STRING = 3
} zvaluekeytype;

/* Where an element stands in its container. The text is borrowed. */
typedef struct zvaluekey {
  zvaluekeytype Type;
  union {
    size_t Index;
    int64 Integer;
    zstrview String;
  };
} zvaluekey;

/* ---- References and kinds ---- */

ZRT_API zvalue* zrtValueRetain(const zvalue* pValue);
/* NULL is ignored. A container releases its elements in their order. */
ZRT_API void zrtValueRelease(zvalue* pValue);

/* For NULL these answer ZVALUE_INVALID, false or 0 without an error. */
ZRT_API zvaluetype zrtValueType(const zvalue* pValue);
ZRT_API bool zrtValueIs(const zvalue* pValue, zvaluetype eType);
ZRT_API bool zrtValueIsNumber(const zvalue* pValue);
ZRT_API bool zrtValueIsContainer(const zvalue* pValue);
/* False for null, false, zero and whatever is empty. */
ZRT_API bool zrtValueTruthy(const zvalue* pValue);
ZRT_API uint64 zrtValueTypeId(const zvalue* pValue);

/* "null", "int_map" and so on; "invalid" for an unknown number. */
ZRT_API cstr zrtValueTypeName(zvaluetype eType);

/* A type id is a non-zero number of the caller's that clones inherit and comparisons ignore. Bind
 * sets it once; Rebind changes it while the value has one owner and no identity policy. */
ZRT_API bool zrtValueTypeIdBind(zvalue* pValue, uint64 iTypeId);
ZRT_API bool zrtValueTypeIdRebind(zvalue* pValue, uint64 iTypeId);

/* ---- Scalars ---- */

/* Null, true and false are immortal: retaining and releasing them does nothing. */
ZRT_API zvalue* zrtValueNull(void);
ZRT_API zvalue* zrtValueBool(bool bValue);

ZRT_API zvalue* zrtValueInt(int64 iValue);
ZRT_API zvalue* zrtValueUInt(uint64 iValue);
ZRT_API zvalue* zrtValueFloat(double fValue);
ZRT_API zvalue* zrtValueTime(ztime iValue);
/* Doesn't own what the pointer points at. */
ZRT_API zvalue* zrtValuePointer(ptr pValue);
/* Copy any bytes, valid UTF-8 or not, and put a zero byte behind them. */
ZRT_API zvalue* zrtValueString(zstrview tText);
ZRT_API zvalue* zrtValueBytes(zbytesview tData);
/* Take over a block of the runtime's heap and, on success, clear the caller's pointer. A string's
 * block is resized for its zero byte; a byte string's stays as it is. */
ZRT_API zvalue* zrtValueStringTake(str* pText, size_t iSize);
ZRT_API zvalue* zrtValueBytesTake(bytes* pData, size_t iSize);

/* Each reads exactly its own kind and converts nothing. Views live as long as the value. */
ZRT_API bool zrtValueGetBool(const zvalue* pValue, bool* pOut);
ZRT_API bool zrtValueGetInt(const zvalue* pValue, int64* pOut);
ZRT_API bool zrtValueGetUInt(const zvalue* pValue, uint64* pOut);
ZRT_API bool zrtValueGetFloat(const zvalue* pValue, double* pOut);
ZRT_API bool zrtValueGetTime(const zvalue* pValue, ztime* pOut);
ZRT_API bool zrtValueGetPointer(const zvalue* pValue, ptr* pOut);
ZRT_API bool zrtValueGetString(const zvalue* pValue, zstrview* pOut);
ZRT_API bool zrtValueGetBytes(const zvalue* pValue, zbytesview* pOut);

/* ---- Handles and weak references ---- */

/* On failure a clone sets an error and leaves nothing in `pClone`. */
typedef bool (*zvaluehandleclone)(ptr pHandle, ptr* pClone, ptr pUserData);
typedef void (*zvaluehandledrop)(ptr pHandle, ptr pUserData);
typedef uint64 (*zvaluehandlehash)(ptr pHandle, ptr pUserData);
typedef bool (*zvaluehandleequal)(ptr pLeft, ptr pRight, ptr pUserData);

/* How a foreign resource is treated. The table must outlive every value that uses it. */
typedef struct zvaluehandleops {
  zvaluehandleclone Clone; /* for deep clones; optional */
  zvaluehandledrop Drop;   /* required; not called for a NULL handle */
  zvaluehandlehash Hash;   /* Hash and Equal: both or neither */
  zvaluehandleequal Equal;
} zvaluehandleops;

/* A value that owns `*pHandle`, which is cleared on success. */
ZRT_API zvalue* zrtValueHandleTake(ptr* pHandle, const zvaluehandleops* pOps, ptr pUserData);
/* Borrows the handle. `pOps` and `pUserData` may be NULL. */
ZRT_API bool zrtValueGetHandle(const zvalue* pValue, ptr* pHandle, const zvaluehandleops** pOps,
                               ptr* pUserData);
/* Hands the resource to the caller. Every holder of the value sees a NULL handle from then on. */
ZRT_API bool zrtValueTakeHandle(zvalue* pValue, ptr* pHandle);

/* A HANDLE value that refers to a mortal value without keeping it alive. */
ZRT_API zvalue* zrtValueWeakRef(const zvalue* pTarget);
ZRT_API bool zrtValueIsWeakRef(const zvalue* pValue);
/* Also true after a failure. */
ZRT_API bool zrtValueWeakRefExpired(const zvalue* pWeak);
/* A new reference to the target, or the null value once the target is gone. */
ZRT_API zvalue* zrtValueWeakRefLock(const zvalue* pWeak);

/* ---- Containers ----
 *
 * An insertion comes in three forms. The plain one adds a reference of the container's own. Take
 * moves the caller's reference and clears the caller's pointer, on success only. New consumes the
 * item even on failure, and fails without touching the error for NULL, so that calls can nest:
 * zrtValueArrayAppendNew(pList, zrtValueInt(1)).
 *
 * Inserting an item that contains the container, or that nests too deeply, fails with VALUE. An
 * Edit function returns a child container that can be changed without any other holder seeing it.
 */

ZRT_API zvalue* zrtValueArray(void);
ZRT_API zvalue* zrtValueIntMap(void);
ZRT_API zvalue* zrtValueSet(void);
ZRT_API zvalue* zrtValueObject(void);
/* An object that releases its values last to first. */
ZRT_API zvalue* zrtValueObjectLifo(void);

ZRT_API size_t zrtValueCount(const zvalue* pContainer);
/* How many elements fit before the container grows. Both are UNSUPPORTED for an integer map. */
ZRT_API size_t zrtValueCapacity(const zvalue* pContainer);
ZRT_API bool zrtValueReserve(zvalue* pContainer, size_t iCapacity);
/* Gives unused memory back. */
ZRT_API bool zrtValueTrim(zvalue* pContainer);
ZRT_API bool zrtValueClear(zvalue* pContainer);

ZRT_API zvalue* zrtValueArrayGet(const zvalue* pArray, size_t iIndex);
/* For At and Resolve a negative index counts from the end. */
ZRT_API zvalue* zrtValueArrayAt(const zvalue* pArray, int64 iIndex);
ZRT_API bool zrtValueArrayResolve(const zvalue* pArray, int64 iIndex, size_t* pPosition);
ZRT_API zvalue* zrtValueArrayEdit(zvalue* pArray, size_t iIndex);
ZRT_API bool zrtValueArrayAppend(zvalue* pArray, const zvalue* pItem);
ZRT_API bool zrtValueArrayAppendTake(zvalue* pArray, zvalue** pItem);
ZRT_API bool zrtValueArrayAppendNew(zvalue* pArray, zvalue* pItem);
ZRT_API bool zrtValueArrayInsert(zvalue* pArray, size_t iIndex, const zvalue* pItem);
ZRT_API bool zrtValueArrayInsertTake(zvalue* pArray, size_t iIndex, zvalue** pItem);
ZRT_API bool zrtValueArrayInsertNew(zvalue* pArray, size_t iIndex, zvalue* pItem);
ZRT_API bool zrtValueArraySet(zvalue* pArray, size_t iIndex, const zvalue* pItem);
ZRT_API bool zrtValueArraySetTake(zvalue* pArray, size_t iIndex, zvalue** pItem);
ZRT_API bool zrtValueArraySetNew(zvalue* pArray, size_t iIndex, zvalue* pItem);
ZRT_API bool zrtValueArrayRemove(zvalue* pArray, size_t iStart, size_t iCount);
ZRT_API zvalue* zrtValueArrayTake(zvalue* pArray, size_t iIndex);
ZRT_API zvalue* zrtValueArrayPop(zvalue* pArray);
ZRT_API bool zrtValueArraySwap(zvalue* pArray, size_t iLeft, size_t iRight);

ZRT_API zvalue* zrtValueIntMapGet(const zvalue* pMap, int64 iKey);
ZRT_API bool zrtValueIntMapHas(const zvalue* pMap, int64 iKey);
ZRT_API zvalue* zrtValueIntMapEdit(zvalue* pMap, int64 iKey);
ZRT_API bool zrtValueIntMapSet(zvalue* pMap, int64 iKey, const zvalue* pItem);
ZRT_API bool zrtValueIntMapSetTake(zvalue* pMap, int64 iKey, zvalue** pItem);
ZRT_API bool zrtValueIntMapSetNew(zvalue* pMap, int64 iKey, zvalue* pItem);
ZRT_API bool zrtValueIntMapRemove(zvalue* pMap, int64 iKey);
ZRT_API zvalue* zrtValueIntMapTake(zvalue* pMap, int64 iKey);
/* Frees the map's empty pages but for `iKeepPages`, and returns how many it freed. */
ZRT_API size_t zrtValueIntMapTrim(zvalue* pMap, size_t iKeepPages);

/* Keys are any bytes and are copied. Setting a key again keeps its place. */
ZRT_API zvalue* zrtValueObjectGet(const zvalue* pObject, zstrview tKey);
ZRT_API bool zrtValueObjectHas(const zvalue* pObject, zstrview tKey);
/* The member at a position. Its key, if asked for, ends in a zero byte and lives as long as the
 * member does. */
ZRT_API zvalue* zrtValueObjectAt(const zvalue* pObject, size_t iIndex, zstrview* pKey);
ZRT_API zvalue* zrtValueObjectEdit(zvalue* pObject, zstrview tKey);
ZRT_API bool zrtValueObjectSet(zvalue* pObject, zstrview tKey, const zvalue* pItem);
ZRT_API bool zrtValueObjectSetTake(zvalue* pObject, zstrview tKey, zvalue** pItem);
ZRT_API bool zrtValueObjectSetNew(zvalue* pObject, zstrview tKey, zvalue* pItem);
ZRT_API bool zrtValueObjectRemove(zvalue* pObject, zstrview tKey);
ZRT_API zvalue* zrtValueObjectTake(zvalue* pObject, zstrview tKey);

/* A set holds what zrtValueHash accepts. Adding an equal element succeeds and keeps the first. */
ZRT_API bool zrtValueSetHas(const zvalue* pSet, const zvalue* pItem);
ZRT_API bool zrtValueSetAdd(zvalue* pSet, const zvalue* pItem);
ZRT_API bool zrtValueSetAddTake(zvalue* pSet, zvalue** pItem);
ZRT_API bool zrtValueSetAddNew(zvalue* pSet, zvalue* pItem);
ZRT_API bool zrtValueSetRemove(zvalue* pSet, const zvalue* pItem);
/* Returns the stored element, which may be another value than the equal `pItem`. */
ZRT_API zvalue* zrtValueSetTake(zvalue* pSet, const zvalue* pItem);

/* ---- Whole containers ----
 *
 * A failure leaves the target as it was. The source may be the target. */

/* What a merge does with a key that both sides have. */
typedef enum zvaluemergepolicy {
  ZVALUE_MERGE_KEEP = 0,
  ZVALUE_MERGE_REPLACE = 1,
  ZVALUE_MERGE_ERROR = 2 /* fails with EXISTS */
} zvaluemergepolicy;

ZRT_API bool zrtValueArrayExtend(zvalue* pTarget, const zvalue* pSource);
ZRT_API zvalue* zrtValueArrayConcat(const zvalue* pLeft, const zvalue* pRight);
ZRT_API bool zrtValueIntMapMerge(zvalue* pTarget, const zvalue* pSource, zvaluemergepolicy ePolicy);
ZRT_API bool zrtValueObjectMerge(zvalue* pTarget, const zvalue* pSource, zvaluemergepolicy ePolicy);
ZRT_API bool zrtValueSetMerge(zvalue* pTarget, const zvalue* pSource);

/* New sets, with the left side's elements before the right side's. */
ZRT_API zvalue* zrtValueSetUnion(const zvalue* pLeft, const zvalue* pRight);
ZRT_API zvalue* zrtValueSetIntersection(const zvalue* pLeft, const zvalue* pRight);
ZRT_API zvalue* zrtValueSetDifference(const zvalue* pLeft, const zvalue* pRight);
ZRT_API zvalue* zrtValueSetSymmetricDifference(const zvalue* pLeft, const zvalue* pRight);

ZRT_API bool zrtValueSetIsSubset(const zvalue* pLeft, const zvalue* pRight, bool bProper);
ZRT_API bool zrtValueSetIsSuperset(const zvalue* pLeft, const zvalue* pRight, bool bProper);
ZRT_API bool zrtValueSetIsDisjoint(const zvalue* pLeft, const zvalue* pRight);
ZRT_API bool zrtValueSetEqual(const zvalue* pLeft, const zvalue* pRight);

/* ---- Iteration ----
 *
 * An iterator yields the elements that the container had when it began, whatever is edited later.
 * It must be ended, also after its last element. The R forms run backwards. `pKey` may be NULL. */

typedef struct zvaluebacking zvaluebacking;

/* Has one owner. All zero is an ended iterator. Only the functions below touch the fields. */
typedef struct zvalueiter {
  zvaluebacking* Backing;
  zvalue* FinalizerOwner;
  zvaluetype Type;
  int32 Direction;
  size_t Index;
  int64 State;
} zvalueiter;

typedef enum zvalueiterresult {
  ZVALUE_ITER_ERROR = -1,
  ZVALUE_ITER_END = 0,
  ZVALUE_ITER_ITEM = 1
} zvalueiterresult;

ZRT_API bool zrtValueIterBegin(const zvalue* pContainer, zvalueiter* pIter);
ZRT_API bool zrtValueIterRBegin(const zvalue* pContainer, zvalueiter* pIter);
/* The next element, or NULL at the end and after an error. */
ZRT_API zvalue* zrtValueIterNext(zvalueiter* pIter, zvaluekey* pKey);
/* The same, telling the end from an error. An ended iterator is an error here. */
ZRT_API zvalueiterresult zrtValueIterAdvance(zvalueiter* pIter, zvaluekey* pKey, zvalue** pItem);
ZRT_API void zrtValueIterEnd(zvalueiter* pIter);

/* Iterators on the heap. Destroy ends and frees one, and ignores NULL. */
ZRT_API zvalueiter* zrtValueIterCreate(const zvalue* pContainer);
ZRT_API zvalueiter* zrtValueIterRCreate(const zvalue* pContainer);
ZRT_API void zrtValueIterDestroy(zvalueiter* pIter);

/* A reference-counted iterator. Any thread may retain and release it; one at a time advances it. */
typedef struct zvaluecursor zvaluecursor;

ZRT_API zvaluecursor* zrtValueCursorCreate(const zvalue* pContainer);
ZRT_API zvaluecursor* zrtValueCursorRCreate(const zvalue* pContainer);
ZRT_API zvaluecursor* zrtValueCursorRetain(zvaluecursor* pCursor);
ZRT_API void zrtValueCursorRelease(zvaluecursor* pCursor);
ZRT_API zvalueiterresult zrtValueCursorAdvance(zvaluecursor* pCursor, zvaluekey* pKey,
                                               zvalue** pItem);

/* ---- Equality, hashing and copies ----
 *
 * Numbers are equal by their mathematical value, whatever their kinds, and NaN equals NaN. */

/* Compares containers by content; the order of an object's or a set's elements doesn't matter. Also
 * false, with VALUE, for a cycle and for two values that lie too deep, unless they are the same. */
ZRT_API bool zrtValueEqual(const zvalue* pLeft, const zvalue* pRight);
/* The same, where NULL equals only NULL. */
ZRT_API bool zrtValueEqualNullable(const zvalue* pLeft, const zvalue* pRight);
/* Refuses containers. */
ZRT_API bool zrtValueScalarEqual(const zvalue* pLeft, const zvalue* pRight);
/* For scalars, handles with a Hash and containers with an identity policy. Equal values hash alike
 * within one run of the program. */
ZRT_API bool zrtValueHash(const zvalue* pValue, uint64* pHash);

/* A container that shares the elements with the original, in constant time. Anything else is just
 * retained. */
ZRT_API zvalue* zrtValueClone(const zvalue* pValue);
/* Copies every container and handle. What the original holds twice, the copy holds twice. */
ZRT_API zvalue* zrtValueDeepClone(const zvalue* pValue);

/* They may only read the values that they are given. */
typedef uint64 (*zvalueidentityhash)(const zvalue* pValue, ptr pUserData);
typedef bool (*zvalueidentityequal)(const zvalue* pLeft, const zvalue* pRight, ptr pUserData);

/* Gives a container that has a type id its own hash and equality, once. It then equals only
 * containers with the same id and policy, and can stand in a set. Clones inherit the policy. */
ZRT_API bool zrtValueIdentityBind(zvalue* pContainer, zvalueidentityhash procHash,
                                  zvalueidentityequal procEqual, ptr pUserData);

/* ---- Finalizers and lifetimes of objects ----
 *
 * Binding needs an object that no clone or iterator shares, and except for Bind and BindTake one
 * with a single owner; otherwise it fails with STATE. An object with a finalizer is never copied on
 * write, so it can't be edited while a clone or an iterator shares it. The callbacks run inside a
 * mutation scope (zrt/core.h) and must not wait for other threads. */

/* Runs once, before the fields are released. It may use the object but can't retain it. */
typedef void (*zvalueobjectfinalizer)(zvalue* pObject, ptr pUserData);
typedef void (*zvalueobjectfinalizerrelease)(ptr pContext);

ZRT_API bool zrtValueObjectFinalizerBind(zvalue* pObject, zvalueobjectfinalizer procFinalize,
                                         ptr pUserData);
/* Returns the object, or releases it and returns NULL. An error that was current stays current. */
ZRT_API zvalue* zrtValueObjectFinalizerBindTake(zvalue* pObject, zvalueobjectfinalizer procFinalize,
                                                ptr pUserData);
/* On success the object owns the context and releases it after its fields. A context needs a trace
 * of the references that it holds. */
ZRT_API bool zrtValueObjectFinalizerBindOwned(zvalue* pObject, zvalueobjectfinalizer procFinalize,
                                              ptr pContext, zrtownershiptrace procTrace,
                                              zvalueobjectfinalizerrelease procRelease);
/* The same, but the finalizer runs only if a commit came before the object's end. */
ZRT_API bool zrtValueObjectFinalizerPrepareOwned(zvalue* pObject,
                                                 zvalueobjectfinalizer procFinalize, ptr pContext,
                                                 zrtownershiptrace procTrace,
                                                 zvalueobjectfinalizerrelease procRelease);
ZRT_API bool zrtValueObjectFinalizerCommit(zvalue* pObject);
/* Adds the trace of its user data to a finalizer that has none. */
ZRT_API bool zrtValueObjectFinalizerOwnershipBind(zvalue* pObject, zrtownershiptrace procTrace);

/* Marks an object without a finalizer as under construction. Commit ends either preparation. */
ZRT_API bool zrtValueObjectConstructionPrepare(zvalue* pObject);
ZRT_API bool zrtValueObjectConstructionCommit(zvalue* pObject);

/* Gives the object a context that all its copies share and the last of them releases. */
ZRT_API bool zrtValueObjectLifetimeBindOwned(zvalue* pObject, ptr pContext,
                                             zrtownershiptrace procTrace,
                                             zvalueobjectfinalizerrelease procRelease);

#endif
