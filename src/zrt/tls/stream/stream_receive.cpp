// A stream's input. Records are opened only while somebody wants their plaintext, and the TCP
// stream is paused for as long as nobody does, so a slow owner slows the peer down.
#include "zrt/tls/client/client.h"
#include "zrt/tls/stream/stream.h"

using namespace zrt;
using namespace zrt::tls;

namespace {

uint64 ticketsQueued(const Session& session) {
  return session.role() == ZTLS_CLIENT ? static_cast<const Client&>(session).ticketsQueued() : 0;
}

}  // namespace

bool ztlsstream::wantsInput() const {
  // An end without a close_notify would end the output too, in the middle of the backlog.
  if (!started_ || broken() || !backlog_.empty()) return false;
  // The peer's answer to a close lies behind whatever is unread. So does its end, and an owner
  // without a Read may never read.
  return input().Size == 0 || wantsMore_ || readsContinuously_ || !events_.Read ||
         session().closeSent();
}

void ztlsstream::receive() {
  if (wantsInput()) {
    feed();
    drive();
  }
  if (!opened_ || broken()) return;
  deliverInput();
  reportEnd();
}

void ztlsstream::feed() {
  znetbuf& arrived = transport_->input();
  // Behind a record that waits for room, each byte of a trickling peer would tie up a block.
  if (arrived.Size == 0 || session().hasInput()) return;
  Queue& feed = session().feedQueue();
  size_t room = feed.roomBelow(session().limits().FeedLimit);
  if (session().closeReceived()) {
    transport_->consume(arrived.Size);
  } else if (arrived.Size <= room) {
    zrtNetBufMove(&feed, &arrived);
    transport_->consume(0);
  } else if (room) {
    size_t size = std::min(room, arrived.Head->size());
    if (!feed.append({arrived.Head->readable().Data, size})) return failWith({});
    transport_->consume(size);
    changed_ = true;
  }
}

void ztlsstream::drive() {
  bool moreArrived = transport_->input().Size != 0;
  if (session().feedQueue().empty() && !session().hasInput() && !inputEnded_) return;
  uint64 tickets = ticketsQueued(session());
  ztlsresult result = failed() ? ZTLS_ERROR : session().drive();
  // The end of the input must not overtake the records before it, nor an owner who is reading on.
  bool allRead = !moreArrived && !session().hasInput() && !readsAgain_;
  if (result == ZTLS_AGAIN && inputEnded_ && allRead) {
    result = session().endInput();
  }
  available_ = input().Size;
  if (result == ZTLS_ERROR) return failWith({});
  if (result == ZTLS_OK && !session().closeReceived()) {
    changed_ |= moreArrived || inputEnded_ || session().hasInput();
  }
  if (!opened_ && session().state() == ZTLS_STATE_READY) open();
  if (events_.Ticket && ticketsQueued(session()) != tickets) events_.Ticket(this, data_);
}

void ztlsstream::deliverInput() {
  bool again = std::exchange(readsAgain_, false);
  bool grown = input().Size > delivered_ && (!delivered_ || wantsMore_ || readsContinuously_);
  bool due = grown || (again && input().Size && !requested(kClose));
  if (requested(kClose) && !discardsInput_) {
    // Whatever stands between a close and the peer's answer must go.
    bool piledUp = session().closeSent() && (session().wait() & ZTLS_WAIT_APPLICATION);
    discardsInput_ = readsContinuously_ ? due || piledUp : events_.Read && !due && piledUp;
  }
  if (discardsInput_) {
    consume(input().Size);
  } else if (due && events_.Read) {
    wantsMore_ = false;
    delivered_ = input().Size;
    events_.Read(this, &input(), data_);
    consumed(delivered_ - input().Size);
    changed_ |= requested(kClose);
  }
  changed_ |= again;  // The end of the input may have waited.
}

void ztlsstream::reportEnd() {
  if (endReported_ || readsAgain_ || !session().closeReceived() || broken()) return;
  // An owner who sits on its plaintext hears of the end once that is consumed, or the peer is gone.
  bool awaited = input().Size == 0 || wantsMore_ || readsContinuously_ || requested(kClose);
  if (!awaited && !inputEnded_) return;
  endReported_ = true;
  if (keeper) keeper->inputEnded();
  if (events_.End) events_.End(this, data_);
}

void ztlsstream::throttle() {
  // After a close_notify nothing can come but the end.
  bool pause =
      started_ && !session().closeReceived() && (!wantsInput() || transport_->input().Size);
  if (pause == std::exchange(paused_, pause)) return;
  if (pause) {
    zrtNetStreamPause(transport_.get());
  } else {
    transport_->resume();
  }
}

size_t ztlsstream::consume(size_t size) {
  size = std::min(size, input().Size);
  session().plainQueue().consume(size);
  consumed(size);
  return size;
}

void ztlsstream::consumed(size_t size) {
  if (size == 0) return;
  available_ = input().Size;
  delivered_ -= std::min(delivered_, size);
  if (input().Size == 0) wantsMore_ = false;
  wake();
}

void ztlsstream::readMore() {
  wantsMore_ = true;
  wake();
}

void ztlsstream::readContinuously() {
  readsContinuously_ = true;
  wake();
}

void ztlsstream::readAgain() {
  readsAgain_ = true;
  wake();
}
