// A TLS session on a TCP stream, for the runtime and for protocol drivers on its worker.
//
//   TCP input ──▶ feed ──drive──▶ plain ──▶ Read, or a future
//   TCP queue ◀── send ◀──seal─── zrtTlsStreamSend, a future's payload, or the backlog
//
// Blocks move between the TCP stream and the session; bytes are not copied there.
//
// Like the TCP stream, whose events it has taken over, it works in turns. A turn begins with one
// cause (an event from below, the timer, or somebody's request) and ends with advance(), which does
// whatever is due. Calls only note what is wanted. Hence no event comes from inside a call, the
// stream outlives its callbacks, and what a callback sent leaves in one write.
#pragma once

#include <functional>

#include "zrt/net/buffer.h"
#include "zrt/net/tcp/stream.h"
#include "zrt/tls/session.h"
#include "zrt/tls/stream/backlog.h"
#include "zrt/tls_stream.h"

namespace zrt::tls {

// Whoever makes streams for others and decides who gets them. It is called on the stream's worker
// for as long as it is the stream's `sponsor`.
class StreamSponsor {
 public:
  // The handshake is complete. False aborts the stream without an Open event.
  virtual bool adopt(ztlsstream* stream) = 0;
  // Before the Close event.
  virtual void closed(ztlsstream* stream) = 0;
  // After it, and the last call.
  virtual void finished(ztlsstream* stream) = 0;

 protected:
  ~StreamSponsor() = default;
};

// A copy of what a stream's maker was given.
struct StreamSetup {
  StreamSetup(const ztlsstreamconfig* config, const ztlsstreamevents* events, ptr data);

  ztlsstreamconfig config;
  ztlsstreamevents events;
  ptr data;
};

// What a future waits for. A send is a WRITE with a payload, and a receive a READ that takes.
struct StreamWish {
  bool sends() const { return payload != nullptr; }
  bool reads() const { return kind == ZTLS_STREAM_WAIT_READ; }
  size_t payloadSize() const { return payload ? payload->size : 0; }

  ztlsstreamwait kind;
  size_t take = 0;  // The most bytes that become the future's value.
  Handle<znetbytes, zrtNetBytesDestroy> payload;
};

using SessionPtr = Handle<Session, zrtTlsSessionDestroy>;

}  // namespace zrt::tls

struct ztlsstream final : zrt::net::WorkerObject {
 public:
  // ---- For protocol drivers: these on any thread ----

  ztlsstreamstate state() const;
  znetstream& transport() const { return *transport_; }
  // Sealed or not.
  size_t queuedBytes() const { return unsent_ + transport_->queuedBytes(); }

  void close() { request(kClose); }
  void abort();

  // ---- And these on the worker only ----

  zrt::tls::Session& session() const { return *session_; }
  // False from the very moment of a close or of a broken connection; the state follows later.
  bool takesSends() const {
    return state_ == ZTLS_STREAM_OPEN && !requested(kClose) && transport_->takesSends();
  }

  // A close then waits twelve times as long for a peer that takes nothing of what is left for it.
  void giveTimeToRead() { givesTimeToRead_ = true; }
  // Whether a close has delivered all that was accepted. The close_notify behind that doesn't
  // count.
  bool peerHasAll() const {
    return session().closeSent() && transport_->deliveredBytes() >= accepted_;
  }

  // Whether a Drain event is still to come.
  bool owesDrain() const { return drainOwed_ || sending_ || (waits_.size() && sendsArePending()); }

  // May be pulled up, but is consumed only through consume().
  znetbuf& input() const { return session().plainQueue(); }
  // Up to `size` bytes; returns how many.
  size_t consume(size_t size);
  // These two hold until the events are set again. Read comes as it does from a TCP stream:
  // whenever the input has grown, without a ReadMore, and no longer after a close. The input grows
  // until the next record would take it past the context's PlainLimit.
  void readContinuously();
  // After its End event the stream stays open for an answer, until it is closed.
  void stayOpen() { staysOpen_ = true; }
  // Has Read called again soon for what it leaves. An End waits for that.
  void readAgain();

