// How desktop.h is implemented: calls into the library, whose functions are found at run time.
#pragma once

#include <dlfcn.h>

namespace zrt::platform::desktop {

inline void* gLibrary;  // Its handle also finds GTK and GLib. It is never unloaded.
// What several pages share, by what becomes of the data that they store.
inline void *gLastingContext, *gPassingContext;

// The functions are declared by their calls: objects are void*, and gboolean and enumerations int.
template <class Result = void, class... Arguments>
Result call(const char* name, Arguments... arguments) {
  return reinterpret_cast<Result (*)(Arguments...)>(dlsym(gLibrary, name))(arguments...);
}

// The handler is a lambda or function of the signal's own parameters and result.
void connect(void* object, const char* signal, auto handler, void* data) {
  call("g_signal_connect_data", object, signal, +handler, data, nullptr, 0);
}

}  // namespace zrt::platform::desktop
