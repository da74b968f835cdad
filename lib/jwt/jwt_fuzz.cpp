// The readers of tokens, key sets and keys. No input may pass for a signed token, and every refusal
// must have one of the library's codes.
#include "jwt/jwt_testing.h"
#include "jwt/token.h"
#include "testing/fuzz.h"
#include "zrt/pem.h"

namespace zrt::test {
namespace {

using jwt::ValuePtr;
using Key = Handle<zjwtkey, zjwtKeyFree>;
using KeySet = Handle<zjwtjwks, zjwtJwksFree>;

template <class Result>
Result checked(auto* result) {
  require(result ? !zrtGetError() : zjwtLastError() != 0);
  zrtClearError();
  return Result(result);
}

void readToken(const std::string& text) {
  static const Key key(zjwtKeyParse(kPublicKey));
  static const KeySet set(zjwtJwksParse(("{\"keys\":[{" + kKeyMembers + "}]}").c_str()));
  const zjwtcheck check{.Audience = text.size() % 2 ? "a" : nullptr, .NowOverride = 1000};
  cstr token = text.c_str();
  require(!checked<ValuePtr>(zjwtVerify(token, "secret", &check)));
  require(!checked<ValuePtr>(zjwtVerifyKey(token, key.get(), &check)));
  require(!checked<ValuePtr>(zjwtVerifyJwks(token, set.get(), &check)));
  int ofClaims = ZJWT_ALG_INVALID, ofHeader;
  str keyId;
  auto claims = checked<ValuePtr>(zjwtDecode(token, &ofClaims));
  auto header = checked<ValuePtr>(zjwtDecodeHeader(token, &ofHeader, &keyId));
  zrtFree(keyId);
  require(!claims || !header || ofClaims == ofHeader);
}

void readKeys(const std::string& text) {
  auto set = checked<KeySet>(zjwtJwksParse(text.c_str()));
  auto key = checked<Key>(zjwtKeyParse(text.c_str()));
  for (const std::string& token : {forge(R"({"alg":"ES256"})", "{}", std::string(64, 'x')),
                                   forge(R"({"alg":"RS256"})", "{}", std::string(128, 'x'))}) {
    require(!set || !checked<ValuePtr>(zjwtVerifyJwks(token.c_str(), set.get(), nullptr)));
    require(!key || !checked<ValuePtr>(zjwtVerifyKey(token.c_str(), key.get(), nullptr)));
  }
}

}  // namespace

// Each input is also wrapped in the encodings that a fuzzer would hardly get through by itself.
extern "C" int LLVMFuzzerTestOneInput(const char* data, size_t size) {
  std::string text(data, size);
  readToken(text);
  readToken(forge(text, text, std::string(size % 2 ? 32 : 64, 'x')));
  readKeys(text);
  readKeys("{\"keys\":[{" + text + "}]}");
  if (size == 0) return 0;
  readKeys(Owned<char>(zrtPemEncodeNew("PUBLIC KEY", data, size)).get());
  return 0;
}

}  // namespace zrt::test
