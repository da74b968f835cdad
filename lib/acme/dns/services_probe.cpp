// For services_test.py: `services_probe PROVIDER ENDPOINT ID SECRET` makes a provider, and then
// answers each line "add NAME VALUE" or "remove NAME VALUE" with "ok", or with "failed" and the
// messages of the error and its causes.
#include <iostream>
#include <string>

#include "zacme/zacme_dns.h"
#include "zrt/core/view.h"

using zrt::strView;

static std::string messages() {
  std::string text;
  for (const zerror* error = zrtGetError(); error; error = zrtErrorCause(error)) {
    text += std::string(text.empty() ? " " : ": ") + zrtErrorMessage(error);
  }
  return text;
}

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
    std::cout << (done ? "ok" : "failed") << messages() << std::endl;
  }
  unit(&provider);
  return 0;
}

int main(int, char** words) {
  std::string id = words[1];
  cstr endpoint = words[2], keyId = words[3], secret = words[4];
  if (id == "ali")
    return serve(zrtAcmeDnsAli, zrtAcmeDnsAliProviderUnit, {keyId, secret, endpoint});
  if (id == "cf") return serve(zrtAcmeDnsCf, zrtAcmeDnsCfProviderUnit, {secret, endpoint});
  if (id == "aws")
    return serve(zrtAcmeDnsAws, zrtAcmeDnsAwsProviderUnit, {keyId, secret, "", endpoint});
  if (id == "huawei")
    return serve(zrtAcmeDnsHuawei, zrtAcmeDnsHuaweiProviderUnit, {keyId, secret, endpoint});
  return serve(zrtAcmeDnsTencent, zrtAcmeDnsTencentProviderUnit, {keyId, secret, endpoint});
}
