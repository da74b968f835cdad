/*
 * Drives the PEM reader and writer through their public functions. Reading cases are whole texts
 * whose blocks and final error are folded into one string, so a case fixes both what was found
 * before an error and where the error lies. Writing cases compare the text exactly and then feed
 * it back to the search.
 */
#include "zrt/pem.h"

#include "testing/test.h"
#include "zrt/core/error.h"

namespace zrt::test {
namespace {

// Each block as "label=content;", and then the error if there is one.
std::string readAll(std::string_view text) {
  zpemcursor cursor{strView(text), 0};
  zpemblock block;
  std::string found;
  // An error left by an earlier case would otherwise be taken for one of this text.
  zrtClearError();
  while (zrtPemRead(&cursor, &block) == ZPEM_BLOCK) {
    size_t size;
    Owned<uint8> data(zrtPemDecodeNew(&block, &size));
    if (!data) break;
    found +=
        std::string(asText(block.Label)) + "=" + std::string(data.get(), data.get() + size) + ";";
  }
  ErrorPtr error(zrtTakeError());
  return error ? found + zrtErrorMessage(error.get()) + " " + zrtErrorData(error.get()) : found;
}

TEST(Pem, FindsBlocksAmongOtherText) {
  // A BEGIN line with label "A" is 17 characters, so offset 17 is its end and 18 the line after
  // it. "YR==" differs from the accepted "YQ==" only in bits that decoding drops, and so is not
  // canonical.
  const std::pair<cstr, cstr> kCases[] = {
      {"prose\n -----BEGIN A-----\n", ""},
      {"x\r-----BEGIN A B----- \t\rYW\r\n Jj\r-----END A B-----", "A B=abc;"},
      {"-----BEGIN A-----\r\n-----END A-----\r\nx\n-----BEGIN B-----\nYQ==\n-----END B-----\n",
       "A=;B=a;"},
      {"-----BEGIN A-----", "PEM begin boundary is missing its line ending offset=17"},
      {"\n-----BEGIN A-----\nYQ==\n", "PEM block is missing its end boundary offset=1"},
      {"-----BEGIN A-----\n-----BEGIN A-----\n-----END A-----",
       "nested PEM begin boundary appears before the matching end offset=18"},
      {"-----BEGIN A-----\n-----END B-----", "PEM begin and end labels do not match offset=18"},
      {"-----BEGIN A------\n", "PEM boundary contains text after its closing hyphens offset=17"},
      {"-----BEGIN A  B-----\n", "PEM boundary has an invalid or missing label offset=0"},
      {"-----BEGIN A\n-----\n", "PEM boundary has an invalid or missing label offset=0"},
      {"-----BEGIN A-----\nYR==\n-----END A-----", "PEM body is not canonical Base64 "},
  };
  for (auto [text, expected] : kCases) EXPECT_EQ(readAll(text), expected) << text;
}

TEST(Pem, WritesLinesOf64Characters) {
  const std::string data(49, '\0'), line = std::string(64, 'A') + "\n";
  auto block = [](const std::string& body) {
    return "-----BEGIN K-----\n" + body + "-----END K-----\n";
  };
  EXPECT_EQ(takeText(zrtPemEncodeNew("K", nullptr, 0)), block(""));
  EXPECT_EQ(takeText(zrtPemEncodeNew("K", data.data(), 48)), block(line));
  EXPECT_FAILS(zrtPemEncodeNew("K-", nullptr, 0), ZERR_VALUE, "PEM label is invalid");

  // The first 48 bytes fill a line and the 49th, a zero byte, becomes "AA==".
  const std::string expected = block(line + "AA==\n");
  char text[200];
  size_t size = 0;
  // A buffer of just the text's length is too small, since the terminating zero needs one more
  // character. The failed call still reports the size, which the next one uses.
  EXPECT_FAILS(zrtPemEncode("K", data.data(), 49, text, expected.size(), &size), ZERR_RANGE);
  ASSERT_TRUE(zrtPemEncode("K", data.data(), 49, text, size + 1, &size));
  EXPECT_EQ(text, expected);
  EXPECT_FAILS(zrtPemEncode("K", text, 3, text, sizeof text, &size), ZERR_ARGUMENT);

  zpemblock found;
  EXPECT_TRUE(zrtPemFind(text, size, "K", &found) && asText(found.Raw) == expected);
  EXPECT_FAILS(zrtPemFind(text, size, "L", &found), ZERR_NOT_FOUND);
}

}  // namespace
}  // namespace zrt::test
