/*
 * Tests the framing, sealing and opening of TLS records under keys made of fixed bytes. keyFor
 * takes sizes and version from the registry, so one test body can serve suites of both versions.
 * Writer and reader share nothing but equal keys, whose sequence numbers must agree, so a test
 * copies the key before the first record is sealed.
 */
#include "testing/test.h"
#include "zrt/tls/session_testing.h"

namespace zrt::tls {
namespace {

ztlsrecordkey keyFor(ztlscipher cipher) {
  const ztlscipherinfo& suite = *zrtTlsCipherInfo(cipher);
  ztlsrecordkey key;
  EXPECT_TRUE(zrtTlsRecordKeyInit(&key, suite.Version, cipher,
                                  bytesView(std::string(suite.KeySize, 'k')),
                                  bytesView(std::string(suite.IvSize, 'i'))));
  return key;
}

TEST(TlsRecord, FramingSaysWhatIsMissingAndJudgesTheHeaderAlone) {
  // The last five bytes are only room for the header: the payload starts at the front of the same
  // buffer, and the encoder has to move it up.
  std::string encoded = std::string(100, 'p') + "12345";
  ASSERT_TRUE(zrtTlsRecordEncode(ZTLS_RECORD_HANDSHAKE, 0x0301, {spanOf(encoded).data(), 100},
                                 encoded.data(), encoded.size()));
  ztlsrecord record;
  size_t required;
  // Below five bytes the length is still unknown, so only the header is asked for; from then on it
  // is 5 + 100.
  for (size_t size = 0; size <= encoded.size(); size++) {
    EXPECT_EQ(zrtTlsRecordParse({spanOf(encoded).data(), size}, &record, &required),
              size < 105 ? ZTLS_AGAIN : ZTLS_OK);
    EXPECT_EQ(required, size < 5 ? 5u : 105u);
  }
  EXPECT_EQ(asText(record.Payload), std::string(100, 'p'));

  // No payload follows these headers. Type 24 is past application data, 3.0 is no accepted
  // version, and the length 0x4801 is one more than 2^14 + 2048.
  for (auto [header, place] : {std::pair{"1803030000", "offset=0"},
                               {"1603000000", "offset=1"},
                               {"1703034801", "offset=3"}}) {
    EXPECT_EQ(zrtTlsRecordParse(bytesView(test::fromHex(header)), &record, nullptr), ZTLS_ERROR);
    EXPECT_STREQ(zrtErrorData(zrtGetError()), place);
  }
}

TEST(TlsRecord, NoBitOfARecordCanChange) {
  for (ztlscipher cipher :
       {ZTLS_AES_128_GCM_SHA256, ZTLS_CHACHA20_POLY1305_SHA256, ZTLS_ECDHE_RSA_AES_256_GCM_SHA384,
        ZTLS_ECDHE_RSA_CHACHA20_POLY1305_SHA256}) {
    ztlsrecordkey writer = keyFor(cipher), reader = writer;
    const size_t padding = writer.Version == ZTLS_VERSION_13 ? 10 : 0;
    // The last byte is zero to show that stripping the padding stops at the type and leaves the
    // content whole.
    const std::string content("hello\0", 6);
    std::string sealed = content;
    sealed.resize(zrtTlsRecordSealedSize(&writer, content.size(), padding));
    size_t written;
    ASSERT_TRUE(zrtTlsRecordSeal(&writer, ZTLS_RECORD_HANDSHAKE,
                                 {spanOf(sealed).data(), content.size()}, padding, sealed.data(),
                                 sealed.size(), &written));
    EXPECT_EQ(written, sealed.size());
    for (size_t bit = 0; bit < 8 * sealed.size(); bit++) {
      std::string changed = sealed;
      changed[bit / 8] ^= 1 << bit % 8;
      EXPECT_EQ(Insider::open(reader, changed), "") << bit;
    }
    EXPECT_EQ(Insider::open(reader, sealed), char(ZTLS_RECORD_HANDSHAKE) + content);
  }
}

TEST(TlsRecord, WhatAKeyWillNotSealOrOpen) {
  uint8 output[64];
  size_t size;
  auto seal = [&](ztlsrecordkey key, ztlsrecordtype type, size_t padding) {
    return zrtTlsRecordSeal(&key, type, bytesView("ab"), padding, output, sizeof output, &size);
  };
  ztlsrecordkey key = keyFor(ZTLS_AES_128_GCM_SHA256);
  EXPECT_FAILS(seal({}, ZTLS_RECORD_ALERT, 0), ZERR_STATE);
  EXPECT_FAILS(seal(key, ZTLS_RECORD_CHANGE_CIPHER_SPEC, 0), ZERR_VALUE);
  // 5 + 2 + 1 + 41 + 16 = 65 bytes, one more than `output` holds.
  EXPECT_FAILS(seal(key, ZTLS_RECORD_ALERT, 41), ZERR_RANGE,
               "TLS protected record output buffer is too small");
  EXPECT_FAILS(seal(key, ZTLS_RECORD_ALERT, SIZE_MAX), ZERR_RANGE,
               "TLS protected record exceeds its version limit");
  EXPECT_FAILS(seal(keyFor(ZTLS_ECDHE_RSA_AES_128_GCM_SHA256), ZTLS_RECORD_ALERT, 1), ZERR_RANGE);

  ztlsrecordkey writer = key;
  // Type 0 and five bytes of padding make an inner text of six zeros. A buffer of 5 is thus too
  // small, while 6 lets the record decrypt and then fail for want of a type.
  const std::string allZeros = Insider::seal(writer, 0, "", 5);
  ztlsrecord record;
  ztlsrecordtype type;
  ASSERT_EQ(zrtTlsRecordParse(bytesView(allZeros), &record, nullptr), ZTLS_OK);
  EXPECT_FAILS(zrtTlsRecordOpen(&key, &record, output, 5, &type, &size), ZERR_RANGE);
  EXPECT_FAILS(zrtTlsRecordOpen(&key, &record, output, 6, &type, &size), ZERR_PROTOCOL,
               "TLS 1.3 inner plaintext has no valid content type");
  // The limit is tested before the record is looked at, so the same record now gives another
  // error.
  key.Sequence = ZTLS_AES_GCM_RECORD_LIMIT;
  EXPECT_FAILS(zrtTlsRecordOpen(&key, &record, output, 6, &type, &size), ZERR_RANGE,
               "TLS record key usage limit is exhausted");
}

TEST(TlsRecord, AnExplicitNonceIsTheSequenceNumber) {
  ztlsrecordkey key = keyFor(ZTLS_ECDHE_RSA_AES_128_GCM_SHA256);
  // Sealing advances the key, so the second round expects 1.
  for (size_t sequence : {0, 1}) {
    EXPECT_EQ(Insider::seal(key, ZTLS_RECORD_ALERT, "ab").substr(kRecordHeaderSize, 8),
              bigEndian(sequence, 8));
  }
}

}  // namespace
}  // namespace zrt::tls
