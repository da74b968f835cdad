// Tencent Cloud DNSPod. An action is a POST of JSON, named by a header, and each TXT value is a
// record with a number of its own. The service refuses with status 200, and an error's code in the
// body.
#include <charconv>

#include "acme/dns/service.h"
#include "acme/dns/signing.h"
#include "zrt/core/ascii.h"

namespace zrt::acme {
namespace {

constexpr cstr kDefaultEndpoint = "dnspod.tencentcloudapi.com";
constexpr std::string_view kScheme = "TC3-HMAC-SHA256";
constexpr std::string_view kVersion = "2021-03-23";
constexpr std::string_view kContentType = "application/json; charset=utf-8";
constexpr std::string_view kSignedHeaders = "content-type;host;x-tc-action";

constexpr std::string_view kNoRecords = "ResourceNotFound.NoDataOfRecord";
constexpr std::string_view kNoSuchRecord = "InvalidParameter.RecordIdInvalid";
// The codes that begin so say nothing about what was asked.
constexpr std::string_view kTroubles[] = {"AuthFailure", "InternalError", "RequestLimitExceeded",
                                          "ServiceUnavailable", "FailedOperation.FrequencyLimit"};

class Answer {
 public:
  explicit Answer(const Response& response) : json_(response.body.view()) {}

  Json operator[](std::string_view name) const { return json_["Response"][name]; }
  std::string_view errorCode() const { return (*this)["Error"]["Code"].text(); }
  bool isSuccess() const { return json_ && !(*this)["Error"]; }
  bool inTrouble() const {
    auto begins = [&](std::string_view trouble) { return errorCode().starts_with(trouble); };
    return errorCode().empty() || std::any_of(kTroubles, std::end(kTroubles), begins);
  }

 private:
  JsonDocument json_;
};

// An object that is still open.
StringBuilder bodyFor(const DnsRecord& record) {
  StringBuilder body;
  body.append(R"({"Domain":)");
  appendJsonString(body, record.zone);
  return body;
}

class Tencent : public DnsService {
  Lookup findZone(const DnsRecord& record, StringBuilder&) override {
    StringBuilder body = bodyFor(record);
    body.append('}');
    Response response;
    if (call("DescribeRecordList", body, response)) return Lookup::kFound;
    Answer answer(response);
    if (answer.errorCode() == kNoRecords) return Lookup::kFound;
    return answer.inTrouble() ? Lookup::kFailed : Lookup::kAbsent;
  }

  bool lay(const DnsRecord& record, StringBuilder& recordId) override {
    StringBuilder body = bodyFor(record);
    body.append(R"(,"SubDomain":)");
    appendJsonString(body, record.relativeName());
    body.append(R"(,"RecordType":"TXT","RecordLine":"默认","Value":)");  // The line "default".
    appendJsonString(body, record.value);
    body.append('}');
    Response response;
    if (!call("CreateRecord", body, response)) return false;
    if (auto id = Answer(response)["RecordId"].integer()) recordId.appendFormat("%ld", *id);
    return true;
  }

  bool erase(const DnsRecord& record, std::string_view recordId) override {
    StringBuilder body = bodyFor(record);
    append(body, {R"(,"RecordId":)", recordId, "}"});
    if (recordId.empty()) return false;
    Response response;
    if (call("DeleteRecord", body, response)) return true;
    Answer answer(response);
    return answer.errorCode() == kNoSuchRecord || answer.errorCode() == kNoRecords;
  }

  Failed explain(const Response& response) const override {
    Answer answer(response);
    return failRefused(response, answer.errorCode(), answer["Error"]["Message"].text());
  }

  bool call(std::string_view action, const StringBuilder& body, Response& response) {
    if (body.failed()) return false;
    ztime now = zrtNow();
    ShortText date = formatTime(now, "%F"), payloadHash = sha256Hex(body.view());
    ShortText timestamp{}, lowerAction{.size = action.size()};
    timestamp.size =
        std::to_chars(timestamp.data, std::end(timestamp.data), now / ZRT_TIME_SECOND).ptr -
        timestamp.data;
    std::transform(action.begin(), action.end(), lowerAction.data, ascii::toLower);
    zhttpfield headers[] = {header("content-type", kContentType), header("host", endpoint()),
                            header("x-tc-action", lowerAction)};
    Owned<char> authorization = authorizeInScope(
        {kScheme, "TC3", keyId(), secret()}, timestamp, {date, "dnspod", "tc3_request"},
        {"POST", "/", "", headers, kSignedHeaders, payloadHash});
    if (!authorization) return false;
    zhttpfield fields[] = {header("Authorization", authorization.get()),
                           header("X-TC-Action", action), header("X-TC-Version", kVersion),
                           header("X-TC-Timestamp", timestamp)};
    return send({"POST", "/", fields, kContentType, body.view()}, response) &&
           (Answer(response).isSuccess() || explain(response));
  }
};

}  // namespace
}  // namespace zrt::acme

using namespace zrt;
using namespace zrt::acme;

void zrtAcmeDnsTencentConfigInit(zacmednstencentconfig* config) {
  if (config) *config = {};
}

bool zrtAcmeDnsTencent(const zacmednstencentconfig* config, znetengine* borrowed,
                       zacmednsprovider* provider) {
  if (!config || !provider || !hasText(config->sSecretId) || !hasText(config->sSecretKey)) {
    return kDnsCredential.refuse("acme dns_tencent requires secret id and key");
  }
  return DnsService::install(Owned<DnsService>(new (onHeap()) Tencent),
                             {.id = "tencent",
                              .endpoint = config->sEndpoint ? config->sEndpoint : kDefaultEndpoint,
                              .keyId = config->sSecretId,
                              .secret = config->sSecretKey},
                             borrowed, *provider);
}

void zrtAcmeDnsTencentProviderUnit(zacmednsprovider* provider) { DnsService::uninstall(provider); }
