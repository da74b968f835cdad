// An echo server for one connection, which it inherits as its standard input.
//
//   tls_server_probe p256|p384|ed25519|rsa CERTIFICATE.der KEY.der TICKET-FILE
//
// It prints how the session has ended.
#include <unistd.h>

#include <csignal>
#include <fstream>
#include <iostream>
#include <map>
#include <sstream>

#include "zrt/tls/resume.h"
#include "zrt/tls/server/server.h"
#include "zrt/tls/session_testing.h"

using namespace zrt;
using namespace zrt::tls;

namespace {

std::string readFile(const std::string& path) {
  // A file that can't be opened reads as an empty one.
  std::ostringstream content;
  content << std::ifstream(path).rdbuf();
  return content.str();
}

void flush(Session& session) {
  const std::string output = takeOutput(session);
  // Standard input is the connection itself and is used in both directions. A failed write is
  // reported but does not end the session here.
  if (write(STDIN_FILENO, output.data(), output.size()) < 0) std::cerr << "the peer is gone\n";
}

// Tickets pass from one probe to the next in a file.
struct TicketFile {
  // If no ticket can be issued, the file stays as an earlier probe left it.
  void issue(Session& session) const {
    ztlsresume* issued;
    if (zrtTlsServerTicket(&session, bytesView("ticket"), 3600, &issued) != ZTLS_OK) return;
    const ResumePtr owned(issued);
    const ztlsresumeinfo& info = issued->info;
    // Three numbers with spaces between them, and then the secret as raw bytes. It comes last
    // because it may contain spaces itself.
    std::ofstream(path) << info.Cipher << ' ' << info.AgeAdd << ' ' << info.IssuedAt << ' '
                        << asText(info.Secret);
  }

  // The file holds one ticket and no name for it, so whatever ticket the client shows is answered
  // with that one.
  const ztlsresume* find(const ztlsserverresumerequest& request) {
    ztlsresumeconfig config{.Version = ZTLS_VERSION_13,
                            .Ticket = request.Ticket,
                            .ServerName = strView(asText(request.ServerName)),
                            .Lifetime = 3600};
    std::istringstream saved(readFile(path));
    int cipher = 0;
    (saved >> cipher >> config.AgeAdd >> config.IssuedAt).ignore();
    // The ignore() above skips the one space before the secret. The rest is read byte by byte,
    // since >> would stop at a byte that looks like a space.
    const std::string secret(std::istreambuf_iterator<char>(saved), {});
    config.Cipher = ztlscipher(cipher);
    config.Secret = bytesView(secret);
    // The caller gets a bare pointer, and found keeps the ticket alive for it until the next
    // search.
    found.reset(zrtTlsResumeCreate(&config));
    return found.get();
  }

  std::string path;
  ResumePtr found;
};

void echo(Session& session, const TicketFile& tickets) {
  bool issued = false;
  while (session.state() != ZTLS_STATE_CLOSED && session.state() != ZTLS_STATE_FAILED) {
    char block[4096];
    const ssize_t size = read(STDIN_FILENO, block, sizeof block);
    // An end of input and a failed read are treated alike. Either fails the session, unless the
    // peer's close_notify came first.
    size > 0 ? feedAndDrive(session, {block, size_t(size)}) : session.endInput();
    if (session.state() == ZTLS_STATE_READY) {
      // The ticket goes out once, ahead of the first echo.
      if (!std::exchange(issued, true)) tickets.issue(session);
      writePlain(session, takePlain(session));
    }
    // Runs after a failure as well, so that the alert still reaches the peer.
    flush(session);
  }
}

}  // namespace

// Returns 2 for wrong arguments and 1 if no server could be made. A failed handshake still returns
// 0, so a caller has to read the printed text.
int main(int count, char** arguments) {
  if (count != 5) return 2;
  // Otherwise a write to a peer that has gone would kill the process before flush() could report
  // it.
  std::signal(SIGPIPE, SIG_IGN);
  const std::map<std::string, decltype(&zrtTlsIdentityRsa)> kinds = {
      {"p256", zrtTlsIdentityP256},
      {"p384", zrtTlsIdentityP384},
      {"ed25519", zrtTlsIdentityEd25519},
      {"rsa", zrtTlsIdentityRsa}};
  const std::string certificate = readFile(arguments[2]), key = readFile(arguments[3]);
  const zbytesview chain = bytesView(certificate);
  const IdentityPtr identity(kinds.at(arguments[1])(&chain, 1, bytesView(key)));

  // Declared before the session, like the identity, since the session calls back into it for as
  // long as it lives.
  TicketFile tickets{arguments[4]};
  const ztlsserverconfig config{
      .Identity = identity.get(),
      .Resume = [](ptr file,
                   auto* request) { return static_cast<TicketFile*>(file)->find(*request); },
      .ResumeContext = &tickets,
      .ResumeAgeTolerance = UINT32_MAX};
  const SessionPtr session(createServer(config, nullptr, Sources::system()));
  if (!session) return 1;
  echo(*session, tickets);

  if (session->state() == ZTLS_STATE_FAILED) {
    // Failing keeps its reason as the current error, so it can still be read after the last flush.
    std::cout << zrtErrorMessage(zrtGetError());
  } else {
    std::cout << zrtTlsCipherName(session->suite()->Cipher)
              << (zrtTlsServerResumed(session.get()) ? " resumed" : "");
  }
}
