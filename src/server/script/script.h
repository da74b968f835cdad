// A host's script, compiled: its code and its entry points.
//
// The code lives exactly as long as the last reference, so whoever calls into a script holds one.
// The host holds one while the script is published in its Runtime field:
//
//   ScriptRef script = loadScript(host, readAppFile(host->DevFile), problem);
//   bool serves = script->initialize(problem);
//   publishScript(host, std::move(script));
//   …
//   if (ScriptRef script = retainScript(host)) script->call(script->entries.RequestProc, &request);
//   …
//   publishScript(host, nullptr);
//
// The host's RuntimeLock field is the lock itself, not a pointer to one: it starts as zero and
// needs no clean-up. It guards Runtime, is never held across a call, and no other is taken under
// it.
#pragma once

#include <atomic>

#include "platform/code_memory.h"
#include "server/pack/app_files.h"
#include "server/script/compiler.h"
#include "server/script/source_lines.h"
#include "zrt/core/fiber_local.h"
#include "zrt/core/loaded_code.h"
#include "zrt/core/ownership.h"
#include "zrt/net/worker.h"

namespace cvn {

// Null where the script exports none.
struct EntryPoints {
  CVN_ServiceInitProc ServiceInit;
  CVN_ServiceUnitProc ServiceUnit;
  CVN_ServiceSwapProc ServiceSwap;
  CVN_RequestProc RequestProc;
  CVN_EventOpenProc EventOpen;
  CVN_EventDataProc EventData;
  CVN_EventCloseProc EventClose;
  CVN_EventDgramProc EventDgram;
  CVN_WsOpenProc WsOpen;
  CVN_WsTextProc WsText;
  CVN_WsBinaryProc WsBinary;
  CVN_WsPingProc WsPing;
  CVN_WsPongProc WsPong;
  CVN_WsCloseProc WsClose;
};

class Script;
void releaseScript(Script* script);
// Dropping the last one runs ServiceUnit, if it is still owed, on that thread.
using ScriptRef = zrt::Handle<Script, releaseScript>;

class Script {
 public:
  // Links what the compiler has compiled. Null when a name is missing, or memory.
  static ScriptRef link(CVN_HostInfo* host, Compiler compiler);
  ~Script();

  // The script of the innermost `call` under way, or null. For a coroutine that may be a call of
  // its resumer, but never of its creator, whose script it can outlive.
  static Script* running() {
    void* own = zrt::fiberLocal().runningScript;
    return static_cast<Script*>(own ? own : zrt::threadOwnLocal().runningScript);
  }

  // The one way into a script's code, for entry points and callbacks alike. Calls may nest.
  template <class Procedure, class... Arguments>
  auto call(Procedure procedure, Arguments... arguments) {
    void*& slot = zrt::fiberLocal().runningScript;
    auto* callee = znetworker::exchangeCallee(reinterpret_cast<const void*>(procedure));
    zrt::Defer restore([&slot, callee, outer = std::exchange(slot, this)] {
      slot = outer;
      znetworker::exchangeCallee(callee);
    });
    return procedure(arguments...);
  }

  // One more reference. Null only inside a ServiceUnit that the last reference has set off.
  ScriptRef retain() { return ScriptRef(references_.tryRetain() ? this : nullptr); }

  // Runs ServiceInit, which can take what the ServiceSwap of `predecessor` hands over. False if it
  // says that it has failed; ServiceUnit is owed all the same.
  bool initialize(Problem& problem, Script* predecessor = nullptr);
  // Runs ServiceUnit: once, and only after initialize.
  void finish();

  // From now on retainScript refuses it. True for the first caller.
  bool retire() { return !retired_.exchange(true); }
  bool retired() const { return retired_; }

  // On a network worker: whether a timer, or one of this worker's streams and UDP sockets, has a
  // procedure of this script still to call.
  bool isAwaitedHere() const;
  // As long as the script lives.
  bool find(const void* instruction, zrt::platform::CodePlace* place) const {
    return lines_.find(instruction, place);
  }

  CVN_HostInfo* const host;  // Must outlive the script.
  EntryPoints entries{};
  uint64 number = 0;  // Counts the loads of the process, from 1.

 private:
  friend void releaseScript(Script*);
  friend zvalue* ::cvnSwapTake(CVN_HostInfo*);
  friend void ::cvnInitFail(CVN_HostInfo*, cstr, ...);

  Script(CVN_HostInfo* host, Compiler compiler) : host(host), compiler_(std::move(compiler)) {}
  zvalue* handOver();

  zrt::platform::CodeMemory image_;
  SourceLines lines_;
  zrt::LoadedCode code_;
  Compiler compiler_;  // Its address stands for the script among the exit handlers.
  std::atomic<zvalue*> handedOver_;
  std::atomic<Problem*> initProblem_;  // While ServiceInit runs and has not failed.
  std::atomic<bool> unitOwed_, retired_;
  zrt::RefCount references_;
};

// Compiles the host's DevFile, whose content the caller has read, and prints how that went. The
// problem is what has been printed and tells most. Null for a failure, such as a file that couldn't
// be read, and for a host without one. The host's Runtime is left alone.
ScriptRef loadScript(CVN_HostInfo* host, const AppFile& source, Problem& problem);

// Makes `script`, which may be null, the host's current one. Returns the one before, retired.
ScriptRef publishScript(CVN_HostInfo* host, ScriptRef script);
// The host's current script; null when it has none or a retired one.
ScriptRef retainScript(CVN_HostInfo* host);

// For crash reports.
bool findInScripts(const void* instruction, zrt::platform::CodePlace* place);

}  // namespace cvn
