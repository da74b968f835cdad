/* Environment variables, safe to use from any thread.
 *
 * The runtime keeps its own table, which starts as the environment of the process. The C library's
 * getenv does not see changes made here. Names are case-sensitive, valid UTF-8, not empty and free
 * of '='. */
#ifndef ZRT_ENVIRONMENT_H
#define ZRT_ENVIRONMENT_H

#include "zrt/error.h"

/* The codes of the error domain "zrt.environment". */
typedef enum zenverror {
  ZENV_ERROR_NAME = 1,
  ZENV_ERROR_VALUE = 2,
  ZENV_ERROR_SYSTEM = 3
} zenverror;

/* Stores a copy of the value, freed with zrtFree, or NULL when there is no such variable. */
ZRT_API bool zrtEnvLookup(cstr sName, str* psValue);
/* The same copy; NULL both for a missing variable and, with an error, for a failure. */
ZRT_API str zrtEnvGet(cstr sName);
/* The value is valid UTF-8 and may be empty. */
ZRT_API bool zrtEnvSet(cstr sName, cstr sValue);
/* Succeeds also when there is no such variable. */
ZRT_API bool zrtEnvRemove(cstr sName);

#endif
