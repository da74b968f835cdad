/*
 * Checks the TLS message code through its exported functions, mostly with messages written as hex
 * text. A table pins the message and offset of each parse fault, and round trips cut every sample
 * at each length before encoding it back. Further tests cover overlapping buffers, the extension
 * writer and its cursors, and the handshake reader under every piece size. The last ones cover the
 * choice of cipher and key share, and key agreement itself. Errors are read back from the library
 * after the call that failed, so each check must come before the next call that could fail.
 */
#include <functional>
#include <vector>

#include "testing/memory_testing.h"
#include "zrt/tls/message/messages.h"
#include "zrt/tls_negotiate.h"

namespace zrt::tls {
namespace {

// Spaces are for the reader.
std::string hex(std::string text) {
  std::erase(text, ' ');
  return test::fromHex(text);
}
// Two digits make a byte, so repeated(3) is three bytes of 0xaa.
std::string repeated(size_t count) { return std::string(2 * count, 'a'); }

// Hides the result type, so that parsers of different messages fit into one table. The result is
// dropped, as the table only holds input that must fail.
template <class Result>
std::function<bool(zbytesview)> parser(bool (*parse)(zbytesview, Result*)) {
  return [=](zbytesview data) {
    Result result;
    return parse(data, &result);
  };
}
// For parsers that also take a version, which is fixed to TLS 1.3 here.
template <class Result>
std::function<bool(zbytesview)> parser(bool (*parse)(ztlsversion, zbytesview, Result*)) {
  return [=](zbytesview data) {
    Result result;
    return parse(ZTLS_VERSION_13, data, &result);
  };
}

// Version, random and an empty session identifier: 2 + 32 + 1 = 35 bytes, so the field that comes
// next is at offset 35.
const std::string kHelloStart = "0303" + repeated(32) + "00";
// The special random is what turns a ServerHello into a retry request, so the same layout falls
// under other rules.
const std::string kRetryStart = "0303" + test::toHex(asText(retryRandom())) + "00";

TEST(TlsCodec, NamesEachFaultAndItsPlace) {
  auto clientHello = parser(zrtTlsClientHelloParse), serverHello = parser(zrtTlsServerHelloParse);
  struct {
    std::function<bool(zbytesview)> parse;
    std::string input;
    cstr message;
    // Counted from the start of whatever was being parsed, which may be an inner vector. The
    // misplaced pre_shared_key is at 4 because one empty extension of 4 bytes precedes it in the
    // extension vector, not because of its place in the ClientHello.
    size_t offset;
  } cases[] = {
      {clientHello, "0303", "TLS ClientHello fixed fields are truncated", 2},
      {clientHello, "0301" + repeated(39), "ZRT requires TLS ClientHello legacy_version 0x0303", 0},
      {clientHello, "0303" + repeated(32) + "21" + repeated(40),
       "TLS ClientHello session identifier is invalid", 34},
      {clientHello, kHelloStart + "0003 130113 0100",
       "TLS ClientHello cipher list length is invalid", 35},
      {clientHello, kHelloStart + "0002 1301 0101",
       "TLS ClientHello does not offer null compression", 40},
      {clientHello, kHelloStart + "0002 1301 0100 00",
       "TLS ClientHello extension length is truncated", 41},
      {clientHello, kHelloStart + "0002 1301 020100 0007 002b0003020304",
       "TLS 1.3 ClientHello requires only null compression", 0},
      {clientHello, kHelloStart + "0002 1301 0100 000c 00170000 00290000 00150000",
       "TLS pre_shared_key must be the final extension", 4},
      {serverHello, kHelloStart + "1301 00 0007 002c00030001aa",
       "TLS cookie is forbidden in a normal ServerHello", 0},
      {serverHello, kRetryStart + "1301 00 0009 00330005001d0001aa",
       "TLS retry key-share must contain exactly one group", 0},
      {zrtTlsExtensionsValidate, "00100000 01100000 00100000",
       "TLS extension type appears more than once", 8},
      {zrtTlsExtensionsValidate, "00100000 001100",
       "TLS extension vector contains a truncated item", 4},
      {parser(zrtTlsGroups), "0004 001d001d", "TLS identifier list contains a duplicate", 2},
      {parser(zrtTlsServerNames), "0008 00000161 00000162",
       "TLS server-name type appears more than once", 4},
      {parser(zrtTlsProtocolSelected), "0004 0161 0162",
       "TLS server selected more than one ALPN protocol", 4},
      {parser(zrtTlsClientKeyShares), "0005 001d0002aa", "TLS key-share key length is invalid", 2},
      {parser(zrtTlsPskModes), "02 0101", "TLS PSK mode appears more than once", 2},
      {parser(zrtTlsClientPsks), "000e 0001aa00000000 0001aa00000000 0021 20" + repeated(32),
       "TLS PSK identity and binder counts differ", 16},
      {parser(zrtTlsClientPsks), "0007 0001aa00000000 0021 1f" + repeated(32),
       "TLS PSK binder length is invalid", 0},
      {parser(zrtTlsCertificateParse), "02 aa", "TLS 1.3 Certificate request context is truncated",
       1},
      {parser(zrtTlsCertificateParse), "00 000004 000001aa",
       "TLS 1.3 Certificate entry extensions are truncated", 4},
      {parser(zrtTlsCertificateVerifyParse), "0403 0001 aaaa",
       "TLS CertificateVerify signature length is inconsistent", 2},
      {parser(zrtTlsEncryptedExtensionsParse), "000a 00000000 001c0002003f",
       "TLS record size limit selection is invalid", 4},
      {parser(zrtTlsSessionTicketParse), "00093a81 00000000 00 0001aa 0000",
       "TLS 1.3 ticket lifetime exceeds seven days", 0},
      {parser(zrtTlsKeyUpdateParse), "02", "TLS KeyUpdate request value is invalid", 0},
      {parser(zrtTls12ServerKeyExchangeParse), "03 001d 02aaaa 04030000",
       "TLS 1.2 ServerKeyExchange signature is truncated", 6},
      {parser(zrtTls12CertificateRequestParse), "0140 00020403 00",
       "TLS 1.2 signature list is truncated", 2},
      {parser(zrtTls13CertificateRequestParse), "00 0006 002f00020000",
       "TLS 1.3 certificate-authority list cannot be empty", 0},
      {parser(zrtTlsCompressedCertificateParse), "0001 001000 000001 aaaa",
       "TLS CompressedCertificate length is invalid", 5},
  };
  for (auto& [parse, input, message, offset] : cases) {
    // The temporary string lives until the end of this statement, so the view is good for the
    // whole parse.
    EXPECT_FALSE(parse(bytesView(hex(input)))) << message;
    // Compares the complete error data, so a fault reported without its place fails too.
    EXPECT_EQ(zrtErrorData(zrtGetError()), "offset=" + std::to_string(offset)) << message;
    EXPECT_ERROR(ZERR_PROTOCOL, message);
  }
}

// Every cut of the body fails with an error, and the whole encodes to what it was parsed from.
template <class View>
void expectRoundTrip(const std::string& text, auto parse, size_t (*size)(const View*),
                     bool (*encode)(const View*, void*, size_t), size_t validCut = ZRT_NPOS) {
  SCOPED_TRACE(text);
  // The output starts as question marks, so a write by a refused encode would show.
  std::string body = hex(text), output(body.size(), '?');
  View view;
  for (size_t cut = 0; cut < body.size(); ++cut) {
    // Each cut gets a buffer of its own, so a read past the end leaves that buffer instead of
    // finding the rest of the message. The cut at 0 must fail as a protocol error too, not as a
    // bad argument.
    std::vector<uint8> part(body.begin(), body.begin() + cut);
    // Some messages are complete without their optional tail, so the cut just before it parses and
    // has to be left out.
    if (cut == validCut) continue;
    EXPECT_FAILS(parse(bytesView(part), &view), ZERR_PROTOCOL);
  }
  ASSERT_TRUE(parse(bytesView(body), &view));
  EXPECT_EQ(size(&view), body.size());
  // One byte too few must be refused before anything is written, which the next check confirms.
  EXPECT_FAILS(encode(&view, output.data(), output.size() - 1), ZERR_RANGE);
  EXPECT_EQ(output, std::string(body.size(), '?'));
  EXPECT_TRUE(encode(&view, output.data(), output.size()));
  EXPECT_EQ(output, body);
}

TEST(TlsCodec, EncodesWhatItParses) {
  // With a repeated suite and a repeated scheme, as some clients send them.
  expectRoundTrip(kHelloStart + "0004 13011301 0100 000a 000d0006000408050805",
                  zrtTlsClientHelloParse, zrtTlsClientHelloSize, zrtTlsClientHelloEncode, 43);
  // The retry is already whole without extensions, at 35 bytes of start, 2 of cipher suite and 1
  // of compression: 38. For the ClientHello above it is 35 + 6 + 2 = 43.
  expectRoundTrip(kRetryStart + "1301 00 000d 00330002001d 002c00030001aa", zrtTlsServerHelloParse,
                  zrtTlsServerHelloSize, zrtTlsServerHelloEncode, 38);
  // The version is bound in front because expectRoundTrip calls the parser with just the data and
  // the view.
  expectRoundTrip("00001c20 01020304 01bb 0002aaaa 0008 002a000400000000",
                  std::bind_front(zrtTlsSessionTicketParse, ZTLS_VERSION_13),
                  zrtTlsSessionTicketSize, zrtTlsSessionTicketEncode);
  // The TLS 1.2 form has only a lifetime, here 7200 seconds, and a ticket, here an empty one.
  expectRoundTrip("00001c20 0000", std::bind_front(zrtTlsSessionTicketParse, ZTLS_VERSION_12),
                  zrtTlsSessionTicketSize, zrtTlsSessionTicketEncode);
  expectRoundTrip("0403 0002aabb", zrtTlsCertificateVerifyParse, zrtTlsCertificateVerifySize,
                  zrtTlsCertificateVerifyEncode);
  expectRoundTrip("0140 00020403 0003 0001aa", zrtTls12CertificateRequestParse,
                  zrtTls12CertificateRequestSize, zrtTls12CertificateRequestEncode);
  expectRoundTrip("01 000001aa", zrtTlsCertificateStatusParse, zrtTlsCertificateStatusSize,
                  zrtTlsCertificateStatusEncode);
  expectRoundTrip("0001 001000 000002aabb", zrtTlsCompressedCertificateParse,
                  zrtTlsCompressedCertificateSize, zrtTlsCompressedCertificateEncode);
}

TEST(TlsCodec, MovesOnePayloadButRefusesOtherOverlaps) {
  std::string buffer = hex("aabbcc 00000000 00000000");
  // The payload is the start of the very buffer that all the calls below write to.
  zbytesview payload{bytesView(buffer).Data, 3};
  ztlscertificateentry entry{payload};
  // The message would need 3 + 3 + 3 = 9 of the 11 bytes, so the overlap is the only reason to
  // refuse. A certificate list can hold several payloads, and its encoder moves none of them.
  EXPECT_FAILS(zrtTlsCertificateEncode(ZTLS_VERSION_12, {}, &entry, 1, buffer.data(), 11),
               ZERR_ARGUMENT, "TLS Certificate input overlaps its output");
  ztlscertificateverify verify{ZTLS_SIGNATURE_ED25519, payload};
  // Scheme and length take 4 bytes, so the payload moves from offset 0 to 4 and the message fills
  // 7 bytes.
  ASSERT_TRUE(zrtTlsCertificateVerifyEncode(&verify, buffer.data(), 7));
  // Wraps the message just written, in place: its 7 bytes move up by 4 for the handshake header
  // and fill the buffer exactly.
  ASSERT_TRUE(zrtTlsHandshakeEncode(ZTLS_HANDSHAKE_CERTIFICATE_VERIFY, {payload.Data, 7},
                                    buffer.data(), buffer.size()));
  EXPECT_EQ(buffer, hex("0f000007 0807 0003 aabbcc"));
}

TEST(TlsCodec, WriterAppendsWholeExtensionsThatACursorReadsBack) {
  uint8 buffer[100];
  ztlswriter writer;
  std::string binder = hex(repeated(32));
  zbytesview name = bytesView("h2");
  // The second group is 0x011d. It shares its low byte with 0x001d and must not be taken for a
  // repeat of it.
  ztlskeyshare shares[] = {{ZTLS_GROUP_X25519, name}, {ZTLS_GROUP_X25519 + 256, name}};
  ztlspsk psk{name, 7, bytesView(binder)};
  ASSERT_TRUE(zrtTlsWriterInit(&writer, buffer, sizeof buffer) &&
              zrtTlsWriterHostName(&writer, name) && zrtTlsWriterProtocols(&writer, &name, 1) &&
              zrtTlsWriterClientKeyShares(&writer, shares, 2));
  // A retry group is a key_share extension as well, and the client shares have already added one.
  EXPECT_FAILS(zrtTlsWriterRetryGroup(&writer, ZTLS_GROUP_X448), ZERR_EXISTS);
  // The cookie lies exactly where the next extension would be written.
  EXPECT_FAILS(zrtTlsWriterRetryCookie(&writer, {buffer + writer.Size, 1}), ZERR_ARGUMENT);
  ASSERT_TRUE(zrtTlsWriterClientPsks(&writer, &psk, 1));
  // The extensions so far take 11 + 9 + 18 + 49 = 87 of the 100 bytes, and this cookie would need
  // 4 + 2 + 32 = 38 more.
  EXPECT_FAILS(zrtTlsWriterRetryCookie(&writer, bytesView(binder)), ZERR_RANGE);
  // Holds just the four extensions that succeeded, so the refused ones left no partial bytes
  // behind.
  EXPECT_EQ(asText(zrtTlsWriterData(&writer)),
            hex("0000 0007 0005 00 0002 6832  0010 0005 0003 02 6832"
                "0033 000e 000c 001d00026832 011d00026832"
                "0029 002d 0008 0002 6832 00000007 0021 20" +
                repeated(32)));

  ztlsextension extension;
  ztlspskcursor psks;
  ASSERT_EQ(
      zrtTlsExtensionsFind(zrtTlsWriterData(&writer), ZTLS_EXTENSION_PRE_SHARED_KEY, &extension),
      ZTLS_ITEM_VALUE);
  ASSERT_TRUE(zrtTlsClientPsks(extension.Data, &psks));
  // The struct is cleared first, so the age checked below must come from the cursor and not from
  // the value that was written.
  EXPECT_EQ(zrtTlsPsksRead(&psks, &(psk = {})), ZTLS_ITEM_VALUE);
  EXPECT_EQ(psk.ObfuscatedAge, 7u);
  EXPECT_EQ(zrtTlsPsksRead(&psks, &psk), ZTLS_ITEM_DONE);
}

TEST(TlsCodec, CursorTellsARepeatFromTheSameLowByte) {
  // Types 0x0010, 0x0110 and 0x0010 again. All end in the same byte, but only the third repeats an
  // earlier one.
  std::string vector = hex("00100000 01100000 00100000");
  ztlsextensioncursor cursor;
  ztlsextension extension;
  ASSERT_TRUE(zrtTlsExtensionsInit(&cursor, bytesView(vector)));
  for (ztlsitemresult expected : {ZTLS_ITEM_VALUE, ZTLS_ITEM_VALUE, ZTLS_ITEM_ERROR}) {
    EXPECT_EQ(zrtTlsExtensionsRead(&cursor, &extension), expected);
  }
  // The cursor stays at the item that failed: two extensions of 4 bytes come before it.
  EXPECT_EQ(cursor.Offset, 8u);
  EXPECT_ERROR(ZERR_PROTOCOL);
}

TEST(TlsHandshakeReader, GivesTheSameMessagesAtAnyCut) {
  using Messages = std::vector<std::pair<char, std::string>>;
  const Messages messages = {{ZTLS_HANDSHAKE_SERVER_HELLO_DONE, ""},
                             {ZTLS_HANDSHAKE_CERTIFICATE, hex(repeated(200))},
                             {ZTLS_HANDSHAKE_SERVER_HELLO_DONE, ""},
                             {ZTLS_HANDSHAKE_KEY_UPDATE, "\1"}};
  std::string stream;
  // Type and a three-byte length. The bodies are shorter than 256 bytes, so only the last length
  // byte is ever set.
  for (auto& [type, body] : messages) stream += std::string{type, 0, 0, char(body.size())} + body;
  // The stream has 4 + 204 + 4 + 5 = 213 bytes, so the sizes run from single bytes to everything
  // at once.
  for (size_t pieceSize = 1; pieceSize <= stream.size(); ++pieceSize) {
    test::failEachAllocation([&] {
      ztlshandshakereader reader;
      // The limit counts the header too: 204 just admits the body of 200 bytes. Retain is smaller
      // than that on purpose, so that the last check of the loop means something.
      ztlshandshakereaderconfig config{.Limit = 204, .Retain = 100};
      EXPECT_TRUE(zrtTlsHandshakeReaderInit(&reader, &config));
      // Also runs on the early return below, so a reader that failed halfway is still released.
      Defer unit([&] { zrtTlsHandshakeReaderUnit(&reader); });
      Messages read;
      for (size_t at = 0, consumed; at < stream.size(); at += consumed) {
        // Pieces end at multiples of pieceSize even if the reader stopped earlier. With a size of
        // 10, the first message uses 4 bytes, and the next piece is the 6 that are left up to
        // offset 10.
        std::string piece = stream.substr(at, pieceSize - at % pieceSize);
        ztlshandshake message;
        auto result = zrtTlsHandshakeReaderRead(&reader, bytesView(piece), &consumed, &message);
        // An error ends the run before the messages are compared, since the list would be
        // incomplete.
        if (result == ZTLS_ERROR) return false;
        // The body is copied out at once, because the piece it may point into ends with this turn
        // of the loop.
        if (result == ZTLS_OK) read.emplace_back(char(message.Type), asText(message.Body));
      }
      EXPECT_EQ(read, messages) << pieceSize;
      EXPECT_LE(reader.Capacity, config.Retain);
      return true;
    });
  }
}

TEST(TlsHandshakeReader, RefusesALargeMessageByItsHeader) {
  ztlshandshakereader reader;
  ztlshandshake message;
  size_t consumed;
  ASSERT_TRUE(zrtTlsHandshakeReaderInit(&reader, nullptr));
  // The header announces 0x0ffffd bytes. With its own 4 that is 1048577, one more than the default
  // limit of 1 MiB.
  EXPECT_EQ(zrtTlsHandshakeReaderRead(&reader, bytesView(hex("0b0ffffd")), &consumed, &message),
            ZTLS_ERROR);
  EXPECT_ERROR(ZERR_RANGE, "TLS handshake message exceeds the configured limit");
  // One byte less meets the limit exactly, so the reader asks for more. It also shows that the
  // reader still works after the refusal.
  EXPECT_EQ(zrtTlsHandshakeReaderRead(&reader, bytesView(hex("0b0ffffc")), &consumed, &message),
            ZTLS_AGAIN);
  // The announced length alone must not make the reader reserve a megabyte.
  EXPECT_LE(reader.Capacity, 64u);
  zrtTlsHandshakeReaderUnit(&reader);
}

TEST(TlsNegotiation, TakesOurFirstSuiteThatSuitsTheKey) {
  // The client puts c030 first and c02f twice. The last suite, c02b, needs an ECDSA key and can't
  // serve the RSA identity used below.
  std::string offer = hex("c030 c02f c02f c02b");
  ztlsids offered{bytesView(offer)};
  ztlspolicy policy;
  zrtTlsPolicyInit(&policy);
  ztlscipher cipher;
  auto select = [&](ztlsversion version) {
    return zrtTlsCipherSelect(version, &offered, ZTLS_IDENTITY_RSA, policy.Ciphers,
                              policy.CipherCount, &cipher);
  };
  // None of the offered suites belongs to TLS 1.3, which means no match and is not an error.
  EXPECT_EQ(select(ZTLS_VERSION_13), ZTLS_ITEM_DONE);
  ASSERT_EQ(select(ZTLS_VERSION_12), ZTLS_ITEM_VALUE);
  // This is c02f: the order of our policy decides, not the client's, and the repeated entry does
  // no harm.
  EXPECT_EQ(cipher, ZTLS_ECDHE_RSA_AES_128_GCM_SHA256);
}

TEST(TlsNegotiation, AvoidsARetryOnlyIfThePolicySaysSo) {
  std::string groups = hex("001d 0017");
  ztlsids offered{bytesView(groups)};
  const uint16 preferred[] = {ZTLS_GROUP_X25519, ZTLS_GROUP_SECP256R1};
  auto select = [&](std::string shares, ztlskeysharepolicy policy) {
    ztlskeyshareselection selection{};
    // The result is ignored: the first three cases look at the selection, and the last one looks
    // at the error.
    zrtTlsKeyShareSelect(&offered, bytesView(hex(shares)), preferred, 2, policy, &selection);
    return std::pair<int, bool>(selection.Share.Group, selection.Retry);
  };
  using Result = std::pair<int, bool>;
  // Only secp256r1 comes with a share. Preferring a ready share takes it at once, while preferring
  // the group asks for a retry with x25519, our first choice.
  EXPECT_EQ(select("0005 00170001aa", ZTLS_KEY_SHARE_PREFER_READY),
            Result(ZTLS_GROUP_SECP256R1, false));
  EXPECT_EQ(select("0005 00170001aa", ZTLS_KEY_SHARE_PREFER_GROUP),
            Result(ZTLS_GROUP_X25519, true));
  // Without any share a retry can't be avoided, so even this policy falls back to our first group.
  EXPECT_EQ(select("0000", ZTLS_KEY_SHARE_PREFER_READY), Result(ZTLS_GROUP_X25519, true));
  // Both groups were offered, but the shares come in the opposite order to the offer.
  select("000a 00170001aa 001d0001aa", ZTLS_KEY_SHARE_PREFER_READY);
  EXPECT_ERROR(ZERR_PROTOCOL, "TLS key shares are not an ordered subset of supported groups");
}

TEST(TlsKeyShare, AgreesInEveryGroupAndRefusesAPointOfZeros) {
  for (uint16 group :
       {ZTLS_GROUP_X25519, ZTLS_GROUP_X448, ZTLS_GROUP_SECP256R1, ZTLS_GROUP_SECP384R1}) {
    const ztlsgroupinfo& info = *zrtTlsGroupInfo(group);
    struct Side {
      std::vector<uint8> secret, shown, shared;
    };
    Side a{std::vector<uint8>(info.PrivateSize), std::vector<uint8>(info.PublicSize),
           std::vector<uint8>(info.SharedSize)};
    // Copied while the vectors are still all zeros, so b gets the right sizes and zeros keeps a
    // public value of nothing but zeros.
    Side b = a, zeros = a;
    auto derive = [&](Side& own, const Side& peer) {
      return zrtTlsKeyShareDerive(group, bytesView(own.secret), bytesView(peer.shown),
                                  own.shared.data(), own.shared.size());
    };
    for (Side* side : {&a, &b}) {
      ASSERT_TRUE(zrtTlsKeyShareGenerate(group, side->secret.data(), info.PrivateSize,
                                         side->shown.data(), info.PublicSize));
    }
    // Each side derives from its own secret and the other's public value, and the two results must
    // match.
    ASSERT_TRUE(derive(a, b) && derive(b, a));
    EXPECT_EQ(a.shared, b.shared);
    // Comes after the comparison because it is given a.shared as its output. Every group must
    // refuse the zeros with the same error.
    EXPECT_FAILS(derive(a, zeros), ZERR_PROTOCOL, "TLS key-share derivation failed");
  }
}

}  // namespace
}  // namespace zrt::tls
