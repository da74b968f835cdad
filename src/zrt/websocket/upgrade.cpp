/*
 * Checks an HTTP/1 head given by a caller, answers questions about its Upgrade and Connection
 * fields, and turns the outcome of a handshake into a stream's config. load() has to succeed
 * before the other questions are asked, because they walk the fields without checking their memory
 * again. Results that come from a caller are copied and checked before use.
 */
#include "zrt/websocket/upgrade.h"

#include "zrt/http_upgrade.h"

namespace zrt::websocket {

bool UpgradeHead::load(const zhttp1head* source, zhttpkind kind, const zwsupgrade* result,
                       const Call& call) {
  if (!areUsable({source})) return call.refuse("WebSocket HTTP/1 Head range is invalid");
  // Copies only the struct. The fields and their texts remain the caller's and must outlive this
  // object.
  static_cast<zhttp1head&>(*this) = loadUnaligned(source);
  Argument array(Fields, FieldCount * sizeof *Fields);
  // The count is tested before `array` is used, since the product above may have wrapped round for
  // a huge one.
  if (Kind != kind || FieldCount > FieldCapacity || FieldCount > SIZE_MAX / sizeof *Fields ||
      !areUsable({array, Method, Target, Reason})) {
    return call.refuse("WebSocket HTTP/1 Head is incomplete or has the wrong kind");
  }
  Argument texts = Argument::views(Fields, FieldCount);
  auto wellFormed = [](const zhttpfield& field) {
    return http::isToken(asText(field.Name)) && http::isFieldValue(asText(field.Value));
  };
  // The texts' ranges must be valid before wellFormed reads them.
  if (!texts.valid() || !std::ranges::all_of(fields(), wellFormed)) {
    return call.fail(ZERR_ARGUMENT, ZWS_HANDSHAKE_ERROR_FIELD,
                     "WebSocket HTTP/1 Head contains an invalid field");
  }
  // The same ranges again, now with `result` as output, so that an overlap gets a message of its
  // own. Writing the result over the head would change what is still being read.
  if (!areUsable({array, Method, Target, Reason}, {result})) {
    return call.refuse("WebSocket Upgrade output overlaps HTTP input");
  }
  return !texts.overlaps(result) || call.refuse("WebSocket Upgrade output overlaps a Header field");
}

size_t UpgradeHead::count(std::string_view name) const {
  return std::ranges::count_if(fields(), [&](auto& field) { return http::hasName(field, name); });
}

// Null when the field is missing and also when it is repeated, so the caller need not choose
// between two values.
const zstrview* UpgradeHead::only(std::string_view name) const {
  return count(name) == 1 ? &zrtHttpFieldGet(Fields, FieldCount, strView(name))->Value : nullptr;
}

// Goes through all items even after a match, as a syntax error further on still means no. An item
// with a version, such as "websocket/13", is counted but doesn't match. So "websocket, h2c" passes
// unless `alone` is set.
bool UpgradeHead::upgradesToWebSocket(bool alone) const {
  size_t items = 0;
  bool found = false;
  zhttpupgradefieldcursor cursor = {};
  zhttpupgradeitem item;
  while (zhttpnext next = zrtHttpUpgradeFieldNext(Fields, FieldCount, &cursor, &item)) {
    if (next == ZHTTP_NEXT_ERROR) return false;
    items++;
    found |= item.Version.Size == 0 && ascii::equalFold(asText(item.Protocol), "websocket");
  }
  return found && (!alone || items == 1);
}

// Compares with ITEM because an error is a nonzero result too.
bool UpgradeHead::connectionUpgrades() const {
  return zrtHttpFieldTokenFind(Fields, FieldCount, strView("Connection"), strView("Upgrade")) ==
         ZHTTP_NEXT_ITEM;
}

// Fills `upgrade` before the check, so after a false its contents must not be used.
bool agreeOnDeflate(const zwsdeflate& offer, const zwsdeflate& response, zwsupgrade& upgrade) {
  upgrade.Deflate = response;
  upgrade.DeflateEnabled = true;
  return zrtWsDeflateResponseCheck(&offer, &response) &&
         zrtWsDeflateResponseWrite(&response, upgrade.Extensions, ZWS_DEFLATE_MAX_SIZE,
                                   &upgrade.ExtensionSize);
}

}  // namespace zrt::websocket

using namespace zrt;
using namespace zrt::websocket;

bool zrtWsUpgradeStreamConfig(zwsstreamconfig* result, zwsrole role, const zwsupgrade* source) {
  constexpr Call kConfigure{kHandshakeErrors, "config-websocket-upgrade-stream"};
  if (!areUsable({source}, {result}) || !isRole(role)) {
    return kConfigure.refuse("WebSocket Upgrade Stream configuration input is invalid");
  }
  zwsupgrade upgrade = loadUnaligned(source);
  // The size is bounded before it serves as an index. The byte it points at has to be the
  // terminating zero.
  if (!isValid(upgrade.Protocol) || !http::allAre(http::kToken, asText(upgrade.Protocol)) ||
      upgrade.ExtensionSize > ZWS_DEFLATE_MAX_SIZE || upgrade.Extensions[upgrade.ExtensionSize]) {
    return kConfigure.refuse("WebSocket Upgrade result is invalid");
  }
  zwsstreamconfig config;
  zrtWsStreamConfigInit(&config);
  config.Role = role;
  // A view, not a copy: the config refers to the same text as the upgrade does.
  config.Protocol = upgrade.Protocol;
  config.DeflateEnabled = upgrade.DeflateEnabled;
  if (upgrade.DeflateEnabled) config.Deflate = upgrade.Deflate;
  // Only the response can be at fault, and that leaves its error.
  if (!zrtWsStreamConfigValid(&config)) {
    return kConfigure.wrap(ZWS_HANDSHAKE_ERROR_ARGUMENT,
                           "WebSocket Upgrade result cannot configure the Stream");
  }
  // Stored last, so a failure leaves the caller's config untouched.
  storeUnaligned(result, config);
  return true;
}
