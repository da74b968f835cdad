// The signature schemes of RFC 8017. Each encodes a digest as a block of the modulus's size, which
// the private operation turns into the signature and the public one turns back.
#include <bit>

#include "zrt/core/view.h"
#include "zrt/crypto/hash.h"
#include "zrt/crypto/rsa.h"
#include "zrt/random.h"

namespace zrt::crypto {
namespace {

using RsaBlock = SecretBytes<ZRT_RSA_MAX_MODULUS_SIZE>;
using Digest = SecretBytes<ZRT_SHA512_SIZE>;

bool failSignature(cstr operation, cstr message) {
  return kCryptoErrors.fail(ZERR_PROTOCOL, ZCRYPTO_ERROR_SIGNATURE, operation, message);
}
bool failKey(cstr operation, cstr message) {
  return kCryptoErrors.fail(ZERR_VALUE, ZCRYPTO_ERROR_KEY, operation, message);
}

// A refused key and a block not below the modulus both end as a key error under the caller's
// wording. kNoRandom has already set its own error, so it only passes on as false.
bool signBlock(const zrsaprivatekey& key, const RsaBlock& block, void* signature, cstr operation,
               cstr badKey) {
  RsaResult result = rsaPrivate(key, block.data(), signature);
  return result == RsaResult::kOk || (result != RsaResult::kNoRandom && failKey(operation, badKey));
}

bool recoverBlock(const zrsapublickey& key, Region signature, RsaBlock& block, cstr operation,
                  cstr badLength, cstr badNumber) {
  // The second test bounds the write into `block`, because rsaPublic fills as many bytes as the
  // modulus has. It runs before the key is checked, so an oversized modulus is reported as a bad
  // signature length.
  if (signature.size != key.ModulusSize || signature.size > block.size()) {
    return failSignature(operation, badLength);
  }
  RsaResult result = rsaPublic(key, signature.data, block.data());
  if (result == RsaResult::kBadKey) return failKey(operation, "the RSA public key is invalid");
  return result == RsaResult::kOk || failSignature(operation, badNumber);
}

// ---- PKCS#1 v1.5: 00 01 FF … FF 00 DigestInfo ----

// The content of the hash's object identifier. Empty for one that is not supported.
std::string_view identifierOf(zcryptohash hash) {
  // The literals become views by their terminating zero, so an identifier that contained a zero
  // byte would be cut short. SHA-1 gives 5 bytes, the others 9.
  switch (hash) {
    case ZCRYPTO_HASH_SHA1:
      return "\x2b\x0e\x03\x02\x1a";
    case ZCRYPTO_HASH_SHA224:
      return "\x60\x86\x48\x01\x65\x03\x04\x02\x04";
    case ZCRYPTO_HASH_SHA256:
      return "\x60\x86\x48\x01\x65\x03\x04\x02\x01";
    case ZCRYPTO_HASH_SHA384:
      return "\x60\x86\x48\x01\x65\x03\x04\x02\x02";
    case ZCRYPTO_HASH_SHA512:
      return "\x60\x86\x48\x01\x65\x03\x04\x02\x03";
    default:
      return {};
  }
}

// Writes from the end. The longest DigestInfo, of 83 bytes, leaves the smallest key ample padding.
void encodePkcs1(RsaBlock& block, size_t size, zcryptohash hash, const void* digest) {
  // For SHA-256 and a 128-byte modulus, the digest, headers, identifier and separator take 32 + 4
  // + 9 + 7 = 52 bytes. `at` ends at 76, and bytes 2 to 75 become FF.
  uint8* at = block.data() + size;
  auto prepend = [&](const void* data, size_t count) { std::memcpy(at -= count, data, count); };
  auto prependBytes = [&](auto... values) {
    // The temporary array lives until the end of this full expression, so its pointer is still
    // good while prepend copies from it.
    prepend(std::array{uint8(values)...}.data(), sizeof...(values));
  };
  std::string_view identifier = identifierOf(hash);
  size_t digestSize = zrtCryptoHashSize(hash);
  // SEQUENCE { SEQUENCE { OBJECT IDENTIFIER, NULL }, OCTET STRING }
  prepend(digest, digestSize);
  prependBytes(0x05, 0, 0x04, digestSize);
  prepend(identifier.data(), identifier.size());
  // The 8 counts four two-byte items: the inner SEQUENCE header, the identifier's header, the NULL
  // and the digest's header. The 4 counts the identifier's header and the NULL. SHA-256 gives 49
  // and 13. The largest length, 81 for SHA-512, still fits the one-byte form, which ends at 127.
  prependBytes(0, 0x30, identifier.size() + digestSize + 8, 0x30, identifier.size() + 4, 0x06,
               identifier.size());
  std::fill(block.data() + 2, at, 0xFF);
  block[0] = 0;
  block[1] = 1;
}

// ---- PSS: (00 … 00 01 salt) xor MGF1(H), then H, then BC ----

// The layout of a block for a valid key and known hashes. The encoding has one bit less than the
// modulus, so it starts at the second byte when the modulus starts with 01.
class PssBlock {
 public:
  // Only computes positions and reads nothing from the block, so it serves both an empty block and
  // a recovered one. The first modulus byte must not be zero, which is why callers have the key
  // checked first.
  PssBlock(RsaBlock& block, const zrsapublickey& key, zcryptohash hash, zcryptohash maskHash)
      : block_(block), hash_(hash), maskHash_(maskHash), hashSize_(zrtCryptoHashSize(hash)) {
    uint8 top = *static_cast<cbytes>(key.Modulus);
    // A first modulus byte of C5 has the bit floor 80 and leaves the mask 7F. A first byte of 01
    // leaves 0, so the whole first byte of the block must be zero.
    firstBits_ = std::bit_floor(top) - 1;
    data_ = block.data() + (top == 1);
    trailer_ = block.data() + key.ModulusSize - 1;
    saltedHash_ = trailer_ - hashSize_;
  }