  // No limit holds these sends back, though their bytes count as queued. What a turn sends shares
  // records. Those that return false or nothing do so when the stream takes no sends or memory is
  // short.
  //
  // Room for at least `size` bytes, not 0. After a success commit() must be the next call on this
  // stream, and sends the first `size` bytes of that room, which may be none.
  std::span<uint8> reserve(size_t size);
  void commit(size_t size);
  // Memory that outlives the stream, and a range of a file. They are sealed as the peer takes them,
  // and no input is processed until that is done.
  [[nodiscard]] bool sendLasting(zrt::ByteSpan data);
  [[nodiscard]] bool sendFile(zrt::platform::Descriptor file, uint64 offset, size_t size);

  zrt::net::StreamKeeper* keeper = nullptr;
  // As the TCP stream's, and set by a WebSocket.
  bool carriesAnother = false;

  // ---- For those who make streams. They hand out the one reference that they get. ----

  // On the worker of a TCP stream that takes sends, or anywhere before its first turn. Success
  // takes over the session, a reference to the TCP stream, and its events; a failure changes
  // nothing.
  static ztlsstream* attach(znetstream* transport, zrt::tls::SessionPtr& session,
                            const zrt::tls::StreamSetup& setup);
  static ztlsstream* accept(znetstream* transport, const ztlsserverconfig* tls,
                            const zrt::tls::StreamSetup& setup);

  zrt::tls::StreamSponsor* sponsor = nullptr;
  zrt::Link<ztlsstream> acceptLink;
  bool hasOpened() const { return opened_; }
  bool wasAdopted() const { return adopted_; }

  // ---- Behind zrt/tls_stream.h, which tells the threads ----

  ptr data() const { return data_; }
  const zerror* error() const { return state_ == ZTLS_STREAM_FAILED ? error_.get() : nullptr; }
  size_t availableBytes() const { return available_; }
  // The session, for somebody who may queue output on it.
  ztlssession* lendSession();
  // False while a wait for plaintext conflicts with them.
  bool setEvents(const ztlsstreamevents& events, ptr data);

  bool canReadMore() const { return state() == ZTLS_STREAM_OPEN && events_.Read && delivered_; }
  bool wantsMore() const { return wantsMore_; }
  void readMore();
  // After the session's plain queue has lost so many bytes.
  void consumed(size_t size);

  // On an open stream.
  ztlsresult write(std::span<const znetspan> spans, size_t size, size_t* written);

  zfuture* submit(zrt::tls::StreamWish wish);
  size_t asyncBytes() const;
  uint32 asyncCount() const;
  const ztlsstreamconfig& config() const { return config_; }

  ztlsstream(znetworker* worker, const zrt::tls::StreamSetup& setup);

 private:
  using Waits = zrt::net::WaitList<zrt::tls::StreamWish>;

  enum Request : uint8 { kClose = 1, kAbort = 2 | kClose };
  bool requested(Request request) const { return (requests_ & request) == request; }
  void request(Request request);
  bool failed() const { return state_ == ZTLS_STREAM_FAILED; }
  bool broken() const { return failed() || requested(kAbort); }

  // stream.cpp: turns and opening.
  static const znetstreamevents kTransportEvents;
  template <class Cause>
  void turn(Cause&& cause);
  void advance();
  void wake();
  void onScheduled() override;
  void onTimer() override;
  void begin();
  void open();

  // stream_receive.cpp
  bool wantsInput() const;
  void receive();
  void feed();
  void drive();
  void deliverInput();
  void reportEnd();
  void throttle();

  // stream_send.cpp
  bool hasRoom() const { return backlog_.empty() && session().sendQueue().empty(); }
  bool addedToBacklog(bool added);
  void sealBacklog();
  void transmit(size_t limit);
  void sendQueued();
  void reportProgress();

