/*
 * Turns one configured server into a generation that can take the place of a running one. build()
 * does the work that can fail while no script runs: it creates the generation, compiles the
 * scripts, checks that no host opens files by mistake, and assembles the service. initialize()
 * then runs the scripts, and publish() moves inherited sockets over and makes the generation
 * current. Until publish() has run, the destructor retires what was built, so an early return
 * needs no clean-up.
 */
#include "server/reload/candidate.h"

#include "server/config/server_class.h"
#include "server/protocol/drivers.h"
#include "server/protocol/virtual_hosts.h"

namespace cvn {
namespace {

// The script is attached to the host only after it has compiled and its exports have been checked,
// so a host that fails here keeps none from this call.
bool compile(CVN_HostInfo& host, Snapshot& snapshot, Problem& problem) {
  if (!needsScript(host)) return true;
  if (!hasScript(host)) {
    return problem.set("class '%s' host '%s' requires devfile", host.Server->Class, host.Name);
  }
  ScriptRef script = loadScript(&host, snapshot.read(host.DevFile), problem);
  if (!script) return problem.set("host '%s' script compile failed", host.Name);
  // One of the two exports is enough. With neither, no message could reach the script.
  if (classOf(*host.Server).name == "ws" && !script->entries.WsText && !script->entries.WsBinary) {
    return problem.set("ws host '%s' requires script exporting WsText/WsBinary", host.Name);
  }
  publishScript(&host, std::move(script));
  return true;
}

bool answersRequests(CVN_HostInfo* host) {
  ScriptRef script = retainScript(host);
  return script && script->entries.RequestProc;
}

}  // namespace

Candidate::~Candidate() {
  if (generation_ && !published_) generation_->retire();
}

bool Candidate::build(CVN_ServerInfo& server, Config& config, Snapshot& snapshot,
                      Problem& problem) {
  generation_ = Generation::create(server, config);
  if (!generation_) return problem.set("generation create failed");
  if (!server.Enabled) return true;
  if (classOf(server).routesHosts && !VirtualHosts().build(server, problem)) return false;
  for (CVN_HostInfo& host : servingHostsOf(server)) {
    if (!compile(host, snapshot, problem) || !keepsGuard(host, problem)) return false;
  }
  // Inherited sockets stay bound where they are, so the new server carries on the port that the
  // old one was bound to.
  if (inherits_) server.PortBound = predecessor_->server.PortBound;
  return assembleService(*generation_, inherits_ ? Sockets::kInherit : Sockets::kBind, problem);
}

bool Candidate::canListen() const {
  // An inherited slot is still the predecessor's until publish() moves it, so this has to be asked
  // before then. A server without a slot passes.
  const SlotPtr& slot = inherits_ ? predecessor_->slot : generation_->slot;
  return !slot || slot->intact();
}

// Default hosts succeed each other whatever their names. One that was disabled has no successor.
CVN_HostInfo* Candidate::predecessorOf(const CVN_HostInfo& host) const {
  if (!predecessor_ || !predecessor_->server.Enabled) return nullptr;
  CVN_ServerInfo& server = predecessor_->server;
  // The address decides, not the name: a default host renamed from "a" to "b" is still compared
  // with the old default host "a".
  bool isDefault = &host == host.Server->DefaultHost;
  CVN_HostInfo* before = isDefault ? server.DefaultHost : cvnHostFind(&server, host.Name);
  return before && before->Enabled ? before : nullptr;
}

bool Candidate::losesGuard(CVN_HostInfo& host) const {
  return host.Server->Enabled && host.Enabled && classOf(*host.Server).servesFiles &&
         answersRequests(predecessorOf(host)) && !answersRequests(&host);
}

// One misspelt name must not give strangers the files that the running version keeps from them.
bool Candidate::keepsGuard(CVN_HostInfo& host, Problem& problem) const {
  if (!host.Enabled) return true;
  CVN_HostInfo* before = predecessorOf(host);
  // A new host may need no files, as one for an API does.
  bool expected =
      before ? servesProgramFolder(*before) && !losesGuard(host) : answersRequests(&host);
  // If the 'path' of an existing host is misspelt, it falls back to the program folder. Its
  // predecessor didn't serve that folder, so `expected` is false and the build fails. A new host
  // may serve it only if its script has a RequestProc.
  if (servesProgramFolder(host) && !expected) {
    return problem.set("host '%s' has no 'path' and would newly serve the folder '%s'", host.Name,
                       cvnAppPath());
  }
  // Without any script, it does as it was asked.
  return !hasScript(host) || !losesGuard(host) ||
         problem.set("host '%s' would lose its RequestProc, which may guard files: %s exports none",
                     host.Name, host.DevFile);
}

bool Candidate::initialize(Problem& problem) {
  return std::ranges::all_of(hostsOf(generation_->server), [&](CVN_HostInfo& host) {
    ScriptRef script = retainScript(&host);
    return !script || script->initialize(problem, retainScript(predecessorOf(host)).get());
  });
}

void Candidate::publish() {
  // The slot moves first, so the generation already has its sockets when it is published. Setting
  // `published_` afterwards keeps the destructor from retiring a generation that serves.
  if (inherits_) generation_->slot = std::move(predecessor_->slot);
  generation_->publish();
  published_ = true;
}

// keepsGuard() has already refused hosts whose script merely lacks the RequestProc, so those named
// here have no script at all.
void Candidate::warnOfLostGuards() const {
  for (CVN_HostInfo& host : hostsOf(generation_->server)) {
    if (!losesGuard(host)) continue;
    std::printf(
        "[cvn] warning: host '%s' of server '%s' has lost its script: its files are open to all\n",
        host.Name, host.Server->Name);
  }
}

}  // namespace cvn
