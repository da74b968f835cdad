// What the TCP tests share: an engine, peers made of plain blocking sockets, and a log of events.
#pragma once

#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/socket.h>
#include <unistd.h>

#include <functional>
#include <future>
#include <mutex>
#include <thread>

#include "testing/async_testing.h"
#include "testing/memory_testing.h"
#include "zrt/net/tcp/stream.h"

namespace zrt::test {

using namespace net;

using ListenerPtr = Handle<znetlistener, zrtNetListenerDestroy>;

inline zdeadline soon() { return zrtDeadlineAfter(kPatience); }

// Bytes in which a gap, a repeat or a swap shows.
inline std::string pattern(size_t size, uint32 seed = 1) {
  std::string text(size, '\0');
  for (char& c : text) c = (seed = seed * 1664525 + 1013904223) >> 24;
  return text;
}

inline znetaddr loopback(uint16 port = 0) { return {ZNET_FAMILY_IPV4, port, 0, {127, 0, 0, 1}}; }

inline void countRelease(ptr count, cbytes, size_t) { ++*static_cast<std::atomic<int>*>(count); }

inline znetstreamstats statsOf(const znetstream* stream) { return stream->stats(); }

inline znetlistenerstats statsOf(const ListenerPtr& listener) {
  znetlistenerstats stats;
  zrtNetListenerStats(listener.get(), &stats);
  return stats;
}

class Peer {
 public:
  explicit Peer(int socket = ::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0)) : socket_(socket) {
    set(SO_RCVTIMEO, timeval{kPatience / 1'000'000});
    set(SO_SNDTIMEO, timeval{kPatience / 1'000'000});
  }

  template <class Value>
  void set(int option, Value value, int level = SOL_SOCKET) {
    setsockopt(socket_.get(), level, option, &value, sizeof value);
  }

  bool connect(uint16 port) {
    sockaddr_in address{AF_INET, htons(port), {htonl(INADDR_LOOPBACK)}};
    return ::connect(socket_.get(), reinterpret_cast<sockaddr*>(&address), sizeof address) == 0;
  }
  // Returns the port, which refuses connections until listen().
  uint16 bind() {
    sockaddr_in address{AF_INET, 0, {htonl(INADDR_LOOPBACK)}};
    socklen_t size = sizeof address;
    EXPECT_EQ(::bind(socket_.get(), reinterpret_cast<sockaddr*>(&address), size), 0);
    getsockname(socket_.get(), reinterpret_cast<sockaddr*>(&address), &size);
    return ntohs(address.sin_port);
  }
  void listen(int backlog) { ::listen(socket_.get(), backlog); }
  Peer accept() { return Peer(accept4(socket_.get(), nullptr, nullptr, SOCK_CLOEXEC)); }

  bool send(std::string_view data, int flags = 0) {
    return ::send(socket_.get(), data.data(), data.size(), MSG_NOSIGNAL | flags) ==
           static_cast<ssize_t>(data.size());
  }
  // Up to `size` bytes, or to the end; `error` tells what ended it.
  std::string receive(size_t size = SIZE_MAX, int flags = 0) {
    std::string data;
    char chunk[65536];
    while (data.size() < size) {
      ssize_t count = recv(socket_.get(), chunk, std::min(sizeof chunk, size - data.size()), flags);
      error = count < 0 ? errno : 0;
      if (count <= 0) break;
      data.append(chunk, count);
    }
    return data;
  }

  // What one receive brings; nothing at the end.
  std::string receiveSome(size_t most = 65536) {
    std::string data(most, '\0');
    ssize_t count = recv(socket_.get(), data.data(), most, 0);
    error = count < 0 ? errno : 0;
    data.resize(std::max<ssize_t>(count, 0));
    return data;
  }

  void shutdown() { ::shutdown(socket_.get(), SHUT_WR); }
  void close() { socket_ = {}; }
  void reset() {
    set(SO_LINGER, linger{1, 0});
    close();
  }

  int error = 0;

 private:
  platform::Descriptor socket_;
};

// What callbacks on other threads have done, as words.
class WordLog {
 public:
  void add(const std::string& word) {
    std::lock_guard lock(mutex_);
    text_ += (text_.empty() ? "" : " ") + word;
  }
  // After a step, if there is one.
  void add(const std::string& word, const auto& step, auto* argument) {
    if (step) step(argument);
    add(word);
  }

  // The log, once it holds `word`.
  std::string until(const char* word) {
    std::string text;
    eventually([&] {
      std::lock_guard lock(mutex_);
      return (text = text_).find(word) != text.npos;
    });
    return text;
  }

 private:
  std::mutex mutex_;
  std::string text_;
};

