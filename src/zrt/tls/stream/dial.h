// A TLS dial gets a TCP connection by some route, and runs a client's handshake on it.
#pragma once

#include "zrt/core/owned.h"
#include "zrt/tls_dial.h"

namespace zrt::tls {

using DialPtr = Handle<ztlsdial, zrtTlsDialDestroy>;

// The arguments of zrtTlsDial, unchecked and borrowed.
struct DialRequest {
  znetengine* engine;
  znetresolver* resolver;
  cstr host;
  uint16 port;
  const ztlsclientconfig* tls;
  const ztlsdialconfig* config;
  const ztlsstreamevents* streamEvents;
  ptr streamData;
  ztlsdialproc done;
  ptr doneData;
};

// A way to the host: straight, or through a proxy, which a higher layer knows about.
class Route {
 public:
  virtual ~Route() = default;

  // After a success it calls arrive() once, on the worker that the configuration picks. The rest is
  // called only then, from any thread.
  [[nodiscard]] virtual bool start(const DialRequest& request, const znetdialconfig& config,
                                   ztlsdial* dial) = 0;
  virtual void cancel() = 0;
  // Those of its TCP dial.
  virtual znetdialstats stats() const = 0;

 protected:
  // As the completion of a TCP dial, with the TLS dial as its data.
  static void arrive(ptr dial, znetresult result, znetstream* stream, const zerror* error);
};

// A null route is one for which there was no memory.
ztlsdial* dialBy(Owned<Route> route, const DialRequest& request);

}  // namespace zrt::tls
