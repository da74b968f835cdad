// Whatever request a server accepts, its response must pass with a client that made the same
// offers, and both must agree. The input is the request's fields, and is tried as a response's too.
#include <string>

#include "testing/fuzz.h"
#include "zrt/core/error.h"
#include "zrt/core/view.h"
#include "zrt/websocket_upgrade.h"

using namespace zrt;

namespace {

using test::require;

// The Accept value in the response text below belongs to this key, so a change to one needs a
// change to the other.
constexpr zstrview kKey = strView("dGhlIHNhbXBsZSBub25jZQ=="), kSpoken = strView("a, chat");

// Builds the response head directly from the writer's fields, without a trip through text.
// EnableDeflate follows the server's decision, so when the server agreed on no compression the
// client also proves that the response carries no extension field.
void checkAgreement(const zwsupgrade& server, const zwsdeflate& offer) {
  zhttpfield fields[ZWS_UPGRADE_RESPONSE_FIELDS_MAX];
  zhttp1head head;
  zrtHttp1HeadInit(&head, fields, std::size(fields));
  head.Kind = ZHTTP_RESPONSE, head.Version = ZHTTP_VERSION_1_1, head.Status = 101;
  require(zrtWsUpgradeResponseFields(strView(server.Accept), server.Protocol,
                                     strView(server.Extensions), fields, std::size(fields),
                                     &head.FieldCount));
  zwsupgradeclientconfig config = {kSpoken, offer, server.DeflateEnabled};
  zwsupgrade client;
  zwsstreamconfig stream;
  require(zrtWsUpgradeResponseCheck(&head, kKey, &config, &client));
  require(asText(client.Protocol) == asText(server.Protocol));
  require(std::string_view(client.Extensions) == server.Extensions);
  require(zrtWsUpgradeStreamConfig(&stream, ZWS_ROLE_CLIENT, &client));
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8* data, size_t size) {
  IsolateError isolated;
  // The head's fixed parts are supplied, so the input can spend its bytes on protocols, extensions
  // and stray fields instead of having to hit on a valid key or Accept.
  std::string rest =
      "Upgrade: websocket\r\nConnection: Upgrade\r\n" + std::string(data, data + size) + "\r\n\r\n";
  std::string request =
      "GET / HTTP/1.1\r\nHost: a\r\nSec-WebSocket-Version: 13\r\n"
      "Sec-WebSocket-Key: " +
      std::string(asText(kKey)) + "\r\n" + rest;
  std::string response =
      "HTTP/1.1 101 OK\r\n"
      "Sec-WebSocket-Accept: s3pPLMBiTxaQ9kYGzzhZRbK+xOo=\r\n" +
      rest;
  zhttpfield fields[48];
  zhttp1head head;
  zrtHttp1HeadInit(&head, fields, std::size(fields));
  zwsupgrade upgrade;
  zwsdeflate offer = {ZWS_DEFLATE_CLIENT_MAX_WINDOW, 15, 12};

  zwsupgradeclientconfig client = {kSpoken, offer, true};
  // The response goes first because it needs the offer as set above, which the server's policy
  // later overwrites. What the client accepted is then written out again and must pass a second
  // time.
  if (zrtHttp1ResponseParse(bytesView(response), &head, nullptr, nullptr) == ZHTTP1_READY &&
      zrtWsUpgradeResponseCheck(&head, kKey, &client, &upgrade)) {
    checkAgreement(upgrade, offer);
  }
  // Records each offer put to the policy. The server asks no more once an offer is taken, so the
  // last one kept is the one agreed on, which checkAgreement needs. Refusing a window of 9 sends
  // some inputs on to a later offer.
  auto note = [](const zwsdeflate* made, zwsdeflate*, ptr kept) {
    *static_cast<zwsdeflate*>(kept) = *made;
    return made->ServerMaxWindowBits != 9;
  };
  zwsupgradeserverconfig server = {kSpoken, note, &offer, true};
  if (zrtHttp1RequestParse(bytesView(request), &head, nullptr, nullptr) == ZHTTP1_READY &&
      zrtWsUpgradeRequestCheck(&head, &server, &upgrade)) {
    checkAgreement(upgrade, offer);
  }
  return 0;
}
