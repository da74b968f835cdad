// Answers peer_test.py with a token, with claims, or with the message of a refusal:
//   jwt_probe sign ALGORITHM KEY CLAIMS
//   jwt_probe text|key|set KEY TOKEN AUDIENCE
#include <cstdio>

#include "jwt/token.h"
#include "zrt/json.h"

using namespace zrt;
using jwt::ValuePtr;

static str sign(cstr algorithm, cstr key, cstr claims) {
  // Indexed by the distance from HS256's id, so this order must be that of the ids, without gaps.
  // ALGORITHM has to be a name that zjwtAlgParse() knows.
  constexpr decltype(&zjwtHs256) kSigners[] = {zjwtHs256, zjwtHs384, zjwtHs512, zjwtRs256,
                                               zjwtRs384, zjwtRs512, zjwtEs256};
  auto signer = kSigners[zjwtAlgParse(algorithm) - ZJWT_ALG_HS256];
  return signer(ValuePtr(zrtJsonParse(strView(claims))).get(), key, 3600);
}

// The key or set lives for this one call. If it can't be parsed, null is returned and the parser's
// error stays current for main(). A form other than "text" and "key" is read as a set.
static zvalue* verify(std::string_view form, cstr text, cstr token, const zjwtcheck& check) {
  if (form == "text") return zjwtVerify(token, text, &check);
  if (form == "key") {
    Handle<zjwtkey, zjwtKeyFree> key(zjwtKeyParse(text));
    return key ? zjwtVerifyKey(token, key.get(), &check) : nullptr;
  }
  Handle<zjwtjwks, zjwtJwksFree> set(zjwtJwksParse(text));
  return set ? zjwtVerifyJwks(token, set.get(), &check) : nullptr;
}

int main(int, char** words) {
  Owned<char> answer;
  if (std::string_view(words[1]) == "sign") {
    answer.reset(sign(words[2], words[3], words[4]));
  } else if (ValuePtr claims{verify(words[1], words[2], words[3], {.Audience = words[4]})}) {
    answer.reset(zrtJsonStringify(claims.get(), false, nullptr));
  }
  // A refusal goes to the same stream as an answer and the exit status is 0 for both, so the text
  // alone tells them apart.
  std::fputs(answer ? answer.get() : zrtErrorMessage(zrtGetError()), stdout);
  zrtClearError();
}
