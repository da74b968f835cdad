// One order from its placing to its certificate (RFC 8555, section 7.4).
#include "acme/challenges.h"
#include "acme/leaf.h"
#include "acme/waiting.h"
#include "zrt/core/ascii.h"

namespace zrt::acme {
namespace {

constexpr uint32 kDownloadAttempts = 10;
constexpr uint32 kDownloadPauseMs = 1000;  // Times the number of the attempt that failed.

// The address of the first link with rel="alternate", or nothing.
std::string_view alternateAmong(std::string_view links) {
  for (;;) {
    size_t open = links.find('<'), close = links.find('>', open);
    if (close == links.npos) return {};
    std::string_view address = links.substr(open + 1, close - open - 1);
    links.remove_prefix(close + 1);
    if (links.substr(0, links.find(',')).find(R"(rel="alternate")") != links.npos) return address;
  }
}

class Issuance {
 public:
  Issuance(zacmeclient& client, Domains requested) : client_(client), requested_(requested) {}

  bool run(const zacmednsprovider& provider, bool preferAlternate, zacmeissuegrant& grant) {
    Response order;
    if (!dropRepeats() || !place(order)) return false;
    Challenges challenges(client_, provider, domains_);
    if (!authorize(order, challenges) || !finalize() || !download()) return false;
    if (preferAlternate) takeAlternate();
    if (!(grant.sFullchainPem = chain_.body.release())) return false;
    grant.sKeyPem = keyPem_.release();
    return true;
  }

 private:
  bool dropRepeats() {
    for (zstrview domain : requested_) {
      bool usable = domain.Data && domain.Size && domain.Size < sizeof(Slot);
      auto same = [&](zstrview kept) { return ascii::equalFold(asText(kept), asText(domain)); };
      if (usable && std::any_of(domains_.begin(), domains_.end(), same)) continue;
      if (!usable || domains_.size() == ZACME_FLOW_DOMAIN_MAX) {
        return flow::kArgument.refuse("acme issue domain list invalid");
      }
      if (!domains_.push(domain)) return false;
    }
    return true;
  }

  bool place(Response& order) {
    StringBuilder payload;
    for (zstrview domain : domains_) {
      append(payload, {payload.empty() ? R"({"identifiers":[)" : ",", R"({"type":"dns","value":)"});
      appendJsonString(payload, asText(domain));
      payload.append('}');
    }
    payload.append("]}");
    if (payload.failed() || !post(client_, client_.sNewOrder, payload.view(), order)) {
      return flow::kOrder.wrapAs(ZERR_PROTOCOL, "acme issue new-order post failed");
    }
    if (order.status == 201 && keep(orderUrl_, order.field("Location"))) return true;
    // Here a CA says which name it refuses, or which limit is reached.
    quote(order);
    return flow::kOrder.wrapAs(ZERR_PROTOCOL, "acme issue new-order response invalid");
  }

  bool authorize(const Response& response, Challenges& challenges) {
    JsonDocument order(response.body.view());
    if (!order.is(ZVALUE_OBJECT)) {
      return flow::kOrder.fail(ZERR_PROTOCOL, "acme issue new-order json invalid");
    }
    Json urls = order["authorizations"];
    if (urls.size() != domains_.size()) {
      return flow::kOrder.fail(ZERR_PROTOCOL, "acme issue order authorizations invalid");
    }
    for (unsigned i = 0; i < urls.size(); i++) {
      if (!challenges.prepare(i, urls.at(i).text())) return false;
    }
    return challenges.answer();
  }

  bool makeRequest(StringBuilder& payload) {
    zacmecertkey fresh;
    const zacmecertkey& key = client_.pCertKey ? *client_.pCertKey : fresh;
    x509::DerWriter csr;
    if ((!client_.pCertKey && !fresh.generate()) || !writeCsr(csr, key, requested_)) return false;
    payload.append(R"({"csr":")");
    appendBase64Url(payload, csr.bytes());
    payload.append("\"}");
    keyPem_ = key.writePem();
    return keyPem_ && !payload.failed();
  }