  // stream_close.cpp
  // For `failWith(kOperation.fail(…))`, or `failWith({})` when the current error is set already.
  void failWith(zrt::Failed, znetresult result = ZNET_RESULT_ERROR);
  void endOutput();
  void sendCloseNotify();
  void watchClose();
  void onCloseTick();
  void leaveWorker();
  void blameTransport();
  void finish();

  // stream_async.cpp
  enum class Admission { kQueued, kDecided, kClosing, kPushes, kTooMany, kTooMuch };
  Admission admit(zrt::Owned<Waits::Waiter>& waiter);
  size_t payloadBytes() const REQUIRES(waits_.mutex);
  bool hasSends() const REQUIRES(waits_.mutex);
  bool sendsArePending() const;
  void joinSends();
  void sendPayloads();
  void endSend(zfuturestate state);
  UNCHECKED_LOCKING zfuturestate decide(const zrt::tls::StreamWish& wish) const;
  void settleWaits();
  void settle(const Waits::Waiter& waiter, zfuturestate state);
  znetbytes* takeInput(size_t most);
  void detachWaits();

  zrt::net::StreamPtr transport_;  // It and the session are fixed once attached.
  zrt::tls::SessionPtr session_;
  const ztlsstreamconfig config_;

  // Shared with other threads.
  std::atomic<uint8> requests_ = 0;
  zrt::net::Published<ztlsstreamstate> state_;
  zrt::net::Published<size_t> available_, unsent_;
  zrt::net::Published<ptr> data_;
  znetresult result_ = ZNET_RESULT_OK;  // It and the error are fixed once CLOSED or FAILED.
  zrt::ErrorPtr error_;

  // The wait list's mutex also guards changes of these.
  Waits waits_{this};  // A close waits for the sends in it.
  ztlsstreamevents events_;
  zrt::Owned<Waits::Waiter> sending_;  // Off the list, so that it can't be cancelled any more.
  bool detached_ = false;              // The worker is done; the mutex now guards the plaintext.

  // The worker's.
  zrt::tls::Backlog backlog_;
  size_t delivered_ = 0;  // Of the plaintext, what Read has shown already.
  size_t sentOfPayload_ = 0;
  uint64 peerHasTaken_ = UINT64_MAX;  // Bytes, at the last tick of the close timer.
  uint64 accepted_ = 0;               // The ciphertext ahead of the close_notify.
  uint32 batchLeft_ = 0;
  uint8 quietTicks_ = 0;
  bool inTurn_ = false;
  bool changed_ = false;  // Since this round of advance() began.
  bool started_ = false, opened_ = false, adopted_ = false;
  bool wantsMore_ = false, readsContinuously_ = false, readsAgain_ = false, discardsInput_ = false;
  bool paused_ = false;
  bool inputEnded_ = false, endReported_ = false, staysOpen_ = false;
  bool writableOwed_ = false, drainOwed_ = false;
  bool watchesClose_ = false, givesTimeToRead_ = false;
  zrt::net::Published<bool> transportClosed_;
  znetresult transportResult_ = ZNET_RESULT_OK;
};

namespace zrt::tls {

using StreamPtr = Handle<ztlsstream, zrtTlsStreamDestroy>;

constexpr bool hasLimits(const ztlsstreamconfig& config) {
  return config.AsyncBytesLimit && config.AsyncCountLimit && config.AsyncBatch;
}

// These set the error of what they refuse.
[[nodiscard]] bool checkStreamLimits(const znetstreamconfig& transport, const Session& session,
                                     const ztlsstreamconfig& config);
[[nodiscard]] bool checkWorker(const ztlsstream* stream, const Call& call);

// How one function words what is wrong with its spans.
struct SpanTexts {
  Call call;
  cstr vector, span, overflow;
};
[[nodiscard]] bool measureSpans(const znetspan* spans, size_t count, const SpanTexts& texts,
                                size_t* total);

}  // namespace zrt::tls
