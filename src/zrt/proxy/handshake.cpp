#include "zrt/proxy/handshake.h"

using namespace zrt;
using namespace zrt::proxy;

namespace {

constexpr cstr kCreate = "create-proxy-handshake";

bool checkConfig(const znetproxyhandshakeconfig* config) {
  if (!config || !config->Proxy) {
    return failConfig(ZERR_ARGUMENT, kCreate, "proxy handshake config is incomplete");
  }
  if (config->TargetPort == 0) return failConfig(ZERR_RANGE, kCreate, "proxy target port is zero");
  if (!checkHost(config->TargetHost, kCreate, "proxy target host is empty")) return false;
  if (config->ReceiveLimit < kSmallestReceiveLimit) {
    return failLimit(kCreate, "proxy receive limit is too small");
  }
  return checkSocks5Target(config->Proxy, asText(config->TargetHost), kCreate);
}

}  // namespace

bool znetproxyhandshake::start(const znetproxyhandshakeconfig& config) {
  port_ = config.TargetPort;
  receiveLimit_ = config.ReceiveLimit;
  output_.Pool = config.Pool;
  proxy_.reset(zrtNetProxyRetain(config.Proxy));
  return proxy_ && host_.assign({asText(config.TargetHost)}) && writeFirst();
}

znetproxyhandshakestate znetproxyhandshake::step(znetbuf* input) {
  if (state() == ZNET_PROXY_HANDSHAKE_READ && !read(input)) {
    error_.reset(zrtErrorRef(zrtGetError()));
  }
  return state();
}

void znetproxyhandshake::dropOutput(size_t size) {
  if (znetspan front; zrtNetBufFront(&output_, &front)) {
    zrtSecureZero(const_cast<bytes>(front.Data), size);
  }
  zrtNetBufConsume(&output_, size);
}

void zrtNetProxyHandshakeConfigInit(znetproxyhandshakeconfig* config) {
  if (config) {
    *config = {.ReceiveLimit = kDefaultReceiveLimit};
  } else {
    failConfig(ZERR_ARGUMENT, "init-proxy-handshake-config", "proxy handshake config is null");
  }
}

znetproxyhandshake* zrtNetProxyHandshakeCreate(const znetproxyhandshakeconfig* config) {
  if (!checkConfig(config)) return nullptr;
  HandshakePtr handshake = config->Proxy->info.Type == ZNET_PROXY_SOCKS5
                               ? newSocks5Handshake()
                               : newHttpConnectHandshake();
  return handshake && handshake->start(*config) ? handshake.release() : nullptr;
}

void zrtNetProxyHandshakeDestroy(znetproxyhandshake* handshake) { destroy(handshake); }

znetproxyhandshakestate zrtNetProxyHandshakeState(const znetproxyhandshake* handshake) {
  return handshake ? handshake->state() : ZNET_PROXY_HANDSHAKE_ERROR;
}

bool zrtNetProxyHandshakeOutput(const znetproxyhandshake* handshake, znetspan* output) {
  if (output) *output = {};
  if (!handshake || !output) return fail(ZERR_ARGUMENT);
  return zrtNetBufFront(&handshake->output(), output);
}

size_t zrtNetProxyHandshakeSent(znetproxyhandshake* handshake, size_t size) {
  constexpr Call call{kNetErrors, ZNET_ERROR_PROXY_PROTOCOL, "send-proxy-handshake"};
  if (!handshake) return fail(ZERR_ARGUMENT).as(0);
  if (handshake->state() != ZNET_PROXY_HANDSHAKE_WRITE || size > handshake->output().Size) {
    return call.fail(ZERR_STATE, "proxy output acknowledgement is invalid").as(0);
  }
  handshake->dropOutput(size);
  return size;
}

znetproxyhandshakestate zrtNetProxyHandshakeStep(znetproxyhandshake* handshake, znetbuf* input) {
  znetproxyhandshakestate state = zrtNetProxyHandshakeState(handshake);
  if (!handshake || (!input && state == ZNET_PROXY_HANDSHAKE_READ)) {
    return fail(ZERR_ARGUMENT).as(state);
  }
  return handshake->step(input);
}

bool zrtNetProxyHandshakeBound(const znetproxyhandshake* handshake, znetproxyendpoint* endpoint) {
  constexpr Call call{kNetErrors, ZNET_ERROR_PROXY_PROTOCOL, "get-proxy-bound"};
  if (!handshake || !endpoint) return call.refuse("proxy handshake or endpoint output is null");
  if (handshake->state() != ZNET_PROXY_HANDSHAKE_READY) {
    return call.fail(ZERR_STATE, "proxy handshake is not ready");
  }
  if (!handshake->bound()) {
    return call.fail(ZERR_NOT_FOUND, "proxy protocol did not report a bound endpoint");
  }
  *endpoint = *handshake->bound();
  return true;
}

const zerror* zrtNetProxyHandshakeError(const znetproxyhandshake* handshake) {
  return handshake ? handshake->error() : nullptr;
}

bool zrtNetProxyHandshakeCode(const znetproxyhandshake* handshake, uint32* code) {
  if (!handshake || !code) return fail(ZERR_ARGUMENT);
  if (handshake->code()) *code = *handshake->code();
  return handshake->code().has_value();
}
