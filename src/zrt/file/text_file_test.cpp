/*
 * Checks whole-file text reading and writing against exact bytes given in hex. The reading test
 * passes each case through a fixture that writes the bytes to a file and returns either the text
 * or the error message, so successes and failures compare alike. The writing test runs the plain
 * and the atomic writer through the same steps.
 */
#include "testing/test.h"
#include "zrt/file.h"

namespace zrt::file {
namespace {

using std::string;
using test::fromHex;

class TextFile : public testing::Test {
 protected:
  // The text, or the message of the failure.
  string read(cstr hex, zencoding encoding, zutfpolicy policy = ZUTF_STRICT) {
    size_t size;
    str text = zrtFileReadText(dir.write("f", fromHex(hex)).c_str(), encoding, policy, &size);
    if (!text) return zrtErrorMessage(zrtGetError());
    // Holds only for text without a NUL inside, so keep such input out of this helper.
    EXPECT_EQ(size, strlen(text));
    return test::takeText(text);
  }

  test::TempDir dir;
};

TEST_F(TextFile, ReadsByMarkRequestOrGuess) {
  EXPECT_EQ(read("", ZENCODING_UNKNOWN), "");
  EXPECT_EQ(read("efbbbf61", ZENCODING_UNKNOWN), "a");
  EXPECT_EQ(read("fffe4100", ZENCODING_UNKNOWN), "A");
  // There is no mark, but each zero byte comes before its letter, which points to big-endian.
  EXPECT_EQ(read("004100420043", ZENCODING_UNKNOWN), "ABC");
  EXPECT_EQ(read("4100", ZENCODING_UTF16_LE), "A");
  EXPECT_EQ(read("61ff", ZENCODING_UTF8, ZUTF_REPLACE), "a\uFFFD");
  EXPECT_EQ(read("fffe4100", ZENCODING_UTF16_BE),
            "the file BOM conflicts with the requested encoding");
  EXPECT_EQ(read("ff", ZENCODING_UNKNOWN), "the file is not valid detectable Unicode text");
  // d800 is half of a surrogate pair, with no other half.
  EXPECT_EQ(read("00d8", ZENCODING_UTF16_LE), "failed to decode the file as Unicode text");
  EXPECT_EQ(read("efbbbf61ff", ZENCODING_UTF8), "invalid UTF-8 text");
  // The offset counts from after the mark: ff is byte 4 of the file but byte 1 of the text.
  EXPECT_STREQ(zrtErrorData(zrtErrorCause(zrtGetError())), "offset=1");
  zrtClearError();
}

TEST_F(TextFile, WritesInTheRequestedEncoding) {
  string path = dir / "f";
  for (auto write : {zrtFileWriteText, zrtFileWriteTextAtomic}) {
    ASSERT_TRUE(write(path.c_str(), strView("é"), ZENCODING_UTF8, ZUTF_STRICT, true));
    EXPECT_EQ(dir.read("f"), fromHex("efbbbfc3a9"));
    ASSERT_TRUE(write(path.c_str(), strView("😀"), ZENCODING_UTF16_BE, ZUTF_STRICT, false));
    EXPECT_FAILS(write(path.c_str(), strView("\xff"), ZENCODING_UTF8, ZUTF_STRICT, false),
                 ZERR_VALUE, "invalid UTF-8 text");
    EXPECT_FAILS(write(path.c_str(), {}, ZENCODING_UNKNOWN, ZUTF_STRICT, false), ZERR_ARGUMENT);
    // The pair d83d de00 is the emoji written above, so neither failed write touched the file.
    EXPECT_EQ(dir.read("f"), fromHex("d83dde00"));
  }
}

}  // namespace
}  // namespace zrt::file
