#include "testing/test.h"
#include "zrt/http/http_testing.h"
#include "zrt/http1_net.h"

namespace zrt::test {
namespace {

const std::string kStart = "GET / HTTP/1.1\r\n";

// "flags F" with the fields, "more", or the error.
std::string parse(std::string_view text, const zhttp1limits* limits = nullptr) {
  zhttpfield fields[100];
  zhttp1head head;
  zhttp1errorinfo info;
  zrtHttp1HeadInit(&head, fields, std::size(fields));
  auto parser = text.starts_with("HTTP") ? zrtHttp1ResponseParse : zrtHttp1RequestParse;
  zhttp1status status = parser(bytesView(text), &head, limits, &info);
  zrtClearError();
  if (status != ZHTTP1_READY) {
    EXPECT_EQ(head.Bytes + head.FieldCount + head.Method.Size + head.Kind, 0u);
    return status == ZHTTP1_MORE ? "more" : describe(info);
  }
  return "flags " + std::to_string(head.Flags) + describe(fields, head.FieldCount);
}

// Also holds that no prefix gets another answer than "more" or the same.
void expectParse(const std::string& text, std::string_view expected,
                 const zhttp1limits* limits = nullptr) {
  std::string whole = parse(text, limits);
  EXPECT_EQ(whole.substr(0, expected.find('[') == expected.npos ? whole.find('[') : whole.npos),
            expected)
      << text;
  for (size_t size = 0; size < text.size(); ++size) {
    std::string partial = parse(text.substr(0, size), limits);
    EXPECT_TRUE(partial == "more" || partial == whole) << text << " cut at " << size;
  }
}

TEST(Http1Head, StartLines) {
  for (auto [line, expected] : std::initializer_list<std::pair<std::string, cstr>>{
           {"GET /\x80?a HTTP/1.1", "flags 1"},
           {"get * HTTP/1.0", "flags 0"},
           {"\r\nGET / HTTP/1.1", "error 8 at 0:1"},
           {"GET /", "error 8 at 0:1"},
           {"G(T / HTTP/1.1", "error 9 at 0:1"},
           {"GET  / HTTP/1.1", "error 10 at 4:1"},
           {"GET /a#b HTTP/1.1", "error 10 at 4:1"},
           {"GET /\t HTTP/1.1", "error 10 at 4:1"},
           {"GET / HTTP/1.1 ", "error 11 at 6:1"},
           {"GET / HTTP/1.2", "error 11 at 6:1"},
           {"GET / HTTP/1.1\nA: b", "error 7 at 14:1"},
           {"GET /\r HTTP/1.1", "error 7 at 5:1"},
           {"HTTP/1.1 999 ", "flags 1"},
           {"HTTP/1.1 200", "error 8 at 0:1"},
           {"HTTP/2.0 200 OK", "error 11 at 0:1"},
           {"HTTP/1.1 099 OK", "error 12 at 9:1"},
           {"HTTP/1.1 2000 OK", "error 12 at 12:1"},
           {"HTTP/1.1 200 O\x7F", "error 13 at 13:1"}}) {
    expectParse(line + "\r\n\r\n", expected);
  }
}

TEST(Http1Head, FieldsAndWaysToSmuggle) {
  for (auto [lines, expected] : std::initializer_list<std::pair<std::string, cstr>>{
           {"A: \tx \ty\t \r\nB:\r\nC_3:b:\xFF", "flags 1[A=x \ty][B=][C_3=b:\xFF]"},
           {"A-rather-long-name-with-2-digits_and_more: v", "flags 1"},
           {"A : b", "error 14 at 16:2"},
           {"A: b\r\n\tfolded", "error 14 at 22:3"},
           {": b", "error 14 at 16:2"},
           {"A: a value longer than a vector\x01", "error 15 at 19:2"},
           {"A : b\r\nB: c\nC: d", "error 7 at 27:3"},
           {"Content-Length: 5, 05\r\ncontent-length: 5", "flags 9"},
           {"Content-Length: 18446744073709551615", "flags 9"},
           {"Content-Length: 18446744073709551616", "error 16 at 32:2"},
           {"Content-Length: +5", "error 16 at 32:2"},
           {"Content-Length: 5,", "error 16 at 32:2"},
           {"Content-Length:", "error 16 at 31:2"},
           {"Content-Length: 5, 6x", "error 17 at 32:2"},
           {"Content-Length: 5\r\nContent-Length: 6", "error 17 at 51:3"},
           {"Transfer-Encoding: Chunked", "flags 49"},
           {"Transfer-Encoding: x ; y = \"z,\" , chunked", "flags 113"},
           {"Transfer-Encoding: chunked\r\nTransfer-Encoding: gzip", "flags 97"},
           {"Transfer-Encoding: chunked, chunked", "error 20 at 0:0"},
           {"Transfer-Encoding: chunked;a=b", "error 19 at 35:2"},
           {"Transfer-Encoding: chunked,", "error 19 at 35:2"},
           {"Transfer-Encoding: ,chunked", "error 19 at 35:2"},
           {"Transfer-Encoding: ", "error 19 at 35:2"},
           {"Connection: keep-alive,, CLOSE", "flags 2"},
           {"Connection: a b", "error 21 at 28:2"},
           {"Upgrade: websocket\r\nConnection: Upgrade", "flags 5"},
           {"Upgrade: ,\r\nConnection: Upgrade", "flags 1"},
           {"Upgrade: a/", "error 34 at 25:2"}}) {
    expectParse(kStart + lines + "\r\n\r\n", expected);
  }
  expectParse("GET / HTTP/1.0\r\nConnection: Keep-Alive\r\n\r\n", "flags 1");
  expectParse("GET / HTTP/1.0\r\nTransfer-Encoding: chunked\r\n\r\n", "error 20 at 0:0");
}

TEST(Http1Head, LimitsAreExact) {
  for (auto [limits, expected] :
       std::initializer_list<std::pair<zhttp1limits, cstr>>{{{24, 14, 4, 1}, "flags 1"},
                                                            {{23, 14, 4, 1}, "error 3 at 0:0"},
                                                            {{21, 14, 4, 1}, "error 3 at 0:0"},
                                                            {{24, 13, 4, 1}, "error 4 at 0:1"},
                                                            {{24, 14, 3, 1}, "error 5 at 16:2"},
                                                            {{24, 14, 4, 0}, "error 6 at 16:2"},
                                                            {{3, 14, 4, 1}, "error 1 at 0:0"}}) {
    expectParse(kStart + "A: b\r\n\r\nbody", expected, &limits);
  }
}

TEST(Http1Head, AsksForALargerArrayWithoutTouchingTheSmallOne) {
  std::string text = "PUT /x HTTP/1.1\r\n";
  for (int i = 0; i < 40; ++i) text += "N" + std::to_string(i) + ": " + std::to_string(i) + "\r\n";
  text += "\r\n";
  zhttpfield fields[40]{};
  zhttp1head head;
  zrtHttp1HeadInit(&head, fields, 39);
  ASSERT_EQ(zrtHttp1RequestParse(bytesView(text), &head, nullptr, nullptr), ZHTTP1_FIELDS);
  EXPECT_EQ(head.FieldCount, 40u);
  EXPECT_EQ(fields[0].Name.Data, nullptr);
  EXPECT_FAILS(zrtHttp1Field(&head, "n0"_v), ZERR_STATE);

  head.FieldCapacity = 40;
  ASSERT_EQ(zrtHttp1RequestParse(bytesView(text), &head, nullptr, nullptr), ZHTTP1_READY);
  EXPECT_EQ(head.Bytes, text.size());
  EXPECT_EQ(head.MethodCode, ZHTTP_METHOD_PUT);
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
  for (size_t maxHead : {27, 26}) {
    zhttp1limits limits{maxHead, 100, 100, 100};
    znetbuf chain;
    zrtNetBufInit(&chain, nullptr);
    zhttpfield field;
    zhttp1head head{.Fields = &field, .FieldCapacity = 1};
    for (size_t i = 0; i < text.size(); ++i) {
      ASSERT_TRUE(zrtNetBufAppendBorrow(&chain, &text[i], 1));
      zhttp1status atEnd = maxHead == 27 ? ZHTTP1_READY : ZHTTP1_ERROR;
      ASSERT_EQ(zrtHttp1RequestParseBuffer(&chain, &head, &limits, nullptr),
                i < 26 ? ZHTTP1_MORE : atEnd);
    }
    EXPECT_EQ(describe(&field, head.FieldCount), maxHead == 27 ? "[Host=a]" : "");
    EXPECT_EQ(chain.Size, text.size());
    zrtNetBufClear(&chain);
  }
  EXPECT_ERROR(ZERR_RANGE, "HTTP/1 Header exceeds its limit");
}

}  // namespace
}  // namespace zrt::test
