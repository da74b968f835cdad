// Cloudflare: JSON over REST with a bearer token. Each TXT value is a record with an id of its own.
#include "acme/dns/service.h"
#include "acme/dns/signing.h"
#include "zrt/core/concat.h"

namespace zrt::acme {
namespace {

constexpr cstr kDefaultEndpoint = "api.cloudflare.com";

StringBuilder recordsOf(const DnsRecord& record) {
  return pathWith("/client/v4/zones/", record.zoneId, "/dns_records");
}

// The ids tie the steps together: findZone yields that of the zone, which stands in the path of
// every record request, and lay yields that of the record, without which erase can't name what to
// delete.
class Cloudflare : public DnsService {
  Lookup findZone(const DnsRecord& record, StringBuilder& zoneId) override {
    Response response;
    if (!call("GET", pathWith("/client/v4/zones?name=", record.zone, "&per_page=5"), std::nullopt,
              response)) {
      // A request that failed doesn't show that the zone is missing, so this is not kAbsent.
      return Lookup::kFailed;
    }
    JsonDocument answer(response.body.view());
    if (!answer) {
      return kDnsProtocol.fail(ZERR_PROTOCOL, "acme dns_cf zones response invalid")
          .as(Lookup::kFailed);
    }
    for (Json zone : answer["result"]) {
      // Only the exact name counts, and an entry without an id is of no use, since the later paths
      // are built from it.
      if (zone["name"].text() != record.zone || zone["id"].text().empty()) continue;
      zoneId.append(zone["id"].text());
      return Lookup::kFound;
    }
    // The service answered and has no such zone under this token, so the name is absent rather
    // than the lookup failed.
    return Lookup::kAbsent;
  }

  bool lay(const DnsRecord& record, StringBuilder& recordId) override {
    StringBuilder body;
    body.append(R"({"type":"TXT","name":)");
    appendJsonString(body, record.name);
    body.append(R"(,"content":)");
    appendJsonString(body, record.value);
    // The time to live is in seconds. A short one lets resolvers drop an old value soon when a
    // name is proven again.
    body.append(R"(,"ttl":60})");
    Response response;
    if (body.failed() || !call("POST", recordsOf(record), body.view(), response)) return false;
    recordId.append(JsonDocument(response.body.view())["result"]["id"].text());
    return true;
  }

  bool erase(const DnsRecord& record, std::string_view recordId) override {
    // Without an id the path would end in "/dns_records/" and name no record.
    if (recordId.empty()) return false;
    StringBuilder path = recordsOf(record);
    path.append('/');
    appendPercentEncoded(path, recordId);
    Response response;
    // A record that is gone already counts as erased. So a repeated attempt succeeds when the
    // first one did its work but its answer was lost.
    return call("DELETE", path, std::nullopt, response) || response.status == 404;
  }

  Failed explain(const Response& response) const override {
    JsonDocument answer(response.body.view());
    Json error = answer["errors"].at(0), detail = error["error_chain"].at(0);
    // The first entry of the chain, if there is one, replaces the error around it, both code and
    // message.
    if (detail) error = detail;
    StringBuilder code;
    // An error without a number leaves the code empty.
    if (auto number = error["code"].integer()) code.appendFormat("%ld", *number);
    return failRefused(response, code.view(), error["message"].text());
  }

  bool call(std::string_view method, const StringBuilder& target,
            std::optional<std::string_view> body, Response& response) {
    // The header contains the token, hence the owner for secrets. It has to outlive send, because
    // the field just below points into it.
    SecretText authorization(concat({"Bearer ", secret()}).release());
    // A path that ran out of memory while being built is caught here, so the callers hand theirs
    // over unchecked.
    if (!authorization || target.failed()) return false;
    zhttpfield fields[] = {header("Authorization", authorization.get())};
    return send({method, target.view(), fields, "application/json", body}, response);
  }
};

}  // namespace
}  // namespace zrt::acme

using namespace zrt;
using namespace zrt::acme;

void zrtAcmeDnsCfConfigInit(zacmednscfconfig* config) {
  if (config) *config = {};
}

bool zrtAcmeDnsCf(const zacmednscfconfig* config, znetengine* borrowed,
                  zacmednsprovider* provider) {
  if (!config || !provider || !hasText(config->sApiToken)) {
    return kDnsCredential.refuse("acme dns_cf requires api token");
  }
  // There is no keyId, as the token alone authenticates. An endpoint that is not given falls back
  // to the public API host.
  return DnsService::install(Owned<DnsService>(new (onHeap()) Cloudflare),
                             {.id = "cf",
                              .endpoint = config->sEndpoint ? config->sEndpoint : kDefaultEndpoint,
                              .secret = config->sApiToken},
                             borrowed, *provider);
}

void zrtAcmeDnsCfProviderUnit(zacmednsprovider* provider) { DnsService::uninstall(provider); }
