// For services_test.py: `services_probe PROVIDER ENDPOINT SECRET` makes a provider, and then
// answers each line "add NAME VALUE" or "remove NAME VALUE" with "ok", or with "failed" and any
// message.
#include <iostream>
#include <string>

#include "zacme/zacme_dns.h"
#include "zrt/core/view.h"

using zrt::strView;

template <class Config>
static int serve(bool (*make)(const Config*, znetengine*, zacmednsprovider*),
                 void (*unit)(zacmednsprovider*), Config config) {
  zacmednsprovider provider;
  if (!make(&config, nullptr, &provider)) {
    std::cout << zrtErrorMessage(zrtGetError()) << std::endl;
    return 0;
  }
  for (std::string verb, name, value; std::cin >> verb >> name >> value; zrtClearError()) {
    auto callback = verb == "add" ? provider.Add : provider.Remove;
    bool done = callback(&provider, strView(name), strView(value));
    std::cout << (done ? "ok " : "failed ") << zrtErrorMessage(zrtGetError()) << std::endl;
  }
  unit(&provider);
  return 0;
}

int main(int, char** words) {
  std::string id = words[1];
  cstr endpoint = words[2], secret = words[3];
  if (id == "cf") return serve(zrtAcmeDnsCf, zrtAcmeDnsCfProviderUnit, {secret, endpoint});
  if (id == "aws")
    return serve(zrtAcmeDnsAws, zrtAcmeDnsAwsProviderUnit, {"key", secret, "", endpoint});
  if (id == "huawei")
    return serve(zrtAcmeDnsHuawei, zrtAcmeDnsHuaweiProviderUnit, {"key", secret, endpoint});
  return serve(zrtAcmeDnsTencent, zrtAcmeDnsTencentProviderUnit, {"key", secret, endpoint});
}