  // The one byte taken off is the 01 before the salt. A 1024-bit modulus with SHA-512 has the hash
  // at offset 63, which leaves 62 bytes of salt.
  size_t maxSaltSize() const { return saltedHash_ - data_ - 1; }

  // Encoding and checking fail for a hash that is not supported.
  bool encode(const void* digest, Region salt) {
    // The salt must not exceed maxSaltSize(), or the separator would land before the data.
    uint8* saltAt = saltedHash_ - salt.size;
    // Starts at the block and not at `data_`, so that a first byte outside the encoding is cleared
    // too.
    std::fill(block_.data(), saltAt, 0);
    saltAt[-1] = 1;
    std::copy_n(salt.begin(), salt.size, saltAt);
    *trailer_ = kTrailer;
    // The mask is derived from the salted hash, so the hash has to be in place before the mask is
    // applied.
    return hashWithSalt(digest, salt, saltedHash_) && applyMask();
  }

  // Uses the block up. The salt is found in the block, so `saltSize` is only ever compared.
  bool matches(const void* digest, size_t saltSize) {
    // The bits outside the encoding have to be tested first, since applyMask() clears them and
    // would hide a wrong one.
    if ((block_[0] & ~firstBits_) || *trailer_ != kTrailer || !applyMask()) return false;
    // Behind the zero padding the first other byte must be 01. Everything from there to the hash
    // is the salt, which may be empty.
    uint8* separator = std::find_if(data_, saltedHash_, [](uint8 byte) { return byte != 0; });
    if (separator == saltedHash_ || *separator != 1) return false;
    Region salt{separator + 1, size_t(saltedHash_ - separator - 1)};
    Digest expected;
    return (saltSize == ZRT_RSA_PSS_SALT_ANY || saltSize == salt.size) &&
           hashWithSalt(digest, salt, expected.data()) &&
           equalSecrets(expected.data(), saltedHash_, hashSize_);
  }

 private:
  static constexpr uint8 kTrailer = 0xBC;

  static bool hashOf(zcryptohash hash, std::initializer_list<Region> pieces, uint8* out) {
    return withSignatureHash(
        hash, [&]<class Algorithm>(Algorithm) { return Hash<Algorithm>::of(pieces, out); });
  }

  bool hashWithSalt(const void* digest, Region salt, uint8* out) const {
    // The salted hash covers eight zero bytes, then the digest, then the salt.
    const uint64 zeros = 0;
    return hashOf(hash_, {Region::of(&zeros), {digest, hashSize_}, salt}, out);
  }

  // Xor is its own inverse, so the same call masks when encoding and unmasks when checking. The
  // seed is the salted hash, which lies behind the masked range and stays unchanged. With 95 bytes
  // to mask and SHA-1, counters 0 to 4 are hashed, and 15 bytes of the last result are used. The
  // mask hash must have a nonzero size, because `step` divides.
  bool applyMask() {
    size_t step = zrtCryptoHashSize(maskHash_), size = saltedHash_ - data_;
    Digest mask;
    for (size_t i = 0; i < size; i++) {
      if (i % step == 0) {
        uint8 counter[4];
        storeBig<uint32>(counter, i / step);
        if (!hashOf(maskHash_, {{saltedHash_, hashSize_}, Region::of(&counter)}, mask.data()))
          return false;
      }
      data_[i] ^= mask[i % step];
    }
    // The mask also hits the bits above the encoding. Clearing them after the xor keeps the block
    // below the modulus, as the private operation requires.
    block_[0] &= firstBits_;
    return true;
  }

