#include "acme/dns/txt_query.h"

#include "acme/common.h"
#include "acme/dns/txt_message.h"
#include "zacme/zacme_dnstxt.h"
#include "zrt/random.h"
#include "zrt/udp.h"

namespace zrt::acme {
namespace {

constexpr ErrorCode kArgument{"zrt.acme.dns.txt", ZACME_DNS_TXT_ERROR_ARGUMENT};
constexpr ErrorCode kNetwork{"zrt.acme.dns.txt", ZACME_DNS_TXT_ERROR_NETWORK};
constexpr ErrorCode kProtocol{"zrt.acme.dns.txt", ZACME_DNS_TXT_ERROR_PROTOCOL};
constexpr ErrorCode kTimeout{"zrt.acme.dns.txt", ZACME_DNS_TXT_ERROR_TIMEOUT};

constexpr uint16 kDnsPort = 53;
constexpr uint64 kWaitUs = 2'000'000;
constexpr size_t kMaxQuerySize = 512;
constexpr uint16 kMaxAnswerSize = 1232;  // Is never split into fragments, which may get lost.
constexpr size_t kValuesPerAnswer = 24;  // More of ACME's than fit into it.

// Waits for the end, so that an engine may be stopped next.
void closeSocket(znetudp* socket) {
  IsolateError quiet;
  zrtNetUdpAbort(socket);
  zrtNetUdpWait(socket, ZNET_UDP_WAIT_CLOSE, zrtDeadlineAfter(kWaitUs), nullptr);
  zrtNetUdpDestroy(socket);
}

using Packet = Handle<znetudppacket, zrtNetUdpPacketDestroy>;

ByteSpan contentOf(const Packet& packet) {
  return {zrtNetUdpPacketData(packet.get()), zrtNetUdpPacketSize(packet.get())};
}

Packet receive(znetudp* socket) {
  IsolateError quiet;
  return Packet(zrtNetUdpReceiveWait(socket, zrtDeadlineAfter(kWaitUs), nullptr));
}

// Waits twice. After silence it asks again; after a stray datagram the answer may still be coming.
Packet ask(znetudp* socket, ByteSpan question) {
  auto send = [&] {
    return zrtNetUdpSend(socket, question.data(), question.size()) == ZNET_RESULT_OK;
  };
  auto answers = [&](const Packet& packet) {
    return packet && contentOf(packet).size() >= kDnsHeaderSize &&
           loadBig<uint16>(contentOf(packet).data()) == loadBig<uint16>(question.data());
  };
  constexpr cstr kSendFailed = "acme dns txt udp send failed";
  if (!send()) return kNetwork.wrapAs(ZERR_IO, kSendFailed);
  Packet packet = receive(socket);
  if (answers(packet)) return packet;
  bool stray = packet != nullptr;
  if (!stray && !send()) return kNetwork.wrapAs(ZERR_IO, kSendFailed);
  packet = receive(socket);
  if (answers(packet)) return packet;
  if (stray || packet) return kProtocol.fail(ZERR_PROTOCOL, "acme dns txt response id mismatch");
  return kTimeout.fail(ZERR_TIMEOUT, "acme dns txt udp receive timeout");
}

Packet receiveFor(znetengine* engine, const znetaddr& resolver, cstr name, uint16 offeredSize) {
  uint16 id;
  if (!zrtSecureRandom(&id, sizeof id)) {
    return kNetwork.wrapAs(ZERR_INTERNAL, "acme dns txt secure random failed");
  }
  uint8 room[kMaxQuerySize];
  ByteWriter question(room);
  if (!writeTxtQuery(question, id, name, offeredSize)) {
    return kArgument.refuse("acme dns txt query fqdn invalid");
  }
  Handle<znetudp, closeSocket> socket(
      zrtNetUdpConnect(engine, &resolver, 0, nullptr, nullptr, nullptr));
  if (!socket) return kNetwork.wrapAs(ZERR_IO, "acme dns txt udp open failed");
  return ask(socket.get(), question.written());
}

bool query(znetengine* engine, const znetaddr& resolver, cstr name, std::span<TxtValue> values,
           size_t& count) {
  Packet answer = receiveFor(engine, resolver, name, 0);
  if (answer && isTruncated(contentOf(answer))) {
    answer = receiveFor(engine, resolver, name, kMaxAnswerSize);
  }
  return answer && (readTxtAnswer(contentOf(answer), values, count) ||
                    kProtocol.fail(ZERR_PROTOCOL, "acme dns txt response malformed"));
}

}  // namespace

bool resolverSees(znetengine* engine, cstr resolver, cstr name, std::string_view value) {
  IsolateError quiet;
  znetaddr address;
  TxtValue values[kValuesPerAnswer];
  size_t count;
  return zrtNetAddrParseEndpoint(&address, resolver, kDnsPort) &&
         query(engine, address, name, values, count) &&
         std::any_of(values, values + count, [&](cstr seen) { return seen == value; });
}

}  // namespace zrt::acme

using namespace zrt;
using namespace zrt::acme;

bool zacmeDnsTxtInit(zacmednstxt* dns, znetengine* borrowed) {
  if (!dns) return kArgument.refuse("acme dns init requires dns");
  dns->pEngine = borrowed ? borrowed : fetch::startEngine();
  dns->bEngineOwned = dns->pEngine != borrowed;
  return dns->pEngine || kNetwork.wrapAs(ZERR_STATE, "acme dns engine start failed");
}

void zacmeDnsTxtUnit(zacmednstxt* dns) {
  if (!dns) return;
  if (dns->bEngineOwned) fetch::stopEngine(dns->pEngine);
  *dns = {};
}

bool zacmeDnsTxtQuery(zacmednstxt* dns, cstr resolver, uint16 port, cstr name, char values[][256],
                      size_t capacity, size_t* count) {
  if (!dns || !resolver || !name || !values || !capacity || !count) {
    return kArgument.refuse("acme dns txt query requires dns, resolver, fqdn and outputs");
  }
  *count = 0;
  znetaddr address;
  if (!zrtNetAddrParse(&address, resolver, port ? port : kDnsPort)) {
    return kArgument.wrapAs(ZERR_ARGUMENT, "acme dns txt resolver address invalid");
  }
  return query(dns->pEngine, address, name, {values, capacity}, *count);
}
