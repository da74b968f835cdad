#include "zrt/core/record.h"

#include "platform/stack_bounds.h"

namespace zrt {

bool isOnCallersStack(const void* address) {
  auto frame = reinterpret_cast<uintptr_t>(__builtin_frame_address(0));
  auto end = reinterpret_cast<uintptr_t>(fiberLocal().stackEnd);
  if (!end) end = platform::threadStackEnd(frame);
  return frame < reinterpret_cast<uintptr_t>(address) && reinterpret_cast<uintptr_t>(address) < end;
}

}  // namespace zrt
