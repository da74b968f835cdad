/*
 * Runs the HTTP/1 head parsers over literal requests and responses and compares a short text form
 * of each result with the expected one. Table tests go through expectParse, which parses the whole
 * input and then each shorter prefix, so a row also pins when its answer may first appear. The
 * other tests call the library directly for what that text form does not show: a field array that
 * is too small, the recorded error, and a head spread over a buffer chain.
 */
#include "testing/test.h"
#include "zrt/http/http_testing.h"
#include "zrt/http1_net.h"

namespace zrt::test {
namespace {

const std::string kStart = "GET / HTTP/1.1\r\n";

std::string parsed(uint32 flags = 0) { return "flags " + std::to_string(flags); }

// The flags with the fields, "more", or the error.
std::string parse(std::string_view text, const zhttp1limits* limits = nullptr) {
  zhttpfield fields[100];
  zhttp1head head;
  zhttp1errorinfo info;
  zrtHttp1HeadInit(&head, fields, std::size(fields));
  // A response cut to fewer than four bytes goes to the request parser. Such a prefix passes in
  // expectParse only if that parser still wants more.
  auto parser = text.starts_with("HTTP") ? zrtHttp1ResponseParse : zrtHttp1RequestParse;
  zhttp1status status = parser(bytesView(text), &head, limits, &info);
  zrtClearError();
  if (status != ZHTTP1_READY) {
    // A head that is not ready must hold no length, fields, method or kind, so that a caller
    // cannot take a half-read one for a result.
    EXPECT_EQ(head.Bytes + head.FieldCount + head.Method.Size + head.Kind, 0u);
    return status == ZHTTP1_MORE ? "more" : describe(info);
  }
  return parsed(head.Flags) + describe(fields, head.FieldCount);
}

// Also holds that no prefix gets another answer than "more" or the same.
void expectParse(const std::string& text, std::string_view expected,
                 const zhttp1limits* limits = nullptr) {
  std::string whole = parse(text, limits);
  // If `expected` lists no fields, the result is compared only up to its first "[", so a row can
  // check the flags alone. An error has no "[" and is compared in full.
  EXPECT_EQ(whole.substr(0, expected.find('[') == expected.npos ? whole.find('[') : whole.npos),
            expected)
      << text;
  // Covers the empty prefix up to all but the last byte. An error may thus show early, but must
  // already have its final code, offset and line.
  for (size_t size = 0; size < text.size(); ++size) {
    std::string partial = parse(text.substr(0, size), limits);
    EXPECT_TRUE(partial == "more" || partial == whole) << text << " cut at " << size;
  }
}

TEST(Http1Head, StartLines) {
  // Offsets are often the start of the refused part, not the offending byte: "G(T" fails at 0,
  // where the method starts. The status "2000" starts at 9 and fails at 12, its fourth digit,
  // where a space should be. A response needs the space after its status even if the reason is
  // empty, so "999 " passes and "200" does not.
  for (auto [line, expected] : std::initializer_list<std::pair<std::string, std::string>>{
           {"GET /\x80?a HTTP/1.1", parsed(ZHTTP1_KEEP_ALIVE)},
           {"get * HTTP/1.0", parsed()},
           {"\r\nGET / HTTP/1.1", errorAt(ZHTTP1_ERROR_START_LINE, 0, 1)},
           {"GET /", errorAt(ZHTTP1_ERROR_START_LINE, 0, 1)},
           {"G(T / HTTP/1.1", errorAt(ZHTTP1_ERROR_METHOD, 0, 1)},
           {"GET  / HTTP/1.1", errorAt(ZHTTP1_ERROR_TARGET, 4, 1)},
           {"GET /a#b HTTP/1.1", errorAt(ZHTTP1_ERROR_TARGET, 4, 1)},
           {"GET /\t HTTP/1.1", errorAt(ZHTTP1_ERROR_TARGET, 4, 1)},
           {"GET / HTTP/1.1 ", errorAt(ZHTTP1_ERROR_VERSION, 6, 1)},
           {"GET / HTTP/1.2", errorAt(ZHTTP1_ERROR_VERSION, 6, 1)},
           {"GET / HTTP/1.1\nA: b", errorAt(ZHTTP1_ERROR_LINE_END, 14, 1)},
           {"GET /\r HTTP/1.1", errorAt(ZHTTP1_ERROR_LINE_END, 5, 1)},
           {"HTTP/1.1 999 ", parsed(ZHTTP1_KEEP_ALIVE)},
           {"HTTP/1.1 200", errorAt(ZHTTP1_ERROR_START_LINE, 0, 1)},
           {"HTTP/2.0 200 OK", errorAt(ZHTTP1_ERROR_VERSION, 0, 1)},
           {"HTTP/1.1 099 OK", errorAt(ZHTTP1_ERROR_STATUS, 9, 1)},
           {"HTTP/1.1 2000 OK", errorAt(ZHTTP1_ERROR_STATUS, 12, 1)},
           {"HTTP/1.1 200 O\x7F", errorAt(ZHTTP1_ERROR_REASON, 13, 1)}}) {
    expectParse(line + "\r\n\r\n", expected);
  }
}

TEST(Http1Head, FieldsAndWaysToSmuggle) {
  // Value errors are placed at the value's start: "Content-Length: " is 16 bytes, so its value is
  // at 16 + 16 = 32. In "A : b\r\nB: c\nC: d" the bare LF at 16 + 7 + 4 = 27 wins over the bad
  // name at 16. The prefixes ending before that LF must therefore give "more", not the name's
  // error. Repeated lengths pass if their numbers are equal, as 5 and 05 are, and the largest is
  // 2^64 - 1. The chunked flag needs "chunked" to come last, so a later "gzip" clears it.
  for (auto [lines, expected] : std::initializer_list<std::pair<std::string, std::string>>{
           {"A: \tx \ty\t \r\nB:\r\nC_3:b:\xFF",
            parsed(ZHTTP1_KEEP_ALIVE) + "[A=x \ty][B=][C_3=b:\xFF]"},
           {"A-rather-long-name-with-2-digits_and_more: v", parsed(ZHTTP1_KEEP_ALIVE)},
           {"A : b", errorAt(ZHTTP1_ERROR_FIELD_NAME, 16, 2)},
           {"A: b\r\n\tfolded", errorAt(ZHTTP1_ERROR_FIELD_NAME, 22, 3)},
           {": b", errorAt(ZHTTP1_ERROR_FIELD_NAME, 16, 2)},
           {"A: a value longer than a vector\x01", errorAt(ZHTTP1_ERROR_FIELD_VALUE, 19, 2)},
           {"A : b\r\nB: c\nC: d", errorAt(ZHTTP1_ERROR_LINE_END, 27, 3)},
           {"Content-Length: 5, 05\r\ncontent-length: 5",
            parsed(ZHTTP1_KEEP_ALIVE | ZHTTP1_CONTENT_LENGTH)},
           {"Content-Length: 18446744073709551615",
            parsed(ZHTTP1_KEEP_ALIVE | ZHTTP1_CONTENT_LENGTH)},
           {"Content-Length: 18446744073709551616", errorAt(ZHTTP1_ERROR_CONTENT_LENGTH, 32, 2)},
           {"Content-Length: +5", errorAt(ZHTTP1_ERROR_CONTENT_LENGTH, 32, 2)},
           {"Content-Length: 5,", errorAt(ZHTTP1_ERROR_CONTENT_LENGTH, 32, 2)},
           {"Content-Length:", errorAt(ZHTTP1_ERROR_CONTENT_LENGTH, 31, 2)},
           {"Content-Length: 5, 6x", errorAt(ZHTTP1_ERROR_CONFLICTING_CONTENT_LENGTH, 32, 2)},
           {"Content-Length: 5\r\nContent-Length: 6",
            errorAt(ZHTTP1_ERROR_CONFLICTING_CONTENT_LENGTH, 51, 3)},
           {"Transfer-Encoding: Chunked",
            parsed(ZHTTP1_KEEP_ALIVE | ZHTTP1_CHUNKED | ZHTTP1_TRANSFER_ENCODING)},
           {"Transfer-Encoding: x ; y = \"z,\" , chunked",
            parsed(ZHTTP1_KEEP_ALIVE | ZHTTP1_CHUNKED | ZHTTP1_TRANSFER_ENCODING |
                   ZHTTP1_TRANSFER_OTHER)},
           {"Transfer-Encoding: chunked\r\nTransfer-Encoding: gzip",
            parsed(ZHTTP1_KEEP_ALIVE | ZHTTP1_TRANSFER_ENCODING | ZHTTP1_TRANSFER_OTHER)},
           {"Transfer-Encoding: chunked, chunked",
            errorAt(ZHTTP1_ERROR_UNSUPPORTED_TRANSFER_ENCODING, 0, 0)},
           {"Transfer-Encoding: chunked;a=b", errorAt(ZHTTP1_ERROR_TRANSFER_ENCODING, 35, 2)},
           {"Transfer-Encoding: chunked,", errorAt(ZHTTP1_ERROR_TRANSFER_ENCODING, 35, 2)},
           {"Transfer-Encoding: ,chunked", errorAt(ZHTTP1_ERROR_TRANSFER_ENCODING, 35, 2)},
           {"Transfer-Encoding: ", errorAt(ZHTTP1_ERROR_TRANSFER_ENCODING, 35, 2)},
           {"Connection: keep-alive,, CLOSE", parsed(ZHTTP1_CONNECTION_CLOSE)},
           {"Connection: a b", errorAt(ZHTTP1_ERROR_CONNECTION, 28, 2)},
           {"Upgrade: websocket\r\nConnection: Upgrade",
            parsed(ZHTTP1_KEEP_ALIVE | ZHTTP1_UPGRADE)},
           {"Upgrade: ,\r\nConnection: Upgrade", parsed(ZHTTP1_KEEP_ALIVE)},
           {"Upgrade: a/", errorAt(ZHTTP1_ERROR_UPGRADE, 25, 2)}}) {
    expectParse(kStart + lines + "\r\n\r\n", expected);
  }
  // Version 1.0 keeps the connection only if asked to, and does not allow a transfer coding at
  // all.
  expectParse("GET / HTTP/1.0\r\nConnection: Keep-Alive\r\n\r\n", parsed(ZHTTP1_KEEP_ALIVE));
  expectParse("GET / HTTP/1.0\r\nTransfer-Encoding: chunked\r\n\r\n",
              errorAt(ZHTTP1_ERROR_UNSUPPORTED_TRANSFER_ENCODING, 0, 0));
}

TEST(Http1Head, LimitsAreExact) {
  // The limits are, in order, the head's bytes, the start line's, a field line's and the number of
  // fields. Line ends count only towards the first: 14 + 2 for the start line, 4 + 2 for the field
  // and 2 for the blank line make 24. The first row meets each limit exactly, and the later ones
  // go below one at a time. A head limit of 3 is refused as an argument.
  for (auto [limits, expected] : std::initializer_list<std::pair<zhttp1limits, std::string>>{
           {{24, 14, 4, 1}, parsed(ZHTTP1_KEEP_ALIVE)},
           {{23, 14, 4, 1}, errorAt(ZHTTP1_ERROR_HEAD_TOO_LARGE, 0, 0)},
           {{21, 14, 4, 1}, errorAt(ZHTTP1_ERROR_HEAD_TOO_LARGE, 0, 0)},
           {{24, 13, 4, 1}, errorAt(ZHTTP1_ERROR_START_LINE_TOO_LARGE, 0, 1)},
           {{24, 14, 3, 1}, errorAt(ZHTTP1_ERROR_FIELD_LINE_TOO_LARGE, 16, 2)},
           {{24, 14, 4, 0}, errorAt(ZHTTP1_ERROR_TOO_MANY_FIELDS, 16, 2)},
           {{3, 14, 4, 1}, errorAt(ZHTTP1_ERROR_ARGUMENT, 0, 0)}}) {
    // The bytes of "body" lie past the head and must not count towards its limit.
    expectParse(kStart + "A: b\r\n\r\nbody", expected, &limits);
  }
}

TEST(Http1Head, AsksForALargerArrayWithoutTouchingTheSmallOne) {
  std::string text = "PUT /x HTTP/1.1\r\n";
  for (int i = 0; i < 40; ++i) text += "N" + std::to_string(i) + ": " + std::to_string(i) + "\r\n";
  text += "\r\n";
  // Zeroed, so that a null name afterwards shows that the parser wrote nothing to the array.
  zhttpfield fields[40]{};
  zhttp1head head;
  zrtHttp1HeadInit(&head, fields, 39);
  ASSERT_EQ(zrtHttp1RequestParse(bytesView(text), &head, nullptr, nullptr), ZHTTP1_FIELDS);
  // The count is the capacity needed, not the number stored, so a caller can size the array from
  // it and parse again.
  EXPECT_EQ(head.FieldCount, 40u);
  EXPECT_EQ(fields[0].Name.Data, nullptr);
  // Lookup has to fail here, since the count is 40 but no field has been stored.
  EXPECT_FAILS(zrtHttp1Field(&head, "n0"_v), ZERR_STATE);

  // The same head is parsed again without another init; the array and its capacity are inputs that
  // the first parse left in place.
  head.FieldCapacity = 40;
  ASSERT_EQ(zrtHttp1RequestParse(bytesView(text), &head, nullptr, nullptr), ZHTTP1_READY);
  EXPECT_EQ(head.Bytes, text.size());
  EXPECT_EQ(head.MethodCode, ZHTTP_METHOD_PUT);
  // The names were sent as "N0" and "N39", so this also holds that lookup ignores case.
  EXPECT_EQ(copyOf(zrtHttp1Field(&head, "n0"_v)->Value), "0");
  EXPECT_EQ(copyOf(zrtHttp1Field(&head, "n39"_v)->Value), "39");
}

TEST(Http1Head, ErrorNamesItsPlace) {
  zhttp1head head{};
  EXPECT_EQ(zrtHttp1RequestParse(bytesView(kStart + "A\n"), &head, nullptr, nullptr), ZHTTP1_ERROR);
  EXPECT_STREQ(zrtErrorOperation(zrtGetError()), "parse-http1-request");
  EXPECT_STREQ(zrtErrorData(zrtGetError()), "offset=17;line=2");
  EXPECT_ERROR(ZERR_PROTOCOL, "HTTP/1 line contains a bare LF");
}

TEST(Http1Head, ReadsAcrossTheBlocksOfAChain) {
  const std::string text = kStart + "Host: a\r\n\r\nrest";
  // The head is 16 + 9 + 2 = 27 bytes, so the first limit just fits it and the second is one
  // short. The order matters: the error checked after the loop is the one that the second run
  // leaves.
  for (size_t maxHead : {27, 26}) {
    zhttp1limits limits{maxHead, 100, 100, 100};
    znetbuf chain;
    zrtNetBufInit(&chain, nullptr);
    zhttpfield field;
    zhttp1head head{.Fields = &field, .FieldCapacity = 1};
    for (size_t i = 0; i < text.size(); ++i) {
      // Each byte is appended on its own and borrowed from `text`, which outlives the chain.
      ASSERT_TRUE(zrtNetBufAppendBorrow(&chain, &text[i], 1));
      zhttp1status atEnd = maxHead == 27 ? ZHTTP1_READY : ZHTTP1_ERROR;
      // At i = 26 the chain holds 27 bytes, and the answer must then stay the same while "rest"
      // arrives. With a limit of 26, no end is found in the first 26 bytes, so the parser is shown
      // 27 and reports the excess.
      ASSERT_EQ(zrtHttp1RequestParseBuffer(&chain, &head, &limits, nullptr),
                i < 26 ? ZHTTP1_MORE : atEnd);
    }
    EXPECT_EQ(describe(&field, head.FieldCount), maxHead == 27 ? "[Host=a]" : "");
    // Parsing may join blocks but consumes nothing; dropping the head's bytes is left to the
    // caller.
    EXPECT_EQ(chain.Size, text.size());
    zrtNetBufClear(&chain);
  }
  EXPECT_ERROR(ZERR_RANGE, "HTTP/1 Header exceeds its limit");
}

}  // namespace
}  // namespace zrt::test
