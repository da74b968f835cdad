#include "jwt/pem.h"

#include <algorithm>

#include "jwt/errors.h"

namespace zrt::jwt {

bool findPem(std::string_view pem, std::initializer_list<cstr> labels, cstr missing,
             zpemblock& block) {
  auto isThere = [&](cstr label) {
    IsolateError attempt;
    return zrtPemFind(pem.data(), pem.size(), label, &block);
  };
  return std::any_of(labels.begin(), labels.end(), isThere) ||
         kErrors.fail(ZJWT_ERROR_PARSE, missing);
}

bool readPem(std::string_view pem, std::initializer_list<cstr> labels, cstr missing,
             common::PemBlock& key) {
  zpemblock block;
  return findPem(pem, labels, missing, block) &&
         (key.decode(block) || kErrors.wrapAs(ZJWT_ERROR_PARSE, "PEM decode failed"));
}

}  // namespace zrt::jwt
