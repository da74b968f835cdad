// The server's check of an upgrade request (RFC 6455, section 4.2.1).
#include "zrt/websocket/protocols.h"
#include "zrt/websocket/upgrade.h"

using namespace zrt;
using namespace zrt::websocket;

namespace {

constexpr Call kCheck{kHandshakeErrors, "check-websocket-request"};

// Several protocol fields count as one list, in the client's order of preference. When the server
// speaks "a, b", the fields "B, c" and "b , a" select b: names are compared by case, and b comes
// before a in the request. Without a match selected stays empty and the request still passes.
bool selectSubprotocol(const UpgradeHead& head, zstrview spoken, zstrview& selected) {
  ProtocolNames names;
  bool valid = true;
  for (const zhttpfield& field : head.fields()) {
    if (!http::hasName(field, kProtocolField)) continue;
    valid = zrtWsProtocolsValid(field.Value);
    // Leaves the loop instead of failing at once, so a repeat among the names gathered so far is
    // reported ahead of the invalid field.
    if (!valid) break;
    if (!names.add(asText(field.Value))) return false;
    // Once a name is chosen, later fields are still validated and gathered but can't replace it.
    if (!selected.Size) selected = strView(selectProtocol(asText(field.Value), asText(spoken)));
  }
  // This finds names repeated across fields. A repeat within one field, such as "c, c", has
  // already failed zrtWsProtocolsValid and is reported as an invalid field.
  if (names.hasRepeat()) {
    return kCheck.failPeer(ZWS_HANDSHAKE_ERROR_PROTOCOL, "WebSocket request repeats a protocol");
  }
  return valid || kCheck.failPeer(ZWS_HANDSHAKE_ERROR_PROTOCOL,
                                  "WebSocket request protocol field is invalid");
}

// Counting as well as searching refuses "13, 8", which does contain 13 but has two entries. Null,
// for a missing or repeated field, is refused too.
bool isOurVersion(const zstrview* value) {
  size_t count;
  return value && zrtHttpTokenListCount(*value, &count) && count == 1 &&
         zrtHttpTokenListHas(*value, strView("13"));
}

// Java's own client, for one, says of every GET that its body is empty.
bool hasBody(const UpgradeHead& head) {
  // The text must be exactly "0" and the field must occur once. Beside a Transfer-Encoding even a
  // length of 0 counts as a body.
  const zstrview* length = head.only("Content-Length");
  bool empty = length && asText(*length) == "0" && !head.count("Transfer-Encoding");
  return head.hasBodyFraming() && !empty;
}

// Both pointers may be null until their own test has passed, so each null test must stay ahead of
// the test that dereferences it. Unlike the client's check, this one passes false to
// upgradesToWebSocket, and so accepts a list such as "h2c, WebSocket".
bool checkHead(const UpgradeHead& head) {
  const zstrview *host = head.only("Host"), *key = head.only(kKeyField);
  return require(kCheck, head.MethodCode == ZHTTP_METHOD_GET, ZWS_HANDSHAKE_ERROR_METHOD,
                 "WebSocket Upgrade method is not GET") &&
         require(kCheck, head.Version == ZHTTP_VERSION_1_1, ZWS_HANDSHAKE_ERROR_VERSION,
                 "WebSocket Upgrade requires HTTP/1.1") &&
         require(kCheck, host, ZWS_HANDSHAKE_ERROR_HOST,
                 "WebSocket Upgrade requires exactly one Host") &&
         require(kCheck, isHost(*host), ZWS_HANDSHAKE_ERROR_HOST,
                 "WebSocket Upgrade Host is invalid") &&
         require(kCheck, head.upgradesToWebSocket(false), ZWS_HANDSHAKE_ERROR_UPGRADE,
                 "WebSocket Upgrade field is missing or invalid") &&
         require(kCheck, head.connectionUpgrades(), ZWS_HANDSHAKE_ERROR_CONNECTION,
                 "WebSocket Connection field does not select Upgrade") &&
         require(kCheck, isOurVersion(head.only(kVersionField)), ZWS_HANDSHAKE_ERROR_VERSION,
                 "WebSocket version is missing, repeated or unsupported") &&
         require(kCheck, key, ZWS_HANDSHAKE_ERROR_KEY, "WebSocket key is missing or repeated") &&
         require(kCheck, zrtWsKeyValid(*key), ZWS_HANDSHAKE_ERROR_KEY,
                 "WebSocket key is invalid") &&
         require(kCheck, !hasBody(head), ZWS_HANDSHAKE_ERROR_BODY,
                 "WebSocket Upgrade request contains HTTP body framing");
}

// A client lists its offers by preference. One that we don't understand is passed over, like one
// that the policy declines.
class DeflateChoice {
 public:
  // Keeps references, so both records must outlive the object; the caller uses it within a single
  // expression.
  DeflateChoice(const zwsupgradeserverconfig& config, zwsupgrade& upgrade)
      : config_(config), upgrade_(upgrade) {}

