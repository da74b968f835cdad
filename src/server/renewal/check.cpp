/*
 * Keeps the certificate of one group valid and puts it where its TLS servers find it. run() first
 * looks for a stored certificate with enough days left, and asks the configured authorities in
 * turn if there is none. deliver() then writes the files that are missing or different and has the
 * servers take them up. If no authority delivers, the check still succeeds as long as the stored
 * certificate isn't about to expire.
 */
#include "server/renewal/check.h"

#include <array>

#include "acme/store.h"
#include "server/certificates/groups.h"
#include "server/certificates/secret_file.h"
#include "zacme.h"
#include "zrt/core/concat.h"
#include "zrt/file/file.h"

namespace cvn {
namespace {

using namespace zrt;
using Authority = RenewalPlan::Authority;

// 300 s in microseconds. Each authority is given this anew, so falling back from one to another
// can take twice as long.
constexpr uint64 kIssueBudgetUs = 300'000'000;
constexpr int32 kUrgentDays = 3;

// Owns what the library puts into it and frees that at the end. A copy would free the same data
// twice, so there is none.
struct Grant : zacmeissuegrant {
  Grant() : zacmeissuegrant{} {}
  Grant(const Grant&) = delete;
  ~Grant() { zrtAcmeGrantUnit(this); }

  bool renewed = false;
};

struct Published {
  cstr name;
  std::string_view content;
  uint32 mode = file::kSharedFileMode;
};
using Files = std::array<Published, 4>;

// The chain is cut behind its first certificate. Without one, that part is empty.
Files filesOf(const Grant& grant) {
  std::string_view chain = grant.sFullchainPem, marker = "-----END CERTIFICATE-----";
  size_t at = chain.find(marker);
  // Line breaks behind the marker stay with the first part, so the two parts joined give the chain
  // again. If nothing but line breaks follows, the search finds no position, the first part takes
  // everything and "ca.pem" is empty.
  std::string_view leaf =
      chain.substr(0, at == chain.npos ? 0 : chain.find_first_not_of("\r\n", at + marker.size()));
  return {{{"cert.pem", leaf},
           {"ca.pem", chain.substr(leaf.size())},
           {"key.pem", grant.sKeyPem, file::kPrivateFileMode},
           {"fullchain.pem", chain}}};
}

class Check {
 public:
  Check(const RenewalPlan& plan, size_t index, znetengine* engine, zcancel* stop)
      : plan_(plan),
        group_(plan.settings.groups[index]),
        outDir_(plan.outDirs[index].get()),
        engine_(engine),
        stop_(stop) {}

  bool run() {
    if (const AcmeSettings::Group* rival = rivalOf(plan_.settings, group_)) {
      // A skipped group counts as a success. Two groups writing to one folder would overwrite each
      // other's files at each check.
      return say("out_dir is that of '%s', skip", rival->name).as(true);
    }
    if (serversOf(plan_.settings, group_).empty()) {
      return say("out_dir not referenced by any tls host, skip").as(true);
    }
    for (cstr domain : group_.domains) {
      if (!domains_.push(strView(domain))) return false;
    }
    if (!zrtDirCreateAll(outDir_)) {
      say("create out_dir failed: %s", outDir_);
      return explain(zrtGetError());
    }
    file::removeWriteDrafts(outDir_);
    Grant grant;
    // The order matters: asking an authority is the last resort, and both ways fill the same grant
    // for deliver().
    const Authority* origin = load(plan_.settings.renewBeforeDays, grant);
    if (!origin) origin = renew(grant);
    // With renewal 30 days ahead and 20 days left, a failed renewal still returns true, as 20 is
    // more than kUrgentDays. With 2 days left it returns false.
    return origin ? deliver(*origin, grant) : load(kUrgentDays, grant) != nullptr;
  }

 private:
  // The result stands for failure in whatever type the caller returns, false or null, so a message
  // and the return fit in one statement. Text beyond the buffer is cut.
  [[gnu::format(printf, 2, 3)]] Failed say(cstr format, ...) const {
    char text[2048];
    va_list arguments;
    va_start(arguments, format);
    std::vsnprintf(text, sizeof text, format, arguments);
    va_end(arguments);
    std::printf("[cvn] acme '%s': %s\n", group_.name, text);
    return {};
  }

  // The stored certificate, if it has the days left and comes from an authority that is configured.
  // Which one doesn't matter, or a fall-back would be left again at each check.
  const Authority* load(int32 days, Grant& grant) const {
    // The store is asked for each authority in the configured order, and the first match wins. A
    // null result means that renewal is due.
    for (const Authority& each : plan_.authorities) {
      if (acme::loadGood(plan_.storeRoot.get(), group_.domains[0], domains_, days, each.url,
                         grant)) {
        return &each;
      }
    }
    return nullptr;
  }

  const Authority* renew(Grant& grant) {
    Problem problem;
    if (!plan_.openDns(engine_, dns_, problem)) {
      say("%s", problem.text());
      return explain(zrtGetError());
    }
    // Asking also makes the store, if need be.
    if (acme::hasRoom(plan_.storeRoot.get(), group_.domains[0])) {
      // Written before the first attempt and deleted only on success, so it also remains if the
      // process ends in between. It then tells that an attempt was made and brought no
      // certificate.
      zrtFileWriteAll(plan_.lastFailure.get(), {});
    }
    for (const Authority& authority : plan_.authorities) {
      if (obtain(authority, grant)) {
        zrtFileDelete(plan_.lastFailure.get());
        return &authority;
      }
      // After a stop, the remaining authorities aren't tried and no failure is printed for this
      // one.
      if (zrtCancelRequested(stop_)) return nullptr;
      // The last authority has none behind it, so the note about falling back is left out there.
      say("ca '%s' failed: %s%s", authority.name.get(),
          zrtGetError() ? zrtErrorMessage(zrtGetError()) : "unknown",
          &authority + 1 == plan_.authorities.end() ? "" : ", falling back to next ca");
      explain(zrtErrorCause(zrtGetError()));
    }
    return say("all %zu ca(s) failed, retry next cycle", plan_.authorities.size());
  }

