/* Errors and the current error.
 *
 * An error is immutable and reference counted, so threads may share it. Each thread, coroutine and
 * task has one current error: a failing call replaces it, a successful one leaves it alone. */
#ifndef ZRT_ERROR_H
#define ZRT_ERROR_H

#include "zrt/core.h"

typedef enum zerrkind {
  ZERR_NONE = 0,
  ZERR_ARGUMENT = 1,
  ZERR_TYPE = 2,
  ZERR_VALUE = 3,
  ZERR_RANGE = 4,
  ZERR_STATE = 5,
  ZERR_MEMORY = 6,
  ZERR_IO = 7,
  ZERR_NOT_FOUND = 8,
  ZERR_EXISTS = 9,
  ZERR_PERMISSION = 10,
  ZERR_AGAIN = 11,
  ZERR_TIMEOUT = 12,
  ZERR_CANCELLED = 13,
  ZERR_CLOSED = 14,
  ZERR_PROTOCOL = 15,
  ZERR_UNSUPPORTED = 16,
  ZERR_INTERNAL = 17
} zerrkind;

typedef struct zerror zerror;

/* What an error is built from. Texts may be NULL and are copied; the cause gains a reference. */
typedef struct zerrordesc {
  zerrkind Kind;    /* not ZERR_NONE */
  int32 Code;       /* defined by the domain */
  int32 SystemCode; /* errno, or the code of an outside library */
  cstr Domain;      /* "zrt.json" */
  cstr Operation;   /* "parse" */
  cstr Message;     /* a sentence without a final period */
  cstr Data;        /* "offset=12;line=1;column=13" */
  const zerror* Cause;
} zerrordesc;

/* Lines and columns count from 1; 0 means unknown. */
typedef struct zerrorlocation {
  cstr File;
  int32 Line;
  int32 Column;
} zerrorlocation;

/* Borrows the error. Errors set inside it don't call it again and are gone when it returns. */
typedef void (*zerrorhandler)(const zerror* pError, ptr pUserData);

/* The builders return a new reference. `pLocation` and `pCause` may be NULL. */
ZRT_API zerror* zrtErrorBuildAt(const zerrordesc* pDesc, const zerrorlocation* pLocation);
ZRT_API zerror* zrtErrorBuild(const zerrordesc* pDesc);
ZRT_API zerror* zrtErrorCreate(zerrkind eKind, cstr sDomain, int32 iCode, cstr sMessage);
ZRT_API zerror* zrtErrorWrap(const zerror* pCause, zerrkind eKind, cstr sDomain, int32 iCode,
                             cstr sMessage);

/* Add and drop a reference. Both accept NULL. */
ZRT_API zerror* zrtErrorRef(const zerror* pError);
ZRT_API void zrtErrorFree(zerror* pError);

/* The fields, borrowed. A NULL error reads as zeros and empty texts; a text is never NULL. */
ZRT_API zerrkind zrtErrorKind(const zerror* pError);
ZRT_API int32 zrtErrorCode(const zerror* pError);
ZRT_API int32 zrtErrorSystemCode(const zerror* pError);
ZRT_API int32 zrtErrorLine(const zerror* pError);
ZRT_API int32 zrtErrorColumn(const zerror* pError);
ZRT_API cstr zrtErrorDomain(const zerror* pError);
ZRT_API cstr zrtErrorOperation(const zerror* pError);
ZRT_API cstr zrtErrorMessage(const zerror* pError);
ZRT_API cstr zrtErrorData(const zerror* pError);
ZRT_API cstr zrtErrorFile(const zerror* pError);
ZRT_API const zerror* zrtErrorCause(const zerror* pError);

/* The first match among the error and its causes, or NULL. */
ZRT_API const zerror* zrtErrorIs(const zerror* pError, zerrkind eKind);
ZRT_API const zerror* zrtErrorFind(const zerror* pError, cstr sDomain, int32 iCode);

/* The current error, borrowed, or NULL. */
ZRT_API const zerror* zrtGetError(void);
/* Hands the current error to the caller, who frees it, and leaves none. */
ZRT_API zerror* zrtTakeError(void);
/* Makes an error current: the first adds a reference, the second takes the caller's. NULL clears.
 */
ZRT_API void zrtSetError(const zerror* pError);
ZRT_API void zrtSetErrorTake(zerror* pError);
ZRT_API void zrtSetErrorInfo(zerrkind eKind, cstr sDomain, int32 iCode, cstr sMessage);
/* Sets the runtime's ready-made error of a kind, without allocating. ZERR_NONE clears. */
ZRT_API void zrtSetErrorKind(zerrkind eKind);
ZRT_API void zrtClearError(void);

/* Installs the one procedure that sees every error as it is set, on the thread that sets it. NULL
 * removes it. */
ZRT_API void zrtSetErrorHandler(zerrorhandler procHandler, ptr pUserData);

#endif
