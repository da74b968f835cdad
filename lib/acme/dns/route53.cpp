// Amazon Route 53: XML over REST, signed with Signature Version 4.
#include <charconv>

#include "acme/dns/record_set.h"
#include "acme/dns/signing.h"
#include "acme/dns/xml.h"
#include "zrt/core/concat.h"

namespace zrt::acme {
namespace {

constexpr cstr kDefaultEndpoint = "route53.amazonaws.com";
// Route 53 is a global service whose requests are signed for this region by default.
constexpr cstr kDefaultRegion = "us-east-1";
constexpr std::string_view kScheme = "AWS4-HMAC-SHA256";
// `call` builds its header array in this same alphabetical order.
constexpr std::string_view kSignedHeaders = "host;x-amz-content-sha256;x-amz-date";

StringBuilder changeDocument(std::string_view action, const DnsRecord& record,
                             const RecordSet& set) {
  // The document carries the full set for either action. UPSERT replaces what is there, so a value
  // left out would be lost. DELETE is accepted only if TTL and values equal those the service
  // holds.
  StringBuilder document;
  append(document,
         {R"(<?xml version="1.0" encoding="UTF-8"?>)", "<ChangeResourceRecordSetsRequest",
          R"( xmlns="https://route53.amazonaws.com/doc/2013-04-01/">)",
          "<ChangeBatch><Changes><Change><Action>", action, "</Action><ResourceRecordSet><Name>"});
  xml::appendEscaped(document, record.name);
  document.appendFormat(".</Name><Type>TXT</Type><TTL>%ld</TTL><ResourceRecords>", set.ttl);
  for (const Owned<char>& value : set.values) {
    document.append("<ResourceRecord><Value>");
    // Values are held with their zone file quotes and without XML escapes, so they are escaped
    // here and unescaped in `parseRecordSet`.
    xml::appendEscaped(document, value.get());
    document.append("</Value></ResourceRecord>");
  }
  append(document, {"</ResourceRecords></ResourceRecordSet></Change></Changes></ChangeBatch>",
                    "</ChangeResourceRecordSetsRequest>"});
  return document;
}

bool parseRecordSet(std::string_view listed, RecordSet& set) {
  std::string_view ttl = xml::element(listed, "TTL");
  // If there is no number to read, `from_chars` leaves the default of 60 in place.
  std::from_chars(ttl.begin(), ttl.end(), set.ttl);
  // The loop ends at a null `data()`, not at an empty view, so an element without content doesn't
  // cut the list short.
  for (std::string_view escaped; (escaped = xml::takeElement(listed, "Value")).data();) {
    StringBuilder value;
    if (!xml::appendUnescaped(value, escaped) || !set.add(value.view())) return false;
  }
  return true;
}

// Both listings begin at the name that is asked for, or else at whatever name follows it.
class Route53 : public RecordSetService {
 public:
  explicit Route53(Owned<char> region) : region_(std::move(region)) {}

 private:
  Lookup findZone(const DnsRecord& record, StringBuilder& zoneId) override {
    StringBuilder path = pathWith("/2013-04-01/hostedzonesbyname?dnsname=", record.zone, ".");
    Response response;
    if (!call("GET", path, std::nullopt, response)) return Lookup::kFailed;
    std::string_view rest = response.body.view();
    for (std::string_view zone; (zone = xml::takeElement(rest, "HostedZone")).data();) {
      // Private zones of the same name may come first. The CA can't see them.
      if (!isAbsoluteName(xml::element(zone, "Name"), record.zone)) break;
      // Skips to the next zone, whereas another name ends the loop above: the listing is ordered,
      // so no further match follows. If only private zones match, the answer is kAbsent and the
      // search goes on to the parent.
      if (xml::element(zone, "PrivateZone") == "true") continue;
      std::string_view id = xml::element(zone, "Id");  // "/hostedzone/Z123"
      // In the example the last slash is at 11, so the id starts at 12 and is "Z123". Without a
      // slash, `npos + 1` wraps to 0 and the whole text is taken.
      zoneId.append(id.substr(id.rfind('/') + 1));
      return Lookup::kFound;
    }
    return Lookup::kAbsent;
  }

