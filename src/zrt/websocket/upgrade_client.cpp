// The client's check of the response to its upgrade request (RFC 6455, section 4.1).
#include "zrt/websocket/upgrade.h"

using namespace zrt;
using namespace zrt::websocket;

namespace {

constexpr Call kCheck{kHandshakeErrors, "check-websocket-response"};

// This is what the init function writes and what the response check uses when the caller passes no
// configuration. Members not named here are zero, so both deflate switches are off and any
// extension field in the response is refused as unoffered.
constexpr zwsupgradeclientconfig kNothingOffered = {
    .Deflate = {0, ZWS_DEFLATE_WINDOW_MAX, ZWS_DEFLATE_WINDOW_MAX}};

// The first test that fails ends the chain and decides the error, so a response with status 200
// and a wrong Accept reports the status. A missing or repeated Accept gives a null pointer, so the
// test of accept must stay ahead of the line that dereferences it.
bool checkHead(const UpgradeHead& head, zstrview key) {
  const zstrview* accept = head.only(kAcceptField);
  return require(kCheck, head.Version == ZHTTP_VERSION_1_1, ZWS_HANDSHAKE_ERROR_VERSION,
                 "WebSocket response requires HTTP/1.1") &&
         require(kCheck, head.Status == ZHTTP_STATUS_SWITCHING_PROTOCOLS,
                 ZWS_HANDSHAKE_ERROR_STATUS, "WebSocket response status is not 101") &&
         require(kCheck, head.upgradesToWebSocket(true), ZWS_HANDSHAKE_ERROR_UPGRADE,
                 "WebSocket response Upgrade field is not exactly websocket") &&
         require(kCheck, head.connectionUpgrades(), ZWS_HANDSHAKE_ERROR_CONNECTION,
                 "WebSocket response Connection field does not select Upgrade") &&
         require(kCheck, accept, ZWS_HANDSHAKE_ERROR_ACCEPT,
                 "WebSocket response Accept is missing or repeated") &&
         require(kCheck, zrtWsAcceptValid(key, *accept), ZWS_HANDSHAKE_ERROR_ACCEPT,
                 "WebSocket response Accept is invalid") &&
         require(kCheck, !head.hasBodyFraming(), ZWS_HANDSHAKE_ERROR_BODY,
                 "WebSocket 101 response contains HTTP body framing");
}

// Without an offer the mere presence of the field is refused, before its text is parsed. With one,
// agreeOnDeflate fills upgrade, and DeflateEnabled then serves twice: it catches a second
// permessage-deflate, and it tells at the end whether compression was agreed.
bool checkExtensions(const UpgradeHead& head, const zwsupgradeclientconfig& config,
                     zwsupgrade& upgrade) {
  constexpr auto kCode = ZWS_HANDSHAKE_ERROR_EXTENSION;
  if (!config.EnableDeflate) {
    return require(kCheck, head.count(kExtensionsField) == 0, kCode,
                   "WebSocket response selected an unoffered extension");
  }
  // Having parsed is not enough, as the answer must also fit the offer. If the client asked for
  // server_max_window_bits=10, an answer of 9 passes, while 11 or an answer without the parameter
  // is refused.
  bool valid = head.forEachExtension([&](const zwsextension& extension) {
    zwsdeflate response;
    return require(kCheck, zrtWsDeflateIs(&extension), kCode,
                   "WebSocket response selected an unsupported extension") &&
           require(kCheck, !upgrade.DeflateEnabled, kCode,
                   "WebSocket response repeats permessage-deflate") &&
           ((zrtWsDeflateResponseParse(&extension, &response) &&
             agreeOnDeflate(config.Deflate, response, upgrade)) ||
            kCheck.wrap(kCode, "WebSocket permessage-deflate response violates the offer"));
  });
  // Malformed field text and the refusals from the lambda end up under this one message.
  if (!valid) return kCheck.wrap(kCode, "WebSocket extension response is invalid");
  // A server may decline compression by saying nothing, so that is an error only under
  // RequireDeflate.
  return require(kCheck, upgrade.DeflateEnabled || !config.RequireDeflate, kCode,
                 "WebSocket response omitted required compression");
}

bool checkSubprotocol(const UpgradeHead& head, zstrview offered, zstrview& selected) {
  const zstrview* value = head.only(kProtocolField);
  // Null stands for an absent field as well as a repeated one, and the count tells them apart. An
  // absent field passes and leaves selected empty, since a server need not choose a protocol.
  if (!value) {
    return require(kCheck, head.count(kProtocolField) == 0, ZWS_HANDSHAKE_ERROR_PROTOCOL,
                   "WebSocket response repeats the selected protocol");
  }
  selected = *value;
  // The whole value is looked up as a single name, so "a, b" fails even when both names were
  // offered.
  return require(kCheck, zrtWsProtocolsHas(offered, selected), ZWS_HANDSHAKE_ERROR_PROTOCOL,
                 "WebSocket response selected an unoffered protocol");
}

}  // namespace

void zrtWsUpgradeClientConfigInit(zwsupgradeclientconfig* config) {
  initRecord(Call{kHandshakeErrors, "config-init-websocket-upgrade-client"}, config,
             kNothingOffered, "WebSocket Upgrade client configuration range is invalid");
}

bool zrtWsUpgradeClientConfigValid(const zwsupgradeclientconfig* source) {
  if (!areUsable({source})) return false;
  zwsupgradeclientconfig config = loadUnaligned(source);
  // A bad offer makes the trial write fail, and its error is held back because this function
  // answers only yes or no. With EnableDeflate off the offer is not looked at, but RequireDeflate
  // must then be off too.
  IsolateError ignored;
  size_t size;
  return zrtWsProtocolsValid(config.Protocols) &&
         (config.EnableDeflate ? zrtWsDeflateOfferWrite(&config.Deflate, nullptr, 0, &size)
                               : !config.RequireDeflate);
}

bool zrtWsUpgradeResponseCheck(const zhttp1head* response, zstrview key,
                               const zwsupgradeclientconfig* given, zwsupgrade* result) {
  if ((given && !zrtWsUpgradeClientConfigValid(given)) || !zrtWsKeyValid(key)) {
    return kCheck.refuse("WebSocket Upgrade client configuration or key is invalid");
  }
  zwsupgradeclientconfig config = given ? loadUnaligned(given) : kNothingOffered;
  UpgradeHead head;
  zwsupgrade upgrade = {};
  // The outcome is gathered in a local record and stored only when each step has passed, so a
  // half-checked response is never stored as a result. The extension check runs before the
  // subprotocol check, which settles the error when both are wrong.
  bool agreed = areUsable({key}, {result}) && head.load(response, ZHTTP_RESPONSE, result, kCheck) &&
                checkHead(head, key) && checkExtensions(head, config, upgrade) &&
                checkSubprotocol(head, config.Protocols, upgrade.Protocol) &&
                zrtWsAccept(key, upgrade.Accept, sizeof upgrade.Accept);
  if (agreed) storeUnaligned(result, upgrade);
  return agreed;
}
