// One TCP connection, for the runtime and for protocol drivers that know they are on its worker.
//
// The worker deals with a stream in turns. A turn begins with one cause (readiness, the timer, or
// somebody's request) and ends with advance(), which looks at the stream as it then is and does
// whatever is due: writing, events, waits, closing. Calls on the stream only note what is wanted
// and see to it that a turn will end. Hence
//  - the sends of a callback leave together;
//  - no event but HighWater ever comes from inside a call, and the stream outlives its callbacks;
//  - input is received only once the socket is ready, and an idle stream holds no buffer.
//
// The wait list's mutex and the send queue's are never held together, nor around a callback.
#pragma once

#include <span>

#include "platform/descriptor.h"
#include "zrt/net/error.h"
#include "zrt/net/tcp/read_size.h"
#include "zrt/net/tcp/send_queue.h"
#include "zrt/net/wait_list.h"
#include "zrt/tcp.h"

namespace zrt::net {

// Whoever makes streams for others, a listener or a dial, and decides who gets them. It is called
// on the stream's worker, and its last call is one of opened() and failed().
class StreamSponsor {
 public:
  // The stream is OPEN and has had no event. False aborts it without any.
  virtual bool adopt(znetstream* stream) = 0;
  // After the Open event of an adopted stream, or in its place if that was closed at once.
  virtual void opened(znetstream* stream) = 0;
  // A stream that was not adopted has closed.
  virtual void failed(znetstream* stream, znetresult result, const zerror* error) = 0;

 protected:
  ~StreamSponsor() = default;
};

// A protocol driver's record of a stream. It is called on the stream's worker, whoever has set the
// stream's events and data since.
class StreamKeeper {
 public:
  // Before the End event.
  virtual void inputEnded() {}
  // After the last event and the last wait.
  virtual void streamClosed() = 0;

 protected:
  ~StreamKeeper() = default;
};

struct StreamSetup {
  const znetstreamconfig& config;  // Checked.
  const znetstreamevents* events = nullptr;
  ptr data = nullptr;
  StreamSponsor* sponsor = nullptr;
};

struct StreamWish {
  znetstreamwait kind;
  size_t minimum = 0;  // This and the next are for READ.
  size_t take = 0;     // The most bytes that become the future's value.
};

}  // namespace zrt::net

struct znetstream final : zrt::net::WorkerObject {
 public:
  // ---- For protocol drivers: on any thread ----

  znetstreamstate state() const { return state_; }
  size_t queuedBytes() const { return output_.queued(); }
  // Moves with every write, also in the middle of a file.
  uint64 sentBytes() const { return output_.sent(); }
  // False from the very moment of a shutdown, close, abort or failure; the state follows later.
  bool takesSends() const { return !requested(kShutdown); }
  bool isClosing() const { return requested(kClose); }

  // ---- For protocol drivers: on the worker ----

  // Of the sent bytes, those that have left the kernel too. That costs a system call.
  uint64 deliveredBytes() const;

  // May be pulled up. Outside the Read event, consume only through consume().
  znetbuf& input() { return input_; }
  size_t consume(size_t size);
  // For whoever has just set the events inside another: gives what is buffered to the new Read.
  void deliverInput();
  // Has Read called again soon, or once the stream is resumed, for what it leaves in the buffer.
  // Called in Read. Until then nothing is received, not even the end.
  void readAgain();

  // A driver's sends are not held to WriteLimit, though their bytes count as queued.
  //
  // Room for at least `size` bytes, not 0, at the end of the send queue. Empty when the stream
  // takes no sends or memory is short; else commit() must be the next call on this stream.
  std::span<uint8> reserve(size_t size);
  // Sends the first `size` bytes of that room, which may be none.
  void commit(size_t size);
  // A range of any length: OK, CLOSED or ERROR.
  znetresult sendFile(zrt::platform::Descriptor file, uint64 offset, size_t size);
  // Memory that outlives the stream, likewise.
  znetresult sendLasting(zbytesview data);
  // Takes all the blocks, unless that would queue more than `limit` bytes.
  znetresult sendBlocks(znetbuf* blocks, size_t limit);

  zrt::net::StreamKeeper* keeper = nullptr;
  // Set by TLS or a WebSocket on top of the stream, which finds itself through the stream's data:
  // nobody else may then change that, or the events.
  bool carriesAnother = false;

  // Writes what the socket takes now instead of at the end of the turn. Raises no event.
  void flush();
  // Lets receives grow beyond ReadSize while input streams in, until the events are set again.
  void readInBulk() { readsInBulk_ = true; }

  // ---- For those who make streams. They hand out the one reference that they get. ----

  // Connects in a later turn.
  static znetstream* connect(znetworker* worker, const znetaddr& remote,
                             const zrt::net::StreamSetup& setup);
  // zrtNetStreamConnect with its checks, but nothing happens until it is scheduled.
  static znetstream* prepare(znetengine* engine, const znetaddr* remote, uint64 affinity,
                             const znetstreamconfig* config);
  // Does nothing until start().
  static znetstream* accepted(znetworker* worker, zrt::net::SocketPtr socket, const znetaddr& local,
                              const znetaddr& remote, const zrt::net::StreamSetup& setup);
  // At once on the stream's worker, else soon.
  void start() { onWorker() ? onScheduled() : schedule(); }

