#include "zrt/core/loaded_code.h"

#include "zrt/core/lock.h"

namespace zrt {
namespace {

constinit Mutex gMutex;
constinit LinkedList<LoadedCode, &LoadedCode::link> gLoaded GUARDED_BY(gMutex);
// All code that was ever loaded lies between these, so that most procedures of the program itself
// are told apart without the mutex.
constinit std::atomic<uintptr_t> gLowest = UINTPTR_MAX, gHighest = 0;

LoadedCode* find(const void* address) REQUIRES(gMutex) {
  for (LoadedCode* code : gLoaded) {
    if (code->region.overlaps({address, 1})) return code;
  }
  return nullptr;
}

}  // namespace

LoadedCode::~LoadedCode() {
  if (!region.size) return;
  Lock lock(gMutex);
  gLoaded.remove(this);
}

void LoadedCode::announce(Region code, const void* itsOwner) {
  auto start = reinterpret_cast<uintptr_t>(code.data);
  Lock lock(gMutex);
  region = code;
  owner = itsOwner;
  gLoaded.pushBack(this);
  gLowest = std::min(gLowest.load(), start);
  gHighest = std::max(gHighest.load(), start + code.size);
}

LoadedCode* LoadedCode::hold(const void* procedure) {
  auto address = reinterpret_cast<uintptr_t>(procedure);
  if (address < gLowest || address >= gHighest) return nullptr;
  Lock lock(gMutex);
  LoadedCode* code = find(procedure);
  if (code) ++code->holders_;
  return code;
}

UNCHECKED_LOCKING const LoadedCode* LoadedCode::findUnlocked(const void* address) {
  return find(address);
}

}  // namespace zrt
