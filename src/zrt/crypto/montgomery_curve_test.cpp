/*
 * Checks X25519 and X448 through their public functions, against published vectors, against
 * OpenSSL and at the points of small order. Every test runs once for each row of kFunctions, which
 * the fixture picks by the test parameter. The fixture's helpers return either the output bytes or
 * the message of the error, so a success and a refusal are compared in the same way, as strings.
 */
#include "zrt/crypto/key_testing.h"

namespace zrt::test::keys {
namespace {

using std::string;

struct Function {
  string name, operation;
  int id;
  size_t size;
  // The u-coordinate of the base point, small enough for one byte.
  char generator;
  // The prime is raw little-endian bytes, while the other is hex.
  string prime, afterThousand;
  decltype(&zrtX25519) multiply, shared;
  decltype(&zrtX25519Public) publicKey;
  decltype(&zrtX25519KeyPair) keyPair;
};

const Function kFunctions[] = {
    {"X25519", "x25519-shared", EVP_PKEY_X25519, 32, 9, "\xed" + string(30, '\xff') + "\x7f",
     "684cf59ba83309552800ef566f2f4d3c1c3887c49360e3875f2eb94d99532c51", zrtX25519, zrtX25519Shared,
     zrtX25519Public, zrtX25519KeyPair},
    {"X448", "x448-shared", EVP_PKEY_X448, 56, 5, string(28, '\xff') + "\xfe" + string(27, '\xff'),
     "aa3b4749d55b9daf1e5b00288826c467274ce3ebbdd5c17b975e09d4af6c67cf10d087202db88286e2b79fceea3ec"
     "353ef54faa26e219f38",
     zrtX448, zrtX448Shared, zrtX448Public, zrtX448KeyPair}};

class MontgomeryCurve : public testing::TestWithParam<size_t> {
 protected:
  // Little-endian, so the value comes first and the zeros follow.
  string number(char value) { return value + string(size - 1, 0); }
  string multiply(const string& scalar, const string& u) {
    return outputOf(size, [&](uint8* out) { return curve.multiply(raw(scalar), raw(u), out); });
  }
  string shared(const string& key, const string& peer) {
    return outputOf(size, [&](uint8* out) { return curve.shared(raw(key), raw(peer), out); });
  }

  string openSslShared(const string& key, const string& u) {
    Handle<EVP_PKEY, EVP_PKEY_free> own(
        EVP_PKEY_new_raw_private_key(curve.id, nullptr, raw(key), size)),
        peer(EVP_PKEY_new_raw_public_key(curve.id, nullptr, raw(u), size));
    Handle<EVP_PKEY_CTX, EVP_PKEY_CTX_free> context(EVP_PKEY_CTX_new(own.get(), nullptr));
    EVP_PKEY_derive_init(context.get());
    EVP_PKEY_derive_set_peer(context.get(), peer.get());
    string secret(size, 0);
    size_t written = size;
    // OpenSSL refuses a zero secret by failing. Turning that into our message lets the two sides
    // compare equal when both refuse.
    return EVP_PKEY_derive(context.get(), raw(secret), &written) == 1 ? secret : allZero;
  }

  const Function& curve = kFunctions[GetParam()];
  // The members below read `curve`, so it must stay declared first.
  const size_t size = curve.size;
  const string allZero =
      "the peer " + curve.name + " public key produced an all-zero shared secret";
};

// The values are indices into kFunctions, so a new row needs its index here.
INSTANTIATE_TEST_SUITE_P(Curves, MontgomeryCurve, testing::Values(0, 1));

TEST_P(MontgomeryCurve, VectorsOfRfc7748) {
  for (const PublishedCase& it :
       publishedCases("asymmetric/" + curve.name + "/rfc7748.txt", "count")) {
    EXPECT_EQ(multiply(it["input_scalar"], it["input_u"]), it["output_u"]);
  }
  string scalar = number(curve.generator), u = scalar;
  for (int i = 0; i < 1000; i++) {
    // The result replaces u, and the swap then makes it the next scalar and the old scalar the
    // next u. This also exercises an output that is an input.
    curve.multiply(raw(scalar), raw(u), raw(u));
    scalar.swap(u);
  }
  EXPECT_EQ(toHex(scalar), curve.afterThousand);
}

TEST_P(MontgomeryCurve, AgreesWithOpenSsl) {
  for (size_t round = rounds(100, 10'000); round-- > 0;) {
    string key = randomNumber(size), peer = randomNumber(size), inPlace = key;
    ASSERT_EQ(shared(key, peer), openSslShared(key, peer)) << toHex(key + peer);
    // The key is overwritten by its own public key. For X25519 this also checks the route over the
    // Edwards curve against OpenSSL's product with the base point.
    ASSERT_TRUE(curve.publicKey(raw(inPlace), raw(inPlace)));
    ASSERT_EQ(inPlace, openSslShared(key, number(curve.generator))) << toHex(key);
  }
}

TEST_P(MontgomeryCurve, OnlySharedRefusesPointsOfSmallOrder) {
  string key = randomNumber(size);
  // The prime stands for 0 unreduced. Clamped scalars are multiples of 8 or 4, which takes these
  // points to the identity.
  for (const string& peer : {number(0), number(1), curve.prime}) {
    EXPECT_EQ(multiply(key, peer), number(0));
    EXPECT_EQ(shared(key, peer), allZero);
    expectCryptoError(ZERR_PROTOCOL, ZCRYPTO_ERROR_KEY_AGREEMENT, curve.operation);
  }
}

TEST_P(MontgomeryCurve, KeyPairIsClamped) {
  string pair(2 * size, 0);
  // The two outputs share one byte here, which must be refused before either is written, as the
  // check for zeros below confirms.
  EXPECT_FAILS(curve.keyPair(raw(pair) + size - 1, raw(pair)), ZERR_ARGUMENT);
  EXPECT_FAILS(curve.keyPair(raw(pair), nullptr), ZERR_ARGUMENT);
  EXPECT_EQ(pair, string(2 * size, 0));
  for (int i = 0; i < 20; i++) {
    ASSERT_TRUE(curve.keyPair(raw(pair), raw(pair) + size));
    EXPECT_EQ(pair.substr(size), multiply(pair, number(curve.generator)));
    // Unsigned, so that the shifts of the high byte do not drag a sign along.
    uint8 low = pair[0], high = pair[size - 1];
    EXPECT_TRUE(size == 32 ? low % 8 == 0 && high >> 6 == 1 : low % 4 == 0 && high >> 7 == 1);
  }
}

}  // namespace
}  // namespace zrt::test::keys
