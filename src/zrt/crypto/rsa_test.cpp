/*
 * Checks the raw RSA operations and both signature schemes against published vectors, against
 * OpenSSL and against damaged keys, inputs and encodings. Key turns each library call into a
 * string, which holds the output on success and the error message on failure, so one comparison
 * covers both outcomes. Many tests build on the raw operations: encrypting a signature uncovers
 * its encoded block, and decrypting a chosen block forges a signature. Keys come from
 * RsaKey::generate or from the vectors, and a key without primes takes the route through the
 * private exponent.
 */
#include "zrt/crypto/key_testing.h"
#include "zrt/crypto/rsa_testing.h"

// After the above, which choose OpenSSL's interface.
#include <openssl/rsa.h>

namespace zrt::test::keys {
namespace {

using std::string;

constexpr auto kSha1 = ZCRYPTO_HASH_SHA1, kSha256 = ZCRYPTO_HASH_SHA256;
constexpr cstr kBadPrivateKey = "the RSA private key or CRT result is invalid";
constexpr cstr kBadPss = "the RSA-PSS signature is invalid";

struct Key : RsaKey {
  // Left implicit, so that generated keys and braced lists of numbers can stand wherever a Key is
  // expected.
  Key(RsaKey key) : RsaKey(key) {}

  string output(auto operation) const {
    // The view points into this key's strings, which stay in place for the length of the call.
    zrsaprivatekey key = view();
    return outputOf(n.size(), [&](uint8* out) { return operation(&key, out); });
  }
  string encrypt(const string& input) const {
    return output([&](auto key, uint8* out) {
      return zrtRsaPublic(&key->Public, raw(input), input.size(), out);
    });
  }
  string decrypt(const string& input) const {
    return output(
        [&](auto key, uint8* out) { return zrtRsaPrivate(key, raw(input), input.size(), out); });
  }
  string signPkcs1(zcryptohash hash, const string& digest) const {
    return output(
        [&](auto key, uint8* out) { return zrtRsaPkcs1Sign(key, hash, raw(digest), out); });
  }
  string signPss(zcryptohash hash, zcryptohash mask, const string& digest) const {
    return output(
        [&](auto key, uint8* out) { return zrtRsaPssSign(key, hash, mask, raw(digest), out); });
  }
  string signPss(zcryptohash hash, zcryptohash mask, const string& digest,
                 const string& salt) const {
    return output([&](auto key, uint8* out) {
      return zrtRsaPssSignSalt(key, hash, mask, raw(salt), salt.size(), raw(digest), out);
    });
  }
  string verifyPkcs1(zcryptohash hash, const string& digest, const string& signature) const {
    zrsapublickey key = view().Public;
    return verdictOf(zrtRsaPkcs1Verify(&key, hash, raw(digest), raw(signature), signature.size()));
  }
  string verifyPss(zcryptohash hash, zcryptohash mask, size_t saltSize, const string& digest,
                   const string& signature) const {
    zrsapublickey key = view().Public;
    return verdictOf(
        zrtRsaPssVerify(&key, hash, mask, saltSize, raw(digest), raw(signature), signature.size()));
  }

