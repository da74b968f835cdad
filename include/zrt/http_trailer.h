/* Trailers, and the Trailer field that announces them. The conventions of zrt/http.h apply. */
#ifndef ZRT_HTTP_TRAILER_H
#define ZRT_HTTP_TRAILER_H

#include "zrt/http.h"

/* A token, and not a field that frames, routes, authenticates or describes the message. */
ZRT_API ZRT_NODISCARD bool zrtHttpTrailerNameValid(zstrview tName);
/* Whether these trailers may be sent; ZERR_VALUE if not. */
ZRT_API ZRT_NODISCARD bool zrtHttpTrailerSectionValid(const zhttpfield* pTrailers, size_t iCount);

/* The names that the Trailer fields among a head's fields announce. A forbidden one is an error. */
ZRT_API bool zrtHttpTrailerCount(const zhttpfield* pFields, size_t iCount, size_t* pCount);
ZRT_API zhttpnext zrtHttpTrailerFind(const zhttpfield* pFields, size_t iCount, zstrview tName);

/* The value of the Trailer field that announces these trailers, each name once. */
ZRT_API bool zrtHttpTrailerNamesWrite(const zhttpfield* pTrailers, size_t iCount, void* pOutput,
                                      size_t iCapacity, size_t* pSize);
ZRT_API str zrtHttpTrailerNamesBuild(const zhttpfield* pTrailers, size_t iCount, size_t* pSize);

#endif
