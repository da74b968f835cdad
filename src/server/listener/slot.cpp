/*
 * Opens the sockets of a slot and leads what arrives on them to the generation that has the slot
 * at that moment. A stream connection goes through deliver(), which packs it with a use of the
 * generation and a reference to the slot, while a datagram goes straight to the service. Two
 * counts govern the end: one keeps the record alive, the other tells when the last socket has
 * closed, which awaitClosings() waits for through gClosingSlots.
 */
#include "server/listener/slot.h"

#include "server/generation/generation.h"
#include "server/generation/registry.h"
#include "server/generation/service.h"
#include "server/listener/client_log.h"
#include "zrt/net/tcp/listener.h"

namespace cvn {
namespace {

using namespace zrt;

constexpr uint64 kClosingTime = 5'000'000;

constinit std::atomic<uint32> gClosingSlots;

bool acceptPlain(znetlistener*, znetstream* stream, ptr slot) {
  // The transport holds a reference of its own, so the one passed in is dropped after a delivery.
  // On false it is left to the listener.
  if (!ListenerSlot::of(slot).deliver(Transport::overTcp(stream))) return false;
  zrtNetStreamDestroy(stream);
  return true;
}

void receive(znetudp* socket, const znetudpmessage* message, ptr slot) {
  if (Use use = ListenerSlot::of(slot).use()) use->service()->receive(socket, message);
}

}  // namespace

SlotRef ListenerSlot::retain() {
  references_.retain();
  return SlotRef(this);
}

auto ListenerSlot::retainForSocket() -> Handle<ListenerSlot, releaseForSocket> {
  sockets_.retain();
  return Handle<ListenerSlot, releaseForSocket>(retain().release());
}

void ListenerSlot::releaseForSocket(ListenerSlot* slot) {
  // This must come before releaseSlot(), which may destroy the slot and the count with it.
  if (slot->sockets_.release()) --gClosingSlots;
  releaseSlot(slot);
}

void ListenerSlot::awaitClosings() {
  // Gives up after five seconds without telling the caller, so an address may still be taken
  // afterwards.
  zdeadline deadline = zrtDeadlineAfter(kClosingTime);
  while (gClosingSlots && !zrtDeadlineExpired(deadline)) zrtSleep(1);
}

znetlistenconfig ListenerSlot::listenConfig(const CVN_ServerInfo& server, const znetaddr& address) {
  znetlistenconfig config;
  zrtNetListenConfigInit(&config);
  config.Address = address;
  config.Affinity = 1;  // The first worker runs the scripts' timers, and a client may hold one up.
  config.Stream.ReadLimit = receiveLimit(server);
  // A single read must not exceed the limit: with a RecvLimit of 4096, ReadSize becomes 4096 or
  // stays below it.
  config.Stream.ReadSize = std::min(config.Stream.ReadSize, config.Stream.ReadLimit);
  if (server.Backlog) config.Backlog = server.Backlog;
  config.ReuseAddress = true;
  config.ExclusiveAddress = false;
  return config;
}

bool ListenerSlot::listen(const CVN_ServerInfo& server, const znetaddr& address) {
  const znetlistenconfig config = listenConfig(server, address);
  const znetlistenerevents events = {
      .Accept = acceptPlain,
      .Error = [](znetlistener*, const zerror* error, ptr) { logAcceptFailure(error); },
      .Close = [](znetlistener*, ptr slot) { releaseForSocket(&of(slot)); }};
  auto forListener = retainForSocket();
  listener_.reset(net::listenLater(server.Engine, &config, &events, nullptr, this));
  // On success the reference passes to the Close event, which gives it back. On failure the handle
  // still owns it and drops it here.
  return listener_ && forListener.release();
}

bool ListenerSlot::bind(const CVN_ServerInfo& server, const znetaddr& address) {
  znetudpconfig config;
  zrtNetUdpConfigInit(&config);
  if (server.RecvLimit) config.ReceiveSize = server.RecvLimit;
  const znetudpevents events = {
      .Receive = receive,
      .Close = [](znetudp*, znetresult, const zerror*, ptr slot) { releaseForSocket(&of(slot)); }};
  auto forSocket = retainForSocket();
  datagrams_.reset(zrtNetUdpBind(server.Engine, &address, 0, &config, &events, this));
  return datagrams_ && forSocket.release();
}

bool ListenerSlot::intact() const {
  if (datagrams_) return zrtNetUdpState(datagrams_.get()) <= ZNET_UDP_OPEN;
  return zrtNetListenerState(listener_.get()) == ZNET_LISTENER_OPEN &&
         (!tlsListener_ || zrtTlsListenerState(tlsListener_.get()) == ZTLS_LISTENER_OPEN);
}

uint16 ListenerSlot::port() const {
  znetaddr address{};
  zrtNetListenerLocal(listener_.get(), &address);
  return address.Port;
}

void ListenerSlot::handTo(Generation* generation) {
  // True only when the slot goes from no generation to one. A change from one generation to the
  // next finds the listeners accepting already, and closeSlot() passes null, which starts nothing.
  bool first = !generation_.exchange(generation) && generation;
  if (first && listener_) net::startAccepting(listener_.get());
  if (first && tlsListener_) tls::startAccepting(tlsListener_.get());
}

Use ListenerSlot::use() {
  // The lock spans reading the pointer and taking the use, so the slot can't change hands in
  // between.
  Lock lock(registry::mutex());
  Generation* generation = generation_;
  return generation ? generation->use() : nullptr;
}

bool ListenerSlot::deliver(Owned<Transport> transport) {
  Use current = transport ? use() : nullptr;
  if (!current) return false;
  // Fetched before `current` is moved into the arrival, since the handle is empty after that.
  Service& service = *current->service();
  return service.accept({std::move(transport), std::move(current), retain()});
}

void releaseSlot(ListenerSlot* slot) {
  if (slot->references_.release()) destroy(slot);
}

void closeSlot(ListenerSlot* slot) {
  {
    Lock lock(registry::mutex());
    slot->handTo(nullptr);
  }
  if (slot->listener_) zrtNetListenerClose(slot->listener_.get());
  if (slot->tlsListener_) zrtTlsListenerClose(slot->tlsListener_.get());
  if (slot->datagrams_) zrtNetUdpClose(slot->datagrams_.get());
  // Counted before the owner's share is dropped: if the sockets have closed by then, the next call
  // takes the slot off the count again at once.
  ++gClosingSlots;
  ListenerSlot::releaseForSocket(slot);
}

}  // namespace cvn
