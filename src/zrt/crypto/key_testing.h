// What the tests of RSA and the curves share. Numbers and keys travel as strings of bytes.
#pragma once

#define OPENSSL_SUPPRESS_DEPRECATED  // Its older interface is far shorter for single operations.
#include <openssl/bn.h>
#include <openssl/evp.h>

#include <functional>

#include "zrt/core/error.h"
#include "zrt/crypto/crypto_testing.h"
#include "zrt/random.h"

namespace zrt::test::keys {

using Bignum = Handle<BIGNUM, BN_free>;

inline Bignum bignum(const std::string& number) {
  return Bignum(BN_bin2bn(raw(number), number.size(), nullptr));
}

// In `size` bytes, or as few as it needs.
inline std::string bytesOf(const BIGNUM* number, size_t size = 0) {
  std::string result(std::max<size_t>(size, BN_num_bytes(number)), 0);
  BN_bn2binpad(number, raw(result), result.size());
  return result;
}

inline BN_CTX* scratch() {
  static Handle<BN_CTX, BN_CTX_free> context(BN_CTX_new());
  return context.get();
}

// Every other string is made of runs of 00 and FF, which provoke the rare carries.
inline std::string randomNumber(size_t size) {
  std::string result(size, 0);
  zrtRandBytes(result.data(), size);
  if (zrtRandBelow(2)) return result;
  for (size_t i = 0, kind = 0; i < size; i++) {
    if (i % 4 == 0 && zrtRandBelow(2)) kind = zrtRandBelow(3);
    if (kind < 2) result[i] = kind ? 0xFF : 0;
  }
  return result;
}

inline std::string flipBit(std::string data) {
  data[zrtRandBelow(data.size())] ^= 1 << zrtRandBelow(8);
  return data;
}

// The `size` bytes that `write` puts out, or the message of its error. A failure must write
// nothing.
inline std::string outputOf(size_t size, const std::function<bool(uint8*)>& write) {
  std::vector<uint8> output(size, 0xA5);
  if (write(output.data())) return {output.begin(), output.end()};
  EXPECT_EQ(output, std::vector<uint8>(size, 0xA5));
  return zrtErrorMessage(zrtGetError());
}

inline std::string verdictOf(bool valid) {
  return valid ? "valid" : zrtErrorMessage(zrtGetError());
}

inline void expectCryptoError(zerrkind kind, int32 code, const std::string& operation) {
  EXPECT_STREQ(zrtErrorDomain(zrtGetError()), "zrt.crypto");
  EXPECT_EQ(zrtErrorCode(zrtGetError()), code);
  EXPECT_EQ(zrtErrorOperation(zrtGetError()), operation);
  EXPECT_ERROR(kind);
}

struct Digest {
  // By the size in bits that the name contains, and SHA-1 without one.
  Digest(std::string_view name, const std::string& message) {
    const char* sizes[] = {"224", "256", "384", "512"};
    for (int i = 0; i < 4; i++) {
      if (name.find(sizes[i]) != name.npos) hash = zcryptohash(ZCRYPTO_HASH_SHA224 + i);
    }
    value.resize(zrtCryptoHashSize(hash));
    zrtCryptoHashBuffer(hash, message.data(), message.size(), value.data());
  }

  zcryptohash hash = ZCRYPTO_HASH_SHA1;
  std::string value;
};

}  // namespace zrt::test::keys
