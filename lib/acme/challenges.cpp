/*
 * Proves control of the ordered domains by way of a DNS provider's callbacks. For each
 * authorization, prepare fetches it, picks a dns-01 challenge it can serve, has the provider add
 * the TXT record and puts that into laid_. Then answer waits for the records, triggers their
 * challenges and polls their authorizations one after another. It handles just what laid_ holds by
 * then, so prepare must have run for the whole order first. The destructor takes the records in
 * laid_ out of the zone again.
 */
#include "acme/challenges.h"

#include "acme/jose.h"
#include "acme/waiting.h"
#include "zrt/core/ascii.h"

namespace zrt::acme {
namespace {

constexpr unsigned kProviderAttempts = 3;
constexpr uint32 kProviderPauseMs = 1000;  // Times the number of the attempt that failed.
constexpr size_t kMaxToken = 467;
// A resolver that is asked too soon remembers for minutes that there is no such name.
constexpr uint32 kSettlingMs = 5000;

// "*.example.com" becomes "example.com", since a wildcard is proven at the name below it. Both may
// stand in one order and then share a record name, with a TXT value each. The result is a view
// into the domain's own text.
std::string_view withoutWildcard(zstrview domain) {
  return asText(domain).substr(asText(domain).starts_with("*.") ? 2 : 0);
}

// A text of the CA's, for a message.
struct Shown {
  // The cut to 199 bytes leaves room for the terminating zero. As a temporary in a call's
  // arguments, the text lasts until that call returns.
  Shown(Json value, cstr otherwise) {
    keep(text, value.text().empty() ? otherwise : value.text().substr(0, sizeof text - 1));
  }
  char text[200];
};

}  // namespace

Challenges::~Challenges() {
  IsolateError quiet;
  for (const Record& record : laid_) {
    if (remove(record)) continue;
    // No caller would hear of it, since the certificate may well have come.
    std::printf("[acme] the TXT record %s \"%s\" stays in the zone, as it can't be removed: %s\n",
                record.name.c_str(), record.value.c_str(), explain(zrtGetError()).c_str());
  }
}

bool Challenges::call(zacmednsaddproc callback, const Record& record) {
  // An error found after a callback has returned false is then its own, not one left by an earlier
  // attempt.
  zrtClearError();
  return callback(&provider_, strView(record.name.view()), strView(record.value.view()));
}

// Also when the issuance has run out of time.
bool Challenges::remove(const Record& record) {
  // Failures 1 and 2 are followed by 1000 and 2000 ms of sleep, and the third returns with its
  // error still set, which the destructor prints. The sleep doesn't take the client, unlike the
  // pause in lay.
  for (unsigned attempt = 1; !call(provider_.Remove, record); attempt++) {
    if (attempt == kProviderAttempts) return false;
    zrtSleep(attempt * kProviderPauseMs);
  }
  return true;
}

bool Challenges::lay(const Record& record) {
  for (unsigned attempt = 1; !call(provider_.Add, record); attempt++) {
    if (attempt == kProviderAttempts) {
      trace("[dbg] dns add failed fqdn=%s err=%d", record.name.c_str(),
            zrtErrorKind(zrtGetError()));
      return false;
    }
    trace("[dns-retry] add attempt=%u fqdn=%s", attempt, record.name.c_str());
    pause(client_, attempt * kProviderPauseMs);
  }
  // An attempt that failed before this one succeeded may have left its error.
  zrtClearError();
  return true;
}

// Whether or not they show in time, the CA gets its chance to see them.
void Challenges::awaitRecords() {
  // With every authorization valid already there is nothing to wait for.
  if (laid_.empty()) return;
  bool waits = (provider_.iCaps & ZACME_DNS_CAP_PROPAGATE) && provider_.Propagate;
  uint32 patience = client_.uPropagateTimeoutMs;
  // One deadline serves all the records together, and the issuance's own may come sooner. The
  // factor is 64 bits wide because the product in microseconds outgrows 32 bits from 4,294,968 ms
  // on, a little over 71 minutes.
  zdeadline deadline = std::min(zrtDeadlineAfter(patience * 1000ull), deadlineOf(client_));
  // A patience of 2000 ms pauses for 2000 ms, one of 60000 ms for 5000.
  if (!waits) pause(client_, std::min(patience, kSettlingMs));
  for (const Record& record : laid_) {
    if (waits) {
      call(provider_.Propagate, record);
    } else {
      awaitRecord(client_, record.name.c_str(), record.value.view(), deadline);
    }
  }
  // What the waiting left behind must not turn up as the cause of a later failure.
  zrtClearError();
}

// Empty for a domain that was not ordered: the CA must not choose where we write.
std::string_view Challenges::orderedDomain(unsigned index, std::string_view identifier) const {
  // An authorization that names no domain is taken to be for the one at the same place in the
  // order, so the index must be within domains_. A name that is given must equal an ordered one
  // but for case and a leading "*.".
  if (identifier.empty()) return withoutWildcard(domains_[index]);
  auto named = [&](zstrview each) { return ascii::equalFold(withoutWildcard(each), identifier); };
  return std::any_of(domains_.begin(), domains_.end(), named) ? identifier : "";
}

bool Challenges::describe(Json challenge, Record& record) const {
  std::string_view token = challenge["token"].text();
  if (!keep(record.challengeUrl, challenge["url"].text()) || !token.data()) {
    trace("[dbg] dns-01 missing url/token");
    return false;
  }
  if (token.size() > kMaxToken) {
    trace("[dbg] keyauthz too long");
    return false;
  }
  // The loop in prepare hands in the same record for each challenge, so a value from one that
  // failed has to go first.
  record.value.clear();
  return appendTxtValue(record.value, client_.AccountKey, token);
}

bool Challenges::prepare(unsigned index, std::string_view authorizationUrl) {
  Record record;
  if (!keep(record.authorizationUrl, authorizationUrl)) {
    return flow::kChallenge.fail(ZERR_PROTOCOL, "acme issue authorization url invalid");
  }
  Response response;
  // The empty payload makes this a POST-as-GET, which just reads. The "{}" in answer is what
  // starts a challenge.
  if (!post(client_, authorizationUrl, "", response)) {
    return flow::kChallenge.wrapAs(ZERR_PROTOCOL, "acme issue authorization fetch failed");
  }
  JsonDocument authorization(response.body.view());
  if (!authorization) {
    return flow::kChallenge.fail(ZERR_PROTOCOL, "acme authz fetch status=%u body=%.150s",
                                 response.status, response.body.c_str());
  }
  Json identifier = authorization["identifier"]["value"], offered = authorization["challenges"];
  trace("[dbg] authz[%u] status=%s ident=%s challenges=%zu", index,
        Shown(authorization["status"], "?").text, Shown(identifier, "?").text, offered.size());
  // Nothing is laid here, so answer passes this authorization by.
  if (authorization["status"].text() == "valid") return true;

  std::string_view domain = orderedDomain(index, identifier.text());
  append(record.name, {"_acme-challenge.", domain});
  // Room is made before the provider is called. Once a record is in the zone, storing it can't
  // fail for want of memory, and the destructor will know of it.
  if (record.name.failed() || !laid_.reserve(laid_.size() + 1)) return false;
  // A domain that was not ordered is empty here, which skips the loop and ends in the failure
  // below. If laying fails for one dns-01 challenge, the next one offered gets its turn.
  for (size_t i = 0; i < offered.size() && !domain.empty(); i++) {
    Json type = offered.at(i)["type"];
    if (type.text() != "dns-01") {
      trace("[dbg] authz[%u] chal[%zu] skip type=%s", index, i, Shown(type, "?").text);
    } else if (describe(offered.at(i), record) && lay(record)) {
      laid_.pushReserved(std::move(record));
      return true;
    }
  }
  return flow::kChallenge.wrapAs(ZERR_PROTOCOL, "acme issue no dns-01 challenge solved");
}

Failed Challenges::failRefused(const Record& record, cstr status) {
  // Fetching the authorization again would overwrite the error of the poll, so that is set aside
  // here and put back below to become the cause.
  ErrorPtr cause(zrtTakeError());
  Response response;
  JsonDocument authorization(
      post(client_, record.authorizationUrl, "", response) ? response.body.view() : "");
  Json reason;
  for (Json challenge : authorization["challenges"]) {
    // The first challenge with a detail wins. If the fetch failed there are none, and the message
    // ends in an empty text.
    if (reason.text().empty()) reason = challenge["error"]["detail"];
  }
  Shown detail(reason, "");
  trace("[dbg] authz not valid: status=%s err=%d %s challenge=%.160s", status,
        zrtErrorKind(cause.get()), cause ? zrtErrorMessage(cause.get()) : "-", detail.text);
  zrtSetError(cause.get());
  return flow::kChallenge.wrapAs(
      ZERR_PROTOCOL, "acme issue authorization status=%.32s challenge=%.180s", status, detail.text);
}

bool Challenges::answer() {
  awaitRecords();
  for (const Record& record : laid_) {
    Response response;
    if (!post(client_, record.challengeUrl, "{}", response)) {
      return flow::kChallenge.wrapAs(ZERR_PROTOCOL, "acme issue challenge trigger failed");
    }
    Settled authorization = poll(client_, record.authorizationUrl);
    // The first refusal ends the issuance, and the challenges after it are not triggered.
    if (!authorization.is("valid")) return failRefused(record, authorization.status);
  }
  return true;
}

}  // namespace zrt::acme
