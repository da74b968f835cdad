// One WebSocket connection. A class for each kind of transport derives from it, does the few things
// that it asks for, and passes on the transport's events.
//
// The transport raises no event from inside a call except its high water, so neither its input nor
// this object goes away under a callback. The stream keeps its reference to the transport for life,
// which is why any thread may ask for pending bytes or abort without a lock.
//
// Closing has one timer, from our Close until the transport's end. It is started again as long as
// the peer has taken some of what was waiting, the kernel's share included.
#pragma once

#include "zrt/core/lock.h"
#include "zrt/net/tcp/stream.h"
#include "zrt/websocket/budget.h"
#include "zrt/websocket/receiver.h"

namespace zrt::websocket {

// Checks a configuration, and applies the negotiated directions to its transforms.
[[nodiscard]] bool prepareConfig(zwsstreamconfig& config);

// The arguments of an attach, checked.
struct Attachment {
  zwsstreamconfig config;
  zwsstreamevents events = {};
  ptr data;
  SendBudget budget;

  [[nodiscard]] bool take(const zwsstreamconfig* config, const zwsstreamevents* events, ptr data);

  template <class Stream>
  Stream* create(znetworker* worker) const {
    Stream* stream = net::WorkerObject::create<Stream>(worker, *this);
    return stream ? stream : failMemory();
  }
  static Failed failMemory();
};

}  // namespace zrt::websocket

struct zwsstream : zrt::net::WorkerObject, private zrt::websocket::Receiver::Listener {
 public:
  using ByteSpan = zrt::ByteSpan;

  // ---- Behind zrt/websocket_stream.h, which tells the threads ----

  ~zwsstream() override { zrtErrorFree(error_); }

  zwsstreamstate state() const { return state_; }
  const zwsstreamconfig& config() const { return config_; }
  const zerror* error() const { return error_; }
  zwsstreamclose closeInfo() const;
  bool paused() const { return paused_; }
  // Whether the Close event is over.
  bool detached() const { return detached_; }
  size_t writable() const;

  void pause();
  void resume();
  bool abort();
  znetresult close(uint16 code, zstrview reason);

  znetresult sendCopy(zwsopcode opcode, zbytesview payload);
  znetresult sendCompressed(zwsopcode opcode, zbytesview payload);
  znetresult sendBorrowed(zwsopcode opcode, const znetref& payload);
  znetresult sendControl(zwsopcode opcode, zbytesview payload);

  // ---- What a transport does on any thread ----

  // The socket's stream, which under TLS is not the transport itself.
  virtual znetstream& tcp() const = 0;
  // Null on plain TCP.
  virtual ztlsstream* tls() const = 0;
  // Bytes on their way to the wire.
  virtual size_t pending() const = 0;
  // What the peer has yet to take.
  size_t backlog() const;

 protected:
  virtual void abortTransport() = 0;

  // ---- And on the worker ----

  // After all that was committed.
  virtual void closeTransport() = 0;
  virtual bool takesSends() const = 0;
  // Room for one frame, which commit() then sends. Null when memory is short.
  virtual uint8* reserve(size_t size) = 0;
  virtual void commit(size_t size) = 0;
  virtual const znetbuf& input() = 0;
  virtual void consume(size_t size) = 0;

  // ---- For those classes ----

  zwsstream(znetworker* worker, const zrt::websocket::Attachment& attachment);

  // Ends an attach. `takeOver()` sets the transport's events, and nothing fails after it. Returns
  // this stream, or destroys it.
  zwsstream* start(auto takeOver) {
    if (!allocate() || !takeOver()) return discard();
    noteCallbacks(events_);
    schedule();
    return this;
  }

  void onInput();
  void noteInputEnded();
  void raiseBackpressure();
  void checkWritable();
  void checkDrained();
  void onTransportClosed(znetresult result, const zerror* error);
  // Makes the current error the stream's, if it is the first, and tells the owner.
  void reportError(zrt::Failed);

 private:
  using FrameSort = zrt::websocket::FrameSort;

  bool isPlain() const { return tls() == nullptr; }

  // stream.cpp: attaching and receiving.
  bool allocate();
  zwsstream* discard();
  void onScheduled() override;
  bool delivers() const { return !paused_ && !aborted_ && !failing_; }
  void receive();
  void onMessageBegin(const zwsmessageinfo& info) override;
  void onMessageData(ByteSpan chunk) override;
  void onMessageEnd() override;
  bool onControl(zwsopcode opcode, ByteSpan payload) override;

  // stream_close.cpp
  bool isOpen() const { return state_ == ZWS_STREAM_OPEN && !closeSent_; }
  void enterClosing();
  znetresult sendClose(ByteSpan payload, bool reply);
  bool takeClose(ByteSpan payload);
  void failConnection(uint16 code);
  void endTransport();
  bool startCloseTimer(size_t backlog);
  void onTimer() override;

  // stream_send.cpp
  znetresult admitMessage(zwsopcode opcode, zbytesview payload, bool compressed);
  znetresult admitFrame(FrameSort sort, size_t payloadSize);
  znetresult sendFrame(FrameSort sort, zwsopcode opcode, ByteSpan payload, uint32 flags = 0);
  znetresult sendInBlocks(const zwsframe& frame, ByteSpan payload);
  znetresult sendWithoutCopy(zwsopcode opcode, const znetref& payload);
  znetresult afterData(znetresult result);
  bool checkReplied(znetresult result, cstr operation, cstr message);

  // Fixed once attached.
  zwsstreamconfig config_;
  zrt::Owned<char> protocol_;
  const zwsstreamevents events_;
  const ptr data_;
  const zrt::websocket::SendBudget budget_;

  // Shared with other threads.
  std::atomic<zwsstreamstate> state_ = ZWS_STREAM_OPEN;
  std::atomic<bool> paused_ = false, aborted_ = false, detached_ = false;
  std::atomic<zerror*> error_ = nullptr;
  mutable zrt::Mutex mutex_;
  zwsstreamclose closing_ = {};  // The worker changes it under the mutex.

  // The worker's.
  zrt::websocket::Receiver receiver_;
  zrt::Handle<zwsdeflater, zrtWsDeflaterDestroy> deflater_;
  size_t timedBacklog_ = 0;  // When the close timer was last started.
  bool closeSent_ = false;
  bool failing_ = false;  // Our Close told of a fault, and input is discarded.
  bool inputEnded_ = false;
  bool transportEnding_ = false;
  bool backpressured_ = false;
  bool drainOwed_ = false;
};
