#include "platform/poller.h"

#include <poll.h>
#include <sys/epoll.h>
#include <sys/eventfd.h>

#include <algorithm>
#include <climits>

#include "platform/posix.h"

namespace zrt::platform {
namespace {

uint32_t socketChanges(bool room) {
  uint32_t input = EPOLLIN | EPOLLPRI | EPOLLRDHUP;
  return room ? input | EPOLLOUT : input;
}

int toMilliseconds(uint64_t timeout) {
  if (timeout == UINT64_MAX) return -1;
  return std::min<uint64_t>(timeout / 1000 + (timeout % 1000 != 0), INT_MAX);
}

}  // namespace

int Poller::open() {
  poller_ = Descriptor(epoll_create1(EPOLL_CLOEXEC));
  if (!poller_) return errno;
  wake_ = Descriptor(eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK));
  if (!wake_) return errno;
  // Every write is an edge, so the counter is never read.
  return watch(EPOLL_CTL_ADD, wake_.get(), EPOLLIN, -1);
}

int Poller::add(int socket, bool room) {
  return watch(EPOLL_CTL_ADD, socket, socketChanges(room), socket);
}

int Poller::addShared(int socket) {
  return watch(EPOLL_CTL_ADD, socket, EPOLLIN | EPOLLEXCLUSIVE, socket);
}

int Poller::repeat(int socket, bool room) {
  return watch(EPOLL_CTL_MOD, socket, socketChanges(room), socket);
}

int Poller::watch(int action, int descriptor, uint32_t flags, int64_t data) {
  epoll_event event{flags | EPOLLET, {.u64 = static_cast<uint64_t>(data)}};
  return errorOf(epoll_ctl(poller_.get(), action, descriptor, &event));
}

int Poller::wait(std::span<Event> events, uint64_t timeout, size_t* count) {
  static_assert(sizeof(Event) == sizeof(epoll_event));
  static_assert(Event::kIn == EPOLLIN && Event::kUrgent == EPOLLPRI && Event::kOut == EPOLLOUT &&
                Event::kError == EPOLLERR && Event::kHangUp == EPOLLHUP &&
                Event::kPeerHangUp == EPOLLRDHUP);
  int result = epoll_wait(poller_.get(), reinterpret_cast<epoll_event*>(events.data()),
                          events.size(), toMilliseconds(timeout));
  *count = std::max(result, 0);
  return result >= 0 || errno == EINTR ? 0 : errno;
}

int Poller::wake() { return errorOf(eventfd_write(wake_.get(), 1)); }

int waitForAny(std::span<Interest> interests, uint64_t timeout) {
  static_assert(sizeof(Interest) == sizeof(pollfd));
  static_assert(Interest::kRead == POLLIN && Interest::kWrite == POLLOUT &&
                Interest::kError == POLLERR && Interest::kHangUp == POLLHUP &&
                Interest::kClosed == POLLNVAL);
  int result =
      poll(reinterpret_cast<pollfd*>(interests.data()), interests.size(), toMilliseconds(timeout));
  return result >= 0 || errno == EINTR ? 0 : errno;
}

}  // namespace zrt::platform
