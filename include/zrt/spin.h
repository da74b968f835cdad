/* A spin lock, for a few instructions that neither block nor call other code. It is unfair, not
 * recursive and knows no owner. A lock that is not initialised gives the STATE error. */
#ifndef ZRT_SPIN_H
#define ZRT_SPIN_H

#include "zrt/atomic.h"

typedef struct zspinlock {
  zatomic32 State; /* 0 free, 1 held */
  uint32 Magic;
} zspinlock;

#define ZRT_SPIN_MAGIC 0x5a53504eu /* "ZSPN" */
#define ZRT_SPIN_INIT \
  { ZRT_ATOMIC32_INIT(0), ZRT_SPIN_MAGIC }

/* Unit and Destroy refuse a held lock with the STATE error. Destroy accepts NULL. */
ZRT_API bool zrtSpinInit(zspinlock* pLock);
ZRT_API bool zrtSpinUnit(zspinlock* pLock);
ZRT_API zspinlock* zrtSpinCreate(void);
ZRT_API bool zrtSpinDestroy(zspinlock* pLock);

ZRT_API bool zrtSpinLock(zspinlock* pLock);
/* False without an error while the lock is held. */
ZRT_API bool zrtSpinTryLock(zspinlock* pLock);
/* On any thread. STATE when the lock is free. */
ZRT_API bool zrtSpinUnlock(zspinlock* pLock);

#endif
