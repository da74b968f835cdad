// A parsed cvn.json.
//
// It owns the server and host records that scripts see, their texts, and the pieces of the document
// that their Custom members borrow. Every generation holds a reference to the configuration that
// its server came from, so the records outlive all that can still look at them.
#pragma once

#include <span>

#include "cvnbase.h"
#include "server/config/problem.h"
#include "zrt/core/ownership.h"
#include "zrt/core/vector.h"
#include "zrt/value.h"

namespace cvn {

using ValuePtr = zrt::Handle<zvalue, zrtValueRelease>;

// The folder of ACME's accounts and certificates, in the application directory.
inline constexpr cstr kAcmeStoreName = "acme-store";

// File names are as written: relative ones start at the application directory.
struct AcmeSettings {
  struct Authority {
    cstr name, url, caFile, eabKidFile, eabHmacFile;
  };
  // Domains that share one certificate.
  struct Group {
    cstr name, outDir;
    zrt::Vector<cstr> domains;
  };

  ValuePtr written;  // The whole object, for comparing. Null if there is none.
  bool enabled = false;
  cstr accountKeyFile = nullptr, email = nullptr, dnsKeyFile = nullptr;
  uint32 renewBeforeDays = 30;
  uint32 checkIntervalHours = 12;
  int32 checkHour = -1;  // Of the daily check, which replaces the interval; -1 for none.
  uint32 checkMinute = 0;
  zrt::Vector<Authority> authorities;  // In the order in which they are tried.
  zrt::Vector<Group> groups;
};

struct ServerRecord : CVN_ServerInfo {
  zrt::Vector<CVN_HostInfo> allHosts;  // The default host, then those of Hosts.
  zrt::Vector<CVN_HostInfo*> hostList;
};

inline std::span<CVN_HostInfo> hostsOf(CVN_ServerInfo& server) {
  return static_cast<ServerRecord&>(server).allHosts;
}

struct Config;
void releaseConfig(Config* config);
using ConfigRef = zrt::Handle<Config, releaseConfig>;

struct Config {
  ConfigRef retain() {
    references.retain();
    return ConfigRef(this);
  }

  cstr path = nullptr;  // Absolute. For a packed one, where it would lie on disk.
  ValuePtr root;        // Without "services".
  uint32 workers = 0;
  zrt::Vector<ServerRecord> servers;
  AcmeSettings acme;
  zrt::Vector<cstr> secretFiles;  // What is never served of the files that "acme" names.

  zrt::Vector<zrt::Owned<char>> texts;
  zrt::Vector<ValuePtr> values;
  zrt::RefCount references;
};

// `path` is absolute, and relative file names in the configuration start at its directory.
// `sourceName` stands for it in the message about a text that is no JSON object.
ConfigRef parseConfig(std::string_view text, cstr path, cstr sourceName, Problem& problem);
ConfigRef loadConfig(cstr path, Problem& problem);

// The servers and hosts as lines for the console, with secrets masked.
void printSummary(Config& config);

inline bool isBlank(cstr text) { return !text || !*text; }

// Null is the same as itself only.
inline bool sameText(cstr left, cstr right) {
  return left && right ? std::string_view(left) == right : left == right;
}

inline cstr listenAddress(const CVN_ServerInfo& server) {
  return server.IP ? server.IP : "0.0.0.0";
}

inline cstr tlsListenAddress(const CVN_ServerInfo& server) {
  return isBlank(server.IPTLS) ? listenAddress(server) : server.IPTLS;
}

inline bool hasScript(const CVN_HostInfo& host) {
  return !isBlank(host.DevFile) && (!host.DevLang || std::string_view(host.DevLang) == "c");
}

}  // namespace cvn
