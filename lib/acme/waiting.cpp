#include "acme/waiting.h"

#include <charconv>

#include "acme/dns/txt_query.h"
#include "zrt/async/future.h"

namespace zrt::acme {
namespace {

constexpr int kMaxPolls = 180;
constexpr uint64 kPropagationPauseMs = 2000;

// The CA's wish counts only if it is modest.
uint32 pauseAfter(const Response& response) {
  std::string_view wish = response.field("Retry-After");
  if (wish.empty()) return 500;
  uint32 seconds = 0;
  std::from_chars(wish.begin(), wish.end(), seconds);
  return (seconds >= 1 && seconds <= 5 ? seconds : 1) * 1000;
}

bool settles(const Response& response, Settled& settled) {
  JsonDocument object(response.body.view());
  if (!*settled.finalizeUrl) keep(settled.finalizeUrl, object["finalize"].text());
  std::string_view status = object["status"].text();
  if (status == "pending" || status == "processing" || !keep(settled.status, status)) return false;
  if (status == "valid") return true;
  trace("[dbg] terminal=%s body=%.1400s", settled.status, response.body.c_str());
  // Here an order says why there will be no certificate.
  if (std::string_view reason = object["error"]["detail"].text(); !reason.empty()) {
    flow::kProtocol.fail(ZERR_PROTOCOL, "%.*s", int(reason.size()), reason.data());
  }
  return true;
}

}  // namespace

void pause(const zacmeclient& client, uint64 milliseconds) {
  async::FuturePair never;
  if (!never.create()) return;
  zdeadline end = std::min(zrtDeadlineAfter(milliseconds * 1000), deadlineOf(client));
  zrtFutureWaitUntilCancel(never.future.get(), end, client.pCancel);
}

void awaitRecord(const zacmeclient& client, cstr name, std::string_view value, zdeadline deadline) {
  size_t count = std::min<size_t>(client.iPropagateResolverCount, ZACME_FLOW_RESOLVER_MAX);
  while (!isOver(client, deadline)) {
    for (size_t i = 0; i < count && !isOver(client, deadline); i++) {
      if (resolverSees(client.Http.pEngine, client.sPropagateResolvers[i], name, value)) return;
    }
    pause(client, std::min(kPropagationPauseMs, zrtDeadlineRemaining(deadline) / 1000));
  }
  trace("[dbg] propagate confirm timeout fqdn=%s", name);
}

Settled poll(zacmeclient& client, std::string_view url) {
  Settled settled;
  for (int polls = 0; polls < kMaxPolls; polls++) {
    Response response;
    if (!post(client, url, "", response) || settles(response, settled)) return settled;
    if (!response.successful()) {
      trace("[dbg] poll resp status=%u body=%.160s", response.status, response.body.c_str());
      quote(response);
      return flow::kProtocol
          .wrapAs(ZERR_PROTOCOL, "acme flow poll error status=%u body=%.180s", response.status,
                  response.body.c_str())
          .as(settled);
    }
    pause(client, pauseAfter(response));
  }
  return flow::kProtocol.fail(ZERR_TIMEOUT, "acme flow status poll exhausted").as(settled);
}

}  // namespace zrt::acme
