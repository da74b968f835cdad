/*
 * Runs the HTTP body decoder end to end: texts are compressed, fed back in small pieces, and the
 * result is compared with the text or with an error message. The decoded helper folds both
 * outcomes into one string, in which a leading "!" marks a failure, so each expectation is a
 * single comparison.
 */
#include "testing/memory_testing.h"
#include "zrt/compress/compress_testing.h"
#include "zrt/http_decode.h"

namespace zrt::test {
namespace {

std::string gzip(std::string_view text) { return deflated(text, writing(ZDEFLATE_GZIP)); }
std::string zlib(std::string_view text) { return deflated(text, writing(ZDEFLATE_ZLIB)); }

// As a chunked body arrives: its end is known only after its last byte.
std::string decoded(std::string_view codings, std::string_view body, uint32 flags = 0) {
  zhttpfield field = {strView("content-encoding"), strView(codings)};
  zhttpdecodeconfig config;
  zrtHttpDecodeConfigInit(&config);
  // The body of 1001 bytes in the refusal test is exactly one byte over this.
  config.OutputLimit = 1000;
  config.Flags = flags;
  Handle<zhttpdecode, zrtHttpDecodeDestroy> decoder(zrtHttpDecodeCreate(nullptr, 0, nullptr));
  std::string text;
  bool good = zrtHttpDecodeReset(decoder.get(), &field, 1, &config);
  // Five bytes a step split even the ten-byte gzip header across writes; substr shortens the last
  // piece.
  for (size_t at = 0; good && at < body.size(); at += 5) {
    good = zrtHttpDecodeWrite(decoder.get(), bytesView(body.substr(at, 5)), false, appendTo, &text);
  }
  if (!good || !zrtHttpDecodeWrite(decoder.get(), {}, true, appendTo, &text)) {
    return std::string("!") + zrtErrorMessage(zrtGetError());
  }
  EXPECT_TRUE(zrtHttpDecodeDone(decoder.get()));
  EXPECT_EQ(zrtHttpDecodeInputSize(decoder.get()), body.size());
  return text;
}

TEST(HttpDecode, UndoesEachStackOfCodings) {
  ExpectNoLeaks noLeaks;
  EXPECT_EQ(decoded("identity", "text"), "text");
  EXPECT_EQ(decoded("deflate", zlib("text")), "text");
  EXPECT_EQ(decoded("deflate", deflated("text", writing(ZDEFLATE_RAW))), "text");
  EXPECT_EQ(decoded("X-Gzip, identity, deflate", zlib(gzip("text"))), "text");
  EXPECT_EQ(decoded("deflate, gzip", gzip(zlib("text"))), "text");
  // "br" has no decoder, so with this flag the body comes through as it is, gzip layer included.
  EXPECT_EQ(decoded("gzip, br", "text", ZHTTP_DECODE_ALLOW_RAW), "text");
}

TEST(HttpDecode, RefusesWhatIsUnknownDamagedOrTooMuch) {
  ExpectNoLeaks noLeaks;
  std::string large(1001, 'x');
  EXPECT_EQ(decoded("br", ""), "!Content-Encoding contains an unsupported coding");
  EXPECT_EQ(decoded("gzip,gzip,identity,gzip,gzip", ""),
            "!Content-Encoding has too many coding layers");
  EXPECT_EQ(decoded("identity", large), "!HTTP decoded body exceeds its configured limit");
  EXPECT_EQ(decoded("gzip", gzip(large)), "!Inflate output exceeds its configured limit");
  EXPECT_EQ(decoded("deflate", zlib("ab") + "x"), "!deflate stream contains trailing data");
  // Only the inner stream is cut; the outer one is whole, so the error has to come from the second
  // layer.
  EXPECT_EQ(decoded("gzip, gzip", gzip(gzip("text").substr(0, 20))), "!gzip stream is truncated");
}

}  // namespace
}  // namespace zrt::test
