/*
 * Runs whole HTTP heads through the real parser and then through the server's or the client's
 * check, and compares a short string that holds either the agreement or the error message. Each
 * case starts from a valid head without its closing blank line, so that fields can be appended or
 * one piece of text exchanged before outcome closes and parses it. For wrapped errors the expected
 * text is the outermost message. The last test calls the writers directly, for sizes and for input
 * that would break a head.
 */
#include <ctime>

#include "testing/memory_testing.h"
#include "zrt/websocket_upgrade.h"

namespace zrt::test {
namespace {

// From RFC 6455, section 1.3.
const std::string kKey = "dGhlIHNhbXBsZSBub25jZQ==", kAccept = "s3pPLMBiTxaQ9kYGzzhZRbK+xOo=";
const std::string kUpgrade = "Upgrade: websocket\r\nConnection: Upgrade\r\n";
// Built from kUpgrade and kKey while the program starts, so it must stay below them in the file.
const std::string kRequest = "GET / HTTP/1.1\r\nHost: a\r\n" + kUpgrade +
                             "Sec-WebSocket-Version: 13\r\nSec-WebSocket-Key: " + kKey + "\r\n";
const std::string kResponse =
    "HTTP/1.1 101 OK\r\n" + kUpgrade + "Sec-WebSocket-Accept: " + kAccept + "\r\n";

using Cases = std::initializer_list<std::pair<std::string, std::string>>;

// Changes the first match only, and from must occur, or replace throws. Matching is by case:
// "websocket" finds the value of Upgrade and not the Sec-WebSocket names, and ": Upgrade" finds
// the value of Connection.
std::string with(std::string head, const std::string& from, const std::string& to) {
  return head.replace(head.find(from), from.size(), to);
}
std::string protocols(const std::string& list) {
  return "Sec-WebSocket-Protocol: " + list + "\r\n";
}
std::string extensions(const std::string& list) {
  return "Sec-WebSocket-Extensions: " + list + "\r\n";
}

// "protocol|extensions", or the error's message.
std::string outcome(std::string text, auto check) {
  text += "\r\n";
  // The longest request here has 14 fields: 5 in kRequest, 8 with thousands of protocols and 1
  // that repeats a name.
  zhttpfield fields[20];
  zhttp1head head;
  zrtHttp1HeadInit(&head, fields, std::size(fields));
  // A response starts with its version and a request with its method, so the first letters pick
  // the parser.
  auto parse = text.starts_with("HTTP") ? zrtHttp1ResponseParse : zrtHttp1RequestParse;
  EXPECT_EQ(parse(bytesView(text), &head, nullptr, nullptr), ZHTTP1_READY) << text;
  zwsupgrade upgrade;
  if (!check(&head, &upgrade)) return zrtErrorMessage(zrtGetError());
  // Holds for each case that passes, since they all use kKey.
  EXPECT_EQ(upgrade.Accept, kAccept);
  // Protocol is a view of text, which ends with this function, so it is copied into the string
  // returned.
  return std::string(asText(upgrade.Protocol)) + "|" + upgrade.Extensions;
}

void expectOfServer(const zwsupgradeserverconfig& config, Cases cases) {
  ExpectNoLeaks noLeaks;
  auto check = [&](auto head, auto result) {
    return zrtWsUpgradeRequestCheck(head, &config, result);
  };
  // The text shown on failure is cut short, as some requests run to tens of thousands of
  // characters.
  for (auto& [text, result] : cases) EXPECT_EQ(outcome(text, check), result) << text.substr(0, 400);
}

// Deflate is off in this configuration, which is why the unclosed quote in the first case does no
// harm. A Content-Length of 0 passes while 1 fails.
TEST(Upgrade, AServerChecksTheRequest) {
  expectOfServer(
      {strView("a, b")},
      {{with(kRequest, "websocket", "h2c, WebSocket") + extensions("\"unread"), "|"},
       {kRequest + protocols("B, c") + protocols("b , a"), "b|"},
       {kRequest + protocols("c, c"), "WebSocket request protocol field is invalid"},
       {kRequest + protocols("a,"), "WebSocket request protocol field is invalid"},
       {kRequest + protocols("c") + protocols("a,c"), "WebSocket request repeats a protocol"},
       {with(kRequest, "GET", "PUT"), "WebSocket Upgrade method is not GET"},
       {with(kRequest, "1.1", "1.0"), "WebSocket Upgrade requires HTTP/1.1"},
       {with(kRequest, "Host", "Ghost"), "WebSocket Upgrade requires exactly one Host"},
       {with(kRequest, "Host: a", "Host:"), "WebSocket Upgrade Host is invalid"},
       {with(kRequest, "websocket", "websocket/1"),
        "WebSocket Upgrade field is missing or invalid"},
       {with(kRequest, ": Upgrade", ": close"),
        "WebSocket Connection field does not select Upgrade"},
       {with(kRequest, "13", "13, 8"), "WebSocket version is missing, repeated or unsupported"},
       {kRequest + "Sec-WebSocket-Key: " + kKey + "\r\n", "WebSocket key is missing or repeated"},
       {with(kRequest, "Q==", "B=="), "WebSocket key is invalid"},
       {kRequest + "Content-Length: 0\r\n", "|"},
       {kRequest + "Content-Length: 1\r\n", "WebSocket Upgrade request contains HTTP body framing"},
       {kRequest + "Transfer-Encoding: chunked\r\n",
        "WebSocket Upgrade request contains HTTP body framing"}});
}

TEST(Upgrade, AServerTakesTheFirstOfferThatItCan) {
  // Each window size drives one path: 9 is declined, 10 is declined with an error raised, 11 is
  // accepted but answered with 12, which exceeds the offer, and others are accepted unchanged.
  auto policy = [](const zwsdeflate* offer, zwsdeflate* response, ptr) {
    if (offer->ServerMaxWindowBits == 10) zrtSetErrorKind(ZERR_IO);
    if (offer->ServerMaxWindowBits == 11) response->ServerMaxWindowBits = 12;
    return offer->ServerMaxWindowBits != 9 && offer->ServerMaxWindowBits != 10;
  };
  const std::string name = "permessage-deflate", window = name + "; server_max_window_bits=";
  auto offering = [](const std::string& list) { return kRequest + extensions(list); };
  const std::string omitted = "WebSocket request omitted required compression";
  // Compression is required, so the message shows how the offers failed. Windows of 08 and 16 or a
  // repeated parameter are not understood and count as omitted, while 9 is understood and
  // declined. In the third case an unknown parameter and the declined 9 are passed over, and the
  // 12 in the next field wins before the plain offer after it is considered. A quoted "\8" reads
  // as 8.
  expectOfServer(
      {.AcceptDeflate = policy, .EnableDeflate = true, .RequireDeflate = true},
      {{offering("x; a=\"b\",, " + name + "; client_max_window_bits"), "|" + name},
       {offering(window + "\"\\8\";Server_No_Context_Takeover;client_no_context_takeover"),
        "|" + name + "; server_no_context_takeover; server_max_window_bits=8"},
       {offering(name + "; new, " + window + "9") + extensions(window + "12, " + name),
        "|" + window + "12"},
       {offering(window + "08, " + window + "16, " + window + "8; server_max_window_bits=8"),
        omitted},
       {offering(name + "; server_max_window_bits, " + name + "; server_no_context_takeover=1"),
        omitted},
       {offering(window + "9"), "WebSocket compression policy declined a required offer"},
       {offering(window + "10"), "WebSocket permessage-deflate policy failed"},
       {offering(window + "11"), "WebSocket compression policy produced an invalid response"},
       {offering(name + ", x;"), "WebSocket extension offer is invalid"},
       {offering("x; a=\"b, c\""), "WebSocket extension offer is invalid"},
       {offering(","), "WebSocket extension offer is invalid"}});
}

// Comparing each name with each would take minutes.
TEST(Upgrade, ThousandsOfSubprotocolsAreCheckedAtOnce) {
  const std::string digits = "0123456789abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ";
  std::string request = kRequest, list;
  for (int i = 0; i < 16000; i++) {
    // Writes i in base 62 with the lowest digit first. Three digits give 238328 names, so the
    // 16000 used are all different.
    list += {digits[i % 62], digits[i / 62 % 62], digits[i / 62 / 62], ','};
    // Closes a field after each 2000 names, which makes 8 fields. The comma at the end has to go,
    // as a list ending in one is invalid.
    if (i % 2000 != 1999) continue;
    list.pop_back();
    request += protocols(std::exchange(list, ""));
  }
  std::clock_t start = std::clock();
  // "3a4" is 3 + 10 * 62 + 4 * 3844 = 15999, the very last name, so the match is found only at the
  // end. "000" is the first, and its repeat stands in a field of its own after all the others.
  expectOfServer(
      {strView("3a4")},
      {{request, "3a4|"}, {request + protocols("000"), "WebSocket request repeats a protocol"}});
  // Measures processor time rather than elapsed time, so a busy machine matters less.
  EXPECT_LT(std::clock() - start, 10 * CLOCKS_PER_SEC);
}

// The offer limits the server's window to 10 and says nothing of the client's, so an answer that
// sets client_max_window_bits is refused even beside a good server window.
TEST(Upgrade, AClientAcceptsOnlyWhatItOffered) {
  zwsupgradeclientconfig config = {strView("a, b"), {ZWS_DEFLATE_SERVER_MAX_WINDOW, 10, 15}, true};
  auto check = [&](auto head, auto result) {
    return zrtWsUpgradeResponseCheck(head, strView(kKey), &config, result);
  };
  const std::string window = "permessage-deflate; server_max_window_bits=";
  const std::string bad = "WebSocket extension response is invalid";
  for (auto& [text, result] :
       Cases{{kResponse, "|"},
             {kResponse + protocols("b") + extensions(window + "9"), "b|" + window + "9"},
             {with(kResponse, "101", "200"), "WebSocket response status is not 101"},
             {with(kResponse, "websocket", "websocket, h2c"),
              "WebSocket response Upgrade field is not exactly websocket"},
             {with(kResponse, "s3p", "S3p"), "WebSocket response Accept is invalid"},
             {kResponse + protocols("a, b"), "WebSocket response selected an unoffered protocol"},
             {kResponse + protocols("a") + protocols("a"),
              "WebSocket response repeats the selected protocol"},
             {kResponse + extensions(window + "11"), bad},
             {kResponse + extensions("permessage-deflate"), bad},
             {kResponse + extensions(window + "9; client_max_window_bits=9"), bad},
             {kResponse + extensions(window + "9, " + window + "9"), bad},
             {kResponse + extensions("x"), bad}}) {
    EXPECT_EQ(outcome(text, check), result) << text;
  }
  // The lambda holds config by reference, so the same check now runs without an offer, and an
  // answer that passed above is refused.
  config.EnableDeflate = false;
  EXPECT_EQ(outcome(kResponse + extensions(window + "9"), check),
            "WebSocket response selected an unoffered extension");
}

TEST(Upgrade, WritersTellTheirSizeAndRefuseWhatWouldBreakAHead) {
  char text[ZWS_DEFLATE_MAX_SIZE], key[ZWS_KEY_CAPACITY];
  size_t size;
  zwsdeflate all = {0x0F, 10, 11};
  // The offer fills the buffer to its last byte, so the writer must succeed without room for a
  // terminator.
  EXPECT_TRUE(zrtWsDeflateOfferWrite(&all, text, sizeof text, &size) && size == sizeof text);
  EXPECT_TRUE(zrtWsExtensionWrite(strView("x"), strView("a=1"), text, sizeof text, &size));
  EXPECT_EQ(std::string(text, size), "x; a=1");

  ASSERT_TRUE(zrtWsKeyGenerate(key, sizeof key));
  zhttpfield fields[4];
  auto request = [&](const char* host, const char* extensions) {
    return zrtWsUpgradeRequestFields(strView(host), strView(key), {}, strView(extensions), fields,
                                     std::size(fields), &size);
  };
  // With protocols empty the request needs Host, Upgrade, Connection, version, key and extensions.
  // That is 6 fields for an array of 4, and the count must be told despite the failure.
  EXPECT_FAILS(request("a", "x"), ZERR_RANGE);
  EXPECT_EQ(size, 6u);
  // A line break in the host or in the extensions would add a field named b to the head.
  EXPECT_FAILS(request("a\r\nb: c", ""), ZERR_ARGUMENT);
  EXPECT_FAILS(request("a", "x\r\nb: c"), ZERR_ARGUMENT);
}

}  // namespace
}  // namespace zrt::test