  bool finalize() {
    Settled order = poll(client_, orderUrl_);
    if (!order.is("ready") && !order.is("valid")) {
      return flow::kOrder.wrapAs(ZERR_PROTOCOL, "acme issue order not ready");
    }
    StringBuilder payload;
    if (!makeRequest(payload)) {
      return flow::kFinalize.wrapAs(ZERR_INTERNAL, "acme issue csr build failed");
    }
    bool accepted = submit(order.finalizeUrl, payload.view());
    // The order is polled even after a refusal: when an answer was lost, the next one says that
    // it's too late to finalize.
    ErrorPtr refusal(zrtTakeError());
    order = poll(client_, orderUrl_);
    if (order.is("valid")) return true;
    if (accepted) {
      return flow::kFinalize.wrapAs(ZERR_PROTOCOL, "acme order not valid after finalize (state=%s)",
                                    order.status);
    }
    zrtSetError(refusal.get());
    return false;
  }

  bool submit(cstr url, std::string_view request) {
    Response response;
    if (!post(client_, url, request, response)) {
      return flow::kFinalize.wrapAs(ZERR_PROTOCOL, "acme issue finalize post failed");
    }
    if (response.status == 200 || response.status == 201) return true;
    quote(response);
    return flow::kFinalize.wrapAs(ZERR_PROTOCOL, "acme finalize status=%u body=%.200s",
                                  response.status, response.body.c_str());
  }

  // Whatever passes here will replace a certificate that works.
  bool holdsChain(const Response& response) const {
    return response.status == 200 && serves(response.body.view(), keyPem_.get(), requested_);
  }

  // By now the certificate exists, and counts towards the CA's limits. So a failure isn't the end.
  bool fetch(cstr url, Response& response) {
    for (uint32 attempt = 1;; attempt++) {
      bool answered = post(client_, url, "", response);
      if (answered && response.successful()) return true;
      if (attempt == kDownloadAttempts || isOver(client_, deadlineOf(client_))) return answered;
      zrtClearError();
      pause(client_, attempt * kDownloadPauseMs);
    }
  }

  bool download() {
    auto fail = [](cstr message) {
      return flow::kCertificate.wrapAs(ZERR_PROTOCOL, "%s", message);
    };
    Response order;
    if (!fetch(orderUrl_, order)) {
      return fail("acme issue order fetch for certificate failed");
    }
    Slot url;
    if (!keep(url, JsonDocument(order.body.view())["certificate"].text())) {
      return fail("acme issue order missing certificate url");
    }
    if (!fetch(url, chain_)) return fail("acme issue certificate download failed");
    if (!chain_.successful()) quote(chain_);
    return holdsChain(chain_) || fail("acme issue certificate response invalid");
  }

  void takeAlternate() {
    IsolateError quiet;
    StringBuilder links = linksOf(chain_);
    std::string_view url = alternateAmong(links.view());
    Response alternate;
    if (!url.empty() && post(client_, url, "", alternate) && holdsChain(alternate)) {
      chain_ = std::move(alternate);
    }
  }

  zacmeclient& client_;
  Domains requested_;
  Vector<zstrview> domains_;  // Each once.
  Slot orderUrl_;
  SecretText keyPem_;
  Response chain_;
};

}  // namespace
}  // namespace zrt::acme

using namespace zrt;
using namespace zrt::acme;

bool zacmeClientIssue(zacmeclient* client, const zstrview* domains, size_t count,
                      const zacmednsprovider* provider, zacmeissuegrant* grant,
                      bool preferAlternate) {
  if (grant) *grant = {};
  if (!client || !domains || !count || !grant || !zrtAcmeDnsProviderValidate(provider)) {
    return flow::kArgument.refuse("acme issue requires client, domains, dns provider and output");
  }
  Budget budget(*client);
  FreshError fresh;
  return Issuance(*client, {domains, count}).run(*provider, preferAlternate, *grant);
}

bool zrtAcmeClientIssue(zacmeclient* client, const zstrview* domains, size_t count,
                        const zacmednsprovider* provider, zacmeissuegrant* grant) {
  return zacmeClientIssue(client, domains, count, provider, grant, false);
}

bool zrtAcmeClientIssueEx(zacmeclient* client, const zstrview* domains, size_t count,
                          const zacmednsprovider* provider, bool preferAlternate,
                          zacmeissuegrant* grant) {
  return zacmeClientIssue(client, domains, count, provider, grant, preferAlternate);
}
