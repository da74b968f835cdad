#include "common/secret.h"

#include <cstring>

namespace zrt::common {

void freeSecretText(char* text) {
  if (!text) return;
  zrtSecureZero(text, std::strlen(text));
  zrtFree(text);
}

bool PemBlock::read(std::string_view pem, cstr label) {
  clear();
  zpemblock block;
  return zrtPemFind(pem.data(), pem.size(), label, &block) && decode(block);
}

bool PemBlock::decode(const zpemblock& block) {
  clear();
  der_.reset(zrtPemDecodeNew(&block, &size_));
  return der_ != nullptr;
}

void PemBlock::clear() {
  if (der_) zrtSecureZero(der_.get(), size_);
  der_.reset();
  size_ = 0;
}

}  // namespace zrt::common
