#include "platform/random.h"

#include <sys/random.h>

#include "platform/posix.h"

namespace zrt::platform {

int fillRandom(void* buffer, size_t size) {
  for (size_t done = 0; done < size;) {
    ssize_t count =
        retry([&] { return getrandom(static_cast<char*>(buffer) + done, size - done, 0); });
    if (count < 0) return errno;
    done += count;
  }
  return 0;
}

}  // namespace zrt::platform
