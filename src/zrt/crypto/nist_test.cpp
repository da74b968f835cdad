/*
 * Checks the keys, points and ECDSA signatures of P-256 and P-384 through their public functions,
 * and the DER form of signatures on its own. The tests of the Nist fixture run once for each row
 * of kCurves. Its helpers return the output bytes or the message of the error, so that results and
 * refusals are both compared as strings. The expected values come from published vectors, from
 * OpenSSL, or from cases built so that the answer follows from the algebra.
 */
#include "zrt/crypto/key_testing.h"

// After the above, which chooses OpenSSL's interface.
#include <openssl/ec.h>
#include <openssl/obj_mac.h>

#include <algorithm>

namespace zrt::test::keys {
namespace {

using std::string;

struct Curve {
  // The prefix begins the operation names that errors carry, and the heading selects this curve's
  // section of the key agreement vectors.
  string name, prefix, agreementHeading;
  int id;
  size_t size;
  decltype(&zrtP256Valid) valid;
  // These three share one signature, so exchanging two of them in kCurves would still compile.
  decltype(&zrtP256Multiply) multiply, add, shared;
  decltype(&zrtP256Public) publicKey;
  decltype(&zrtP256KeyPair) keyPair;
  decltype(&zrtEcdsaP256Sign) sign;
  decltype(&zrtEcdsaP256SignDer) signDer;
  decltype(&zrtEcdsaP256Verify) verify;
  decltype(&zrtEcdsaP256VerifyDer) verifyDer;
};

const Curve kCurves[] = {
    {"P-256", "p256", "[EC - SHA256]", NID_X9_62_prime256v1, 32, zrtP256Valid, zrtP256Multiply,
     zrtP256Add, zrtP256Shared, zrtP256Public, zrtP256KeyPair, zrtEcdsaP256Sign,
     zrtEcdsaP256SignDer, zrtEcdsaP256Verify, zrtEcdsaP256VerifyDer},
    {"P-384", "p384", "[ED - SHA384]", NID_secp384r1, 48, zrtP384Valid, zrtP384Multiply, zrtP384Add,
     zrtP384Shared, zrtP384Public, zrtP384KeyPair, zrtEcdsaP384Sign, zrtEcdsaP384SignDer,
     zrtEcdsaP384Verify, zrtEcdsaP384VerifyDer}};

class Nist : public testing::TestWithParam<size_t> {
 protected:
  using Point = Handle<EC_POINT, EC_POINT_free>;

  // Big-endian, so the value is the last byte, unlike the little-endian numbers of X25519 and
  // X448.
  string number(unsigned char value) { return string(size - 1, 0) + char(value); }
  // The order minus the scalar. For a scalar of zero this would be the order itself, which is no
  // valid scalar.
  string negated(const string& scalar) {
    Bignum result(BN_new());
    BN_sub(result.get(), bignum(order).get(), bignum(scalar).get());
    return bytesOf(result.get(), size);
  }
  string randomScalar() {
    string scalar = randomNumber(size);
    // Strings of equal length compare by unsigned bytes, which for big-endian numbers is the order
    // of their values. A draw out of range is repeated.
    return scalar < order && scalar > number(0) ? scalar : randomScalar();
  }

  string publicKey(const string& key) {
    return outputOf(pointSize, [&](uint8* out) { return curve.publicKey(raw(key), out); });
  }
  string multiply(const string& scalar, const string& point) {
    return outputOf(pointSize,
                    [&](uint8* out) { return curve.multiply(raw(scalar), raw(point), out); });
  }
  string add(const string& left, const string& right) {
    return outputOf(pointSize, [&](uint8* out) { return curve.add(raw(left), raw(right), out); });
  }
  string shared(const string& key, const string& peer) {
    return outputOf(size, [&](uint8* out) { return curve.shared(raw(key), raw(peer), out); });
  }
  string sign(const Digest& digest, const string& key) {
    return outputOf(2 * size, [&](uint8* out) {
      return curve.sign(digest.hash, raw(digest.value), raw(key), out);
    });
  }
  // Gives "valid" or the message of the error, so a test can tell a wrong signature from a
  // malformed one.
  string verify(const string& digest, const string& signature, const string& key) {
    return verdictOf(curve.verify(raw(digest), digest.size(), raw(signature), raw(key)));
  }

