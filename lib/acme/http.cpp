#include "acme/http.h"

#include "zrt/core/ascii.h"
#include "zrt/core/concat.h"

namespace zrt::acme {
namespace {

using fetch::Outcome;

constexpr fetch::Dialect kDialect{.userAgent = "zacme", .accept = "*/*"};
constexpr uint64 kDefaultTimeoutUs = 30'000'000;
constexpr unsigned kAttempts = 3;
constexpr uint32 kRetryPauseMs = 500;  // Times the number of the attempt that failed.
constexpr size_t kMaxExtraFields = 28;

constexpr ErrorCode kArgument{"zrt.acme.http", ZACME_HTTP_ERROR_ARGUMENT};
constexpr ErrorCode kUrl{"zrt.acme.http", ZACME_HTTP_ERROR_URL};
constexpr ErrorCode kConnect{"zrt.acme.http", ZACME_HTTP_ERROR_CONNECT};
constexpr ErrorCode kSend{"zrt.acme.http", ZACME_HTTP_ERROR_SEND};
constexpr ErrorCode kProtocol{"zrt.acme.http", ZACME_HTTP_ERROR_PROTOCOL};

constexpr struct {
  Outcome outcome;
  ErrorCode code;
  zerrkind kind;
  cstr message;
} kFailures[] = {
    {Outcome::kBadUrl, kUrl, ZERR_ARGUMENT, "acme http exchange url is not http(s) absolute"},
    {Outcome::kConnectFailed, kConnect, ZERR_IO, "acme http connect failed"},
    {Outcome::kConnectTimeout, kConnect, ZERR_TIMEOUT, "acme http connect timeout"},
    {Outcome::kSendFailed, kSend, ZERR_IO, "acme http send failed"},
    {Outcome::kNoResponse, kProtocol, ZERR_IO, "acme http connection closed before response"},
    {Outcome::kHeadInvalid, kProtocol, ZERR_PROTOCOL, "acme http response head invalid"},
    {Outcome::kHeadTimeout, kProtocol, ZERR_TIMEOUT, "acme http response head timeout"},
    {Outcome::kHeadTruncated, kProtocol, ZERR_IO, "acme http response head truncated"},
    {Outcome::kBodyPlanFailed, kProtocol, ZERR_PROTOCOL, "acme http response body plan failed"},
    {Outcome::kBodyInvalid, kProtocol, ZERR_PROTOCOL, "acme http response body invalid"},
    {Outcome::kBodyTimeout, kProtocol, ZERR_TIMEOUT, "acme http response body timeout"},
    {Outcome::kBodyTruncated, kProtocol, ZERR_IO, "acme http response body truncated"},
};

bool attempt(zacmehttp& http, const Request& request, Response& response) {
  Outcome outcome = fetch::exchange(fetch::asTransport(http), kDialect, request, response);
  for (const auto& failure : kFailures) {
    if (failure.outcome == outcome) return failure.code.wrapAs(failure.kind, "%s", failure.message);
  }
  return outcome == Outcome::kOk;
}

bool mayPass(zerrkind kind) { return kind == ZERR_IO || kind == ZERR_TIMEOUT; }

// A text with null as its data stays null.
bool copyOut(std::string_view text, str& copy) {
  return !text.data() || (copy = concat({text}).release());
}

bool deliver(Response& response, zacmehttpresponse& out) {
  out.iStatus = response.status;
  out.iBodySize = response.body.size();
  StringBuilder links = linksOf(response);
  return copyOut(response.field("Location"), out.sLocation) &&
         copyOut(response.field("Replay-Nonce"), out.sReplayNonce) &&
         copyOut(response.field("Retry-After"), out.sRetryAfter) &&
         copyOut(response.field("Content-Type"), out.sContentType) &&
         (!response.field("Link").data() || (out.sLink = links.release())) &&
         (out.sBody = response.body.release());
}

}  // namespace

bool exchange(zacmehttp& http, Request request, Response& response) {
  if (request.method == "POST" && !request.body) request.body = "";
  FreshError fresh;
  int urlSize = request.url.size();
  for (unsigned number = 1; !attempt(http, request, response); number++) {
    if (number == kAttempts || !mayPass(zrtErrorKind(zrtGetError())) ||
        zrtCancelRequested(request.cancel) || zrtDeadlineExpired(request.deadline)) {
      return false;
    }
    zrtClearError();
    trace("[http-retry] attempt=%u url=%.*s", number, std::min(urlSize, 80), request.url.data());
    zrtSleep(number * kRetryPauseMs);
  }
  std::string_view type = response.field("Content-Type");
  if (!type.data()) type = "-";
  trace("[ex-dbg] %.*s %.*s -> status=%u bodyLen=%zu ct=%.*s", int(request.method.size()),
        request.method.data(), urlSize, request.url.data(), response.status, response.body.size(),
        int(type.size()), type.data());
  return true;
}

StringBuilder linksOf(const Response& response) {
  StringBuilder links;
  for (const zhttpfield& field : response.fields) {
    if (!ascii::equalFold(asText(field.Name), "Link")) continue;
    append(links, {links.empty() ? "" : ", ", asText(field.Value)});
  }
  return links;
}

}  // namespace zrt::acme

using namespace zrt;
using namespace zrt::acme;

bool zacmeHttpInit(zacmehttp* http, znetengine* borrowed, cstr caPem, uint64 timeoutUs) {
  if (!http) return kArgument.refuse("acme http init requires http");
  return fetch::open(fetch::asTransport(*http), borrowed, caPem,
                     timeoutUs ? timeoutUs : kDefaultTimeoutUs) ||
         kConnect.wrapAs(ZERR_STATE, "acme http init failed");
}

void zacmeHttpUnit(zacmehttp* http) {
  if (http) fetch::close(fetch::asTransport(*http));
}

void zacmeHttpResponseUnit(zacmehttpresponse* response) {
  if (!response) return;
  for (str text : {response->sLocation, response->sReplayNonce, response->sRetryAfter,
                   response->sLink, response->sContentType, response->sBody}) {
    zrtFree(text);
  }
  *response = {};
}

bool zacmeHttpExchange(zacmehttp* http, cstr method, cstr url, cstr contentType, zstrview body,
                       zacmehttpresponse* out) {
  return zacmeHttpExchangeV(http, method, url, contentType, body, nullptr, 0, out);
}

bool zacmeHttpExchangeV(zacmehttp* http, cstr method, cstr url, cstr contentType, zstrview body,
                        const zacmehttpheader* headers, size_t headerCount,
                        zacmehttpresponse* out) {
  if (!http || !method || !url || !out) {
    return kArgument.refuse("acme http exchange requires http, method, url and response");
  }
  *out = {};
  auto orEmpty = [](cstr text) { return std::string_view(text ? text : ""); };
  zhttpfield fields[kMaxExtraFields];
  size_t count = headers ? std::min(headerCount, kMaxExtraFields) : 0;
  for (size_t i = 0; i < count; i++) {
    fields[i] = {strView(orEmpty(headers[i].sName)), strView(orEmpty(headers[i].sValue))};
  }
  Request request{method, url, {fields, count}, orEmpty(contentType)};
  if (body.Data) request.body = asText(body);
  Response response;
  if (exchange(*http, request, response) && deliver(response, *out)) return true;
  zacmeHttpResponseUnit(out);
  return false;
}
