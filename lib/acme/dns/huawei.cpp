// Huawei Cloud DNS: JSON over REST. Its filters also find the names that merely contain the one
// asked for, so a listing asks for a whole page and then picks.
#include "acme/dns/record_set.h"
#include "acme/dns/signing.h"
#include "zrt/core/concat.h"

namespace zrt::acme {
namespace {

// Used when the config's endpoint is null.
constexpr cstr kDefaultEndpoint = "dns.myhuaweicloud.com";
constexpr std::string_view kScheme = "SDK-HMAC-SHA256";
constexpr std::string_view kContentType = "application/json";
// `call` builds its header array in this same order, which is alphabetical. A header added to one
// must be added to the other.
constexpr std::string_view kSignedHeaders = "content-type;host;x-sdk-date";

// Of one set, or without an id of all the zone's.
StringBuilder pathOf(const DnsRecord& record, const RecordSet& set) {
  // A set with id s1 in zone z1 gives /v2/zones/z1/recordsets/s1, for PUT and DELETE. Without an
  // id it is /v2/zones/z1/recordsets, where POST creates a set.
  StringBuilder path =
      pathWith("/v2/zones/", record.zoneId, set.id.empty() ? "/recordsets" : "/recordsets/");
  appendPercentEncoded(path, set.id.view());
  return path;
}

bool parseRecordSet(Json listed, RecordSet& set) {
  // If the listing has no usable number, the set keeps its default of 60. `write` sends this TTL
  // back, so adding a value doesn't change it.
  set.ttl = listed["ttl"].integer().value_or(set.ttl);
  for (Json value : listed["records"]) {
    if (!set.add(value.text())) return false;
  }
  // A listed set must have an id. Without one `write` would take it for a new set and choose POST,
  // and `drop` would address the whole collection.
  return set.id.append(listed["id"].text()) && !set.id.empty();
}

class Huawei : public RecordSetService {
  Lookup findZone(const DnsRecord& record, StringBuilder& zoneId) override {
    Response response;
    if (!call("GET", pathWith("/v2/zones?limit=500&name=", record.zone, "."), std::nullopt,
              response)) {
      return Lookup::kFailed;
    }
    JsonDocument answer(response.body.view());
    if (!answer) {
      return kDnsProtocol.fail(ZERR_PROTOCOL, "acme dns_huawei zones response invalid")
          .as(Lookup::kFailed);
    }
    for (Json zone : answer["zones"]) {
      // A search for example.com may also list my-example.com, which is skipped here. So is a zone
      // without an id, since the later paths are built from it.
      if (!isAbsoluteName(zone["name"].text(), record.zone) || zone["id"].text().empty()) continue;
      zoneId.append(zone["id"].text());
      return Lookup::kFound;
    }
    return Lookup::kAbsent;
  }

  bool read(const DnsRecord& record, RecordSet& set) override {
    // The parameters limit, name and type are already in sorted order, as `call` needs them.
    StringBuilder path = pathWith("/v2/zones/", record.zoneId, "/recordsets?limit=500&name=");
    appendPercentEncoded(path, record.name);
    path.append(".&type=TXT");
    Response response;
    if (!call("GET", path, std::nullopt, response)) return false;
    JsonDocument answer(response.body.view());
    for (Json listed : answer["recordsets"]) {
      // A set that is being deleted counts as absent, so that `write` creates a new one and
      // doesn't update one about to vanish.
      if (isAbsoluteName(listed["name"].text(), record.name) &&
          listed["status"].text() != "PENDING_DELETE") {
        return parseRecordSet(listed, set);
      }
    }
    // A readable answer without a match is a success and leaves the set empty. An unreadable one
    // has to fail, or an existing set would pass for a missing one.
    return bool(answer);
  }

