#include "server/renewal/plan.h"

#include "common/json.h"
#include "server/certificates/secret_file.h"
#include "zrt/core/concat.h"
#include "zrt/text/strings.h"

namespace cvn {
namespace {

using namespace zrt;
using Text = RenewalPlan::Text;

Text copyOf(std::string_view text) { return Text(concat({text}).release()); }

// A file that the settings name.
class Named {
 public:
  explicit Named(cstr name) : path_(isBlank(name) ? nullptr : resolveAppPath(name)) {}

  cstr path() const { return path_ ? path_.get() : ""; }

  // Without the white space around it. Null if it can't be read.
  Text read() const {
    if (!path_) return nullptr;
    SecretFile file(path_.get());
    if (!file) return nullptr;
    return copyOf(text::trim(file.text(), text::kBothSides, [](uint8 c) { return c <= ' '; }));
  }

 private:
  Owned<char> path_;
};

std::string_view nameOf(const AcmeSettings::Authority& settings) {
  if (!isBlank(settings.name)) return settings.name;
  std::string_view url = settings.url, separator = "://";
  size_t at = url.find(separator);
  if (at == url.npos) return "ca";
  url.remove_prefix(at + separator.size());
  return url.substr(0, url.find('/'));
}

bool loadAuthority(const AcmeSettings::Authority& settings, RenewalPlan::Authority& authority,
                   Problem& problem) {
  authority = {copyOf(nameOf(settings)), settings.url};
  cstr name = authority.name.get();
  if (!name) return problem.set("acme: out of memory (ca entry)");
  Named roots(settings.caFile), kid(settings.eabKidFile), hmac(settings.eabHmacFile);
  if (!isBlank(settings.caFile) && !(authority.caPem = roots.read())) {
    return problem.set("acme ca '%s': ca_file unreadable: %s", name, roots.path());
  }
  if (!isBlank(settings.eabKidFile) &&
      !((authority.eabKid = kid.read()) && (authority.eabHmac = hmac.read()))) {
    return problem.set("acme ca '%s': eab files unreadable (%s)", name, kid.path());
  }
  return true;
}

bool loadDnsKey(RenewalPlan& plan, Problem& problem) {
  Named file(plan.settings.dnsKeyFile);
  Text text = file.read();
  if (!text) return problem.set("acme dns_key_file unreadable: %s", file.path());
  common::JsonDocument key(text.get());
  if (!key.is(ZVALUE_OBJECT)) return problem.set("acme dns_key_file expect json object");
  common::Json id = key["access_key_id"], secret = key["access_key_secret"];
  if (!id.is(ZVALUE_STRING) || !secret.is(ZVALUE_STRING)) {
    return problem.set("acme dns_key_file missing access_key_id/access_key_secret");
  }
  return ((plan.dnsKeyId = copyOf(id.text())) && (plan.dnsSecret = copyOf(secret.text()))) ||
         problem.set("acme: out of memory (config snapshot)");
}

}  // namespace

bool RenewalPlan::load(Problem& problem) {
  for (const AcmeSettings::Group& group : settings.groups) {
    Owned<char> outDir = resolveAppPath(group.outDir);
    if (!outDir || !outDirs.push(std::move(outDir))) {
      return problem.set("acme: resolve out_dir failed");
    }
  }
  if (!authorities.resize(settings.authorities.size())) {
    return problem.set("acme: out of memory (ca chain)");
  }
  for (size_t i = 0; i < authorities.size(); i++) {
    if (!loadAuthority(settings.authorities[i], authorities[i], problem)) return false;
  }
  if (!(storeRoot = resolveAppPath(kAcmeStoreName)) ||
      !(lastFailure = concat({storeRoot.get(), "/last-failure"}))) {
    return problem.set("acme: out of memory (store root)");
  }
  Named key(settings.accountKeyFile);
  if (!isBlank(settings.accountKeyFile) && !(accountKey = key.read())) {
    return problem.set("acme account_key_file unreadable: %s", key.path());
  }
  return loadDnsKey(*this, problem);
}

bool RenewalPlan::openDns(znetengine* engine, DnsProvider& provider, Problem& problem) const {
  zacmednaliconfig key{dnsKeyId.get(), dnsSecret.get()};
  return zrtAcmeDnsAli(&key, engine, &provider) || problem.set("alidns provider init failed");
}

}  // namespace cvn
