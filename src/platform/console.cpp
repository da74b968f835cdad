#include "platform/console.h"

#include <poll.h>
#include <sys/uio.h>
#include <unistd.h>

#include <algorithm>
#include <cstdio>

#include "platform/posix.h"

namespace zrt::platform {

const int kInvalidText = EILSEQ;

bool isTerminal(Console console) { return isatty(static_cast<int>(console)); }

int flushConsole(Console console) {
  return std::fflush(console == Console::kOutput ? stdout : stderr) == 0 ? 0 : errno;
}

int writeConsole(Console console, std::string_view text, std::string_view ending) {
  pollfd target{static_cast<int>(console), POLLOUT};
  while (!text.empty() || !ending.empty()) {
    iovec pieces[] = {{const_cast<char*>(text.data()), text.size()},
                      {const_cast<char*>(ending.data()), ending.size()}};
    ssize_t count = retry([&] { return writev(target.fd, pieces, 2); });
    // Whoever shares the descriptor may have made it non-blocking.
    if (count < 0 && errno == EAGAIN && retry([&] { return poll(&target, 1, -1); }) > 0) continue;
    if (count <= 0) return count < 0 ? errno : EIO;
    size_t ofText = std::min<size_t>(count, text.size());
    text.remove_prefix(ofText);
    ending.remove_prefix(count - ofText);
  }
  return 0;
}

}  // namespace zrt::platform
