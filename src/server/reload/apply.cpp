/*
 * Replaces running servers with those of a freshly read configuration, in two phases. First it
 * plans: it parses the text, compares each server with the running one and builds a candidate for
 * what may change; a refusal here leaves the running topology as it was. Then commit() checks the
 * listeners, initializes the scripts, publishes the new topology under the registry's lock and
 * retires what it replaced. next_ gathers the new topology and candidates_ the generations built
 * for it, while kept generations are in next_ alone.
 */
#include "server/reload/apply.h"

#include <cinttypes>

#include "server/certificates/stand_in.h"
#include "server/config/listener.h"
#include "server/generation/registry.h"
#include "server/listener/refresh.h"
#include "server/protocol/connection.h"
#include "server/protocol/drivers.h"
#include "server/protocol/http/secret_files.h"
#include "server/reload/candidate.h"
#include "server/reload/changes.h"
#include "server/renewal/daemon.h"
#include "zrt/core/view.h"

namespace cvn {
namespace {

using namespace zrt;

// Looks in the live topology, so during a reload it must be called after publish() to know the new
// hosts' files.
bool isCertificateOfHost(cstr file) {
  auto isNamedBy = [&](const CVN_HostInfo& host) { return sameText(host.TlsCert, file); };
  return std::ranges::any_of(registry::topology().servers, [&](const GenerationRef& each) {
    return std::ranges::any_of(hostsOf(each->server), isNamedBy);
  });
}

class Reload {
 public:
  Reload(const ReloadOrder& order, Snapshot& snapshot, Problem& problem)
      : order_(order), snapshot_(snapshot), problem_(problem) {}

  bool run() {
    text_ = snapshot_.read(order_.configPath).content;
    if (!text_.Data) {
      Problem reason;
      *order_.configPath
          ? reason.set("can't read %s: %s", order_.configPath, describeError().text())
          : reason.set("a packed configuration is never reloaded");
      std::printf("[cvn] reload failed: %s\n", reason.text());
      return problem_.set("config snapshot read failed: %s", reason.text());
    }
    return order_.server ? reloadOne(order_.server) : reloadAll();
  }

 private:
  // For a reason that nothing else has put on the console.
  Failed refuse(cstr reason) {
    std::printf("[cvn] reload failed: %s\n", reason);
    return problem_.set("%s", reason);
  }

  bool reloadAll() {
    if (!parse("reload all: config snapshot parse failed") || !reserve(wanted().size()))
      return false;
    for (CVN_ServerInfo& server : wanted()) {
      if (!planAmongAll(server)) return false;
    }
    // Other servers that are gone from the configuration need no step here: publish() takes their
    // slots away, and commit() retires them.
    for (const GenerationRef& old : running_.servers) {
      if (!isCustom(old->server) || next_.find(old->server.Name)) continue;
      std::printf("[cvn] reload all rejected: removing custom server '%s' requires restart\n",
                  old->server.Name);
      return problem_.set("removing custom server requires restart");
    }
    if (!commit()) return false;
    std::printf("[cvn] reload all: revision %" PRIu64
                " active (%zu servers); old generations draining\n",
                snapshot_.revision(), running_.servers.size());
    return true;
  }

  bool planAmongAll(CVN_ServerInfo& server) {
    Generation* old = running_.find(server.Name);
    // Checked on both sides, so a server that turns custom, or stops being so, can't slip through
    // to addCandidate().
    if (isCustom(server) || (old && isCustom(old->server))) return keepCustom(old, server);
    ListenerChange change = compare(old, server);
    if (change == ListenerChange::kInPlace) {
      cstr field = changedListenerField(old->server, server);
      std::printf(
          "[cvn] reload all rejected: server '%s' changed immutable same-endpoint field '%s'; "
          "restart required\n",
          server.Name, field);
      return failToChange(field);
    }
    return addCandidate(old, server, change);
  }

  // Nobody knows what its script has opened, so it can only stay as it is.
  bool keepCustom(Generation* old, CVN_ServerInfo& server) {
    if (old && sameSettings(old->server, server)) {
      next_.servers.pushReserved(old->retain());
      return true;
    }
    std::printf("[cvn] reload all rejected: custom server '%s' changed/added; restart required\n",
                server.Name);
    return problem_.set("custom server topology/config changed; restart required");
  }

