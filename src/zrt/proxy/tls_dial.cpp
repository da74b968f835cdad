// A TLS dial whose route is a tunnel through a proxy.
#include "zrt/tls/error.h"
#include "zrt/tls/stream/dial.h"
#include "zrt/tls_proxy.h"

using namespace zrt;

namespace {

// Gives a TLS dial its transport by running a proxy dial. start() passes the TLS dial along as
// callback data, and the callback hands stream or error to arrive(). cancel() and stats() act on
// the handle that start() stores, so they come after it.
class ProxyRoute final : public tls::Route {
 public:
  // Borrows the proxy until start() has returned.
  explicit ProxyRoute(const znetproxy* proxy) : proxy_(proxy) {}

  bool start(const tls::DialRequest& request, const znetdialconfig& transport,
             ztlsdial* dial) override {
    znetproxydialconfig config;
    zrtNetProxyDialConfigInit(&config);
    config.Transport = transport;
    config.Timeout = 0;  // The TLS dial has its own.
    // The handshake can't see more than the stream will read. With a higher limit of its own it
    // would wait for bytes that never come, instead of failing on the limit.
    config.ReceiveLimit = std::min(config.ReceiveLimit, transport.Stream.ReadLimit);
    auto done = [](znetproxydial*, znetresult result, znetstream* stream, const zerror* error,
                   ptr dial) { arrive(dial, result, stream, error); };
    dial_.reset(zrtNetProxyDial(request.engine, request.resolver, proxy_, request.host,
                                request.port, &config, nullptr, nullptr, done, dial));
    return dial_ != nullptr;
  }
  void cancel() override { zrtNetProxyDialCancel(dial_.get()); }
  znetdialstats stats() const override {
    znetproxydialstats stats;
    zrtNetProxyDialStats(dial_.get(), &stats);
    return stats.Transport;
  }

 private:
  const znetproxy* proxy_;
  Handle<znetproxydial, zrtNetProxyDialDestroy> dial_;
};

}  // namespace

ztlsdial* zrtTlsDialProxy(znetengine* engine, znetresolver* resolver, const znetproxy* proxy,
                          cstr host, uint16 port, const ztlsclientconfig* tls,
                          const ztlsdialconfig* config, const ztlsstreamevents* streamEvents,
                          ptr streamData, ztlsdialproc done, ptr doneData) {
  // Refused before a route exists, as ProxyRoute takes the pointer unchecked.
  if (!proxy) return Call{tls::kErrors, "dial-tls-proxy"}.refuse("TLS proxy is null");
  return tls::dialBy(
      Owned<tls::Route>(new (onHeap()) ProxyRoute(proxy)),
      {engine, resolver, host, port, tls, config, streamEvents, streamData, done, doneData});
}
