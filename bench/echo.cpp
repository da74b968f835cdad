// Echo round trips over loopback, by TCP and UDP: the network engine beside libuv, each in a
// process of its own and driven by the same clients. Also what an idle connection costs.
//
// A client's side of a round trip costs as much as the server's, and nearly all of both is the
// kernel's. So the clock tells about the server only where that is busy all the time; elsewhere
// look at its processor time. libuv also runs against itself, which shows the noise.
//
//   bench/run echo                  the whole table
//   bench/run echo serve WORKERS    only the engine's server, for strace and the like
#include <uv.h>

#include "round_trips.h"
#include "zrt/tcp.h"
#include "zrt/udp.h"

using namespace bench;

namespace {

constexpr int kBacklog = 4096;

Exchange echoBy(Transport transport) { return {"", std::string(64, 0), 64, transport}; }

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

Serve engineWith(Transport transport, int workers) {
  return [=](Ready ready) {
    znetengineconfig config;
    zrtNetEngineConfigInit(&config);
    config.Workers = workers;
    znetengine* engine = zrtNetEngineCreate(&config);
    require(zrtNetEngineStart(engine), "engine");
    ready(transport == kTcp ? echoStreams(engine) : echoDatagrams(engine));
    for (;;) pause();
  };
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

Serve libuvWith(Transport transport) {
  return [=](Ready ready) {
    ready(transport == kTcp ? echoStreams(uv_default_loop()) : echoDatagrams(uv_default_loop()));
    uv_run(uv_default_loop(), UV_RUN_DEFAULT);
  };
}

void raceLibuv(int clientThreads) {
  for (int connections : {1, 64, 1000}) {
    race(std::to_string(connections) + " connections", engineWith(kTcp, 1), libuvWith(kTcp),
         {echoBy(kTcp), connections, clientThreads});
  }
  // No more clients than the server's socket has room for, since nobody repeats a lost datagram.
  for (int clients : {1, 64}) {
    race(std::to_string(clients) + " UDP clients", engineWith(kUdp, 1), libuvWith(kUdp),
         {echoBy(kUdp), clients, clientThreads});
  }
  race("libuv itself, 64", libuvWith(kTcp), libuvWith(kTcp), {echoBy(kTcp), 64, clientThreads});
}

}  // namespace

int main(int count, char** arguments) {
  std::setvbuf(stdout, nullptr, _IOLBF, 0);
  rlim_t descriptors = allowAllDescriptors();
  if (count == 3 && arguments[1] == std::string("serve")) {
    engineWith(kTcp, std::atoi(arguments[2]))([](uint16 port) { std::printf("%d\n", port); });
  }

  int clientThreads = std::max(1u, std::thread::hardware_concurrency() / 2);
  std::puts("One worker against libuv, on one processor with the client (the steadiest figures):");
  onOneProcessor([] { raceLibuv(1); });
  std::puts("One worker against libuv, on any processors:");
  raceLibuv(clientThreads);
  std::puts("Against one worker, 1000 connections:");
  for (int workers : {2, 4}) {
    race(std::to_string(workers) + " workers", engineWith(kTcp, workers), engineWith(kTcp, 1),
         {echoBy(kTcp), 1000, clientThreads}, workers);
  }

  int idle = std::min<rlim_t>(15000, descriptors - 100);
  Server server(engineWith(kTcp, 4));
  Clients clients(server.port, idle, echoBy(kTcp));
  std::printf("%d idle connections: %.1f MB resident\n", idle, server.residentMegabytes());
}
