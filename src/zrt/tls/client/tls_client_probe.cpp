// Talks twice to a server that echoes lines, on the sockets that are its standard input and output.
// The second time it offers the ticket of the first. Prints a line for each to standard error.
//
//   tls_client_probe ANCHOR_FILE SUITE GROUP...
#include <unistd.h>

#include <cstdio>
#include <vector>

#include "zrt/tls/client/client.h"
#include "zrt/tls/session_testing.h"

namespace zrt::tls {
namespace {

// Ends the process at once, so the callers need not pass failures back.
void require(bool holds) {
  if (holds) return;
  std::fprintf(stderr, "failed: %s\n", zrtErrorMessage(zrtGetError()));
  std::exit(1);
}

// Carries bytes both ways until `done`.
void exchange(Session& client, int socket, auto done) {
  // Output is written before `done` is asked, so the last bytes of a step go out even when nothing
  // more is to be read. The small block makes longer records arrive in pieces.
  for (char block[100];;) {
    const std::string output = takeOutput(client);
    // A short write also counts as a failure, as the rest would be lost.
    require(output.empty() ||
            write(socket, output.data(), output.size()) == ssize_t(output.size()));
    if (done()) return;
    const ssize_t size = read(socket, block, sizeof block);
    require(size > 0 && feedAndDrive(client, {block, size_t(size)}) != ZTLS_ERROR);
  }
}

void echo(Session& client, int socket) {
  const std::string line = "hello\n";
  require(writePlain(client, line) == line.size());
  // The echo may come in parts, so this waits for all 6 bytes before it takes them.
  exchange(client, socket, [&] { return client.plainQueue().Size >= line.size(); });
  require(takePlain(client) == line);
}

ResumePtr converse(const ztlsclientconfig& config, int socket) {
  const SessionPtr client(Session::of(zrtTlsClientCreate(&config, nullptr)));
  require(client != nullptr);
  exchange(*client, socket, [&] { return client->state() == ZTLS_STATE_READY; });
  echo(*client, socket);
  if (client->version() == ZTLS_VERSION_13) {
    // The request makes the server change its key too, so the second echo tries the new keys both
    // ways.
    require(zrtTlsClientKeyUpdate(client.get(), ZTLS_KEY_UPDATE_REQUESTED) == ZTLS_OK);
    echo(*client, socket);
  }
  require(zrtTlsSessionClose(client.get()) == ZTLS_OK);
  exchange(*client, socket, [&] { return client->state() == ZTLS_STATE_CLOSED; });
  std::fprintf(stderr, "%s\n", zrtTlsClientResumed(client.get()) ? "resumed" : "full");
  // Taken last because a TLS 1.3 server sends its tickets after the handshake, so they are read
  // along with the echoes.
  return ResumePtr(zrtTlsClientTakeResume(client.get()));
}

ContextPtr contextFor(ztlscipher suite, const std::vector<uint16>& groups) {
  ztlspolicy policy;
  zrtTlsPolicyInit(&policy);
  const ztlsversion version = zrtTlsCipherInfo(suite)->Version;
  // Copied out because the policy is overwritten below. Schemes that don't serve the suite's
  // version are then dropped.
  std::vector<ztlssignature> schemes(policy.Signatures, policy.Signatures + policy.SignatureCount);
  std::erase_if(schemes, [&](auto id) { return !servesVersion(*findSignature(id), version); });
  // The policy now points at locals and at the caller's groups, so the context has to be created
  // before this function returns.
  policy = {&version, 1, &suite, 1, groups.data(), groups.size(), schemes.data(), schemes.size()};
  ztlscontextconfig config;
  zrtTlsContextConfigInit(&config);
  config.Policy = &policy;
  return ContextPtr(zrtTlsContextCreate(&config));
}

}  // namespace
}  // namespace zrt::tls

int main(int count, char** arguments) {
  using namespace zrt::tls;
  const zrt::x509::StorePtr store(zrtX509StoreCreate());
  // The program's name, the anchor file, the suite and at least one group make four.
  require(count > 3 && zrtX509StoreAddFile(store.get(), arguments[1], nullptr));
  const ztlsverifierconfig trust{store.get()};
  const VerifierPtr verifier(zrtTlsVerifierCreate(&trust));
  std::vector<uint16> groups;
  for (int i = 3; i < count; ++i) groups.push_back(std::atoi(arguments[i]));
  const ContextPtr context = contextFor(ztlscipher(std::atoi(arguments[2])), groups);

  ztlsclientconfig config{.Context = context.get(),
                          .ServerName = zrt::strView("example.test"),
                          .Verifier = verifier.get(),
                          .ResumeLimit = 1};
  const ResumePtr ticket = converse(config, STDIN_FILENO);
  // This is a bare pointer, so `ticket` must stay alive through the second conversation. The
  // server name is the same, as bindNames() demands.
  config.Resume = ticket.get();
  converse(config, STDOUT_FILENO);
}
