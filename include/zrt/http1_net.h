/* The HTTP/1 head parser over a chain of network buffers. */
#ifndef ZRT_HTTP1_NET_H
#define ZRT_HTTP1_NET_H

#include "zrt/http1.h"
#include "zrt/net_buffer.h"

/* Like zrtHttp1RequestParse and zrtHttp1ResponseParse. A head that spans blocks is made contiguous
 * once its end has arrived or its limit is passed; until then the answer is MORE. Nothing is
 * consumed, and the head's views last until the buffer changes. */
ZRT_API zhttp1status zrtHttp1RequestParseBuffer(znetbuf* pBuffer, zhttp1head* pHead,
                                                const zhttp1limits* pLimits,
                                                zhttp1errorinfo* pError);
ZRT_API zhttp1status zrtHttp1ResponseParseBuffer(znetbuf* pBuffer, zhttp1head* pHead,
                                                 const zhttp1limits* pLimits,
                                                 zhttp1errorinfo* pError);

#endif
