/* Asking one DNS resolver for the TXT values of a name, over UDP and past every cache of ours.
 * Errors have the domain "zrt.acme.dns.txt". */
#ifndef ZACME_DNSTXT_H
#define ZACME_DNSTXT_H

#include "zrt/net_engine.h"

typedef enum zacmednstxterror {
  ZACME_DNS_TXT_ERROR_ARGUMENT = 1,
  ZACME_DNS_TXT_ERROR_NETWORK = 2,
  ZACME_DNS_TXT_ERROR_PROTOCOL = 3,
  ZACME_DNS_TXT_ERROR_TIMEOUT = 4
} zacmednstxterror;

typedef struct zacmednstxt {
  znetengine* pEngine;
  bool bEngineOwned;
} zacmednstxt;

/* Without an engine it starts its own. Unit accepts NULL. */
ZRT_API bool zacmeDnsTxtInit(zacmednstxt* pDns, znetengine* pBorrowedEngine);
ZRT_API void zacmeDnsTxtUnit(zacmednstxt* pDns);

/* The resolver is a numeric address, and the port 0 means 53. Each value, with its pieces joined,
 * fills one slot; those beyond the capacity are dropped. An answer such as "no such name" is a
 * success with no values. Gives up after four seconds,
 * or eight for a long answer. */
ZRT_API bool zacmeDnsTxtQuery(zacmednstxt* pDns, cstr sResolver, uint16 iPort, cstr sFqdn,
                              char sValues[][256], size_t iCapacity, size_t* pCount);

#endif
