/*
 * Turns a ClientHello into an Offer by parsing its body and then sorting the extensions it knows
 * into fields through a table of types and member pointers.
 */
#include "zrt/tls/server/offer.h"

namespace zrt::tls {
namespace {

// All others are ignored.
constexpr struct {
  ztlsextensiontype type;
  Offer::Extension Offer::*field;
} kExtensions[] = {
    {ZTLS_EXTENSION_SERVER_NAME, &Offer::serverName},
    {ZTLS_EXTENSION_ALPN, &Offer::protocols},
    {ZTLS_EXTENSION_SUPPORTED_VERSIONS, &Offer::versions},
    {ZTLS_EXTENSION_SUPPORTED_GROUPS, &Offer::groups},
    {ZTLS_EXTENSION_SIGNATURE_ALGORITHMS, &Offer::signatures},
    {ZTLS_EXTENSION_KEY_SHARE, &Offer::keyShares},
    {ZTLS_EXTENSION_PRE_SHARED_KEY, &Offer::psks},
    {ZTLS_EXTENSION_PSK_KEY_EXCHANGE_MODES, &Offer::pskModes},
    {ZTLS_EXTENSION_EARLY_DATA, &Offer::earlyData},
    {ZTLS_EXTENSION_EXTENDED_MASTER_SECRET, &Offer::extendedMasterSecret},
    {ZTLS_EXTENSION_RENEGOTIATION_INFO, &Offer::renegotiationInfo},
};

}  // namespace

bool decodeOffer(const Message& message, Offer* offer) {
  // The whole message is kept because a PSK binder covers its bytes up to the binders.
  offer->encoded = message.encoded;
  if (!zrtTlsClientHelloParse(message.body, &offer->hello)) return false;
  for (ztlsextension extension : Extensions(offer->hello.Extensions)) {
    for (auto [type, field] : kExtensions) {
      // An extension that was sent empty gives a value of size zero, which differs from the
      // nullopt of one not sent.
      if (type == extension.Type) offer->*field = extension.Data;
    }
  }
  // Without a server_name this passes and hostName keeps what it had.
  return !offer->serverName ||
         zrtTlsHostName(*offer->serverName, &offer->hostName) != ZTLS_ITEM_ERROR;
}

}  // namespace zrt::tls
