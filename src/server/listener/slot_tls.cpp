// A slot's TLS listener. The certificate is that of the generation which has the slot when the
// client says hello, and the connection goes to the one which has it when the handshake is
// complete.
#include <cinttypes>

#include "server/generation/generation.h"
#include "server/generation/registry.h"
#include "server/listener/client_log.h"
#include "server/listener/slot.h"

namespace cvn {
namespace {

using namespace zrt;

// So many that silent clients can't shut the others out for long.
constexpr uint32 kHandshakeLimit = 16384;
constexpr size_t kLargestRecord = 16384;

// Drivers leave input where it is until they have enough, so the plaintext must be able to reach
// the receive limit, whatever the size of the last record.
Handle<ztlscontext, zrtTlsContextRelease> createContext(const CVN_ServerInfo& server) {
  ztlscontextconfig config;
  zrtTlsContextConfigInit(&config);
  config.Limits.PlainLimit = receiveLimit(server) + kLargestRecord;
  return Handle<ztlscontext, zrtTlsContextRelease>(zrtTlsContextCreate(&config));
}

bool accept(ztlslistener*, ztlsstream* stream, ptr data) {
  ListenerSlot& slot = ListenerSlot::of(data);
  if (slot.deliver(Transport::overTls(stream))) {
    zrtTlsStreamDestroy(stream);
    return true;
  }
  uint64 generation;
  if (slot.isServedBy(nullptr) && zrtTlsServerCookie(zrtTlsStreamSession(stream), &generation)) {
    std::printf("[cvn] tls accept rejected: generation cookie %" PRIu64 " is no longer current\n",
                generation);
  }
  return false;
}

}  // namespace

bool ListenerSlot::listenWithTls(const CVN_ServerInfo& server, const znetaddr& address) {
  auto context = createContext(server);
  if (!context || !chosen_.resize(zrtNetEngineWorkerCount(server.Engine))) return false;
  ztlslistenerconfig config;
  zrtTlsListenerConfigInit(&config);
  config.Listen = listenConfig(server, address);
  config.HandshakeLimit = kHandshakeLimit;
  config.Tls.Context = context.get();
  config.Tls.Select = [](ptr slot, const ztlsserverrequest* request, ztlsserverchoice* choice) {
    return of(slot).chooseIdentity(asText(request->ServerName), *choice);
  };
  config.Tls.SelectContext = this;

  const ztlslistenerevents events = {
      .Accept = accept,
      .HandshakeError = [](ztlslistener*, const zerror* error, ptr) { logHandshakeFailure(error); },
      .Error = [](ztlslistener*, const zerror* error, ptr) { logAcceptFailure(error); },
      .Close = [](ztlslistener*, ptr slot) { releaseForSocket(&of(slot)); }};
  auto forListener = retainForSocket();
  tlsListener_.reset(tls::listenLater(server.Engine, &config, &events, nullptr, this));
  return tlsListener_ && forListener.release();
}

bool ListenerSlot::chooseIdentity(std::string_view serverName, ztlsserverchoice& choice) {
  tls::IdentityPtr identity;
  {
    Lock lock(registry::mutex());
    Generation* generation = generation_;
    if (!generation) return false;
    identity = generation->identities.select(serverName);
    choice.Cookie = generation->id;
  }
  choice.Identity = identity.get();
  chosen_[znetworker::current()->index] = std::move(identity);
  return choice.Identity != nullptr;
}

}  // namespace cvn
