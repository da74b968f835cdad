// The "acme" object. It is checked whole even when it is not enabled.
#include <charconv>
#include <cstring>

#include "server/config/fields.h"
#include "zacme/zacme_client.h"
#include "zrt/core/ascii.h"
#include "zrt/core/concat.h"
#include "zrt/path.h"

namespace cvn {
namespace {

// 0 for anything but an array.
uint32 lengthOf(const zvalue* array) {
  return zrtValueIs(array, ZVALUE_ARRAY) ? zrtValueCount(array) : 0;
}

// A number outside 1 to `highest` is ignored.
bool readIfWithin(Fields& fields, cstr name, int64 highest, uint32& target) {
  int64 number = 0;
  if (!fields.read(name, number)) return false;
  if (number >= 1 && number <= highest) target = number;
  return true;
}

bool parseTimeOfDay(std::string_view text, AcmeSettings& acme) {
  uint32 hour = 24, minute = 60;
  const char* colon = std::from_chars(text.begin(), text.end(), hour).ptr;
  if (*colon != ':' || std::from_chars(colon + 1, text.end(), minute).ptr != text.end()) {
    return false;
  }
  acme.checkHour = hour;
  acme.checkMinute = minute;
  return hour < 24 && minute < 60;
}

bool readSchedule(Fields& fields, AcmeSettings& acme) {
  if (!readIfWithin(fields, "renew_before_days", 89, acme.renewBeforeDays)) return false;
  if (fields.peek("check_time") && fields.peek("check_interval_hours")) {
    return fields.problem.set(
        "acme: 'check_time' and 'check_interval_hours' are mutually exclusive");
  }
  cstr time = nullptr;
  if (!fields.read("check_time", time)) return false;
  if (!isBlank(time) && !parseTimeOfDay(time, acme)) {
    return fields.problem.set("acme.check_time expect HH:MM (00:00-23:59), got '%s'", time);
  }
  return readIfWithin(fields, "check_interval_hours", 720, acme.checkIntervalHours);
}

bool readAuthority(Fields fields, AcmeSettings::Authority& authority) {
  if (!fields.read("name", authority.name) || !fields.read("url", authority.url)) return false;
  if (isBlank(authority.url)) return fields.problem.set("acme.directories[].url required");
  if (!fields.read("ca_file", authority.caFile) ||
      !fields.readSecretFile("eab_kid_file", authority.eabKidFile) ||
      !fields.readSecretFile("eab_hmac_file", authority.eabHmacFile)) {
    return false;
  }
  return !authority.eabKidFile == !authority.eabHmacFile ||
         fields.problem.set(
             "acme.directories['%s']: eab_kid_file/eab_hmac_file must appear in pair",
             authority.name ? authority.name : authority.url);
}

bool checkDistinct(std::span<const AcmeSettings::Authority> authorities, Problem& problem) {
  for (size_t i = 0; i < authorities.size(); ++i) {
    for (const auto& later : authorities.subspan(i + 1)) {
      if (std::strcmp(authorities[i].url, later.url) == 0) {
        return problem.set("acme.directories: duplicate url %s", later.url);
      }
    }
  }
  return true;
}

bool readAuthorities(Fields& fields, AcmeSettings& acme) {
  Problem& problem = fields.problem;
  AcmeSettings::Authority single{};
  if (!fields.read("directory", single.url) || !fields.read("ca_file", single.caFile)) return false;
  zvalue* list = fields.peek("directories");
  if (!list && !single.url) {
    return problem.set(R"(acme.directories required (e.g. [{"url":"%s"}]))",
                       "https://acme-v02.api.letsencrypt.org/directory");
  }
  if (!list) return acme.authorities.push(single) || problem.set("out of memory (acme directory)");
  if (single.url) return problem.set("acme: 'directory' and 'directories' are mutually exclusive");
  if (lengthOf(list) == 0) return problem.set("acme.directories expect non-empty array");
  if (!acme.authorities.resize(lengthOf(list))) {
    return problem.set("out of memory (acme directories)");
  }
  for (uint32 i = 0; i < lengthOf(list); ++i) {
    Fields entry = fields.on(zrtValueArrayGet(list, i));
    if (!entry.isObject()) return problem.set("acme.directories[%u] expect object", i);
    if (!readAuthority(entry, acme.authorities[i])) return false;
  }
  return checkDistinct(acme.authorities, problem);
}

bool readGroup(Fields fields, AcmeSettings::Group& group) {
  Problem& problem = fields.problem;
  cstr& name = group.name;
  if (!fields.read("name", name)) return false;
  if (isBlank(name)) return problem.set("acme certs[].name required");
  if (!fields.read("out_dir", group.outDir)) return false;
  if (isBlank(group.outDir)) return problem.set("acme certs[%s].out_dir required", name);
  cstr key = fields.keep(zrt::Owned<char>(zrtPathJoin(group.outDir, "key.pem")));
  if (!key || !fields.config.secretFiles.push(key)) return problem.outOfMemory();
  zvalue* domains = fields.peek("domains");
  if (lengthOf(domains) == 0) {
    return problem.set("acme certs[%s].domains expect non-empty array", name);
  }
  for (uint32 i = 0; i < lengthOf(domains); ++i) {
    // Copied, since the list stays in the root, where scripts can change it.
    std::string_view domain = textOf(zrtValueArrayGet(domains, i));
    if (!domain.data()) return problem.set("acme certs[%s].domains[%u] expect string", name, i);
    if (domain.empty()) return problem.set("acme certs[%s].domains[%u] is empty", name, i);
    cstr copy = fields.keep(zrt::concat({domain}));
    if (!copy || !group.domains.push(copy)) return problem.set("out of memory (acme domain)");
  }
  if (group.domains.size() > ZACME_FLOW_DOMAIN_MAX) {
    std::printf("[cvn] warning: acme '%s' has %zu domains, and a certificate at most %d\n", name,
                group.domains.size(), ZACME_FLOW_DOMAIN_MAX);
  }
  return true;
}

// The store knows a certificate by its first domain, so two such groups would replace each other's.
bool checkDistinct(std::span<const AcmeSettings::Group> groups, Problem& problem) {
  for (size_t i = 0; i < groups.size(); ++i) {
    for (const auto& later : groups.subspan(i + 1)) {
      if (zrt::ascii::equalFold(groups[i].domains[0], later.domains[0])) {
        return problem.set("acme certs[%s] and certs[%s] have the same first domain %s",
                           groups[i].name, later.name, later.domains[0]);
      }
    }
  }
  return true;
}

bool readGroups(Fields& fields, AcmeSettings& acme) {
  zvalue* list = fields.peek("certs");
  if (lengthOf(list) == 0) return fields.problem.set("acme.certs expect non-empty array");
  if (!acme.groups.resize(lengthOf(list))) {
    return fields.problem.set("out of memory (acme certs)");
  }
  for (uint32 i = 0; i < lengthOf(list); ++i) {
    Fields entry = fields.on(zrtValueArrayGet(list, i));
    if (!entry.isObject()) return fields.problem.set("acme.certs[%u] expect object", i);
    if (!readGroup(entry, acme.groups[i])) return false;
  }
  return checkDistinct(acme.groups, fields.problem);
}

}  // namespace

bool readAcme(Fields fields, AcmeSettings& acme) {
  if (!fields.isObject()) return fields.problem.set("field 'acme' expect object");
  acme.written.reset(zrtValueDeepClone(fields.object));  // Reading empties the nested objects.
  if (!acme.written) return fields.problem.outOfMemory();
  if (!fields.read("enabled", acme.enabled) ||
      !fields.readSecretFile("account_key_file", acme.accountKeyFile) ||
      !fields.read("email", acme.email) ||
      !fields.readSecretFile("dns_key_file", acme.dnsKeyFile) || !readSchedule(fields, acme) ||
      !readAuthorities(fields, acme)) {
    return false;
  }
  if (!acme.dnsKeyFile) return fields.problem.set("acme.dns_key_file required (dns-01)");
  if (!readGroups(fields, acme)) return false;
  if (!acme.enabled) std::puts("[cvn] acme: config present but disabled, daemon not started");
  return true;
}

}  // namespace cvn