  // OpenSSL's a G + b P.
  string combination(const string& a, const string& b, const string& encoded) {
    Point point(EC_POINT_new(group.get())), sum(EC_POINT_new(group.get()));
    EC_POINT_oct2point(group.get(), point.get(), raw(encoded), pointSize, scratch());
    EC_POINT_mul(group.get(), sum.get(), bignum(a).get(), point.get(), bignum(b).get(), scratch());
    string result(pointSize, 0);
    EC_POINT_point2oct(group.get(), sum.get(), POINT_CONVERSION_UNCOMPRESSED, raw(result),
                       pointSize, scratch());
    return result;
  }

  const Curve& curve = kCurves[GetParam()];
  const size_t size = curve.size, pointSize = 1 + 2 * size;
  Handle<EC_GROUP, EC_GROUP_free> group{EC_GROUP_new_by_curve_name(curve.id)};
  const string order = bytesOf(EC_GROUP_get0_order(group.get()));
  // Computed by the code under test as 1 G. It needs `curve` and `pointSize`, so it must be
  // declared after them.
  const string generator = publicKey(number(1));
};

INSTANTIATE_TEST_SUITE_P(Curves, Nist, testing::Values(0, 1));

TEST_P(Nist, PublishedVectors) {
  int count = 0;
  auto point = [](const PublishedCase& it, const string& name) {
    return "\4" + it[name + "x"] + it[name + "y"];
  };
  for (const PublishedCase& it : publishedCases("asymmetric/ECDSA/FIPS_186-3/SigVer.rsp", "msg")) {
    if (!it.heading.starts_with("[" + curve.name)) continue;
    // The six characters "[P-256" or "[P-384" are cut off, and the rest of the heading names the
    // hash.
    string verdict =
        verify(Digest(it.heading.substr(6), it["msg"]).value, it["r"] + it["s"], point(it, "q"));
    // Vectors marked as failing count too: the verdict must agree with the file in both
    // directions.
    EXPECT_EQ(verdict == "valid", it.at("result")[0] == 'P') << it.at("r");
    count++;
  }
  for (const PublishedCase& it : publishedCases(
           "asymmetric/ECDH/KASValidityTest_ECCStaticUnified_NOKC_ZZOnly_init.fax", "count")) {
    if (it.heading != curve.agreementHeading) continue;
    // Both the listed public key and the secret must match. A refused peer yields an error
    // message, which cannot equal z, and so counts as a failure as the file expects.
    bool right = publicKey(it["dsiut"]) == point(it, "qsiut") &&
                 shared(it["dsiut"], point(it, "qscavs")) == it["z"];
    EXPECT_EQ(right, it.at("result")[0] == 'P') << it.at("count");
    count++;
  }
  // Without the count, a heading that no longer matched would skip its vectors and the test would
  // still pass.
  EXPECT_EQ(count, 75 + 30);
}

TEST_P(Nist, DeterministicSignaturesOfRfc6979) {
  // One private key for each curve, in the order of kCurves.
  const char* keys[] = {"c9afa9d845ba75166b5c215767b1d6934e50c3db36e89b127b8a622b120f6721",
                        "6b9d3dad2e1b8c1c05b19875b6659f4de23c3b667bf297ba9aa47740787137d896d5724e4c"
                        "70a825f872c9ea60d2edf5"};
  struct {
    const char *hash, *message, *r, *s;
  } cases[] = {{"256", "sample", "efd48b2aacb6a8fd1140dd9cd45e81d69d2c877b56aaf991c34d0ea84eaf3716",
                "f7cb1c942d657c41d436c7a1b6e29f65f3e900dbb9aff4064dc4ab2f843acda8"},
               {"384", "sample", "0eafea039b20e9b42309fb1d89e213057cbf973dc0cfc8f129edddc800ef7719",
                "4861f0491e6998b9455193e34e7b0d284ddd7149a74b95b9261f13abde940954"},
               {"512", "sample", "8496a60b5e9b47c825488827e0495b0e3fa109ec4568fd3f8d1097678eb97f00",
                "2362ab1adbe2b8adf9cb9edab740ea6049c028114f2460f96554f61fae3302fe"},
               // Not the RFC's: the first nonce for this message is beyond the order.
               {"256", "wv[vnX", "efd9073b652e76da1b5a019c0e4a2e3fa529b035a6abb91ef67f0ed7a1f21234",
                "3db4706c9d9f4a4fe13bb5e08ef0fab53a57dbab2061c83a35fa411c68d2ba33"},
               {"256", "sample",
                "21b13d1e013c7fa1392d03c5f99af8b30c570c6f98d4ea8e354b63a21d3daa33bde1e888e63355d92f"
                "a2b3c36d8fb2cd",
                "f3aa443fb107745bf4bd77cb3891674632068a10ca67e3d45db2266fa7d1feebefdc63eccd1ac42ec0"
                "cb8668a4fa0ab0"},
               {"384", "sample",
                "94edbb92a5ecb8aad4736e56c691916b3f88140666ce9fa73d64c4ea95ad133c81a648152e44acf96e"
                "36dd1e80fabe46",
                "99ef4aeb15f178cea1fe40db2603138f130e740a19624526203b6351d0a3a94fa329c145786e679e7b"
                "82c71a38628ac8"}};
  for (auto& it : cases) {
    string r = fromHex(it.r), s = fromHex(it.s);
    // The table mixes both curves, and the length of r, 32 or 48 bytes, tells to which one a row
    // belongs.
    if (r.size() != size) continue;
    // The signer is expected to return the smaller of s and the order minus s, while the table may
    // hold either. In the first row s begins with f7cb1c94, above half the order, so the expected
    // value begins with 0834e36a.
    EXPECT_EQ(toHex(sign(Digest(it.hash, it.message), fromHex(keys[GetParam()]))),
              toHex(r + std::min(s, negated(s))));
  }
}

TEST_P(Nist, PointsAgreeWithOpenSsl) {
  for (size_t round = rounds(60, 10'000); round-- > 0;) {
    string a = randomScalar(), b(size, 0), peer(pointSize, 0);
    ASSERT_TRUE(curve.keyPair(raw(b), raw(peer)));
    SCOPED_TRACE(toHex(a) + " " + toHex(b));
    // OpenSSL derives the public key again from the drawn private key b.
    ASSERT_EQ(peer, combination(b, "", generator));
    // The sum a G + b G is compared with OpenSSL's a G + 1 peer.
    ASSERT_EQ(add(publicKey(a), peer), combination(a, "\1", peer));
    string product = combination("", a, peer);
    // The secret is the x-coordinate, so the comparison skips the leading form byte and stops
    // before y.
    ASSERT_EQ(shared(a, peer), product.substr(1, size));
    // The product overwrites the very point it is computed from.
    ASSERT_TRUE(curve.multiply(raw(a), raw(peer), raw(peer)));
    ASSERT_EQ(peer, product);
  }
}

TEST_P(Nist, SignaturesAgreeWithOpenSsl) {
  Handle<EC_KEY, EC_KEY_free> peer(EC_KEY_new_by_curve_name(curve.id));
  for (size_t round = rounds(60, 10'000); round-- > 0;) {
    // Each round goes both ways with one key: OpenSSL verifies our signature, then we verify one
    // of OpenSSL's.
    string key = randomScalar(), point = publicKey(key);
    EC_KEY_oct2priv(peer.get(), raw(key), size);
    EC_KEY_oct2key(peer.get(), raw(point), pointSize, scratch());
    // Takes the three hashes from SHA-256 on in turn, which relies on their enumerators being
    // consecutive.
    auto hash = zcryptohash(ZCRYPTO_HASH_SHA256 + round % 3);
    string digest = randomNumber(zrtCryptoHashSize(hash));
    // Sized for P-384, whose signatures are the longer, so it serves both curves.
    uint8 der[ZRT_ECDSA_P384_DER_MAX_SIZE];
    size_t ourSize;
    ASSERT_TRUE(curve.signDer(hash, raw(digest), raw(key), der, sizeof der, &ourSize));
    ASSERT_EQ(ECDSA_verify(0, raw(digest), digest.size(), der, ourSize, peer.get()), 1);

    // Digests no longer than the scalar are used in full. A longer one would be cut, and a bit
    // flipped in the lost part would not make the signature below fail.
    digest = round % 10 ? randomNumber(1 + zrtRandBelow(size)) : order;  // The order counts as 0.
    unsigned theirSize;
    ECDSA_sign(0, raw(digest), digest.size(), der, &theirSize, peer.get());
    ASSERT_TRUE(curve.verifyDer(raw(digest), digest.size(), der, theirSize, raw(point)));
    ASSERT_FALSE(curve.verifyDer(raw(flipBit(digest)), digest.size(), der, theirSize, raw(point)));
  }
}

TEST_P(Nist, EqualAndOppositePoints) {
  string opposite = publicKey(negated(number(1)));
  // The order minus 1 is the largest valid scalar, and it must give the generator's opposite.
  EXPECT_EQ(multiply(negated(number(1)), generator), opposite);
  EXPECT_EQ(multiply(number(1), opposite), opposite);
  // Equal operands are where the plain chord formula would divide by zero.
  EXPECT_EQ(add(generator, generator), combination("\2", "", generator));
  EXPECT_EQ(add(generator, opposite),
            "the points are invalid or their sum is the point at infinity");
  expectCryptoError(ZERR_PROTOCOL, ZCRYPTO_ERROR_KEY, curve.prefix + "-add");

  // With the key G, s = 1 and the digest r or -r, verification adds r G to itself or its opposite.
  string r = generator.substr(1, size);
  // The digest contributes -r G and the key r G, so the sum is the identity. It has no x to
  // compare, and the signature must fail without a crash.
  EXPECT_EQ(verify(negated(r), r + number(1), generator),
            "the ECDSA signature verification failed");
  // With s = 2 r, the digest r and the key G, both factors are r / 2 r, one half modulo the order.
  // The sum adds half of G to itself, which gives G, and its x is r again.
  Bignum twiceR = bignum(r);
  BN_mod_lshift1(twiceR.get(), twiceR.get(), bignum(order).get(), scratch());
  EXPECT_EQ(verify(r, r + bytesOf(twiceR.get(), size), generator), "valid");
}

// No random signature comes near this. With the digest 0 and s = r, the sum is the key itself.
TEST_P(Nist, VerificationReducesAnXBeyondTheOrder) {
  Point point(EC_POINT_new(group.get()));
  Bignum x = bignum(order);
  string r, key(pointSize, 0);
  // Tries x = order + 1, order + 2 and so on until one belongs to a point. These x lie below the
  // prime but above the order, so the matching r is just the excess, which must fit the single
  // byte that number() writes.
  for (int excess = 1; r.empty(); excess++) {
    BN_add_word(x.get(), 1);
    if (EC_POINT_set_compressed_coordinates(group.get(), point.get(), x.get(), 0, scratch())) {
      r = number(excess);
    }
  }
  EC_POINT_point2oct(group.get(), point.get(), POINT_CONVERSION_UNCOMPRESSED, raw(key), pointSize,
                     scratch());
  EXPECT_EQ(verify(number(0), r + r, key), "valid");
  // The unreduced x names the same residue, but r itself must be below the order.
  EXPECT_EQ(verify(number(0), bytesOf(x.get()) + r, key),
            "the ECDSA signature or public key is invalid");
}

TEST_P(Nist, RefusesBadScalars) {
  Digest digest("256", "");
  string signature = sign(digest, number(1));
  // Both ends of the valid range from outside, and the largest value that fits the bytes.
  for (const string& bad : {number(0), order, string(size, '\xff')}) {
    EXPECT_EQ(publicKey(bad), "the private scalar is invalid");
    expectCryptoError(ZERR_PROTOCOL, ZCRYPTO_ERROR_KEY, curve.prefix + "-public");
    EXPECT_EQ(multiply(bad, generator), "the private scalar or public point is invalid");
    expectCryptoError(ZERR_PROTOCOL, ZCRYPTO_ERROR_KEY, curve.prefix + "-multiply");
    EXPECT_EQ(shared(bad, generator), "the private key or peer public key is invalid");
    expectCryptoError(ZERR_PROTOCOL, ZCRYPTO_ERROR_KEY_AGREEMENT, curve.prefix + "-shared");
    EXPECT_EQ(sign(digest, bad), "the ECDSA private key is invalid");
    expectCryptoError(ZERR_PROTOCOL, ZCRYPTO_ERROR_KEY, "ecdsa-" + curve.prefix + "-sign");
    // The bad value takes the place of r first and of s second, while the other half stays valid.
    for (const string& forged : {bad + signature.substr(size), signature.substr(0, size) + bad}) {
      EXPECT_EQ(verify(digest.value, forged, generator),
                "the ECDSA signature or public key is invalid");
      expectCryptoError(ZERR_PROTOCOL, ZCRYPTO_ERROR_SIGNATURE,
                        "ecdsa-" + curve.prefix + "-verify");
    }
  }
}

TEST_P(Nist, RefusesBadPoints) {
  // Both curves have a point with x = 0, so x = p would satisfy the equation too.
  Bignum y(BN_new()), prime(BN_new());
  // The last number returned is the curve's b. At x = 0 the equation is y^2 = b, so its square
  // root completes a valid point.
  EC_GROUP_get_curve(group.get(), prime.get(), nullptr, y.get(), scratch());
  BN_mod_sqrt(y.get(), y.get(), prime.get(), scratch());
  EXPECT_TRUE(curve.valid(raw("\4" + number(0) + bytesOf(y.get(), size))));
  // The first point has the right y but writes x as the prime instead of 0, so only the range
  // check can refuse it. The second is (0, 0), which is off the curve because b is not zero.
  std::vector<string> points = {"\4" + bytesOf(prime.get()) + bytesOf(y.get(), size),
                                "\4" + number(0) + number(0), "\4" + flipBit(generator.substr(1))};
  // Correct coordinates behind other form bytes, among them those of compressed and hybrid points,
  // since only 4 is accepted.
  for (char form : {0, 2, 3, 6, 7}) points.push_back(form + generator.substr(1));

  for (const string& bad : points) {
    zrtClearError();
    // The error is cleared first, because the check must return false without setting one.
    EXPECT_FALSE(curve.valid(raw(bad)) || zrtGetError());
    EXPECT_EQ(multiply(number(1), bad), "the private scalar or public point is invalid");
    EXPECT_EQ(shared(number(1), bad), "the private key or peer public key is invalid");
    EXPECT_EQ(add(generator, bad), "the points are invalid or their sum is the point at infinity");
    EXPECT_EQ(verify("x", number(1) + number(1), bad),
              "the ECDSA signature or public key is invalid");
  }
}

TEST_P(Nist, RefusesBadArguments) {
  uint8 buffer[200] = {1};
  EXPECT_FAILS(curve.valid(nullptr), ZERR_ARGUMENT);
  EXPECT_FAILS(curve.shared(buffer, nullptr, buffer), ZERR_ARGUMENT);
  // The public key would start on the last byte of the private key.
  EXPECT_FAILS(curve.keyPair(buffer, buffer + size - 1), ZERR_ARGUMENT);
  EXPECT_FAILS(curve.verify(buffer, 0, buffer, buffer), ZERR_ARGUMENT);
  EXPECT_FAILS(curve.sign(zcryptohash(0), buffer, buffer, buffer), ZERR_ARGUMENT);
  // SHA-1 is a known hash that signing does not support, so its error differs from that of the
  // invalid value above.
  EXPECT_FAILS(curve.sign(ZCRYPTO_HASH_SHA1, buffer, buffer, buffer), ZERR_UNSUPPORTED);
  EXPECT_FAILS(curve.signDer(ZCRYPTO_HASH_SHA256, buffer, buffer, buffer, 200, nullptr),
               ZERR_ARGUMENT);
  // Only the first byte began as nonzero, so 199 zeros show that the refused calls wrote nothing
  // into the buffer.
  EXPECT_EQ(std::count(buffer, buffer + 200, 0), 199);
}

string decodeDer(const string& der, size_t scalarSize) {
  // Holds just the bytes of the signature, so a read past its end leaves the vector's contents,
  // where a memory checker can notice it.
  std::vector<uint8> exact(der.begin(), der.end());
  return outputOf(2 * scalarSize, [&](uint8* out) {
    return zrtEcdsaDerDecode(exact.data(), exact.size(), out, scalarSize);
  });
}

TEST(EcdsaDer, EncodesTheShortestForm) {
  string large(132, 'f');
  // The first row keeps one byte for zero. In the second, 0080 keeps its leading zero, as 80 alone
  // would be negative, while 7fff needs none. In the third, each 66-byte number gains a zero and
  // takes 67 bytes, 0x43, so the body has 2 (2 + 67) = 138 bytes, 0x8a, and needs the long length
  // form 81 8a.
  std::pair<string, string> cases[] = {{"00000001", "3006020100020101"},
                                       {"00807fff", "30080202008002027fff"},
                                       {large + large, "30818a024300" + large + "024300" + large}};
  for (auto& [rawHex, derHex] : cases) {
    string signature = fromHex(rawHex), der = fromHex(derHex);
    size_t scalarSize = signature.size() / 2, size = 0;
    auto encode = [&](uint8* out, size_t capacity) {
      // The size is reset for each call, so a value left by the previous one cannot pass for an
      // answer.
      return zrtEcdsaDerEncode(raw(signature), scalarSize, out, capacity, &(size = 0));
    };
    // A null output with no capacity is a query: it succeeds and reports the size needed.
    EXPECT_TRUE(encode(nullptr, 0) && size == der.size());
    // One byte too few must fail, yet still report the full size.
    outputOf(der.size() - 1, [&](uint8* out) { return encode(out, der.size() - 1); });
    EXPECT_ERROR(ZERR_RANGE, "index or range is out of bounds");
    EXPECT_EQ(size, der.size());
    EXPECT_EQ(outputOf(der.size(), [&](uint8* out) { return encode(out, der.size()); }), der);
    EXPECT_EQ(decodeDer(der, scalarSize), signature);
  }
  size_t words[20] = {}, size;
  // The cases in turn: a scalar longer than the 66 bytes used above, a capacity without a buffer,
  // a size variable inside the signature's 16 bytes, and one inside the output.
  EXPECT_FAILS(zrtEcdsaDerEncode(words, 67, nullptr, 0, &size), ZERR_ARGUMENT);
  EXPECT_FAILS(zrtEcdsaDerEncode(words, 8, nullptr, 1, &size), ZERR_ARGUMENT);
  EXPECT_FAILS(zrtEcdsaDerEncode(words, 8, nullptr, 0, &words[1]), ZERR_ARGUMENT);
  EXPECT_FAILS(zrtEcdsaDerEncode(words, 8, &words[2], 64, &words[2]), ZERR_ARGUMENT);
}

TEST(EcdsaDer, RefusesAllOtherForms) {
  for (const char* hex :
       {"30", "3081", "3000", "3003020101", "3106020101020101", "3006030101020101",
        "300702020001020101", "3006020180020101", "30050200020101", "308106020101020101",
        "30800201010201010000", "300702810101020101", "300602010102010100", "300702010102010100",
        "3006020101020201", "30080203010101020101", "3007020101020101"}) {
    // With scalars of 2 bytes, the entry with the three-byte r is also too large for its place.
    EXPECT_EQ(decodeDer(fromHex(hex), 2), "the ECDSA signature is not canonical DER") << hex;
    expectCryptoError(ZERR_PROTOCOL, ZCRYPTO_ERROR_SIGNATURE, "ecdsa-der-decode");
  }
}

}  // namespace
}  // namespace zrt::test::keys
