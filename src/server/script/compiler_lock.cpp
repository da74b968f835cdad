// libtcc compiles with global variables, so it lets one thread at a time do so. The build points
// the calls of its lock here.
//
// A mistake in the code ends the compile by a jump, and the variables keep what they held: labels,
// open scopes, the mode of the code generator. The next compile would take that for its own, and so
// crash, refuse correct code or translate it wrongly. So each begins with all of them zero, as the
// first one did. The few hundred bytes that only they pointed to are lost.
#include <cstring>
#include <utility>

#include "platform/sanitizer.h"
#include "zrt/core/lock.h"

namespace cvn {
namespace {

constinit zrt::Mutex gCompiler;
// To complain of an option in a pragma, libtcc locks a second time, but unlocks only once.
thread_local constinit bool tCompiling = false;

}  // namespace

// The bounds of the section in which the build gathers the variables. The linker knows them.
extern "C" char __start_tcc_globals[], __stop_tcc_globals[];

extern "C" int cvnLockCompiler(void*) {
  if (std::exchange(tCompiling, true)) return 0;
  gCompiler.lock();
  IF_ADDRESS_SANITIZER(__lsan_disable());
  return 0;
}

extern "C" int cvnUnlockCompiler(void*) {
  std::memset(__start_tcc_globals, 0, __stop_tcc_globals - __start_tcc_globals);
  IF_ADDRESS_SANITIZER(__lsan_enable());
  tCompiling = false;
  gCompiler.unlock();
  return 0;
}

}  // namespace cvn
