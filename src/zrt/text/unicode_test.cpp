// What is valid, and what replaces the rest, is compared with Python's codecs in oracle_test.py.
#include <algorithm>
#include <random>
#include <vector>

#include "zrt/charset.h"
#include "zrt/text/text_testing.h"

namespace zrt::test {
namespace {

// Two routes between the encodings have to agree: 32 to 8 to 16 and back to 32, then 32 to 16 to
// 8. Zero is left out because the inner conversions get a bare pointer and find the end of the
// text by its terminator.
TEST(Unicode, EveryScalarSurvivesEveryConversion) {
  std::vector<uint32> scalars;
  // Each value below 0x11000 is tried, which covers everything that fits one UTF-16 unit and the
  // first surrogate pairs. The bound lies beyond the last scalar, 0x10FFFF, so the filter has to
  // turn down values that are too high as well as the surrogates.
  for (uint32 value = 1; value < 0x110100; value += value < 0x11000 ? 1 : rounds(61, 1)) {
    if (zrtUnicodeScalar(value)) scalars.push_back(value);
  }
  size_t size8, size16, size;
  Owned<char> utf8(zrtUtf32ViewTo8({scalars.data(), scalars.size()}, ZUTF_STRICT, &size8));
  Owned<uint16> utf16(zrtUtf8To16(utf8.get(), &size16));
  Owned<uint32> back(zrtUtf16To32(utf16.get(), &size));
  EXPECT_TRUE(std::equal(scalars.begin(), scalars.end(), back.get(), back.get() + size));
  EXPECT_EQ(zrtUtf8Count({utf8.get(), size8}), size);
  EXPECT_EQ(zrtUtf16Count({utf16.get(), size16}), size);
  utf16.reset(zrtUtf32To16(back.get(), nullptr));
  EXPECT_TRUE(takeText(zrtUtf16To8(utf16.get(), nullptr)) == utf8.get());
}

TEST(Unicode, SingleSteps) {
  uint32 scalar;
  size_t read;
  zrtClearError();
  // A cut-off scalar asks for more, while the same two bytes before "!" are invalid. Both report 2
  // bytes read, so the "!" is left for the next step. Empty input also asks for more, with nothing
  // read.
  EXPECT_TRUE(zrtUtf8Decode(V("\xE2\x82"), &scalar, &read) == ZUTF_MORE && read == 2);
  EXPECT_TRUE(zrtUtf8Decode(V("\xE2\x82!"), &scalar, &read) == ZUTF_INVALID && read == 2);
  EXPECT_TRUE(zrtUtf8Decode({}, &scalar, &read) == ZUTF_MORE && read == 0);
  uint16 units[] = {'a', 0xD83D, 0xDE00, 0xDC00};
  EXPECT_TRUE(zrtUtf16Decode({units + 1, 1}, &scalar, &read) == ZUTF_MORE && read == 1);
  // 0xD83D and 0xDE00 carry 0x3D and 0x200, which gives 0x10000 + (0x3D << 10) + 0x200 = 0x1F600.
  // The lone 0xDC00 behind the pair must not matter here, but it is what stops the validity check
  // below at unit 3.
  EXPECT_TRUE(zrtUtf16Decode({units + 1, 3}, &scalar, nullptr) == ZUTF_OK && scalar == 0x1F600);
  EXPECT_TRUE(!zrtUtf16Valid({units, 4}, &read) && read == 3);
  EXPECT_EQ(zrtUtf8Count(V("\xFF")), ZRT_NPOS);
  // Decoding, checking and counting report bad text through their results alone. This holds only
  // because the error was cleared at the top and nothing since then has set it.
  EXPECT_EQ(takeDescription(), "no error");

  EXPECT_EQ(zrtUtf16Encode(0xD800, units), 0u);
  EXPECT_EQ(takeDescription(), "utf16_encode: invalid Unicode encoding (offset=0)");
  // The view covers the bytes of the output itself, so writing the offset would change the text
  // being checked.
  EXPECT_FAILS(zrtUtf8Valid({reinterpret_cast<char*>(&read), 1}, &read), ZERR_ARGUMENT);
  // Twice SIZE_MAX / 2 bytes still fits a size_t, but the terminator no longer does. The refusal
  // must come before any unit is read, as the array has only four.
  EXPECT_FAILS(zrtUtf16DupView({units, SIZE_MAX / 2}), ZERR_RANGE,
               "Unicode conversion size overflow");
}

TEST(Unicode, ChunksDoNotChangeTheVerdict) {
  std::mt19937 random(1);
  // The last three pieces are bad by themselves: the start of a four-byte scalar, a stray
  // continuation byte and an encoded surrogate. Random joins put them before, after and between
  // good scalars.
  cstr pieces[] = {"a", "bcdefghij", "é", "€", "😀", "😀", "\xF0\x9F", "\x80", "\xED\xA0\x80"};
  for (size_t round = rounds(20'000, 1'000'000); round > 0; round--) {
    std::string text;
    while (random() % 5) text += pieces[random() % std::size(pieces)];
    size_t expected;
    bool valid = zrtUtf8Valid(V(text), &expected);
    zutf8state state;
    zrtUtf8StateInit(&state);
    for (size_t at = 0, step; at < text.size(); at += step) {
      // A step of 0 feeds an empty chunk, which must not disturb the state. A step beyond the end
      // is clamped by the slice and ends the loop.
      step = random() % 6;
      zutfstatus status = zrtUtf8StateFeed(&state, zrtStrSlice(V(text), at, step), false);
      // After each chunk the state must agree with a fresh check of the whole prefix. A prefix
      // that stops inside a scalar is not valid, so there the state may not answer ZUTF_OK either.
      ASSERT_EQ(status == ZUTF_OK, zrtUtf8Valid(zrtStrSlice(V(text), 0, at + step), nullptr));
    }
    // The final flag turns a scalar that is still waiting for bytes into an error. The error
    // offset counts from the start of the text, not of the last chunk.
    ASSERT_EQ(zrtUtf8StateFeed(&state, {}, true), valid ? ZUTF_OK : ZUTF_INVALID) << toHex(text);
    ASSERT_EQ(zrtUtf8StateError(&state), expected) << toHex(text);
  }
}

TEST(Transcode, IntoBuffers) {
  auto fields = [](zutfresult r) {
    return std::vector<size_t>{r.Status, r.Read, r.Written, r.Error};
  };
  uint16 units[] = {0, 0, 0};
  char text[8];
  zrtClearError();
  // "é" takes one of the two units and the emoji needs a pair, so conversion stops after 2 bytes
  // and 1 unit instead of writing half a pair.
  EXPECT_EQ(fields(zrtUtf8To16Buffer(V("é😀"), units, 2, ZUTF_STRICT)),
            fields({ZUTF_NO_SPACE, 2, 1, ZRT_NPOS}));
  // The two bytes of the cut-off scalar become one U+FFFD together, not one each. Under this
  // policy the result has no error offset.
  EXPECT_EQ(fields(zrtUtf8To16Buffer(V("A\xE2\x82"), units, 3, ZUTF_REPLACE)),
            fields({ZUTF_OK, 3, 2, ZRT_NPOS}));
  EXPECT_TRUE(units[1] == 0xFFFD && units[2] == 0 && !zrtGetError());
  units[2] = 0xDC00;
  // The units are now "A", U+FFFD and a lone low surrogate. The first two give 1 + 3 bytes, and
  // the third is the error at offset 2.
  EXPECT_EQ(fields(zrtUtf16To8Buffer({units, 3}, text, 8, ZUTF_STRICT)),
            fields({ZUTF_INVALID, 2, 4, 2}));
  EXPECT_EQ(takeDescription(), "utf16_to_utf8: invalid Unicode encoding (offset=2)");
  EXPECT_EQ(zrtUtf16To32Buffer({units, SIZE_MAX}, nullptr, 0, ZUTF_STRICT).Status, ZUTF_OVERFLOW);
  EXPECT_FAILS(zrtUtf8To16Buffer({reinterpret_cast<char*>(units), 2}, units, 3, ZUTF_STRICT).Read,
               ZERR_ARGUMENT);
  EXPECT_FAILS(zrtUtf8ViewTo32(V("a"), zutfpolicy(2), nullptr), ZERR_ARGUMENT);
}

TEST(Transcode, MarksAndIncompleteUnits) {
  auto transcode = [](cstr hex, zencoding from, zencoding to, zutfpolicy policy, bool mark) {
    size_t size;
    Owned<uint8> result(zrtTranscode(B(fromHex(hex)), from, to, policy, mark, &size));
    // The view is stretched by one unit to take in the terminator, which is why the expected
    // strings end in zeros of the target's unit size.
    return result ? toHex(asText(zbytesview{result.get(), size + zrtEncodingUnitSize(to)}))
                  : takeDescription();
  };
  // A mark in the input is converted like other text, so asking for one as well gives two.
  EXPECT_EQ(transcode("fffe4100", ZENCODING_UTF16_LE, ZENCODING_UTF8, ZUTF_STRICT, true),
            "efbbbfefbbbf4100");
  EXPECT_EQ(transcode("41", ZENCODING_UTF8, ZENCODING_UTF8, ZUTF_STRICT, true), "efbbbf4100");
  // The unpaired surrogate and the half unit behind it are replaced separately, which gives two
  // U+FFFD after the mark.
  EXPECT_EQ(transcode("d83d00", ZENCODING_UTF16_BE, ZENCODING_UTF32_BE, ZUTF_REPLACE, true),
            "0000feff0000fffd0000fffd00000000");
  // The offset counts bytes: the stray fifth byte is at 4, though only one unit precedes it.
  EXPECT_EQ(transcode("0000004100", ZENCODING_UTF32_BE, ZENCODING_UTF8, ZUTF_STRICT, false),
            "transcode: invalid Unicode encoding (offset=4)");
  uint8 mark[3];
  EXPECT_FAILS(zrtEncodingWriteBom(ZENCODING_UTF32_BE, mark, 3), ZERR_RANGE);
  EXPECT_EQ(zrtEncodingWriteBom(ZENCODING_UTF8, mark, 3), 3u);
}

TEST(Transcode, Guesses) {
  // The first case could also be a UTF-16 mark followed by a zero unit; the longer mark has to
  // win. A mark decides with full confidence even where the length is odd, as in the second case.
  struct {
    cstr hex;
    zencoding encoding;
    int confidence;
  } cases[] = {{"fffe0000", ZENCODING_UTF32_LE, 100},
               {"fffe41", ZENCODING_UTF16_LE, 100},
               {"68006900", ZENCODING_UTF16_LE, 70},
               {"006800690021", ZENCODING_UTF16_BE, 80},
               {"680069002100ac20", ZENCODING_UTF16_LE, 78},
               {"61000000620000006300000064000000", ZENCODING_UTF32_LE, 90},
               {"000000610001f601", ZENCODING_UTF32_BE, 80},
               {"6162", ZENCODING_UTF8, 40},
               {"610062", ZENCODING_UTF8, 50},
               {"c3a9", ZENCODING_UTF8, 90},
               {"ffff", ZENCODING_UNKNOWN, 0},
               {"", ZENCODING_UNKNOWN, 0}};
  for (auto [hex, encoding, confidence] : cases) {
    zencodingguess guess = zrtEncodingGuess(B(fromHex(hex)));
    EXPECT_EQ(std::pair(guess.Encoding, int(guess.Confidence)), std::pair(encoding, confidence))
        << hex;
  }
}

TEST(Utf8Text, Places) {
  zstrview text = V("aé€"), damaged = V("aé\xFF"), slice;
  uint32 scalar;
  EXPECT_EQ(zrtUtf8Offset(text, 3), 6u);
  EXPECT_EQ(zrtUtf8Index(text, 3), 2u);
  EXPECT_TRUE(zrtUtf8At(text, 2, &scalar) && scalar == 0x20AC);
  // The bad byte lies behind the slice, so it goes unnoticed.
  EXPECT_TRUE(zrtUtf8Slice(damaged, 1, 1, &slice) && asText(slice) == "é");
  EXPECT_TRUE(zrtUtf8Range(text, 10, -1, &slice) && slice.Data == text.Data + 6);
  // Searching from scalar 1 passes over the match at 0. The answer is 2 in scalars, although the
  // match starts at byte 3.
  EXPECT_EQ(zrtUtf8CaseFind(V("éAéa"), V("éa"), 1), 2u);
  EXPECT_EQ(zrtUtf8RFind(V("éaéA"), V("a")), 1u);
  EXPECT_FAILS(zrtUtf8Offset(text, 4) != ZRT_NPOS, ZERR_RANGE);
  // Byte 2 is the second byte of "é", so it has no index.
  EXPECT_FAILS(zrtUtf8Index(text, 2) != ZRT_NPOS, ZERR_RANGE);
  EXPECT_FAILS(zrtUtf8Find(text, {}, 4) != ZRT_NPOS, ZERR_RANGE);
  EXPECT_FAILS(zrtUtf8At(text, 3, &scalar), ZERR_RANGE);
  EXPECT_FALSE(zrtUtf8At(damaged, 2, &scalar));
  EXPECT_EQ(takeDescription(), "utf8-at: invalid Unicode encoding (offset=3)");
  EXPECT_EQ(outcome(zrtUtf8Insert(text, 0, damaged)),
            "utf8-insert-part: invalid Unicode encoding (offset=3)");
}

TEST(Utf8Text, NewStrings) {
  zstrview text = V("aé€"), trimmed;
  // Padding "aé€" to 10 takes 7 scalars, 3 before and 4 after, and the fill starts afresh on each
  // side. In the filter case both bytes of "é" occur in the set, one in "â" and one in "©", yet
  // "é" must stay.
  std::pair<char*, cstr> cases[] = {{zrtUtf8Substr(text, -2, 1), "é"},
                                    {zrtUtf8Substr(text, INT64_MIN, INT64_MAX), "aé€"},
                                    {zrtUtf8Remove(text, 1, 1), "a€"},
                                    {zrtUtf8Insert(text, -1, V("ü")), "aéü€"},
                                    {zrtUtf8Reverse(text), "€éa"},
                                    {zrtUtf8Filter(V("é©aâ"), V("â©a")), "é"},
                                    {zrtUtf8PadCenter(text, 10, V("€-")), "€-€aé€€-€-"},
                                    {zrtUtf8PadLeft(text, 4, {}), " aé€"}};
  for (auto [made, expected] : cases) EXPECT_EQ(takeText(made), expected);
  EXPECT_TRUE(zrtUtf8TrimSet(V("€éa€a€"), V("a€"), &trimmed) && asText(trimmed) == "é");
  EXPECT_TRUE(zrtUtf8TrimRightSet(text, text, &trimmed) && trimmed.Data == text.Data);
  EXPECT_FALSE(zrtUtf8ContainsAny(V("é"), V("â©")));
  // At 114 bytes this set is long enough to be sorted instead of searched directly. "é" again
  // consists of bytes that the set contains, so only the lookup of the whole scalar can keep it.
  const std::string many = "ü€😀a©ñ" + std::string(100, 'b');
  EXPECT_EQ(takeText(zrtUtf8Filter(V("ñé€aâ😀b😁ü"), strView(many))), "éâ😁");

  char own[] = "a€é😀";
  size_t size;
  // Reversing in place leaves "😀é€a", which the next call filters in place. The last call is
  // refused because its set lies in the buffer being written.
  EXPECT_TRUE(zrtUtf8ReverseTo(V(own), own, sizeof own));
  EXPECT_TRUE(zrtUtf8FilterTo(V(own), V("😀"), own, sizeof own, &size));
  EXPECT_STREQ(own, "é€a");
  EXPECT_FAILS(zrtUtf8FilterTo(V(own), {own, 2}, own, sizeof own, &size), ZERR_ARGUMENT);
}

size_t fullMatrixDistance(const std::string& left, const std::string& right) {
  std::vector cost(left.size() + 1, std::vector<size_t>(right.size() + 1));
  for (size_t i = 0; i <= left.size(); i++) {
    for (size_t j = 0; j <= right.size(); j++) {
      // Along the edges one index is zero, so i + j is the number of insertions or deletions.
      // Testing for them first also keeps i - 1 and j - 1 from wrapping.
      cost[i][j] = !i || !j ? i + j
                            : std::min({cost[i - 1][j] + 1, cost[i][j - 1] + 1,
                                        cost[i - 1][j - 1] + (left[i - 1] != right[j - 1])});
    }
  }
  return cost.back().back();
}

TEST(Utf8Text, TheBandedDistanceIsTheTrueOne) {
  std::mt19937 random(1);
  for (size_t round = rounds(5'000, 200'000); round > 0; round--) {
    std::string left, right;
    while (random() % 8) left += 'a' + random() % 3;
    while (random() % 8) right += 'a' + random() % 3;
    // A draw of 0 wraps to a huge limit and so tests the distance without a bound. The others give
    // limits from 0 to 8, on both sides of typical distances.
    size_t expected = fullMatrixDistance(left, right), limit = random() % 10 - 1;
    ASSERT_EQ(zrtUtf8Distance(V(left), V(right), limit), expected <= limit ? expected : ZRT_NPOS)
        << left << " " << right << " " << limit;
  }
  // One replacement in four scalars gives 1 - 1/4. Two empty texts count as equal, and -1 marks
  // bad input.
  EXPECT_EQ(zrtUtf8Similarity(V("aé€😀"), V("aé€x")), 0.75);
  EXPECT_EQ(zrtUtf8Similarity({}, {}), 1);
  EXPECT_EQ(zrtUtf8Similarity({}, V("\xFF")), -1);
}

}  // namespace
}  // namespace zrt::test
