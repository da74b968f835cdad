/* Atomic integers and pointers.
 *
 * Every operation is sequentially consistent; the order that a caller names is only checked, by the
 * rules of C11. A NULL or misaligned record or a wrong order is the ARGUMENT error: nothing changes
 * and the result is 0, NULL or false.
 *
 * Init is a plain store, for a record that no other thread sees yet. Exchange and the Fetch forms
 * return the value before; arithmetic wraps. CompareExchange never fails spuriously: when it finds
 * another value it stores that in `*pExpected` and returns false, which is no error. */
#ifndef ZRT_ATOMIC_H
#define ZRT_ATOMIC_H

#include "zrt/error.h"

typedef enum zmemoryorder {
  ZMEMORY_RELAXED = 0,
  ZMEMORY_ACQUIRE = 1,
  ZMEMORY_RELEASE = 2,
  ZMEMORY_ACQ_REL = 3,
  ZMEMORY_SEQ_CST = 4
} zmemoryorder;

typedef struct zatomic32 {
  volatile uint32 Value;
} zatomic32;

typedef struct zatomic64 {
  volatile uint64 Value;
} zatomic64;

typedef struct zatomicptr {
  ptr volatile Value; /* not owned */
} zatomicptr;

#define ZRT_ATOMIC32_INIT(iValue) \
  { (iValue) }
#define ZRT_ATOMIC64_INIT(iValue) \
  { (iValue) }
#define ZRT_ATOMICPTR_INIT(pValue) \
  { (pValue) }

ZRT_API void zrtAtomic32Init(zatomic32* pAtomic, uint32 iValue);
ZRT_API uint32 zrtAtomic32Load(const zatomic32* pAtomic, zmemoryorder eOrder);
ZRT_API void zrtAtomic32Store(zatomic32* pAtomic, uint32 iValue, zmemoryorder eOrder);
ZRT_API uint32 zrtAtomic32Exchange(zatomic32* pAtomic, uint32 iValue, zmemoryorder eOrder);
ZRT_API bool zrtAtomic32CompareExchange(zatomic32* pAtomic, uint32* pExpected, uint32 iDesired,
                                        zmemoryorder eSuccess, zmemoryorder eFailure);
ZRT_API uint32 zrtAtomic32FetchAdd(zatomic32* pAtomic, uint32 iOperand, zmemoryorder eOrder);
ZRT_API uint32 zrtAtomic32FetchSub(zatomic32* pAtomic, uint32 iOperand, zmemoryorder eOrder);
ZRT_API uint32 zrtAtomic32FetchAnd(zatomic32* pAtomic, uint32 iOperand, zmemoryorder eOrder);
ZRT_API uint32 zrtAtomic32FetchOr(zatomic32* pAtomic, uint32 iOperand, zmemoryorder eOrder);
ZRT_API uint32 zrtAtomic32FetchXor(zatomic32* pAtomic, uint32 iOperand, zmemoryorder eOrder);

ZRT_API void zrtAtomic64Init(zatomic64* pAtomic, uint64 iValue);
ZRT_API uint64 zrtAtomic64Load(const zatomic64* pAtomic, zmemoryorder eOrder);
ZRT_API void zrtAtomic64Store(zatomic64* pAtomic, uint64 iValue, zmemoryorder eOrder);
ZRT_API uint64 zrtAtomic64Exchange(zatomic64* pAtomic, uint64 iValue, zmemoryorder eOrder);
ZRT_API bool zrtAtomic64CompareExchange(zatomic64* pAtomic, uint64* pExpected, uint64 iDesired,
                                        zmemoryorder eSuccess, zmemoryorder eFailure);
ZRT_API uint64 zrtAtomic64FetchAdd(zatomic64* pAtomic, uint64 iOperand, zmemoryorder eOrder);
ZRT_API uint64 zrtAtomic64FetchSub(zatomic64* pAtomic, uint64 iOperand, zmemoryorder eOrder);
ZRT_API uint64 zrtAtomic64FetchAnd(zatomic64* pAtomic, uint64 iOperand, zmemoryorder eOrder);
ZRT_API uint64 zrtAtomic64FetchOr(zatomic64* pAtomic, uint64 iOperand, zmemoryorder eOrder);
ZRT_API uint64 zrtAtomic64FetchXor(zatomic64* pAtomic, uint64 iOperand, zmemoryorder eOrder);

ZRT_API void zrtAtomicPtrInit(zatomicptr* pAtomic, ptr pValue);
ZRT_API ptr zrtAtomicPtrLoad(const zatomicptr* pAtomic, zmemoryorder eOrder);
ZRT_API void zrtAtomicPtrStore(zatomicptr* pAtomic, ptr pValue, zmemoryorder eOrder);
ZRT_API ptr zrtAtomicPtrExchange(zatomicptr* pAtomic, ptr pValue, zmemoryorder eOrder);
ZRT_API bool zrtAtomicPtrCompareExchange(zatomicptr* pAtomic, ptr* pExpected, ptr pDesired,
                                         zmemoryorder eSuccess, zmemoryorder eFailure);

ZRT_API void zrtAtomicThreadFence(zmemoryorder eOrder);
/* Holds back only the compiler. */
ZRT_API void zrtAtomicSignalFence(zmemoryorder eOrder);
/* The processor's hint for the body of a spin loop. */
ZRT_API void zrtAtomicPause(void);
/* True for 4 and 8 bytes. */
ZRT_API bool zrtAtomicIsLockFree(size_t iSize);

#endif
