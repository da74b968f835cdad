/* Agreeing with a TLS peer: on what both support, and on a secret. */
#ifndef ZRT_TLS_NEGOTIATE_H
#define ZRT_TLS_NEGOTIATE_H

#include "zrt/tls_message.h"

/* ---- Selection ----
 *
 * Each function takes the first of the preferred values that the peer offered, whatever the peer's
 * order; ZTLS_ITEM_DONE means that there is none. Preferences may not repeat a value. Nor may an
 * offer, except one of suites or signature schemes. */

ZRT_API ztlsitemresult zrtTlsIdsSelect(const ztlsids* pOffered, const uint16* pPreferred,
                                       size_t iCount, uint16* pSelected);
ZRT_API ztlsitemresult zrtTlsVersionSelect(const ztlsids* pOffered, const ztlsversion* pPreferred,
                                           size_t iCount, ztlsversion* pSelected);
/* A hello without supported_versions offers TLS 1.2 alone. */
ZRT_API ztlsitemresult zrtTlsClientVersionSelect(const ztlsclienthello* pHello,
                                                 const ztlsversion* pPreferred, size_t iCount,
                                                 ztlsversion* pSelected);
/* Both pass over what doesn't suit the version and the kind of key. */
ZRT_API ztlsitemresult zrtTlsCipherSelect(ztlsversion eVersion, const ztlsids* pOffered,
                                          ztlsidentitytype eIdentity, const ztlscipher* pPreferred,
                                          size_t iCount, ztlscipher* pSelected);
ZRT_API ztlsitemresult zrtTlsSignatureSelect(ztlsversion eVersion, const ztlsids* pOffered,
                                             ztlsidentitytype eIdentity,
                                             const ztlssignature* pPreferred, size_t iCount,
                                             ztlssignature* pSelected);
/* Both lists are the data of an ALPN extension. The result borrows the preferred one. */
ZRT_API ztlsitemresult zrtTlsProtocolSelect(zbytesview Offered, zbytesview Preferred,
                                            zbytesview* pProtocol);

typedef struct ztlskeyshareselection {
  ztlskeyshare Share;
  bool Retry; /* the client sent no key for the group, and must be asked for one */
} ztlskeyshareselection;

/* `KeyShares` is the data of the client's key_share, or empty. Its groups must be among `pGroups`
 * and in their order. */
ZRT_API ztlsitemresult zrtTlsKeyShareSelect(const ztlsids* pGroups, zbytesview KeyShares,
                                            const uint16* pPreferred, size_t iCount,
                                            ztlskeysharepolicy ePolicy,
                                            ztlskeyshareselection* pSelection);

/* ---- Key exchange. zrtTlsGroupInfo has the sizes. ---- */

ZRT_API ZRT_NODISCARD bool zrtTlsKeyShareGenerate(uint16 iGroup, void* pPrivate,
                                                  size_t iPrivateCapacity, void* pPublic,
                                                  size_t iPublicCapacity);
/* Refuses a point that is not on the curve, and a result of all zeros. */
ZRT_API ZRT_NODISCARD bool zrtTlsKeyShareDerive(uint16 iGroup, zbytesview Private,
                                                zbytesview PeerPublic, void* pShared,
                                                size_t iSharedCapacity);

#endif
