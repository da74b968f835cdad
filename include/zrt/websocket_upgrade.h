/* The opening handshake of WebSocket for both roles, between a parsed HTTP/1.1 head and the
 * configuration of a zwsstream. Nothing here touches the network, and nothing looks at Origin: a
 * server that trusts cookies must check that itself.
 *
 * A failure leaves the result as it was. The domain of errors is "zrt.websocket.handshake", and
 * their kind is ZERR_PROTOCOL where the peer is at fault. */
#ifndef ZRT_WEBSOCKET_UPGRADE_H
#define ZRT_WEBSOCKET_UPGRADE_H

#include "zrt/http1.h"
#include "zrt/websocket_stream.h"

#define ZWS_UPGRADE_REQUEST_FIELDS_MAX 7
#define ZWS_UPGRADE_RESPONSE_FIELDS_MAX 5

/* What was agreed. */
typedef struct zwsupgrade {
  char Accept[ZWS_ACCEPT_CAPACITY];
  zstrview Protocol;                         /* borrows the head that was checked; may be empty */
  zwsdeflate Deflate;                        /* the response; zeros unless DeflateEnabled */
  char Extensions[ZWS_DEFLATE_MAX_SIZE + 1]; /* the same as zero-terminated text */
  size_t ExtensionSize;
  bool DeflateEnabled;
} zwsupgrade;

/* The defaults of a stream, with the role and what was agreed. */
ZRT_API bool zrtWsUpgradeStreamConfig(zwsstreamconfig* pConfig, zwsrole eRole,
                                      const zwsupgrade* pUpgrade);

/* ---- Servers ---- */

/* Judges one offer of compression, and may adjust the response. False declines the offer, or, with
 * an error set, fails the handshake. */
typedef bool (*zwsupgradeacceptproc)(const zwsdeflate* pOffer, zwsdeflate* pResponse, ptr pData);

typedef struct zwsupgradeserverconfig {
  zstrview Protocols;                 /* the list of subprotocols that the server speaks */
  zwsupgradeacceptproc AcceptDeflate; /* NULL accepts */
  ptr DeflateData;
  bool EnableDeflate;
  bool RequireDeflate; /* needs EnableDeflate */
} zwsupgradeserverconfig;

/* All zero, which NULL means too. Valid sets no error. */
ZRT_API void zrtWsUpgradeServerConfigInit(zwsupgradeserverconfig* pConfig);
ZRT_API ZRT_NODISCARD bool zrtWsUpgradeServerConfigValid(const zwsupgradeserverconfig* pConfig);
/* Selects the client's first subprotocol that the server speaks, and its first offer of compression
 * that is understood and accepted. Finding none is no failure, unless RequireDeflate says so. */
ZRT_API ZRT_NODISCARD bool zrtWsUpgradeRequestCheck(const zhttp1head* pRequest,
                                                    const zwsupgradeserverconfig* pConfig,
                                                    zwsupgrade* pUpgrade);
/* The fields of the response with status 101, which borrow the texts. The last two may be empty.
 * The count is stored also without an array or with one that is too short. */
ZRT_API bool zrtWsUpgradeResponseFields(zstrview tAccept, zstrview tProtocol, zstrview tExtensions,
                                        zhttpfield* pFields, size_t iCapacity, size_t* pCount);

/* ---- Clients ---- */

/* What the client has sent. */
typedef struct zwsupgradeclientconfig {
  zstrview Protocols;
  zwsdeflate Deflate; /* the offer, if EnableDeflate */
  bool EnableDeflate;
  bool RequireDeflate; /* needs EnableDeflate */
} zwsupgradeclientconfig;

/* Nothing offered, which NULL means too. Valid sets no error. */
ZRT_API void zrtWsUpgradeClientConfigInit(zwsupgradeclientconfig* pConfig);
ZRT_API ZRT_NODISCARD bool zrtWsUpgradeClientConfigValid(const zwsupgradeclientconfig* pConfig);
/* The fields of the GET request, likewise. The key comes from zrtWsKeyGenerate. */
ZRT_API bool zrtWsUpgradeRequestFields(zstrview tHost, zstrview tKey, zstrview tProtocols,
                                       zstrview tExtensions, zhttpfield* pFields, size_t iCapacity,
                                       size_t* pCount);
/* Refuses a response that selects anything that was not offered. */
ZRT_API ZRT_NODISCARD bool zrtWsUpgradeResponseCheck(const zhttp1head* pResponse, zstrview tKey,
                                                     const zwsupgradeclientconfig* pConfig,
                                                     zwsupgrade* pUpgrade);

#endif
