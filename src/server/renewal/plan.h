// The "acme" settings with all that they name: paths resolved, and secrets read. That happens once,
// at the start, so a mistake shows while somebody is looking.
#pragma once

#include "common/secret.h"
#include "server/config/config.h"
#include "zacme.h"

namespace cvn {

struct RenewalPlan {
  using Text = zrt::common::SecretText;

  // As in the settings, with its files read.
  struct Authority {
    Text name;
    cstr url;
    Text caPem, eabKid, eabHmac;  // Null unless configured.
  };

  struct DnsProvider : zacmednsprovider {
    DnsProvider() : zacmednsprovider{} {}
    DnsProvider(const DnsProvider&) = delete;
    ~DnsProvider() { zrtAcmeDnsAliProviderUnit(this); }
  };

  explicit RenewalPlan(Config& source) : config(source.retain()), settings(source.acme) {}

  [[nodiscard]] bool load(Problem& problem);

  // Gives access to the domains' DNS records, by way of the engine.
  [[nodiscard]] bool openDns(znetengine* engine, DnsProvider& provider, Problem& problem) const;

  ConfigRef config;
  const AcmeSettings& settings;
  zrt::Vector<zrt::Owned<char>> outDirs;  // One for each of the settings' groups.
  zrt::Vector<Authority> authorities;
  zrt::Owned<char> storeRoot;
  // An empty file in the store, as old as the last order that hasn't succeeded, or not yet. A stop
  // removes it. So whoever finds it follows a process that has died.
  zrt::Owned<char> lastFailure;
  Text accountKey;  // May be null.
  Text dnsKeyId, dnsSecret;
};

}  // namespace cvn
