// The built-in transport: the requests of fetch/, with this library's errors.
#include "fetch/exchange.h"
#include "oauth2/errors.h"

namespace zrt::oauth2 {
namespace {

using fetch::Outcome;

// A body may have 1 << 20 bytes, that is 1 MiB.
constexpr fetch::Dialect kDialect{
    .userAgent = "zoauth2", .accept = "application/json", .maxBody = 1 << 20, .ipv6Literals = true};
// Stands in when the caller gives a timeout of 0.
constexpr uint64 kDefaultTimeoutUs = 15 * ZRT_TIME_SECOND;

// Outcomes of different stages may share a message. kOk and kBadUrl are missing because check()
// treats them apart.
constexpr struct {
  Outcome outcome;
  cstr message;
} kFailures[] = {
    {Outcome::kLocalFailure, "http transport send failed"},
    {Outcome::kConnectFailed, "http transport connect failed"},
    {Outcome::kConnectTimeout, "http transport connect failed"},
    {Outcome::kSendFailed, "http transport send failed"},
    {Outcome::kNoResponse, "http transport response head truncated"},
    {Outcome::kHeadInvalid, "http transport response head invalid"},
    {Outcome::kHeadTimeout, "http transport response head timeout"},
    {Outcome::kHeadTruncated, "http transport response head truncated"},
    {Outcome::kBodyPlanFailed, "http transport body plan failed"},
    {Outcome::kBodyInvalid, "http transport response body invalid"},
    {Outcome::kBodyTimeout, "http transport response body timeout"},
    {Outcome::kBodyTruncated, "http transport response body truncated"},
};

bool check(Outcome outcome) {
  // A bad address is the caller's mistake, so it gets an argument error. The failures in the table
  // are network errors that keep the underlying one as their cause.
  if (outcome == Outcome::kBadUrl) {
    return kErrors.fail(ZOAUTH2_ERROR_ARGUMENT, "http transport url is not http(s) absolute");
  }
  for (const auto& failure : kFailures) {
    if (failure.outcome == outcome) return kErrors.wrapAs(ZOAUTH2_ERROR_NETWORK, failure.message);
  }
  return outcome == Outcome::kOk;
}

}  // namespace
}  // namespace zrt::oauth2

using namespace zrt;
using namespace zrt::oauth2;

// The transport is ready only if this returns true. The right side of the || runs just when
// opening has failed.
bool zoauth2HttpZrtInit(zoauth2httpzrt* http, znetengine* borrowed, cstr caPem, uint64 timeoutUs) {
  if (!http) return false;
  return fetch::open(fetch::asTransport(*http), borrowed, caPem,
                     timeoutUs ? timeoutUs : kDefaultTimeoutUs) ||
         kErrors.wrapAs(ZOAUTH2_ERROR_NETWORK, "http transport init failed");
}

zoauth2httpzrt* zoauth2HttpZrtCreate(znetengine* borrowed, cstr caPem, uint64 timeoutUs) {
  Owned<zoauth2httpzrt> http(new (onHeap()) zoauth2httpzrt);
  // A failed allocation gets here as null, which the init refuses. After any failure the handle
  // frees the memory.
  return zoauth2HttpZrtInit(http.get(), borrowed, caPem, timeoutUs) ? http.release() : nullptr;
}

void zoauth2HttpZrtUnit(zoauth2httpzrt* http) {
  if (http) fetch::close(fetch::asTransport(*http));
}

// For what zoauth2HttpZrtCreate returned. A transport in the caller's own memory gets
// zoauth2HttpZrtUnit alone, which doesn't free the record.
void zoauth2HttpZrtDestroy(zoauth2httpzrt* http) {
  zoauth2HttpZrtUnit(http);
  destroy(http);
}

// Fits Config.Http, with a zoauth2httpzrt that has been initialized as the HttpContext.
bool zoauth2HttpZrt(cstr method, cstr url, cstr form, cstr authorization, str* body, int* status,
                    ptr context) {
  if (!context || !method || !url || !body || !status) {
    return kErrors.fail(ZOAUTH2_ERROR_ARGUMENT, "http transport: null argument");
  }
  *body = nullptr;
  // The request only points at this field, so it must live until the exchange is over. Null
  // credentials become an empty value, and then no field is sent.
  zhttpfield credentials{strView("Authorization"), strView(authorization ? authorization : "")};
  fetch::Request request{method, url};
  if (credentials.Value.Size != 0) request.fields = {&credentials, 1};
  if (form) {
    request.contentType = "application/x-www-form-urlencoded";
    request.body = form;
  }
  FreshError onlyOurCauses;
  fetch::Response response;
  auto& http = *static_cast<zoauth2httpzrt*>(context);
  Outcome outcome = fetch::exchange(fetch::asTransport(http), kDialect, request, response);
  *status = response.status;
  // The body is handed over only after the check has passed. Otherwise *body stays null and the
  // response frees what it holds, while *status already tells how far the exchange came.
  return check(outcome) && (*body = response.body.release());
}
