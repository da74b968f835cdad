#include "server/protocol/http/secret_files.h"

#include "platform/crash_report.h"
#include "platform/system_error.h"
#include "server/pack/app_files.h"
#include "zrt/core/concat.h"
#include "zrt/path.h"

namespace cvn {
namespace {

using namespace zrt;

// File systems stamp their files from a coarse clock.
constexpr ztime kStampError = ZRT_TIME_SECOND;

std::string_view lastName(std::string_view path) { return path.substr(path.rfind('/') + 1); }

std::string_view nameOf(const Owned<char>& path) { return lastName(path.get()); }

// A directory that we may not list is somebody else's, and counts as empty.
bool listInto(Vector<Owned<char>>& paths, cstr directory) {
  platform::Listing listing;
  if (int code = listing.open(directory)) return platform::errorKind(code) == ZERR_PERMISSION;
  cstr name;
  for (zfiletype type; listing.next(&name, &type) == 0;) {
    if (!name) return true;
    bool dots = name == std::string_view(".") || name == std::string_view("..");
    if (!dots && !paths.push(concat({directory, "/", name}))) return false;
  }
  return false;
}

// Each function is false if memory is short.
struct Collector {
  bool add(cstr path, cstr below = nullptr) {
    if (isBlank(path)) return true;
    Owned<char> resolved = resolveAppPath(path);
    if (resolved && below) resolved.reset(zrtPathJoin(resolved.get(), below));
    return resolved && paths.push(std::move(resolved));
  }

  bool addOwnFiles(const Config& config) {
    const AcmeSettings& acme = config.acme;
    bool whole = true;
    for (cstr path :
         {config.path, acme.accountKeyFile, acme.dnsKeyFile, platform::executablePath(),
          platform::kRunningExecutable, platform::kStandardOutput, platform::kStandardError}) {
      whole &= add(path);
    }
    for (const auto& directory : acme.directories) {
      whole &= add(directory.eabKidFile) && add(directory.eabHmacFile);
    }
    for (const auto& certificate : acme.certificates) whole &= add(certificate.outDir, "key.pem");
    return whole;
  }

  bool addHostFiles(CVN_ServerInfo& server) {
    auto addFiles = [&](const CVN_HostInfo& host) { return add(host.DevFile) && add(host.TlsKey); };
    return std::ranges::all_of(hostsOf(server), addFiles);
  }

  void arrange() {
    auto order = [](const Owned<char>& path) {
      return std::pair(nameOf(path), std::string_view(path.get()));
    };
    auto same = [](const Owned<char>& left, const Owned<char>& right) {
      return std::string_view(left.get()) == right.get();
    };
    std::ranges::sort(paths, {}, order);
    paths.truncate(std::unique(paths.begin(), paths.end(), same) - paths.begin());
  }

  Vector<Owned<char>> paths;
};

}  // namespace

SecretFiles& SecretFiles::ofProcess() {
  static constinit SecretFiles files;
  return files;
}

bool SecretFiles::collect(Config& config, std::span<const GenerationRef> running) {
  Collector found;
  bool whole = found.addOwnFiles(config);
  for (ServerRecord& server : config.servers) whole &= found.addHostFiles(server);
  for (const GenerationRef& each : running) {
    whole &= found.addOwnFiles(*each->config) && found.addHostFiles(each->server);
  }
  found.arrange();
  Owned<char> store = resolveAppPath(kAcmeStoreName);
  if (!whole || !store) return false;

  Lock lock(mutex_);
  paths_.swap(found.paths);
  store_.swap(store);
  coveredUntil_ = INT64_MIN;
  return true;
}

bool SecretFiles::contains(std::string_view path, const zfileinfo& file) {
  std::string_view name = lastName(path);
  if (platform::isCrashFile(name, file.Mode)) return true;
  Lock lock(mutex_);
  // A file that came with a renamed directory can be new in its place, though it has not changed.
  bool suspect = path.find(kAcmeStoreName) != path.npos ||
                 std::ranges::binary_search(paths_, name, {}, nameOf);
  auto listed = [&] {
    return std::count(identities_.begin(), identities_.end(), Identity{file.Device, file.Identity});
  };
  // One that is listed is looked at again, too: its inode may have passed to another file.
  if (!suspect && file.Changed < coveredUntil_ && !listed()) return false;
  return !scan() || listed();
}

bool SecretFiles::contains(const Pack::Entry& entry) {
  auto isEntry = [&](const Owned<char>& secret) {
    std::string_view path = secret.get();
    if (!path.ends_with(lastName(entry.name))) return false;  // As nearly all do.
    std::optional<std::string_view> name = pathBelow(cvnAppPath(), path);
    return name && findPacked(*name) == &entry;
  };
  Lock lock(mutex_);
  return pathBelow(kAcmeStoreName, entry.name) || std::ranges::any_of(paths_, isEntry);
}

bool SecretFiles::scan() {
  IsolateError isolated;
  ztime start = zrtNow();
  identities_.clear();
  zfileinfo info;
  bool whole = scanStore();
  for (const Owned<char>& path : paths_) whole &= note(path.get(), info);
  coveredUntil_ = whole ? start - kStampError : INT64_MIN;
  return whole;
}

// What doesn't exist has the type NONE, and is no failure.
bool SecretFiles::note(cstr path, zfileinfo& info) {
  info.Type = ZFILE_TYPE_NONE;
  return platform::statPath(path, true, &info) != 0 ||
         identities_.push({info.Device, info.Identity});
}

bool SecretFiles::scanStore() {
  Vector<Owned<char>> pending;
  if (!pending.push(concat({store_.get()}))) return false;
  while (!pending.empty()) {
    Owned<char> path = std::move(pending.back());
    pending.pop();
    zfileinfo info;
    if (!path || !note(path.get(), info)) return false;
    if (info.Type != ZFILE_TYPE_DIRECTORY) continue;
    // Links can lead in a circle.
    bool seen = std::count(identities_.begin(), identities_.end(), identities_.back()) > 1;
    if (!seen && !listInto(pending, path.get())) return false;
  }
  return true;
}

}  // namespace cvn
