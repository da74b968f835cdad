// The exported names of HMAC.
#include "zrt/crypto/hmac.h"

using namespace zrt;
using namespace zrt::crypto;

// Gives the three HMACs their exported names by expanding one macro for each algorithm. The
// functions only forward to Hmac, which checks the arguments and the state. Final takes a const
// state, so a caller can read the MAC so far and go on with Update.
#define EXPORT_HMAC(Name)                                                                         \
  bool zrtHmac##Name##Init(Hmac<Name>::State* state, const void* key, size_t keySize) {           \
    return Hmac<Name>::init(state, key, keySize);                                                 \
  }                                                                                               \
  bool zrtHmac##Name##Update(Hmac<Name>::State* state, const void* data, size_t size) {           \
    return Hmac<Name>::update(state, data, size);                                                 \
  }                                                                                               \
  bool zrtHmac##Name##Final(const Hmac<Name>::State* state, void* mac) {                          \
    return Hmac<Name>::final(state, {}, mac);                                                     \
  }                                                                                               \
  bool zrtHmac##Name(const void* key, size_t keySize, const void* data, size_t size, void* mac) { \
    return Hmac<Name>::of({key, keySize}, {{data, size}}, mac);                                   \
  }

// Another algorithm would first need its own guard in Hmac, which gives every type but Sha256 and
// Sha384 that of SHA-512.
EXPORT_HMAC(Sha256)
EXPORT_HMAC(Sha384)
EXPORT_HMAC(Sha512)
