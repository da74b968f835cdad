// Setting a client up, for any provider or for a well-known one.
#include "oauth2/client.h"

#include "oauth2/errors.h"
#include "zrt/core/concat.h"
#include "zrt/crypto/secret.h"

namespace zrt::oauth2 {
namespace {

constexpr zoauth2config kGithub{
    .AuthorizeUrl = "https://github.com/login/oauth/authorize",
    .TokenUrl = "https://github.com/login/oauth/access_token",
    .UserInfoUrl = "https://api.github.com/user",
    .Scope = "read:user user:email",
    .UsePkce = true,
    .AuthStyle = ZOAUTH2_AUTH_BODY,
};

constexpr zoauth2config kGoogle{
    .AuthorizeUrl = "https://accounts.google.com/o/oauth2/v2/auth",
    .TokenUrl = "https://oauth2.googleapis.com/token",
    .UserInfoUrl = "https://openidconnect.googleapis.com/v1/userinfo",
    .JwksUrl = "https://www.googleapis.com/oauth2/v3/certs",
    .Issuer = "https://accounts.google.com",
    .Scope = "openid email profile",
    .UseNonce = true,
    .AuthStyle = ZOAUTH2_AUTH_BASIC,
};

constexpr zoauth2config kWechat{
    .AuthorizeUrl = "https://open.weixin.qq.com/connect/qrconnect",
    .TokenUrl = "https://api.weixin.qq.com/sns/oauth2/access_token",
    .Scope = "snsapi_login",
    .AuthStyle = ZOAUTH2_AUTH_BODY,
};
constexpr Dialect kWechatDialect{"appid", "secret",
                                 "https://api.weixin.qq.com/sns/oauth2/refresh_token"};

// The other addresses depend on the tenant.
constexpr zoauth2config kMicrosoft{
    .JwksUrl = "https://login.microsoftonline.com/common/discovery/v2.0/keys",
    .Scope = "openid profile email",
    .UsePkce = true,
    .UseNonce = true,
    .AuthStyle = ZOAUTH2_AUTH_BASIC,
};
constexpr size_t kMaxTenant = 256;

Owned<char> microsoftUrl(cstr tenant, cstr path) {
  return concat({"https://login.microsoftonline.com/", tenant, path});
}

void usePreset(zoauth2client* client, zoauth2config preset, cstr id, cstr secret, cstr redirect) {
  preset.ClientId = id;
  preset.ClientSecret = secret;
  preset.RedirectUri = redirect;
  zoauth2UseCustom(client, &preset);
}

}  // namespace

Dialect dialectOf(const zoauth2config& config) {
  if (config.TokenUrl && std::string_view(config.TokenUrl) == kWechat.TokenUrl) {
    return kWechatDialect;
  }
  return {"client_id", "client_secret", config.TokenUrl};
}

}  // namespace zrt::oauth2

using namespace zrt;
using namespace zrt::oauth2;

int zoauth2LastError() { return kErrors.currentCode(); }

void zoauth2ConfigInit(zoauth2config* config) {
  if (config) *config = {.UsePkce = true};
}

void zoauth2ClientUnit(zoauth2client* client) {
  if (!client) return;
  for (str url : {client->pOwnedAuthUrl, client->pOwnedTokenUrl, client->pOwnedIssuerUrl}) {
    zrtFree(url);
  }
  crypto::wipe(*client);
}

void zoauth2UseCustom(zoauth2client* client, const zoauth2config* config) {
  if (!client || !config) return;
  // The configuration may be the client's own, or a copy that still points to its addresses.
  auto keepIfUsed = [](str& owned, cstr used) {
    return owned == used ? std::exchange(owned, nullptr) : nullptr;
  };
  zoauth2client next{
      .Config = *config,
      .pOwnedAuthUrl = keepIfUsed(client->pOwnedAuthUrl, config->AuthorizeUrl),
      .pOwnedTokenUrl = keepIfUsed(client->pOwnedTokenUrl, config->TokenUrl),
      .pOwnedIssuerUrl = keepIfUsed(client->pOwnedIssuerUrl, config->Issuer),
  };
  zoauth2ClientUnit(client);
  *client = next;
}

void zoauth2UseGithub(zoauth2client* client, cstr id, cstr secret, cstr redirect) {
  usePreset(client, kGithub, id, secret, redirect);
}

void zoauth2UseGoogle(zoauth2client* client, cstr id, cstr secret, cstr redirect) {
  usePreset(client, kGoogle, id, secret, redirect);
}

void zoauth2UseWechat(zoauth2client* client, cstr id, cstr secret, cstr redirect) {
  usePreset(client, kWechat, id, secret, redirect);
}

void zoauth2UseMicrosoft(zoauth2client* client, cstr id, cstr secret, cstr redirect, cstr tenant) {
  if (!client) return;
  if (!tenant) tenant = "common";
  if (std::string_view(tenant).size() > kMaxTenant) {
    usePreset(client, {.UsePkce = true}, id, secret, redirect);
    kErrors.fail(ZOAUTH2_ERROR_ARGUMENT, "tenant too long (max 256)");
    return;
  }
  Owned<char> authorize = microsoftUrl(tenant, "/oauth2/v2.0/authorize");
  Owned<char> token = microsoftUrl(tenant, "/oauth2/v2.0/token");
  Owned<char> issuer = microsoftUrl(tenant, "/v2.0");
  if (!authorize || !token || !issuer) return zoauth2ClientUnit(client);
  usePreset(client, kMicrosoft, id, secret, redirect);
  client->Config.AuthorizeUrl = client->pOwnedAuthUrl = authorize.release();
  client->Config.TokenUrl = client->pOwnedTokenUrl = token.release();
  client->Config.Issuer = client->pOwnedIssuerUrl = issuer.release();
}
