/* The HTTP/1 head parser over the plaintext of a TLS stream. */
#ifndef ZRT_HTTP1_TLS_H
#define ZRT_HTTP1_TLS_H

#include "zrt/http1_net.h"
#include "zrt/tls_stream.h"

/* Like zrtHttp1RequestParseBuffer and zrtHttp1ResponseParseBuffer, for a Read callback. Where they
 * answer MORE to the start of a head, they have also called zrtTlsStreamReadMore. */
ZRT_API zhttp1status zrtHttp1RequestParseTls(ztlsstream* pStream, zhttp1head* pHead,
                                             const zhttp1limits* pLimits, zhttp1errorinfo* pError);
ZRT_API zhttp1status zrtHttp1ResponseParseTls(ztlsstream* pStream, zhttp1head* pHead,
                                              const zhttp1limits* pLimits, zhttp1errorinfo* pError);

#endif
