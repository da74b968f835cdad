/* All of the runtime's cryptography. zrt/crypto_core.h states the rules that it follows. */
#ifndef ZRT_CRYPTO_H
#define ZRT_CRYPTO_H

#include "zrt/crypto_cipher.h"
#include "zrt/crypto_core.h"
#include "zrt/crypto_curve.h"
#include "zrt/crypto_hash.h"
#include "zrt/crypto_rsa.h"

#endif
