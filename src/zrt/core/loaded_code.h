// Code that can be unloaded while the process runs, such as a script's.
//
// A timer or a listener holds the code that it will call, so whoever unloads code can wait until
// nobody does.
#pragma once

#include <array>
#include <atomic>
#include <bit>

#include "zrt/core/linked_list.h"
#include "zrt/core/owned.h"
#include "zrt/core/region.h"

namespace zrt {

class LoadedCode {
 public:
  LoadedCode() = default;
  LoadedCode(const LoadedCode&) = delete;
  ~LoadedCode();

  // Once, before anything in it is called. `owner` is for whoever finds the code by an address.
  void announce(Region code, const void* owner);

  // Null for a procedure of the program itself. The caller lets go after the last call.
  static LoadedCode* hold(const void* procedure);
  void letGo() { --holders_; }
  bool isHeld() const { return holders_ != 0; }

  // Without the mutex, for a crash report, whose process has only one thread. Null if there is
  // none.
  static const LoadedCode* findUnlocked(const void* address);

  Region region;  // Empty until it is announced.
  const void* owner = nullptr;
  Link<LoadedCode> link;

 private:
  std::atomic<size_t> holders_ = 0;
};

inline void letGoOf(LoadedCode* code) { code->letGo(); }
using HeldCode = Handle<LoadedCode, letGoOf>;

// Of whoever gives this record of procedures, to be dropped after the last call.
template <class Events>
HeldCode holdCodeOf(const Events& events) {
  using Procedures = std::array<const void*, sizeof(Events) / sizeof(ptr)>;
  for (const void* procedure : std::bit_cast<Procedures>(events)) {
    if (HeldCode code{LoadedCode::hold(procedure)}) return code;
  }
  return nullptr;
}

}  // namespace zrt
