#include "server/listener/slot.h"

#include "server/generation/generation.h"
#include "server/generation/registry.h"
#include "server/generation/service.h"
#include "zrt/net/tcp/listener.h"

namespace cvn {
namespace {

using namespace zrt;

ListenerSlot& slotOf(ptr data) { return *static_cast<ListenerSlot*>(data); }

bool acceptPlain(znetlistener*, znetstream* stream, ptr slot) {
  if (!slotOf(slot).deliver(Transport::overTcp(stream))) return false;
  zrtNetStreamDestroy(stream);
  return true;
}

}  // namespace

SlotRef ListenerSlot::retain() {
  references_.retain();
  return SlotRef(this);
}

bool ListenerSlot::listen(const CVN_ServerInfo& server, const znetaddr& address) {
  znetlistenconfig config;
  zrtNetListenConfigInit(&config);
  config.Address = address;
  config.Stream.ReadLimit = receiveLimit(server);
  config.Stream.ReadSize = std::min(config.Stream.ReadSize, config.Stream.ReadLimit);
  if (server.Backlog) config.Backlog = server.Backlog;
  config.ReuseAddress = true;
  config.ExclusiveAddress = false;

  const znetlistenerevents events = {
      .Accept = acceptPlain, .Close = [](znetlistener*, ptr slot) { releaseSlot(&slotOf(slot)); }};
  listener_.reset(net::listenLater(server.Engine, &config, &events, nullptr, this));
  if (listener_) references_.retain();
  return listener_ != nullptr;
}

uint16 ListenerSlot::port() const {
  znetaddr address{};
  zrtNetListenerLocal(listener_.get(), &address);
  return address.Port;
}

void ListenerSlot::handTo(Generation* generation) {
  if (!generation_.exchange(generation) && generation) net::startAccepting(listener_.get());
}

Use ListenerSlot::use() {
  Lock lock(registry::mutex());
  Generation* generation = generation_;
  return generation ? generation->use() : nullptr;
}

bool ListenerSlot::deliver(Owned<Transport> transport) {
  Use current = transport ? use() : nullptr;
  if (!current) return false;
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
  releaseSlot(slot);
}

}  // namespace cvn
