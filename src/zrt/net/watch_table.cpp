/*
 * Keeps two parallel vectors: at the same index, one says whom a watch belongs to and the other is
 * what the poll reads and fills. watch() adds or overwrites such a pair, poll() lends the proactor
 * one more interest at the end while it waits, and take() turns what was found into events and
 * drops pairs with nothing left to wait for.
 */
#include "zrt/net/watch_table.h"

namespace zrt::net {

using platform::Interest;

size_t WatchTable::find(const Socket* socket) const {
  auto matches = [&](const Watch& watch) { return watch.socket == socket; };
  return std::find_if(watches_.begin(), watches_.end(), matches) - watches_.begin();
}

bool WatchTable::watch(Socket* socket, uint64 id, uint32 events, ptr user) {
  size_t index = find(socket);
  if (index == size()) {
    // Room for this watch's interest and the proactor's, which poll() pushes without a check: with
    // 3 watches there, 5.
    if (!interests_.reserve(index + 2) || !watches_.push({})) return false;
    interests_.pushReserved({});
  }
  watches_[index] = {socket, id, user};
  interests_[index] = {socket->descriptor.get()};
  if (events & ZNET_POLL_READ) interests_[index].wanted |= Interest::kRead;
  if (events & ZNET_POLL_WRITE) interests_[index].wanted |= Interest::kWrite;
  return true;
}

void WatchTable::unwatch(const Socket* socket) {
  if (size_t index = find(socket); index != size()) remove(index);
}

// The order is kept, so that a socket which is watched again goes behind those that wait.
void WatchTable::remove(size_t index) {
  watches_.erase(&watches_[index]);
  interests_.erase(&interests_[index]);
}

int WatchTable::poll(int proactor, uint64 timeout) {
  interests_.pushReserved({proactor, Interest::kRead});
  int error = platform::waitForAny({interests_.data(), interests_.size()}, timeout);
  // After an error too, because take() and remove() rely on equal indexes.
  interests_.pop();
  return error;
}

size_t WatchTable::take(std::span<znetportevent> events) {
  size_t count = 0;
  for (size_t i = 0; i < size() && count < events.size();) {
    Interest& interest = interests_[i];
    if (!interest.found) {
      i++;
      continue;
    }
    short ready = interest.ready();
    znetportevent& event = events[count++] = {.Type = ZNET_PORT_EVENT_READY,
                                              .Id = watches_[i].id,
                                              .Socket = watches_[i].socket,
                                              .User = watches_[i].user};
    if (ready & Interest::kRead) event.Flags |= ZNET_PORT_EVENT_READ;
    if (ready & Interest::kWrite) event.Flags |= ZNET_PORT_EVENT_WRITE;
    if (interest.failed()) event.Flags |= ZNET_PORT_EVENT_ERROR;
    // i stays: either the next watch moves down to it, or `found` is now 0 and the next round
    // skips this one.
    interest.wanted &= ~ready;
    interest.found = 0;
    if (!interest.wanted) remove(i);
  }
  return count;
}

}  // namespace zrt::net
