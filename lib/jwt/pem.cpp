#include "jwt/pem.h"

#include <algorithm>

#include "jwt/errors.h"

namespace zrt::jwt {

bool KeyDer::find(std::string_view pem, std::initializer_list<cstr> labels, cstr missing) {
  auto isThere = [&](cstr label) {
    IsolateError attempt;
    return zrtPemFind(pem.data(), pem.size(), label, &block_);
  };
  return std::any_of(labels.begin(), labels.end(), isThere) ||
         kErrors.fail(ZJWT_ERROR_PARSE, missing);
}

bool KeyDer::decode() {
  data_.reset(zrtPemDecodeNew(&block_, &size_));
  return data_ != nullptr;
}

bool KeyDer::read(std::string_view pem, std::initializer_list<cstr> labels, cstr missing) {
  return find(pem, labels, missing) &&
         (decode() || kErrors.wrapAs(ZJWT_ERROR_PARSE, "PEM decode failed"));
}

}  // namespace zrt::jwt
