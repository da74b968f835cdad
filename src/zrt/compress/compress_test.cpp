/*
 * Checks the push codecs by round trips, fixed hex streams and forced failures. zlib's own inflate
 * serves as an independent reader of what the encoder writes. The helper inflated() turns an error
 * into "!" and its message, so one string comparison covers both success and the exact failure.
 * Its step argument cuts the input into pieces, which reaches the states that lie between two
 * writes. Random data comes from fixed seeds, so a failure repeats.
 */
#include <zlib.h>

#include <random>

#include "testing/memory_testing.h"
#include "zrt/compress/compress_testing.h"

namespace zrt::test {
namespace {

// Random bytes that repeat after `period`, so that a compressor finds matches at that distance.
std::string repeating(size_t period, size_t size) {
  // Seeded by the period, so equal arguments give equal text. A period of 3 and a size of 7 give
  // the pattern abcabca.
  std::mt19937 random(period);
  std::string text;
  for (size_t i = 0; i < size; i++) text += i < period ? char(random()) : text[i - period];
  return text;
}

// By zlib's own wrappers, which share nothing with ours.
std::string unwrappedByZlib(const std::string& data, int bits) {
  z_stream stream = {};
  inflateInit2(&stream, bits);
  // Z_FINISH in a single call needs room for the whole text; the round trip passes 110000 bytes,
  // well under 1 << 20.
  std::string text(1 << 20, 0);
  stream.next_in = (Bytef*)data.data(), stream.avail_in = data.size();
  stream.next_out = (Bytef*)text.data(), stream.avail_out = text.size();
  EXPECT_EQ(inflate(&stream, Z_FINISH), Z_STREAM_END);
  text.resize(stream.total_out);
  inflateEnd(&stream);
  return text;
}

TEST(Compress, EveryFormatAndWindowSurvivesTheRoundTrip) {
  ExpectNoLeaks noLeaks;
  for (uint8 bits = 8; bits <= 15; bits++) {
    // The first part has matches within the smallest window, 200 being under 256. The second
    // repeats one byte past the window, at 257 for 8 bits, where the encoder must not refer back.
    std::string text = repeating(200, 40000) + repeating((1 << bits) + 1, 70000);
    std::string raw = deflated(text, writing(ZDEFLATE_RAW, bits));
    std::string zlib = deflated(text, writing(ZDEFLATE_ZLIB, bits));
    std::string gzip = deflated(text, writing(ZDEFLATE_GZIP, bits));
    EXPECT_EQ(uint8(zlib[0]), (bits - 8) << 4 | 8);
    EXPECT_TRUE(unwrappedByZlib(zlib, bits) == text && unwrappedByZlib(gzip, 16 + 15) == text);
    EXPECT_TRUE(inflated(raw, reading(ZINFLATE_RAW, bits), 1000) == text);
    EXPECT_TRUE(inflated(raw, reading(ZINFLATE_DEFLATE, bits)) == text);
    // Steps of 1 and 7 split the wrappers between writes. Two gzip members in a row must read as
    // one text.
    EXPECT_TRUE(inflated(zlib, reading(ZINFLATE_DEFLATE, bits), 1) == text);
    EXPECT_TRUE(inflated(gzip + gzip, reading(ZINFLATE_GZIP, bits), 7) == text + text);
  }
  // Ten header bytes, the empty block 0300, then a zero checksum and a zero size: 20 bytes.
  EXPECT_EQ(toHex(deflated("", writing(ZDEFLATE_GZIP))),
            "1f8b08000000000000ff03000000000000000000");
}

TEST(Compress, TheDecoderHoldsToItsWindowExactly) {
  for (uint8 bits : {8, 9, 14}) {
    // The encoder keeps its largest window, so it can write matches at both distances. With 8 bits
    // the decoder must take 256 and refuse 257.
    for (size_t distance : {1 << bits, (1 << bits) + 1}) {
      std::string text = repeating(distance, 3 * distance);
      bool accepted =
          inflated(deflated(text, writing(ZDEFLATE_RAW)), reading(ZINFLATE_RAW, bits)) == text;
      EXPECT_EQ(accepted, distance == 1u << bits) << distance;
    }
  }
  // The wrapper announces a larger window than the 14 bits the decoder allows.
  EXPECT_EQ(inflated(deflated("a", writing(ZDEFLATE_ZLIB)), reading(ZINFLATE_ZLIB, 14))[0], '!');
}

TEST(Compress, ReadsWrappersAndRefusesDamagedOnesAtAnyCut) {
  const std::string header = "1f8b08000000000000ff", body = "4b0400", trailer = "43beb7e801000000";
  // Flags 1e ask for every optional field: two extra bytes, the name "n", the comment "c" and a
  // header checksum.
  const std::string full =
      "1f8b081e0000000000ff"
      "02007879"
      "6e00"
      "6300";
  uint32 crc = crc32(0, (const Bytef*)fromHex(full).data(), full.size() / 2);
  // The header checksum is the low half of the CRC-32, low byte first.
  const std::string sum = toHex(std::string{char(crc), char(crc >> 8)});
  const struct {
    zinflateformat format;
    std::string hex, result;
  } cases[] = {
      {ZINFLATE_GZIP, full + sum + body + trailer, "a"},
      {ZINFLATE_GZIP, full + "0000" + body + trailer, "!gzip Header checksum is invalid"},
      {ZINFLATE_GZIP, "1f8b08080000000000ff" + std::string(60, '6'),
       "!gzip Header exceeds its configured limit"},
      {ZINFLATE_GZIP, "1f8b08200000000000ff", "!gzip Header is invalid"},
      {ZINFLATE_GZIP, header + body + "43beb7e802000000",
       "!gzip trailer checksum or size is invalid"},
      {ZINFLATE_GZIP, header + body + "43beb7e901000000",
       "!gzip trailer checksum or size is invalid"},
      {ZINFLATE_GZIP, header + body + trailer + "00", "!gzip stream is truncated"},
      {ZINFLATE_GZIP, header + body, "!gzip stream is truncated"},
      {ZINFLATE_GZIP, header + "4b", "!DEFLATE stream is corrupt or truncated"},
      {ZINFLATE_GZIP, "", "!gzip stream is truncated"},
      {ZINFLATE_ZLIB, "789c" + body + "00620062", "a"},
      {ZINFLATE_ZLIB, "789c" + body + "00620063", "!DEFLATE stream is corrupt or truncated"},
      {ZINFLATE_DEFLATE, "0300", ""},
      {ZINFLATE_DEFLATE, "78", "!deflate stream is truncated"},
      {ZINFLATE_RAW, "07", "!DEFLATE stream is corrupt or truncated"}};
  for (auto& [format, hex, result] : cases) {
    zinflateconfig config = reading(format);
    // The full header takes 20 bytes with its checksum and fits. The name without an end makes 10
    // + 30 = 40 and must fail.
    config.GzipHeaderLimit = 32;
    for (size_t step : {1, 3, 100}) EXPECT_EQ(inflated(fromHex(hex), config, step), result) << hex;
  }
  // In one piece only: cut after the third byte, the decoder would be done already and refuse the
  // next write with a state error instead.
  EXPECT_EQ(inflated(fromHex(body + "00"), reading(ZINFLATE_RAW)),
            "!DEFLATE stream contains trailing data");
}

TEST(Compress, ABombStopsAtItsLimit) {
  std::string bomb = deflated(std::string(5'000'000, 0), writing(ZDEFLATE_GZIP));
  zinflateconfig config = reading(ZINFLATE_GZIP);
  config.OutputLimit = 10'000'000;
  // The limit spans both members: twice 5,000,000 bytes just fit, and one byte less must fail.
  EXPECT_EQ(inflated(bomb + bomb, config).size(), config.OutputLimit);
  config.OutputLimit--;
  EXPECT_EQ(inflated(bomb + bomb, config), "!Inflate output exceeds its configured limit");
}

TEST(Compress, EachFlushMakesAllInputReadableEvenWithNothingNew) {
  zdeflateconfig config = writing(ZDEFLATE_RAW);
  zinflateconfig inverse = reading(ZINFLATE_RAW);
  Deflate encoder(zrtDeflateCreate(&config));
  Inflate decoder(zrtInflateCreate(&inverse));
  std::mt19937 random(1);
  std::string sent, received;
  for (int i = 0; i < 300; i++) {
    // About half the rounds send nothing, so flushes also follow each other with no input between
    // them.
    std::string piece = random() % 2 ? "" : repeating(1 + random() % 20000, random() % 20000), data;
    auto flush = zdeflateflush(random() % ZDEFLATE_FLUSH_FINISH);
    sent += piece;
    ASSERT_TRUE(zrtDeflateWrite(encoder.get(), bytesView(piece), flush, appendTo, &data));
    ASSERT_TRUE(zrtInflateWrite(decoder.get(), bytesView(data), false, appendTo, &received));
    // A flush ends in an empty stored block, whose last bytes are 0000ffff, and the decoder must
    // by then have returned all that was sent.
    ASSERT_TRUE(!flush || (data.ends_with(fromHex("0000ffff")) && received == sent));
  }
}

TEST(Compress, AProcedureCanStopItsWriteButNotPullTheObjectAway) {
  // Declared before the encoder, so it is destroyed after it and sees whether the refused destroy
  // still left the handle its object.
  ExpectNoLeaks noLeaks;
  Deflate encoder(zrtDeflateCreate(nullptr));
  auto meddle = [](zbytesview, ptr data) {
    auto* self = static_cast<zdeflate*>(data);
    zrtDeflateDestroy(self);
    EXPECT_ERROR(ZERR_STATE);
    EXPECT_FAILS(zrtDeflateReset(self, nullptr), ZERR_STATE);
    return false;
  };
  auto write = [&](zdeflateoutputproc output) {
    return zrtDeflateWrite(encoder.get(), {}, ZDEFLATE_FLUSH_FINISH, output, encoder.get());
  };
  EXPECT_FAILS(write(meddle), ZERR_CANCELLED, "Deflate output callback stopped encoding");
  // The stopped write leaves the encoder failed, and it stays so until the reset below.
  EXPECT_FAILS(write(nullptr), ZERR_STATE, "Deflate encoder is busy or already terminal");
  EXPECT_TRUE(zrtDeflateReset(encoder.get(), nullptr) && write(nullptr));
  EXPECT_TRUE(zrtDeflateDone(encoder.get()));
  // Output without a procedure is discarded but still counted.
  EXPECT_EQ(zrtDeflateOutputSize(encoder.get()), 20u);
}

TEST(Compress, SurvivesShortMemory) {
  std::string text = repeating(500, 100000);
  failEachAllocation([&] {
    size_t size;
    Owned<uint8> data(zrtDeflateAll(bytesView(text), nullptr, &size));
    // The encoder's defaults write gzip while the decoder's do not read it, so the format is given
    // here.
    zinflateconfig config = reading(ZINFLATE_GZIP);
    Owned<uint8> back(data ? zrtInflateAll({data.get(), size}, &config, &size) : nullptr);
    return back && size == text.size() && back.get()[size] == 0;
  });
}

}  // namespace
}  // namespace zrt::test
