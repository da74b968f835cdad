// The "acme" settings with all that they name: paths resolved, and secrets read. That happens once,
// at the start, so a mistake shows while somebody is looking.
#pragma once

#include "acme/common.h"
#include "server/config/config.h"

namespace cvn {

struct RenewalPlan {
  using Text = zrt::acme::SecretText;

  struct Authority {
    Text name;
    cstr url;
    Text caPem, eabKid, eabHmac;  // Null unless configured.
  };

  explicit RenewalPlan(Config& source) : config(source.retain()), settings(source.acme) {}

  [[nodiscard]] bool load(Problem& problem);

  ConfigRef config;
  const AcmeSettings& settings;
  zrt::Vector<zrt::Owned<char>> outDirs;  // One for each of the settings' groups.
  zrt::Vector<Authority> authorities;     // In the order in which they are tried.
  zrt::Owned<char> storeRoot;
  Text accountKey;  // May be null.
  Text dnsKeyId, dnsSecret;
};

}  // namespace cvn
