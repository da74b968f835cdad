/* TLS extensions: walking a vector of them, taking their data apart, and writing one.
 *
 * A vector is its extensions and nothing else; the length in front belongs to the message. Nothing
 * here allocates. Views and cursors borrow their input, and a call that fails leaves its cursor and
 * outputs as they were. A function that opens a cursor has checked the whole list, except
 * zrtTlsExtensionsInit. */
#ifndef ZRT_TLS_EXTENSION_H
#define ZRT_TLS_EXTENSION_H

#include "zrt/tls_registry.h"

#define ZTLS_EXTENSION_HEADER_SIZE 4u
#define ZTLS_EXTENSION_DATA_MAX 65535u

typedef struct ztlsextension {
  ztlsextensiontype Type; /* as received, known or not */
  zbytesview Data;
  size_t EncodedSize;
} ztlsextension;

/* With the header, or 0. */
ZRT_API size_t zrtTlsExtensionSize(size_t iDataSize);
/* The extension at the start of the input, or ZTLS_AGAIN. `pRequired` may be NULL; it gets the
 * number of bytes that the extension is known to take. */
ZRT_API ZRT_NODISCARD ztlsresult zrtTlsExtensionParse(zbytesview Input, ztlsextension* pExtension,
                                                      size_t* pRequired);
/* The data may overlap the output. */
ZRT_API bool zrtTlsExtensionEncode(ztlsextensiontype eType, zbytesview Data, void* pOutput,
                                   size_t iOutputSize);

/* ---- Vectors. A type that occurs twice is an error. ---- */

typedef struct ztlsextensioncursor {
  zbytesview Data;
  size_t Offset;
  uint64 Seen[4]; /* a bit for the low byte of each type read */
} ztlsextensioncursor;

ZRT_API bool zrtTlsExtensionsInit(ztlsextensioncursor* pCursor, zbytesview Extensions);
ZRT_API ztlsitemresult zrtTlsExtensionsRead(ztlsextensioncursor* pCursor,
                                            ztlsextension* pExtension);
ZRT_API ZRT_NODISCARD bool zrtTlsExtensionsValidate(zbytesview Extensions);
/* Fails for a bad vector, even if the fault lies behind the extension. */
ZRT_API ztlsitemresult zrtTlsExtensionsFind(zbytesview Extensions, ztlsextensiontype eType,
                                            ztlsextension* pExtension);

/* ---- Lists of versions, suites, groups and signature schemes ---- */

/* Big-endian 16-bit values, without the length in front of them. */
typedef struct ztlsids {
  zbytesview Data;
} ztlsids;

ZRT_API size_t zrtTlsIdsCount(const ztlsids* pIds);
ZRT_API bool zrtTlsIdsGet(const ztlsids* pIds, size_t iIndex, uint16* pValue);
ZRT_API bool zrtTlsIdsContain(const ztlsids* pIds, uint16 iValue);

/* supported_versions in a ClientHello and in a ServerHello, and supported_groups. No repeats. */
ZRT_API ZRT_NODISCARD bool zrtTlsClientVersions(zbytesview Data, ztlsids* pVersions);
ZRT_API ZRT_NODISCARD bool zrtTlsServerVersion(zbytesview Data, uint16* pVersion);
ZRT_API ZRT_NODISCARD bool zrtTlsGroups(zbytesview Data, ztlsids* pGroups);
/* signature_algorithms and signature_algorithms_cert, in which some clients repeat a scheme. */
ZRT_API ZRT_NODISCARD bool zrtTlsSignatures(zbytesview Data, ztlsids* pSignatures);

/* ---- server_name ---- */

typedef struct ztlsservername {
  uint8 Type;      /* 0 is a host name; a list has each type once */
  zbytesview Name; /* not empty, and not examined */
} ztlsservername;

typedef struct ztlsservernamecursor {
  zbytesview Data;
  size_t Offset;
  uint64 Seen[4];
} ztlsservernamecursor;

ZRT_API ZRT_NODISCARD bool zrtTlsServerNames(zbytesview Data, ztlsservernamecursor* pCursor);
ZRT_API ztlsitemresult zrtTlsServerNamesRead(ztlsservernamecursor* pCursor, ztlsservername* pName);
ZRT_API ztlsitemresult zrtTlsHostName(zbytesview Data, zbytesview* pHost);

/* ---- ALPN: at least one name, each of 1 to 255 bytes ---- */

typedef struct ztlsprotocolcursor {
  zbytesview Data;
  size_t Offset;
} ztlsprotocolcursor;

ZRT_API ZRT_NODISCARD bool zrtTlsProtocols(zbytesview Data, ztlsprotocolcursor* pCursor);
ZRT_API ztlsitemresult zrtTlsProtocolsRead(ztlsprotocolcursor* pCursor, zbytesview* pProtocol);
/* A server's answer, which is a list of exactly one. */
ZRT_API ZRT_NODISCARD bool zrtTlsProtocolSelected(zbytesview Data, zbytesview* pProtocol);
ZRT_API ztlsitemresult zrtTlsProtocolFind(zbytesview Data, zbytesview Protocol);

