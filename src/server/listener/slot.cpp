#include "server/listener/slot.h"

#include "server/generation/generation.h"
#include "server/generation/registry.h"
#include "server/generation/service.h"

namespace cvn {

using namespace zrt;

SlotPtr ListenerSlot::listen(const CVN_ServerInfo& server, const znetaddr& address) {
  znetlistenconfig config;
  zrtNetListenConfigInit(&config);
  config.Address = address;
  config.Stream.ReadLimit = receiveLimit(server);
  config.Stream.ReadSize = std::min(config.Stream.ReadSize, config.Stream.ReadLimit);
  if (server.Backlog) config.Backlog = server.Backlog;
  config.ReuseAddress = true;
  config.ExclusiveAddress = false;

  constexpr znetlistenerevents kEvents = {
      .Accept = [](znetlistener*, znetstream* stream,
                   ptr slot) { return static_cast<ListenerSlot*>(slot)->accept(stream); },
      .Close = [](znetlistener*, ptr slot) { static_cast<ListenerSlot*>(slot)->release(); }};
  Owned<ListenerSlot> slot(new (onHeap()) ListenerSlot);
  if (slot) {
    slot->listener_.reset(zrtNetListen(server.Engine, &config, &kEvents, nullptr, slot.get()));
  }
  return SlotPtr(slot && slot->listener_ ? slot.release() : nullptr);
}

uint16 ListenerSlot::port() const {
  znetaddr address{};
  zrtNetListenerLocal(listener_.get(), &address);
  return address.Port;
}

bool ListenerSlot::accept(znetstream* stream) {
  Use use;
  {
    Lock lock(registry::mutex());
    if (generation_) use = generation_->use();
  }
  Service* service = use ? use->service() : nullptr;
  return service && service->accept(stream, std::move(use));
}

void ListenerSlot::release() {
  if (references_.release()) destroy(this);
}

void closeSlot(ListenerSlot* slot) {
  {
    Lock lock(registry::mutex());
    slot->handTo(nullptr);
  }
  zrtNetListenerClose(slot->listener_.get());
  slot->release();
}

}  // namespace cvn
