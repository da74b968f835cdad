/* DNS providers: what lays and removes the TXT records that prove control of a domain.
 *
 * A provider is a plain record. Have one of the constructors below fill it, or fill it with
 * callbacks of your own. Errors have the domain "zrt.acme.dns". */
#ifndef ZACME_DNS_H
#define ZACME_DNS_H

#include "zrt/net_engine.h"

typedef enum zacmednserror {
  ZACME_DNS_ERROR_ARGUMENT = 1,
  ZACME_DNS_ERROR_CREDENTIAL = 2,
  ZACME_DNS_ERROR_ZONE = 3,     /* the account has none for the name */
  ZACME_DNS_ERROR_PROTOCOL = 4, /* a refusal, in the service's own words, or an odd answer */
  ZACME_DNS_ERROR_NETWORK = 5   /* reserved: the HTTP client's error stays */
} zacmednserror;

#define ZACME_DNS_CAP_PROPAGATE 0x00000001u

typedef struct zacmednsprovider zacmednsprovider;

/* They block the thread that issues. `sFqdn` is "_acme-challenge." and the domain, without a final
 * dot; finding its zone is the provider's job. */

/* Adds a value and leaves the name's others alone: a domain and its wildcard share one name. The
 * error that it fails with becomes a cause of the issuance's. */
typedef bool (*zacmednsaddproc)(zacmednsprovider* pProvider, zstrview sFqdn, zstrview sTxt);
/* True also when the value is gone already. */
typedef bool (*zacmednsremoveproc)(zacmednsprovider* pProvider, zstrview sFqdn, zstrview sTxt);
/* Returns when the value can be seen from outside. */
typedef bool (*zacmednspropagateproc)(zacmednsprovider* pProvider, zstrview sFqdn, zstrview sTxt);

struct zacmednsprovider {
  cstr sId;
  uint32 iCaps;
  ptr pContext;
  zacmednsaddproc Add;
  zacmednsremoveproc Remove;
  /* Used only with ZACME_DNS_CAP_PROPAGATE. Otherwise the client asks its resolvers. */
  zacmednspropagateproc Propagate;
};

/* Whether it has sId, Add and Remove. */
ZRT_API ZRT_NODISCARD bool zrtAcmeDnsProviderValidate(const zacmednsprovider* pProvider);

/* The ids of the built-in providers: "ali", "cf", "tencent", "aws" and "huawei". */
ZRT_API size_t zrtAcmeDnsProviderCount(void);
ZRT_API cstr zrtAcmeDnsProviderId(size_t iIndex);

/* ---- The built-in providers ----
 *
 * ConfigInit sets every member to NULL. The constructor copies the texts; the credentials are
 * required, and sEndpoint is a host, with a port if need be, in place of the service's own. Without
 * an engine the provider starts one. ProviderUnit frees what the constructor made. Both ConfigInit
 * and ProviderUnit accept NULL. Remove deletes only what the same provider's Add has laid. */

/* Alibaba Cloud DNS. */
typedef struct zacmednaliconfig {
  cstr sAccessKeyId;
  cstr sAccessKeySecret;
  cstr sEndpoint;
} zacmednaliconfig;

ZRT_API void zrtAcmeDnsAliConfigInit(zacmednaliconfig* pConfig);
ZRT_API bool zrtAcmeDnsAli(const zacmednaliconfig* pConfig, znetengine* pBorrowedEngine,
                           zacmednsprovider* pProvider);
ZRT_API void zrtAcmeDnsAliProviderUnit(zacmednsprovider* pProvider);

/* Cloudflare, with a token that may edit the zone's DNS. */
typedef struct zacmednscfconfig {
  cstr sApiToken;
  cstr sEndpoint;
} zacmednscfconfig;

ZRT_API void zrtAcmeDnsCfConfigInit(zacmednscfconfig* pConfig);
ZRT_API bool zrtAcmeDnsCf(const zacmednscfconfig* pConfig, znetengine* pBorrowedEngine,
                          zacmednsprovider* pProvider);
ZRT_API void zrtAcmeDnsCfProviderUnit(zacmednsprovider* pProvider);

/* Tencent Cloud DNSPod. */
typedef struct zacmednstencentconfig {
  cstr sSecretId;
  cstr sSecretKey;
  cstr sEndpoint;
} zacmednstencentconfig;

ZRT_API void zrtAcmeDnsTencentConfigInit(zacmednstencentconfig* pConfig);
ZRT_API bool zrtAcmeDnsTencent(const zacmednstencentconfig* pConfig, znetengine* pBorrowedEngine,
                               zacmednsprovider* pProvider);
ZRT_API void zrtAcmeDnsTencentProviderUnit(zacmednsprovider* pProvider);

/* Amazon Route 53. The key must be allowed ListHostedZonesByName, ListResourceRecordSets and
 * ChangeResourceRecordSets. */
typedef struct zacmednsawsconfig {
  cstr sAccessKeyId;
  cstr sSecretAccessKey;
  cstr sRegion; /* for the signature; NULL or empty is "us-east-1" */
  cstr sEndpoint;
} zacmednsawsconfig;

ZRT_API void zrtAcmeDnsAwsConfigInit(zacmednsawsconfig* pConfig);
ZRT_API bool zrtAcmeDnsAws(const zacmednsawsconfig* pConfig, znetengine* pBorrowedEngine,
                           zacmednsprovider* pProvider);
ZRT_API void zrtAcmeDnsAwsProviderUnit(zacmednsprovider* pProvider);

/* Huawei Cloud DNS. */
typedef struct zacmednshuaaweiconfig {
  cstr sAccessKey;
  cstr sSecretKey;
  cstr sEndpoint;
} zacmednshuaaweiconfig;

ZRT_API void zrtAcmeDnsHuaweiConfigInit(zacmednshuaaweiconfig* pConfig);
ZRT_API bool zrtAcmeDnsHuawei(const zacmednshuaaweiconfig* pConfig, znetengine* pBorrowedEngine,
                              zacmednsprovider* pProvider);
ZRT_API void zrtAcmeDnsHuaweiProviderUnit(zacmednsprovider* pProvider);

#endif