  bool reloadOne(cstr name) {
    Generation* old = running_.find(name);
    if (!canReplace(old) || !parse("server reload: config re-parse failed")) return false;
    CVN_ServerInfo* server = findReplacement(name);
    if (!server || !reserve(running_.servers.size())) return false;
    ListenerChange change = compare(old, *server);
    if (change == ListenerChange::kInPlace) {
      cstr field = changedListenerField(old->server, *server);
      std::printf(
          "[cvn] server reload '%s' rejected: same endpoint changed an immutable listener field "
          "(class/tls/ip_tls/port_tls/backlog/recv_limit); restart or change endpoint: '%s'\n",
          name, field);
      return failToChange(field);
    }
    // The others are retained as they are, in their old order. The new topology thus has the very
    // same generations, which keeps commit() from retiring them.
    for (const GenerationRef& each : running_.servers) {
      if (each.get() != old) {
        next_.servers.pushReserved(each->retain());
      } else if (!addCandidate(old, *server, change)) {
        return false;
      }
    }
    return commit();
  }

  Failed failToChange(cstr field) {
    return problem_.set("same endpoint changed immutable listener field '%s'; restart required",
                        field);
  }

  bool canReplace(Generation* old) {
    // An order for a host only checks that the host is there, now and in the new configuration;
    // the whole server is replaced all the same.
    if (order_.host && !(old && cvnHostFind(&old->server, order_.host))) {
      return refuse("reload target host not found");
    }
    if (!old) return refuse("server not found");
    if (!isCustom(old->server)) return true;
    std::printf(
        "[cvn] server reload rejected for custom server '%s': raw application resources have no "
        "terminal lease\n",
        old->server.Name);
    return problem_.set("server class cannot reload online");
  }

  CVN_ServerInfo* findReplacement(cstr name) {
    auto named = [&](CVN_ServerInfo& each) { return std::string_view(each.Name) == name; };
    CVN_ServerInfo* server = std::ranges::find_if(wanted(), named);
    if (server == wanted().end()) {
      std::printf("[cvn] server reload: '%s' no longer exists (use reload-all to remove)\n", name);
      return problem_.set("server no longer exists; use reload-all");
    }
    if (order_.host && !cvnHostFind(server, order_.host)) {
      std::printf("[cvn] host reload: '%s/%s' no longer exists in desired config\n", name,
                  order_.host);
      return problem_.set("target host no longer exists in desired config");
    }
    if (!isCustom(*server)) return server;
    std::printf(
        "[cvn] server reload '%s' rejected: target custom generation has no lease boundary\n",
        name);
    return problem_.set("custom server has no online terminal lease boundary");
  }

  // ---- The steps that both kinds share ----

  Vector<ServerRecord>& wanted() { return next_.config->servers; }

  bool parse(cstr complaint) {
    next_.config = parseConfig(asText(text_), order_.configPath, order_.configPath, problem_);
    if (!next_.config) {
      std::printf("[cvn] %s: %s\n", complaint, problem_.text());
      return false;
    }
    // Covers the names of both the new configuration and the running servers, since the latter
    // stay if the reload fails and drain if it succeeds. It comes before any candidate is built.
    if (!SecretFiles::ofProcess().hide(SecretNames::collect(*next_.config, running_.servers))) {
      return refuse("out of memory");
    }
    acme_daemon::compareSettings(*running_.config, *next_.config);
    if (next_.config->workers == running_.config->workers) return true;
    std::printf(
        "[cvn] reload rejected: engine.workers is process-immutable (%u -> %u); restart required\n",
        running_.config->workers, next_.config->workers);
    return problem_.set("engine.workers changed; restart required");
  }

  bool reserve(size_t servers) {
    // With the room set aside here, each pushReserved() later needs no memory and can't fail
    // halfway.
    return (next_.servers.reserve(servers) && candidates_.reserve(servers)) ||
           refuse("out of memory while building reload plan");
  }

  ListenerChange compare(Generation* old, CVN_ServerInfo& server) {
    // A server that is not running yet has no listener to compare, so it is treated like one that
    // moves to another endpoint.
    if (!old) return ListenerChange::kElsewhere;
    if (windowChanged(old->server, server)) {
      std::printf("[cvn] app '%s': window fields changed; restart required to apply\n",
                  server.Name);
    }
    recallPort(server);
    return compareListeners(old->server, server);
  }

