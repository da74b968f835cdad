/*
 * Tests the body reader, the body plans and the writers, partly against each other. Body cases are
 * replayed through readBody with different step sizes and compared as text: the data, then
 * trailers in brackets, then "+" and the number of bytes left over, or an error with its offset.
 * Plans are checked through whole parsed messages. The writer tests parse back what was written,
 * then make sure that refused calls leave the output alone.
 */
#include "testing/test.h"
#include "zrt/http/http_testing.h"

namespace zrt::test {
namespace {

constexpr zhttp1bodyplan kChunked{ZHTTP1_BODY_CHUNKED};

void expectBody(zhttp1bodyplan plan, std::string_view wire, std::string_view expected,
                const zhttp1bodylimits* limits = nullptr) {
  // Steps run from one byte to the whole wire, so the outcome can't depend on where the input is
  // cut.
  for (size_t step = 1; step <= wire.size(); ++step) {
    EXPECT_EQ(readBody(plan, wire, step, limits), expected) << wire << " by " << step;
  }
  // Cases that expect a failure leave an error set, which must not reach the next check.
  zrtClearError();
}

TEST(Http1Body, ChunksReadTheSameHoweverTheyAreCut) {
  // The numbers of errorAt are the offset in the wire and the trailer line counted from 1, or 0
  // outside the trailers. The size ffffffffffffffff is refused at 23, its LF: 3 bytes of chunk
  // line, 3 of "x" and CRLF, 16 digits and the CR come first. Trailer faults inside a cut section
  // still count from the start of the body.
  for (auto [wire, expected] : std::initializer_list<std::pair<cstr, std::string>>{
           {"0005\r\nhello\r\nA\r\n0123456789\r\n0\r\n\r\nGET", "hello0123456789+3"},
           {"1; a =b ;c= \"d \\\"\" ;e\r\nx\r\n0\r\nA: 1\r\nContent-Length: 5\r\n\r\n",
            "x[A=1][Content-Length=5]+0"},
           {"5 ;a\r\n", errorAt(ZHTTP1_ERROR_CHUNK_SIZE, 1, 0)},
           {"\r\n", errorAt(ZHTTP1_ERROR_CHUNK_SIZE, 0, 0)},
           {"5\nhello", errorAt(ZHTTP1_ERROR_CHUNK_SIZE, 1, 0)},
           {"0x5\r\n", errorAt(ZHTTP1_ERROR_CHUNK_SIZE, 1, 0)},
           {"10000000000000000\r\n", errorAt(ZHTTP1_ERROR_CHUNK_SIZE, 16, 0)},
           {"1\r\nx\r\nffffffffffffffff\r\n", "x" + errorAt(ZHTTP1_ERROR_BODY_TOO_LARGE, 23, 0)},
           {"5;\r\n", errorAt(ZHTTP1_ERROR_CHUNK_EXTENSION, 2, 0)},
           {"5;a=b \r\n", errorAt(ZHTTP1_ERROR_CHUNK_EXTENSION, 6, 0)},
           {"5;a=\"b\n\"\r\n", errorAt(ZHTTP1_ERROR_CHUNK_EXTENSION, 6, 0)},
           {"1\rx", errorAt(ZHTTP1_ERROR_CHUNK_TERMINATOR, 2, 0)},
           {"1\r\nxx", "x" + errorAt(ZHTTP1_ERROR_CHUNK_TERMINATOR, 4, 0)},
           {"1\r\nx\rx", "x" + errorAt(ZHTTP1_ERROR_CHUNK_TERMINATOR, 5, 0)},
           {"0\r\n", errorAt(ZHTTP1_ERROR_BODY_INCOMPLETE, 3, 0)},
           {"0\r\nA: 1\r\n", errorAt(ZHTTP1_ERROR_BODY_INCOMPLETE, 3, 0)},
           {"0\r\nA: 1\n\r\n", errorAt(ZHTTP1_ERROR_LINE_END, 7, 1)},
           {"0\r\nA: 1\r\n b\r\n\r\n", errorAt(ZHTTP1_ERROR_FIELD_NAME, 9, 2)},
           {"0\r\nA: \x01\r\n\r\n", errorAt(ZHTTP1_ERROR_FIELD_VALUE, 3, 1)}}) {
    expectBody(kChunked, wire, expected);
  }
}

TEST(Http1Body, LimitsAreExact) {
  constexpr std::string_view kWire = "5;abc\r\nhello\r\n0\r\nA: 1\r\n\r\n";
  // The limits are, in order, body, chunk line, trailer section, trailer line and number of
  // trailers. The first row fits kWire exactly; the others lower one number by one. "5;abc" is 5
  // bytes long, and the trailers begin at 7 + 5 + 2 + 3 = 17.
  for (auto [limits, expected] : std::initializer_list<std::pair<zhttp1bodylimits, std::string>>{
           {{5, 5, 7, 4, 1}, "hello[A=1]+0"},  // Also when cut between the last CR and its LF.
           {{4, 5, 7, 4, 1}, errorAt(ZHTTP1_ERROR_BODY_TOO_LARGE, 6, 0)},
           {{5, 4, 7, 4, 1}, errorAt(ZHTTP1_ERROR_CHUNK_LINE_TOO_LARGE, 4, 0)},
           {{5, 5, 7, 3, 1}, "hello" + errorAt(ZHTTP1_ERROR_TRAILER_LINE_TOO_LARGE, 17, 1)},
           {{5, 5, 7, 4, 0}, "hello" + errorAt(ZHTTP1_ERROR_TOO_MANY_TRAILERS, 17, 1)}}) {
    expectBody(kChunked, kWire, expected, &limits);
  }
  zhttp1bodylimits limits{5, 5, 6, 4, 1};
  // "A:" with its CRLF, "B" and a CR make exactly the 6 bytes allowed, so the bad name must be
  // reported rather than the section's size.
  expectBody(kChunked, "0\r\nA:\r\nB\r\n\r\n", errorAt(ZHTTP1_ERROR_FIELD_NAME, 7, 2),
             &limits);  // Its CR is the last byte.
  // The section's seventh byte, at 17 + 6 = 23, is the one over the limit.
  EXPECT_EQ(readBody(kChunked, kWire, kWire.size(), &limits),
            "hello" + errorAt(ZHTTP1_ERROR_TRAILER_TOO_LARGE, 23, 2));
  expectBody({ZHTTP1_BODY_FIXED, 5}, "helloworld", "hello+5", &limits);
  expectBody({ZHTTP1_BODY_FIXED, 5}, "hel", "hel" + errorAt(ZHTTP1_ERROR_BODY_INCOMPLETE, 3, 0),
             &limits);
  // Length 6 against a limit of 5 fails at init, before a byte is read.
  expectBody({ZHTTP1_BODY_FIXED, 6}, "x", "refused", &limits);
  expectBody({ZHTTP1_BODY_CLOSE}, "hello", "hello+0", &limits);
  // A tunnel has no body, so the five bytes stay with the caller.
  expectBody({ZHTTP1_BODY_TUNNEL}, "hello", "+5", &limits);
  // Read in one piece, because smaller steps would deliver bytes before the limit is hit and
  // change the expected text.
  EXPECT_EQ(readBody({ZHTTP1_BODY_CLOSE}, "hello!", 6, &limits),
            errorAt(ZHTTP1_ERROR_BODY_TOO_LARGE, 0, 0));
  EXPECT_ERROR(ZERR_RANGE, "close-delimited body exceeds its limit");
}

// A message with room for four fields and one trailer, handed to the init function on
// construction.
struct Message : zhttp1message {
  Message() { zrtHttp1MessageInit(this, fields, std::size(fields), &trailer, 1); }
  zhttpfield fields[4], trailer;
};

TEST(Http1Body, PlansFollowMethodStatusAndFields) {
  // The length is 0 so that a message with a fixed body is complete without data.
  constexpr cstr kLength = "Content-Length: 0\r\n", kGzip = "Transfer-Encoding: gzip\r\n";
  const std::string both = std::string(kGzip) + kLength;
  struct Case {
    zstrview method;  // Empty for a request.
    std::string start, fields;
    int expected;  // A mode, or an error code as a negative number.
  };
  // Several rows pin the order of the rules: 304 wins over Content-Length, 101 wins over HEAD, and
  // CONNECT makes a tunnel of a 204 but not of a 407.
  for (const Case& each : std::initializer_list<Case>{
           {{}, "GET / HTTP/1.1", "", ZHTTP1_BODY_NONE},
           {{}, "GET / HTTP/1.1", kLength, ZHTTP1_BODY_FIXED},
           {{}, "PUT / HTTP/1.1", kGzip, -ZHTTP1_ERROR_REQUEST_TRANSFER_ENCODING},
           {{}, "PUT / HTTP/1.1", both, -ZHTTP1_ERROR_TRANSFER_LENGTH},
           {"GET"_v, "HTTP/1.1 200 ", both, -ZHTTP1_ERROR_TRANSFER_LENGTH},
           {"GET"_v, "HTTP/1.1 200 ", kGzip, ZHTTP1_BODY_CLOSE},
           {"GET"_v, "HTTP/1.1 304 ", kLength, ZHTTP1_BODY_NONE},
           {"HEAD"_v, "HTTP/1.1 200 ", kLength, ZHTTP1_BODY_NONE},
           {"GET"_v, "HTTP/1.1 101 ", "", -ZHTTP1_ERROR_UPGRADE},
           {"HEAD"_v, "HTTP/1.1 101 ", "Connection: upgrade\r\nUpgrade: a\r\n", ZHTTP1_BODY_TUNNEL},
           {"CONNECT"_v, "HTTP/1.1 204 ", "", ZHTTP1_BODY_TUNNEL},
           {"CONNECT"_v, "HTTP/1.1 407 ", kLength, ZHTTP1_BODY_FIXED}}) {
    std::string text = each.start + "\r\n" + each.fields + "\r\n";
    Message message;
    zhttp1errorinfo info;
    // The input is marked as ended, which lets a response that runs until close become ready.
    zhttp1status status =
        each.method.Size
            ? zrtHttp1ResponseMessageParse(bytesView(text), true, each.method, &message, nullptr,
                                           nullptr, &info)
            : zrtHttp1RequestMessageParse(bytesView(text), true, &message, nullptr, nullptr, &info);
    // Modes and negated error codes share one number, so a wrong error fails a row just as a wrong
    // mode does.
    EXPECT_EQ(status == ZHTTP1_READY ? int(message.Plan.Mode) : -info.Code, each.expected) << text;
  }
  zrtClearError();
}

// Appends what a writer writes, asking for the size first.
template <class Writer>
void append(std::string& text, Writer write) {
  size_t start = text.size(), size = 0;
  ASSERT_TRUE(write(nullptr, 0, &size));
  // Growing the string may move it, so its address is taken again afterwards. The second call gets
  // exactly the measured capacity, which must be enough.
  text.resize(start + size);
  ASSERT_TRUE(write(text.data() + start, size, &size));
}

TEST(Http1Message, ReadsWhatTheWritersWrote) {
  zhttpfield chunked{"Transfer-Encoding"_v, "chunked"_v}, sum{"X-Sum"_v, "1"_v};
  std::string wire;
  append(wire, [&](auto... out) {
    return zrtHttp1RequestWrite("PUT"_v, "/a"_v, ZHTTP_VERSION_1_1, &chunked, 1, out...);
  });
  // Twenty bytes give the size line "14", as the size is hexadecimal.
  append(wire,
         [](auto... out) { return zrtHttp1ChunkWrite(bytesView("twenty bytes of data"), out...); });
  // An empty chunk must write nothing: a size of 0 would be the last chunk and end the body early.
  append(wire, [](auto... out) { return zrtHttp1ChunkWrite({}, out...); });
  // Just the size line is written here; the chunk's one byte and its CRLF are added by hand below.
  append(wire, [](auto... out) { return zrtHttp1ChunkLineWrite(1, ";a=b"_v, out...); });
  wire += "!\r\n";
  append(wire, [&](auto... out) { return zrtHttp1ChunkEndWrite(&sum, 1, out...); });
  ASSERT_EQ(wire,
            "PUT /a HTTP/1.1\r\nTransfer-Encoding: chunked\r\n\r\n14\r\ntwenty bytes of "
            "data\r\n1;a=b\r\n!\r\n0\r\nX-Sum: 1\r\n\r\n");

  Message message;
  zhttp1errorinfo info;
  // Runs over each proper prefix, the empty one included: it must ask for more while input may
  // follow and fail once the input has ended.
  for (size_t size = 0; size < wire.size(); ++size) {
    zbytesview part = bytesView(std::string_view(wire).substr(0, size));
    EXPECT_EQ(zrtHttp1RequestMessageParse(part, false, &message, nullptr, nullptr, &info),
              ZHTTP1_MORE);
    EXPECT_EQ(zrtHttp1RequestMessageParse(part, true, &message, nullptr, nullptr, &info),
              ZHTTP1_ERROR);
  }
  EXPECT_ERROR(ZERR_PROTOCOL, "chunked body ended before trailers");
  // The longest prefix lacks just the final LF, yet the offset is the start of the trailers,
  // because an incomplete section isn't consumed.
  EXPECT_EQ(info.Offset, wire.find("X-Sum"));

  // The extra text belongs to what follows and must stay out of message.Wire.
  std::string input = wire + "next", body;
  ASSERT_EQ(
      zrtHttp1RequestMessageParse(bytesView(input), false, &message, nullptr, nullptr, nullptr),
      ZHTTP1_READY);
  EXPECT_EQ(asText(message.Wire), wire);
  append(body, [&](auto... out) { return zrtHttp1MessageBodyCopy(&message, out...); });
  EXPECT_EQ(body, "twenty bytes of data!");

  size_t size;
  // The size no longer matches the 21 bytes that the chunks hold, and the copy must notice this
  // instead of returning a shortened body.
  --message.BodyBytes;
  EXPECT_FAILS(zrtHttp1MessageBodyCopy(&message, body.data(), message.BodyBytes, &size),
               ZERR_STATE);
}

TEST(Http1Writer, RefusesWhatWouldSplitAMessage) {
  // The text is a marker: it must survive the refused calls below.
  char out[64] = "untouched";
  size_t size = 0;
  auto respond = [&](uint16 status, zstrview reason, zhttpfield field, size_t capacity = 64) {
    return zrtHttp1ResponseWrite(ZHTTP_VERSION_1_0, status, reason, &field, 1, out, capacity,
                                 &size);
  };
  zhttpfield good{"A"_v, ""_v}, host{"Host"_v, "a"_v};
  EXPECT_FAILS(respond(99, {}, good), ZERR_VALUE, "HTTP/1 response line is invalid");
  EXPECT_FAILS(respond(200, "OK\r\nA: b"_v, good), ZERR_VALUE, "HTTP/1 response line is invalid");
  EXPECT_FAILS(respond(200, {}, {"A B"_v, {}}), ZERR_VALUE, "HTTP/1 output field name is invalid");
  EXPECT_FAILS(respond(200, {}, {"A"_v, "b\r\n"_v}), ZERR_VALUE,
               "HTTP/1 output field value is invalid");
  // The reason phrase is a view of the output buffer itself, so writing would change the input
  // while it is read.
  EXPECT_FAILS(respond(200, {out, 2}, good), ZERR_ARGUMENT, "HTTP/1 output overlaps an input view");
  EXPECT_FAILS(
      zrtHttp1RequestWrite("GET"_v, "/a b"_v, ZHTTP_VERSION_1_1, nullptr, 0, out, 64, &size),
      ZERR_VALUE);
  EXPECT_FAILS(zrtHttp1ChunkEndWrite(&host, 1, out, 64, &size), ZERR_VALUE);
  // In turn: no leading ';', no name, a space before the line's end, and two that would end the
  // line early.
  for (zstrview suffix : {"a=b"_v, ";"_v, ";a "_v, ";a\r"_v, ";a\r\n"_v}) {
    EXPECT_FAILS(zrtHttp1ChunkLineWrite(1, suffix, out, 64, &size), ZERR_VALUE);
  }
  EXPECT_EQ(size, 0u);
  // The response takes 15 + 5 + 2 = 22 bytes, one more than offered. This failure still stores the
  // needed size, which the next call uses as its capacity.
  EXPECT_FAILS(respond(404, {}, good, 21), ZERR_RANGE, "HTTP/1 output capacity is insufficient");
  EXPECT_STREQ(out, "untouched");
  ASSERT_TRUE(respond(404, {}, good, size));
  EXPECT_EQ(std::string_view(out, size), "HTTP/1.0 404 \r\nA: \r\n\r\n");
}

}  // namespace
}  // namespace zrt::test