  // The pointers below lead into this block, which therefore has to outlive the object.
  RsaBlock& block_;
  zcryptohash hash_, maskHash_;
  size_t hashSize_;
  uint8 firstBits_;  // Those of the block's first byte that belong to the encoding.
  uint8 *data_, *saltedHash_, *trailer_;
};

// Knowing a size is not enough for a signature: MD5 passes here, and is refused only when hashOf()
// is asked for it.
bool isHash(zcryptohash hash) { return zrtCryptoHashSize(hash) != 0; }

}  // namespace
}  // namespace zrt::crypto

using namespace zrt;
using namespace zrt::crypto;

bool zrtRsaPkcs1Sign(const zrsaprivatekey* key, zcryptohash hash, const void* digest,
                     void* signature) {
  constexpr cstr kOperation = "crypto.rsa.pkcs1.sign";
  // The key is checked before encoding, because encodePkcs1 trusts the modulus size when it writes
  // into the fixed block.
  if (!key || !digest || !signature || identifierOf(hash).empty() || !isValidRsaKey(key->Public)) {
    return failSignature(kOperation, "the RSA PKCS#1 signing arguments are invalid");
  }
  RsaBlock block;
  encodePkcs1(block, key->Public.ModulusSize, hash, digest);
  return signBlock(*key, block, signature, kOperation, "the RSA PKCS#1 private key is invalid");
}

bool zrtRsaPkcs1Verify(const zrsapublickey* key, zcryptohash hash, const void* digest,
                       const void* signature, size_t size) {
  constexpr cstr kOperation = "crypto.rsa.pkcs1.verify";
  if (!key || !digest || !signature || identifierOf(hash).empty()) {
    return failSignature(kOperation, "the RSA PKCS#1 arguments are invalid");
  }
  RsaBlock block, expected;
  if (!recoverBlock(*key, {signature, size}, block, kOperation,
                    "the RSA PKCS#1 signature length is invalid",
                    "the RSA PKCS#1 signature representative is invalid")) {
    return false;
  }
  // Encoding again leaves no parser for a forger to slip anything past.
  encodePkcs1(expected, size, hash, digest);
  return equalSecrets(block.data(), expected.data(), size) ||
         failSignature(kOperation, "the RSA PKCS#1 signature is invalid");
}

bool zrtRsaPssSignSalt(const zrsaprivatekey* key, zcryptohash hash, zcryptohash maskHash,
                       const void* salt, size_t saltSize, const void* digest, void* signature) {
  constexpr cstr kOperation = "crypto.rsa.pss.sign";
  constexpr cstr kBadKey = "the RSA-PSS private key or encoding is invalid";
  if (!key || !digest || !signature || (!salt && saltSize != 0) || !isHash(hash) ||
      !isHash(maskHash) || !isValidRsaKey(key->Public)) {
    return failSignature(kOperation, "the RSA-PSS signing arguments are invalid");
  }
  RsaBlock block;
  PssBlock pss(block, key->Public, hash, maskHash);
  // Has to come before encode(), which places the salt by its size without checking it.
  if (saltSize > pss.maxSaltSize()) {
    return failSignature(kOperation, "the RSA modulus is too short for the requested PSS salt");
  }
  if (!pss.encode(digest, {salt, saltSize})) return failKey(kOperation, kBadKey);
  return signBlock(*key, block, signature, kOperation, kBadKey);
}

// Uses a fresh salt as long as the digest, and leaves the checks of the arguments to
// zrtRsaPssSignSalt.
bool zrtRsaPssSign(const zrsaprivatekey* key, zcryptohash hash, zcryptohash maskHash,
                   const void* digest, void* signature) {
  Digest salt;
  size_t size = zrtCryptoHashSize(hash);
  return zrtSecureRandom(salt.data(), size) &&
         zrtRsaPssSignSalt(key, hash, maskHash, salt.data(), size, digest, signature);
}

bool zrtRsaPssVerify(const zrsapublickey* key, zcryptohash hash, zcryptohash maskHash,
                     size_t saltSize, const void* digest, const void* signature, size_t size) {
  constexpr cstr kOperation = "crypto.rsa.pss.verify";
  if (!key || !digest || !signature || !isHash(hash) || !isHash(maskHash)) {
    return failSignature(kOperation, "the RSA-PSS arguments are invalid");
  }
  RsaBlock block;
  if (!recoverBlock(*key, {signature, size}, block, kOperation,
                    "the RSA-PSS signature length is invalid",
                    "the RSA-PSS signature representative is invalid")) {
    return false;
  }
  // PssBlock reads the first modulus byte, so it is built only after recoverBlock has accepted the
  // key.
  return PssBlock(block, *key, hash, maskHash).matches(digest, saltSize) ||
         failSignature(kOperation, "the RSA-PSS signature is invalid");
}