  // In place of sockets that have failed, it binds its own.
  bool addCandidate(Generation* old, CVN_ServerInfo& server, ListenerChange change) {
    server.Engine = order_.engine;
    server.ConfigOwner = next_.config.get();
    // The second argument says whether to take over the old listener. kNone never comes with a
    // null `old`, as compare() answers kElsewhere then, so the slot may be read. An unchanged
    // listener whose sockets have failed gives false, and so does a new endpoint.
    Candidate candidate(old, change == ListenerChange::kNone && old->slot->intact());
    if (!candidate.build(server, *next_.config, snapshot_, problem_)) return giveUp(server);
    next_.servers.pushReserved(candidate.generation().retain());
    candidates_.pushReserved(std::move(candidate));
    return true;
  }

  Failed giveUp(const CVN_ServerInfo& server) {
    std::printf(order_.server
                    ? "[cvn] server reload '%s': candidate failed: %s; old generation unchanged\n"
                    : "[cvn] reload all: candidate '%s' failed: %s; active revision unchanged\n",
                server.Name, problem_.text());
    return {};
  }

  bool commit() {
    // Every candidate is checked before any is initialized, so one bad listener refuses the reload
    // while no candidate has been initialized yet.
    if (!std::ranges::all_of(candidates_, &Candidate::canListen)) {
      return refuse("listener preflight failed before script staging");
    }
    if (!order_.mayCommit()) return false;
    // A failure here, even of the last one, still leaves the running topology untouched, since
    // nothing is published before the loop is done.
    for (Candidate& candidate : candidates_) {
      if (!candidate.initialize(problem_)) return giveUp(candidate.generation().server);
    }
    // `before` holds the references of the old topology, so the old generations are still there to
    // be retired below.
    Topology before = publish();
    for (const Candidate& candidate : candidates_) {
      candidate.warnOfLostGuards();
      if (!order_.server && !candidate.inherits()) continue;
      std::printf("[cvn] server reload '%s': candidate active%s; old generation draining\n",
                  candidate.generation().server.Name,
                  candidate.inherits() ? " on retained listener" : "");
    }
    for (const GenerationRef& old : before.servers) {
      // running_ shows the new topology by now. A kept generation is found there under its name as
      // the same object and is spared; a replaced one finds its successor, a removed one nothing,
      // and both are retired.
      if (running_.find(old->server.Name) != old.get()) old->retire();
    }
    Connection::announceReload(order_.engine);
    // If the count was 4 when this reload began and is 5 now, a refresh came in between, and each
    // new TLS server is refreshed again.
    if (refreshCount() != refreshesBefore_) refreshCandidates();
    stand_in::forgetUnless(isCertificateOfHost);
    acme_daemon::replaceStandIns();
    return true;
  }

  // A certificate that was renewed during this reload may have gone to the old generation only.
  void refreshCandidates() {
    for (const Candidate& candidate : candidates_) {
      const CVN_ServerInfo& server = candidate.generation().server;
      if (server.TLS) cvnTlsRefresh(server.Name, nullptr, 0);
    }
  }

  Topology publish() {
    // One lock spans the listeners' handover and the swap of the topology, so whoever takes it
    // sees either all old or all new.
    Lock lock(registry::mutex());
    for (Candidate& candidate : candidates_) candidate.publish();
    for (const GenerationRef& old : running_.servers) {
      // Asked before next_ is moved into the registry, while it can still tell which generations
      // stay.
      if (old->slot && next_.find(old->server.Name) != old.get()) old->slot->handTo(nullptr);
    }
    return registry::replace(std::move(next_));
  }

  const ReloadOrder& order_;
  Snapshot& snapshot_;
  Problem& problem_;
  // A reference to the registry's own topology, not a copy, so it changes with publish().
  const Topology& running_ = registry::topology();
  const uint64 refreshesBefore_ = refreshCount();
  zbytesview text_;
  Topology next_;
  Vector<Candidate> candidates_;
};

}  // namespace

bool applyReload(const ReloadOrder& order, Snapshot& snapshot, Problem& problem) {
  IsolateError isolated;
  return Reload(order, snapshot, problem).run();
}

}  // namespace cvn
