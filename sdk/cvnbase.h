/* The contract between the server and a host's script. Including it also declares the runtime.
 *
 * A script exports any of the entry points at the end of this file, and the server calls those that
 * it finds. Scripts read the records in place; their layouts only ever grow at the end. */
#ifndef CVNBASE_H
#define CVNBASE_H

#ifdef __cplusplus /* the server itself, which includes what it uses */
#include "zrt/error.h"
#include "zrt/net_error.h"
#else
#include "zrt.h"
#endif

typedef struct zvalue zvalue;
typedef struct znetengine znetengine;
typedef struct znetbuf znetbuf;
typedef struct znetstream znetstream;
typedef struct znetudp znetudp;
typedef struct znetudpmessage znetudpmessage;
typedef struct ztlsstream ztlsstream;
typedef struct zwsstream zwsstream;
typedef struct zhttp1head zhttp1head;
typedef struct zhttp1body zhttp1body;
typedef struct zhttptarget zhttptarget;

/* ---- Servers and hosts ---- */

typedef enum CVN_RunState {
  CVN_RUN_STARTING = 0,
  CVN_RUN_RUNNING = 1,
  CVN_RUN_RELOAD_FAILED = 2, /* the generation before keeps serving */
  CVN_RUN_STOPPING = 3,
  CVN_RUN_STOPPED = 4 /* also: disabled */
} CVN_RunState;

typedef struct CVN_ServerInfo CVN_ServerInfo;

/* A text is NULL where the configuration has none. File names are absolute. */
typedef struct CVN_HostInfo {
  bool Enabled;
  cstr Name;
  cstr Host;    /* domain names, separated by ';' */
  cstr Path;    /* the directory of the static files */
  cstr DevLang; /* NULL or "c": DevFile is compiled; anything else: no script */
  cstr DevFile;
  cstr TlsCA;
  cstr TlsCert;
  cstr TlsKey;
  CVN_RunState State;
  ptr Runtime; /* the server's own */
  CVN_ServerInfo* Server;
  zvalue* Custom;  /* the host's settings that the server doesn't know; borrowed */
  cstr DevInc;     /* include directories, separated by ';' */
  cstr DevLib;     /* library directories, separated by ';' */
  ptr RuntimeLock; /* the server's own */
} CVN_HostInfo;

struct CVN_ServerInfo {
  bool Enabled;
  cstr Class; /* "http", "app", "ws", "tcp", "udp" or "custom" */
  cstr Name;
  cstr IP; /* NULL: "0.0.0.0" */
  uint16 Port;
  bool TLS;
  uint16 PortTLS;
  cstr IPTLS;       /* NULL: IP */
  uint32 Backlog;   /* 0: 256 */
  size_t RecvLimit; /* 0: 1 MiB, and 2048 for "udp" */
  CVN_HostInfo* DefaultHost;
  uint32 HostCount; /* of Hosts, which doesn't hold the default host */
  CVN_HostInfo** Hosts;
  CVN_RunState State;
  ptr Runtime;        /* the server's own */
  znetengine* Engine; /* the process's network engine */
  zvalue* Custom;     /* the settings that the server doesn't know; borrowed */
  ptr Generation;     /* the server's own */
  ptr ConfigOwner;    /* the server's own */
  uint16 PortBound;   /* the port that an "http" or "app" server listens on; 0 until then */
};

/* Whether a class name is "http" or "app". */
static inline bool CVN_ClassIsHttp(cstr sClass) {
  cstr sName = sClass != NULL && sClass[0] == 'a' ? "app" : "http";
  if (sClass == NULL) return false;
  while (*sName != 0 && *sName == *sClass) ++sName, ++sClass;
  return *sName == *sClass;
}

/* ---- What the entry points are given ---- */

/* An HTTP request, valid during the call. Its whole body is in the stream's receive buffer: feed
 * those bytes to `body` without consuming them, and the server drops them afterwards. */
