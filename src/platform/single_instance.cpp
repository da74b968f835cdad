#include "platform/single_instance.h"

#include <poll.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <unistd.h>

#include <cstddef>
#include <cstdio>
#include <cstring>

namespace zrt::platform {
namespace {

bool isOwnUser(const Descriptor& connection) {
  ucred peer;
  socklen_t size = sizeof peer;
  return getsockopt(connection.get(), SOL_SOCKET, SO_PEERCRED, &peer, &size) == 0 &&
         peer.uid == geteuid();
}

}  // namespace

bool SingleInstance::claim(uint32_t name) {
  sockaddr_un address{.sun_family = AF_UNIX};
  int length = std::snprintf(address.sun_path + 1, sizeof address.sun_path - 1,
                             "cvn_app_single_%u_%08x", geteuid(), name);
  auto* place = reinterpret_cast<sockaddr*>(&address);
  socklen_t size = offsetof(sockaddr_un, sun_path) + 1 + length;

  Descriptor own(socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0));
  if (bind(own.get(), place, size) != 0) {
    if (connect(own.get(), place, size) != 0 || !isOwnUser(own)) return true;
    socket_ = std::move(own);
    return false;
  }
  if (listen(own.get(), SOMAXCONN) == 0) socket_ = std::move(own);
  return true;
}

void SingleInstance::readAnswer(PathBuffer& answer) {
  pollfd answered{socket_.get(), POLLIN, 0};
  poll(&answered, 1, 5000);
  ssize_t size = recv(socket_.get(), answer, sizeof answer - 1, 0);
  answer[size > 0 ? size : 0] = '\0';
}

bool SingleInstance::takeWakeUp(const char* answer) {
  Descriptor other(accept4(socket_.get(), nullptr, nullptr, SOCK_CLOEXEC));
  if (!isOwnUser(other)) return false;
  send(other.get(), answer, std::strlen(answer), MSG_DONTWAIT | MSG_NOSIGNAL);
  return true;
}

bool SingleInstance::awaitWakeUp(const char* answer) {
  pollfd woken{socket_.get(), POLLIN, 0};
  while (socket_ && !(woken.revents & POLLHUP)) {
    poll(&woken, 1, -1);
    if (takeWakeUp(answer)) return true;
  }
  return false;
}

void SingleInstance::stopAwaiting() { shutdown(socket_.get(), SHUT_RDWR); }

}  // namespace zrt::platform
