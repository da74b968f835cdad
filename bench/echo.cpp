// Echo round trips over loopback, by TCP and UDP: the network engine beside libuv, each in a
// process of its own and driven by the same clients. Also what an idle connection costs.
//
// A client's side of a round trip costs as much as the server's, and nearly all of both is the
// kernel's. So the clock tells about the server only where that is busy all the time; elsewhere
// look at its processor time. libuv also runs against itself, which shows the noise.
//
//   bench/run echo                  the whole table
//   bench/run echo serve WORKERS    only the engine's server, for strace and the like
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sched.h>
#include <sys/epoll.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>
#include <uv.h>

#include <atomic>
#include <cstdio>
#include <cstdlib>
#include <fstream>
#include <optional>
#include <string>
#include <thread>
#include <vector>

#include "measure.h"
#include "zrt/tcp.h"
#include "zrt/udp.h"

namespace {

constexpr int kLibuv = 0;  // In place of a count of workers.
constexpr int kBacklog = 4096;
constexpr size_t kMessageSize = 64;

enum Transport { kTcp = SOCK_STREAM, kUdp = SOCK_DGRAM };

void require(bool done, const char* what) {
  if (done) return;
  std::perror(what);
  std::exit(1);
}

// ---- The servers, which report their port and then run until they are killed ----

uint16 echoStreams(znetengine* engine) {
  znetlistenconfig config;
  zrtNetListenConfigInit(&config);
  zrtNetAddrLoopback(&config.Address, ZNET_FAMILY_IPV4, 0);
  config.Backlog = kBacklog;
  znetlistenerevents events = {.Accept = [](znetlistener*, znetstream*, ptr) { return true; }};
  znetstreamevents echo = {.Read = [](znetstream* stream, znetbuf* input,
                                      ptr) { zrtNetStreamSendBuffer(stream, input); },
                           .End = [](znetstream* stream, ptr) { zrtNetStreamClose(stream); },
                           .Close = [](znetstream* stream, znetresult, const zerror*,
                                       ptr) { zrtNetStreamDestroy(stream); }};
  require(
      zrtNetListenerLocal(zrtNetListen(engine, &config, &events, &echo, nullptr), &config.Address),
      "listen");
  return config.Address.Port;
}

uint16 echoDatagrams(znetengine* engine) {
  znetaddr address;
  zrtNetAddrLoopback(&address, ZNET_FAMILY_IPV4, 0);
  znetudpevents echo = {.Receive = [](znetudp* udp, const znetudpmessage* message, ptr) {
    zrtNetUdpSendTo(udp, &message->Remote, message->Data, message->Size);
  }};
  require(zrtNetUdpLocal(zrtNetUdpBind(engine, &address, 0, nullptr, &echo, nullptr), &address),
          "bind");
  return address.Port;
}

template <class Ready>
void serveWithEngine(Transport transport, int workers, Ready ready) {
  znetengineconfig config;
  zrtNetEngineConfigInit(&config);
  config.Workers = workers;
  znetengine* engine = zrtNetEngineCreate(&config);
  require(zrtNetEngineStart(engine), "engine");
  ready(transport == kTcp ? echoStreams(engine) : echoDatagrams(engine));
  for (;;) pause();
}

// At its fastest: one buffer for all, and no write requests.
uint16 echoStreams(uv_loop_t* loop) {
  static char buffer[65536];
  static uv_alloc_cb lend = [](uv_handle_t*, size_t, uv_buf_t* room) {
    *room = {buffer, sizeof buffer};
  };
  static uv_read_cb echo = [](uv_stream_t* stream, ssize_t size, const uv_buf_t*) {
    uv_buf_t reply = {buffer, static_cast<size_t>(size)};
    if (size > 0) uv_try_write(stream, &reply, 1);
    if (size >= 0) return;
    uv_close(reinterpret_cast<uv_handle_t*>(stream),
             [](uv_handle_t* handle) { delete reinterpret_cast<uv_tcp_t*>(handle); });
  };
  static uv_tcp_t server;
  sockaddr_in address{AF_INET, 0, {htonl(INADDR_LOOPBACK)}};
  int size = sizeof address;
  uv_tcp_init(loop, &server);
  uv_tcp_bind(&server, reinterpret_cast<sockaddr*>(&address), 0);
  uv_listen(reinterpret_cast<uv_stream_t*>(&server), kBacklog, [](uv_stream_t* listener, int) {
    auto* client = new uv_tcp_t;
    uv_tcp_init(listener->loop, client);
    uv_accept(listener, reinterpret_cast<uv_stream_t*>(client));
    uv_tcp_nodelay(client, 1);
    uv_read_start(reinterpret_cast<uv_stream_t*>(client), lend, echo);
  });
  uv_tcp_getsockname(&server, reinterpret_cast<sockaddr*>(&address), &size);
  return ntohs(address.sin_port);
}

// Likewise, and with room for its largest batch of receives.
uint16 echoDatagrams(uv_loop_t* loop) {
  static char buffer[20 * 65536];
  uv_alloc_cb lend = [](uv_handle_t*, size_t, uv_buf_t* room) { *room = {buffer, sizeof buffer}; };
  uv_udp_recv_cb echo = [](uv_udp_t* udp, ssize_t size, const uv_buf_t* data,
                           const sockaddr* remote, unsigned) {
    uv_buf_t reply = {data->base, static_cast<size_t>(size)};
    if (size > 0) uv_udp_try_send(udp, &reply, 1, remote);
  };
  static uv_udp_t server;
  sockaddr_in address{AF_INET, 0, {htonl(INADDR_LOOPBACK)}};
  int size = sizeof address;
  uv_udp_init_ex(loop, &server, AF_INET | UV_UDP_RECVMMSG);
  uv_udp_bind(&server, reinterpret_cast<sockaddr*>(&address), 0);
  uv_udp_recv_start(&server, lend, echo);
  uv_udp_getsockname(&server, reinterpret_cast<sockaddr*>(&address), &size);
  return ntohs(address.sin_port);
}

template <class Ready>
void serveWithLibuv(Transport transport, Ready ready) {
  ready(transport == kTcp ? echoStreams(uv_default_loop()) : echoDatagrams(uv_default_loop()));
  uv_run(uv_default_loop(), UV_RUN_DEFAULT);
}

class Server {
 public:
  Server(Transport transport, int workers) {
    int channel[2];
    require(pipe(channel) == 0 && (process_ = fork()) >= 0, "fork");
    if (process_ == 0) {
      auto ready = [&](uint16 port) { require(write(channel[1], &port, 2) == 2, "write"); };
      workers == kLibuv ? serveWithLibuv(transport, ready)
                        : serveWithEngine(transport, workers, ready);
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

// ---- The clients ----

// Connections that have each made one round trip.
class Clients {
 public:
  Clients(Transport transport, uint16 port, int count) {
    sockaddr_in address{AF_INET, htons(port), {htonl(INADDR_LOOPBACK)}};
    for (int i = 0; i < count; i++) {
      int client = sockets_.emplace_back(socket(AF_INET, transport, 0));
      linger reset{1, 0};  // Leaves no port waiting.
      setsockopt(client, SOL_SOCKET, SO_LINGER, &reset, sizeof reset);
      require(!connect(client, reinterpret_cast<sockaddr*>(&address), sizeof address), "connect");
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
  static void ask(int client) {
    char message[kMessageSize] = {};
    require(send(client, message, sizeof message, 0) == sizeof message, "send");
  }
  static void hear(int client) {
    char message[kMessageSize];
    require(recv(client, message, sizeof message, MSG_WAITALL) == sizeof message, "recv");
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

  std::vector<int> sockets_;
};

struct Speed {
  double perSecond;
  double perProcessorSecond;  // Of the server.
};

// A server with its clients.
struct Entrant {
  Entrant(Transport transport, int workers, int connections)
      : server(transport, workers), clients(transport, server.port, connections) {}

  Speed run(int clientThreads) {
    double before = server.processorSeconds(), trips;
    double seconds = bench::seconds([&] { trips = clients.drive(clientThreads, 0.03); });
    return {trips / seconds, trips / (server.processorSeconds() - before)};
  }

  Server server;
  Clients clients;
};

double median(std::vector<double> values) {
  std::sort(values.begin(), values.end());
  return values[values.size() / 2];
}

// Two servers take short turns, so that each pair of turns meets the same noise, and the medians
// count. They also take turns at being started first, which is worth a few percent.
void race(const std::string& title, Transport transport, int workers, int baseWorkers,
          int connections, int clientThreads) {
  std::vector<double> speeds, busy, byClock, byProcessor;
  for (int round = 0; round < 6; round++) {
    std::optional<Entrant> entrant, base;
    if (round % 2) base.emplace(transport, baseWorkers, connections);
    entrant.emplace(transport, workers, connections);
    if (!base) base.emplace(transport, baseWorkers, connections);
    for (int turn = 0; turn < 8; turn++) {
      Speed speed = entrant->run(clientThreads), other = base->run(clientThreads);
      speeds.push_back(speed.perSecond);
      busy.push_back(speed.perSecond / speed.perProcessorSecond / std::max(workers, 1));
      byClock.push_back(speed.perSecond / other.perSecond);
      byProcessor.push_back(speed.perProcessorSecond / other.perProcessorSecond);
    }
  }
  std::printf("  %-22s %7.0f/s  %3.0f%% busy  %.2fx by the clock  %.2fx by processor time\n",
              title.c_str(), median(speeds), 100 * median(busy), median(byClock),
              median(byProcessor));
}

void raceLibuv(int clientThreads) {
  for (int connections : {1, 64, 1000}) {
    race(std::to_string(connections) + " connections", kTcp, 1, kLibuv, connections, clientThreads);
  }
  // No more clients than the server's socket has room for, since nobody repeats a lost datagram.
  for (int clients : {1, 64}) {
    race(std::to_string(clients) + " UDP clients", kUdp, 1, kLibuv, clients, clientThreads);
  }
  race("libuv itself, 64", kTcp, kLibuv, kLibuv, 64, clientThreads);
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

}  // namespace

int main(int count, char** arguments) {
  std::setvbuf(stdout, nullptr, _IOLBF, 0);
  rlimit files;
  getrlimit(RLIMIT_NOFILE, &files);
  files.rlim_cur = files.rlim_max;
  setrlimit(RLIMIT_NOFILE, &files);
  if (count == 3 && arguments[1] == std::string("serve")) {
    serveWithEngine(kTcp, std::atoi(arguments[2]), [](uint16 port) { std::printf("%d\n", port); });
  }

  int clientThreads = std::max(1u, std::thread::hardware_concurrency() / 2);
  std::puts("One worker against libuv, on one processor with the client (the steadiest figures):");
  onOneProcessor([] { raceLibuv(1); });
  std::puts("One worker against libuv, on any processors:");
  raceLibuv(clientThreads);
  std::puts("Against one worker, 1000 connections:");
  for (int workers : {2, 4}) {
    race(std::to_string(workers) + " workers", kTcp, workers, 1, 1000, clientThreads);
  }

  int idle = std::min<rlim_t>(15000, files.rlim_max - 100);
  Server server(kTcp, 4);
  Clients clients(kTcp, server.port, idle);
  std::printf("%d idle connections: %.1f MB resident\n", idle, server.residentMegabytes());
}
