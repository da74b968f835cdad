// A resolver that asks nobody but the test.
#pragma once

#include <condition_variable>
#include <map>
#include <mutex>

#include "testing/async_testing.h"
#include "zrt/net/resolver.h"
#include "zrt/net/socket_testing.h"

namespace zrt::test {

// Knows the hosts in `names`. Hosts that begin with "slow" hang until release().
class FakeResolver {
 public:
  FakeResolver() {
    zrtNetResolverConfigInit(&config);
    config.Lookup = lookUp;
    // The resolver hands this pointer back to lookUp on its threads, so the object has to stay in
    // place and outlive the resolver.
    config.LookupData = this;
  }
  ~FakeResolver() { destroy(); }

  // Starts it with the configuration as it is then.
  operator znetresolver*() {
    if (!resolver_) resolver_ = zrtNetResolverCreate(&config);
    return resolver_;
  }

  void release() {
    std::lock_guard lock(mutex_);
    released_ = true;
    wake_.notify_all();
  }
  void destroy() {
    // Must come first, since a hanging lookup can't end without it. The pointer is reset below, so
    // the destructor may follow a test's own call.
    release();
    EXPECT_TRUE(!resolver_ || zrtNetResolverDestroy(resolver_));
    resolver_ = nullptr;
  }

  znetresolverstats stats() {
    znetresolverstats stats;
    zrtNetResolverStats(*this, &stats);
    return stats;
  }

  znetresolverconfig config;
  // Read by lookUp on the resolver's threads without a lock, so fill it before the first request.
  std::map<std::string, std::vector<znetaddr>> names;
  Counter lookups = 0;

 private:
  static znetaddrlist* lookUp(cstr host, znetfamily family, ptr data) {
    auto& self = *static_cast<FakeResolver*>(data);
    // Counted before the wait, so a hanging lookup is included.
    self.lookups++;
    if (std::string_view(host).starts_with("slow")) {
      std::unique_lock lock(self.mutex_);
      self.wake_.wait(lock, [&] { return self.released_; });
    }
    // The requested family isn't looked at here, which lets a test offer a wrong one.
    if (auto known = self.names.find(host); known != self.names.end()) {
      return zrtNetAddrListCreate(known->second.data(), known->second.size());
    }
    znetaddr address;
    if (net::parseNumericHost(host, 0, &address)) return zrtNetLookup(host, family);
    zrtSetErrorInfo(ZERR_NOT_FOUND, "zrt.test", 1, "no such host");
    return nullptr;
  }

  znetresolver* resolver_ = nullptr;
  std::mutex mutex_;
  std::condition_variable wake_;
  bool released_ = false;
};

}  // namespace zrt::test
