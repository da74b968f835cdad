// The proxy object, and what handshakes and dials share with it.
#pragma once

#include <string_view>

#include "zrt/core/ownership.h"
#include "zrt/core/view.h"
#include "zrt/net/error.h"
#include "zrt/proxy.h"

namespace zrt::proxy {

using net::kNetErrors;

// A terminated text on the heap that is wiped before it is freed.
class SecretText {
 public:
  SecretText() = default;
  SecretText(const SecretText&) = delete;
  ~SecretText() {
    if (data_) zrtSecureZero(data_.get(), size_);
  }

  // Once, one of the two. The second leaves the text to be filled in.
  [[nodiscard]] bool assign(std::initializer_list<std::string_view> texts);
  [[nodiscard]] bool allocate(size_t size);

  char* data() const { return data_.get(); }
  std::string_view view() const { return {data_.get(), size_}; }

 private:
  Owned<char> data_;
  size_t size_ = 0;
};

constexpr size_t kLongestHost = 1024;
constexpr size_t kLongestSocksField = 255;

// For a proxy's host and for a target.
[[nodiscard]] bool checkHost(zstrview host, cstr operation, cstr whenEmpty);

inline Failed failConfig(zerrkind kind, cstr operation, cstr message) {
  return kNetErrors.fail(kind, ZNET_ERROR_PROXY_CONFIG, operation, message);
}
inline Failed failLimit(cstr operation, cstr message) {
  return kNetErrors.fail(ZERR_RANGE, ZNET_ERROR_PROXY_LIMIT, operation, message);
}

using ProxyPtr = Handle<znetproxy, zrtNetProxyRelease>;

}  // namespace zrt::proxy

struct znetproxy {
  mutable zrt::RefCount references{1};
  znetproxyinfo info;
  zrt::proxy::SecretText texts;  // What the info points to.
};
