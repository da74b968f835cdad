// AES, ChaCha20, Poly1305 and the two authenticated ciphers.
#include <openssl/evp.h>

#include "zrt/crypto/aes.h"
#include "zrt/crypto/crypto_testing.h"

namespace zrt::test {
namespace {

using namespace crypto;

constexpr cstr kWrongTag = "authentication tag verification failed";

// The two authenticated ciphers behind one interface.
struct Aead {
  // Picks the functions in call(), and also the OpenSSL cipher in sealWithOpenSsl().
  bool isGcm;
  std::string key, nonce, aad;
  // For GCM this goes into zrtAesGcmInit(). The ChaCha20 functions aren't told a tag size, so
  // their cases keep the default of 16.
  size_t tagSize = 16;

  // Expands the key anew for each call, so that an Aead holds nothing but its inputs. A failure is
  // only recorded here, because the fatal ASSERT macros need a function that returns void.
  zaesgcm gcm() const {
    zaesgcm state;
    EXPECT_TRUE(zrtAesGcmInit(&state, key.data(), key.size(), tagSize));
    return state;
  }
  // Puts the arguments that the operations share in front of `rest`. The ChaCha20 functions get no
  // nonce size, so the nonce must have the 12 bytes they read.
  bool call(auto withGcm, auto withChaCha, auto... rest) const {
    if (!isGcm) return withChaCha(key.data(), nonce.data(), aad.data(), aad.size(), rest...);
    const zaesgcm state = gcm();
    return withGcm(&state, nonce.data(), nonce.size(), aad.data(), aad.size(), rest...);
  }
  bool encrypt(auto... rest) const {
    return call(zrtAesGcmEncrypt, zrtChaCha20Poly1305Encrypt, rest...);
  }
  bool decrypt(auto... rest) const {
    return call(zrtAesGcmDecrypt, zrtChaCha20Poly1305Decrypt, rest...);
  }
  bool seal(auto... rest) const { return call(zrtAesGcmSeal, zrtChaCha20Poly1305Seal, rest...); }
  bool open(auto... rest) const { return call(zrtAesGcmOpen, zrtChaCha20Poly1305Open, rest...); }

  // Seals into another buffer and opens in place.
  void expectSealed(const std::string& plain, const std::string& sealed) const {
    // One byte more than the sealed text needs: the '-' at the end must survive both calls, or one
    // of them wrote too far.
    std::string buffer(sealed.size() + 1, '-');
    ASSERT_TRUE(seal(plain.data(), plain.size(), buffer.data(), sealed.size()));
    ASSERT_EQ(buffer, sealed + "-");
    ASSERT_TRUE(open(buffer.data(), sealed.size(), buffer.data(), plain.size()));
    // Opening replaces only the text. The tag behind it, and the guard byte, must still be there.
    ASSERT_EQ(buffer, plain + sealed.substr(plain.size()) + "-");
  }

  void expectForged(const std::string& sealed) const {
    std::string buffer = sealed;
    // The capacity is the whole buffer, more than the text needs, so the refusal can't come from a
    // lack of space.
    EXPECT_FAILS(open(buffer.data(), buffer.size(), buffer.data(), buffer.size()), ZERR_PROTOCOL,
                 kWrongTag);
    // The buffer is input and output at once, so equality shows that a refused open leaves no
    // decrypted bytes behind.
    EXPECT_EQ(buffer, sealed);
  }