  // While the sponsor's adopt() runs, and so a listener's Accept.
  bool isBeingAdopted() const { return beingAdopted_; }
  zrt::Link<znetstream> acceptLink;

  // ---- Behind zrt/tcp.h, which tells the threads ----

  // An abort includes a close, and that a shutdown. Only kPause is ever taken back.
  enum Request : uint32 { kPause = 1, kShutdown = 2, kClose = 4 | kShutdown, kAbort = 8 | kClose };
  void request(uint32 requests);
  bool resume();

  const znetstreamconfig& config() const { return config_; }
  ptr data() const { return data_; }
  void setData(ptr data) { data_ = data; }
  bool setEvents(const znetstreamevents& events);
  const zerror* error() const { return state_ == ZNET_STREAM_CLOSED ? error_.get() : nullptr; }
  const znetaddr* local() const { return opened_ ? &local_ : nullptr; }
  znetaddr remote() const;
  znetstreamstats stats() const;
  size_t bufferedBytes() const { return buffered_; }
  zrt::net::Socket* socket() const { return socket_.get(); }
  bool hasBuffers() const { return onWorker() && input_.Pool; }

  // Accepts the `size` bytes that `append(znetbuf*)` adds, which must be all of them or none.
  template <class Append>
  znetresult send(size_t size, size_t limit, Append&& append);

  zfuture* wait(const zrt::net::StreamWish& wish);

  znetstream(znetworker* worker, zrt::net::SocketPtr socket, const znetaddr& remote,
             const zrt::net::StreamSetup& setup);

 private:
  using Waits = zrt::net::WaitList<zrt::net::StreamWish>;

  // What one turn may write before other streams come first.
  static constexpr size_t kTurnBudget = 2 << 20;

  bool requested(Request request) const { return (requests_ & request) == request; }

  // stream.cpp: turns and opening.
  template <class Cause>
  void turn(Cause&& cause);
  void advance();
  void wake();
  void onScheduled() override;
  void onTimer() override;
  void onReadable(zrt::net::Outcome outcome);
  void onWritable(zrt::net::Outcome outcome);
  void begin();
  void connected(zrt::net::Outcome outcome);
  void open();
  void watchSocket();

  // stream_close.cpp
  // For `failWith(kCall.fail(…))`, or `failWith({})` when the current error is set already.
  void failWith(zrt::Failed, znetresult result = ZNET_RESULT_ERROR);
  void applyRequests();
  void endOutput();
  bool linger();
  void stopLingering();
  void discardInput();
  zrt::net::SocketPtr giveUpSocket();
  void finish();

  // stream_receive.cpp
  bool wantsInput() const;
  // What `readable_` attempts, outside any turn. OK without bytes leaves the receive to the turn.
  static zrt::net::Outcome receiveAhead(zrt::net::Operation& operation);
  // These two are the halves of a receive: the call, and what follows from it.
  zrt::net::Outcome receive();
  void afterReceive(zrt::net::Outcome outcome);

  // stream_send.cpp
  znetresult giveBack(size_t size, znetresult result);
  void checkHighWater();
  void afterSend();
  void failSend(zrt::net::Outcome outcome);
  void reportProgress();

  // stream_wait.cpp
  zfuturestate decide(const zrt::net::StreamWish& wish) const;
  void settleWaits() {
    // Not those that the completions add, or there might be no end.
    for (size_t left = waits_.size(); left && settleOne();) left--;
  }
  bool settleOne();
  void settle(const Waits::Waiter& waiter, zfuturestate state);
  void deliver(zpromise* promise, size_t most);

  // Shared with other threads.
  std::atomic<uint32> requests_ = 0;
  zrt::net::Published<znetstreamstate> state_;
  zrt::net::Published<bool> opened_, readEnded_, writeEnded_, backpressured_;
  zrt::net::Published<size_t> buffered_;
  zrt::net::Published<uint64> received_, receives_;
  zrt::net::Published<ptr> data_;
  zrt::net::SendQueue output_;
  const znetstreamconfig config_;
  Waits waits_;  // Its mutex also guards changes of events_ and remote_.
  znetstreamevents events_;
  znetaddr remote_;
  znetaddr local_ = {};                 // Fixed once opened.
  znetresult result_ = ZNET_RESULT_OK;  // Fixed once CLOSED, as is error_.
  zrt::ErrorPtr error_;

  // The worker's.
  zrt::net::SocketPtr socket_;               // Null in the last steps of closing.
  zrt::net::Operation readable_, writable_;  // The second is the connect at first.
  znetbuf input_ = {};
  zrt::net::ReadSize readSize_;
  zrt::net::StreamSponsor* sponsor_;
  size_t turnBudget_ = kTurnBudget;
  bool started_ = false;
  bool beingAdopted_ = false;
  bool inTurn_ = false;
  bool changed_ = false;  // Since this round of advance() began.
  bool writing_ = false;  // Release procedures run inside a write, and may send.
  bool drainOwed_ = false;
  bool readsInBulk_ = false, readsAgain_ = false;
  bool discarded_ = false;  // Input came after the close was requested.
};

namespace zrt::net {

using StreamPtr = Handle<znetstream, zrtNetStreamDestroy>;

// Sets the error of a configuration that is refused.
bool checkStreamConfig(const znetstreamconfig& config);
// A socket with the configuration's options, which those that it accepts inherit.
SocketPtr openStreamSocket(const znetaddr& address, const znetstreamconfig& config);

}  // namespace zrt::net
