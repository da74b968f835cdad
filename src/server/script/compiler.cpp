// Scripts link against the running program: the runtime, the server and the extensions are handed
// to the compiler by address, and it looks the C library's names up in the process itself.
#include "server/script/compiler.h"

#include <cxxabi.h>

#include <cerrno>
#include <cstdio>
#include <cstring>

#include "platform/system_error.h"
#include "server/pack/app_files.h"
#include "server/script/built_in.h"
#include "zrt/core/concat.h"
#include "zrt/core/view.h"
#include "zrt/string.h"

namespace cvn {
namespace {

using namespace zrt;

constexpr size_t kLongestListItem = 1022;

// The C library leaves these functions to each program and shared library, so that it can tell
// whose handlers to run or drop when one is unloaded. The state stands for the library here.
constexpr cstr kExitHandlers = R"(
  #define WEAK __attribute__((weak))
  typedef void (*Handler)(void);
  extern char __cvn_state[];
  int __cxa_atexit(Handler, void*, void*);
  int __cxa_at_quick_exit(Handler, void*);
  int __register_atfork(Handler, Handler, Handler, void*);
  WEAK int atexit(Handler h) { return __cxa_atexit(h, 0, __cvn_state); }
  WEAK int at_quick_exit(Handler h) { return __cxa_at_quick_exit(h, __cvn_state); }
  WEAK int pthread_atfork(Handler prepare, Handler parent, Handler child) {
    return __register_atfork(prepare, parent, child, __cvn_state);
  }
)";

// libtcc only warns of a call that nothing declares, but cuts a pointer that it returns in half.
void refuseUndeclared(cstr message) {
  constexpr std::string_view kWarning = "implicit declaration of function ";
  cstr warning = std::strstr(message, kWarning.data());
  if (!warning) return;
  cstr name = warning + kWarning.size();
  for (std::string_view prefix : {"'__atomic_", "'__sync_", "'__builtin_"}) {
    if (std::string_view(name).starts_with(prefix)) {
      tcc_error("scripts lack %s, which is built into gcc", name);
    }
  }
  tcc_error(
      "%s isn't declared: define it further up, include its header or, above the first, "
      "#define _GNU_SOURCE",
      name);
}

// The compiler says of any file that it can't open that there is none.
void printDiagnostic(void* latest, cstr message) {
  if (latest) refuseUndeclared(message);
  if (int code = errno; platform::isShortage(code)) {
    std::fprintf(stderr, "[tcc] %s\n", platform::errorText(code));
  }
  std::fprintf(stderr, "[tcc] %s\n", message);
  if (latest) static_cast<Problem*>(latest)->set("%s", message);
}

int addIncludeDirectory(TCCState* compiler, cstr directory) {
  return tcc_add_include_path(compiler, directory) | tcc_add_sysinclude_path(compiler, directory);
}

bool addDirectories(TCCState* compiler, cstr list, int (*add)(TCCState*, cstr)) {
  for (std::string_view rest = list ? list : "", item; !(item = takeListItem(rest)).empty();) {
    Owned<char> directory = item.size() <= kLongestListItem ? concat({item}) : nullptr;
    if (!directory || !(directory = resolveAppPath(directory.get()))) return false;
    bool mayBePacked = appPack() && pathBelow(cvnAppPath(), directory.get());
    if (!mayBePacked && !zrtDirExists(directory.get())) continue;
    if (add(compiler, directory.get()) < 0) return false;
  }
  return true;
}

}  // namespace

bool addIncludeDirectories(TCCState* compiler, cstr list) {
  return addDirectories(compiler, list, addIncludeDirectory);
}

bool addLibraryDirectories(TCCState* compiler, cstr list) {
  return addDirectories(compiler, list, tcc_add_library_path);
}

void keepDiagnostics(TCCState* compiler, Problem* latest) {
  tcc_set_error_func(compiler, latest, printDiagnostic);
}

bool compileFile(TCCState* compiler, cstr file) {
  tcc_set_options(compiler, "-x c");
  errno = 0;  // For printDiagnostic.
  return tcc_add_file(compiler, file) >= 0;
}

TCCState* createCompiler() {
  TCCState* compiler = tcc_new();
  if (!compiler) return nullptr;
  keepDiagnostics(compiler, nullptr);
  tcc_set_options(compiler, "-g");  // For crash reports. It has to come first.
  tcc_set_lib_path(compiler, "/tcc/lib");
  tcc_add_library_path(compiler, "/tcc/lib");
  addIncludeDirectory(compiler, "/tcc/include");
  addIncludeDirectory(compiler, "/cvn");
  tcc_set_output_type(compiler, TCC_OUTPUT_MEMORY);  // Adds the machine's own directories.
  tcc_add_sysinclude_path(compiler, "/tcc/include_linux");

  for (auto [name, address] : cvnBuiltInSymbols) tcc_add_symbol(compiler, name, address);
  tcc_add_symbol(compiler, "__cvn_state", compiler);
  tcc_compile_string(compiler, kExitHandlers);
  tcc_define_symbol(compiler, "_REGEX_NELTS(n)",
                    "");  // Or <regex.h> sizes an array by a parameter.
  for (cstr macro : cvnBuiltInMacros) tcc_define_symbol(compiler, macro, "1");
  return compiler;
}

}  // namespace cvn

void cvnDestroyTCC(TCCState* compiler) {
  if (!compiler) return;
  abi::__cxa_finalize(compiler);
  tcc_delete(compiler);
}
