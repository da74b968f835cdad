// What the codecs produce for good input is compared with Python's in oracle_test.py.
#include "zrt/codec.h"

#include "zrt/html.h"
#include "zrt/text/text_testing.h"
#include "zrt/zid.h"

namespace zrt::test {
namespace {

// Checks the rules the codecs have in common and the input they refuse. One table drives nine
// codecs through the same sequence of measuring, failing and in-place calls, and the later tests
// take up error messages, canonical Base64, custom alphabets, the percent cursor, JSON pieces and
// zid text. Several tests lean on state left by an earlier step, such as the last error, a cursor
// offset or a parsed id, so the order of their lines matters.
TEST(Codecs, ShareTheProtocolOfTheCallersBuffer) {
  struct {
    std::string input, result;
    bool terminated;
    // The lambdas capture nothing and so convert to this pointer type; their pack out stands for
    // buffer, room and size.
    bool (*run)(zstrview in, char* out, size_t room, size_t* size);
  } codecs[] = {
      {"\x01\xAB", "01AB", true,
       [](zstrview in, auto... out) { return zrtHexEncode(in.Data, in.Size, out..., ZHEX_UPPER); }},
      {"6 16B", "ak", false,
       [](zstrview in, auto... out) { return zrtHexDecode(in, out..., ZHEX_IGNORE_SPACE); }},
      {"fooba", "Zm9vYmE=", true,
       [](zstrview in, auto... out) { return zrtBase64Encode(in.Data, in.Size, out..., nullptr); }},
      {"Zm9vYg==", "foob", false,
       [](zstrview in, auto... out) { return zrtBase64Decode(in.Data, in.Size, out..., nullptr); }},
      {"a b/é", "a%20b/%C3%A9", true,
       [](zstrview in, auto... out) { return zrtPercentEncode(in.Data, in.Size, V("/"), out...); }},
      {"/~", "%2F~", false,
       [](zstrview in, auto... out) { return zrtPercentWrite(in.Data, in.Size, {}, out...); }},
      {"%41%2b+", "A++", false,
       [](zstrview in, auto... out) { return zrtPercentDecode(in, out...); }},
      {"<a'\"&>", "&lt;a&#39;&quot;&amp;&gt;", true,
       [](zstrview in, auto... out) {
         return zrtHtmlEscapeWrite(in, ZHTML_ESCAPE_ATTRIBUTE, out...);
       }},
      {"a<'\"", "a&lt;'\"", true,
       [](zstrview in, auto... out) { return zrtHtmlEscapeWrite(in, ZHTML_ESCAPE_TEXT, out...); }}};
  for (auto& [input, result, terminated, run] : codecs) {
    SCOPED_TRACE(input);
    // Input and output share this memory, and the '#' characters after the input reveal a write
    // that goes too far.
    std::string memory = input + std::string(40, '#'), untouched = memory;
    char* start = memory.data();
    zstrview in{start, input.size()};
    // The reported size leaves out the terminator, but the room must include it.
    size_t size = 0, needed = result.size() + terminated;
    EXPECT_TRUE(run(in, nullptr, 0, &size) && size == result.size());
    // Reset, so that the next check proves the size is reported even when the room is one byte
    // short.
    size = 0;
    EXPECT_FAILS(run(in, start, needed - 1, &size), ZERR_RANGE);
    EXPECT_EQ(size, result.size());
    // Output may start exactly at the input, but not one byte into it.
    EXPECT_FAILS(run(in, start + 1, needed, &size), ZERR_ARGUMENT);
    EXPECT_FAILS(run(in, nullptr, 1, &size), ZERR_ARGUMENT);
    EXPECT_FAILS(run(in, start, needed, nullptr), ZERR_ARGUMENT);
    EXPECT_FAILS(run(in, nullptr, 0, reinterpret_cast<size_t*>(start)), ZERR_ARGUMENT);
    // Each input is shorter than 16 bytes, so here the size overlaps only the output.
    EXPECT_FAILS(run(in, start, 40, reinterpret_cast<size_t*>(start + 16)), ZERR_ARGUMENT);
    EXPECT_FAILS(run(kBrokenView, nullptr, 0, &size), ZERR_ARGUMENT);
    // None of the failed calls may have written a byte.
    EXPECT_EQ(memory, untouched);
    EXPECT_TRUE(run(in, start, needed, &size));
    // Only the needed bytes change. Decoding "Zm9vYg==" in place leaves "foob" followed by the old
    // "Yg==".
    EXPECT_EQ(memory, result + std::string(terminated, 0) + untouched.substr(needed));
  }
}

TEST(Codecs, Mistakes) {
  size_t size;
  EXPECT_FAILS(zrtHexDecodeNew(V("abc"), &size, 0), ZERR_PROTOCOL,
               "HEX text must contain an even number of digits");
  EXPECT_FAILS(zrtHexDecodeNew(V("a b"), &size, 0), ZERR_PROTOCOL,
               "HEX text contains a non-hexadecimal character");
  // Each direction refuses the flag that belongs to the other, as the encoding call below shows
  // too.
  EXPECT_FAILS(zrtHexDecodeNew(V("ab"), &size, ZHEX_UPPER), ZERR_VALUE);
  EXPECT_FAILS(zrtHexDecodeNew(V("ab"), nullptr, 0), ZERR_ARGUMENT);
  EXPECT_FAILS(zrtHexEncodeNew("a", 1, ZHEX_IGNORE_SPACE), ZERR_VALUE);
  // Escapes cut off after no digit or one, then a bad digit in either place.
  for (cstr text : {"%", "a%4", "%G1", "%1G"}) {
    EXPECT_FAILS(zrtPercentDecodeNew(V(text), &size), ZERR_PROTOCOL);
  }
  EXPECT_FAILS(zrtPercentEncodeNew("a", 1, V("%"), nullptr), ZERR_VALUE);
  EXPECT_FAILS(zrtHtmlEscape(V("\xC3"), ZHTML_ESCAPE_TEXT, nullptr), ZERR_VALUE,
               "HTML text is not valid UTF-8");
  EXPECT_FAILS(zrtHtmlEscape({}, zhtmlescapemode(2), nullptr), ZERR_VALUE,
               "invalid HTML escape mode");
}

TEST(Base64, AcceptsOnlyCanonicalText) {
  // Each expected string has one letter per entry, in this order: "-yy--" means that only the
  // unpadded and the optional mode accept the text.
  constexpr uint32 kFlags[] = {0, ZBASE64_NO_PADDING, ZBASE64_OPTIONAL_PADDING,
                               ZBASE64_IGNORE_SPACE, ZBASE64_URL};
  std::pair<cstr, cstr> cases[] = {
      {"", "yyyyy"},         {"Zg==", "y-yyy"},  {"Zg", "-yy--"},   {"Zg=", "--y--"},
      {"Zm8", "-yy--"},      {"Zm8==", "-----"}, {"Zh==", "-----"}, {"Zm9=", "-----"},
      {"Zg==Zg==", "-----"}, {"A===", "-----"},  {"A", "-----"},    {"Zm9v=", "-----"},
      {"Z g= =\n", "---y-"}, {"-_-_", "----y"},  {"+/+/", "yyyy-"}, {"AAA\xC1", "-----"}};
  for (auto [text, expected] : cases) {
    std::string accepted;
    for (uint32 flags : kFlags) {
      zbase64config config{nullptr, flags};
      size_t size;
      // Without an output the decoder only measures, which is enough to accept or refuse.
      accepted += zrtBase64Decode(text, V(text).Size, nullptr, 0, &size, &config) ? 'y' : '-';
    }
    EXPECT_EQ(accepted, expected) << text;
  }
  // The last case fails under each flag, so its error is still set.
  EXPECT_ERROR(ZERR_PROTOCOL, "input is not canonical Base64 text");
}

TEST(Base64, Configurations) {
  std::string symbols;
  // Runs from '~' down to '?', and so ends before it would reach '='. '~' has the value 0 and '}'
  // the value 1, which is why the byte 4 encodes as "}~".
  for (char c = '~'; symbols.size() < 64; c--) symbols += c;
  auto encode = [](const std::string& alphabet, uint32 flags = 0) {
    zbase64config config{alphabet.c_str(), flags};
    return outcome(zrtBase64EncodeNew("\x04", 1, &config));
  };
  EXPECT_EQ(encode(symbols), "}~==");
  EXPECT_EQ(encode(symbols, ZBASE64_NO_PADDING), "}~");
  EXPECT_EQ(encode(symbols, ZBASE64_IGNORE_SPACE),
            "base64-encode: invalid Base64 configuration flags");
  EXPECT_TRUE(encode(symbols, ZBASE64_URL).ends_with("cannot be combined with URL mode"));
  EXPECT_TRUE(encode(symbols + "!").ends_with("exactly 64 characters"));
  // Dropping '~' leaves 63 symbols. The 64th is then absent, a space, the padding sign, a repeated
  // '?' or not ASCII.
  for (cstr last : {"", " ", "=", "?", "\x80"}) {
    EXPECT_TRUE(encode(symbols.substr(1) + last).ends_with("unique visible ASCII characters"));
  }
}

TEST(Percent, FormsAndTheCursor) {
  zpercentmap map;
  // In this mode a space is written as '+', so it cannot also stand for itself.
  EXPECT_FAILS(zrtPercentMapInit(&map, V(" "), true), ZERR_VALUE);
  ASSERT_TRUE(zrtPercentMapInit(&map, V("*"), true));
  char out[16];
  size_t size, offset = 0;
  ASSERT_TRUE(zrtPercentMeasure("a +*", 4, &map, true, &size));
  ASSERT_EQ(zrtPercentWriteMeasured("a +*", 4, &map, true, out), size);
  EXPECT_EQ(std::string_view(out, size), "a+%2B*");

  std::string decoded;
  uint8 byte;
  // An unfinished escape after the good text makes the loop below end in an error with offset
  // still at size.
  out[size] = '%';
  zrtClearError();
  while (zrtPercentNext({out, size + 1}, true, &offset, &byte) == ZPERCENT_NEXT_BYTE)
    decoded += byte;
  EXPECT_EQ(decoded, "a +*");
  // The same offset is the end of the text once the '%' is left out; one byte less puts it past
  // the end, which is an error.
  EXPECT_EQ(zrtPercentNext({out, size}, true, &offset, &byte), ZPERCENT_NEXT_END);
  EXPECT_EQ(zrtPercentNext({out, size - 1}, true, &offset, &byte), ZPERCENT_NEXT_ERROR);
  // The cursor reports through its result alone and sets no error.
  EXPECT_EQ(zrtGetError(), nullptr);
}

TEST(JsonQuote, PiecesAndFailures) {
  std::string seen;
  auto sink = [](const void* data, size_t size, ptr context) {
    auto& pieces = *static_cast<std::string*>(context);
    // Marks where each piece ends, and a piece ending in "stop" makes the sink refuse to go on.
    pieces.append(static_cast<cstr>(data), size) += '|';
    return !pieces.ends_with("stop|");
  };
  size_t count, offset;
  auto quote = [&](std::string_view text, uint32 options) {
    seen.clear();
    // The result code comes first, then the pieces the sink saw.
    return std::to_string(zrtJsonQuoteCore(V(text), options, sink, &seen, &count, &offset)) + seen;
  };
  EXPECT_EQ(quote("", 0), R"(0"|"|)");
  EXPECT_EQ(quote("é/<\"\x1F\x7F", 0), "0\"|é/<|\\\"|\\u001F|\x7F|\"|");
  EXPECT_EQ(quote("</a&>", 0x2 | 0x4), R"(0"|\u003C|\/|a|\u0026|\u003E|"|)");
  EXPECT_EQ(quote("é😀", 0x8), R"(0"|\u00E9|\uD83D|\uDE00|"|)");
  // Two quotes and three escapes of six characters.
  EXPECT_EQ(count, 20u);
  // No piece follows the code, so the bad byte at offset 4 was found before anything reached the
  // sink.
  EXPECT_EQ(quote("a\nbc\xC3", 0), "1");
  EXPECT_EQ(offset, 4u);
  EXPECT_EQ(quote("\nstop", 0), R"(2"|\n|stop|)");
  // The quote and the two characters of the escape count, the refused piece does not.
  EXPECT_EQ(count, 3u);
}

TEST(Zid, TextKeepsOrderAndValue) {
  zid ids[50], parsed = ZID_ZERO;
  ztime before = zrtNow(), time;
  ASSERT_TRUE(zrtZidMakeMany(ids, 50));
  EXPECT_TRUE(zrtZidTime(&ids[49], &time) && std::abs(time - before) < 600'000'000);
  EXPECT_TRUE(zrtZidIsZero(&parsed) && zrtZidTime(&parsed, &time) && time == INT64_MIN);
  std::string previous = takeText(zrtZidFormat(&parsed));
  EXPECT_EQ(previous, std::string(32, '-'));
  for (const zid& id : ids) {
    char text[ZID_TEXT_CAPACITY];
    ASSERT_TRUE(zrtZidWrite(&id, text, sizeof text));
    // Here parsed and previous still hold the id before this one, at first the zero id. Neighbours
    // need not ascend, but ids and texts must agree on the order.
    EXPECT_EQ(zrtZidCompare(&parsed, &id), previous < text ? -1 : 1);
    EXPECT_TRUE(zrtZidParse(V(text), &parsed) && zrtZidEqual(&parsed, &id));
    previous = text;
    // Room for the text without its terminator is too little, and this failure empties the buffer,
    // so previous was copied first.
    EXPECT_FAILS(zrtZidWrite(&id, text, ZID_TEXT_SIZE), ZERR_RANGE);
    EXPECT_STREQ(text, "");
  }

  // The offsets name the first surplus character, the place where the text ends too soon, and the
  // '+'.
  std::pair<std::string, size_t> mistakes[] = {
      {previous + "--", 32}, {"-", 1}, {"-------+" + previous.substr(8), 7}};
  size_t offset;
  for (auto& [text, expected] : mistakes) {
    EXPECT_FALSE(zrtZidParse(V(text), &parsed));
    EXPECT_TRUE(zrtZidErrorOffset(zrtGetError(), &offset) && offset == expected) << text;
  }
  // The failed parses left the last good id in place.
  EXPECT_TRUE(zrtZidEqual(&parsed, &ids[49]));
  EXPECT_FAILS(zrtZidEqual(nullptr, nullptr), ZERR_ARGUMENT);
}

}  // namespace
}  // namespace zrt::test
