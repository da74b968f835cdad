// Round trips over loopback: servers in processes of their own, the clients that drive them, and a
// race between two.
#pragma once

#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sched.h>
#include <sys/epoll.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <cstdio>
#include <cstdlib>
#include <fstream>
#include <functional>
#include <optional>
#include <string>
#include <thread>
#include <vector>

#include "measure.h"
#include "zrt/wait.h"

namespace bench {

inline void require(bool done, const char* what) {
  if (done) return;
  std::perror(what);
  std::exit(1);
}

using Ready = std::function<void(uint16 port)>;
// Reports its port, and then runs until it is killed.
using Serve = std::function<void(Ready)>;

enum Transport { kTcp = SOCK_STREAM, kUdp = SOCK_DGRAM };

// What a client sends and hears: once if there is a greeting, whose answer is an HTTP head, and
// then again and again.
struct Exchange {
  std::string greeting;
  std::string question;
  size_t answerSize;
  Transport transport = kTcp;
};

class Server {
 public:
  explicit Server(const Serve& serve) {
    int channel[2];
    require(pipe(channel) == 0 && (process_ = fork()) >= 0, "fork");
    if (process_ == 0) {
      serve([&](uint16 port) { require(write(channel[1], &port, 2) == 2, "write"); });
      _exit(0);
    }
    close(channel[1]);
    require(read(channel[0], &port, 2) == 2, "server");
    close(channel[0]);
  }
  ~Server() {
    kill(process_, SIGKILL);
    waitpid(process_, nullptr, 0);
  }

  double processorSeconds() const {
    clockid_t clock;
    timespec time;
    require(!clock_getcpuclockid(process_, &clock) && !clock_gettime(clock, &time), "clock");
    return time.tv_sec + time.tv_nsec / 1e9;
  }

  double residentMegabytes() const {
    size_t total, resident;
    std::ifstream("/proc/" + std::to_string(process_) + "/statm") >> total >> resident;
    return resident * getpagesize() / 1e6;
  }

  uint16 port;

 private:
  pid_t process_;
};

// Connections that have each made one round trip.
class Clients {
 public:
  Clients(uint16 port, int count, const Exchange& exchange) : exchange_(exchange) {
    sockaddr_in address{AF_INET, htons(port), {htonl(INADDR_LOOPBACK)}};
    for (int i = 0; i < count; i++) {
      int client = sockets_.emplace_back(socket(AF_INET, exchange.transport, 0));
      linger reset{1, 0};  // Leaves no port waiting.
      setsockopt(client, SOL_SOCKET, SO_LINGER, &reset, sizeof reset);
      require(!connect(client, reinterpret_cast<sockaddr*>(&address), sizeof address), "connect");
      if (!exchange.greeting.empty()) greet(client);
      ask(client);
      hear(client);
    }
  }
  ~Clients() {
    for (int client : sockets_) close(client);
  }

  // Keeps one message under way on each connection, and returns the round trips.
  size_t drive(int threadCount, double seconds) {
    std::atomic<size_t> trips = 0;
    zdeadline end = zrtDeadlineAfter(seconds * 1e6);
    std::vector<std::jthread> threads;
    for (int i = 0; i < threadCount; i++) {
      threads.emplace_back([&, i] { trips += driveShare(i, threadCount, end); });
    }
    threads.clear();
    return trips;
  }

 private:
  static void say(int client, const std::string& text) {
    require(send(client, text.data(), text.size(), 0) == ssize_t(text.size()), "send");
  }
  void greet(int client) const {
    say(client, exchange_.greeting);
    char head[1000];
    require(recv(client, head, sizeof head, 0) > 0, "greeting");
  }
  void ask(int client) const { say(client, exchange_.question); }
  void hear(int client) const {
    static thread_local char answer[1 << 17];
    ssize_t size = exchange_.answerSize;
    require(recv(client, answer, size, MSG_WAITALL) == size, "recv");
  }

  size_t driveShare(size_t first, size_t stride, zdeadline end) {
    int poller = epoll_create1(0);
    size_t trips = 0, waiting = 0;
    for (size_t i = first; i < sockets_.size(); i += stride, waiting++) {
      epoll_event event{EPOLLIN | EPOLLET, {.fd = sockets_[i]}};
      epoll_ctl(poller, EPOLL_CTL_ADD, sockets_[i], &event);
      ask(sockets_[i]);
    }
    for (epoll_event events[128]; waiting;) {
      int count = epoll_wait(poller, events, std::size(events), -1);
      bool again = !zrtDeadlineExpired(end);
      for (int i = 0; i < count; i++, trips++) {
        hear(events[i].data.fd);
        again ? ask(events[i].data.fd) : void(waiting--);
      }
    }
    close(poller);
    return trips;
  }

  const Exchange exchange_;
  std::vector<int> sockets_;
};

struct Speed {
  double perSecond;
  double perProcessorSecond;  // Of the server.
};

// A server with its clients.
struct Entrant {
  Entrant(const Serve& serve, int connections, const Exchange& exchange)
      : server(serve), clients(server.port, connections, exchange) {}

  Speed run(int clientThreads) {
    double before = server.processorSeconds(), trips;
    double seconds = bench::seconds([&] { trips = clients.drive(clientThreads, 0.03); });
    return {trips / seconds, trips / (server.processorSeconds() - before)};
  }

  Server server;
  Clients clients;
};

inline double median(std::vector<double> values) {
  std::sort(values.begin(), values.end());
  return values[values.size() / 2];
}

struct Load {
  Exchange exchange;
  int connections;
  int clientThreads;
};

// Two servers take short turns, so that each pair of turns meets the same noise, and the medians
// count. They also take turns at being started first, which is worth a few percent.
inline void race(const std::string& title, const Serve& serve, const Serve& serveBase,
                 const Load& load, int workers = 1) {
  std::vector<double> speeds, busy, byClock, byProcessor;
  for (int round = 0; round < 6; round++) {
    std::optional<Entrant> entrant, base;
    if (round % 2) base.emplace(serveBase, load.connections, load.exchange);
    entrant.emplace(serve, load.connections, load.exchange);
    if (!base) base.emplace(serveBase, load.connections, load.exchange);
    for (int turn = 0; turn < 8; turn++) {
      Speed speed = entrant->run(load.clientThreads), other = base->run(load.clientThreads);
      speeds.push_back(speed.perSecond);
      busy.push_back(speed.perSecond / speed.perProcessorSecond / workers);
      byClock.push_back(speed.perSecond / other.perSecond);
      byProcessor.push_back(speed.perProcessorSecond / other.perProcessorSecond);
    }
  }
  std::printf("  %-22s %7.0f/s  %3.0f%% busy  %.2fx by the clock  %.2fx by processor time\n",
              title.c_str(), median(speeds), 100 * median(busy), median(byClock),
              median(byProcessor));
}

// Threads and processes that `work` starts stay there too.
template <class Work>
void onOneProcessor(Work work) {
  cpu_set_t all, one = {};
  CPU_SET(sched_getcpu(), &one);
  require(!sched_getaffinity(0, sizeof all, &all) && !sched_setaffinity(0, sizeof one, &one),
          "pin");
  work();
  sched_setaffinity(0, sizeof all, &all);
}

// Returns how many there may be.
inline rlim_t allowAllDescriptors() {
  rlimit files;
  getrlimit(RLIMIT_NOFILE, &files);
  files.rlim_cur = files.rlim_max;
  setrlimit(RLIMIT_NOFILE, &files);
  return files.rlim_max;
}

}  // namespace bench
