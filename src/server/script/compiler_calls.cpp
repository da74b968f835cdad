// libtcc's functions as the server and scripts call them. The build names its own ones libtcc_…,
// and points some of their calls here.
//
// It compiles with global variables, so one thread at a time may call it. A mistake in the code
// ends the compile by a jump, and the variables keep what they held: labels, open scopes, the mode
// of the code generator. The next compile would take that for its own, and so crash, refuse correct
// code or translate it wrongly. So each leaves all of them zero, as the first one found them. The
// few hundred bytes that only they pointed to are lost.
//
// A broken library, an unknown option or a lack of memory would have it end the process. Here that
// ends only the call, with an error.
#include <csetjmp>
#include <cstdlib>
#include <cstring>
#include <tuple>

#include "platform/sanitizer.h"
#include "server/script/compiler.h"
#include "zrt/core/lock.h"

extern "C" TCCState* tcc_state;  // libtcc's variable: whose handler gets its messages.

namespace cvn {
namespace {

constinit zrt::Mutex gCompiler;
thread_local constinit std::jmp_buf* tWayOut = nullptr;  // Of the call under way.

template <class Result, class... Parameters>
Result guard(Result (*function)(Parameters...), std::type_identity_t<Parameters>... arguments) {
  if (tWayOut) return function(arguments...);
  zrt::Lock lock(gCompiler);
  IF_ADDRESS_SANITIZER(__lsan::ScopedDisabler mayLeak);
  if constexpr (sizeof...(arguments) > 0) tcc_state = std::get<0>(std::tie(arguments...));
  std::jmp_buf wayOut;
  tWayOut = &wayOut;
  zrt::Defer leave([] { tWayOut = nullptr, tcc_state = nullptr; });
  if (setjmp(wayOut) == 0) return function(arguments...);
  if constexpr (std::is_same_v<Result, int>) return -1;
  return Result();
}

}  // namespace

// The bounds of the section in which the build gathers the variables. The linker knows them.
extern "C" char __start_tcc_globals[], __stop_tcc_globals[];

// Only tcc_run has no guard, since its program may run for long, and needs libtcc's own lock.
extern "C" UNCHECKED_LOCKING int cvnLockCompiler(void*) {
  if (!tWayOut) gCompiler.lock();
  return 0;
}

extern "C" UNCHECKED_LOCKING int cvnUnlockCompiler(void*) {
  std::memset(__start_tcc_globals, 0, __stop_tcc_globals - __start_tcc_globals);
  if (!tWayOut) gCompiler.unlock();
  return 0;
}

extern "C" void cvnLeaveCompiler(int status) {
  if (!tWayOut) std::exit(status);
  std::longjmp(*tWayOut, 1);
}

extern "C" void cvnFailAssertion(cstr, cstr, unsigned, cstr) {
  tcc_error("the compiler can't translate this");
}

}  // namespace cvn

using namespace cvn;

// An unfinished state can't be used, nor is it safe to free it.
TCCState* cvnCreateTCC() { return guard(createCompiler); }

extern "C" TCCState* libtcc_new();
TCCState* tcc_new() { return guard(libtcc_new); }

#define GUARD(Result, name, Type)                     \
  extern "C" Result libtcc_##name(TCCState*, Type);   \
  Result tcc_##name(TCCState* state, Type argument) { \
    return guard(libtcc_##name, state, argument);     \
  }
#define GUARD_TWO(Result, name, First, Second)                     \
  extern "C" Result libtcc_##name(TCCState*, First, Second);       \
  Result tcc_##name(TCCState* state, First first, Second second) { \
    return guard(libtcc_##name, state, first, second);             \
  }

GUARD(void, set_lib_path, cstr)
GUARD(void, set_options, cstr)
GUARD(int, set_output_type, int)
GUARD(int, add_include_path, cstr)
GUARD(int, add_sysinclude_path, cstr)
GUARD(int, add_library_path, cstr)
GUARD_TWO(void, define_symbol, cstr, cstr)
GUARD(void, undefine_symbol, cstr)
GUARD_TWO(int, add_symbol, cstr, const void*)
GUARD(int, add_file, cstr)
GUARD(int, add_library, cstr)
GUARD(int, compile_string, cstr)
GUARD(int, relocate, void*)
GUARD(int, output_file, cstr)
