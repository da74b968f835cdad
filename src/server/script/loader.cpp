// From a host's settings to its compiled script, with a line on the console for each outcome.
#include <cinttypes>
#include <cstdarg>
#include <cstdio>

#include "server/script/script.h"
#include "tcc_vfs.h"
#include "zrt/environment.h"

namespace cvn {
namespace {

using namespace zrt;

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

[[gnu::format(printf, 1, 2)]] ScriptRef failLoad(cstr format, ...) {
  va_list arguments;
  va_start(arguments, format);
  std::vprintf(format, arguments);
  va_end(arguments);
  return nullptr;
}

}  // namespace

ScriptRef loadScript(CVN_HostInfo* host) { return loadScript(host, readAppFile(host->DevFile)); }

ScriptRef loadScript(CVN_HostInfo* host, const AppFile& source) {
  Owned<char> resolved = host->DevFile ? resolveAppPath(host->DevFile) : nullptr;
  cstr path = resolved.get();
  if (!path) return nullptr;
  if (!source) return failLoad("[cvn] script read failed: %s\n", path);
  Compiler compiler = createCompiler(*host, path);
  if (!compiler) return failLoad("[cvn] tcc create failed\n");

  // The compiler is to read what the caller has read, under the name that its messages show.
  if (!tcc_vfs_mount_memory(path, source.content.Data, source.content.Size)) {
    return failLoad("[cvn] script vfs mount failed\n");
  }
  bool compiled = compileFile(compiler.get(), path);
  tcc_vfs_unmount(path);
  if (!compiled) return failLoad("[cvn] script compile failed: %s\n", path);

  ScriptRef script = Script::link(host, std::move(compiler));
  if (!script) return failLoad("[cvn] script relocate failed: %s\n", path);
  std::printf("[cvn] script loaded: %s (%.1f KB gen %" PRIu64 ")\n", path,
              source.content.Size / 1024.0, script->number);
  return script;
}

}  // namespace cvn
