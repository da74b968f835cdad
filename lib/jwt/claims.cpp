// The registered claims that decide whether a token holds here and now.
#include "common/json.h"
#include "jwt/errors.h"
#include "zrt/crypto_core.h"

namespace zrt::jwt {
namespace {

using common::Json;

// A claim that is absent or no string has null data, so it fails even against an empty `wanted`.
bool isText(Json claim, std::string_view wanted) {
  std::string_view text = claim.text();
  return text.data() && text.size() == wanted.size() &&
         zrtConstTimeEqual(text.data(), wanted.data(), wanted.size());
}

// The claim may be an array or a single string. Elements of another type are passed over, and
// nested arrays aren't searched.
bool namesAudience(Json claim, std::string_view wanted) {
  for (Json element : claim) {
    if (isText(element, wanted)) return true;
  }
  return isText(claim, wanted);
}

// Either claim may be absent, but one that is present and no integer refuses the token. A token
// that fails both is reported as expired, since `exp` comes first.
bool checkTimes(Json claims, const zjwtcheck& check) {
  // Wide, so that no leeway makes it wrap around.
  __int128 now = check.NowOverride > 0 ? check.NowOverride : zrtNow() / ZRT_TIME_SECOND;
  if (Json claim = claims["exp"]) {
    auto end = claim.integer();
    if (!end) return kErrors.fail(ZJWT_ERROR_EXPIRED, "exp must be an integer NumericDate");
    // The end itself is too late: at 1000 without leeway, 1000 has expired and 1001 holds.
    if (*end <= now - check.ClockLeeway) return kErrors.fail(ZJWT_ERROR_EXPIRED, "token expired");
  }
  if (Json claim = claims["nbf"]) {
    auto start = claim.integer();
    if (!start) return kErrors.fail(ZJWT_ERROR_NOT_YET, "nbf must be an integer NumericDate");
    // The start itself is in time: at 1000 with a leeway of 5, 1005 holds and 1006 doesn't.
    if (now + check.ClockLeeway < *start)
      return kErrors.fail(ZJWT_ERROR_NOT_YET, "token not yet valid");
  }
  return true;
}

}  // namespace
}  // namespace zrt::jwt

using namespace zrt::jwt;

int zjwtLastError() { return kErrors.currentCode(); }

void zjwtCheckInit(zjwtcheck* check) {
  if (check) *check = {};
}

bool zjwtClaimsValid(const zvalue* claims, const zjwtcheck* given) {
  if (!claims) return kErrors.fail(ZJWT_ERROR_ARGUMENT, "claims is null");
  if (!zrtValueIs(claims, ZVALUE_OBJECT)) {
    return kErrors.fail(ZJWT_ERROR_MALFORMED, "claims must be a JSON object");
  }
  // Without a check, just the times are tested, by the real clock and with no leeway.
  zjwtcheck check = given ? *given : zjwtcheck{};
  if (!checkTimes(Json(claims), check)) return false;
  // Null skips the comparison, but an empty string doesn't.
  if (check.Issuer && !isText(Json(claims)["iss"], check.Issuer)) {
    return kErrors.fail(ZJWT_ERROR_ISSUER, "issuer mismatch");
  }
  if (check.Audience && !namesAudience(Json(claims)["aud"], check.Audience)) {
    return kErrors.fail(ZJWT_ERROR_AUDIENCE, "audience mismatch");
  }
  return true;
}

bool zjwtClaimString(const zvalue* claims, cstr name, char* output, size_t capacity) {
  if (!name || !output || capacity == 0) return false;
  std::string_view text = Json(claims)[name].text();
  // It would end early, as another claim.
  if (!text.data() || text.find('\0') != text.npos) return false;
  // A longer text is cut and still succeeds: "abcdef" comes out of 4 bytes as "abc".
  output[text.copy(output, capacity - 1)] = '\0';
  return true;
}
