#include "platform/single_instance.h"

#include <poll.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <unistd.h>

#include <cerrno>
#include <cstddef>
#include <cstdio>
#include <cstring>

#include "platform/clock.h"
#include "platform/stop_signal.h"

namespace zrt::platform {
namespace {

constexpr int kMoment = 50, kMostRefusals = 100;

bool isOwnUser(const Descriptor& connection) {
  ucred peer;
  socklen_t size = sizeof peer;
  return getsockopt(connection.get(), SOL_SOCKET, SO_PEERCRED, &peer, &size) == 0 &&
         peer.uid == geteuid();
}

bool isOver(uint64_t deadline) { return monotonicMicroseconds() >= deadline || stopRequested(); }

// False if the other process hangs up or the wait is over.
bool readAnswer(const Descriptor& connection, uint64_t deadline, PathBuffer& answer) {
  pollfd answered{connection.get(), POLLIN, 0};
  while (poll(&answered, 1, kMoment) <= 0 && !isOver(deadline)) {
  }
  ssize_t size = recv(connection.get(), answer, sizeof answer - 1, 0);
  answer[size > 0 ? size : 0] = '\0';
  return *answer;
}

}  // namespace

bool SingleInstance::claim(uint32_t name, uint64_t patience, PathBuffer& answer) {
  sockaddr_un address{.sun_family = AF_UNIX};
  int length = std::snprintf(address.sun_path + 1, sizeof address.sun_path - 1,
                             "cvn_app_single_%u_%08x", geteuid(), name);
  auto* place = reinterpret_cast<sockaddr*>(&address);
  socklen_t size = offsetof(sockaddr_un, sun_path) + 1 + length;

  uint64_t deadline = monotonicMicroseconds() + patience;
  answer[0] = '\0';
  for (int refusals = 0; refusals < kMostRefusals; poll(nullptr, 0, kMoment)) {
    Descriptor own(socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0));
    if (bind(own.get(), place, size) == 0) {
      if (listen(own.get(), SOMAXCONN) == 0) socket_ = std::move(own);
      return true;
    }
    if (errno != EADDRINUSE) return true;
    if (connect(own.get(), place, size) != 0) {
      ++refusals;
    } else if (!isOwnUser(own)) {
      return true;
    } else if (readAnswer(own, deadline, answer)) {
      return false;
    }
    if (isOver(deadline)) return false;
  }
  // One of our own refuses only in the moment between its bind() and listen(). This is a stranger,
  // who must not keep the app from starting.
  return true;
}

bool SingleInstance::takeWakeUp(const char* answer) {
  Descriptor other(accept4(socket_.get(), nullptr, nullptr, SOCK_CLOEXEC));
  if (!isOwnUser(other) || stopRequested()) return false;
  return send(other.get(), answer, std::strlen(answer), MSG_DONTWAIT | MSG_NOSIGNAL) >= 0;
}

bool SingleInstance::awaitWakeUp(const char* answer) {
  pollfd woken{socket_.get(), POLLIN, 0};
  while (socket_) {
    poll(&woken, 1, -1);
    if (takeWakeUp(answer)) return true;
  }
  return false;
}

}  // namespace zrt::platform
