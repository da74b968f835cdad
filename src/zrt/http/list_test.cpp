// The grammars inside field values.
#include "testing/test.h"
#include "zrt/http/http_testing.h"
#include "zrt/http_connection.h"
#include "zrt/http_encoding.h"
#include "zrt/http_expect.h"
#include "zrt/http_te.h"
#include "zrt/http_trailer.h"
#include "zrt/http_upgrade.h"

namespace zrt::test {
namespace {

using Table = std::initializer_list<std::pair<cstr, cstr>>;

std::string show(zstrview token) { return copyOf(token); }
std::string show(const zhttpfield& f) { return show(f.Name) + "=" + show(f.Value); }
std::string show(const zhttpupgradeitem& u) { return show(u.Protocol) + "/" + show(u.Version); }
// The quality is shown in thousandths, so gzip with q=0.8 becomes gzip800.
std::string show(const zhttpweightedtoken& w) { return show(w.Token) + std::to_string(w.Quality); }
// The flags stand between name and value: a1b has a token value, d3x;y a quoted one, and c0 none
// at all.
std::string show(const zhttpparam& p) {
  return show(p.Name) + std::to_string(p.Flags) + show(p.Value);
}
// The value keeps its quotes here, and the bar sets it apart from the unparsed parameter text.
std::string show(const zhttpexpectation& e) {
  return show(e.Name) + std::to_string(e.Flags) + show(e.Value) + "|" + show(e.Parameters);
}
std::string show(const zhttptecoding& t) {
  return show(t.Coding) + std::to_string(t.Flags) + "|" + show(t.Parameters) + "|" +
         std::to_string(t.Quality);
}

// The items, each in brackets, and "!" for a syntax error.
template <class Position, class Item>
std::string drain(zhttpnext (*next)(zstrview, Position*, Item*), cstr list) {
  std::string text;
  // A zeroed position is the start of a list, whether it is a plain offset or a cursor.
  Position position{};
  Item item;
  zhttpnext result;
  // Items read before a failure stay in the text, so a token list with a bad second element gives
  // "[a]!", while a list refused at its first step gives only "!".
  while ((result = next(strView(list), &position, &item)) == ZHTTP_NEXT_ITEM) {
    text += "[" + show(item) + "]";
  }
  // "?" stands for a failure of another kind than ZERR_VALUE. No table expects it, so a wrong kind
  // of error fails the comparison.
  return result == ZHTTP_NEXT_END ? text : text + (takeError(ZERR_VALUE) ? "!" : "?");
}

void expectLists(auto next, Table table) {
  for (auto [list, expected] : table) EXPECT_EQ(drain(next, list), expected) << list;
}

TEST(HttpLists, EachGrammar) {
  // Empty elements are skipped, but "a b" fails before anything is delivered: after the token a
  // comes neither a comma nor the end.
  expectLists(zrtHttpTokenNext,
              {{" , a , , b , ", "[a][b]"}, {"", ""}, {"a b", "!"}, {"a, \x80", "[a]!"}});
  // The last line may lack its CRLF. An empty line, a bare LF or CR, a leading space and a missing
  // colon are errors.
  expectLists(zrtHttpFieldNext, {{"A: 1\r\nB:2", "[A=1][B=2]"},
                                 {"A: 1\r\n\r\n", "[A=1]!"},
                                 {"A: 1\nB: 2", "!"},
                                 {"A: 1\r", "!"},
                                 {" A: 1", "!"},
                                 {"A", "!"}});
  // Semicolons, unlike commas, may not lead, trail or be doubled. The stray one in "a=b;" is
  // noticed while a is being read, so not even a is delivered. A quote after a backslash does not
  // close the string.
  expectLists(zrtHttpParamNext, {{"a = b ; c ; d=\"x;y\"", "[a1b][c0][d3x;y]"},
                                 {"a=b;", "!"},
                                 {"a=b;;c", "!"},
                                 {";a", "!"},
                                 {"a=", "!"},
                                 {"a=\"b", "!"},
                                 {"a=\"b\\\"", "!"},
                                 {"a=b,c", "!"}});
  expectLists(zrtHttpDirectiveNext,
              {{",,no-cache, a=\"x,y\",", "[no-cache0][a3x,y]"}, {"a=b;c", "!"}});
  // Space may surround the semicolon but not follow "q=". "1." counts as 1000, 1.001 is above the
  // maximum, 0.1234 is too long, and .5 lacks its leading digit. Nothing but one q may follow the
  // token.
  expectLists(zrtHttpWeightedTokenNext,
              {{"gzip ; Q=0.8, br, *;q=0, a;q=1.", "[gzip800][br1000][*0][a1000]"},
               {"a;q= 0.5", "!"},
               {"a;q=1.001", "!"},
               {"a;q=0.1234", "!"},
               {"a;q=.5", "!"},
               {"a;q=1;x=1", "!"},
               {"a;x=1", "!"}});
  // "a, b/" shows no [a], because the whole list is checked before its first item is delivered. A
  // slash needs a version after it and no space around it.
  expectLists(zrtHttpUpgradeNext,
              {{"a, b/2 ,, c", "[a/][b/2][c/]"}, {"a, b/", "!"}, {"a / b", "!"}, {"a/b/c", "!"}});
  // Parameters are allowed only after a value, and each needs a value of its own with no space
  // around "=". Their text starts at the first semicolon and keeps empty ones, as in ";;c=d ;".
  expectLists(zrtHttpExpectNext, {{"100-continue,, a=\"x,y\"", "[100-continue0|][a3\"x,y\"|]"},
                                  {"a=b ;;c=d ; , e", "[a5b|;;c=d ;][e0|]"},
                                  {"a;c=d", "!"},
                                  {"a = b", "!"},
                                  {"a=b;c", "!"},
                                  {"a=b;c = d", "!"}});
  // The weight comes last, unquoted and without space around "=", and is left out of the parameter
  // text. Other parameters may have such space but must have a value. The coding trailers takes no
  // weight.
  expectLists(zrtHttpTeNext, {{"Trailers, gzip; q=0.5", "[Trailers1||1000][gzip4||500]"},
                              {"x; a = \"1,\";b=2 ;q=0.25", "[x6|a = \"1,\";b=2|250]"},
                              {"trailers;q=1", "!"},
                              {"x;q = 1", "!"},
                              {"x;q=\"1\"", "!"},
                              {"x;q=1;a=b", "!"},
                              {"x;a", "!"}});
}

// The last field is malformed on purpose. Each call below chooses by its count whether that field
// is seen.
TEST(HttpLists, TokensSpreadOverFields) {
  zhttpfield fields[] = {{"Host"_v, "a"_v},    {"connection"_v, "Upgrade, x"_v},
                         {"Connection"_v, {}}, {"Connection"_v, " , keep-alive ,"_v},
                         {"Host"_v, "b"_v},    {"Connection"_v, "a b"_v}};
  zhttpfieldtokencursor cursor;
  zrtHttpConnectionCursorInit(&cursor);
  zstrview option;
  std::string options;
  while (zrtHttpConnectionNext(fields, 5, &cursor, &option) == ZHTTP_NEXT_ITEM) {
    options += show(option) + ";";
  }
  EXPECT_EQ(options, "Upgrade;x;keep-alive;");
  // The cursor has walked to the end of five fields, so it does not fit a span of four.
  EXPECT_EQ(zrtHttpConnectionNext(fields, 4, &cursor, &option), ZHTTP_NEXT_ERROR);
  EXPECT_ERROR(ZERR_ARGUMENT);
  // The sixth field holds "a b". The search fails although x stands in an earlier field, since a
  // malformed list has no answer.
  EXPECT_EQ(zrtHttpConnectionFind(fields, 6, "x"_v), ZHTTP_NEXT_ERROR);
  EXPECT_ERROR(ZERR_VALUE);

  // With keep-alive present, the flag sets 4, 5 and 7 let an HTTP/1.0 connection persist; the
  // other five do not.
  for (uint32 flags = 0; flags < 8; ++flags) {
    EXPECT_EQ(zrtHttpConnectionPersistence(ZHTTP_VERSION_1_0, fields, 5, flags),
              flags >= 4 && flags != 6);
  }
  const zhttpfield* host;
  // Four fields hold one Host, and the fifth adds a second, which is an error rather than a choice
  // between them.
  EXPECT_EQ(zrtHttpFieldGetUnique(fields, 4, "HOST"_v, &host), ZHTTP_NEXT_ITEM);
  EXPECT_EQ(zrtHttpFieldGetUnique(fields, 5, "HOST"_v, &host), ZHTTP_NEXT_ERROR);
  EXPECT_ERROR(ZERR_VALUE);
}

TEST(HttpLists, ExpectTeAndTrailerDecisions) {
  // The answers are 0 for no expectation, 1 when 100-continue is all that is asked, even twice, 2
  // when there is anything else, and -1 for bad syntax. A value on 100-continue makes it something
  // else.
  for (auto [value, expected] :
       std::initializer_list<std::pair<zstrview, int>>{{""_v, 0},
                                                       {"100-CONTINUE, 100-continue"_v, 1},
                                                       {"x, 100-continue"_v, 2},
                                                       {"100-continue=1"_v, 2},
                                                       {"x, y z"_v, -1}}) {
    zhttpfield field{"expect"_v, value};
    EXPECT_EQ(zrtHttpExpectFields(&field, 1), expected) << show(value);
  }
  zhttpfield fields[] = {{"te"_v, "trailers, gzip;q=0.5"_v},
                         {"TE"_v, "GZIP;q=0.7"_v},
                         {"Trailer"_v, "X-A, X-B"_v},
                         {"Trailer"_v, "Content-Length"_v}};
  zhttpteinfo info;
  ASSERT_TRUE(zrtHttpTeParse(fields, 4, &info));
  // The three codings are trailers, gzip and GZIP; only the last two count as transfer codings.
  EXPECT_EQ(std::tuple(info.FieldCount, info.CodingCount, info.TransferCodingCount, info.Flags),
            std::tuple(2u, 3u, 2u, 7u));
  EXPECT_EQ(zrtHttpTeQuality(fields, 4, "gzip"_v), 700);
  // Names match without regard to case. The fourth field names Content-Length, and that fails the
  // search even though x-b comes before it.
  EXPECT_EQ(zrtHttpTrailerFind(fields, 3, "x-b"_v), ZHTTP_NEXT_ITEM);
  EXPECT_EQ(zrtHttpTrailerFind(fields, 4, "x-b"_v), ZHTTP_NEXT_ERROR);
  EXPECT_ERROR(ZERR_VALUE);
}

TEST(HttpLists, WritersAndTheirConvention) {
  zhttpupgradeitem protocols[] = {{"h2c"_v}, {"websocket"_v, "13"_v}};
  zhttpfield trailers[] = {{"X-A"_v}, {"x-a"_v}, {"X-B"_v}};
  EXPECT_EQ(takeText(zrtHttpUpgradeBuild(protocols, 2, nullptr)), "h2c, websocket/13");
  // x-a repeats X-A in another case, so it is dropped and the first spelling stays.
  EXPECT_EQ(takeText(zrtHttpTrailerNamesBuild(trailers, 3, nullptr)), "X-A, X-B");
  EXPECT_EQ(takeText(zrtHttpParamBuild("a"_v, "b\"c\\"_v, 3, nullptr)), R"(a="b\"c\\")");
  // Flags of 1 ask for a plain token, which cannot hold a space; the flags of 3 above ask for
  // quotes.
  EXPECT_FAILS(zrtHttpParamBuild("a"_v, "b c"_v, 1, nullptr), ZERR_VALUE);
  EXPECT_FAILS(zrtHttpQuotedBuild("\n"_v, nullptr), ZERR_VALUE);

  char out[16] = "\"ab\"";
  size_t size = 0;
  // The output may not overlap the input.
  EXPECT_FAILS(zrtHttpQuotedRead({out, 4}, out, sizeof out, &size), ZERR_ARGUMENT);
  EXPECT_FAILS(zrtHttpQuotedRead(R"("a\")"_v, out, sizeof out, &size), ZERR_VALUE);
  // The unescaped text takes four bytes, one more than the capacity. The failed call leaves the
  // output alone but stores the needed size, which the next successful call uses as its capacity.
  EXPECT_FAILS(zrtHttpQuotedRead(R"("a\"b\\")"_v, out, 3, &size), ZERR_RANGE);
  EXPECT_STREQ(out, "\"ab\"");
  ASSERT_TRUE(zrtHttpQuotedRead(R"("a\"b\\")"_v, out, size, &size));
  EXPECT_EQ(std::string_view(out, size), "a\"b\\");
}

TEST(HttpLists, ParameterValuesAreReadUnescaped) {
  zhttpparam parameter;
  // The first match wins, so K is found and not the later k=e.
  ASSERT_EQ(zrtHttpParamFind(R"(a=b;K="\x\y";k=e)"_v, "k"_v, &parameter), ZHTTP_NEXT_ITEM);
  EXPECT_TRUE(zrtHttpParamTokenEqual(&parameter, "XY"_v));
  EXPECT_FALSE(zrtHttpParamTokenEqual(&parameter, "X"_v));
  zhttpparamvaluecursor cursor{};
  std::string value;
  for (uint8 byte; zrtHttpParamValueNext(&parameter, &cursor, &byte) == ZHTTP_NEXT_ITEM;) {
    value += byte;
  }
  EXPECT_EQ(value, "xy");
  // The trailing semicolon spoils the list, although a was already found.
  EXPECT_EQ(zrtHttpParamFind("a=b;k=d;"_v, "a"_v, &parameter), ZHTTP_NEXT_ERROR);
  EXPECT_ERROR(ZERR_VALUE);
}

TEST(HttpEncoding, PlansAndNegotiates) {
  zhttpfield fields[] = {{"Content-Encoding"_v, "gzip, , x-gzip"_v},
                         {"A"_v},
                         {"Content-Encoding"_v, "identity,br"_v},
                         {"content-encoding"_v}};
  zhttpcontentencodingplan plan;
  ASSERT_TRUE(zrtHttpContentEncodingPlan(fields, 4, &plan));
  // The four codings are gzip, x-gzip, identity and br; the first two need decoders and br is
  // unknown. The values have 14, 11 and 0 bytes, and two separators of two bytes bring the joined
  // size to 29.
  EXPECT_EQ(std::tuple(plan.FieldCount, plan.CodingCount, plan.DecoderCount, plan.UnknownCount,
                       plan.JoinedSize, plan.Flags),
            std::tuple(3u, 4u, 2u, 1u, 29u, 15u));

  struct Case {
    zstrview value;
    uint32 available;
    zhttpcoding preferred, expected;
  };
  constexpr zhttpcoding kNone = ZHTTP_CODING_NONE, kIdentity = ZHTTP_CODING_IDENTITY,
                        kGzip = ZHTTP_CODING_GZIP, kDeflate = ZHTTP_CODING_DEFLATE;
  // Identity counts as acceptable when not mentioned, so it beats gzip at 0.5, but "*;q=0" rules
  // it out too. In the last row the later gzip;q=0.1 does not pull gzip below deflate.
  for (const Case& each :
       std::initializer_list<Case>{{"*"_v, 7, kNone, kGzip},
                                   {"*"_v, 7, kDeflate, kDeflate},
                                   {""_v, 7, kGzip, kIdentity},
                                   {"gzip;q=0.5"_v, 7, kGzip, kIdentity},
                                   {"*;q=0"_v, 7, kGzip, kNone},
                                   {"*;q=0.2, gzip;q=0"_v, 6, kNone, kDeflate},
                                   {"GZIP;q=0.8, deflate;q=0.3, gzip;q=0.1"_v, 6, kNone, kGzip}}) {
    zhttpfield field{"Accept-Encoding"_v, each.value};
    zhttpacceptencoding accept;
    ASSERT_TRUE(zrtHttpAcceptEncodingParse(&field, 1, &accept));
    // Two good codings come before the bad one. The selection below must still follow the first
    // value alone, so a failed addition may leave no trace.
    EXPECT_FAILS(zrtHttpAcceptEncodingAdd(&accept, "deflate, gzip, a b"_v), ZERR_VALUE);
    EXPECT_EQ(zrtHttpAcceptEncodingSelect(&accept, each.available, each.preferred), each.expected)
        << show(each.value);
  }
}

}  // namespace
}  // namespace zrt::test
