// The copies stand in lists that only grow, so readers need no lock. Two threads that add one name
// at once may each keep a copy.
#include "zrt/core/heap/site.h"

#include <atomic>
#include <cstdlib>
#include <cstring>
#include <string_view>

namespace zrt::heap {
namespace {

struct Name {
  Name* next;

  char* text() { return reinterpret_cast<char*>(this + 1); }
};

constinit std::atomic<Name*> gNames[64];

}  // namespace

cstr internFileName(cstr file) {
  std::atomic<Name*>& list = gNames[std::hash<std::string_view>()(file) % std::size(gNames)];
  for (Name* name = list; name; name = name->next) {
    if (std::strcmp(name->text(), file) == 0) return name->text();
  }
  auto* name = static_cast<Name*>(std::malloc(sizeof(Name) + std::strlen(file) + 1));
  if (!name) return nullptr;
  std::strcpy(name->text(), file);
  name->next = list;
  while (!list.compare_exchange_weak(name->next, name)) continue;
  return name->text();
}

bool isLastingFileName(const void* file) {
  if (!file || platform::isInProgramImage(file)) return true;
  for (Name* name : gNames) {
    for (; name; name = name->next) {
      if (name->text() == file) return true;
    }
  }
  return false;
}

}  // namespace zrt::heap
