/* This machine's network interfaces, addresses and name, asked of the system at every call.
 *
 * Any thread may call. A family may be UNSPEC, which means both. Texts are written as by
 * zrtNetAddrText, failure is SIZE_MAX, and new strings are freed with zrtFree. */
#ifndef ZRT_NET_INTERFACE_H
#define ZRT_NET_INTERFACE_H

#include "zrt/net_addr.h"

typedef enum znetinterfaceflag {
  ZNET_INTERFACE_UP = 0x0001,      /* switched on */
  ZNET_INTERFACE_RUNNING = 0x0002, /* and its link works */
  ZNET_INTERFACE_LOOPBACK = 0x0004,
  ZNET_INTERFACE_BROADCAST = 0x0008,
  ZNET_INTERFACE_POINT_TO_POINT = 0x0010,
  ZNET_INTERFACE_MULTICAST = 0x0020
} znetinterfaceflag;

#define ZNET_INTERFACE_PREFIX_UNKNOWN 255

typedef struct znetinterfaceaddress {
  znetaddr Address;   /* with port 0, and with its scope if it is link-local */
  uint8 PrefixLength; /* in bits */
} znetinterfaceaddress;

/* On this platform the two indexes are the same, and so are the two names, which are terminated. */
typedef struct znetinterface {
  uint32 IPv4Index;
  uint32 IPv6Index;
  uint32 Flags; /* znetinterfaceflag */
  uint32 Mtu;   /* 0 if unknown */
  zstrview Name;
  zstrview DisplayName;
  zbytesview HardwareAddress; /* at most 8 bytes */
  const znetinterfaceaddress* Addresses;
  size_t AddressCount;
} znetinterface;

/* Owns all that its items point to. They are in the order of their indexes. */
typedef struct znetinterfacelist {
  const znetinterface* Items;
  size_t Count;
} znetinterfacelist;

ZRT_API bool zrtNetInterfaces(znetinterfacelist* pList);
/* Leaves the list empty. NULL is ignored. */
ZRT_API void zrtNetInterfacesFree(znetinterfacelist* pList);

/* 0 on failure. */
ZRT_API uint32 zrtNetInterfaceIndex(cstr sName, znetfamily eFamily);
ZRT_API size_t zrtNetInterfaceName(uint32 iIndex, znetfamily eFamily, char* sBuffer,
                                   size_t iCapacity);

/* The address that best stands for this machine in a diagnostic, which says nothing about routes.
 * It prefers, in this order: a working interface, no loopback, no link-local address, IPv6. */
ZRT_API bool zrtNetLocalAddress(znetaddr* pAddress, znetfamily eFamily);
ZRT_API size_t zrtNetLocalAddressText(znetfamily eFamily, char* sBuffer, size_t iCapacity);
ZRT_API str zrtNetLocalAddressString(znetfamily eFamily);

/* Likewise a hardware address, as bytes and as text like "001A2B3C4D5E". A NULL buffer only
 * measures. One that is too small gets no part of it, and sets a RANGE error although the length is
 * returned. */
ZRT_API size_t zrtNetLocalHardware(void* pBuffer, size_t iCapacity);
ZRT_API size_t zrtNetLocalHardwareText(char* sBuffer, size_t iCapacity);
ZRT_API str zrtNetLocalHardwareString(void);

ZRT_API size_t zrtNetHostName(char* sBuffer, size_t iCapacity);
ZRT_API str zrtNetHostNameString(void);

/* The name of an address; one without a name fails. This may ask a name server, and blocks. */
ZRT_API str zrtNetReverse(const znetaddr* pAddress);

#endif
