// A generation: one version of one server, with its scripts, its timers and its class's state.
//
// It is assembled, published, and in the end retired. Two kinds of holder keep it from going then:
//  - a Use, which a connection or a timer has. When the last one is gone, nothing calls the scripts
//    any more, and once the tasks that they posted to workers are done they get their ServiceUnit;
//  - a reference, which a script's lease on the server is. When the last one is gone too, the code
//    and the records are freed.
// Being unretired counts as one use, and all uses together count as one reference. Both last steps
// are left to the reaper, so that whoever lets go never runs script code or blocks.
#pragma once

#include <atomic>

#include "server/certificates/identity_set.h"
#include "server/config/config.h"
#include "server/generation/registry.h"
#include "server/generation/timers.h"
#include "server/listener/slot.h"
#include "zrt/core/linked_list.h"

namespace cvn {

class Service;

class Generation {
 public:
  // The generation is live and has one reference for the caller, who must retire it in the end.
  static GenerationRef create(CVN_ServerInfo& server, Config& config);
  static Generation* of(const CVN_ServerInfo* server) {
    return server ? static_cast<Generation*>(server->Generation) : nullptr;
  }

  // Null once it has been finalised, and once it is being freed.
  Use use() { return Use(uses_.tryRetain() ? this : nullptr); }
  GenerationRef retain() { return GenerationRef(references_.tryRetain() ? this : nullptr); }

  // Gives back the reference of a lease, while the engine runs.
  void endLease();

  Service* service() const { return service_.get(); }
  void setService(zrt::Owned<Service> service);

  // From here on it gets connections, and its timers fire.
  void publish() REQUIRES(registry::mutex());
  // Also closes its slot, if it still has one. Calls after the first do nothing.
  void retire();
  // Whether the last use is gone and every ServiceUnit has returned.
  bool finalized() const { return ending_ == Ending::kFree; }
  // The same for every generation of the process.
  static bool allFinalized();

  // For the reaper: the step that is due.
  void reap();
  zrt::Link<Generation> reaperLink;

  // For the registry.
  uint32 leases GUARDED_BY(registry::mutex()) = 0;
  zrt::Link<Generation> leasedLink;

  const uint64 id;  // Grows with every generation of the process, from 1.
  CVN_ServerInfo& server;
  const ConfigRef config;
  Timers timers;
  // For the thread that publishes and retires. A successor that listens at the same place takes it.
  SlotPtr slot;
  // Once it is published, the topology lock guards them.
  IdentitySet identities;

  ~Generation();

 private:
  friend void endUse(Generation*);
  friend void releaseGeneration(Generation*);

  // What is left to do once the last use is gone, step by step.
  enum class Ending : uint8 { kOutlastTasks, kFinishScripts, kFree };

  Generation(uint64 id, CVN_ServerInfo& server, Config& config);
  void outlastTasks();
  void finishScripts();
  void outlastCallbacks();
  bool isAwaitedHere() const;
  void settle(znetworker* worker);
  void outlastEvents(znetworker* worker);
  template <class Step>
  void stepLater(znetworker* worker, uint64 delay, Step);

  zrt::Owned<Service> service_;
  zrt::RefCount uses_{1}, references_{2}, busyWorkers_{0};
  std::atomic<bool> retired_;
  std::atomic<Ending> ending_;
};

}  // namespace cvn
