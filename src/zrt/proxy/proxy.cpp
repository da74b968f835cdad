#include "zrt/proxy/proxy.h"

#include "zrt/core/concat.h"

using namespace zrt;
using namespace zrt::proxy;

namespace {

constexpr cstr kCreate = "create-proxy";

bool checkCredentials(const znetproxyconfig& config) {
  if (!isValid(config.Username) || !isValid(config.Password)) {
    return failConfig(ZERR_ARGUMENT, kCreate, "proxy credentials contain an invalid view");
  }
  if (config.Type == ZNET_PROXY_SOCKS5) {
    return std::max(config.Username.Size, config.Password.Size) <= kLongestSocksField ||
           failLimit(kCreate, "SOCKS5 credentials exceed the protocol limit");
  }
  return asText(config.Username).find(':') == std::string_view::npos ||
         failConfig(ZERR_VALUE, kCreate, "HTTP Basic proxy username contains a colon");
}

bool resolveAuth(const znetproxyconfig& config, znetproxyauth* auth) {
  bool hasCredentials = config.Username.Size || config.Password.Size;
  *auth = config.Auth;
  switch (static_cast<uint32>(config.Auth)) {
    case ZNET_PROXY_AUTH_AUTO:
      *auth = hasCredentials ? ZNET_PROXY_AUTH_REQUIRED : ZNET_PROXY_AUTH_NONE;
      return true;
    case ZNET_PROXY_AUTH_NONE:
      return !hasCredentials ||
             failConfig(ZERR_VALUE, kCreate, "anonymous proxy policy cannot contain credentials");
    case ZNET_PROXY_AUTH_REQUIRED:
    case ZNET_PROXY_AUTH_OPTIONAL:
      return hasCredentials ||
             failConfig(ZERR_VALUE, kCreate, "proxy authentication requires credentials");
    default:
      return failConfig(ZERR_VALUE, kCreate, "proxy authentication policy is invalid");
  }
}

}  // namespace

bool SecretText::assign(std::initializer_list<std::string_view> texts) {
  data_ = concat(texts);
  for (std::string_view text : texts) size_ += text.size();
  return data_ != nullptr;
}

bool SecretText::allocate(size_t size) {
  data_.reset(static_cast<char*>(zrtCalloc(size + 1, 1)));
  size_ = size;
  return data_ != nullptr;
}

bool proxy::checkHost(zstrview host, cstr operation, cstr whenEmpty) {
  if (!host.Data || host.Size == 0) return failConfig(ZERR_ARGUMENT, operation, whenEmpty);
  if (host.Size > kLongestHost) {
    return failLimit(operation, "proxy host exceeds the configured network limit");
  }
  return asText(host).find('\0') == std::string_view::npos ||
         failConfig(ZERR_VALUE, operation, "proxy host contains a null byte");
}

void zrtNetProxyConfigInit(znetproxyconfig* config) {
  if (config) {
    *config = {ZNET_PROXY_SOCKS5};
  } else {
    failConfig(ZERR_ARGUMENT, "init-proxy-config", "proxy config is null");
  }
}

znetproxy* zrtNetProxyCreate(const znetproxyconfig* config) {
  if (!config) return failConfig(ZERR_ARGUMENT, kCreate, "proxy config or output is null");
  auto [type, host, port, auth, username, password] = *config;
  if (type != ZNET_PROXY_SOCKS5 && type != ZNET_PROXY_HTTP_CONNECT) {
    return failConfig(ZERR_VALUE, kCreate, "proxy type is unsupported");
  }
  if (!checkHost(host, kCreate, "proxy host is empty")) return nullptr;
  if (port == 0) return failConfig(ZERR_RANGE, kCreate, "proxy port is zero");
  if (!checkCredentials(*config) || !resolveAuth(*config, &auth)) return nullptr;

  Owned<znetproxy> proxy(new (onHeap()) znetproxy);
  if (!proxy || !proxy->texts.assign({asText(username), asText(password), asText(host)})) {
    return nullptr;
  }
  username.Data = reinterpret_cast<cbytes>(proxy->texts.data());
  password.Data = username.Data + username.Size;
  host.Data = proxy->texts.data() + username.Size + password.Size;
  proxy->info = {type, host, port, auth, username, password};
  return proxy.release();
}

znetproxy* zrtNetProxyRetain(const znetproxy* proxy) {
  constexpr Call call{kNetErrors, ZNET_ERROR_PROXY_CREATE, "retain-proxy"};
  if (!proxy) return call.refuse("proxy is null");
  if (!proxy->references.tryRetain()) return call.fail(ZERR_STATE, "proxy reference is invalid");
  return const_cast<znetproxy*>(proxy);
}

void zrtNetProxyRelease(znetproxy* proxy) {
  if (proxy && proxy->references.release()) destroy(proxy);
}

bool zrtNetProxyInfo(const znetproxy* proxy, znetproxyinfo* info) {
  if (!proxy || !info) {
    return failConfig(ZERR_ARGUMENT, "get-proxy-info", "proxy or info output is null");
  }
  *info = proxy->info;
  return true;
}
