#include "server/certificates/identity_set.h"

#include "server/certificates/pem_identity.h"
#include "server/certificates/secret_file.h"
#include "server/certificates/stand_in.h"
#include "zrt/time.h"
#include "zrt/x509.h"

namespace cvn {
namespace {

using namespace zrt;

cstr whyNoChain(std::string_view pem) {
  if (pem.find("-----BEGIN CERTIFICATE-----") != pem.npos) return "a certificate in it is damaged";
  return holdsPrivateKey(pem) ? "it holds a private key, and no certificate"
                              : "it holds no certificate in PEM form";
}

// Addresses and names such as "localhost" are for health checks and the like, over plain HTTP.
bool isPublicName(std::string_view name) {
  return name.find('.') != name.npos && name.find_first_not_of("0123456789.") != name.npos;
}

// What makes every browser refuse the certificate, which only its user would see.
void warnOfRefusal(const CVN_HostInfo& host, zbytesview der) {
  zx509cert leaf;
  if (!zrtX509Parse(der.Data, der.Size, &leaf)) return;
  ztime now = zrtNow();
  if (!zrtX509ValidAt(&leaf, now)) {
    bool expired = leaf.NotAfter < now;
    char day[32] = "";
    zrtTimeWrite(day, sizeof day, expired ? leaf.NotAfter : leaf.NotBefore, 0, strView("%F"));
    std::printf("[cvn] warning: host '%s': the certificate in %s %s %s\n", host.Name, host.TlsCert,
                expired ? "expired on" : "isn't valid before", day);
  }
  zx509gencursor names;
  if (zrtX509SubjectAltName(&leaf, &names) != X509_VALUE) return;  // Made for trying out.
  forEachDomain(host.Host ? host.Host : "", [&](std::string_view item) {
    std::string_view name = domainIn(item);
    if (!isPublicName(name) || zrtX509MatchHost(&leaf, strView(name), nullptr) != X509_DONE) {
      return true;
    }
    std::printf("[cvn] warning: host '%s': the certificate in %s isn't for '%.*s'\n", host.Name,
                host.TlsCert, int(name.size()), name.data());
    return false;
  });
}

// The one place where a host's identity comes from, at the start, in a reload and in a refresh.
tls::IdentityPtr loadIdentity(const CVN_HostInfo& host, Problem& problem) {
  SecretFile certificates(host.TlsCert), key(host.TlsKey);  // Either may hold the key.
  if (!certificates) {
    return problem.set("tls cert file read failed: %s (%s)", host.TlsCert, certificates.reason());
  }
  if (!key) {
    return problem.set("tls cert file read failed: %s (its key %s: %s)", host.TlsCert, host.TlsKey,
                       key.reason());
  }
  Chain chain;
  if (!chain.append(certificates.text())) {
    return problem.set("tls cert parse failed: %s (%s)", host.TlsCert,
                       whyNoChain(certificates.text()));
  }
  if (host.TlsCA) {
    AppFile issuers = readAppFile(host.TlsCA);
    if (!issuers) {
      return problem.set("tls ca file read failed: %s (%s)", host.TlsCA, issuers.reason());
    }
    if (!chain.append(asText(issuers.content))) {
      return problem.set("tls ca parse failed: %s (%s)", host.TlsCA,
                         whyNoChain(asText(issuers.content)));
    }
  }
  if (tls::IdentityPtr identity = makeIdentity(chain, key.text(), problem)) {
    warnOfRefusal(host, chain.certificates()[0]);
    return identity;
  }
  bool encrypted = key.text().find("ENCRYPTED") != std::string_view::npos;
  return problem.add(" (first certificate in %s, key %s%s)", host.TlsCert, host.TlsKey,
                     encrypted ? ", which is encrypted: 'openssl pkey' removes its password" : "");
}

}  // namespace

bool IdentitySet::load(CVN_ServerInfo& server, Problem& problem) {
  IsolateError isolated;
  for (const CVN_HostInfo& host : hostsOf(server)) {
    if (!host.Enabled || (!host.TlsCert && !host.TlsKey && !host.TlsCA)) continue;
    if (!host.TlsCert || !host.TlsKey) {
      return problem.set("tls host '%s' requires tls_cert/tls_key before tls_ca (no '%s')",
                         host.Name, host.TlsCert ? "tls_key" : "tls_cert");
    }
    Problem unusable;
    tls::IdentityPtr identity = stand_in::unless(loadIdentity(host, unusable), host, unusable);
    if (!identity) return problem.set("%s", unusable.text());
    if (!add(host.Host, std::move(identity))) return problem.outOfMemory();
  }
  return true;
}

bool IdentitySet::add(cstr domains, tls::IdentityPtr identity) {
  uint32 index = identities_.size();
  return identities_.push(std::move(identity)) &&
         forEachDomain(domains ? domains : "", [&](std::string_view item) {
           std::string_view name = domainIn(item);
           return name.empty() || domains_.add(name, index);
         });
}

tls::IdentityPtr IdentitySet::select(std::string_view serverName) const {
  if (empty()) return nullptr;
  const auto* domain = domains_.find(serverName);
  return tls::IdentityPtr(zrtTlsIdentityRetain(identities_[domain ? domain->host : 0].get()));
}

}  // namespace cvn
