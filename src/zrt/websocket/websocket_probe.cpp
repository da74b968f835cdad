// websocket_probe PORT [OFFER]: connects to that port and echoes every message, compressed, until
// the peer closes. With an offer of permessage-deflate it is the client, else the server.
#include <cstdio>
#include <cstdlib>
#include <future>
#include <string>

#include "zrt/core/view.h"
#include "zrt/http1_net.h"
#include "zrt/websocket_upgrade.h"

using namespace zrt;

namespace {

// Also tells the role: with null Data the probe is the server. It is set in main before the engine
// starts, and the callbacks only read it.
zstrview offer;
// Kept from sendRequest to checkResponse, since the Accept in the response can be checked only
// against the key that was sent.
char key[ZWS_KEY_CAPACITY];
std::string message;
zwsopcode opcode;
// Carries the result from the close callback to main, which waits for it.
std::promise<bool> clean;

// Leaves at once from whichever thread it runs on. Status 2 sets a failed call apart from 1, an
// unclean close.
void must(bool succeeded) {
  if (succeeded) return;
  std::fprintf(stderr, "%s\n", zrtErrorMessage(zrtGetError()));
  std::_Exit(2);
}

// A message may arrive in several chunks, so it is gathered whole before the reply. The opcode is
// noted at the start so that text is answered as text and binary as binary, and the buffer is
// emptied for the next message.
const zwsstreamevents kEcho = {
    .MessageBegin = [](zwsstream*, const zwsmessageinfo* info,
                       ptr) { opcode = zwsopcode(info->Opcode); },
    .MessageData = [](zwsstream*, zbytesview chunk, ptr) { message += asText(chunk); },
    .MessageEnd =
        [](zwsstream* ws, ptr) {
          must(zrtWsStreamSendCompressed(ws, opcode, bytesView(message)) == ZNET_RESULT_OK);
          message.clear();
        },
    .Close =
        [](zwsstream* ws, const zwsstreamclose* end, ptr) {
          zrtWsStreamDestroy(ws);
          clean.set_value(end->Flags & ZWS_STREAM_CLOSE_CLEAN);
        }};

void sendRequest(znetstream* tcp, ptr) {
  // As the server the probe opens the connection too, but then waits for the peer's request.
  if (!offer.Data) return;
  zhttpfield fields[ZWS_UPGRADE_REQUEST_FIELDS_MAX];
  char text[1000];
  size_t count, size;
  // The order matters: the key must exist before the fields refer to it, and the fields before the
  // head is written from them.
  must(zrtWsKeyGenerate(key, sizeof key) &&
       zrtWsUpgradeRequestFields(strView("peer"), strView(key), {}, offer, fields,
                                 std::size(fields), &count) &&
       zrtHttp1RequestWrite(strView("GET"), strView("/"), ZHTTP_VERSION_1_1, fields, count, text,
                            sizeof text, &size));
  zrtNetStreamSend(tcp, text, size);
}

// Parses the offer text back into a configuration, so the response is held to what was really
// sent. Only the first extension in the text is read.
void checkResponse(const zhttp1head& head, zwsupgrade& agreed) {
  zwsupgradeclientconfig config = {.EnableDeflate = true, .RequireDeflate = true};
  zwsextension extension;
  size_t offset = 0;
  must(zrtWsExtensionNext(offer, &offset, &extension) == ZHTTP_NEXT_ITEM &&
       zrtWsDeflateOfferParse(&extension, &config.Deflate) &&
       zrtWsUpgradeResponseCheck(&head, strView(key), &config, &agreed));
}

void answerRequest(znetstream* tcp, const zhttp1head& head, zwsupgrade& agreed) {
  // Answers with the offer's own parameters, so the client gets what it asked for in place of the
  // default response.
  auto takeAll = [](const zwsdeflate* made, zwsdeflate* response, ptr) {
    *response = *made;
    return true;
  };
  zwsupgradeserverconfig config = {{}, takeAll, nullptr, true, true};
  zhttpfield fields[ZWS_UPGRADE_RESPONSE_FIELDS_MAX];
  char text[1000];
  size_t count, size;
  // The check fills agreed, whose Accept and Extensions go into the response. No protocol is
  // named, as the configuration speaks none.
  must(zrtWsUpgradeRequestCheck(&head, &config, &agreed) &&
       zrtWsUpgradeResponseFields(strView(agreed.Accept), {}, strView(agreed.Extensions), fields,
                                  std::size(fields), &count) &&
       zrtHttp1ResponseWrite(ZHTTP_VERSION_1_1, ZHTTP_STATUS_SWITCHING_PROTOCOLS, {}, fields, count,
                             text, sizeof text, &size));
  zrtNetStreamSend(tcp, text, size);
}

void readHead(znetstream* tcp, znetbuf* input, ptr) {
  zhttpfield fields[20];
  zhttp1head head;
  zrtHttp1HeadInit(&head, fields, std::size(fields));
  auto parse = offer.Data ? zrtHttp1ResponseParseBuffer : zrtHttp1RequestParseBuffer;
  // An incomplete head is left for a later call, which parses it from the start with a fresh
  // record.
  if (parse(input, &head, nullptr, nullptr) == ZHTTP1_MORE) return;
  zwsupgrade agreed;
  zwsstreamconfig config;
  // The server's response is sent in here, before the stream is attached below, so it precedes any
  // WebSocket frame.
  offer.Data ? checkResponse(head, agreed) : answerRequest(tcp, head, agreed);
  // Both roles continue alike from agreed. The head's byte count goes along because frames may
  // already follow the head in the same input.
  must(zrtWsUpgradeStreamConfig(&config, offer.Data ? ZWS_ROLE_CLIENT : ZWS_ROLE_SERVER, &agreed) &&
       zrtWsStreamAttach(tcp, head.Bytes, &config, &kEcho, nullptr));
}

}  // namespace

int main(int count, char** arguments) {
  if (count > 2) offer = strView(arguments[2]);
  znetengineconfig config;
  zrtNetEngineConfigInit(&config);
  // With a single worker, the message and opcode shared by the callbacks need no lock.
  config.Workers = 1;
  znetengine* engine = zrtNetEngineCreate(&config);
  znetaddr address;
  znetstreamevents events = {sendRequest, readHead};
  must(zrtNetEngineStart(engine) &&
       zrtNetAddrParse(&address, "127.0.0.1", std::atoi(arguments[1])) &&
       zrtNetStreamConnect(engine, &address, 0, nullptr, &events, nullptr));
  // Blocks until the close callback reports, then gives 0 for a clean close and 1 otherwise. The
  // process ends without taking the engine down, so no destructor runs beside its worker.
  std::_Exit(clean.get_future().get() ? 0 : 1);
}
