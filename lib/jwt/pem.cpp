#include "jwt/pem.h"

#include <algorithm>

#include "jwt/errors.h"

namespace zrt::jwt {

bool KeyDer::read(std::string_view pem, std::initializer_list<cstr> labels, cstr missing) {
  zpemblock block;
  auto find = [&](cstr label) {
    IsolateError attempt;
    return zrtPemFind(pem.data(), pem.size(), label, &block);
  };
  if (std::none_of(labels.begin(), labels.end(), find)) return refuse(ZJWT_ERROR_PARSE, missing);
  data_.reset(zrtPemDecodeNew(&block, &size_));
  return data_ || refuseWithCause(ZJWT_ERROR_PARSE, "PEM decode failed");
}

}  // namespace zrt::jwt
