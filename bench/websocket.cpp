// WebSocket echoes on 1,000 connections: a "ws" server's script beside libwebsockets, one worker
// each, both gathering whole messages. Also what an idle WebSocket costs.
//
//   bench/run websocket
#include <libwebsockets.h>

#include <filesystem>

#include "round_trips.h"

using namespace bench;

namespace {

// Races two WebSocket echo servers with messages of two sizes, then measures the memory of a
// script server that holds idle connections. serveWithScript writes a script and its configuration
// into this folder and turns into build/cvn, while serveWithLibwebsockets runs its loop in place.
// Both report their port through ready, which the Server that forked them waits for. The clients
// send handshake and frames as prepared bytes.
const std::filesystem::path kFolder = "build/bench_websocket.site";

constexpr char kScript[] = R"(
#include <cvnbase.h>
void WsBinary(CVN_HostInfo* host, zwsstream* ws, zbytesview data) { zrtWsStreamBinary(ws, data); })";

constexpr char kUpgrade[] =
    "GET / HTTP/1.1\r\nHost: bench\r\nUpgrade: websocket\r\nConnection: Upgrade\r\n"
    "Sec-WebSocket-Version: 13\r\nSec-WebSocket-Key: dGhlIHNhbXBsZSBub25jZQ==\r\n\r\n";

// A binary message of 64 or 65536 bytes.
Exchange echoOf(size_t size) {
  // 0x82 starts a final binary frame. 0xc0 is the mask bit plus a length of 64, and 0xff the mask
  // bit plus 127, which announces eight bytes of length, here 65536. The explicit 10 keeps the
  // zero bytes in the string.
  std::string head = size == 64 ? "\x82\xc0" : std::string("\x82\xff\0\0\0\0\0\1\0\0", 10);
  // A server's frames carry no mask, so the answer is four bytes shorter than the question: 66 or
  // 65546 bytes.
  return {kUpgrade, head + "mask" + std::string(size, 'x'), head.size() + size};
}

uint16 freePort() {
  int holder = socket(AF_INET, SOCK_STREAM, 0);
  // Port 0 lets the system choose a free one, which getsockname then reads back.
  sockaddr_in address{AF_INET, 0, {htonl(INADDR_LOOPBACK)}};
  socklen_t size = sizeof address;
  require(!bind(holder, reinterpret_cast<sockaddr*>(&address), size), "bind");
  getsockname(holder, reinterpret_cast<sockaddr*>(&address), &size);
  close(holder);
  return ntohs(address.sin_port);
}

// This process becomes the server, and a child of it watches for the start.
void serveWithScript(Ready ready) {
  uint16 port = freePort();
  std::filesystem::create_directories(kFolder);
  std::ofstream(kFolder / "echo.c") << kScript;
  std::ofstream(kFolder / "cvn.json")
      << R"({"engine": {"workers": 1}, "services": [{"class": "ws", "name": "bench", )"
      << R"("ip": "127.0.0.1", "devfile": "echo.c", "port": )" << port << "}]}";
  int output[2];
  require(pipe(output) == 0, "pipe");
  // The parent becomes the server, since its process id is the one that Server measures and kills.
  if (fork() != 0) {
    dup2(output[1], STDOUT_FILENO);
    require(execl("build/cvn", "cvn", (kFolder / "cvn.json").c_str(), nullptr) == 0, "build/cvn");
  }
  // With its own writing end closed, the child sees the end of the output when the server is gone,
  // and ends too.
  close(output[1]);
  FILE* lines = fdopen(output[0], "r");
  // Reads on after the start, so that a full pipe cannot block the server.
  for (char line[500]; std::fgets(line, sizeof line, lines);) {
    if (std::string_view(line).starts_with("[cvn] running")) ready(port);
  }
}

// At its fastest: large reads and writes, and the answer at once instead of when it is writable.
void serveWithLibwebsockets(Ready ready) {
  auto echo = [](lws* peer, lws_callback_reasons reason, void* user, void* data, size_t size) {
    auto** message = static_cast<std::string**>(user);
    // lws_write puts the frame's header in front of the data it is given, so LWS_PRE bytes stay
    // reserved there.
    if (reason == LWS_CALLBACK_ESTABLISHED) *message = new std::string(LWS_PRE, 0);
    if (reason != LWS_CALLBACK_RECEIVE) return 0;
    (*message)->append(static_cast<char*>(data), size);
    // A message can arrive in several pieces, and the answer waits for the last one.
    if (!lws_is_final_fragment(peer) || lws_remaining_packet_payload(peer)) return 0;
    lws_write(peer, reinterpret_cast<uint8*>((*message)->data()) + LWS_PRE,
              (*message)->size() - LWS_PRE, LWS_WRITE_BINARY);
    (*message)->resize(LWS_PRE);
    return 0;
  };
  const size_t buffer = 66000;
  lws_protocols protocols[] = {{"echo", echo, sizeof(std::string*), buffer, 0, nullptr, buffer},
                               {}};
  lws_context_creation_info info = {};
  info.port = freePort();
  info.iface = "127.0.0.1";
  info.protocols = protocols;
  info.pt_serv_buf_size = buffer;
  lws_set_log_level(LLL_ERR, nullptr);
  lws_context* context = lws_create_context(&info);
  require(context, "libwebsockets");
  ready(info.port);
  while (lws_service(context, 0) >= 0) continue;
}

}  // namespace

int main() {
  std::setvbuf(stdout, nullptr, _IOLBF, 0);
  // Keeps 100 descriptors for other uses: a limit of 1024 leaves 924 connections.
  int idle = std::min<rlim_t>(10000, allowAllDescriptors() - 100);
  std::puts("Against libwebsockets:");
  for (size_t size : {64, 65536}) {
    race(std::to_string(size) + " bytes", serveWithScript, serveWithLibwebsockets,
         {echoOf(size), 1000, 2});
  }
  Server server(serveWithScript);
  Clients clients(server.port, idle, echoOf(64));
  std::printf("%d idle connections: %.1f MB resident\n", idle, server.residentMegabytes());
}
