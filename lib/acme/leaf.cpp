/*
 * Judges a stored certificate chain by its first PEM block. `read()` has to succeed before the
 * other checks mean anything, since they look into the certificate that it parsed, and `serves()`
 * runs them in that order.
 */
#include "acme/leaf.h"

#include "zacme/zacme_store.h"
#include "zrt/core/ascii.h"
#include "zrt/pem.h"
#include "zrt/x509.h"

namespace zrt::acme {

bool Leaf::read(std::string_view chainPem) {
  constexpr ErrorCode kParse{"zrt.acme.store", ZACME_STORE_ERROR_PARSE};
  zpemcursor cursor;
  zpemblock block;
  if (!zrtPemInit(&cursor, chainPem.data(), chainPem.size()) ||
      zrtPemRead(&cursor, &block) != ZPEM_BLOCK) {
    return kParse.fail(ZERR_PROTOCOL, "acme store chain has no pem block");
  }
  size_t size;
  der_.reset(zrtPemDecodeNew(&block, &size));
  return (der_ && zrtX509Parse(der_.get(), size, &certificate_)) ||
         kParse.wrapAs(ZERR_PROTOCOL, "acme store leaf cert parse failed");
}

bool Leaf::endsWithin(int32 days) const {
  // Only whole days count: with 30 days and an hour left, 30 is not less than 30, so the answer
  // for `days` 30 is no. The sign is tested first because half a day past the end would round to 0
  // and pass for valid when `days` is 0.
  ztime left = certificate_.NotAfter - zrtNow();
  return left < 0 || left / ZRT_TIME_DAY < days;
}

bool Leaf::names(std::string_view domain) const {
  IsolateError quiet;
  zx509gencursor cursor;
  if (zrtX509SubjectAltName(&certificate_, &cursor) != X509_VALUE) return false;
  for (zx509genname name; zrtX509GeneralNameRead(&cursor, &name) == X509_VALUE;) {
    if (name.Type == X509_NAME_DNS && ascii::equalFold(asText(name.Value), domain)) return true;
  }
  return false;
}

bool Leaf::fits(std::string_view keyPem) const {
  IsolateError quiet;
  zacmecertkey key;
  zx509pubkey publicKey{};
  return key.readPem(keyPem) && zrtX509PublicKey(&certificate_, &publicKey) &&
         key.hasPublicHalf(publicKey);
}

bool serves(std::string_view chainPem, std::string_view keyPem, Domains domains) {
  Leaf leaf;
  // A domain without data matches nothing, so one such entry makes the whole answer false.
  auto named = [&](zstrview domain) { return domain.Data && leaf.names(asText(domain)); };
  return leaf.read(chainPem) && leaf.fits(keyPem) &&
         std::all_of(domains.begin(), domains.end(), named);
}

}  // namespace zrt::acme
