// What is refused, and how. That tokens are right is shown by peer_test.py.
#include "jwt/jwt_testing.h"
#include "jwt/token.h"
#include "testing/memory_testing.h"
#include "zrt/json.h"

namespace zrt::test {
namespace {

using jwt::ValuePtr;
using Key = Handle<zjwtkey, zjwtKeyFree>;
using KeySet = Handle<zjwtjwks, zjwtJwksFree>;

constexpr cstr kHs256 = R"({"alg":"HS256"})";

ValuePtr parse(std::string_view json) { return ValuePtr(zrtJsonParse(strView(json))); }

// "ok", or the code and the message.
std::string outcome(bool succeeded) {
  // The text has to be taken before the error is cleared. A success that leaves an error behind
  // fails here too, and clearing keeps one case from showing up in the next.
  std::string text = std::to_string(zjwtLastError()) + " " + zrtErrorMessage(zrtGetError());
  EXPECT_EQ(zrtErrorKind(zrtGetError()), succeeded ? ZERR_NONE : ZERR_STATE) << text;
  zrtClearError();
  return succeeded ? "ok" : text;
}
// Takes over the claims and frees them. Null counts as a refusal.
std::string outcome(zvalue* claims) { return outcome(bool(ValuePtr(claims))); }
std::string error(int code, std::string message) { return std::to_string(code) + " " + message; }

std::string signEc(cstr keyId = nullptr) {
  zjwtconfig config{.Alg = ZJWT_ALG_ES256, .KeyPem = kPrivateKey, .KeyId = keyId};
  return takeText(zjwtSign(&config, parse("{}").get()));
}

// `keys` is the inside of the array, so an empty string makes a set without keys. If the set is
// refused the result is null, and the error is left for the caller to look at.
KeySet keySet(std::string keys) {
  return KeySet(zjwtJwksParse(("{\"keys\":[" + keys + "]}").c_str()));
}

class Jwt : public testing::Test {
  // As a member it is built before a test's body and destroyed after the body's locals have been
  // freed.
  ExpectNoLeaks noLeaks_;
};

TEST_F(Jwt, ChecksTheRegisteredClaims) {
  const std::string expired = error(ZJWT_ERROR_EXPIRED, "token expired");
  const std::string early = error(ZJWT_ERROR_NOT_YET, "token not yet valid");
  const std::string issuer = error(ZJWT_ERROR_ISSUER, "issuer mismatch");
  const std::string audience = error(ZJWT_ERROR_AUDIENCE, "audience mismatch");
  // Holding the clock at 1000 lets the cases sit exactly on either side of a limit.
  const zjwtcheck exact{.NowOverride = 1000}, lenient{.NowOverride = 1000, .ClockLeeway = 5};
  const struct {
    cstr claims;
    zjwtcheck check;
    std::string expected;
  } cases[] = {
      {R"({"exp":1001,"nbf":1000})", exact, "ok"},
      {R"({"exp":1000})", exact, expired},
      {R"({"nbf":1001})", exact, early},
      {R"({"exp":996,"nbf":1005})", lenient, "ok"},
      {R"({"exp":995,"nbf":1006})", lenient, expired},
      {R"({"nbf":1006})", lenient, early},
      {R"({"exp":1001})", {}, expired},
      {R"({"nbf":1})", {.NowOverride = INT64_MAX, .ClockLeeway = 5}, "ok"},
      {R"({"exp":2000.0})", exact, error(ZJWT_ERROR_EXPIRED, "exp must be an integer NumericDate")},
      {R"({"nbf":null})", exact, error(ZJWT_ERROR_NOT_YET, "nbf must be an integer NumericDate")},
      {R"({"iss":"us","aud":[7,"x","api"]})", {"us", "api"}, "ok"},
      {R"({"iss":"us\u0000","aud":"x"})", {"us", "api"}, issuer},
      {R"({"iss":["us"]})", {"us"}, issuer},
      {R"({})", {""}, issuer},
      {R"({"aud":["ap",7,["api"]]})", {.Audience = "api"}, audience},
      {R"({})", {.Audience = "api"}, audience},
      {R"([])", {}, error(ZJWT_ERROR_MALFORMED, "claims must be a JSON object")},
  };
  for (auto& [claims, check, expected] : cases) {
    EXPECT_EQ(outcome(zjwtClaimsValid(parse(claims).get(), &check)), expected) << claims;
  }

  // Room for three characters and the terminator.
  char text[4];
  ValuePtr claims = parse(R"({"sub":"abcdef","n":1,"role":"a\u0000x"})");
  EXPECT_TRUE(zjwtClaimString(claims.get(), "sub", text, sizeof text));
  EXPECT_STREQ(text, "abc");
  EXPECT_FALSE(zjwtClaimString(claims.get(), "n", text, sizeof text));
  // Copied out, this would read as "a", a role that the token doesn't name.
  EXPECT_FALSE(zjwtClaimString(claims.get(), "role", text, sizeof text));
}

TEST_F(Jwt, RefusesWhatIsNoGoodToken) {
  auto malformed = [](cstr message) { return error(ZJWT_ERROR_MALFORMED, message); };
  auto mismatch = [](cstr message) { return error(ZJWT_ERROR_ALG_MISMATCH, message); };
  const std::string good = takeText(zjwtHs256(parse("{}").get(), "secret", 0));
  // Puts a right HS256 signature on claims of any text, so that a refusal comes from the claims
  // and not from the signature.
  auto sign = [](std::string_view claims) {
    std::string text = base64Url(kHs256) + "." + base64Url(claims), mac(32, '\0');
    jwt::computeMac(*jwt::algorithmNamed("HS256"), "secret", text,
                    reinterpret_cast<uint8*>(mac.data()));
    return text + "." + base64Url(mac);
  };
  // Many rows also fix the order of the checks. Claims of "[" under a bad signature are reported
  // as a signature error, so the signature is judged before the claims are parsed. An HS256
  // signature has 43 characters: "AA" makes 45, a length that no Base64 has. An ES256 one has 86,
  // so there "AA" still decodes, to 66 bytes, and fails as a signature. A public key must not
  // serve as an HMAC secret, or whoever has it could sign.
  const struct {
    std::string token;
    std::string expected;
    cstr key = "secret";
  } cases[] = {
      {good, "ok"},
      {good, error(ZJWT_ERROR_SIGNATURE, "HS256 signature mismatch"), "Secret"},
      {good, error(ZJWT_ERROR_ARGUMENT, "zjwtVerify: null argument"), ""},
      {good, mismatch("HMAC algorithm with PEM key rejected (alg confusion)"), kPublicKey},
      {signEc(), mismatch("RSA/EC algorithm requires PEM key (alg confusion)")},
      {forge(R"({"alg":"RS256"})"), error(ZJWT_ERROR_PARSE, "RSA public key DER parse failed"),
       kPublicKey},
      {signEc(), error(ZJWT_ERROR_SIGNATURE, "ES256 signature mismatch"), kPrivateKey},
      {signEc() + "AA", error(ZJWT_ERROR_SIGNATURE, "ES256 signature mismatch"), kPublicKey},
      {forge(R"({"alg":"HS384"})"), error(ZJWT_ERROR_SIGNATURE, "HS384 signature size mismatch")},
      {forge(R"({"alg":"none"})", "?"), mismatch("unknown alg in header")},
      {forge(R"({"alg":"HS256\u0000"})"), mismatch("unknown alg in header")},
      {forge("[]"), mismatch("unknown alg in header")},
      {forge(R"({"kid":")" + std::string(256, 'k') + "\"}"),
       error(ZJWT_ERROR_PARSE, "kid too long (>= 256)")},
      {forge("{"), error(ZJWT_ERROR_PARSE, "header JSON parse failed")},
      {sign(R"({"a":1,"a":2})"), error(ZJWT_ERROR_PARSE, "claims JSON parse failed")},
      {sign("1"), malformed("claims must be a JSON object")},
      {sign(R"({"exp":1})"), error(ZJWT_ERROR_EXPIRED, "token expired")},
      {forge(kHs256, "["), error(ZJWT_ERROR_SIGNATURE, "HS256 signature size mismatch")},
      {good + "=", malformed("base64url decode: invalid character")},
      {good + "AA", malformed("base64url decode: invalid length")},
      {good + ".", malformed("invalid token format")},
      {"e30.e30", malformed("invalid token format")},
      {".e30.", malformed("invalid token format")},
      {"e30..", malformed("invalid token format")},
  };
  for (auto& [token, expected, key] : cases) {
    EXPECT_EQ(outcome(zjwtVerify(token.c_str(), key, nullptr)), expected) << token;
  }
  // This key is an EC one, so an HS256 token is refused for its family, however good its
  // signature.
  Key key(zjwtKeyParse(kPublicKey));
  EXPECT_EQ(outcome(zjwtVerifyKey(good.c_str(), key.get(), nullptr)),
            mismatch("token alg family does not match cached key type"));
  EXPECT_FAILS(zjwtKeyParse(kPrivateKey), ZERR_STATE, "not an RSA/EC public key PEM");
}

TEST_F(Jwt, NoCharacterOfATokenCanBeChanged) {
  const std::pair<std::string, cstr> cases[] = {
      {takeText(zjwtHs256(parse("{}").get(), "secret", 0)), "secret"}, {signEc(), kPublicKey}};
  for (auto& [token, key] : cases) {
    // A change in the header or the claims alters the signed text. The end of the signature is the
    // hard case: 43 characters carry 258 bits for 32 bytes, so raising the last one gives the same
    // 32 bytes, and just a look at the spare bits can refuse it.
    for (size_t i = 0; i < token.size(); i++) {
      std::string changed = token;
      changed[i]++;  // At the end of a segment, this only sets a spare bit.
      EXPECT_NE(outcome(zjwtVerify(changed.c_str(), key, nullptr)), "ok") << i;
    }
  }
}

// Signing writes the registered claims into the object that was passed in, and the test reads them
// back from there.
TEST_F(Jwt, SignsIntoTheCallersClaims) {
  ValuePtr claims = parse(R"({"iat":1,"name":"x"})");
  // In order: algorithm, key, key ID, issuer, audience, subject, lifetime in seconds and token ID.
  // The negative lifetime puts `exp` before `iat`.
  zjwtconfig config{ZJWT_ALG_HS512, "secret", "key", "us", "api", "me", -5, "id"};
  std::string token = takeText(zjwtSign(&config, claims.get()));
  // The signer took the time itself, so the exact second is known only from the claims. The old
  // value of 1 must be gone.
  int64 now = *jwt::Json(claims.get())["iat"].integer();
  EXPECT_NEAR(now, zrtNow() / ZRT_TIME_SECOND, 600);
  // `iat` is replaced where it stood, ahead of `name`, and the new claims follow in the order in
  // which they are set.
  std::string payload = R"({"iat":)" + std::to_string(now) + R"(,"name":"x","exp":)" +
                        std::to_string(now - 5) +
                        R"(,"iss":"us","aud":"api","sub":"me","jti":"id"})";
  // Just the beginning is compared, which leaves the signature out.
  EXPECT_TRUE(token.starts_with(forge(R"({"alg":"HS512","typ":"JWT","kid":"key"})", payload)));

  // One more than the longest key ID, which has 255 characters.
  std::string longId(256, 'k');
  // The EC key under RS256 and the public key under ES256 are both well-formed PEM, but not of the
  // kind that the algorithm signs with.
  const std::pair<zjwtconfig, cstr> refusals[] = {
      {{ZJWT_ALG_NONE, "secret"}, "unknown algorithm"},
      {{ZJWT_ALG_HS256, ""}, "zjwtSign: null argument"},
      {{ZJWT_ALG_HS256, "secret", longId.c_str()}, "KeyId too long (>= 256)"},
      {{ZJWT_ALG_RS256, kPrivateKey}, "PEM private key not found"},
      {{ZJWT_ALG_ES256, kPublicKey}, "PEM EC private key not found"},
  };
  for (auto& [bad, message] : refusals)
    EXPECT_FAILS(zjwtSign(&bad, claims.get()), ZERR_STATE, message);
}

TEST_F(Jwt, DecodesWithoutChecking) {
  // Preset to a value that neither token names, so that an untouched variable can be told from one
  // set to ZJWT_ALG_INVALID.
  int algorithm = ZJWT_ALG_RS512;
  // "!!" is no Base64, yet the claims are still decoded. The header's failure shows only in the
  // algorithm, which keeps its value.
  EXPECT_EQ(outcome(zjwtDecode("!!.e31.", &algorithm)), "ok");  // "{}" with a spare bit set.
  EXPECT_EQ(algorithm, ZJWT_ALG_RS512);
  // This header can be read but names no supported algorithm, so the variable is set. Claims that
  // are an array pass as well, since only verification asks for an object.
  EXPECT_EQ(outcome(zjwtDecode(forge(R"({"alg":"none"})", "[]").c_str(), &algorithm)), "ok");
  EXPECT_EQ(algorithm, ZJWT_ALG_INVALID);
  // The caller owns the string that comes back.
  str keyId;
  EXPECT_EQ(outcome(zjwtDecodeHeader(signEc("key").c_str(), &algorithm, &keyId)), "ok");
  EXPECT_STREQ(zjwtAlgName(algorithm), "ES256");
  EXPECT_EQ(takeText(keyId), "key");
}

TEST_F(Jwt, ChoosesAmongTheUsableKeysOfASet) {
  // Entries that can't be used are dropped without refusing the set: a number, a symmetric key, an
  // RSA key without its exponent, and an EC key whose coordinates are one byte each. The EC key
  // with no name is there beside the one called "ec".
  KeySet set = keySet(R"(7, {"kid":"oct","kty":"oct"}, {"kid":"half","kty":"RSA","n":"AQAB"},
      {"kid":"short","kty":"EC","crv":"P-256","x":"AA","y":"AA"},
      {"kid":"enc","use":"enc","kty":"RSA","n":"AQAB","e":"AQAB"}, {)" +
                      kKeyMembers + R"(},
      {"kid":"rsa","kty":"RSA","n":"","e":"AQAB"}, {"kid":"ec",)" +
                      kKeyMembers + "}");
  const std::string unknown = error(ZJWT_ERROR_KEY_NOT_FOUND, "no matching kid in JWKS");
  // A dropped key is as good as absent, hence the unknown `kid` for "half" and "short". "EC" isn't
  // "ec", because names are compared exactly. "rsa" is found despite its empty modulus, so it
  // fails later: by its family for an ES256 token, by the signature for an RS256 one.
  const std::pair<std::string, std::string> cases[] = {
      {signEc(), "ok"},
      {signEc("ec"), "ok"},
      {signEc("EC"), unknown},
      {signEc("half"), unknown},
      {signEc("short"), unknown},
      {signEc("rsa"),
       error(ZJWT_ERROR_ALG_MISMATCH, "token alg family does not match JWKS key type")},
      {forge(R"({"alg":"RS256","kid":"rsa"})"),
       error(ZJWT_ERROR_SIGNATURE, "JWKS signature mismatch")},
      {forge(R"({"alg":"RS256","kid":"enc"})"),
       error(ZJWT_ERROR_SIGNATURE, "JWKS signature mismatch")},
      {forge(kHs256),
       error(ZJWT_ERROR_ALG_MISMATCH, "JWKS verification only accepts RS*/ES* algorithms")},
  };
  for (auto& [token, expected] : cases) {
    EXPECT_EQ(outcome(zjwtVerifyJwks(token.c_str(), set.get(), nullptr)), expected) << token;
  }
  // Without a `kid` in the token, a set with no keys still gives the same error.
  EXPECT_EQ(outcome(zjwtVerifyJwks(signEc().c_str(), keySet("").get(), nullptr)), unknown);
  // The limit counts the array's elements and not the usable keys: sixteen numbers pass, though
  // none is a key, and a seventeenth is refused.
  EXPECT_TRUE(keySet("1,2,3,4,5,6,7,8,9,10,11,12,13,14,15,16"));
  EXPECT_FAILS(keySet("1,2,3,4,5,6,7,8,9,10,11,12,13,14,15,16,17"), ZERR_STATE,
               "JWKS exceeds 16 keys");
  EXPECT_FAILS(zjwtJwksParse("[]"), ZERR_STATE, "JWKS missing 'keys' array");
}

TEST_F(Jwt, SurvivesEveryFailedAllocation) {
  // Every step runs only if the one before gave a result, so a failed allocation ends in false and
  // no null is passed on as a token or key. True needs all three ways of verifying to succeed.
  failEachAllocation([] {
    ValuePtr claims(zrtValueObject());
    Owned<char> token(claims ? zjwtEs256(claims.get(), kPrivateKey, 3600) : nullptr);
    KeySet set = token ? keySet("{" + kKeyMembers + "}") : nullptr;
    Key key(set ? zjwtKeyParse(kPublicKey) : nullptr);
    return key && ValuePtr(zjwtVerify(token.get(), kPublicKey, nullptr)) &&
           ValuePtr(zjwtVerifyKey(token.get(), key.get(), nullptr)) &&
           ValuePtr(zjwtVerifyJwks(token.get(), set.get(), nullptr));
  });
}

}  // namespace
}  // namespace zrt::test