typedef struct CVN_HttpReq {
  znetstream* tcp; /* exactly one of tcp and tls is set */
  ztlsstream* tls;
  const zhttp1head* head;
  zhttp1body* body;
  CVN_HostInfo* host;
  CVN_ServerInfo* server;
  const zhttptarget* target; /* the head's Target, parsed */
} CVN_HttpReq;

/* Any other result closes the connection. CVN_TAKEOVER resets the stream's events once the call has
 * returned, so a script sets its own later, from a task that it posts to the stream's worker. If
 * the client has ended its side, a silent minute closes the connection. */
typedef enum CVN_RequestResult {
  CVN_OK = 0,       /* the script has sent a complete response */
  CVN_FALLBACK = 1, /* answer from the host's files */
  CVN_TAKEOVER = 2  /* the script goes on with the stream by itself and closes it in the end */
} CVN_RequestResult;

/* A connection of a "tcp" server, valid during the call. Exactly one member is set. */
typedef struct CVN_StreamConn {
  znetstream* tcp;
  ztlsstream* tls;
} CVN_StreamConn;

/* ---- Finding servers and hosts ----
 *
 * Any thread may call the functions in this header, and none of them sets an error. A lease keeps a
 * server's record and those of its hosts readable, and the process does not stop while one is held.
 * Till then, but for ten seconds at most, it leaves open what scripts have taken over. Once it is
 * stopping, no server is found and no lease is given. */

/* The server of exactly this name with a lease, or NULL. */
ZRT_API CVN_ServerInfo* cvnServerFind(cstr sName);
/* One more lease, as on a server that a callback was lent. Returns the server or NULL. */
ZRT_API CVN_ServerInfo* cvnServerRetain(CVN_ServerInfo* pServer);
/* Gives a lease back. NULL is ignored. */
ZRT_API void cvnServerRelease(CVN_ServerInfo* pServer);
ZRT_API CVN_HostInfo* cvnHostFind(CVN_ServerInfo* pServer, cstr sName);

/* Lend each record, in the order of the configuration and the default host first, until the
 * procedure returns false. It may call anything. */
typedef bool (*CVN_EnumServerProc)(CVN_ServerInfo* pServer, ptr pUserData);
typedef bool (*CVN_EnumHostProc)(CVN_HostInfo* pHost, ptr pUserData);
ZRT_API void cvnEnumServers(CVN_EnumServerProc procEach, ptr pUserData);
ZRT_API void cvnEnumHosts(CVN_ServerInfo* pServer, CVN_EnumHostProc procEach, ptr pUserData);

/* The configuration's top level without "services", for zrtValueRelease; NULL while stopping. */
ZRT_API zvalue* cvnConfigRoot(void);

/* ---- Timers ---- */

typedef void (*CVN_TimerProc)(ptr pUserData);

/* Calls the procedure once, on the first network worker, unless the host's script has been stopped
 * by then. One that ServiceInit starts waits until the server runs. Returns its id, or 0. */
ZRT_API uint64 cvnTimerAfter(CVN_HostInfo* pOwner, uint32 iMilliseconds, CVN_TimerProc procFire,
                             ptr pUserData);
/* True if that has prevented the call. */
ZRT_API bool cvnTimerCancel(uint64 iId);

/* ---- Reloading ----
 *
 * A reload reads the configuration and the scripts anew, on a thread of its own, and replaces whole
 * servers without closing the sockets that stay where they are. If anything in it fails, nothing
 * changes. Each host's old script gets ServiceSwap and its new one ServiceInit while the old one
 * still serves, as it goes on doing after a cvnInitFail. The old one's timers end with the change,
 * and its ServiceUnit comes after its last connection. HTTP connections go over to the new script
 * between two requests. All others, and those that were taken over, stay with the old one.
 *
 * Only a restart changes the number of workers, a "custom" server, or the class, "tls", "backlog"
 * or "recv_limit" of a server that keeps an address. A packed configuration is never reloaded. */

