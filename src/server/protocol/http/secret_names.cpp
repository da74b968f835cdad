/*
 * Gathers the paths of files that must not be served and tells whether a requested path or an
 * entry of the app pack may be one of them. SecretNames::collect() fills a Collector from the new
 * configuration and from the generations that still run, then has it sort the paths by last name.
 * resemble() needs that order for its binary search.
 */
#include "server/protocol/http/secret_names.h"

#include "server/certificates/pem_identity.h"
#include "server/certificates/secret_file.h"
#include "server/config/host_settings.h"
#include "server/pack/app_files.h"

namespace cvn {
namespace {

using namespace zrt;

// Without a slash, rfind() gives npos, and npos + 1 is 0, so the whole path is its own last name.
std::string_view lastName(std::string_view path) { return path.substr(path.rfind('/') + 1); }

std::string_view nameOf(const Owned<char>& path) { return lastName(path.get()); }

// Each function is false if memory is short.
struct Collector {
  bool add(cstr path) {
    // A blank setting names no file, which is no failure.
    if (isBlank(path)) return true;
    Owned<char> resolved = resolveAppPath(path);
    return resolved && paths.push(std::move(resolved));
  }

  // Sites may offer them for download, unless the file holds a private key as well.
  bool addCertificates(cstr path) {
    SecretFile file(path);
    // A file that can't be read for another reason than its absence counts as secret, since nobody
    // knows what it holds.
    bool isPublic = file ? !holdsPrivateKey(file.text()) : file.systemCode == platform::kNotFound;
    return isPublic || add(path);
  }

  bool addFilesOf(const Config& config) {
    return add(config.path) &&
           std::ranges::all_of(config.secretFiles, [&](cstr path) { return add(path); });
  }

  bool addFilesOf(CVN_ServerInfo& server) {
    bool whole = true;
    for (const CVN_HostInfo& host : hostsOf(server)) {
      for (const HostSetting& each : kHostSettings) {
        if (each.kind == HostSetting::kSecretFile) whole &= add(host.*each.text);
        if (each.kind == HostSetting::kCertificates) whole &= addCertificates(host.*each.text);
      }
    }
    return whole;
  }

  void arrange() {
    // The last name comes first, so "/b/a.key" sorts before "/a/z.key". The full path comes second
    // and brings equal paths together, as std::unique() only drops neighbours.
    auto order = [](const Owned<char>& path) {
      return std::pair(nameOf(path), std::string_view(path.get()));
    };
    auto same = [](const Owned<char>& left, const Owned<char>& right) {
      return std::string_view(left.get()) == right.get();
    };
    std::ranges::sort(paths, {}, order);
    paths.truncate(std::unique(paths.begin(), paths.end(), same) - paths.begin());
  }

  Vector<Owned<char>>& paths;
};

}  // namespace

void releaseNames(SecretNames* names) {
  if (names->references.release()) destroy(names);
}

SecretNamesRef SecretNames::collect(Config& config, std::span<const GenerationRef> running) {
  SecretNamesRef names(new (onHeap()) SecretNames);
  if (!names || !(names->store = resolveAppPath(kAcmeStoreName))) return {};
  Collector collector{names->paths};
  bool whole = collector.add(platform::executablePath()) && collector.addFilesOf(config);
  for (ServerRecord& server : config.servers) whole &= collector.addFilesOf(server);
  for (const GenerationRef& each : running) {
    whole &= collector.addFilesOf(*each->config) && collector.addFilesOf(each->server);
  }
  // A list with gaps would let a secret through, so there is either a whole one or none.
  if (!whole) return {};
  collector.arrange();
  return names;
}

bool SecretNames::resemble(std::string_view path) const {
  // A false hit only costs SecretFiles::judge() a new search, so a matching last name is enough,
  // whatever its directory.
  return path.find(kAcmeStoreName) != path.npos ||
         std::ranges::binary_search(paths, lastName(path), {}, nameOf);
}

bool SecretNames::contain(const Pack::Entry& entry) const {
  auto isEntry = [&](const Owned<char>& secret) {
    std::string_view path = secret.get();
    if (!path.ends_with(lastName(entry.name))) return false;  // As nearly all do.
    std::optional<std::string_view> name = pathBelow(cvnAppPath(), path);
    // Entries are compared by address, so `entry` has to be the pack's own and not a copy. The
    // test of the ending above is only a quick filter: "/app/my.key" ends with "y.key", too.
    return name && findPacked(*name) == &entry;
  };
  return pathBelow(kAcmeStoreName, entry.name) || std::ranges::any_of(paths, isEntry);
}

}  // namespace cvn
