/*
 * Pins the hashes to fixed values and checks the properties that the hash tables and streaming
 * callers rely on. Most inputs come from countingBytes, in lengths that lead through the different
 * paths of each function. The table hash is compared with the seeded public one on keys built to
 * collide, and SipHash in pieces with SipHash in one call.
 */
#include "zrt/core/hash.h"

#include <set>
#include <vector>

#include "testing/test.h"

namespace zrt {
namespace {

// Values wrap at 256: from 3 in steps of 7, index 36 holds 255 and index 37 holds 6.
std::vector<uint8> countingBytes(size_t size, int first = 0, int step = 1) {
  std::vector<uint8> data(size);
  for (size_t i = 0; i < size; i++) data[i] = first + step * i;
  return data;
}

// Hashes the hashes of every length below 256, each with another seed.
template <class Word>
uint32 checkValue(Word (*hash)(const void*, size_t, Word)) {
  std::vector<uint8> data = countingBytes(256);
  Word results[256];
  for (size_t i = 0; i < 256; i++) results[i] = hash(data.data(), i, 256 - i);
  // The results fill 1024 or 2048 bytes, so this last call also covers the path for long input.
  // The return type keeps only the low 32 bits of a 64-bit hash.
  return hash(results, sizeof results, 0);
}

TEST(Hash, GivesTheValuesThatCallersHaveStored) {
  EXPECT_EQ(checkValue(zrtHash32Seed), 0xA8580227);
  EXPECT_EQ(checkValue(zrtHash64Seed), 0x1FDC65EEu);
  // Several sizes sit at a limit: 16 and 17 on both sides of the short 64-bit path, 113 just past
  // one block of 112, 256 at the start of the 32-bit long path.
  struct {
    size_t size;
    uint64 wide;
    uint32 narrow;
  } samples[] = {{0, 0x0338DC4BE2CECDAE, 0x09ADEC44},   {3, 0x5655E9F764E8FB47, 0x1A220EE1},
                 {8, 0xF5980B646F822E89, 0x1B09474F},   {16, 0xD0E68844CB24A480, 0x21B94B54},
                 {17, 0x7998C836066E171B, 0x205AF273},  {113, 0xE7198C47A15DF67F, 0xD6686747},
                 {256, 0xEDBD4098A12C2BEC, 0x23984C36}, {1000, 0x871E919AEC95C844, 0x08F3FCB4}};
  for (auto [size, wide, narrow] : samples) {
    std::vector<uint8> data = countingBytes(size, 3, 7);
    EXPECT_EQ(zrtHash64(data.data(), size), wide) << size;
    EXPECT_EQ(zrtHash32(data.data(), size), narrow) << size;
  }
  EXPECT_FAILS(zrtHash64(nullptr, 1), ZERR_ARGUMENT);
  EXPECT_FAILS(zrtHash32(nullptr, 1), ZERR_ARGUMENT);
}

TEST(Hash, TablesSeparateKeysThatCollideUnderEverySeed) {
  std::set<uint64> seeded, secret;
  for (uint64 i = 0; i < 1000; i++) {
    // The first word equals secret[1] of the public hash. In `finish` the factor `a ^ secret[1]`
    // becomes 0, the product is 0, and `i` has no effect, whatever the seed.
    uint64 key[] = {0x8BB84B93962EACC9, i};
    seeded.insert(zrtHash64Seed(key, sizeof key, 12345));
    secret.insert(keyHash(key, sizeof key));
  }
  EXPECT_EQ(seeded.size(), 1u);
  EXPECT_EQ(secret.size(), 1000u);
}

TEST(Hash, EqualBytesSeesEveryByte) {
  // Sizes 0 to 19 reach every branch of equalBytes, including the overlapping reads and memcmp
  // above 16.
  for (size_t size = 0; size < 20; size++) {
    std::vector<uint8> left = countingBytes(size), right = left;
    EXPECT_TRUE(equalBytes(left.data(), right.data(), size));
    for (uint8& byte : right) {
      byte ^= 0x80;
      EXPECT_FALSE(equalBytes(left.data(), right.data(), size)) << size;
      byte ^= 0x80;
    }
  }
}

constexpr zsipkey kKey = {0x0706050403020100, 0x0F0E0D0C0B0A0908};

TEST(SipHash, GivesThePublishedValuesHoweverTheDataIsCut) {
  std::vector<uint8> data = countingBytes(63);
  EXPECT_EQ(zrtSipHash(nullptr, 0, kKey), 0x726FDB47DD0E0E31u);
  EXPECT_EQ(zrtSipHash(data.data(), 15, kKey), 0xA129CA6149BE45E5u);
  EXPECT_EQ(zrtSipHash(data.data(), 63, kKey), 0x958A324CEB064572u);
  for (size_t piece : {1, 7, 8, 9, 21}) {
    zsiphash state;
    zrtSipHashInit(&state, kKey);
    for (size_t done = 0; done + piece <= data.size(); done += piece) {
      ASSERT_TRUE(zrtSipHashUpdate(&state, &data[done], piece));
      // Asking for the hash after every piece also shows that Final leaves the state fit for more
      // updates. Pieces of 8 end at 56 bytes, the others at 63.
      EXPECT_EQ(zrtSipHashFinal(&state), zrtSipHash(data.data(), done + piece, kKey));
    }
  }
}

TEST(SipHash, RefusesMisuse) {
  zsiphash state = {};
  EXPECT_FAILS(zrtSipHashFinal(&state), ZERR_STATE);
  zrtSipHashInit(&state, kKey);
  EXPECT_FAILS(zrtSipHashUpdate(&state, state.Tail, 1), ZERR_ARGUMENT);
  EXPECT_FAILS(zrtSipHash(nullptr, 1, kKey), ZERR_ARGUMENT);
  // Eight more bytes would bring the total to 2^64, one more than it can hold.
  state.Total = UINT64_MAX - 7;
  EXPECT_FAILS(zrtSipHashUpdate(&state, "12345678", 8), ZERR_RANGE);
  state.TailSize = 9;
  EXPECT_FAILS(zrtSipHashUpdate(&state, "x", 1), ZERR_STATE);
}

}  // namespace
}  // namespace zrt