typedef uint64 CVN_ReloadId; /* 0: refused */

typedef enum CVN_ReloadState {
  CVN_RELOAD_UNKNOWN = 0,
  CVN_RELOAD_ACCEPTED = 1,
  CVN_RELOAD_PREPARING = 2,
  /* The states from here on are final. */
  CVN_RELOAD_SUCCEEDED = 3,
  CVN_RELOAD_FAILED = 4,
  CVN_RELOAD_SUPERSEDED = 5, /* by a newer request for the same server, or for all */
  CVN_RELOAD_CANCELLED = 6   /* by the end of the process */
} CVN_ReloadState;

typedef struct CVN_ReloadResult {
  CVN_ReloadId Id;
  CVN_ReloadState State;
  uint64 Revision;   /* a fingerprint of the configuration and the scripts, without their headers */
  char Target[160];  /* "all", "server:NAME" or "host:SERVER/NAME" */
  char Message[256]; /* why it failed, among other things */
} CVN_ReloadResult;

/* Ask for a reload and return at once. They refuse before the servers run, once the process is
 * stopping, and while 64 others wait. For a host, its whole server is reloaded. Only a reload of
 * all adds and removes servers. */
ZRT_API CVN_ReloadId cvnReloadHostSubmit(CVN_HostInfo* pHost);
ZRT_API CVN_ReloadId cvnReloadServerSubmit(cstr sName);
ZRT_API CVN_ReloadId cvnReloadAllSubmit(void);
/* The same; true if accepted. */
ZRT_API bool cvnReloadHost(CVN_HostInfo* pHost);
ZRT_API bool cvnReloadServer(cstr sName);
ZRT_API bool cvnReloadAll(void);
/* How it stands. False for an id that is not among the last 256. */
ZRT_API bool cvnReloadQuery(CVN_ReloadId iId, CVN_ReloadResult* pResult);

/* Reads the certificate and key files of a running server's hosts anew, on the calling thread.
 * Handshakes from then on get those. A failure changes nothing, and says why in `sMessage`, which
 * may be NULL. */
ZRT_API bool cvnTlsRefresh(cstr sName, char* sMessage, size_t iCapacity);

/* ---- The script's surroundings ---- */

/* The libraries that are built in besides the runtime, such as "sqlite". At compile time each has a
 * CVN_USE_ macro. Names are compared in any case; an index past the end gives NULL. */
ZRT_API bool cvnExtensionEnabled(cstr sName);
ZRT_API uint32 cvnExtensionCount(void);
ZRT_API cstr cvnExtensionName(uint32 iIndex);

/* The directory of the server's executable. Relative paths in a configuration start at the
 * configuration's own folder, which is this one unless another was named on the command line. */
ZRT_API cstr cvnAppPath(void);

/* A compiler (libtcc.h) set up like the one that compiled the script: it compiles into memory,
 * finds these headers and knows every function that a script may call. Destroying it ends its code.
 */
typedef struct TCCState TCCState;
ZRT_API TCCState* cvnCreateTCC(void);
ZRT_API void cvnDestroyTCC(TCCState* pState);

/* Inside ServiceInit: the value that the script before handed over in its ServiceSwap, once. The
 * caller releases it. NULL when there is none. */
ZRT_API zvalue* cvnSwapTake(CVN_HostInfo* pHost);

/* Inside ServiceInit: says, as printf does, why the script can't serve. Once ServiceInit has
 * returned, the start or the reload fails with the first such reason, and ServiceUnit cleans up. */
ZRT_API void cvnInitFail(CVN_HostInfo* pHost, cstr sFormat, ...);

/* ---- Entry points ---- */

