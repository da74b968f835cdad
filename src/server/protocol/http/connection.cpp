#include "server/protocol/http/connection.h"

#include "server/generation/registry.h"
#include "server/listener/client_log.h"
#include "zrt/http_expect.h"

namespace cvn {

using namespace zrt;

namespace {

// How long a connection that a script has taken over may be silent after the client's end: a minute
// in milliseconds, less what a sweep may be late.
constexpr uint64 kSilenceAfterEnd = 58'000;

}  // namespace

HttpConnection::HttpConnection(Arrival arrival)
    : Connection(std::move(arrival)), visitor_(visitorOf(generation().server, transport())) {
  transport().readInBulk();
}

// The client may still wait for what a script is making, or be gone.
void HttpConnection::inputEnded() {
  inputEnded_ = true;
  if (handedOver_) setIdleTimeout(kSilenceAfterEnd);
}

// One that a script has taken over stays with it.
void HttpConnection::onOutdated() {
  if (!handedOver_) serve();
}

// The script may be about to send more, piece by piece, as the client takes it. Or the process is
// to stop, and a script shows by a lease that it is still at work.
void HttpConnection::dismiss() {
  bool unfinished = transport().queuedBytes() || (stranded() && registry::leases());
  if (!handedOver_ || !unfinished) Connection::dismiss();
}

// The script may be silent, but once it is outdated its timers are gone, and that may well be for
// good. And the client has to take what it is sent.
bool HttpConnection::mayRest() const {
  return handedOver_ && !inputEnded_ && !outdated() && transport().queuedBytes() == 0;
}

void HttpConnection::serve() {
  IsolateError isolated;
  Transport& line = transport();
  while (line.takesSends()) {
    if (line.queuedBytes() != 0) return;  // onDrain() brings us back.
    if (!request_ && outdated()) moveOn();
    if (line.input().Size == 0 || !serveNext()) break;
    if (stranded()) line.close();
  }
  if (handedOver_) return;
  // Where its server is gone, a request that has begun to arrive is still answered, as the last.
  bool atRest = !request_ && line.input().Size == 0;
  if (inputEnded_ || (atRest && stranded())) line.close();
}

// Returns whether a request was answered and the connection is ready for another.
bool HttpConnection::serveNext() {
  Owned<HttpRequest>& spare = desk().spare;
  bool begun = request_ != nullptr;
  if (!begun) request_ = spare ? std::move(spare) : Owned<HttpRequest>(new (onHeap()) HttpRequest);
  if (!request_) {
    transport().close();
    return false;
  }
  Verdict verdict = begun ? awaitBody() : begin();
  if (hasOnlyHead(verdict)) return false;

  Defer recycle([&] { spare = std::move(request_); });
  if (verdict.refuses()) {
    request_->head.Flags &= ~ZHTTP1_KEEP_ALIVE;
    files().sendErrorPage(verdict.status());
    transport().close();
  }
  return verdict.passes() && answer();
}

// Whether what is still awaited is the request's body.
bool HttpConnection::hasOnlyHead(Verdict verdict) const {
  return verdict.waits() && request_->head.Bytes != 0;
}

Verdict HttpConnection::begin() {
  HttpRequest& request = *request_;
  const zhttp1head& head = request.head;
  const HttpService& server = service();
  znetbuf& input = transport().input();
  Verdict verdict = request.readHead(input, server.headLimits);
  if (verdict.waits() && input.Size >= server.inputLimit) {
    return ZHTTP_STATUS_REQUEST_HEADER_FIELDS_TOO_LARGE;
  }
  bool modern = head.Version == ZHTTP_VERSION_1_1;
  // Few responses would say "keep-alive", without which a 1.0 client waits for the end.
  if (!modern || stranded()) request.head.Flags &= ~ZHTTP1_KEEP_ALIVE;
  if (verdict.passes())
    verdict = server.virtualHosts.route(head, modern, request.target, request.host);
  if (verdict.passes() && visitor_ == Visitor::kUnknown) {
    visitor_ = visitorOf(generation().server, transport());
  }
  if (verdict.passes() && !welcomes(generation().server, server.virtualHosts, visitor_, head)) {
    verdict = ZHTTP_STATUS_FORBIDDEN;
  }
  if (verdict.passes()) verdict = request.planBody(server.bodyLimit);
  if (!verdict.passes()) return verdict;

  transport().consume(head.Bytes);
  verdict = awaitBody();
  if (verdict.waits() && modern &&
      zrtHttpExpectFields(head.Fields, head.FieldCount) == ZHTTP_EXPECT_CONTINUE) {
    transport().send("HTTP/1.1 100 Continue\r\n\r\n");
  }
  return verdict;
}

Verdict HttpConnection::awaitBody() {
  const znetbuf& input = transport().input();
  Verdict verdict = request_->checkBody(input);
  if (verdict.waits() && input.Size >= service().inputLimit) return ZHTTP_STATUS_CONTENT_TOO_LARGE;
  return verdict;
}

bool HttpConnection::answer() {
  const HttpRequest& request = *request_;
  const znetbuf& input = transport().input();
  const size_t buffered = input.Size;
  const uint64 sentBefore = transport().wire().sentBytes();
  CVN_RequestResult result = callScript(service().sites[request.host]);

  // The script is to leave the input alone, but what it did take is not dropped twice.
  uint64 taken = buffered - input.Size;
  uint64 dealtWith = result == CVN_TAKEOVER ? request.body.WireBytes : request.bodyBytes();
  if (dealtWith > taken) transport().consume(dealtWith - taken);

  if (result == CVN_TAKEOVER) {
    handOver();
    return false;
  }
  // Some of a long answer has left already.
  bool answered = transport().queuedBytes() || transport().wire().sentBytes() != sentBefore;
  bool keep = conclude(result, answered) && (request.head.Flags & ZHTTP1_KEEP_ALIVE);
  if (!keep) transport().close();
  return keep;
}

// Returns whether the client can tell where the response ends. A file behind what a script has sent
// would be taken for the response to the next request, and may be the one that was refused.
bool HttpConnection::conclude(CVN_RequestResult result, bool answered) {
  const zhttptarget& target = request_->target;
  cstr script = service().sites[request_->host].host->DevFile;
  if (result == CVN_OK) {
    if (!answered && transport().takesSends()) logNoAnswer(script, target.Path);
    return true;
  }
  if (result != CVN_FALLBACK) return false;
  if (answered) {
    logAnswerAndFallback(script, target.Path);
    return false;
  }
  files().serve(target, service().pathLimit);
  return true;
}

CVN_RequestResult HttpConnection::callScript(const Site& site) {
  CVN_RequestProc procedure = site.script ? site.script->entries.RequestProc : nullptr;
  if (!procedure) return CVN_FALLBACK;
  auto [tcp, tls] = transport().stream();
  CVN_HttpReq request{
      tcp, tls, &request_->head, &request_->body, site.host, site.host->Server, &request_->target};
  return site.script->call(procedure, &request);
}

// The record stays until the stream closes, and keeps the script's code loaded.
void HttpConnection::handOver() {
  handedOver_ = true;
  transport().detach();
  if (inputEnded_) setIdleTimeout(kSilenceAfterEnd);
}

StaticFiles HttpConnection::files() const {
  return {transport(), request_->head, service().sites[request_->host], desk().files};
}

}  // namespace cvn