  // A big-endian number as long as the modulus: for a 128-byte key, number(2) is 127 zeros and
  // then 02.
  string number(char value) const { return string(n.size() - 1, 0) + value; }
  string randomInput() const {
    string input = randomNumber(n.size());
    // Strings of equal length compare like big-endian numbers, since char_traits orders bytes as
    // unsigned. If the draw is not below the modulus, zeroing its first byte makes it so, because
    // the modulus does not start with zero.
    return input < n ? input : '\0' + input.substr(1);
  }
};

const Key& smallKey() {
  // Made once and shared by the tests, which copy it before they change anything.
  static const Key key = RsaKey::generate({512}, {512});
  return key;
}

// Either prime the larger, and moduli that end at, just after and between the ends of limbs.
std::vector<Key> variousKeys() {
  // Lengths of 513 and 512 bits give a modulus of 1025 bits, whose first byte is 01. That is the
  // case in which a PSS encoding starts at the second byte.
  return {smallKey(), RsaKey::generate({513}, {512}), RsaKey::generate({512}, {514}),
          RsaKey::generate({555}, {556}), RsaKey::generate({512, 512}, {512, 512})};
}

TEST(Rsa, PublishedVectors) {
  for (string name :
       {"SigVer15EMTest.txt", "FIPS_186-2/SigVer15_186-3.rsp", "FIPS_186-2/SigVerPSS_186-3.rsp"}) {
    for (const PublishedCase& it : publishedCases("asymmetric/RSA/" + name, "shaalg")) {
      Key key({fromHex(it.earlier.at("n")), it["e"]});
      Digest digest(it.at("shaalg"), it["msg"]);
      // The file's name decides the scheme. The PSS vectors are checked with any salt size, and
      // with the message's hash for the mask too.
      string verdict = name.find("PSS") == name.npos
                           ? key.verifyPkcs1(digest.hash, digest.value, it["s"])
                           : key.verifyPss(digest.hash, digest.hash, ZRT_RSA_PSS_SALT_ANY,
                                           digest.value, it["s"]);
      // A result that starts with P marks a signature that must pass; with any other, verification
      // has to fail.
      EXPECT_EQ(verdict == "valid", it.at("result")[0] == 'P') << name << " " << it.at("s");
    }
  }
  for (const PublishedCase& it :
       publishedCases("asymmetric/RSA/FIPS_186-2/SigGenPSS_186-2.txt", "shaalg")) {
    // These keys have no primes, so signing works with the private exponent alone. The salt is
    // given, which makes the signature reproducible.
    Key key(
        {fromHex(it.earlier.at("n")), fromHex(it.earlier.at("e")), fromHex(it.earlier.at("d"))});
    // Ends the whole loop at the first modulus above the limit, not just this case.
    if (key.n.size() > rounds(128, 512)) break;
    Digest digest(it.at("shaalg"), it["msg"]);
    EXPECT_EQ(key.signPss(digest.hash, digest.hash, digest.value, it["saltval"]), it["s"]);
  }
}

// OpenSSL supplies the expected power, padded to the modulus's size. Decrypting that power must
// lead back to the input, so a single exponentiation checks both directions.
void expectRawOperationsRight(const Key& key, const string& input) {
  Bignum power(BN_new());
  BN_mod_exp(power.get(), bignum(input).get(), bignum(key.e).get(), bignum(key.n).get(), scratch());
  string expected = bytesOf(power.get(), key.n.size());
  EXPECT_EQ(key.encrypt(input), expected);
  EXPECT_EQ(key.decrypt(expected), input);
}

TEST(Rsa, RawOperationsAgreeWithOpenSsl) {
  for (const Key& key : variousKeys()) {
    // The edges of the input range are 0, 1 and the modulus less one. The prime p is added because
    // it shares a factor with the modulus and so has no inverse.
    string last = key.n, factor = bytesOf(bignum(key.p).get(), key.n.size());
    // The modulus is odd, so its last byte is at least 1 and the decrement needs no borrow.
    last.back()--;
    for (const string& input : {key.number(0), key.number(1), last, factor}) {
      expectRawOperationsRight(key, input);
      expectRawOperationsRight(key.withoutPrimes(), input);
    }
    for (size_t round = rounds(20, 2000); round-- > 0;) {
      expectRawOperationsRight(key, key.randomInput());
    }
  }
}

TEST(Rsa, LargestKey) {
  // Sixteen primes of 256 bits on each side give at most 8192 bits. Each prime is somewhat below
  // its power of two, so the product can come out a byte short, and then the key is made again.
  std::vector<int> bits(16, 256);
  Key key = RsaKey::generate(bits, bits);
  while (key.n.size() < ZRT_RSA_MAX_MODULUS_SIZE) key = RsaKey::generate(bits, bits);
  expectRawOperationsRight(key, key.randomInput());
  expectRawOperationsRight(key.withoutPrimes(), key.randomInput());
}

TEST(Rsa, DrawsAgainWhenTheBlindingFactorSharesAFactorWithTheModulus) {
  Key key = RsaKey::generate({2, 510}, {512});  // A multiple of 3.
  // About a third of random factors are multiples of 3. The chance that 40 rounds meet none is
  // (2/3)^40, roughly one in ten million.
  for (int i = 0; i < 40; i++) expectRawOperationsRight(key, key.randomInput());
}

TEST(Rsa, SignaturesAgreeWithOpenSsl) {
  // Indexed by the value of zcryptohash, where SHA-1 to SHA-512 are 1 to 5. Entry 0 only fills the
  // gap.
  const EVP_MD* hashes[] = {nullptr,      EVP_sha1(),   EVP_sha224(),
                            EVP_sha256(), EVP_sha384(), EVP_sha512()};
  for (const Key& key : variousKeys()) {
    Handle<RSA, RSA_free> peer(RSA_new());
    // RSA_set0_key takes ownership of the numbers, hence the release() calls.
    RSA_set0_key(peer.get(), bignum(key.n).release(), bignum(key.e).release(),
                 bignum(key.d).release());
    for (size_t round = rounds(15, 2000); round-- > 0;) {
      // The signature hash takes turns, so five rounds cover them all, while the mask hash is
      // drawn independently.
      auto hash = zcryptohash(1 + round % 5), mask = zcryptohash(1 + zrtRandBelow(5));
      // `expected` and `block` start as copies of the modulus only to have its size; OpenSSL
      // overwrites them.
      string digest = randomNumber(zrtCryptoHashSize(hash)), expected = key.n, block = key.n;
      unsigned size;
      RSA_sign(EVP_MD_get_type(hashes[hash]), raw(digest), digest.size(), raw(expected), &size,
               peer.get());
      ASSERT_EQ(key.signPkcs1(hash, digest), expected);
      ASSERT_EQ(key.verifyPkcs1(hash, digest, expected), "valid");

      // Up to 62 bytes, the most that SHA-512 leaves room for in the smallest keys here.
      string salt = randomNumber(zrtRandBelow(63));
      // Salted signatures are checked one direction at a time. Here OpenSSL judges the block
      // uncovered from our signature; below, it encodes a block that we turn into a signature and
      // verify.
      ASSERT_EQ(RSA_verify_PKCS1_PSS_mgf1(peer.get(), raw(digest), hashes[hash], hashes[mask],
                                          raw(key.encrypt(key.signPss(hash, mask, digest, salt))),
                                          salt.size()),
                1);
      RSA_padding_add_PKCS1_PSS_mgf1(peer.get(), raw(block), raw(digest), hashes[hash],
                                     hashes[mask], salt.size());
      ASSERT_EQ(key.verifyPss(hash, mask, salt.size(), digest, key.decrypt(block)), "valid");
    }
  }
}

TEST(Rsa, RefusesBadPublicKeys) {
  const string &n = smallKey().n, &e = smallKey().e, digest(32, 'x');
  // In order: a modulus of 127 bytes, one of 1025, one with a leading zero and an even one. Then
  // exponents that are empty, 1, 1 behind a zero, the even 258, and 3 written in 129 bytes, one
  // more than the modulus has.
  RsaKey cases[] = {{n.substr(0, 126) + '\1', e},
                    {string(1025, '\xff'), e},
                    {'\0' + n, e},
                    {n + '\2', e},
                    {n, ""},
                    {n, "\1"},
                    {n, string("\0\1", 2)},
                    {n, "\1\2"},
                    {n, string(128, 0) + '\3'}};
  for (Key key : cases) {
    string input(key.n.size(), 0);
    EXPECT_EQ(key.encrypt(input), "the RSA modulus or exponent is invalid");
    expectCryptoError(ZERR_VALUE, ZCRYPTO_ERROR_KEY, "crypto.rsa.public");
    EXPECT_EQ(key.signPkcs1(kSha256, digest), "the RSA PKCS#1 signing arguments are invalid");
    EXPECT_EQ(key.signPss(kSha256, kSha256, digest), "the RSA-PSS signing arguments are invalid");
    // Verification compares lengths before it looks at the key, so the modulus of 1025 bytes is
    // refused for its length.
    EXPECT_EQ(key.verifyPss(kSha256, kSha256, 0, digest, input),
              input.size() > 1024 ? "the RSA-PSS signature length is invalid"
                                  : "the RSA public key is invalid");
  }
  // A leading zero in the exponent is accepted as long as it fits the modulus: 2 to the power of 3
  // is 8.
  EXPECT_EQ(Key({n, string("\0\3", 2)}).encrypt(smallKey().number(2)), smallKey().number(8));
}

TEST(Rsa, RefusesBadPrivateKeys) {
  // Each entry spoils one thing in a copy of a good key. Some break a size or range, such as a
  // doubled p or a coefficient not below p. Others keep the form and only make the value wrong,
  // such as a flipped bit in the middle of dp.
  void (*damages[])(Key&) = {[](Key& key) { key.dq = ""; },
                             [](Key& key) { key.q = key.p; },
                             [](Key& key) { key.p = string(3, 0); },
                             [](Key& key) { key.p += key.p; },
                             [](Key& key) { key.p[9] ^= 1; },
                             [](Key& key) { key.coefficient = key.p; },
                             [](Key& key) { key.coefficient[9] ^= 1; },
                             [](Key& key) { key.dp.back() ^= 1; },
                             [](Key& key) { key.dp[9] ^= 1; },
                             [](Key& key) { key.dq = key.d; },  // Right, but too long.
                             [](Key& key) { key.dq.insert(0, 514 - key.dq.size(), 0); },
                             [](Key& key) {
                               // Leaves no private part at all.
                               key = RsaKey{key.n, key.e};
                             },
                             [](Key& key) {
                               // Puts a wrong private exponent where no primes are given, so the
                               // exponent alone has to be found wrong.
                               key = RsaKey{key.n, key.e, key.dp};
                             },
                             [](Key& key) {
                               // The right exponent, but the zeros in front make it longer than
                               // the modulus.
                               key = RsaKey{key.n, key.e, string(128, 0) + key.d};
                             }};
  // Taken by reference, because the trace computes the entry's index from its address.
  for (auto& damage : damages) {
    SCOPED_TRACE(&damage - damages);
    Key key = smallKey();
    damage(key);
    EXPECT_EQ(key.decrypt(key.number(2)), kBadPrivateKey);
    expectCryptoError(ZERR_VALUE, ZCRYPTO_ERROR_KEY, "crypto.rsa.private");
    EXPECT_EQ(key.signPkcs1(kSha1, key.n), "the RSA PKCS#1 private key is invalid");
    EXPECT_EQ(key.signPss(kSha1, kSha1, key.n), "the RSA-PSS private key or encoding is invalid");
  }
  zrsaprivatekey view = smallKey().view();
  // A private exponent of size zero is refused even though the primes are present and its pointer
  // is not null.
  view.PrivateExponentSize = 0;
  string buffer = smallKey().number(2);
  EXPECT_FAILS(zrtRsaPrivate(&view, raw(buffer), 128, raw(buffer)), ZERR_VALUE, kBadPrivateKey);
}

TEST(Rsa, AcceptsLeadingZerosAndIgnoresDBesideThePrimes) {
  Key key = smallKey();
  for (string* value : {&key.p, &key.q, &key.dp, &key.dq, &key.coefficient})
    value->insert(0, 513 - value->size(), 0);
  // A wrong exponent that would spoil the result if it were used. With the primes present it has
  // no effect.
  key.d = "\2";
  zrsaprivatekey view = key.view();
  // Both operations run in place, so this also covers input and output that overlap. The second
  // undoes the first and brings back 2.
  string buffer = key.number(2);
  EXPECT_TRUE(zrtRsaPrivate(&view, raw(buffer), 128, raw(buffer)));
  EXPECT_TRUE(zrtRsaPublic(&view.Public, raw(buffer), 128, raw(buffer)));
  EXPECT_EQ(buffer, key.number(2));
}

TEST(Rsa, RefusesBadInputs) {
  const Key& key = smallKey();
  string digest(64, 'x'), shorter(127, 0);
  // The modulus itself is the smallest number that is out of range.
  EXPECT_EQ(key.encrypt(key.n), "the RSA input or output is invalid");
  EXPECT_EQ(key.encrypt(shorter), "the RSA input or output is invalid");
  EXPECT_EQ(key.decrypt(key.n), "the RSA private input or output is invalid");
  EXPECT_EQ(key.decrypt(shorter), kBadPrivateKey);
  EXPECT_EQ(key.verifyPkcs1(ZCRYPTO_HASH_MD5, digest, key.n),
            "the RSA PKCS#1 arguments are invalid");
  EXPECT_EQ(key.verifyPkcs1(kSha1, digest, shorter), "the RSA PKCS#1 signature length is invalid");
  EXPECT_EQ(key.verifyPkcs1(kSha1, digest, key.n),
            "the RSA PKCS#1 signature representative is invalid");
  expectCryptoError(ZERR_PROTOCOL, ZCRYPTO_ERROR_SIGNATURE, "crypto.rsa.pkcs1.verify");
  EXPECT_EQ(key.verifyPss(kSha1, zcryptohash(0), 0, digest, key.n),
            "the RSA-PSS arguments are invalid");
  EXPECT_EQ(key.verifyPss(kSha1, kSha1, 0, digest, key.n),
            "the RSA-PSS signature representative is invalid");
  expectCryptoError(ZERR_PROTOCOL, ZCRYPTO_ERROR_SIGNATURE, "crypto.rsa.pss.verify");
  // MD5 has a size, so it passes the argument check and fails only when the mask is computed. The
  // report is therefore a bad signature, not bad arguments.
  EXPECT_EQ(key.verifyPss(kSha1, ZCRYPTO_HASH_MD5, 20, digest, key.signPss(kSha1, kSha1, digest)),
            kBadPss);
  EXPECT_EQ(key.signPss(kSha1, ZCRYPTO_HASH_MD5, digest),
            "the RSA-PSS private key or encoding is invalid");
  // 62 and 63 bytes lie on either side of the salt limit for this key and SHA-512.
  EXPECT_EQ(key.signPss(ZCRYPTO_HASH_SHA512, kSha1, digest, string(62, 's')).size(), 128);
  EXPECT_EQ(key.signPss(ZCRYPTO_HASH_SHA512, kSha1, digest, string(63, 's')),
            "the RSA modulus is too short for the requested PSS salt");
  expectCryptoError(ZERR_PROTOCOL, ZCRYPTO_ERROR_SIGNATURE, "crypto.rsa.pss.sign");
}

TEST(Rsa, PssSaltSizeMustMatchAndCannotWrap) {
  const Key& key = smallKey();
  string digest(32, 'x'), signature = key.signPss(kSha256, kSha1, digest);
  // Signing the same digest twice gives different results, as the salt is drawn anew.
  EXPECT_NE(signature, key.signPss(kSha256, kSha1, digest));
  for (size_t size : {32ul, ZRT_RSA_PSS_SALT_ANY})
    EXPECT_EQ(key.verifyPss(kSha256, kSha1, size, digest, signature), "valid");
  // The signature holds a salt of 32 bytes. The value 32 + 2^32 would match if cut to 32 bits, and
  // the last two would wrap to 0 in a sum with 34 or 2.
  for (size_t size : {0ul, 31ul, 33ul, 95ul, 32 + (1ul << 32), SIZE_MAX - 33, SIZE_MAX - 1}) {
    EXPECT_EQ(key.verifyPss(kSha256, kSha1, size, digest, signature), kBadPss) << size;
  }
}

TEST(Rsa, EveryByteOfAnEncodingCounts) {
  for (const Key& key : {smallKey(), Key(RsaKey::generate({513}, {512}))}) {
    string digest(32, 'x'), pkcs1 = key.encrypt(key.signPkcs1(kSha256, digest)), pss;
    // The highest bit of the modulus lies just above the PSS encoding. Flipping it in byte 0 tests
    // the check of the bits outside the encoding, which the mask would otherwise clear.
    uint8 topBit = std::bit_floor(uint8(key.n[0]));
    // With the modulus's top bit, which is no part of the encoding, it must still be below it.
    do {
      pss = key.encrypt(key.signPss(kSha256, kSha256, digest));
    } while (char(pss[0] | topBit) + pss.substr(1) >= key.n);
    for (size_t i = 0; i < key.n.size(); i++) {
      auto forge = [&](string block) {
        // Flips one bit in byte i, a different one from byte to byte: for i = 10 it is bit 2, the
        // value 4. Decrypting the result gives a signature that recovers to exactly this altered
        // block.
        block[i] ^= i == 0 ? topBit : 1 << i % 8;
        return key.decrypt(block);
      };
      EXPECT_EQ(key.verifyPkcs1(kSha256, digest, forge(pkcs1)),
                "the RSA PKCS#1 signature is invalid")
          << i;
      EXPECT_EQ(key.verifyPss(kSha256, kSha256, ZRT_RSA_PSS_SALT_ANY, digest, forge(pss)), kBadPss)
          << i;
    }
  }
}

}  // namespace
}  // namespace zrt::test::keys