// A stream's events as "open end close:0". Read is not logged, and is there only with `onRead`.
class EventLog : public WordLog {
 public:
  std::function<void(znetstream*)> onOpen, onDrain;
  std::function<void(znetstream*, znetbuf*)> onRead;

  znetstreamevents events() const {
    znetstreamevents table = {
        .Open = [](znetstream* stream, ptr log) { of(log).add("open", of(log).onOpen, stream); },
        .Read = [](znetstream* stream, znetbuf* input, ptr log) { of(log).onRead(stream, input); },
        .End = [](znetstream*, ptr log) { of(log).add("end"); },
        .HighWater = [](znetstream*, size_t, ptr log) { of(log).add("high"); },
        .LowWater = [](znetstream*, size_t, ptr log) { of(log).add("low"); },
        .Drain = [](znetstream* stream, ptr log) { of(log).add("drain", of(log).onDrain, stream); },
        .Close = [](znetstream*, znetresult result, const zerror*,
                    ptr log) { of(log).add("close:" + std::to_string(result)); }};
    if (!onRead) table.Read = nullptr;
    return table;
  }

 private:
  static EventLog& of(ptr log) { return *static_cast<EventLog*>(log); }
};

class Engine {
 public:
  explicit Engine(uint32 workers, size_t commandCapacity = 4096,
                  znetportbackend backend = ZNET_PORT_AUTO) {
    znetengineconfig config;
    zrtNetEngineConfigInit(&config);
    config.Backend = backend;
    config.Workers = workers;
    config.CommandCapacity = commandCapacity;
    engine_ = zrtNetEngineCreate(&config);
    EXPECT_TRUE(zrtNetEngineStart(engine_));
  }
  // Fails when a stream, a listener or a block of a worker's pool is left.
  ~Engine() {
    EXPECT_TRUE(eventually([&] { return stats().LiveObjects == 0; }));
    EXPECT_TRUE(zrtNetEngineDestroy(engine_));
  }

  operator znetengine*() const { return engine_; }

  znetenginestats stats() const {
    znetenginestats stats;
    zrtNetEngineStats(engine_, &stats);
    return stats;
  }

  // Runs the task on a worker and waits for it.
  void run(std::function<void()> task, uint64 affinity = 0) const {
    std::promise<void> done;
    std::future<void> finished = done.get_future();
    using Job = std::pair<std::function<void()>, std::promise<void>>;
    auto procedure = [](znetworker*, ptr data) {
      std::unique_ptr<Job> job(static_cast<Job*>(data));
      job->first();
      job->second.set_value();
    };
    ASSERT_TRUE(zrtNetEnginePost(engine_, affinity, procedure, new Job(task, std::move(done))));
    finished.wait();
  }

  znetbufpoolinfo pool(uint32 index = 0) const {
    znetbufpoolinfo info;
    run([&] { zrtNetBufPoolGet(znetworker::current()->pool(), &info); }, index);
    return info;
  }

 private:
  znetengine* engine_;
};

inline uint16 portOf(const ListenerPtr& listener) {
  znetaddr address = {};
  zrtNetListenerLocal(listener.get(), &address);
  return address.Port;
}

inline znetlistenconfig loopbackConfig() {
  znetlistenconfig config;
  zrtNetListenConfigInit(&config);
  config.Address = loopback();
  return config;
}

// One outbound stream and its peer.
class Connection : public testing::Test {
 protected:
  Connection() { zrtNetStreamConfigInit(&config); }
  ~Connection() {
    if (!stream) return;
    zrtNetStreamAbort(stream);
    log.until("close");
    zrtNetStreamDestroy(stream);
  }

  void dial() {
    znetstreamevents events = log.events();
    stream = zrtNetStreamConnect(engine, &address, 0, &config, &events, &log);
    ASSERT_TRUE(stream);
  }
  void connect() {
    server.listen(1);
    engine.run([&] { dial(); });  // There, so that callbacks may use `stream`.
    peer = server.accept();
    log.until("open");
  }
  // So that the kernel takes little of what a peer does not read.
  void shrinkSendBuffer() {
    engine.run(
        [&] { zrtNetSocketSet(zrtNetStreamSocket(stream), ZNET_OPTION_SEND_BUFFER, 16384); });
  }

  znetresult send(std::string_view data) {
    return zrtNetStreamSend(stream, data.data(), data.size());
  }

  ExpectNoLeaks noLeaks;
  EventLog log;
  std::atomic<int> released = 0;
  Engine engine{1};
  Peer server, peer;
  znetaddr address = loopback(server.bind());
  znetstreamconfig config;
  znetstream* stream = nullptr;
};

}  // namespace zrt::test