  // Walks the offers twice. The first pass only checks syntax, so "permessage-deflate, x;" is
  // refused although its first offer could be taken. The second pass makes the choice.
  bool make(const UpgradeHead& head) {
    if (!head.forEachExtension([](const zwsextension&) { return true; })) {
      return kCheck.wrap(kCode, "WebSocket extension offer is invalid");
    }
    // After an offer has been taken the rest are skipped, so the policy isn't asked about them and
    // can't change the agreement.
    auto next = [&](const zwsextension& each) { return upgrade_.DeflateEnabled || consider(each); };
    // No message is added here, because consider has already wrapped its own.
    if (!head.forEachExtension(next)) return false;
    return upgrade_.DeflateEnabled || !config_.RequireDeflate ||
           kCheck.failPeer(kCode, declined_
                                      ? "WebSocket compression policy declined a required offer"
                                      : "WebSocket request omitted required compression");
  }

 private:
  static constexpr int32 kCode = ZWS_HANDSHAKE_ERROR_EXTENSION;

  // False means "pass over", not "refuse the request", so errors raised on the way are held back.
  // A window of 16 or an unknown parameter ends here, and the next offer gets its turn.
  static bool understand(const zwsextension& extension, zwsdeflate& offer, zwsdeflate& response) {
    IsolateError ignored;
    return zrtWsDeflateIs(&extension) && zrtWsDeflateOfferParse(&extension, &offer) &&
           zrtWsDeflateAccept(&offer, &response);
  }

  bool consider(const zwsextension& extension) {
    zwsdeflate offer, response;
    if (!understand(extension, offer, response)) return true;
    // Without a policy the response that zrtWsDeflateAccept made is used as it stands.
    if (config_.AcceptDeflate) {
      // Separates a policy that says no from one that breaks down: both return false, but the
      // second has also raised an error. The first lets the walk go on to the next offer, the
      // second ends the check.
      FreshError fresh;
      if (!config_.AcceptDeflate(&offer, &response, config_.DeflateData)) {
        declined_ = true;
        return !fresh.raised() || kCheck.wrap(kCode, "WebSocket permessage-deflate policy failed");
      }
      // A policy that accepts may still have left an error behind, which must not outlive the
      // success.
      zrtClearError();
    }
    // The policy may have edited the response, so it is compared with the offer again. Raising a
    // window of 11 to 12, for example, fails the request instead of moving on to the next offer.
    return agreeOnDeflate(offer, response, upgrade_) ||
           kCheck.wrap(kCode, "WebSocket compression policy produced an invalid response");
  }

  const zwsupgradeserverconfig& config_;
  zwsupgrade& upgrade_;
  bool declined_ = false;
};

}  // namespace

void zrtWsUpgradeServerConfigInit(zwsupgradeserverconfig* config) {
  initRecord(Call{kHandshakeErrors, "config-init-websocket-upgrade-server"}, config, {},
             "WebSocket Upgrade server configuration range is invalid");
}

bool zrtWsUpgradeServerConfigValid(const zwsupgradeserverconfig* source) {
  if (!areUsable({source})) return false;
  zwsupgradeserverconfig config = loadUnaligned(source);
  return zrtWsProtocolsValid(config.Protocols) && (config.EnableDeflate || !config.RequireDeflate);
}

bool zrtWsUpgradeRequestCheck(const zhttp1head* request, const zwsupgradeserverconfig* given,
                              zwsupgrade* result) {
  if (given && !zrtWsUpgradeServerConfigValid(given)) {
    return kCheck.refuse("WebSocket Upgrade server configuration is invalid");
  }
  zwsupgradeserverconfig config = given ? loadUnaligned(given) : zwsupgradeserverconfig{};
  UpgradeHead head;
  zwsupgrade upgrade = {};
  // Subprotocols are examined before the head, so a request with a bad list and a wrong method
  // reports the list. With EnableDeflate off the extension fields are not parsed, and even
  // malformed ones pass. The key can be dereferenced at the end because checkHead has required
  // exactly one.
  bool agreed = areUsable({result}) && head.load(request, ZHTTP_REQUEST, result, kCheck) &&
                selectSubprotocol(head, config.Protocols, upgrade.Protocol) && checkHead(head) &&
                (!config.EnableDeflate || DeflateChoice(config, upgrade).make(head)) &&
                zrtWsAccept(*head.only(kKeyField), upgrade.Accept, sizeof upgrade.Accept);
  if (agreed) storeUnaligned(result, upgrade);
  return agreed;
}
