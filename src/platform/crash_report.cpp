// The handler runs on a signal stack in a process that is broken. It allocates nothing, takes no
// lock and makes only system calls.
#include "platform/crash_report.h"

#include <execinfo.h>
#include <fcntl.h>
#include <poll.h>
#include <signal.h>
#include <sys/prctl.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <chrono>
#include <cstdio>
#include <cstdlib>

#include "platform/crash_frames.h"
#include "platform/crash_text.h"
#include "platform/descriptor.h"
#include "platform/locations.h"

namespace zrt::platform {
namespace {

constexpr int kFaults[] = {SIGSEGV, SIGBUS, SIGILL, SIGFPE};

PathBuffer gDirectory;
bool gWantsCore = false;
FindPlace gFindPlace;
struct sigaction gActionBefore[NSIG];
constinit std::atomic<pid_t> gReporter;
constinit std::atomic<int> gAnswer;

CrashText nameReport() {
  using namespace std::chrono;
  auto now = floor<seconds>(system_clock::now());
  year_month_day date(floor<days>(now));
  hh_mm_ss time(now - floor<days>(now));
  CrashText path;
  path.add(gDirectory).add("/crash_").add(getpid()).add("_");
  path.add(int(date.year()), 4)
      .add(unsigned(date.month()), 2)
      .add(unsigned(date.day()), 2)
      .add("_");
  path.add(time.hours().count(), 2)
      .add(time.minutes().count(), 2)
      .add(time.seconds().count(), 2)
      .add(".txt");
  return path;
}

// The copy may crash or hang where the broken process must not. False if it has come to no end.
template <class Work>
bool runInCopy(Work work) {
  constexpr int kPatience = 2000;
  pid_t copy = _Fork();
  if (copy == 0) {
    prctl(PR_SET_PDEATHSIG, SIGKILL);  // Or it would go on holding the ports.
    prctl(PR_SET_DUMPABLE, 0);
    work();
    _exit(0);
  }
  for (int waited = 0; copy > 0 && waited < kPatience; ++waited) {
    int status;
    pid_t ended = waitpid(copy, &status, WNOHANG);
    if (ended != 0) return ended == copy && status == 0;
    timespec millisecond{0, 1'000'000};
    nanosleep(&millisecond, nullptr);
  }
  if (copy > 0) kill(copy, SIGKILL);
  return false;
}

bool writeHead(int report, const siginfo_t& fault, const mcontext_t& registers) {
  CrashText text;
  text.add("code=").add(fault.si_signo, 8, 16).add(" thread=").add(gettid());
  text.add(" flags=").add(uint32_t(fault.si_code), 8, 16);
  text.add(" addr=").addAddress(reinterpret_cast<uintptr_t>(fault.si_addr));
  text.add("\nrip/pc=").addAddress(registers.gregs[REG_RIP]);
  text.add(" rsp/sp=").addAddress(registers.gregs[REG_RSP]).add("\n");
  return writeText(report, text);
}

// Nobody may be reading there, and the end of the process is not to wait for that.
bool takesText(int console) {
  pollfd interest{console, POLLOUT};
  return poll(&interest, 1, 0) > 0;
}

void sayWhere(const char* words, const CrashText& path) {
  CrashText line;
  line.add("[cvn] crashed, ").add(words).add(path.data()).add("\n");
  if (takesText(STDERR_FILENO)) writeText(STDERR_FILENO, line);
}

void report(const siginfo_t& fault, ucontext_t& context) {
  CrashText path = nameReport();
  Descriptor file(open(path.data(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0600));
  int report = file.get();
  if (writeHead(report, fault, context.uc_mcontext)) {
    sayWhere("see ", path);
  } else {
    sayWhere("and can't write ", path);
    report = STDERR_FILENO;
    writeHead(report, fault, context.uc_mcontext);
  }
  auto describe = [&] {
    writeFrames(Frames::kAll, report, fault, context, gFindPlace);
    if (takesText(STDOUT_FILENO)) fflush_unlocked(stdout);  // A line that a script has begun.
  };
  if (runInCopy(describe)) return;
  void* frames[64];
  backtrace_symbols_fd(frames, backtrace(frames, std::size(frames)), report);
}

// The kernel writes a core into the working directory, unless the machine is set up otherwise.
void prepareForCore() {
  rlimit limit;
  if (chdir(gDirectory) != 0 || getrlimit(RLIMIT_CORE, &limit) != 0) return;
  limit.rlim_cur = limit.rlim_max;
  setrlimit(RLIMIT_CORE, &limit);
  umask(077);
}

void onFault(int number, siginfo_t* fault, void* context) {
  pid_t reporter = 0;
  if (gReporter.compare_exchange_strong(reporter, gettid())) {
    if (gWantsCore) prepareForCore();
    report(*fault, *static_cast<ucontext_t*>(context));
  } else if (reporter != gettid()) {
    for (;;) pause();
  }
  // On return a fault repeats by itself. A signal that somebody sent has to be sent again.
  sigaction(number, &gActionBefore[number], nullptr);
  if (fault->si_code <= 0) raise(number);
}

void onQuestion(int, siginfo_t* question, void* context) {
  int savedError = errno;
  runInCopy([&] {
    writeFrames(Frames::kScripts, gAnswer, *question, *static_cast<ucontext_t*>(context),
                gFindPlace);
  });
  errno = savedError;
}

}  // namespace

void reportCrashes(const char* directory, FindPlace findPlace) {
  gFindPlace = findPlace;
  const char* chosen = std::getenv("CVN_CRASH_DUMP_DIR");
  gWantsCore = chosen && *chosen;
  if (!gWantsCore || realPath(chosen, gDirectory) != 0) {
    std::snprintf(gDirectory, sizeof gDirectory, "%s", gWantsCore ? chosen : directory);
  }

  void* frame;
  backtrace(&frame, 1);  // Its first call loads the unwinder, which allocates.

  struct sigaction action = {};
  action.sa_sigaction = onFault;
  action.sa_flags = SA_SIGINFO | SA_ONSTACK;
  for (int number : kFaults) sigaction(number, &action, &gActionBefore[number]);
}

void askForPlace(uint32_t thread, int answer) {
  constexpr int kQuestion = SIGABRT;  // Nobody blocks it, and abort() works all the same.
  gAnswer = answer;
  struct sigaction action = {};
  action.sa_sigaction = onQuestion;
  action.sa_flags = SA_SIGINFO | SA_ONSTACK | SA_RESTART;
  sigfillset(&action.sa_mask);  // So that the copy, should it crash, ends without a report.
  sigaction(kQuestion, &action, nullptr);
  tgkill(getpid(), thread, kQuestion);
}

bool isCrashFile(std::string_view name, uint32_t mode) {
  if (mode & 0077) return false;
  bool numberedCore =
      name.starts_with("core.") && name.find_first_not_of("0123456789", 5) == name.npos;
  return name == "core" || numberedCore || (name.starts_with("crash_") && name.ends_with(".txt"));
}

}  // namespace zrt::platform
