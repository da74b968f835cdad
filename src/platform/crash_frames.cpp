// The C++ runtime's unwinder knows the way through code of ahead-of-time compilers only, and stops
// at a script's. There each function keeps its caller's frame pointer, so the walk goes on by that,
// and behind the script the unwinder starts anew: the registers that it finds in the signal's
// context are set to those of the frame where it is to start.
#include "platform/crash_frames.h"

#include <execinfo.h>
#include <unistd.h>
#include <unwind.h>

#include <utility>

#include "platform/crash_text.h"

namespace zrt::platform {
namespace {

constexpr int kFrameLimit = 64;

class Walk {
 public:
  explicit Walk(ucontext_t& context) : registers_(context.uc_mcontext.gregs) {}

  // The instruction that failed or, in a caller, the last byte of its call.
  void* instruction() const { return reinterpret_cast<void*>(registers_[REG_RIP]); }

  // To the caller of a function that isn't there.
  void leaveEntry() { returnFrom(registers_[REG_RSP]); }

  // To the caller of a script's function.
  void leaveScript() {
    auto frame = registers_[REG_RBP];
    registers_[REG_RBP] = wordAt(frame);
    returnFrom(frame + sizeof(greg_t));
  }

  // To the caller of any other function. False when there is none, or the way isn't known.
  bool leaveCompiled() {
    Search search{registers_};
    _Unwind_Backtrace(visit, &search);
    return search.done;
  }

 private:
  struct Search {
    gregset_t& registers;
    bool found = false, done = false;
  };

  // Is called for the frames of this file and the handler first.
  static _Unwind_Reason_Code visit(_Unwind_Context* frame, void* data) {
    constexpr struct {
      int unwinder, context;
    } kKept[] = {{3, REG_RBX},  {6, REG_RBP},  {12, REG_R12},
                 {13, REG_R13}, {14, REG_R14}, {15, REG_R15}};
    auto& [registers, found, done] = *static_cast<Search*>(data);
    if (!found) {
      found = _Unwind_GetIP(frame) == uintptr_t(registers[REG_RIP]);
      return _URC_NO_REASON;
    }
    // All are read before one is written, as the unwinder may still find them where they are.
    greg_t values[std::size(kKept)];
    for (size_t i = 0; i < std::size(kKept); ++i)
      values[i] = _Unwind_GetGR(frame, kKept[i].unwinder);
    for (size_t i = 0; i < std::size(kKept); ++i) registers[kKept[i].context] = values[i];
    registers[REG_RSP] = _Unwind_GetCFA(frame);
    registers[REG_RIP] = _Unwind_GetIP(frame) - 1;
    done = _Unwind_GetIP(frame) != 0;
    return _URC_END_OF_STACK;
  }

  static greg_t wordAt(greg_t address) { return *reinterpret_cast<const greg_t*>(address); }

  void returnFrom(greg_t stack) {
    registers_[REG_RIP] = wordAt(stack) - 1;
    registers_[REG_RSP] = stack + sizeof(greg_t);
  }

  gregset_t& registers_;
};

void writePlace(int report, const CodePlace& place, const void* instruction) {
  CrashText text;
  text.add(place.file).add(":").add(place.line).add("(").add(place.function).add(")[0x");
  text.add(reinterpret_cast<uintptr_t>(instruction), 0, 16).add("]\n");
  writeText(report, text);
}

}  // namespace

void writeFrames(Frames wanted, int report, const siginfo_t& fault, ucontext_t& context,
                 FindPlace findPlace) {
  Walk walk(context);
  bool missing = fault.si_signo == SIGSEGV && fault.si_addr == walk.instruction();
  for (int left = kFrameLimit; left; --left, missing = false) {
    void* instruction = walk.instruction();
    if (CodePlace place; findPlace(instruction, &place)) {
      writePlace(report, place, instruction);
      walk.leaveScript();
    } else {
      if (wanted == Frames::kAll) backtrace_symbols_fd(&instruction, 1, report);
      if (missing) {
        walk.leaveEntry();
      } else if (!walk.leaveCompiled()) {
        return;
      }
    }
  }
}

}  // namespace zrt::platform
