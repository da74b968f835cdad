// A pipe's ends stay blocking, since they may be lent to another child. So a transfer polls first,
// and then asks for no more than is sure to go through at once.
#include "platform/pipe.h"

#include <fcntl.h>
#include <poll.h>
#include <sys/eventfd.h>
#include <sys/ioctl.h>
#include <unistd.h>

#include <algorithm>
#include <climits>
#include <cstdlib>

#include "platform/file.h"
#include "platform/posix.h"

namespace zrt::platform {
namespace {

int adopt(int number, Descriptor* descriptor) {
  if (number < 0) return errno;
  *descriptor = Descriptor(number);
  return 0;
}

int awaitReady(int end, short event, const Bell& bell) {
  // The bell is looked at first, so that what was written before it rang is not overlooked.
  pollfd watched[] = {{bell.descriptor(), POLLIN}, {end, event}};
  if (retry([&] { return poll(watched, 2, -1); }) < 0) return errno;
  if (event == POLLOUT && watched[1].revents & (POLLHUP | POLLERR)) return EPIPE;
  return watched[1].revents ? 0 : EAGAIN;
}

}  // namespace

int openPipe(Descriptor* readEnd, Descriptor* writeEnd) {
  int ends[2];
  if (pipe2(ends, O_CLOEXEC) != 0) return errno;
  *readEnd = Descriptor(ends[0]);
  *writeEnd = Descriptor(ends[1]);
  return 0;
}

int openNullDevice(Descriptor* device) {
  return openFile("/dev/null", ZFILE_READ | ZFILE_WRITE, 0, device);
}

bool hasStandardStream(int number) { return fcntl(number, F_GETFD) == 0; }

int openTerminal(Descriptor* terminal) {
  int code = adopt(posix_openpt(O_RDWR | O_NOCTTY | O_NONBLOCK | O_CLOEXEC), terminal);
  return code ? code : errorOf(unlockpt(terminal->get()));
}

int resizeTerminal(int terminal, uint32 columns, uint32 rows) {
  winsize size{.ws_row = uint16(rows), .ws_col = uint16(columns)};
  return errorOf(ioctl(terminal, TIOCSWINSZ, &size));
}

int Bell::open() { return adopt(eventfd(0, EFD_CLOEXEC), &descriptor_); }

void Bell::ring() { eventfd_write(descriptor_.get(), 1); }

int readPipe(int end, const Bell& bell, void* buffer, size_t size, size_t* done) {
  *done = 0;
  int code = awaitReady(end, POLLIN, bell);
  if (!code) code = readFile(end, kAtCursor, buffer, size, done);
  return code == EIO ? 0 : code;
}

int writePipe(int end, const Bell& bell, const void* data, size_t size, size_t* done) {
  *done = 0;
  int code = awaitReady(end, POLLOUT, bell);
  return code ? code : writeFile(end, kAtCursor, data, std::min<size_t>(size, PIPE_BUF), done);
}

}  // namespace zrt::platform