  std::string sealWithOpenSsl(std::string text) {
    // Ordered by key size for the index below: 16 / 8 - 2 = 0, 24 / 8 - 2 = 1 and 32 / 8 - 2 = 2.
    const EVP_CIPHER* aes[] = {EVP_aes_128_gcm(), EVP_aes_192_gcm(), EVP_aes_256_gcm()};
    EVP_CIPHER_CTX* context = EVP_CIPHER_CTX_new();
    std::string tag(tagSize, 0);
    int written;
    EVP_EncryptInit(context, isGcm ? aes[key.size() / 8 - 2] : EVP_chacha20_poly1305(), nullptr,
                    nullptr);
    // The length must be set after the cipher is chosen and before the nonce is read, which is why
    // the initialisation takes two calls.
    EVP_CIPHER_CTX_ctrl(context, EVP_CTRL_AEAD_SET_IVLEN, nonce.size(), nullptr);
    EVP_EncryptInit(context, nullptr, raw(key), raw(nonce));
    // Without an output buffer, OpenSSL takes the bytes as additional data. They have to come
    // before the text.
    EVP_EncryptUpdate(context, nullptr, &written, raw(aad), aad.size());
    EVP_EncryptUpdate(context, raw(text), &written, raw(text), text.size());
    // These ciphers have no bytes left to write at the end, so `tag` only serves as a valid
    // pointer. The call completes the tag that is fetched next.
    EVP_EncryptFinal(context, raw(tag), &written);
    EVP_CIPHER_CTX_ctrl(context, EVP_CTRL_AEAD_GET_TAG, tagSize, tag.data());
    EVP_CIPHER_CTX_free(context);
    return text + tag;
  }
};

TEST_ON_BOTH_PATHS(Ciphers);
// A third setting besides all features and none, so that the code for processors without
// kCpuPairedBlocks also runs on one that has it.
INSTANTIATE_TEST_SUITE_P(SingleBlocks, Ciphers,
                         testing::Values(platform::kCpuAllFeatures & ~platform::kCpuPairedBlocks));

TEST_P(Ciphers, AesMatchesPublishedVectors) {
  for (std::string file : {"MMT128", "MMT192", "MMT256", "VarKey256", "VarTxt128"}) {
    for (auto& one : publishedCases("ciphers/AES/ECB/ECB" + file + ".rsp", "count")) {
      zaes state;
      ASSERT_TRUE(zrtAesInit(&state, one["key"].data(), one["key"].size()));
      std::string text = one["plaintext"];
      // ECB treats each block of 16 bytes on its own, so a text of several blocks is a loop of
      // single calls, each in place.
      for (size_t at = 0; at < text.size(); at += 16) zrtAesEncrypt(&state, &text[at], &text[at]);
      ASSERT_EQ(text, one["ciphertext"]);
      for (size_t at = 0; at < text.size(); at += 16) zrtAesDecrypt(&state, &text[at], &text[at]);
      ASSERT_EQ(text, one["plaintext"]);
    }
  }
}

TEST_P(Ciphers, GcmMatchesPublishedVectors) {
  for (std::string bits : {"128", "192", "256"}) {
    for (auto& one : publishedCases("ciphers/AES/GCM/gcmDecrypt" + bits + ".rsp", "count")) {
      const Aead aead{true, one["key"], one["iv"], one["aad"], one["tag"].size()};
      const std::string sealed = one["ct"] + one["tag"];
      // publishedCases() stores a line without an equals sign under its whole text, so a line
      // "FAIL" becomes the field "fail". The plaintext is looked up only in the other cases, since
      // the lookup throws when a field is absent.
      one.contains("fail") ? aead.expectForged(sealed) : aead.expectSealed(one["pt"], sealed);
      // An ASSERT inside a helper leaves only that helper, so the loop has to ask for failures
      // itself. at() gives the key in hex as the file has it, where [] would decode it.
      ASSERT_FALSE(HasFailure()) << one.at("key");
    }
  }
}

TEST_P(Ciphers, ChaCha20AndPoly1305MatchPublishedVectors) {
  for (auto& one : publishedCases("ciphers/ChaCha20/rfc7539.txt", "count")) {
    std::string text = one["plaintext"], nonce = one["nonce"];
    // A nonce of 8 bytes gets 12 - 8 = 4 zero bytes in front.
    nonce.insert(0, 12 - nonce.size(), 0);  // Some editions count the first word to the counter.
    ASSERT_TRUE(zrtChaCha20(one["key"].data(), nonce.data(), one.number("initial_block_counter"),
                            text.data(), text.data(), text.size()));
    EXPECT_EQ(text, one["ciphertext"]);
  }
  for (auto& one : publishedCases("poly1305/rfc7539.txt", "count")) {
    std::string data = one["msg"], tag(16, 0);
    ASSERT_TRUE(zrtPoly1305(one["key"].data(), data.data(), data.size(), tag.data()));
    EXPECT_EQ(tag, one["tag"]);
  }
  for (auto& one : publishedCases("ciphers/ChaCha20Poly1305/boringssl.txt", "count")) {
    Aead{false, one["key"], one["nonce"], one["ad"]}.expectSealed(one["in"],
                                                                  one["ct"] + one["tag"]);
  }
}

TEST_P(Ciphers, AgreeWithOpenSslAndNoticeAnyChangedBit) {
  for (size_t round = 0; round < rounds(3000, 1'000'000); round++) {
    // Keys of 16, 24 or 32 bytes and tags of 12 to 16. Half of the nonces have 12 bytes, which GCM
    // uses directly; the others have 1 to 128 and are nearly always of a length that GCM hashes
    // first.
    const Aead gcm{true, randomBytes(16 + 8 * below(3)),
                   randomBytes(below(2) ? 12 : 1 + below(128)), randomBytes(someSize()),
                   12 + below(5)};
    for (Aead aead : {gcm, Aead{false, randomBytes(32), randomBytes(12), gcm.aad}}) {
      // The first 1100 rounds go through every length from 0 to 1099, so no boundary between
      // blocks or batches is left to chance.
      std::string plain = randomBytes(round < 1100 ? round : someSize());
      std::string sealed = aead.sealWithOpenSsl(plain);
      aead.expectSealed(plain, sealed);
      // Flips one bit of the ciphertext or the tag. The tag is always there, so the string isn't
      // empty even when the text is.
      sealed[below(sealed.size())] ^= 1 << below(8);
      aead.expectForged(sealed);
      // The generator starts from its default seed, so the same round fails again when the test is
      // repeated with the same setting.
      ASSERT_FALSE(HasFailure()) << "round " << round;
    }
  }
}

// A nonce that is hashed can put the counter anywhere.
TEST_P(Ciphers, GcmCounterWrapsInItsLowWord) {
  zaes key;
  zrtAesInit(&key, randomBytes(16).data(), 16);
  // The upper 96 bits are all ones, so a carry out of the low word would turn them to zero and be
  // noticed.
  const uint128 prefix = ~uint128{0} << 32;
  // The counter is raised before each block, so the blocks use 0xfffffffe, 0xffffffff, 0, 1 and so
  // on: the wrap falls inside the first batch.
  uint32 low = UINT32_MAX - 2;
  uint128 stream[16 + 8 + 1] = {};  // A batch of each width, and a rest.
  backendOf(key).counterMode(key, prefix | low, Region::of(&stream), stream);
  for (uint128& block : stream) {
    // The input was zero, so the output is the encrypted counter itself, and decrypting it shows
    // which counter each block used.
    zrtAesDecrypt(&key, &block, &block);
    EXPECT_TRUE(swapBytes(block) == (prefix | ++low));
  }
}

TEST_P(Ciphers, Poly1305InPiecesAgreesWithOpenSsl) {
  for (size_t round = 0; round < rounds(3000, 1'000'000); round++) {
    std::string key = randomBytes(32), data = randomBytes(someSize()), tag(16, 0), expected = tag;
    EVP_Q_mac(nullptr, "POLY1305", nullptr, nullptr, nullptr, key.data(), 32, raw(data),
              data.size(), raw(expected), 16, nullptr);
    zpoly1305 state;
    zrtPoly1305Init(&state, key.data());
    size_t done = 0;
    // Runs once even for empty data. A piece may have 0 to 49 bytes, and the tag is taken after
    // each one, which shows that zrtPoly1305Final() leaves the state fit for more data.
    do {
      const size_t piece = std::min(below(50), data.size() - done);
      ASSERT_TRUE(zrtPoly1305Update(&state, &data[done], piece) &&
                  zrtPoly1305Final(&state, tag.data()));
      done += piece;
    } while (done < data.size());
    ASSERT_EQ(tag, expected);
  }
}

TEST(Aead, RefusesBadArgumentsWithoutWriting) {
  for (bool isGcm : {true, false}) {
    Aead aead{isGcm, std::string(32, 'k'), std::string(12, 'n'), std::string(32, 'a')};
    std::string memory(96, '-');
    // Three areas of 32 bytes side by side, so that an offset from one pointer reaches into the
    // next area.
    char *in = &memory[0], *out = &memory[32], *tag = &memory[64];
    const size_t limit = isGcm ? ZRT_AES_GCM_MAX_SIZE : ZRT_CHACHA20_POLY1305_MAX_SIZE;
    EXPECT_FAILS(aead.encrypt(in, limit + 1, in, tag), ZERR_RANGE, kSizeOverflow);
    // The largest size passes the range check, but a text that long runs over `tag`, which is only
    // 64 bytes further on.
    EXPECT_FAILS(aead.encrypt(in, limit, in, tag), ZERR_ARGUMENT);
    EXPECT_FAILS(aead.encrypt(nullptr, 1, out, tag), ZERR_ARGUMENT);
    EXPECT_FAILS(aead.encrypt(nullptr, 0, nullptr, nullptr), ZERR_ARGUMENT);
    // Working exactly in place is allowed, but an output shifted by one byte would overwrite input
    // that is still to be read.
    EXPECT_FAILS(aead.encrypt(in, 16, in + 1, tag), ZERR_ARGUMENT);
    EXPECT_FAILS(aead.encrypt(in, 4, aead.nonce.data(), tag), ZERR_ARGUMENT);
    EXPECT_FAILS(aead.encrypt(in, 16, aead.aad.data(), tag), ZERR_ARGUMENT);
    // As 16 bytes, in + 15 covers 15 to 30 and shares one byte with the text at 0 to 15; out - 15
    // covers 17 to 32 and shares one with the output at 32.
    for (char* misplaced : {in + 15, out - 15, aead.aad.data()}) {
      EXPECT_FAILS(aead.encrypt(in, 16, out, misplaced), ZERR_ARGUMENT);
      EXPECT_FAILS(aead.decrypt(in, 16, misplaced, out), ZERR_ARGUMENT);
    }
    // Adding a tag of 16 bytes gives SIZE_MAX + 1, which would wrap to 0 and seem to fit.
    EXPECT_FAILS(aead.seal(in, SIZE_MAX - 15, out, 64), ZERR_RANGE, kSizeOverflow);
    // A text of 16 bytes and its tag need 32.
    EXPECT_FAILS(aead.seal(in, 16, out, 31), ZERR_RANGE, kOutOfBounds);
    EXPECT_FAILS(aead.seal(in, 0, nullptr, 16), ZERR_ARGUMENT);
    EXPECT_FAILS(aead.open(in, 32, out, 15), ZERR_RANGE, kOutOfBounds);
    EXPECT_FAILS(aead.open(in, 17, nullptr, 0), ZERR_ARGUMENT);
    // Fewer bytes than a tag count as a failed authentication, not as a wrong argument.
    EXPECT_FALSE(aead.open(in, 15, out, 32));
    EXPECT_TRUE(zrtErrorFind(zrtGetError(), "zrt.crypto", ZCRYPTO_ERROR_AUTHENTICATION));
    EXPECT_STREQ(zrtErrorOperation(zrtGetError()),
                 isGcm ? "aes-gcm-open" : "chacha20-poly1305-open");
    // Covers all refusals above, so it must stay in front of the calls that succeed and write.
    EXPECT_EQ(memory, std::string(96, '-'));

    EXPECT_TRUE(aead.seal(nullptr, 0, tag, 16) && aead.open(tag, 16, nullptr, 0));
    EXPECT_TRUE(aead.encrypt(aead.nonce.data(), 12, out, tag));  // Inputs may overlap.
  }
}

TEST(Aes, ChecksItsState) {
  uint8 key[32] = {}, block[17] = {};
  zaes state;
  ASSERT_TRUE(zrtAesInit(&state, key, 16));
  // The refused key must leave the state as it was, because the calls below still use it.
  EXPECT_FAILS(zrtAesInit(&state, key, 17), ZERR_ARGUMENT);
  EXPECT_FAILS(zrtAesEncrypt(nullptr, block, block), ZERR_ARGUMENT);
  EXPECT_FAILS(zrtAesEncrypt(&state, block, block + 1), ZERR_ARGUMENT);
  EXPECT_FAILS(zrtAesDecrypt(&state, block, state.RoundKey), ZERR_ARGUMENT);
  EXPECT_TRUE(zrtAesEncrypt(&state, block, block));

  zaes damaged = state, foreign = state;
  // AES has 10, 12 or 14 rounds, so 11 can only come from a damaged state.
  damaged.Rounds = 11;
  foreign.Backend = platform::kCpuAes;
  platform::limitCpuFeatures(0);
  // A state prepared for the AES instructions must be refused once they are switched off.
  EXPECT_FAILS(zrtAesEncrypt(&foreign, block, block), ZERR_STATE);
  // The limit applies to the whole process. It is lifted before the next check, so that the round
  // count is the only thing wrong there.
  platform::limitCpuFeatures(platform::kCpuAllFeatures);
  EXPECT_FAILS(zrtAesEncrypt(&damaged, block, block), ZERR_STATE);
  zrtAesClear(&state);
  // The largest key schedule has 14 + 1 round keys of 16 bytes, which makes 240.
  EXPECT_EQ(std::count(state.RoundKey, std::end(state.RoundKey), 0), 240);
  EXPECT_FAILS(zrtAesEncrypt(&state, block, block), ZERR_STATE);
}

TEST(Gcm, ChecksItsStateAndAuthenticatesAlone) {
  uint8 key[16] = {}, tag[8];
  zaesgcm state;
  ASSERT_TRUE(zrtAesGcmInit(&state, key, 16, sizeof tag));
  for (size_t size : {0, 5, 11, 17})
    EXPECT_FAILS(zrtAesGcmInit(&state, key, 16, size), ZERR_ARGUMENT);
  EXPECT_FAILS(zrtAesGcmInit(&state, key, 15, 16), ZERR_ARGUMENT);
  // The refused initialisations above have not changed the tag size.
  EXPECT_EQ(zrtAesGcmTagSize(&state), sizeof tag);

  ASSERT_TRUE(zrtAesGmac(&state, "n", 1, "data", 4, tag));
  // GMAC is GCM without a text, so its tag alone opens as a sealed empty text.
  EXPECT_TRUE(zrtAesGcmOpen(&state, "n", 1, "data", 4, tag, sizeof tag, nullptr, 0));
  EXPECT_TRUE(zrtAesGmacVerify(&state, "n", 1, "data", 4, tag));
  EXPECT_FAILS(zrtAesGmacVerify(&state, "n", 1, "date", 4, tag), ZERR_PROTOCOL, kWrongTag);
  EXPECT_FAILS(zrtAesGmac(&state, "n", 0, "data", 4, tag), ZERR_ARGUMENT);
  EXPECT_FAILS(zrtAesGmac(&state, "n", 1, state.Hash, 4, tag), ZERR_ARGUMENT);
  // 2^61 bytes are 2^64 bits, one more than the 64-bit length field of GCM can hold. The null
  // pointer is wrong too, but the size is reported first.
  EXPECT_FAILS(zrtAesGmac(&state, "n", 1, nullptr, 1ull << 61, tag), ZERR_RANGE, kSizeOverflow);

  // Clears only the cipher inside, which must be enough to make the whole GCM state unusable.
  zrtAesClear(&state.Cipher);
  EXPECT_FAILS(zrtAesGmac(&state, "n", 1, "data", 4, tag), ZERR_STATE);
  zrtAesGcmClear(&state);
  EXPECT_FAILS(zrtAesGcmTagSize(&state), ZERR_STATE);
  EXPECT_FAILS(zrtAesGmac(nullptr, "n", 1, "data", 4, tag), ZERR_STATE);
}

TEST(ChaCha20, RefusesToWrapItsCounterOrOverwriteItsKey) {
  uint8 key[32] = {}, nonce[12] = {}, text[65] = {};
  EXPECT_TRUE(zrtChaCha20(key, nonce, UINT32_MAX, nullptr, nullptr, 0));
  // The last counter value still gives one block of 64 bytes. Byte 65 would need the next counter,
  // which wraps to 0.
  EXPECT_TRUE(zrtChaCha20(key, nonce, UINT32_MAX, text, text, 64));
  EXPECT_FAILS(zrtChaCha20(key, nonce, UINT32_MAX, text, text, 65), ZERR_RANGE, kSizeOverflow);
  EXPECT_FAILS(zrtChaCha20(key, nonce, 0, text, key + 31, 1), ZERR_ARGUMENT);
  EXPECT_FAILS(zrtChaCha20(key, nonce, 0, text, text + 1, 64), ZERR_ARGUMENT);
}

TEST(Poly1305, ChecksItsState) {
  uint8 key[32] = {}, tag[16];
  zpoly1305 state;
  ASSERT_TRUE(zrtPoly1305Init(&state, key));
  EXPECT_TRUE(zrtPoly1305Update(&state, nullptr, 0));
  EXPECT_FAILS(zrtPoly1305Update(&state, state.Buffer, 1), ZERR_ARGUMENT);
  EXPECT_FAILS(zrtPoly1305Final(&state, state.Buffer), ZERR_ARGUMENT);
  // Poly1305 works on blocks of 16 bytes, and a full one is never left waiting in the buffer, so
  // this size marks a damaged state.
  state.BufferSize = 16;
  EXPECT_FAILS(zrtPoly1305Final(&state, tag), ZERR_STATE);
}

}  // namespace
}  // namespace zrt::test
