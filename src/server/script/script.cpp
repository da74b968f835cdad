/*
 * Carries a compiled script from linking to its end. Linking copies the code into the script's own
 * memory and looks up the entry points; initialize passes on the predecessor's value, runs
 * ServiceInit and makes ServiceUnit owed, which the destructor settles if nobody has. Publishing
 * and retaining go through the host's lock, so a reader gets a counted reference or null. The C
 * functions at the end are called by script code and find their script through Script::running.
 */
#include "server/script/script.h"

#include "server/script/awaited_call.h"
#include "server/script/libraries.h"
#include "zrt/core/error.h"
#include "zrt/core/lock.h"
#include "zrt/net/callback_note.h"
#include "zrt/string.h"
#include "zrt/value.h"

namespace cvn {
namespace {

using namespace zrt;

constinit std::atomic<uint64> gLoads;

Mutex& runtimeLock(CVN_HostInfo* host) {
  static_assert(sizeof(Mutex) <= sizeof host->RuntimeLock);
  return reinterpret_cast<Mutex&>(host->RuntimeLock);
}

// Written under the lock, but atomically, so that hosts without a script are seen without it.
std::atomic_ref<ptr> currentScript(CVN_HostInfo* host) { return std::atomic_ref(host->Runtime); }

EntryPoints findEntryPoints(TCCState* compiler) {
  EntryPoints entries;
  auto find = [&]<class Procedure>(Procedure& entry, cstr name) {
    entry = reinterpret_cast<Procedure>(tcc_get_symbol(compiler, name));
  };
  find(entries.ServiceInit, CVN_SYM_SERVICE_INIT);
  find(entries.ServiceUnit, CVN_SYM_SERVICE_UNIT);
  find(entries.ServiceSwap, CVN_SYM_SERVICE_SWAP);
  find(entries.RequestProc, CVN_SYM_REQUEST_PROC);
  find(entries.EventOpen, CVN_SYM_EVENT_OPEN);
  find(entries.EventData, CVN_SYM_EVENT_DATA);
  find(entries.EventClose, CVN_SYM_EVENT_CLOSE);
  find(entries.EventDgram, CVN_SYM_EVENT_DGRAM);
  find(entries.WsOpen, CVN_SYM_WS_OPEN);
  find(entries.WsText, CVN_SYM_WS_TEXT);
  find(entries.WsBinary, CVN_SYM_WS_BINARY);
  find(entries.WsPing, CVN_SYM_WS_PING);
  find(entries.WsPong, CVN_SYM_WS_PONG);
  find(entries.WsClose, CVN_SYM_WS_CLOSE);
  return entries;
}

}  // namespace

ScriptRef Script::link(CVN_HostInfo* host, Compiler compiler) {
  LibraryScope libraries;
  TCCState* state = compiler.get();
  ScriptRef script(new (onHeap()) Script(host, std::move(compiler)));
  // The first call only measures, the second writes the code. A script that couldn't be allocated
  // counts as -1, so the test below ends before it would use the null.
  int size = script ? tcc_relocate(state, nullptr) : -1;
  if (size < 0 || script->image_.allocate(size) != 0 ||
      tcc_relocate(state, script->image_.data()) < 0) {
    return nullptr;
  }
  script->lines_.read(state);
  script->code_.announce({script->image_.data(), script->image_.size()}, script.get());
  script->entries = findEntryPoints(state);
  script->number = ++gLoads;
  return script;
}

// The order matters: ServiceUnit and the exit handlers are script code and need the image, which
// is freed only after this body. An error handler inside it must be dropped before that too.
Script::~Script() {
  finish();
  dropErrorHandlerIn(image_.data(), image_.size());
  call(cvnDestroyTCC, compiler_.release());  // Runs the handlers that the script gave to atexit.
}

bool Script::initialize(Problem& problem, Script* predecessor) {
  if (predecessor) handedOver_ = predecessor->handOver();
  initProblem_ = &problem;
  if (entries.ServiceInit) {
    AwaitedScope awaited(Awaited::kStart, CVN_SYM_SERVICE_INIT, host->DevFile);
    call(entries.ServiceInit, host);
  }
  if (zvalue* untaken = handedOver_.exchange(nullptr)) zrtValueRelease(untaken);
  unitOwed_ = true;
  // cvnInitFail takes the pointer away, so finding it still here means success. Taking it back
  // also keeps later calls from writing to the caller's `problem`.
  return initProblem_.exchange(nullptr);
}

zvalue* Script::handOver() {
  zvalue* value = nullptr;
  AwaitedScope awaited(Awaited::kStart, CVN_SYM_SERVICE_SWAP, host->DevFile);
  // A ServiceSwap that returns false hands over nothing; a value that it has stored all the same
  // is released.
  if (!entries.ServiceSwap || call(entries.ServiceSwap, host, &value)) return value;
  if (value) zrtValueRelease(value);
  return nullptr;
}

void Script::finish() {
  // The exchange lets one caller through, even if `finish` and the destructor both come here.
  if (!unitOwed_.exchange(false) || !entries.ServiceUnit) return;
  AwaitedScope awaited(Awaited::kEnd, CVN_SYM_SERVICE_UNIT, host->DevFile);
  call(entries.ServiceUnit, host);
}

bool Script::isAwaitedHere() const {
  return code_.isHeld() || net::CallbackNote::anyLeadsInto(code_.region);
}

void releaseScript(Script* script) {
  if (script->references_.release()) destroy(script);
}

ScriptRef publishScript(CVN_HostInfo* host, ScriptRef script) {
  Lock lock(runtimeLock(host));
  ScriptRef previous(static_cast<Script*>(currentScript(host).exchange(script.release())));
  // The previous script is returned, not dropped here, so a ServiceUnit set off by its last
  // reference runs without the lock.
  if (previous) previous->retire();
  return previous;
}

ScriptRef retainScript(CVN_HostInfo* host) {
  // Only compares with null, so a relaxed load will do. The pointer is read again under the lock,
  // which keeps publishScript from giving up the host's reference before it is counted.
  if (!host || !currentScript(host).load(std::memory_order_relaxed)) return nullptr;
  Lock lock(runtimeLock(host));
  auto* script = static_cast<Script*>(currentScript(host).load(std::memory_order_relaxed));
  return script && !script->retired() ? script->retain() : nullptr;
}

bool findInScripts(const void* instruction, platform::CodePlace* place) {
  const LoadedCode* code = LoadedCode::findUnlocked(instruction);
  return code && static_cast<const Script*>(code->owner)->find(instruction, place);
}

}  // namespace cvn

zvalue* cvnSwapTake(CVN_HostInfo* host) {
  cvn::Script* script = cvn::Script::running();
  return script && script->host == host ? script->handedOver_.exchange(nullptr) : nullptr;
}

void cvnInitFail(CVN_HostInfo* host, cstr format, ...) {
  cvn::Script* script = cvn::Script::running();
  if (!script || script->host != host) return;
  // The first message wins: a second call, or one outside ServiceInit, finds null and changes
  // nothing.
  cvn::Problem* problem = script->initProblem_.exchange(nullptr);
  if (!problem) return;
  zrt::IsolateError isolated;
  va_list arguments;
  va_start(arguments, format);
  zrt::Owned<char> reason(zrtFormatV(format, arguments));
  va_end(arguments);
  problem->set("host '%s' ServiceInit failed: %s", host->Name, reason ? reason.get() : format);
}
