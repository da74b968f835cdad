// The hashes and what is built from them: HMAC, HKDF and PBKDF2.
#include <openssl/evp.h>
#include <openssl/hmac.h>
#include <openssl/kdf.h>

#include "zrt/crypto/crypto_testing.h"

namespace zrt::test {
namespace {

// Compares the hashes and the keyed functions with published vectors and, on random input, with
// OpenSSL, then feeds them broken states and bad arguments. The tables kHashes and kKeyed pair our
// functions with OpenSSL's digest, and the tests loop over them, so a new row is covered without
// new code. Many outputs start as dashes and are longer than the result, so comparing whole
// strings also shows a write past the end.
template <auto Init, auto Update, auto Final, class State>
bool inTwoPieces(std::string_view data, size_t cut, void* digest) {
  // The state starts with indeterminate contents, so Init has to set every field that matters.
  State state;
  Init(&state);
  // The Final in between must not disturb the state.
  return Update(&state, data.data(), cut) && Final(&state, digest) && Update(&state, nullptr, 0) &&
         Update(&state, data.data() + cut, data.size() - cut) && Final(&state, digest);
}

// `whole` is the one-shot function, and `pieces` is the Init, Update and Final of the same hash
// bound into inTwoPieces.
const struct {
  zcryptohash id;
  std::string name;
  const EVP_MD* oracle;
  decltype(zrtMd5)* whole;
  bool (*pieces)(std::string_view, size_t, void*);
} kHashes[] = {
#define HASH(ID, Name, name)                                                       \
  {                                                                                \
    ZCRYPTO_HASH_##ID, #ID, EVP_##name(), zrt##Name,                               \
        inTwoPieces<zrt##Name##Init, zrt##Name##Update, zrt##Name##Final, z##name> \
  }
    HASH(MD5, Md5, md5),
    HASH(SHA1, Sha1, sha1),
    HASH(SHA224, Sha224, sha224),
    HASH(SHA256, Sha256, sha256),
    HASH(SHA384, Sha384, sha384),
    HASH(SHA512, Sha512, sha512),
    HASH(SHA512_256, Sha512_256, sha512_256),
};

// The name is also part of the name of the vector file, as in rfc-4231-sha256.txt.
const struct {
  std::string name;
  const EVP_MD* oracle;
  decltype(zrtHmacSha256)* hmac;
  decltype(zrtHkdfSha256)* hkdf;
  decltype(zrtPbkdf2Sha256)* pbkdf2;
} kKeyed[] = {
    {"sha256", EVP_sha256(), zrtHmacSha256, zrtHkdfSha256, zrtPbkdf2Sha256},
    {"sha384", EVP_sha384(), zrtHmacSha384, zrtHkdfSha384, zrtPbkdf2Sha384},
    {"sha512", EVP_sha512(), zrtHmacSha512, zrtHkdfSha512, zrtPbkdf2Sha512},
};

TEST_ON_BOTH_PATHS(Hashes);

TEST_P(Hashes, MatchPublishedVectors) {
  for (auto& hash : kHashes) {
    // SHA-224, for example, reads SHA2/SHA224ShortMsg.rsp.
    const std::string file =
        hash.name == "MD5" ? "MD5/rfc-1321.txt"
                           : (hash.name == "SHA1" ? "SHA1/" : "SHA2/") + hash.name + "ShortMsg.rsp";
    for (auto& one : publishedCases("hashes/" + file, "len")) {
      std::string digest(zrtCryptoHashSize(hash.id), 0);
      // The length is in bits. It decides the size instead of msg, because NIST's files write the
      // empty message as one 00 byte.
      ASSERT_TRUE(hash.whole(one["msg"].data(), one.number("len") / 8, digest.data()));
      ASSERT_EQ(toHex(digest), one.at("md")) << hash.name;
    }
  }
}

TEST_P(Hashes, AgreeWithOpenSslHoweverTheDataIsCut) {
  for (size_t round = 0; round < rounds(2000, 1'000'000); round++) {
    // Rounds below 300 use their own number as the length. That crosses the padding edges at 55
    // and 56 bytes for 64-byte blocks, and at 111 and 112 for 128-byte blocks.
    const std::string data = randomBytes(round < 300 ? round : someSize());
    for (auto& hash : kHashes) {
      // The longest digest has 64 bytes, so at least one dash must survive in each string.
      std::string expected(65, '-'), whole = expected, pieces = expected;
      EVP_Digest(data.data(), data.size(), raw(expected), nullptr, hash.oracle, nullptr);
      ASSERT_TRUE(hash.whole(data.data(), data.size(), whole.data()));
      // The + 1 lets the cut fall at the very end, which leaves the second piece empty.
      ASSERT_TRUE(hash.pieces(data, below(data.size() + 1), pieces.data()));
      ASSERT_EQ(whole, expected) << hash.name << " of " << data.size();
      ASSERT_EQ(pieces, expected) << hash.name << " of " << data.size();
    }
  }
}

TEST_P(Hashes, KeyedFormsMatchPublishedVectors) {
  for (auto& hash : kKeyed) {
    for (auto& one : publishedCases("HMAC/rfc-4231-" + hash.name + ".txt", "len")) {
      std::string key = one["key"], data = one["msg"], mac(one["md"].size(), 0);
      ASSERT_TRUE(hash.hmac(key.data(), key.size(), data.data(), data.size(), mac.data()));
      EXPECT_EQ(mac, one["md"]);
    }
  }
  for (auto& one : publishedCases("KDF/rfc-5869-HKDF-SHA256.txt", "count")) {
    std::string salt = one["salt"], material = one["ikm"], info = one["info"],
                key(one.number("l"), 0);
    ASSERT_TRUE(zrtHkdfSha256Extract(salt.data(), salt.size(), material.data(), material.size(),
                                     key.data()));
    EXPECT_EQ(key.substr(0, 32), one["prk"]);
    // The key lies at the start of the output here. That works because expand takes the key into
    // its HMAC state before it writes. The 32 bytes from Extract fit because each of the RFC's
    // cases asks for more than that.
    ASSERT_TRUE(
        zrtHkdfSha256Expand(key.data(), 32, info.data(), info.size(), key.data(), key.size()));
    EXPECT_EQ(key, one["okm"]);
  }
  std::string key(64, 0);  // RFC 7914, section 11.
  // 64 bytes are two blocks of SHA-256, so the second block index is covered as well.
  ASSERT_TRUE(zrtPbkdf2Sha256("Password", 8, "NaCl", 4, 80000, key.data(), key.size()));
  EXPECT_EQ(toHex(key),
            "4ddcd8f60b98be21830cee5ef22701f9641a4418d04c0414aeff08876b34ab56"
            "a1d425a1225833549adb841b51c9b3176a272bdebba1d078478f62b397f33c8d");
}

TEST_P(Hashes, KeyedFormsAgreeWithOpenSsl) {
  for (size_t round = 0; round < rounds(900, 1'000'000); round++) {
    // The remainder picks the hash and the quotient the key's length, so 600 rounds give each hash
    // all lengths from 0 to 199. Those lie on both sides of the block sizes 64 and 128, above
    // which HMAC hashes the key first.
    auto& hash = kKeyed[round % 3];
    std::string key = randomBytes(round / 3 % 200), data = randomBytes(1 + someSize()),
                info = randomBytes(below(80));
    std::string expected(64, '-'), actual = expected;
    HMAC(hash.oracle, key.data(), key.size(), raw(data), data.size(), raw(expected), nullptr);
    ASSERT_TRUE(hash.hmac(key.data(), key.size(), data.data(), data.size(), actual.data()));
    ASSERT_EQ(actual, expected);

    size_t size = 1 + below(200), iterations = 1 + below(3);
    actual = expected = std::string(size + 1, '-');
    PKCS5_PBKDF2_HMAC(key.data(), key.size(), raw(data), data.size(), iterations, hash.oracle, size,
                      raw(expected));
    ASSERT_TRUE(hash.pbkdf2(key.data(), key.size(), data.data(), data.size(), iterations,
                            actual.data(), size));
    ASSERT_EQ(actual, expected);

    // The first three rounds, one for each hash, ask for the most that HKDF can give, 255 * 32 =
    // 8160 bytes with SHA-256.
    if (round < 3) size = 255 * EVP_MD_get_size(hash.oracle);
    actual = expected = std::string(size + 1, '-');
    EVP_PKEY_CTX* context = EVP_PKEY_CTX_new_id(EVP_PKEY_HKDF, nullptr);
    EVP_PKEY_derive_init(context);
    EVP_PKEY_CTX_set_hkdf_md(context, hash.oracle);
    EVP_PKEY_CTX_set1_hkdf_salt(context, raw(key), key.size());
    EVP_PKEY_CTX_set1_hkdf_key(context, raw(data), data.size());
    EVP_PKEY_CTX_add1_hkdf_info(context, raw(info), info.size());
    EVP_PKEY_derive(context, raw(expected), &size);
    EVP_PKEY_CTX_free(context);
    ASSERT_TRUE(hash.hkdf(key.data(), key.size(), data.data(), data.size(), info.data(),
                          info.size(), actual.data(), size));
    ASSERT_EQ(actual, expected);
  }
}

TEST(Hash, RefusesBadStatesAndTooMuchData) {
  uint8 digest[64];
  zsha256 state{};
  EXPECT_FAILS(zrtSha256Update(&state, "a", 1), ZERR_STATE);
  EXPECT_FAILS(zrtSha256Update(nullptr, "a", 1), ZERR_ARGUMENT);
  zrtSha224Init(&state);
  // The state is checked before the digest pointer, so the wrong guard is what gets reported. The
  // next call has the right guard and reports the null.
  EXPECT_FAILS(zrtSha256Final(&state, nullptr), ZERR_STATE);
  EXPECT_FAILS(zrtSha224Final(&state, nullptr), ZERR_ARGUMENT);
  EXPECT_FAILS(zrtSha224Update(&state, nullptr, 1), ZERR_ARGUMENT);
  // The length is still 0, so 63 buffered bytes contradict it.
  state.BufferSize = 63;
  EXPECT_FAILS(zrtSha224Final(&state, digest), ZERR_STATE);
  // This is the longest length allowed, and it is 63 modulo 64, so the BufferSize set above now
  // agrees with it. The state is valid but full: nothing more fits except an empty update.
  state.Size = UINT64_MAX / 8;
  EXPECT_TRUE(zrtSha224Update(&state, "", 0));
  EXPECT_FAILS(zrtSha224Update(&state, "a", 1), ZERR_RANGE, kSizeOverflow);

  zsha512 wide;
  zrtSha512Init(&wide);
  // A length of 2^64 - 1 is 127 modulo 128, so the state is consistent, and one more byte must
  // carry into SizeHigh.
  wide.SizeLow = UINT64_MAX, wide.BufferSize = 127;
  zsha512 full = wide;
  // Both halves together are now 2^125 - 1, the limit for a 128-bit length.
  full.SizeHigh = UINT64_MAX / 8;
  EXPECT_FAILS(zrtSha512Update(&full, "a", 1), ZERR_RANGE, kSizeOverflow);
  EXPECT_TRUE(zrtSha512Update(&wide, "a", 1));
  EXPECT_EQ(wide.SizeHigh, 1u);
}

TEST(Hash, IsChosenByNumber) {
  for (auto& hash : kHashes) {
    std::string digest(64, '-'), expected = digest;
    size_t size = 0;
    // SHA-512/256 and MD5 are numbered after SHA-512 and can't be chosen for signatures.
    if (hash.id > ZCRYPTO_HASH_SHA512) {
      EXPECT_FAILS(zrtCryptoHashDigest(hash.id, bytesView("abc"), digest.data(), &size),
                   ZERR_UNSUPPORTED);
      // The plain call returns false without setting an error. The size is still 0 because the
      // refused call above never wrote it.
      EXPECT_FALSE(zrtCryptoHashBuffer(hash.id, "abc", 3, digest.data()) || zrtGetError() || size);
    } else {
      hash.whole("abc", 3, expected.data());
      EXPECT_TRUE(zrtCryptoHashDigest(hash.id, bytesView("abc"), digest.data(), &size));
      EXPECT_EQ(size, zrtCryptoHashSize(hash.id));
    }
    // After a refusal both strings are still dashes, so this also shows that no digest was
    // written.
    EXPECT_EQ(digest, expected);
  }
  EXPECT_EQ(zrtCryptoHashSize(zcryptohash(0)), 0u);
}

TEST(Hmac, StreamsAndChecksItsState) {
  std::string mac(48, 0), expected = mac;
  zhmacsha384 state;
  zrtHmacSha384(nullptr, 0, "abcd", 4, expected.data());
  EXPECT_TRUE(zrtHmacSha384Init(&state, "", 0) && zrtHmacSha384Update(&state, "ab", 2) &&
              zrtHmacSha384Final(&state, mac.data()) && zrtHmacSha384Update(&state, "cd", 2));
  // A refused Init returns before it touches the state, so the message begun above can still be
  // finished below.
  EXPECT_FAILS(zrtHmacSha384Init(&state, nullptr, 1), ZERR_ARGUMENT);
  EXPECT_TRUE(zrtHmacSha384Final(&state, mac.data()));
  // SHA-384 and SHA-512 share a record, and only the guard tells them apart.
  EXPECT_FAILS(zrtHmacSha512Update(&state, "a", 1), ZERR_STATE);
  // The HMAC's own guard is still right. The outer hash finds the damage in its own check, before
  // the MAC is written.
  state.Outer.Guard = 0;
  EXPECT_FAILS(zrtHmacSha384Final(&state, mac.data()), ZERR_STATE);
  EXPECT_EQ(mac, expected);
}

TEST(KeyDerivation, RefusesBadArgumentsWithoutWriting) {
  std::string output(8161, '-');
  char* out = output.data();
  // Null pointers are fine as long as their sizes are 0.
  EXPECT_TRUE(zrtHkdfSha256Expand(nullptr, 0, nullptr, 0, nullptr, 0));
  // One byte more than 255 * 32.
  EXPECT_FAILS(zrtHkdfSha256Expand("k", 1, "", 0, out, 8161), ZERR_RANGE, kSizeOverflow);
  // The info is the last byte of the output, and a single shared byte is enough to be refused.
  EXPECT_FAILS(zrtHkdfSha256Expand("k", 1, out + 31, 1, out, 32), ZERR_ARGUMENT);
  EXPECT_FAILS(zrtHkdfSha256("s", 1, nullptr, 1, "", 0, out, 32), ZERR_ARGUMENT);
  EXPECT_FAILS(zrtPbkdf2Sha256("p", 1, "s", 1, 0, out, 32), ZERR_ARGUMENT);
  EXPECT_FAILS(zrtPbkdf2Sha256("p", 1, "s", 1, 1, out, 0), ZERR_ARGUMENT);
  EXPECT_FAILS(zrtPbkdf2Sha256(out, 1, "s", 1, 1, out, 32), ZERR_ARGUMENT);
  // The salt's end would wrap around the address space, which is refused as a bad range before its
  // size is compared with the limit.
  EXPECT_FAILS(zrtPbkdf2Sha256("p", 1, out + 32, SIZE_MAX, 1, out, 32), ZERR_ARGUMENT);
  // The largest salt for SHA-256 is 2^61 - 69 bytes, so this is one too many. The range doesn't
  // wrap or touch the output, which leaves the size as the only reason.
  EXPECT_FAILS(zrtPbkdf2Sha256("", 0, out + 32, (1ull << 61) - 68, 1, out, 32), ZERR_RANGE,
               kOutOfBounds);
  // One byte more than 2^32 - 1 blocks, the last number a 32-bit block index can hold.
  EXPECT_FAILS(zrtPbkdf2Sha256("", 0, "", 0, 1, out, 32ull * UINT32_MAX + 1), ZERR_RANGE,
               kOutOfBounds);
  EXPECT_EQ(output, std::string(8161, '-'));
}

TEST(ConstTimeEqual, SeesEveryByte) {
  const std::string left(33, 'a');
  for (size_t at = 0; at < left.size(); at++) {
    std::string right = left;
    right[at] ^= 1 << at % 8;
    // The changed byte sits just past the first `at` bytes, so this comparison must not see it and
    // the next one must.
    EXPECT_TRUE(zrtConstTimeEqual(left.data(), right.data(), at));
    EXPECT_FALSE(zrtConstTimeEqual(left.data(), right.data(), left.size()));
  }
  EXPECT_TRUE(zrtConstTimeEqual(nullptr, nullptr, 0));
  EXPECT_FAILS(zrtConstTimeEqual(nullptr, "a", 1), ZERR_ARGUMENT);
}

}  // namespace
}  // namespace zrt::test
