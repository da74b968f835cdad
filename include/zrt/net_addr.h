/* Socket addresses, their numeric text forms, and shared lists of them.
 *
 * Nothing here touches the network, and every function may be called from any thread. An output
 * address is written only on success. */
#ifndef ZRT_NET_ADDR_H
#define ZRT_NET_ADDR_H

#include "zrt/net_error.h"

typedef enum znetfamily {
  ZNET_FAMILY_UNSPEC = 0,
  ZNET_FAMILY_IPV4 = 4,
  ZNET_FAMILY_IPV6 = 6
} znetfamily;

/* A plain value. All zeros is an address of no family. */
typedef struct znetaddr {
  uint16 Family;     /* a znetfamily */
  uint16 Port;       /* in host order; 0 lets the system choose */
  uint32 Scope;      /* IPv6 only: an interface index, or 0 */
  uint8 Address[16]; /* in network order; IPv4 uses the first four bytes */
} znetaddr;

/* 0.0.0.0 or ::, and 127.0.0.1 or ::1. */
ZRT_API bool zrtNetAddrAny(znetaddr* pAddress, znetfamily eFamily, uint16 iPort);
ZRT_API bool zrtNetAddrLoopback(znetaddr* pAddress, znetfamily eFamily, uint16 iPort);

/* Reads a dotted quad without leading zeros, or IPv6 text (RFC 4291) that may end in "%" and an
 * interface's index or name. Host names are refused. */
ZRT_API bool zrtNetAddrParse(znetaddr* pAddress, cstr sText, uint16 iPort);
/* Reads "1.2.3.4:80", "[::1]:80", or without a port "1.2.3.4", "[::1]" and "::1". */
ZRT_API bool zrtNetAddrParseEndpoint(znetaddr* pAddress, cstr sText, uint16 iDefaultPort);

/* Write the canonical text (RFC 5952), the second with the port, and return its whole length
 * without the terminator, or SIZE_MAX. A capacity of 0 only measures. A text that does not fit is
 * cut and terminated, and sets a RANGE error although its length is returned. */
ZRT_API size_t zrtNetAddrText(const znetaddr* pAddress, char* sBuffer, size_t iCapacity);
ZRT_API size_t zrtNetAddrEndpointText(const znetaddr* pAddress, char* sBuffer, size_t iCapacity);
/* The same as new strings, freed with zrtFree. */
ZRT_API str zrtNetAddrString(const znetaddr* pAddress);
ZRT_API str zrtNetAddrEndpointString(const znetaddr* pAddress);

/* SameIP ignores the ports. NULL and addresses of no family equal nothing. */
ZRT_API bool zrtNetAddrEqual(const znetaddr* pLeft, const znetaddr* pRight);
ZRT_API bool zrtNetAddrSameIP(const znetaddr* pLeft, const znetaddr* pRight);
/* -1, 0 or 1, ordering by family, address, scope and port. */
ZRT_API int zrtNetAddrCompare(const znetaddr* pLeft, const znetaddr* pRight);

/* False for NULL and for no family. They don't look through an IPv4-mapped address. */
ZRT_API bool zrtNetAddrIsUnspecified(const znetaddr* pAddress);
ZRT_API bool zrtNetAddrIsLoopback(const znetaddr* pAddress);
ZRT_API bool zrtNetAddrIsMulticast(const znetaddr* pAddress);
ZRT_API bool zrtNetAddrIsLinkLocal(const znetaddr* pAddress);
ZRT_API bool zrtNetAddrIsPrivate(const znetaddr* pAddress); /* RFC 1918 and RFC 4193 */
ZRT_API bool zrtNetAddrIsMapped(const znetaddr* pAddress);  /* ::ffff:0:0/96 */

/* Turns an IPv4-mapped address into IPv4 and copies any other. The two may be the same record. */
ZRT_API bool zrtNetAddrUnmap(const znetaddr* pAddress, znetaddr* pResult);

/* To and from the system's sockaddr_in and sockaddr_in6. `pSize` holds the room and receives the
 * size needed; a NULL `pNative` only asks for that. */
ZRT_API bool zrtNetAddrToNative(const znetaddr* pAddress, void* pNative, size_t* pSize);
ZRT_API bool zrtNetAddrFromNative(znetaddr* pAddress, const void* pNative, size_t iSize);

/* ---- Lists: immutable, reference counted, never empty and without duplicates ---- */

typedef struct znetaddrlist znetaddrlist;

/* Keeps the order, and the first of equal addresses. */
ZRT_API znetaddrlist* zrtNetAddrListCreate(const znetaddr* pAddresses, size_t iCount);
/* A new reference to a list whose entries all have the port: to the same list if they do already.
 */
ZRT_API znetaddrlist* zrtNetAddrListWithPort(znetaddrlist* pList, uint16 iPort);
/* Add and drop a reference. Destroy accepts NULL. */
ZRT_API znetaddrlist* zrtNetAddrListRef(znetaddrlist* pList);
ZRT_API void zrtNetAddrListDestroy(znetaddrlist* pList);
/* 0 for NULL. */
ZRT_API size_t zrtNetAddrListCount(const znetaddrlist* pList);
/* Borrowed from the list. */
ZRT_API const znetaddr* zrtNetAddrListGet(const znetaddrlist* pList, size_t iIndex);

#endif
