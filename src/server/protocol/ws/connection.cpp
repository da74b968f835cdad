/*
 * Carries a connection from raw bytes through the upgrade to whole messages. Until the upgrade,
 * onInput() parses the request head, picks the host's script, attaches a stream and answers 101,
 * or refuses with a status and closes. From then on the stream's events drive the work: gather()
 * collects chunks in message_, deliver() passes the finished message on, and report() tells of the
 * end. script_ is set before the stream is attached, since tell() uses it unchecked.
 */
#include "server/protocol/ws/connection.h"

#include "server/protocol/http/request.h"
#include "zrt/core/view.h"
#include "zrt/http1_net.h"
#include "zrt/websocket/stream.h"

namespace cvn {
namespace {

using namespace zrt;

constexpr zhttp1limits kHeadLimits{65536, 8192, 8192, HttpRequest::kMaxFields};
constexpr zhttpfield kNoBody[] = {{strView("Content-Length"), strView("0")}};

// A larger buffer is given back after its message.
constexpr size_t kKeptBuffer = 256 << 10;

WsConnection& of(ptr self) { return *static_cast<WsConnection*>(self); }

}  // namespace

// ---- The handshake ----

void WsConnection::onInput() {
  IsolateError isolated;
  // The fields live on this stack, so an unfinished head leaves nothing behind and is parsed again
  // from the start when more input comes.
  zhttpfield fields[kHeadLimits.MaxFields];
  zhttp1head head;
  zrtHttp1HeadInit(&head, fields, std::size(fields));
  Verdict verdict = upgrade(head);
  if (verdict.refuses()) {
    bool old = head.Version == ZHTTP_VERSION_1_0;
    respond(old ? ZHTTP_VERSION_1_0 : ZHTTP_VERSION_1_1, verdict.status(), kNoBody);
    transport().close();
  }
}

Verdict WsConnection::readHead(zhttp1head& head) {
  znetbuf& input = transport().input();
  zhttp1errorinfo error{};
  zhttp1status status = zrtHttp1RequestParseBuffer(&input, &head, &kHeadLimits, &error);
  if (status == ZHTTP1_READY) return Verdict::pass();
  if (status != ZHTTP1_MORE) return Verdict::of(error.Code);
  // A head that is still unfinished in a full buffer can never be completed, so waiting for more
  // would be in vain.
  if (input.Size >= service().inputLimit) return ZHTTP_STATUS_REQUEST_HEADER_FIELDS_TOO_LARGE;
  return Verdict::wait();
}

Verdict WsConnection::upgrade(zhttp1head& head) {
  if (Verdict verdict = readHead(head); !verdict.passes()) return verdict;
  zwsupgradeserverconfig wanted = {service().protocols};
  zwsupgrade agreed;
  if (!zrtWsUpgradeRequestCheck(&head, &wanted, &agreed) ||
      (wanted.Protocols.Size && !agreed.Protocol.Size)) {
    return ZHTTP_STATUS_BAD_REQUEST;
  }
  zhttptarget target;
  uint32 host;
  Verdict verdict = service().virtualHosts.route(head, true, target, host);
  if (!verdict.passes()) return verdict;
  // Never null: route() passes only with an enabled host, and retainScripts() keeps a script for
  // each of those.
  script_ = service().scripts[host].get();
  if (!attach(agreed, head.Bytes)) return ZHTTP_STATUS_INTERNAL_SERVER_ERROR;

  // The head is gone now, and with it the text that `agreed` borrowed.
  zhttpfield fields[ZWS_UPGRADE_RESPONSE_FIELDS_MAX];
  size_t count;
  if (zrtWsUpgradeResponseFields(strView(agreed.Accept), zrtWsStreamProtocol(stream_.get()), {},
                                 fields, std::size(fields), &count) &&
      respond(ZHTTP_VERSION_1_1, ZHTTP_STATUS_SWITCHING_PROTOCOLS, {fields, count})) {
    // Set before the script is told, so that a Close raised from within WsOpen would still be
    // reported to it.
    opened_ = true;
    tell(&EntryPoints::WsOpen);
  } else {
    // opened_ is still false here, so report() stays silent about a connection that the script
    // never saw.
    zrtWsStreamAbort(stream_.get());
  }
  return Verdict::pass();
}

bool WsConnection::attach(const zwsupgrade& agreed, size_t headSize) {
  zwsstreamconfig config;
  if (!zrtWsUpgradeStreamConfig(&config, ZWS_ROLE_SERVER, &agreed)) return false;
  // What the script sends is held to it, too, so a lower limit is ours to keep (gather).
  config.MessageLimit = std::max<size_t>(service().messageLimit, config.MessageLimit);
  // Most clients send a message of any size as one frame.
  config.FrameLimit = std::min(config.MessageLimit, ZWS_FRAME_PAYLOAD_MAX);
  config.CloseTimeout = kTakingTime * 1000;
  transport().detach();
  auto [tcp, tls] = transport().stream();
  stream_.reset(tcp ? zrtWsStreamAttach(tcp, headSize, &config, &kEvents, this)
                    : zrtWsStreamAttachTls(tls, headSize, &config, &kEvents, this));
  if (!stream_) return false;
  // The reference that the stream has taken over.
  if (tcp) {
    zrtNetStreamRef(tcp);
  } else {
    zrtTlsStreamRef(tls);
  }
  transport().readInBulk();
  return true;
}

bool WsConnection::respond(zhttpversion version, uint16 status,
                           std::span<const zhttpfield> fields) {
  auto write = [&](void* output, size_t capacity, size_t* size) {
    return zrtHttp1ResponseWrite(version, status, zrtHttpStatusText(status), fields.data(),
                                 fields.size(), output, capacity, size);
  };
  size_t size;
  // The first pass has no output and yields only the size; the second writes into the room
  // reserved for it.
  uint8* room = write(nullptr, 0, &size) ? transport().reserve(size) : nullptr;
  if (room) transport().commit(write(room, size, &size) ? size : 0);
  return room;
}

// The Close goes behind all that the script has sent.
void WsConnection::dismiss() {
  if (!stream_) return Connection::dismiss();
  zrtWsStreamClose(stream_.get(), ZWS_CLOSE_GOING_AWAY, {});
}

void WsConnection::dropIfSatisfied() {
  bool told = stream_ && stream_->state() != ZWS_STREAM_OPEN;
  if (told && stream_->backlog() == 0) transport().close();
  Connection::dropIfSatisfied();
}

// ---- Messages ----

const zwsstreamevents WsConnection::kEvents = {
    .MessageBegin = [](zwsstream*, const zwsmessageinfo* info,
                       ptr self) { of(self).isText_ = info->Opcode == ZWS_OPCODE_TEXT; },
    .MessageData = [](zwsstream*, zbytesview chunk, ptr self) { of(self).gather(chunk); },
    .MessageEnd = [](zwsstream*, ptr self) { of(self).deliver(); },
    .Ping = [](zwsstream*, zbytesview data,
               ptr self) { of(self).tell(&EntryPoints::WsPing, data); },
    .Pong = [](zwsstream*, zbytesview data,
               ptr self) { of(self).tell(&EntryPoints::WsPong, data); },
    .Close = [](zwsstream*, const zwsstreamclose* end, ptr self) { of(self).report(*end); }};

void WsConnection::gather(zbytesview chunk) {
  if (refused_) return;
  // message_ never outgrows the limit, so the subtraction can't wrap. With a limit of 100 and 60
  // bytes held, a chunk of 40 fits, while one of 41 ends the connection.
  bool allowed = chunk.Size <= service().messageLimit - message_.size();
  if (allowed && message_.append(asSpan(chunk))) return;
  // From now on further chunks and the message's end are ignored, so the script never gets a
  // truncated message.
  refused_ = true;
  allowed ? zrtWsStreamClose(stream_.get(), ZWS_CLOSE_INTERNAL, strView("oom"))
          : zrtWsStreamClose(stream_.get(), ZWS_CLOSE_TOO_BIG, strView("message too big"));
}

void WsConnection::deliver() {
  if (refused_) return;
  zbytesview message = bytesView(message_);
  isText_ ? tell(&EntryPoints::WsText, strView(asText(message)))
          : tell(&EntryPoints::WsBinary, message);
  message_.clear();
  // One message of 1 MiB would otherwise hold that memory while the connection idles; a capacity
  // of up to 262144 bytes is kept for the next.
  if (message_.capacity() > kKeptBuffer) message_ = {};
}

void WsConnection::report(const zwsstreamclose& end) {
  if (!opened_) return;
  // The client's code wins; without one, which reads as 0, the script gets the code of this side.
  tell(&EntryPoints::WsClose, end.RemoteCode ? end.RemoteCode : end.LocalCode, end.Reason);
}

}  // namespace cvn
