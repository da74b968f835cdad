// Alibaba Cloud DNS. An action is a POST without a body, whose parameters stand in the query, and
// each TXT value is a record with an id of its own.
#include "acme/dns/service.h"
#include "acme/dns/signing.h"
#include "zrt/core/concat.h"
#include "zrt/random.h"

namespace zrt::acme {
namespace {

constexpr cstr kDefaultEndpoint = "alidns.aliyuncs.com";
constexpr std::string_view kScheme = "ACS3-HMAC-SHA256";
constexpr std::string_view kVersion = "2015-01-09";
constexpr std::string_view kContentType = "application/json";
constexpr std::string_view kSignedHeaders =
    "content-type;host;x-acs-action;x-acs-content-sha256;x-acs-date;x-acs-signature-nonce;"
    "x-acs-version";
constexpr size_t kNonceSize = 32;

// The signature wants them sorted by name.
using Parameters = std::initializer_list<std::pair<std::string_view, std::string_view>>;

// No answer and some refusals say nothing about what was asked. A used nonce is one of them: the
// request is being repeated after a time-out, and its first answer is lost.
bool saysNothing(const Response& response) {
  JsonDocument answer(response.body.view());
  std::string_view code = answer["Code"].text();
  return !response.status || response.status >= 500 || code.starts_with("Throttling") ||
         code == "SignatureNonceUsed";
}

class Alibaba : public DnsService {
  Lookup findZone(const DnsRecord& record, StringBuilder&) override {
    Response response;
    std::string_view label = record.name.substr(0, record.name.find('.'));
    bool found = call("DescribeDomainRecords", {{"DomainName", record.zone}, {"RRKeyWord", label}},
                      response);
    trace("[ali-dbg] zone try %.*s -> %u body=%.140s", int(record.zone.size()), record.zone.data(),
          response.status, response.body.c_str());
    if (found) return Lookup::kFound;
    // A service in trouble has not said "no", and the parent zone would be the wrong place.
    return saysNothing(response) ? Lookup::kFailed : Lookup::kAbsent;
  }

  bool lay(const DnsRecord& record, StringBuilder& recordId) override {
    {
      // The service refuses a value that an interrupted attempt has left.
      IsolateError quiet;
      eraseByValue(record);
    }
    Response response;
    if (!call("AddDomainRecord",
              {{"DomainName", record.zone},
               {"RR", record.relativeName()},
               {"Type", "TXT"},
               {"Value", record.value}},
              response)) {
      trace("[ali-dbg] add -> %u body=%.200s", response.status, response.body.c_str());
      return false;
    }
    recordId.append(JsonDocument(response.body.view())["RecordId"].text());
    return true;
  }

  bool erase(const DnsRecord& record, std::string_view recordId) override {
    return recordId.empty() ? eraseByValue(record) : eraseById(recordId);
  }

  bool eraseById(std::string_view recordId) {
    Response response;
    if (call("DeleteDomainRecord", {{"RecordId", recordId}}, response)) return true;
    // 400 is also the answer for a record that is gone.
    return response.status == 404 || (response.status == 400 && !saysNothing(response));
  }

  bool eraseByValue(const DnsRecord& record) {
    Response response;
    // One page holds all that have the value, but not always all that have the name.
    if (!call("DescribeDomainRecords",
              {{"DomainName", record.zone},
               {"RRKeyWord", record.relativeName()},
               {"ValueKeyWord", record.value}},
              response)) {
      return false;
    }
    bool allGone = true;
    JsonDocument answer(response.body.view());
    for (Json found : answer["DomainRecords"]["Record"]) {
      // The keywords also find what merely contains them.
      if (found["RR"] && found["RR"].text() != record.relativeName()) continue;
      if (found["Type"].text() == "TXT" && found["Value"].text() == record.value) {
        allGone &= eraseById(found["RecordId"].text());
      }
    }
    return allGone;
  }

  Failed explain(const Response& response) const override {
    JsonDocument answer(response.body.view());
    std::string_view message = answer["Message"].text();
    message = message.substr(0, message.find(" server string to sign"));
    return failRefused(response, answer["Code"].text(), message);
  }

  Owned<char> authorize(const CanonicalRequest& canonical) const {
    Owned<char> toSign = concat({kScheme, "\n", canonical.hash()});
    if (!toSign) return nullptr;
    return concat({kScheme, " Credential=", keyId(), ", SignedHeaders=", kSignedHeaders,
                   ", Signature=", toHex(hmacSha256(secret(), toSign.get()))});
  }

  bool call(std::string_view action, Parameters parameters, Response& response) {
    StringBuilder path;
    for (auto [name, value] : parameters) {
      append(path, {path.empty() ? "/?" : "&", name, "="});
      appendPercentEncoded(path, value);
    }
    if (path.failed()) return false;
    ShortText date = formatTime(zrtNow(), "%FT%TZ"), payloadHash = sha256Hex("");
    Owned<char> nonce(zrtSecureString(kNonceSize));
    if (!nonce) return false;
    zhttpfield headers[] = {
        header("content-type", kContentType), header("host", endpoint()),
        header("x-acs-action", action),       header("x-acs-content-sha256", payloadHash),
        header("x-acs-date", date),           header("x-acs-signature-nonce", nonce.get()),
        header("x-acs-version", kVersion)};
    Owned<char> authorization =
        authorize({"POST", "/", path.view().substr(2), headers, kSignedHeaders, payloadHash});
    if (!authorization) return false;
    // The transport writes the content type and the host itself.
    headers[1] = header("Authorization", authorization.get());
    std::span fields = std::span(headers).subspan(1);
    return send({"POST", path.view(), fields, kContentType}, response);
  }
};

}  // namespace
}  // namespace zrt::acme

using namespace zrt;
using namespace zrt::acme;

void zrtAcmeDnsAliConfigInit(zacmednaliconfig* config) {
  if (config) *config = {};
}

bool zrtAcmeDnsAli(const zacmednaliconfig* config, znetengine* borrowed,
                   zacmednsprovider* provider) {
  if (!config || !provider || !hasText(config->sAccessKeyId) ||
      !hasText(config->sAccessKeySecret)) {
    return kDnsCredential.refuse("acme dns_ali requires access key id and secret");
  }
  return DnsService::install(Owned<DnsService>(new (onHeap()) Alibaba),
                             {.id = "ali",
                              .endpoint = config->sEndpoint ? config->sEndpoint : kDefaultEndpoint,
                              .keyId = config->sAccessKeyId,
                              .secret = config->sAccessKeySecret},
                             borrowed, *provider);
}

void zrtAcmeDnsAliProviderUnit(zacmednsprovider* provider) { DnsService::uninstall(provider); }
