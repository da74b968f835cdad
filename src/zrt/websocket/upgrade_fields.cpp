// The fields that each side of the opening handshake sends.
#include "zrt/http/grammar.h"
#include "zrt/websocket/upgrade.h"

using namespace zrt;
using namespace zrt::websocket;

namespace {

constexpr Call kRequest{kHandshakeErrors, "write-websocket-upgrade-request-fields"};
constexpr Call kResponse{kHandshakeErrors, "write-websocket-upgrade-response-fields"};

constexpr zhttpfield field(std::string_view name, zstrview value) { return {strView(name), value}; }

constexpr zhttpfield kUpgrade = field("Upgrade", strView("websocket"));
constexpr zhttpfield kConnection = field("Connection", strView("Upgrade"));

// Both writers start here, with Host or Accept as first; its content is left to the caller, as the
// two have different rules. Extension text must be a legal field value, because a line break
// inside it would start another field in the head.
bool checkInput(const Call& call, zstrview first, zstrview protocols, zstrview extensions) {
  if (!areUsable({first, extensions}) || !zrtWsProtocolsValid(protocols) ||
      !http::isFieldValue(asText(extensions))) {
    return call.refuse("WebSocket Upgrade field input is invalid");
  }
  size_t count;
  // The count is not used: counting walks the whole list and so serves as the syntax check.
  return zrtWsExtensionCount(extensions, &count) ||
         call.fail(ZERR_VALUE, ZWS_HANDSHAKE_ERROR_EXTENSION,
                   "WebSocket extension field is invalid");
}

// Leaves out the fields without a value.
bool deliver(const Call& call, std::initializer_list<zhttpfield> all, zhttpfield* output,
             size_t capacity, size_t* count) {
  // The product can wrap for a huge capacity. The test on the next line comes first in its
  // condition, so a wrapped size is refused before room is examined.
  Argument room(output, capacity * sizeof *output);
  if (capacity > SIZE_MAX / sizeof *output || !areUsable({}, {room, count})) {
    return call.refuse("WebSocket Upgrade field output is invalid");
  }
  // The fields written are views of the caller's text, so writing them over that text would spoil
  // values still to be read.
  if (!areUsable({Argument::views(all.begin(), all.size())}, {room, count})) {
    return call.refuse("WebSocket Upgrade field output overlaps input text");
  }
  auto present = [](const zhttpfield& each) { return each.Value.Size != 0; };
  size_t needed = std::ranges::count_if(all, present);
  // The count is stored before the capacity is compared, so a caller with too little room still
  // learns the size. A null output asks for the count alone: a response with neither protocol nor
  // extensions needs 3 fields.
  storeUnaligned(count, needed);
  if (!output) return true;
  // This comes before the first write, so a short array is left untouched rather than partly
  // filled.
  if (capacity < needed) {
    return call.fail(ZERR_RANGE, ZWS_HANDSHAKE_ERROR_OUTPUT,
                     "WebSocket Upgrade field capacity is insufficient");
  }
  for (const zhttpfield& each : all) {
    if (present(each)) storeUnaligned(output++, each);
  }
  return true;
}

}  // namespace

// The fields point into host, key, protocols and extensions, so these must stay alive and
// unchanged until the head has been written out.
bool zrtWsUpgradeRequestFields(zstrview host, zstrview key, zstrview protocols, zstrview extensions,
                               zhttpfield* fields, size_t capacity, size_t* count) {
  if (!checkInput(kRequest, host, protocols, extensions)) return false;
  if (!isHost(host) || !zrtWsKeyValid(key)) {
    return kRequest.refuse("WebSocket Host or Key is invalid");
  }
  return deliver(kRequest,
                 {field("Host", host), kUpgrade, kConnection, field(kVersionField, strView("13")),
                  field(kKeyField, key), field(kProtocolField, protocols),
                  field(kExtensionsField, extensions)},
                 fields, capacity, count);
}

bool zrtWsUpgradeResponseFields(zstrview accept, zstrview protocol, zstrview extensions,
                                zhttpfield* fields, size_t capacity, size_t* count) {
  if (!checkInput(kResponse, accept, protocol, extensions)) return false;
  // Accept can be checked only for its form here, as the key that it answers is not passed in. The
  // token test narrows protocol from the list that checkInput allows to one name, since a comma or
  // space is no token character; empty means that none was selected.
  if (accept.Size != ZWS_ACCEPT_SIZE || !http::isFieldValue(asText(accept)) ||
      !http::allAre(http::kToken, asText(protocol))) {
    return kResponse.refuse("WebSocket Accept or selected protocol is invalid");
  }
  return deliver(kResponse,
                 {kUpgrade, kConnection, field(kAcceptField, accept),
                  field(kProtocolField, protocol), field(kExtensionsField, extensions)},
                 fields, capacity, count);
}