/* ---- key_share and cookie ---- */

typedef struct ztlskeyshare {
  uint16 Group;
  zbytesview Key;
} ztlskeyshare;

typedef struct ztlskeysharecursor {
  zbytesview Data;
  size_t Offset;
  uint64 Seen[4];
} ztlskeysharecursor;

/* A client's list may be empty, and has each group once. */
ZRT_API ZRT_NODISCARD bool zrtTlsClientKeyShares(zbytesview Data, ztlskeysharecursor* pCursor);
ZRT_API ztlsitemresult zrtTlsKeySharesRead(ztlskeysharecursor* pCursor, ztlskeyshare* pShare);
ZRT_API ztlsitemresult zrtTlsKeyShareFind(zbytesview Data, uint16 iGroup, ztlskeyshare* pShare);
ZRT_API ZRT_NODISCARD bool zrtTlsServerKeyShare(zbytesview Data, ztlskeyshare* pShare);
/* The key_share and the cookie of a HelloRetryRequest. */
ZRT_API ZRT_NODISCARD bool zrtTlsRetryGroup(zbytesview Data, uint16* pGroup);
ZRT_API ZRT_NODISCARD bool zrtTlsRetryCookie(zbytesview Data, zbytesview* pCookie);

/* ---- psk_key_exchange_modes and pre_shared_key ---- */

typedef enum ztlspskmode { ZTLS_PSK_KE = 0, ZTLS_PSK_DHE_KE = 1 } ztlspskmode;

typedef struct ztlspsk {
  zbytesview Identity; /* not empty */
  uint32 ObfuscatedAge;
  zbytesview Binder; /* 32 to 255 bytes */
} ztlspsk;

typedef struct ztlspskcursor {
  zbytesview Identities;
  zbytesview Binders;
  size_t IdentityOffset;
  size_t BinderOffset;
} ztlspskcursor;

/* A byte for each mode, without repeats. */
ZRT_API ZRT_NODISCARD bool zrtTlsPskModes(zbytesview Data, zbytesview* pModes);
ZRT_API ZRT_NODISCARD bool zrtTlsClientPsks(zbytesview Data, ztlspskcursor* pCursor);
ZRT_API ztlsitemresult zrtTlsPsksRead(ztlspskcursor* pCursor, ztlspsk* pPsk);
/* The index of the identity that the server took. */
ZRT_API ZRT_NODISCARD bool zrtTlsServerPsk(zbytesview Data, uint16* pSelected);

/* ---- Writing a vector into the caller's buffer ----
 *
 * Each function appends one whole extension or nothing. A type that is there already gives EXISTS,
 * lack of room RANGE. Values are written as given, but lists of numbers may not repeat one. Inputs
 * may not overlap the place that they are written to, except in zrtTlsWriterExtension. */

typedef struct ztlswriter {
  bytes Data;
  size_t Capacity;
  size_t Size;
} ztlswriter;

ZRT_API bool zrtTlsWriterInit(ztlswriter* pWriter, void* pData, size_t iCapacity);
ZRT_API bool zrtTlsWriterReset(ztlswriter* pWriter);
ZRT_API zbytesview zrtTlsWriterData(const ztlswriter* pWriter);

ZRT_API bool zrtTlsWriterExtension(ztlswriter* pWriter, ztlsextensiontype eType, zbytesview Data);
ZRT_API bool zrtTlsWriterHostName(ztlswriter* pWriter, zbytesview Host);
ZRT_API bool zrtTlsWriterProtocols(ztlswriter* pWriter, const zbytesview* pProtocols,
                                   size_t iCount);
/* For supported_groups, signature_algorithms and signature_algorithms_cert. */
ZRT_API bool zrtTlsWriterIds(ztlswriter* pWriter, ztlsextensiontype eType, const uint16* pValues,
                             size_t iCount);
ZRT_API bool zrtTlsWriterClientVersions(ztlswriter* pWriter, const uint16* pVersions,
                                        size_t iCount);
ZRT_API bool zrtTlsWriterServerVersion(ztlswriter* pWriter, uint16 iVersion);
/* No shares at all ask the server for a HelloRetryRequest. */
ZRT_API bool zrtTlsWriterClientKeyShares(ztlswriter* pWriter, const ztlskeyshare* pShares,
                                         size_t iCount);
ZRT_API bool zrtTlsWriterServerKeyShare(ztlswriter* pWriter, const ztlskeyshare* pShare);
ZRT_API bool zrtTlsWriterRetryGroup(ztlswriter* pWriter, uint16 iGroup);
ZRT_API bool zrtTlsWriterRetryCookie(ztlswriter* pWriter, zbytesview Cookie);
ZRT_API bool zrtTlsWriterPskModes(ztlswriter* pWriter, const uint8* pModes, size_t iCount);
/* In a ClientHello this must come last. */
ZRT_API bool zrtTlsWriterClientPsks(ztlswriter* pWriter, const ztlspsk* pPsks, size_t iCount);
ZRT_API bool zrtTlsWriterServerPsk(ztlswriter* pWriter, uint16 iSelected);

#endif
