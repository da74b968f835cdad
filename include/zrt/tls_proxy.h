/* TLS through a proxy. */
#ifndef ZRT_TLS_PROXY_H
#define ZRT_TLS_PROXY_H

#include "zrt/proxy.h"
#include "zrt/tls_dial.h"

/* As zrtTlsDial, with the handshake inside a tunnel to the host. The resolver is asked only for the
 * proxy's own name, and the dial is CONNECTING until the tunnel is open. */
ZRT_API ztlsdial* zrtTlsDialProxy(znetengine* pEngine, znetresolver* pResolver,
                                  const znetproxy* pProxy, cstr sHost, uint16 iPort,
                                  const ztlsclientconfig* pTls, const ztlsdialconfig* pConfig,
                                  const ztlsstreamevents* pStreamEvents, ptr pStreamData,
                                  ztlsdialproc procDone, ptr pDoneData);

#endif
