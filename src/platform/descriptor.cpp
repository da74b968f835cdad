#include "platform/descriptor.h"

#include <fcntl.h>
#include <unistd.h>

#include <cerrno>

namespace zrt::platform {

int Descriptor::close() {
  // Never repeated: an interrupted close has freed the number, and another thread may own it now.
  return !*this || ::close(release()) == 0 || errno == EINTR ? 0 : errno;
}

int duplicate(int descriptor, Descriptor* copy) {
  int number = fcntl(descriptor, F_DUPFD_CLOEXEC, 0);
  if (number < 0) return errno;
  *copy = Descriptor(number);
  return 0;
}

}  // namespace zrt::platform
