#include "server/protocol/http/connection.h"

#include "zrt/http_expect.h"

namespace cvn {

using namespace zrt;

constexpr uint16 kWait = HttpRequest::kWait;

HttpConnection::HttpConnection(znetstream* stream, Use use, HttpService& service)
    : Connection(stream, std::move(use), service.idleTimeout), service_(service) {
  stream->setEvents({.Read = [](znetstream* stream, znetbuf*, ptr) { of(stream).serve(); },
                     .End =
                         [](znetstream* stream, ptr) {
                           of(stream).inputEnded_ = true;
                           of(stream).serve();
                         },
                     .Drain = [](znetstream* stream, ptr) { of(stream).serve(); }});
  stream->readInBulk();
}

void HttpConnection::serve() {
  IsolateError isolated;
  while (stream().takesSends() && stream().input().Size != 0) {
    if (stream().queuedBytes() != 0) return noteActivity();  // Drain brings us back.
    if (!serveNext()) break;
  }
  noteActivity();
  if (inputEnded_) zrtNetStreamClose(&stream());
}

// Returns whether a request was answered and the connection is ready for another.
bool HttpConnection::serveNext() {
  Owned<HttpRequest>& spare = service_.spareRequest(stream().worker()->index);
  uint16 status;
  if (request_) {
    status = awaitBody();
  } else {
    request_ = spare ? std::move(spare) : Owned<HttpRequest>(new (onHeap()) HttpRequest);
    if (!request_) return !zrtNetStreamClose(&stream());
    status = begin();
  }
  if (status == kWait && request_->head.Bytes != 0) return false;

  Defer recycle([&] { spare = std::move(request_); });
  if (status == 0) return answer();
  if (status != kWait) {
    files().sendErrorPage(status);
    zrtNetStreamClose(&stream());
  }
  return false;
}

uint16 HttpConnection::begin() {
  HttpRequest& request = *request_;
  const zhttp1head& head = request.head;
  uint16 status = request.readHead(stream().input(), service_.headLimits);
  if (status == kWait && stream().input().Size >= service_.inputLimit) {
    return ZHTTP_STATUS_REQUEST_HEADER_FIELDS_TOO_LARGE;
  }
  if (status != 0) return status;

  bool modern = head.Version == ZHTTP_VERSION_1_1;
  VirtualHosts::Route route = service_.virtualHosts.route(head, modern, request.target);
  request.host = route.host;
  if (route.status != 0) return route.status;
  if ((status = request.planBody(service_.bodyLimit))) return status;

  stream().consume(head.Bytes);
  status = awaitBody();
  if (status == kWait && modern &&
      zrtHttpExpectFields(head.Fields, head.FieldCount) == ZHTTP_EXPECT_CONTINUE) {
    constexpr std::string_view kContinue = "HTTP/1.1 100 Continue\r\n\r\n";
    zrtNetStreamSend(&stream(), kContinue.data(), kContinue.size());
  }
  return status;
}

uint16 HttpConnection::awaitBody() {
  const znetbuf& input = stream().input();
  uint16 status = request_->checkBody(input);
  return status == kWait && input.Size >= service_.inputLimit
             ? uint16{ZHTTP_STATUS_CONTENT_TOO_LARGE}
             : status;
}

bool HttpConnection::answer() {
  const HttpRequest& request = *request_;
  const size_t buffered = stream().input().Size;
  CVN_RequestResult result = callScript(service_.sites[request.host]);

  // The script is to leave the input alone, but what it did take is not dropped twice.
  uint64 taken = buffered - stream().input().Size;
  uint64 dealtWith = result == CVN_TAKEOVER ? request.body.WireBytes : request.bodyBytes();
  if (dealtWith > taken) stream().consume(dealtWith - taken);

  bool keep = request.head.Flags & ZHTTP1_KEEP_ALIVE;
  switch (result) {
    case CVN_TAKEOVER:
      handOver();
      return false;
    case CVN_FALLBACK:
      files().serve(request.target, service_.pathLimit);
      // Our responses don't say "keep-alive", so a 1.0 client expects the end.
      keep &= request.head.Version == ZHTTP_VERSION_1_1;
      break;
    default:
      keep &= result == CVN_OK;
  }
  if (!keep) zrtNetStreamClose(&stream());
  return keep;
}

CVN_RequestResult HttpConnection::callScript(const Site& site) {
  CVN_RequestProc procedure = site.script ? site.script->entries.RequestProc : nullptr;
  if (!procedure) return CVN_FALLBACK;
  CVN_HttpReq request{.tcp = &stream(),
                      .head = &request_->head,
                      .body = &request_->body,
                      .host = site.host,
                      .server = site.host->Server};
  return site.script->call(procedure, &request);
}

// The record stays until the stream closes, and keeps the script's code loaded.
void HttpConnection::handOver() {
  ignoreIdleness();
  stream().setEvents({.End = [](znetstream* stream, ptr) { zrtNetStreamClose(stream); }});
}

StaticFiles HttpConnection::files() const {
  return {stream(), request_->head, service_.sites[request_->host], service_.secrets};
}

}  // namespace cvn
