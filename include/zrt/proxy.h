/* TCP tunnels through SOCKS5 and HTTP CONNECT proxies.
 *
 * A proxy object says where a proxy is and how to log in. A handshake makes and reads the bytes
 * that open a tunnel, and does no I/O. A proxy dial connects to the proxy and drives a handshake.
 * All three wipe credentials and targets before they free them. */
#ifndef ZRT_PROXY_H
#define ZRT_PROXY_H

#include "zrt/tcp_dial.h"

/* ---- Proxies: immutable and reference counted, so threads may share them ---- */

typedef struct znetproxy znetproxy;

typedef enum znetproxytype { ZNET_PROXY_SOCKS5 = 1, ZNET_PROXY_HTTP_CONNECT = 2 } znetproxytype;

/* There are credentials when the username or the password is not empty. */
typedef enum znetproxyauth {
  ZNET_PROXY_AUTH_AUTO = 0, /* REQUIRED with credentials, else NONE */
  ZNET_PROXY_AUTH_NONE = 1,
  ZNET_PROXY_AUTH_REQUIRED = 2,
  ZNET_PROXY_AUTH_OPTIONAL = 3 /* a SOCKS5 proxy may choose to go without them */
} znetproxyauth;

/* Both protocols send the credentials in the clear. */
typedef struct znetproxyconfig {
  znetproxytype Type; /* (default SOCKS5) */
  zstrview Host;      /* 1 to 1024 bytes */
  uint16 Port;
  znetproxyauth Auth;  /* (default AUTO) */
  zbytesview Username; /* for SOCKS5 at most 255 bytes, for HTTP without a colon */
  zbytesview Password; /* for SOCKS5 at most 255 bytes */
} znetproxyconfig;

/* Borrows from the proxy. The host is terminated, and Auth is never AUTO. */
typedef struct znetproxyinfo {
  znetproxytype Type;
  zstrview Host;
  uint16 Port;
  znetproxyauth Auth;
  zbytesview Username;
  zbytesview Password;
} znetproxyinfo;

/* Fills in the defaults named above, and zeros. */
ZRT_API void zrtNetProxyConfigInit(znetproxyconfig* pConfig);
/* Copies all of it. The caller gets one reference. */
ZRT_API znetproxy* zrtNetProxyCreate(const znetproxyconfig* pConfig);
/* Add and drop a reference. Release accepts NULL. */
ZRT_API znetproxy* zrtNetProxyRetain(const znetproxy* pProxy);
ZRT_API void zrtNetProxyRelease(znetproxy* pProxy);
ZRT_API bool zrtNetProxyInfo(const znetproxy* pProxy, znetproxyinfo* pInfo);

/* ---- Handshakes, for one thread at a time ---- */

typedef struct znetproxyhandshake znetproxyhandshake;

/* What to do next. The last two are final. */
typedef enum znetproxyhandshakestate {
  ZNET_PROXY_HANDSHAKE_WRITE = 1, /* send the output, and say so with Sent */
  ZNET_PROXY_HANDSHAKE_READ = 2,  /* call Step with what has arrived */
  ZNET_PROXY_HANDSHAKE_READY = 3, /* the tunnel is open */
  ZNET_PROXY_HANDSHAKE_ERROR = 4
} znetproxyhandshakestate;

typedef struct znetproxyhandshakeconfig {
  const znetproxy* Proxy; /* retained */
  zstrview TargetHost;    /* copied; an address, or a name that the proxy resolves */
  uint16 TargetPort;
  size_t ReceiveLimit; /* the longest reply, at least 4 (default 65536) */
  znetbufpool* Pool;   /* for the output; NULL, or one that outlives the handshake */
} znetproxyhandshakeconfig;

/* An address, or a name with only the port in Address. */
typedef struct znetproxyendpoint {
  znetaddr Address;
  zstrview Host;
} znetproxyendpoint;

typedef enum znetsocks5reply {
  ZNET_SOCKS5_SUCCEEDED = 0,
  ZNET_SOCKS5_GENERAL_FAILURE = 1,
  ZNET_SOCKS5_RULESET_DENIED = 2,
  ZNET_SOCKS5_NETWORK_UNREACHABLE = 3,
  ZNET_SOCKS5_HOST_UNREACHABLE = 4,
  ZNET_SOCKS5_CONNECTION_REFUSED = 5,
  ZNET_SOCKS5_TTL_EXPIRED = 6,
  ZNET_SOCKS5_COMMAND_UNSUPPORTED = 7,
  ZNET_SOCKS5_ADDRESS_UNSUPPORTED = 8
} znetsocks5reply;

