// A login from its beginning to its code. Three random texts tie the pieces together, and each
// works once: the state shows that the browser which returns is the one that left, the verifier
// that whoever redeems the code began the login, and the nonce that the ID token was made for it.
#include <cstring>

#include "common/base64url.h"
#include "oauth2/client.h"
#include "oauth2/errors.h"
#include "oauth2/token.h"
#include "zrt/core/concat.h"
#include "zrt/crypto/secret.h"
#include "zrt/crypto_hash.h"
#include "zrt/random.h"

namespace zrt::oauth2 {
namespace {

using crypto::wipe;

constexpr size_t kStateBytes = 24, kStateLength = 32;
constexpr size_t kVerifierBytes = 32, kMinPkceCapacity = 64;

bool encode(ByteSpan data, char* output, size_t capacity) {
  size_t size;
  return zrtBase64Encode(data.data(), data.size(), output, capacity, &size, &common::kBase64Url);
}

template <size_t kBytes>
bool drawText(char* output, size_t capacity) {
  crypto::SecretBytes<kBytes> random;
  return zrtSecureRandom(random.data(), kBytes) && encode(random, output, capacity);
}

void forgetVerifier(zoauth2client& client) {
  wipe(client.sVerifier);
  wipe(client.sChallenge);
}

bool drawSecrets(zoauth2client& client) {
  forgetVerifier(client);
  wipe(client.sNonce);
  return zoauth2StateGenerate(client.sState, sizeof client.sState) &&
         (!client.Config.UsePkce ||
          zoauth2PkceGenerate(client.sVerifier, sizeof client.sVerifier, client.sChallenge,
                              sizeof client.sChallenge)) &&
         (!client.Config.UseNonce || zoauth2StateGenerate(client.sNonce, sizeof client.sNonce));
}

// Wipes `stored` if `given` is the same. A wiped text equals nothing.
template <size_t kCapacity>
bool consume(char (&stored)[kCapacity], std::string_view given) {
  size_t size = strnlen(stored, kCapacity);
  if (size == 0 || size != given.size() || !crypto::equalSecrets(stored, given.data(), size)) {
    return false;
  }
  wipe(stored);
  return true;
}

}  // namespace
}  // namespace zrt::oauth2

using namespace zrt;
using namespace zrt::oauth2;

bool zoauth2StateGenerate(char* state, size_t capacity) {
  if (!state || capacity <= kStateLength) {
    return kErrors.fail(ZOAUTH2_ERROR_ARGUMENT, "state buffer too small");
  }
  return drawText<kStateBytes>(state, capacity);
}

bool zoauth2PkceGenerate(char* verifier, size_t verifierCapacity, char* challenge,
                         size_t challengeCapacity) {
  if (!verifier || !challenge || std::min(verifierCapacity, challengeCapacity) < kMinPkceCapacity) {
    return kErrors.fail(ZOAUTH2_ERROR_ARGUMENT, "PKCE buffers too small");
  }
  if (!drawText<kVerifierBytes>(verifier, verifierCapacity)) {
    return kErrors.wrapAs(ZOAUTH2_ERROR_ARGUMENT, "secure random failed");
  }
  uint8 digest[ZRT_SHA256_SIZE];
  return zrtSha256(verifier, std::strlen(verifier), digest) &&
         encode(digest, challenge, challengeCapacity);
}

str zoauth2UrlEncode(cstr text) {
  return text ? zrtPercentEncodeNew(text, std::strlen(text), {}, nullptr) : nullptr;
}

str zoauth2BeginLogin(zoauth2client* client) {
  if (!client || !client->Config.AuthorizeUrl || !client->Config.ClientId) {
    return kErrors.fail(ZOAUTH2_ERROR_ARGUMENT, "zoauth2BeginLogin: not configured");
  }
  if (!drawSecrets(*client)) return nullptr;
  const zoauth2config& config = client->Config;
  Form query;
  query.add("response_type", "code");
  query.add(dialectOf(config).idName, config.ClientId);
  query.add("redirect_uri", config.RedirectUri ? config.RedirectUri : "");
  query.add("state", client->sState);
  query.add("scope", config.Scope);
  if (config.UsePkce) {
    query.add("code_challenge", client->sChallenge);
    query.add("code_challenge_method", "S256");
  }
  if (config.UseNonce) query.add("nonce", client->sNonce);
  if (!query.text()) return nullptr;
  cstr separator = std::strchr(config.AuthorizeUrl, '?') ? "&" : "?";
  return concat({config.AuthorizeUrl, separator, query.text()}).release();
}

zoauth2token* zoauth2CompleteLogin(zoauth2client* client, cstr code, cstr state) {
  if (!client || !code || !state) {
    return kErrors.fail(ZOAUTH2_ERROR_ARGUMENT, "zoauth2CompleteLogin: null argument");
  }
  const zoauth2config& config = client->Config;
  if (!config.TokenUrl)
    return kErrors.fail(ZOAUTH2_ERROR_ARGUMENT, "zoauth2CompleteLogin: not configured");
  if (!consume(client->sState, state)) {
    return kErrors.fail(ZOAUTH2_ERROR_STATE_MISMATCH, "state mismatch (possible CSRF)");
  }
  Form form;
  form.add("grant_type", "authorization_code");
  form.add("code", code);
  form.add("redirect_uri", config.RedirectUri);
  addCredentials(form, config);
  if (config.UsePkce && *client->sVerifier) form.add("code_verifier", client->sVerifier);
  forgetVerifier(*client);
  if (!config.ClientId || !config.RedirectUri) {
    return kErrors.fail(ZOAUTH2_ERROR_ARGUMENT, "token request: not configured");
  }
  if (!form.text()) return kErrors.wrapAs(ZOAUTH2_ERROR_ARGUMENT, "token request build failed");
  return requestToken(config, config.TokenUrl, form);
}

bool zoauth2NonceConsume(zoauth2client* client, cstr nonce) {
  if (!client || !nonce)
    return kErrors.fail(ZOAUTH2_ERROR_ARGUMENT, "zoauth2NonceConsume: null argument");
  return consume(client->sNonce, nonce) ||
         kErrors.fail(ZOAUTH2_ERROR_NONCE_MISMATCH, "nonce mismatch (possible replay)");
}