  Failed explain(const zerror* error) const {
    return error ? say("  because: %s", acme::explain(error).c_str()) : Failed();
  }

  bool obtain(const Authority& authority, Grant& grant) {
    // Without this, an attempt that fails without setting an error would be reported with the
    // error of an earlier step instead of "unknown".
    zrtClearError();
    zacmeaccountconfig account{.sDirectoryUrl = authority.url,
                               .sAccountKeyPem = plan_.accountKey.get(),
                               .Eab = {authority.eabKid.get(), authority.eabHmac.get()},
                               .sContactEmail = plan_.settings.email};
    zacmeobtainconfig config{.pAccount = &account,
                             .sCaPem = authority.caPem.get(),
                             .pBorrowedEngine = engine_,
                             .uIssueTimeoutUs = kIssueBudgetUs,
                             .sStoreRoot = plan_.storeRoot.get(),
                             .iRenewalDays = int32(plan_.settings.renewBeforeDays),
                             .pCancel = stop_};
    return zrtAcmeObtain(&config, domains_.data(), domains_.size(), &dns_, &grant, &grant.renewed);
  }

  bool deliver(const Authority& authority, const Grant& grant) {
    Files files = filesOf(grant);
    // Files can be out of date without a renewal, for instance after an earlier write failed. They
    // are then written again from the stored certificate, without asking an authority.
    bool isNew =
        grant.renewed || !std::ranges::all_of(files, [&](auto& file) { return isThere(file); });
    // An empty first certificate is caught before anything is written. Each file is replaced
    // atomically but the four aren't replaced as one, so a failure may leave new files beside old
    // ones. The next check sees the difference and writes all of them again.
    if (isNew && (files[0].content.empty() ||
                  !std::ranges::all_of(files, [&](auto& file) { return publish(file); }))) {
      say("write cert files failed: %s", outDir_);
      return explain(zrtGetError());
    }
    Vector<Owned<char>> servers = serversOf(plan_.settings, group_);
    if (isNew) {
      say("renewed via %s, refreshing %zu server(s)", authority.name.get(), servers.size());
    } else {
      say("certificate valid (via %s), no renew needed", authority.name.get());
    }
    for (const Owned<char>& server : servers) {
      // Even then, since it may have failed to take the certificate up before.
      if (!isNew && !isEnabled(server.get())) continue;
      char message[256];
      // A failed refresh is only printed and doesn't fail the check, since the files are in place
      // and a later check asks the server again.
      if (!cvnTlsRefresh(server.get(), message, sizeof message)) {
        say("tls refresh '%s' failed: %s", server.get(), message);
      } else if (isNew) {
        say("tls refresh '%s' ok", server.get());
      }
    }
    return true;
  }

  // The handle gives the server back on return, and a server that no longer exists counts as
  // disabled.
  static bool isEnabled(cstr server) {
    Handle<CVN_ServerInfo, cvnServerRelease> found(cvnServerFind(server));
    return found && found->Enabled;
  }

  // Compares the whole content, so a file that was edited or cut short counts as missing, as does
  // one that can't be read.
  bool isThere(const Published& file) const {
    Owned<char> path = concat({outDir_, "/", file.name});
    if (!path) return false;
    SecretFile found(path.get());
    return found && found.text() == file.content;
  }

  bool publish(const Published& file) const {
    Owned<char> path = concat({outDir_, "/", file.name});
    return path && file::writeFileAtomic(path.get(), bytesView(file.content), file.mode);
  }

  // The plan and its group are borrowed, and so are the names in `domains_`, so the plan has to
  // outlive the check.
  const RenewalPlan& plan_;
  const AcmeSettings::Group& group_;
  cstr outDir_;
  Vector<zstrview> domains_;
  znetengine* engine_;
  zcancel* stop_;
  RenewalPlan::DnsProvider dns_;
};

}  // namespace

bool checkGroup(const RenewalPlan& plan, size_t index, znetengine* engine, zcancel* stop) {
  return Check(plan, index, engine, stop).run();
}

// The names are copied, so the caller can use them after the enumeration has ended. `group` has to
// be an element of `acme` itself, because groups are compared by address and a copy would match no
// host.
Vector<Owned<char>> serversOf(const AcmeSettings& acme, const AcmeSettings::Group& group) {
  Vector<Owned<char>> names;
  auto visit = [&](CVN_ServerInfo& server) {
    auto isInGroup = [&](CVN_HostInfo& host) { return groupOf(acme, host.TlsCert) == &group; };
    // True goes on to the next server, so one without TLS or without a host in the group is merely
    // passed over. Only a failed allocation returns false.
    if (!server.TLS || std::ranges::none_of(hostsOf(server), isInGroup)) return true;
    Owned<char> name = concat({server.Name});
    return name && names.push(std::move(name));
  };
  // The callback is a plain function pointer and can't capture, so `visit` travels through the
  // data pointer and is cast back to its own type.
  cvnEnumServers([](CVN_ServerInfo* server,
                    ptr data) { return (*static_cast<decltype(visit)*>(data))(*server); },
                 &visit);
  return names;
}

}  // namespace cvn
