#include "server/protocol/http/secret_files.h"

#include "platform/crash_report.h"
#include "platform/system_error.h"
#include "server/pack/app_files.h"
#include "zrt/core/concat.h"
#include "zrt/file/draft.h"

namespace cvn {
namespace {

using namespace zrt;

// Where a running process keeps a file open, whatever becomes of its name.
constexpr cstr kOpenFiles[] = {platform::kRunningExecutable, platform::kStandardOutput,
                               platform::kStandardError};

// How often to look again without a reason in the file itself. So a secret name may lead for that
// long, through a swapped link or directory, to an old file that is asked for by another name.
constexpr ztime kInterval = 10 * ZRT_TIME_SECOND;

// File systems take their stamps from a clock that ticks every few milliseconds, and some count
// only every other second. This is the latest time that a stamp can stand for.
ztime latestTime(ztime stamp) {
  return stamp + (stamp % ZRT_TIME_SECOND ? 20 * ZRT_TIME_MILLISECOND : 2 * ZRT_TIME_SECOND);
}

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

using Identity = std::pair<uint64, uint64>;

Identity identityOf(const zfileinfo& file) { return {file.Device, file.Identity}; }

}  // namespace

// One look at where the names lead. The directory that a site serves may have lost its name to
// another since it was opened, so what is secret in there is looked up there, too.
struct SecretFiles::Search {
  explicit Search(const SecretNames& names, const zroot* site = nullptr) {
    IsolateError isolated;
    whole = walk(names.store.get());
    for (cstr path : kOpenFiles) whole &= note(path);
    for (const Owned<char>& path : names.paths) {
      whole &= note(path.get());
      std::optional<std::string_view> inside;
      if (site) inside = pathBelow(zrtRootPath(site), path.get());
      if (inside) whole &= note({int(zrtRootNative(site)), inside->data()});
    }
  }

  size_t count(const Identity& identity) const {
    return std::ranges::count(secrets, identity, &Secret::identity);
  }

  const ztime start = zrtNow();
  Vector<Secret> secrets;
  bool whole;  // Or else memory or descriptors were short.

 private:
  // What doesn't exist is no failure.
  bool note(platform::Place place, zfiletype* type = nullptr) {
    zfileinfo info;
    if (platform::statPath(place, true, &info) != 0) return true;
    if (type) *type = info.Type;
    return secrets.push({identityOf(info), start});
  }

  bool walk(cstr store) {
    Vector<Owned<char>> pending;
    if (!pending.push(concat({store}))) return false;
    while (!pending.empty()) {
      Owned<char> path = std::move(pending.back());
      pending.pop();
      zfiletype type = ZFILE_TYPE_NONE;
      if (!path || !note(path.get(), &type)) return false;
      if (type != ZFILE_TYPE_DIRECTORY) continue;
      bool seen = count(secrets.back().identity) > 1;  // Links can lead in a circle.
      if (!seen && !listInto(pending, path.get())) return false;
    }
    return true;
  }
};

SecretFiles& SecretFiles::ofProcess() {
  static constinit SecretFiles files;
  return files;
}

bool SecretFiles::hide(SecretNamesRef names) {
  if (!names) return false;
  Search search(*names);
  Lock lock(mutex_);
  names_.swap(names);
  return search.whole && learn(search);
}

bool SecretFiles::contains(const Pack::Entry& entry) {
  Lock lock(mutex_);
  return names_->contain(entry);
}

SecretFiles::Finding SecretFiles::judge(const zroot* site, std::string_view path,
                                        const zfileinfo& file, ztime asked) {
  std::string_view name = path.substr(path.rfind('/') + 1);
  if (platform::isCrashFile(name, file.Mode) || name.starts_with(file::kWritePrefix)) {
    return Finding::kSecret;
  }
  SecretNamesRef names;
  {
    Lock lock(mutex_);
    ztime changed = latestTime(file.Changed);
    if (changed < lastSeen(file)) return Finding::kSecret;
    bool due = std::abs(asked - renewed_) > kInterval;  // The clock may have been set back.
    if (due) renewed_ = asked;
    if (!due && changed < searched_ && !names_->resemble(path)) {
      return learned_ < asked ? Finding::kPublic : Finding::kPublicIfInPlace;
    }
    names = names_->retain();
  }
  Search search(*names, site);
  bool secret = search.count(identityOf(file));
  Lock lock(mutex_);
  // Without memory to learn from it, the next request has to search again.
  if (search.whole && names_ == names) (void)learn(search);
  if (secret) return Finding::kSecret;
  return search.whole ? Finding::kPublicIfInPlace : Finding::kUnknown;
}

ztime SecretFiles::lastSeen(const zfileinfo& file) const {
  Identity identity = identityOf(file);
  const Secret* found = std::ranges::lower_bound(secrets_, identity, {}, &Secret::identity);
  return found != secrets_.end() && found->identity == identity ? found->seen : INT64_MIN;
}

bool SecretFiles::learn(const Search& search) {
  if (!secrets_.append(search.secrets)) return false;
  auto latestFirst = [](const Secret& each) { return std::pair(each.identity, -each.seen); };
  std::ranges::sort(secrets_, {}, latestFirst);
  auto areSame = [](const Secret& a, const Secret& b) { return a.identity == b.identity; };
  secrets_.truncate(std::unique(secrets_.begin(), secrets_.end(), areSame) - secrets_.begin());
  searched_ = search.start;
  learned_ = zrtNow();
  return true;
}

}  // namespace cvn
