// posix_spawn does all that a child needs, so no code of ours runs between fork and exec.
#include "platform/child.h"

#include <fcntl.h>
#include <signal.h>
#include <spawn.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstdlib>
#include <cstring>

#include "platform/file.h"
#include "platform/posix.h"
#include "platform/process_setup.h"

namespace zrt::platform {
namespace {

constexpr int kStandardStreams = 3;

// Whoever started this process may have left SIGCHLD ignored, and every exit status would be lost.
bool prepareForChildren() {
  ignoreBrokenPipes();
  struct sigaction action = {};
  sigaction(SIGCHLD, nullptr, &action);
  if (action.sa_handler == SIG_IGN) signal(SIGCHLD, SIG_DFL);
  return true;
}

class FileActions {
 public:
  FileActions() { posix_spawn_file_actions_init(&actions_); }
  FileActions(const FileActions&) = delete;
  ~FileActions() { posix_spawn_file_actions_destroy(&actions_); }

  const posix_spawn_file_actions_t* get() const { return &actions_; }

  int plan(const Launch& launch) {
    int code = launch.terminal >= 0 ? attach(launch.terminal) : connect(launch.streams);
    if (!code) code = posix_spawn_file_actions_addclosefrom_np(&actions_, kStandardStreams);
    if (code || !launch.workDirectory) return code;
    return posix_spawn_file_actions_addchdir_np(&actions_, launch.workDirectory);
  }

 private:
  // The first terminal that a new session opens becomes its controlling one.
  int attach(int terminal) {
    char path[64];
    int code = ptsname_r(terminal, path, sizeof path);
    if (!code) code = posix_spawn_file_actions_addopen(&actions_, STDIN_FILENO, path, O_RDWR, 0);
    for (int target : {STDOUT_FILENO, STDERR_FILENO}) {
      if (!code) code = posix_spawn_file_actions_adddup2(&actions_, STDIN_FILENO, target);
    }
    return code;
  }

  int connect(const int (&streams)[kStandardStreams]) {
    for (int target = 0; target < kStandardStreams; ++target) {
      int source = streams[target];
      if (source < kStandardStreams) {  // It could be overwritten before its turn.
        raised_[target] = Descriptor(source = fcntl(source, F_DUPFD_CLOEXEC, kStandardStreams));
        if (source < 0) return errno;
      }
      if (int code = posix_spawn_file_actions_adddup2(&actions_, source, target)) return code;
    }
    return 0;
  }

  posix_spawn_file_actions_t actions_;
  Descriptor raised_[kStandardStreams];
};

// Shells with job control put their children into other groups of the same session.
void killSession(int session) {
  Listing processes;
  if (processes.open("/proc") != 0) return;
  const char* name;
  for (zfiletype type; processes.next(&name, &type) == 0 && name;) {
    int id = std::atoi(name);
    if (id > 0 && getsid(id) == session) kill(id, SIGKILL);
  }
}

}  // namespace

bool isProgram(const char* path) {
  struct stat found;
  return stat(path, &found) == 0 && S_ISREG(found.st_mode) &&
         faccessat(AT_FDCWD, path, X_OK, AT_EACCESS) == 0;
}

int startChild(const Launch& launch, int* id) {
  [[maybe_unused]] static const bool prepared = prepareForChildren();
  FileActions actions;
  if (int code = actions.plan(launch)) return code;

  sigset_t none, all;
  sigemptyset(&none);
  // Not sigfillset: it leaves out the C library's own two, which the child would then ignore.
  std::memset(&all, 0xff, sizeof all);
  posix_spawnattr_t attributes;
  posix_spawnattr_init(&attributes);
  posix_spawnattr_setsigmask(&attributes, &none);
  posix_spawnattr_setsigdefault(&attributes, &all);
  bool session = launch.newSession || launch.terminal >= 0;
  posix_spawnattr_setflags(&attributes, POSIX_SPAWN_SETSIGMASK | POSIX_SPAWN_SETSIGDEF |
                                            (session ? POSIX_SPAWN_SETSID : 0));
  int code = posix_spawn(id, launch.program, actions.get(), &attributes,
                         const_cast<char* const*>(launch.arguments),
                         const_cast<char* const*>(launch.environment));
  posix_spawnattr_destroy(&attributes);
  return code;
}

Descriptor openChildHandle(int id) { return Descriptor(syscall(SYS_pidfd_open, id, 0)); }

int awaitChild(int id, zprocessstatus* status) {
  siginfo_t end;
  if (retry([&] { return waitid(P_PID, id, &end, WEXITED | WNOWAIT); }) != 0) return errno;
  if (end.si_code == CLD_EXITED) {
    *status = {.Kind = ZPROCESS_EXIT_CODE, .Code = end.si_status};
  } else {
    *status = {.Kind = ZPROCESS_EXIT_SIGNAL,
               .Code = -1,
               .Signal = end.si_status,
               .CoreDumped = end.si_code == CLD_DUMPED};
  }
  return 0;
}

void reapChild(int id) {
  retry([&] { return waitpid(id, nullptr, 0); });
}

int stopChild(int id, bool ownSession, zprocessstop step) {
  int number = step == ZPROCESS_STOP_INTERRUPT   ? SIGINT
               : step == ZPROCESS_STOP_TERMINATE ? SIGTERM
                                                 : SIGKILL;
  int code = errorOf(kill(ownSession && step != ZPROCESS_STOP_KILL ? -id : id, number));
  if (step == ZPROCESS_STOP_KILL_TREE) killSession(id);
  return code;
}

}  // namespace zrt::platform
