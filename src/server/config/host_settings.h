// What each text among a host's settings is. The reader goes by this table, and so do a reload that
// looks for changes and the list of files that are never served: a new row reaches them all.
#pragma once

#include "server/config/fields.h"

namespace cvn {

struct HostSetting {
  enum Kind {
    kText,
    kFolder,
    kFolders,       // Separated by ';'.
    kSecretFile,    // Never served.
    kCertificates,  // A file, which is served unless it also holds a private key.
  };

  cstr name;
  Kind kind;
  cstr CVN_HostInfo::*text;
  bool inServer = false;  // A server may say it, too, on behalf of its default host.
};

inline constexpr HostSetting kHostSettings[] = {
    {"name", HostSetting::kText, &CVN_HostInfo::Name},
    {"host", HostSetting::kText, &CVN_HostInfo::Host},
    {"path", HostSetting::kFolder, &CVN_HostInfo::Path, true},
    {"devlang", HostSetting::kText, &CVN_HostInfo::DevLang, true},
    {"devfile", HostSetting::kSecretFile, &CVN_HostInfo::DevFile, true},
    {"tls_ca", HostSetting::kCertificates, &CVN_HostInfo::TlsCA},
    {"tls_cert", HostSetting::kCertificates, &CVN_HostInfo::TlsCert},
    {"tls_key", HostSetting::kSecretFile, &CVN_HostInfo::TlsKey},
    {"dev_inc", HostSetting::kFolders, &CVN_HostInfo::DevInc, true},
    {"dev_lib", HostSetting::kFolders, &CVN_HostInfo::DevLib, true},
};

}  // namespace cvn
