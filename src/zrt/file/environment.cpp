// The runtime's environment is the one that the process started with, under a list of changes.
//
// A change never calls setenv: that frees memory which getenv may be reading on another thread, and
// the resolver and the time functions of the C library call getenv.
#include "zrt/file/environment.h"

#include <cstring>

#include "platform/environment.h"
#include "zrt/charset.h"
#include "zrt/core/concat.h"
#include "zrt/core/error.h"
#include "zrt/core/linked_list.h"
#include "zrt/core/lock.h"
#include "zrt/core/view.h"

namespace zrt::file {
namespace {

constexpr ErrorDomain kErrors{"zrt.environment"};

struct Change {
  Owned<char> name;
  Owned<char> value;  // Null hides an initial variable.
  Link<Change> link;
};

// Nothing that can set an error runs under the mutex: the error handler may read a variable.
constinit Mutex gMutex;
constinit LinkedList<Change, &Change::link> gChanges GUARDED_BY(gMutex);

cstr initialValue(std::string_view name) {
  for (const cstr* entry = platform::initialEnvironment(); *entry; ++entry) {
    if (!std::strncmp(*entry, name.data(), name.size()) && (*entry)[name.size()] == '=') {
      return *entry + name.size() + 1;
    }
  }
  return nullptr;
}

Change* findChange(std::string_view name) REQUIRES(gMutex) {
  for (Change* change : gChanges) {
    if (change->name.get() == name) return change;
  }
  return nullptr;
}

// Returns the size of the value with its terminator, 0 for none, and copies it if it fits.
size_t readValue(cstr name, char* buffer, size_t capacity) {
  Lock lock(gMutex);
  Change* change = findChange(name);
  cstr value = change ? change->value.get() : initialValue(name);
  size_t size = value ? std::strlen(value) + 1 : 0;
  if (size && size <= capacity) std::memcpy(buffer, value, size);
  return size;
}

// Returns the size of all variables together, and has copied them if that is within the capacity.
size_t readAll(char* buffer, size_t capacity) {
  size_t size = 0;
  auto put = [&](std::string_view text, char ending) {
    if (size + text.size() < capacity) *std::copy(text.begin(), text.end(), buffer + size) = ending;
    size += text.size() + 1;
  };
  Lock lock(gMutex);
  for (const cstr* entry = platform::initialEnvironment(); *entry; ++entry) {
    if (!findChange({*entry, std::strcspn(*entry, "=")})) put(*entry, '\0');
  }
  for (Change* change : gChanges) {
    if (!change->value) continue;
    put(change->name.get(), '=');
    put(change->value.get(), '\0');
  }
  return size;
}

// A null value removes the variable.
bool writeValue(cstr name, cstr value) {
  Owned<Change> change(new (onHeap()) Change{concat({name}), value ? concat({value}) : nullptr}),
      old;
  if (!change || !change->name || (value && !change->value)) return false;
  Lock lock(gMutex);
  old.reset(findChange(name));
  if (old) gChanges.remove(old.get());
  if (value || initialValue(name)) gChanges.pushBack(change.release());
  return true;
}

bool checkText(cstr text, zenverror code, cstr operation, cstr message) {
  return (text && zrtUtf8Valid(strView(text), nullptr)) ||
         kErrors.fail(text ? ZERR_VALUE : ZERR_ARGUMENT, code, operation, message);
}

bool checkName(cstr name) {
  return checkText(name, ZENV_ERROR_NAME, "name", "environment variable name is not valid UTF-8") &&
         ((*name && !std::strchr(name, '=')) ||
          kErrors.fail(ZERR_ARGUMENT, ZENV_ERROR_NAME, "name",
                       "environment variable name is empty or contains '='"));
}

}  // namespace

bool copyEnvironment(Vector<char>* block) {
  size_t size;
  while ((size = readAll(block->data(), block->size())) > block->size()) {
    if (!block->resize(size)) return false;
  }
  block->truncate(size);
  return true;
}

}  // namespace zrt::file

using namespace zrt;
using namespace zrt::file;

bool zrtEnvLookup(cstr name, str* value) {
  if (!value) return fail(ZERR_ARGUMENT);
  *value = nullptr;
  if (!checkName(name)) return false;
  Owned<char> copy;
  size_t size, capacity = 0;
  while ((size = readValue(name, copy.get(), capacity)) > capacity) {
    copy.reset(static_cast<char*>(zrtMalloc(capacity = size)));
    if (!copy) return false;
  }
  if (size) *value = copy.release();
  return true;
}

str zrtEnvGet(cstr name) {
  str value;
  zrtEnvLookup(name, &value);
  return value;
}

bool zrtEnvSet(cstr name, cstr value) {
  return checkName(name) &&
         checkText(value, ZENV_ERROR_VALUE, "value",
                   "environment variable value is not valid UTF-8") &&
         writeValue(name, value);
}

bool zrtEnvRemove(cstr name) { return checkName(name) && writeValue(name, nullptr); }
