/*
 * Tests Ed25519 signing and verification from three sides: published vectors, random comparison
 * with OpenSSL, and inputs that have to be refused. The helpers wrap the pointer-based calls in
 * strings, and verification gives either "valid" or the error text, so a test can tell a wrong
 * signature from a badly encoded one or a bad key. Modes with a context or a prehash go through a
 * key object instead.
 */
#include "zrt/crypto/edwards_curve.h"
#include "zrt/crypto/key_testing.h"

namespace zrt::test::keys {
namespace {

using namespace crypto;

using std::string;

constexpr cstr kMismatch = "the Ed25519 signature does not match the message and public key";

// Input and output are the same buffer, the by-value copy of the seed, so this also tests that the
// key may overwrite its seed. Failure gives an empty string.
string publicKey(string seed) { return zrtEd25519Public(raw(seed), raw(seed)) ? seed : ""; }

string sign(const string& seed, const string& message) {
  return outputOf(
      64, [&](uint8* out) { return zrtEd25519Sign(raw(seed), raw(message), message.size(), out); });
}

string verify(const string& key, const string& message, const string& signature) {
  return verdictOf(zrtEd25519Verify(raw(key), raw(message), message.size(), raw(signature)));
}

// The file begins with the vectors of RFC 8032.
TEST(Ed25519, PublishedVectors) {
  std::ifstream file(kPublishedFiles + "asymmetric/Ed25519/sign.input");
  for (size_t count = rounds(200, 1024); count-- > 0;) {
    string fields[4];
    for (string& field : fields) {
      // std::ws eats the line break before a record's first field. An empty message still reads as
      // an empty field, because the next colon ends it at once.
      ASSERT_TRUE(std::getline(file >> std::ws, field, ':'));
      field = fromHex(field);
    }
    auto& [secret, key, message, signedMessage] = fields;
    ASSERT_EQ(publicKey(secret.substr(0, 32)), key);
    ASSERT_EQ(sign(secret, message), signedMessage.substr(0, 64));
    ASSERT_EQ(verify(key, message, signedMessage), "valid");
  }
}

TEST(Ed25519, ContextAndPrehashVectorsOfRfc8032) {
  struct {
    zed25519mode mode;
    string seed, context, message, signature;
  } cases[] = {
      {ZED25519_CONTEXT, "0305334e381af78f141cb666f6199f57bc3495335a256a95bd2a55bf546663f6", "foo",
       fromHex("f726936d19c800494e3fdaff20b276a8"),
       "55a4cc2f70a54e04288c5f4cd1e45a7bb520b36292911876cada7323198dd87a"
       "8b36950b95130022907a7fb7c4e9b2d5f6cca685a587b4b21f4b888e4e7edb0d"},
      {ZED25519_PREHASH, "833fe62409237b9d62ec77587520911e9a759cec1d19755b7da901b96dca3d42", "",
       Digest("512", "abc").value,
       "98a70222f0b8121aa9d30f813d683f809e462b469c7ff87639499bb94e6dae41"
       "31f85042463c2a355a2003d062adf5aaa10b8c61e636062aaad11c2a26083406"}};
  for (auto& it : cases) {
    zed25519key key;
    ASSERT_TRUE(zrtEd25519KeyInit(&key, raw(fromHex(it.seed))));
    string signature(64, 0);
    EXPECT_TRUE(zrtEd25519SignMode(&key, it.mode, raw(it.context), it.context.size(),
                                   raw(it.message), it.message.size(), raw(signature)));
    EXPECT_EQ(toHex(signature), it.signature);
    auto verifyAs = [&](zed25519mode mode, const string& context) {
      return verdictOf(zrtEd25519VerifyMode(key.Public, mode, raw(context), context.size(),
                                            raw(it.message), it.message.size(), raw(signature)));
    };
    EXPECT_EQ(verifyAs(it.mode, it.context), "valid");
    // 255 bytes is the longest context accepted (RefusesBadArguments has 256 refused), so this
    // call gets as far as the signature check and fails there.
    EXPECT_EQ(verifyAs(it.mode, string(255, 'x')), kMismatch);
    EXPECT_EQ(verifyAs(ZED25519_CONTEXT, ""), kMismatch);
    EXPECT_EQ(verifyAs(ZED25519_PURE, ""), kMismatch);
  }
}

TEST(Ed25519, AgreesWithOpenSsl) {
  for (size_t round = rounds(100, 10'000); round-- > 0;) {
    string seed(32, 0), key(32, 0), expected(64, 0), message = randomNumber(1 + zrtRandBelow(300));
    ASSERT_TRUE(zrtEd25519KeyPair(raw(seed), raw(key)));
    Handle<EVP_PKEY, EVP_PKEY_free> peer(
        EVP_PKEY_new_raw_private_key(EVP_PKEY_ED25519, nullptr, raw(seed), 32));
    Handle<EVP_MD_CTX, EVP_MD_CTX_free> context(EVP_MD_CTX_new());
    size_t size = 64;
    EVP_DigestSignInit(context.get(), nullptr, nullptr, nullptr, peer.get());
    EVP_DigestSign(context.get(), raw(expected), &size, raw(message), message.size());
    // Ed25519 signatures are deterministic, so both libraries must agree byte for byte.
    ASSERT_EQ(sign(seed, message), expected) << toHex(seed);
    ASSERT_EQ(verify(key, message, expected), "valid");
    ASSERT_EQ(verify(key, flipBit(message), expected), kMismatch);
    // The flipped bit may spoil the encoding of R or push s past the order, so either error text
    // is right.
    ASSERT_NE(verify(key, message, flipBit(expected)), "valid");
  }
}

TEST(Ed25519, VerificationIsStrict) {
  string seed(32, 's'), key = publicKey(seed), signature = sign(seed, "");
  string zeros(30, 0), ones(30, '\xff');
  // Little-endian, with the sign of x in the top bit. The last zero byte is added as a character,
  // since a string literal holding just a zero would append nothing.
  std::vector<string> noPoints = {"\xed" + ones + "\x7f", "\xee" + ones + "\x7f",  // y = p, p + 1
                                  "\1" + zeros + "\x80",                           // x = -0
                                  "\2" + zeros + '\0'};                            // no x at all
  string orderEight = fromHex("26e8958fc2b227b045c3f489f2ef98f0d5dfac05d3c63339b13802886d53fc05");
  string orderTwo = "\xec" + ones + "\x7f", identity = "\1" + zeros + '\0';
  std::vector<string> badKeys = noPoints;
  // Adding a small-order point to the real key gives a point that decodes well but lies outside
  // the main subgroup, so only a subgroup check can refuse it.
  for (const string& torsion : {orderEight, orderTwo}) {
    string mixed(32, 0);
    (EdwardsPoint::decode(raw(key)).value() + EdwardsPoint::decode(raw(torsion)).value())
        .encode(raw(mixed));
    badKeys.insert(badKeys.end(), {torsion, mixed});
  }
  badKeys.push_back(identity);
  for (const string& bad : badKeys) {
    EXPECT_EQ(verify(bad, "", signature),
              "the Ed25519 public key is not a canonical main-subgroup point");
    expectCryptoError(ZERR_VALUE, ZCRYPTO_ERROR_KEY, "ed25519-verify");
  }

  auto s = Integer<4>::fromLittleEndian(raw(signature) + 32);
  // s plus the order takes the generator to the same point as s, so the equation would still hold;
  // only a range check on s refuses this second form of the signature. The sum stays below 2^253,
  // so no carry is lost.
  limbs::add(s.limb, s.limb, EdwardsPoint::kOrder.limb, 4);
  std::vector<string> badSignatures = {signature};
  s.toLittleEndian(raw(badSignatures[0]) + 32);
  for (const string& r : noPoints) badSignatures.push_back(r + signature.substr(32));
  for (const string& bad : badSignatures) {
    EXPECT_EQ(verify(key, "", bad), "the Ed25519 signature encoding is invalid");
    expectCryptoError(ZERR_PROTOCOL, ZCRYPTO_ERROR_SIGNATURE, "ed25519-verify");
  }
  // A small-order R is a proper encoding, so unlike such a key it is not refused as malformed and
  // fails only as a mismatch.
  EXPECT_EQ(verify(key, "", orderEight + signature.substr(32)), kMismatch);
}

TEST(Ed25519, RefusesBadArguments) {
  uint8 data[256] = {}, signature[64] = {};
  zed25519key key;
  ASSERT_TRUE(zrtEd25519KeyInit(&key, data));
  // Each row breaks one rule: pure mode with a context, a null message with a size, a context over
  // 255 bytes, a null context with a size, a prehash that is not 64 bytes, and an unknown mode.
  struct {
    int mode;
    const void* context;
    size_t contextSize;
    const void* message;
    size_t size;
  } cases[] = {{ZED25519_PURE, data, 1, data, 1},        {ZED25519_PURE, nullptr, 0, nullptr, 1},
               {ZED25519_CONTEXT, data, 256, data, 1},   {ZED25519_CONTEXT, nullptr, 1, data, 1},
               {ZED25519_PREHASH, nullptr, 0, data, 63}, {3, nullptr, 0, data, 64}};
  for (auto [number, context, contextSize, message, size] : cases) {
    auto mode = zed25519mode(number);
    EXPECT_FAILS(zrtEd25519SignMode(&key, mode, context, contextSize, message, size, signature),
                 ZERR_ARGUMENT);
    EXPECT_FAILS(
        zrtEd25519VerifyMode(key.Public, mode, context, contextSize, message, size, signature),
        ZERR_ARGUMENT);
  }
  // The 32 bytes of the seed would share their last one, byte 31, with the key.
  EXPECT_FAILS(zrtEd25519KeyPair(signature, signature + 31), ZERR_ARGUMENT);
  zrtEd25519KeyClear(&key);
  EXPECT_EQ(std::memcmp(&key, data, sizeof key), 0);
  EXPECT_FAILS(zrtEd25519SignKey(&key, data, 1, signature), ZERR_STATE);
  // The buffer was zeroed at the start, so the refused calls have left no output in it.
  EXPECT_EQ(std::memcmp(signature, data, sizeof signature), 0);
}

}  // namespace
}  // namespace zrt::test::keys
