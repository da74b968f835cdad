// Loads a script and runs its ServiceInit and ServiceUnit: script_probe FILE [ROOT]
// With ROOT it first makes that directory the root of the file system, which hides the machine's
// headers and libraries, or ends with status 77 when it may not.
#include <sched.h>
#include <unistd.h>

#include <cstdio>

#include "server/script/script.h"

int main(int count, char** arguments) {
  if (count > 2 && chroot(arguments[2]) != 0 &&
      (unshare(CLONE_NEWUSER) != 0 || chroot(arguments[2]) != 0)) {
    return 77;
  }
  CVN_HostInfo host{.DevFile = arguments[1]};
  cvn::Problem problem;
  cvn::ScriptRef script = cvn::loadScript(&host, cvn::readAppFile(host.DevFile), problem);
  if (script) script->initialize(problem);
  int status = script ? 0 : 1;
  script.reset();
  std::fflush(stdout);
  _exit(status);  // The leak sanitizer would look for /proc.
}
