#include "zrt/net/tcp/linger.h"

#include "zrt/net/worker.h"

namespace zrt::net {
namespace {

constexpr int kMostPeriods = 16;

// Lives exactly as long as it has a timer running.
class LingeringSocket {
 public:
  explicit LingeringSocket(SocketPtr socket) : socket_(std::move(socket)) {
    readable_.bind<&LingeringSocket::onReadable>(this);
    worker_.proactor().probe(readable_, socket_.get());
  }
  ~LingeringSocket() { worker_.proactor().withdraw(readable_); }

  void waitOrEnd() {
    IsolateError ignored;
    timer_ = zrtNetEngineAfter(worker_.engine, worker_.index, kLingerTime, onTimer, this);
    if (!timer_) destroy(this);
  }

 private:
  static void onTimer(znetworker*, uint64, znetresult result, ptr data) {
    auto* self = static_cast<LingeringSocket*>(data);
    bool again = result == ZNET_RESULT_OK && ++self->periods_ < kMostPeriods &&
                 platform::undeliveredBytes(self->socket_->descriptor.get());
    again ? self->waitOrEnd() : destroy(self);
  }

  void onReadable(Outcome outcome) {
    if (outcome.result == ZNET_RESULT_OK && discardSome(*socket_) != ZNET_RESULT_CLOSED) {
      worker_.proactor().probe(readable_, socket_.get());
    } else {
      worker_.cancelTimer(timer_);
    }
  }

  znetworker& worker_ = *znetworker::current();
  SocketPtr socket_;
  Operation readable_;
  uint64 timer_ = 0;
  int periods_ = 0;
};

}  // namespace

znetresult discardSome(Socket& socket) {
  uint8 scrap[16 << 10];
  znetwspan room{scrap, sizeof scrap};
  znetresult result = socket.receive({&room, 1}).result;
  return result == ZNET_RESULT_ERROR ? ZNET_RESULT_CLOSED : result;
}

void closeInBackground(SocketPtr socket) {
  if (platform::shutDownSocket(socket->descriptor.get(), ZNET_SHUTDOWN_WRITE) != 0) return;
  IsolateError ignored;
  if (auto* lingering = new (onHeap()) LingeringSocket(std::move(socket))) lingering->waitOrEnd();
}

}  // namespace zrt::net