  bool read(const DnsRecord& record, RecordSet& set) override {
    // One item is enough, because the listing starts at the name and type asked for. The
    // parameters maxitems, name and type are in the sorted order that `call` needs.
    StringBuilder path =
        pathWith("/2013-04-01/hostedzone/", record.zoneId, "/rrset?maxitems=1&name=");
    appendPercentEncoded(path, record.name);
    path.append(".&type=TXT");
    Response response;
    if (!call("GET", path, std::nullopt, response)) return false;
    std::string_view listed = xml::element(response.body.view(), "ResourceRecordSet");
    // The single item may belong to a later name, or to another type. Then the set stays empty and
    // the read still succeeds, which `lay` takes as a name without values.
    bool exists = isAbsoluteName(xml::element(listed, "Name"), record.name) &&
                  xml::element(listed, "Type") == "TXT";
    return !exists || parseRecordSet(listed, set);
  }

  bool write(const DnsRecord& record, const RecordSet& set) override {
    return change("UPSERT", record, set);
  }

  bool drop(const DnsRecord& record, const RecordSet& set) override {
    // Works only with the set as `read` filled it, TTL included, since the service compares it
    // with its own.
    return change("DELETE", record, set);
  }

  bool change(std::string_view action, const DnsRecord& record, const RecordSet& set) {
    StringBuilder document = changeDocument(action, record, set);
    Response response;
    // One check covers the appends that built the document, so a truncated one is never sent.
    return !document.failed() &&
           call("POST", pathWith("/2013-04-01/hostedzone/", record.zoneId, "/rrset/"),
                document.view(), response);
  }

  Owned<char> authorize(const CanonicalRequest& canonical, std::string_view time) const {
    // The scope wants only the day, which is the part of the compact time before its "T".
    std::string_view date = time.substr(0, time.find('T'));
    return authorizeInScope({kScheme, "AWS4", keyId(), secret()}, time,
                            {date, region_.get(), "route53", "aws4_request"}, canonical);
  }

  Failed explain(const Response& response) const override {
    std::string_view answer = response.body.view();
    StringBuilder message;
    // A message that can't be unescaped is dropped whole, and the code alone is reported.
    if (!xml::appendUnescaped(message, xml::element(answer, "Message"))) message.clear();
    return failRefused(response, xml::element(answer, "Code"), message.view());
  }

  // The query's parameters are sorted by name.
  bool call(std::string_view method, const StringBuilder& target,
            std::optional<std::string_view> body, Response& response) {
    if (target.failed()) return false;
    auto [path, query] = splitTarget(target.view());
    // Taken once for the signed header, the text to sign and the header sent, which must agree. A
    // GET signs the hash of the empty string.
    ShortText time = formatTime(zrtNow(), kCompactTime), payloadHash = sha256Hex(body.value_or(""));
    zhttpfield headers[] = {header("host", endpoint()), header("x-amz-content-sha256", payloadHash),
                            header("x-amz-date", time)};
    Owned<char> authorization =
        authorize({method, path, query, headers, kSignedHeaders, payloadHash}, time);
    if (!authorization) return false;
    // The two x-amz headers are sent from the very entries that were signed. The signed host isn't
    // listed, as it comes from the same endpoint that `send` puts into the URL.
    zhttpfield fields[] = {header("Authorization", authorization.get()), headers[1], headers[2]};
    return send({method, target.view(), fields, "application/xml", body}, response);
  }

  // Used only in the signature's scope, not to choose the endpoint.
  Owned<char> region_;
};

}  // namespace
}  // namespace zrt::acme

using namespace zrt;
using namespace zrt::acme;

void zrtAcmeDnsAwsConfigInit(zacmednsawsconfig* config) {
  if (config) *config = {};
}

bool zrtAcmeDnsAws(const zacmednsawsconfig* config, znetengine* borrowed,
                   zacmednsprovider* provider) {
  if (!config || !provider || !hasText(config->sAccessKeyId) ||
      !hasText(config->sSecretAccessKey)) {
    return kDnsCredential.refuse("acme dns_aws requires access key id and secret");
  }
  // An empty region counts as none, just like a null one.
  Owned<char> region = concat({hasText(config->sRegion) ? config->sRegion : kDefaultRegion});
  if (!region) return false;
  return DnsService::install(Owned<DnsService>(new (onHeap()) Route53(std::move(region))),
                             {.id = "aws",
                              .endpoint = config->sEndpoint ? config->sEndpoint : kDefaultEndpoint,
                              .keyId = config->sAccessKeyId,
                              .secret = config->sSecretAccessKey,
                              .asksForTopLevel = true},
                             borrowed, *provider);
}

void zrtAcmeDnsAwsProviderUnit(zacmednsprovider* provider) { DnsService::uninstall(provider); }
