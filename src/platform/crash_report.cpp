// The handler runs on a signal stack in a process that is broken. It allocates nothing, takes no
// lock and makes only system calls.
#include "platform/crash_report.h"

#include <execinfo.h>
#include <fcntl.h>
#include <signal.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <ucontext.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <charconv>
#include <chrono>
#include <cstdio>
#include <cstdlib>

#include "platform/locations.h"

namespace zrt::platform {
namespace {

constexpr int kFaults[] = {SIGSEGV, SIGBUS, SIGILL, SIGFPE};

PathBuffer gDirectory;
bool gWantsCore = false;
struct sigaction gActionBefore[NSIG];
constinit std::atomic<pid_t> gReporter;

class Text {
 public:
  Text& add(std::string_view text) {
    end_ = std::copy(text.begin(), text.end(), end_);
    return *this;
  }
  Text& add(uint64_t number, int width = 0, int base = 10) {
    char digits[20];
    char* last = std::to_chars(digits, std::end(digits), number, base).ptr;
    for (int i = last - digits; i < width; ++i) add("0");
    return add({digits, last});
  }
  Text& addAddress(uint64_t address) { return add(address, 16, 16); }

  const char* data() const { return buffer_; }
  size_t size() const { return end_ - buffer_; }

 private:
  char buffer_[160] = {};
  char* end_ = buffer_;
};

Descriptor createReport() {
  using namespace std::chrono;
  auto now = floor<seconds>(system_clock::now());
  year_month_day date(floor<days>(now));
  hh_mm_ss time(now - floor<days>(now));
  Text name;
  name.add("crash_").add(getpid()).add("_");
  name.add(int(date.year()), 4)
      .add(unsigned(date.month()), 2)
      .add(unsigned(date.day()), 2)
      .add("_");
  name.add(time.hours().count(), 2)
      .add(time.minutes().count(), 2)
      .add(time.seconds().count(), 2)
      .add(".txt");
  Descriptor directory(open(gDirectory, O_PATH | O_DIRECTORY | O_CLOEXEC));
  return Descriptor(
      openat(directory.get(), name.data(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0600));
}

bool writeReport(int report, const siginfo_t& fault, const mcontext_t& registers) {
  Text text;
  text.add("code=").add(fault.si_signo, 8, 16).add(" thread=").add(gettid());
  text.add(" flags=").add(uint32_t(fault.si_code), 8, 16);
  text.add(" addr=").addAddress(reinterpret_cast<uintptr_t>(fault.si_addr));
  text.add("\nrip/pc=").addAddress(registers.gregs[REG_RIP]);
  text.add(" rsp/sp=").addAddress(registers.gregs[REG_RSP]).add("\n");
  if (write(report, text.data(), text.size()) < 0) return false;
  void* frames[64];
  backtrace_symbols_fd(frames, backtrace(frames, std::size(frames)), report);
  return true;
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
    const mcontext_t& registers = static_cast<ucontext_t*>(context)->uc_mcontext;
    if (!writeReport(createReport().get(), *fault, registers)) {
      writeReport(STDERR_FILENO, *fault, registers);
    }
  } else if (reporter != gettid()) {
    for (;;) pause();
  }
  // On return a fault repeats by itself. A signal that somebody sent has to be sent again.
  sigaction(number, &gActionBefore[number], nullptr);
  if (fault->si_code <= 0) raise(number);
}

}  // namespace

void reportCrashes(const char* directory) {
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

bool isCrashFile(std::string_view name, uint32_t mode) {
  if (mode & 0077) return false;
  bool numberedCore =
      name.starts_with("core.") && name.find_first_not_of("0123456789", 5) == name.npos;
  return name == "core" || numberedCore || (name.starts_with("crash_") && name.ends_with(".txt"));
}

}  // namespace zrt::platform