#define CVN_SYM_SERVICE_INIT "ServiceInit"
#define CVN_SYM_SERVICE_UNIT "ServiceUnit"
#define CVN_SYM_SERVICE_SWAP "ServiceSwap"
#define CVN_SYM_REQUEST_PROC "RequestProc"
#define CVN_SYM_EVENT_OPEN "EventOpen"
#define CVN_SYM_EVENT_DATA "EventData"
#define CVN_SYM_EVENT_CLOSE "EventClose"
#define CVN_SYM_EVENT_DGRAM "EventDgram"
#define CVN_SYM_WS_OPEN "WsOpen"
#define CVN_SYM_WS_TEXT "WsText"
#define CVN_SYM_WS_BINARY "WsBinary"
#define CVN_SYM_WS_PING "WsPing"
#define CVN_SYM_WS_PONG "WsPong"
#define CVN_SYM_WS_CLOSE "WsClose"

/* Before the host serves anything, and once when the last connection that the server gave it has
 * ended. The code is unloaded after that, so ServiceUnit must end the threads and close the sockets
 * that the script has opened. Their events go on until they have closed. */
typedef void (*CVN_ServiceInitProc)(CVN_HostInfo* pHost);
typedef void (*CVN_ServiceUnitProc)(CVN_HostInfo* pHost);
/* Hands a value to the script that replaces this one. It outlives this one's code, so it must not
 * lead there, as a handle's policy, a finalizer or a pointer to a static variable would. */
typedef bool (*CVN_ServiceSwapProc)(CVN_HostInfo* pHost, zvalue** ppValue);

/* The rest run on the connection's network worker, on several workers at once. While one runs, its
 * worker serves nobody else. */
typedef CVN_RequestResult (*CVN_RequestProc)(CVN_HttpReq* pReq);

/* A "tcp" server: Open first, Close last and exactly once. Data may take one message at a time: it
 * is called again as long as it takes something and leaves something. The rest is there again with
 * the next bytes, up to "recv_limit", and once more in Close, for zrtNetStreamRead or
 * zrtTlsStreamRead. A call may bring 128 KB of short messages, so a guard against endless ones must
 * judge what is left behind the whole ones. The stream is the server's, which closes it when the
 * client has ended its side, so a later answer is lost. The script sends on it and may close it. */
typedef void (*CVN_EventOpenProc)(CVN_HostInfo* pHost, CVN_StreamConn* pConn);
typedef void (*CVN_EventDataProc)(CVN_HostInfo* pHost, CVN_StreamConn* pConn, znetbuf* pBuffer);
typedef void (*CVN_EventCloseProc)(CVN_HostInfo* pHost, CVN_StreamConn* pConn, znetresult eResult,
                                   const zerror* pError);
/* A "udp" server. A datagram is cut to "recv_limit", or 2048 bytes. The socket's data is the
 * server's. */
typedef void (*CVN_EventDgramProc)(CVN_HostInfo* pHost, znetudp* pUdp,
                                   const znetudpmessage* pMessage);

/* A "ws" server. These may write to `pWs`, but another client may be on another worker, and then
 * zrtWsStreamText sends nothing and returns ZNET_RESULT_ERROR. So post to every worker what is for
 * all, and let each write to its own, as examples/sockets/chat.c does. */
typedef void (*CVN_WsOpenProc)(CVN_HostInfo* pHost, zwsstream* pWs);
typedef void (*CVN_WsTextProc)(CVN_HostInfo* pHost, zwsstream* pWs, zstrview tText);
typedef void (*CVN_WsBinaryProc)(CVN_HostInfo* pHost, zwsstream* pWs, zbytesview tData);
typedef void (*CVN_WsPingProc)(CVN_HostInfo* pHost, zwsstream* pWs, zbytesview tPayload);
typedef void (*CVN_WsPongProc)(CVN_HostInfo* pHost, zwsstream* pWs, zbytesview tPayload);
typedef void (*CVN_WsCloseProc)(CVN_HostInfo* pHost, zwsstream* pWs, uint16 iCode,
                                zstrview tReason);

#endif