  bool write(const DnsRecord& record, const RecordSet& set) override {
    Owned<char> name = concat({record.name, "."});
    if (!name) return false;
    StringBuilder body;
    body.append(R"({"name":)");
    appendJsonString(body, name.get());
    body.appendFormat(R"(,"type":"TXT","ttl":%ld,"records":[)", set.ttl);
    for (const Owned<char>& value : set.values) {
      if (&value != set.values.begin()) body.append(',');
      // The value already carries its zone file quotes, and JSON escapes those again: "abc" is
      // sent as "\"abc\"".
      appendJsonString(body, value.get());
    }
    body.append("]}");
    Response response;
    return !body.failed() &&
           call(set.id.empty() ? "POST" : "PUT", pathOf(record, set), body.view(), response);
  }

  bool drop(const DnsRecord& record, const RecordSet& set) override {
    Response response;
    // A 404 means that the set is already gone, which is the result wanted. `send` resets the
    // response if no answer comes, so a stale status can't count here.
    return call("DELETE", pathOf(record, set), std::nullopt, response) || response.status == 404;
  }

  // The gateway before the service names the members in its own way.
  Failed explain(const Response& response) const override {
    JsonDocument answer(response.body.view());
    bool isGateways = bool(answer["error_code"]);
    return failRefused(response, answer[isGateways ? "error_code" : "code"].text(),
                       answer[isGateways ? "error_msg" : "message"].text());
  }

  Owned<char> authorize(const CanonicalRequest& canonical, std::string_view time) const {
    // The secret itself is the HMAC key. No key is derived for a day or region, as Signature
    // Version 4 does.
    Owned<char> toSign = concat({kScheme, "\n", time, "\n", canonical.hash()});
    if (!toSign) return nullptr;
    return concat({kScheme, " Access=", keyId(), ", SignedHeaders=", kSignedHeaders,
                   ", Signature=", toHex(hmacSha256(secret(), toSign.get()))});
  }

  // The query's parameters are sorted by name.
  bool call(std::string_view method, const StringBuilder& target,
            std::optional<std::string_view> body, Response& response) {
    auto [path, query] = splitTarget(target.view());
    Owned<char> signedPath = concat({path, "/"});  // It is sent without the slash.
    if (target.failed() || !signedPath) return false;
    // The time is read once, since the signed header, the text to sign and the header sent must
    // agree. Without a body, the hash is that of the empty string.
    ShortText time = formatTime(zrtNow(), kCompactTime), payloadHash = sha256Hex(body.value_or(""));
    zhttpfield headers[] = {header("content-type", kContentType), header("host", endpoint()),
                            header("x-sdk-date", time)};
    Owned<char> authorization =
        authorize({method, signedPath.get(), query, headers, kSignedHeaders, payloadHash}, time);
    if (!authorization) return false;
    // Content type and host are signed too, but reach the request by other ways: `send` takes the
    // same content type constant, and puts the same endpoint into the URL.
    zhttpfield fields[] = {header("Authorization", authorization.get()),
                           header("X-Sdk-Date", time)};
    return send({method, target.view(), fields, kContentType, body}, response);
  }
};

}  // namespace
}  // namespace zrt::acme

using namespace zrt;
using namespace zrt::acme;

void zrtAcmeDnsHuaweiConfigInit(zacmednshuaaweiconfig* config) {
  if (config) *config = {};
}

bool zrtAcmeDnsHuawei(const zacmednshuaaweiconfig* config, znetengine* borrowed,
                      zacmednsprovider* provider) {
  // The endpoint is optional, the two keys are not.
  if (!config || !provider || !hasText(config->sAccessKey) || !hasText(config->sSecretKey)) {
    return kDnsCredential.refuse("acme dns_huawei requires access key and secret");
  }
  return DnsService::install(Owned<DnsService>(new (onHeap()) Huawei),
                             {.id = "huawei",
                              .endpoint = config->sEndpoint ? config->sEndpoint : kDefaultEndpoint,
                              .keyId = config->sAccessKey,
                              .secret = config->sSecretKey,
                              .asksForTopLevel = true},
                             borrowed, *provider);
}

void zrtAcmeDnsHuaweiProviderUnit(zacmednsprovider* provider) { DnsService::uninstall(provider); }