/* Fills in the default named above, and zeros. */
ZRT_API void zrtNetProxyHandshakeConfigInit(znetproxyhandshakeconfig* pConfig);
/* It starts in WRITE. */
ZRT_API znetproxyhandshake* zrtNetProxyHandshakeCreate(const znetproxyhandshakeconfig* pConfig);
/* Accepts NULL. */
ZRT_API void zrtNetProxyHandshakeDestroy(znetproxyhandshake* pHandshake);

/* NULL reads as ERROR. */
ZRT_API znetproxyhandshakestate zrtNetProxyHandshakeState(const znetproxyhandshake* pHandshake);
/* The next bytes to send, borrowed; false, without an error, when there are none. */
ZRT_API bool zrtNetProxyHandshakeOutput(const znetproxyhandshake* pHandshake, znetspan* pOutput);
/* Drops so much of the output. Returns `iSize`, or 0 on failure. */
ZRT_API size_t zrtNetProxyHandshakeSent(znetproxyhandshake* pHandshake, size_t iSize);
/* In READ, consumes a reply once it is whole. What follows the last reply belongs to the tunnel and
 * stays in the buffer. Between calls the caller only appends. */
ZRT_API znetproxyhandshakestate zrtNetProxyHandshakeStep(znetproxyhandshake* pHandshake,
                                                         znetbuf* pInput);

/* In READY, the far side of a SOCKS5 proxy, borrowed. HTTP tells none. */
ZRT_API bool zrtNetProxyHandshakeBound(const znetproxyhandshake* pHandshake,
                                       znetproxyendpoint* pEndpoint);
/* Borrowed. NULL unless the handshake has failed. */
ZRT_API const zerror* zrtNetProxyHandshakeError(const znetproxyhandshake* pHandshake);
/* The znetsocks5reply or HTTP status; false, without an error, until one has come. */
ZRT_API bool zrtNetProxyHandshakeCode(const znetproxyhandshake* pHandshake, uint32* pCode);

/* ---- Dials, for any thread ---- */

typedef struct znetproxydial znetproxydial;

/* Only ever moves forward. The first two concern the proxy's own host. */
typedef enum znetproxydialstate {
  ZNET_PROXY_DIAL_RESOLVING = 0,
  ZNET_PROXY_DIAL_CONNECTING = 1,
  ZNET_PROXY_DIAL_HANDSHAKE = 2,
  ZNET_PROXY_DIAL_CONNECTED = 3,
  ZNET_PROXY_DIAL_FAILED = 4,
  ZNET_PROXY_DIAL_CANCELLED = 5
} znetproxydialstate;

typedef struct znetproxydialconfig {
  znetdialconfig Transport; /* of the dial to the proxy */
  uint64 Timeout;           /* microseconds until the tunnel is open, 0 for none (default 30 s) */
  size_t ReceiveLimit;      /* the longest reply, 4 to the stream's ReadLimit (default 65536) */
} znetproxydialconfig;

typedef struct znetproxydialstats {
  znetproxydialstate State;
  znetdialstats Transport;
} znetproxydialstats;

/* Runs exactly once, on the dial's worker. With OK it takes over a reference to the stream, which
 * has had its Open event, a Read if bytes came behind the proxy's reply, and perhaps more. With
 * ERROR, TIMEOUT or CANCELLED it borrows the error, and the stream's events were never called. */
typedef void (*znetproxydialproc)(znetproxydial* pDial, znetresult eResult, znetstream* pStream,
                                  const zerror* pError, ptr pData);

/* Fills in the defaults named above. */
ZRT_API void zrtNetProxyDialConfigInit(znetproxydialconfig* pConfig);
/* As zrtNetDial. The resolver is asked only for the proxy's host. */
ZRT_API znetproxydial* zrtNetProxyDial(znetengine* pEngine, znetresolver* pResolver,
                                       const znetproxy* pProxy, cstr sTargetHost,
                                       uint16 iTargetPort, const znetproxydialconfig* pConfig,
                                       const znetstreamevents* pStreamEvents, ptr pStreamData,
                                       znetproxydialproc procDone, ptr pDoneData);
/* Add and drop a reference. Destroy accepts NULL and cancels nothing. */
ZRT_API znetproxydial* zrtNetProxyDialRef(znetproxydial* pDial);
ZRT_API void zrtNetProxyDialDestroy(znetproxydial* pDial);
/* True means that the result will be CANCELLED; false that the outcome is decided already. */
ZRT_API bool zrtNetProxyDialCancel(znetproxydial* pDial);

ZRT_API znetproxydialstate zrtNetProxyDialState(const znetproxydial* pDial);
/* Borrowed. NULL unless the dial is FAILED or CANCELLED. */
ZRT_API const zerror* zrtNetProxyDialError(const znetproxydial* pDial);
ZRT_API bool zrtNetProxyDialStats(const znetproxydial* pDial, znetproxydialstats* pStats);

#endif
