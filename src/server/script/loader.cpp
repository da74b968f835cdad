// From a host's settings to its compiled script, with a line on the console for each outcome.
#include <cinttypes>
#include <cstdio>

#include "server/script/awaited_call.h"
#include "server/script/script.h"
#include "tcc_vfs.h"
#include "zrt/environment.h"

namespace cvn {
namespace {

using namespace zrt;

// The condition also adds the host's own lists, so those directories come before the script's
// folder and, with a pack, the app's root.
Compiler createCompiler(const CVN_HostInfo& host, cstr path) {
  Compiler compiler(cvnCreateTCC());
  Owned<char> folder(zrtPathParent(path));
  if (!compiler || !folder || !addIncludeDirectories(compiler.get(), host.DevInc) ||
      !addLibraryDirectories(compiler.get(), host.DevLib)) {
    return nullptr;
  }
  if (*folder) tcc_add_include_path(compiler.get(), folder.get());
  if (appPack()) {
    if (Owned<char>(zrtEnvGet("CVN_VFS_DEBUG"))) {
      std::printf("[vfs] script mount block: %zu entries, devinc=%s\n", appPack()->entries().size(),
                  host.DevInc ? host.DevInc : "(null)");
    }
    tcc_add_include_path(compiler.get(), cvnAppPath());
  }
  return compiler;
}

}  // namespace

// A host that names no file gets null without a line on the console, and `problem` stays as it
// was.
ScriptRef loadScript(CVN_HostInfo* host, const AppFile& source, Problem& problem) {
  Owned<char> resolved = host->DevFile ? resolveAppPath(host->DevFile) : nullptr;
  cstr path = resolved.get();
  if (!path) return nullptr;
  // Cleared so that `fail` can tell what the compiler has said in this load from text that an
  // earlier one left.
  problem = {};
  auto fail = [&](cstr what, cstr reason = nullptr) -> ScriptRef {
    Problem failure;
    reason ? failure.set("%s: %s (%s)", what, path, reason) : failure.set("%s: %s", what, path);
    std::printf("[cvn] %s\n", failure.text());
    if (!*problem.text()) problem = failure;  // Else the compiler has said more.
    return nullptr;
  };
  if (!source) return fail("script read failed", source.reason());
  AwaitedScope awaited(Awaited::kStart, "the compile", path);
  Compiler compiler = createCompiler(*host, path);
  if (!compiler) return fail("tcc create failed");
  TCCState* state = compiler.get();
  keepDiagnostics(state, &problem);

  // The compiler is to read what the caller has read, under the name that its messages show.
  if (!tcc_vfs_mount_memory(path, source.content.Data, source.content.Size)) {
    return fail("script vfs mount failed");
  }
  bool compiled = compileFile(state, path);
  // Comes before the result is looked at, so that a failed compile leaves no mount behind either.
  tcc_vfs_unmount(path);
  if (!compiled) return fail("script compile failed");

  // `state` stays valid after the move, because the script now owns the compiler. If linking
  // fails, both are gone, so the failure path must not touch `state`.
  ScriptRef script = Script::link(host, std::move(compiler));
  if (!script) return fail("script relocate failed");
  // The compiler lives as long as the script, which may be longer than the caller's `problem`, so
  // it must let go of that pointer.
  keepDiagnostics(state, nullptr);
  problem = {};  // Warnings are none.
  bool besidePack = appPack() && source.owner;
  std::printf("[cvn] script loaded: %s (%.1f KB gen %" PRIu64 ")%s\n", path,
              source.content.Size / 1024.0, script->number,
              besidePack ? " from disk, not from the pack" : "");
  return script;
}

}  // namespace cvn
