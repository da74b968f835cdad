/*
 * Exercises JSON reading through its public functions: mistakes and their places, limits,
 * extensions, visitors, failed allocations, files and small stacks. `read` turns each outcome into
 * one string, either the value as compact JSON or the error's code, place and message, so that
 * many cases fit in tables of input and expected text. `configured` starts from the defaults and
 * lets a lambda change single fields. The expected strings are exact, so a new wording of a
 * message or a new way to count columns must be carried over here.
 */
#include "testing/memory_testing.h"
#include "zrt/coroutine.h"
#include "zrt/value/value_testing.h"

namespace zrt::test {
namespace {

using Options = void (*)(zjsonreadconfig&);

zjsonreadconfig configured(Options options = nullptr) {
  zjsonreadconfig config;
  zrtJsonReadConfigInit(&config);
  if (options) options(config);
  return config;
}

// The value as compact JSON, or "code at offset:line:column message".
std::string read(std::string_view text, Options options = nullptr) {
  const zjsonreadconfig config = configured(options);
  const std::vector<char> exact(text.begin(), text.end());  // The sanitizer guards its end.
  if (Value value = zrtJsonRead({exact.data(), exact.size()}, &config)) return show(value);
  std::string result = std::to_string(zrtErrorCode(zrtGetError()));
  // Some errors have no place, such as refused settings or an input that is too large. Their text
  // is just the code and the message.
  if (zjsonlocation at; zrtJsonErrorLocation(zrtGetError(), &at)) {
    result += " at " + std::to_string(at.Offset) + ":" + std::to_string(at.Line) + ":" +
              std::to_string(at.Column);
  }
  return result + " " + zrtErrorMessage(zrtGetError());
}

TEST(JsonRead, EachMistakeHasItsMessageAndPlace) {
  const std::pair<cstr, cstr> cases[] = {
      {"", "1302 at 0:1:1 expected JSON value"},
      {"\r\r\n\n ", "1302 at 5:4:2 expected JSON value"},
      {"{\r\n\"a\":x", "1302 at 7:2:5 unexpected byte where a value was required"},
      {"\xEF\xBB\xBF[]", "1302 at 0:1:1 unexpected byte where a value was required"},
      {"true1", "1302 at 0:1:1 unexpected byte where a value was required"},
      {"[1,,2]", "1302 at 3:1:4 unexpected byte where a value was required"},
      {"[1, ]", "1302 at 4:1:5 trailing comma is disabled"},
      {"[1", "1302 at 2:1:3 expected comma or end of sequence"},
      {"{\"a\":1]", "1302 at 6:1:7 expected comma or end of mapping"},
      {"{,}", "1302 at 1:1:2 expected JSON string"},
      {"{\"a\" 1}", "1302 at 5:1:6 expected colon after mapping key"},
      {"1 /**/", "1302 at 2:1:3 unexpected bytes after root value"},
      {"-01", "1302 at 2:1:3 invalid JSON number"},
      {"-", "1302 at 1:1:2 invalid JSON number"},
      {"1.e1", "1302 at 2:1:3 invalid JSON number"},
      {"1e+", "1302 at 3:1:4 invalid JSON number"},
      {" 18446744073709551616", "1305 at 1:1:2 integer does not fit int64 or uint64"},
      {"-9223372036854775809", "1305 at 0:1:1 integer does not fit int64 or uint64"},
      {"[1e400]", "1305 at 1:1:2 number does not fit double"},
      {"\"a\\n", "1302 at 4:1:5 unterminated JSON string"},
      {"\"a\t\"", "1302 at 2:1:3 unescaped control byte in JSON string"},
      {"\"\xC3\xA9\xC3\"", "1302 at 3:1:4 string contains invalid UTF-8"},
      {"\"\\", "1302 at 2:1:3 incomplete JSON escape"},
      {R"("\x")", "1302 at 2:1:3 invalid JSON escape"},
      {R"("\u12")", "1302 at 3:1:4 incomplete JSON Unicode escape"},
      {R"("\u123g")", "1302 at 3:1:4 invalid JSON Unicode escape"},
      {R"("\uDE00")", "1302 at 7:1:8 JSON low surrogate has no high surrogate"},
      {R"("\uD83D\n    ")", "1302 at 7:1:8 JSON high surrogate requires a low surrogate"},
      {R"("\uD83D\u0041")", "1302 at 13:1:14 invalid JSON low surrogate"},
      {R"({"a":1,"\u0061":[x)", "1304 at 16:1:17 duplicate JSON object name"},
  };
  // In the last case the second name equals the first only once its escape is decoded. The error
  // is placed at the value, offset 16, and comes before the bad x is reached.
  for (auto [text, expected] : cases) EXPECT_EQ(read(text), expected) << text;
  // The validity check doesn't compare names, so it accepts a repeated one that `read` refuses by
  // default.
  EXPECT_TRUE(zrtJsonValid(strView(R"({"a":1,"a":2})")));
}

TEST(JsonRead, EachLimitAdmitsItsValueAndNoMore) {
  const std::tuple<Options, cstr, cstr, cstr> cases[] = {
      {[](auto& c) { c.MaxInputBytes = 2; }, "12", "123", "1303 input exceeds configured limit"},
      {[](auto& c) { c.MaxDepth = 1; }, "[1]", "[{}]",
       "1303 at 1:1:2 JSON nesting exceeds configured depth"},
      {[](auto& c) { c.MaxValues = 2; }, R"({"a":1})", "[[1]]",
       "1303 at 2:1:3 JSON value count exceeds configured limit"},
      {[](auto& c) { c.MaxContainerItems = 2; }, "[1,2]", "[1,2, 3]",
       "1303 at 6:1:7 sequence exceeds configured item limit"},
      {[](auto& c) { c.MaxContainerItems = 1; }, R"({"a":1})", R"({"a":1,"b":2})",
       "1303 at 7:1:8 mapping exceeds configured item limit"},
      {[](auto& c) { c.MaxStringBytes = 1; }, R"("\n")", R"("\u00e9")",
       "1303 at 7:1:8 JSON string exceeds configured limit"},
      {[](auto& c) { c.MaxStringBytes = 1; }, R"({"a":1})", R"({"abc":1})",
       "1303 at 5:1:6 JSON string exceeds configured limit"},
  };
  for (auto [options, fits, exceeds, message] : cases) {
    // The fitting text is also the expected output, so it must already be in compact form.
    EXPECT_EQ(read(fits, options), fits);
    EXPECT_EQ(read(exceeds, options), message);
  }
}

TEST(JsonRead, Extensions) {
  Options lenient = [](auto& c) { c.Flags = ZJSON_READ_COMMENTS | ZJSON_READ_TRAILING_COMMA; };
  EXPECT_EQ(read("/*/ */[1//x\r,{\"a\"/**/:2,},]//", lenient), R"([1,{"a":2}])");
  EXPECT_EQ(read("[1/*\r\n", lenient), "1302 at 5:2:1 unterminated JSON comment");
  // A lone slash starts no comment, even when comments are allowed.
  EXPECT_EQ(read("1 /", lenient), "1302 at 2:1:3 unexpected bytes after root value");
  // A trailing comma needs an item before it.
  EXPECT_EQ(read("[,]", lenient), "1302 at 1:1:2 unexpected byte where a value was required");

  cstr repeated = R"({"a":[1],"b":2,"a":{"c":[3],"c":4}})";
  EXPECT_EQ(read(repeated, [](auto& c) { c.Duplicate = ZJSON_DUPLICATE_KEEP; }),
            R"({"a":[1],"b":2})");
  // The later value takes the place of the first, so "a" stays ahead of "b". The policy also holds
  // inside the new value, where "c" ends up as 4.
  EXPECT_EQ(read(repeated, [](auto& c) { c.Duplicate = ZJSON_DUPLICATE_REPLACE; }),
            R"({"a":{"c":4},"b":2})");
  // This is 2 to the 64th, one more than uint64 holds. The double is exact, but it is written with
  // the fewest digits that read back as the same number.
  EXPECT_EQ(read("18446744073709551616", [](auto& c) { c.BigInteger = ZJSON_BIGINT_FLOAT; }),
            "18446744073709552000.0");

  // One more than the 256 levels that the deepest document below uses.
  EXPECT_EQ(read("1", [](auto& c) { c.MaxDepth = 257; }), "1301 invalid JSON read configuration");
  EXPECT_EQ(read("1", [](auto& c) { c.Reserved[3] = 1; }),
            "1301 reserved JSON read configuration fields must be zero");
  EXPECT_FAILS(zrtJsonRead({"1", 1}, nullptr), ZERR_ARGUMENT, "invalid argument");
  // A null pointer is refused because the size claims a byte.
  EXPECT_FAILS(zrtJsonParse({nullptr, 1}), ZERR_ARGUMENT);
}

TEST(JsonRead, AVisitorSeesEveryValueInItsPlace) {
  // Logs type, line, column, depth, name or "#", index, and then the text. Strings are logged
  // decoded and the rest as raw text, which is why 1.50 keeps its last zero.
  auto note = [](const zjsonevent* event, ptr log) {
    *static_cast<std::ostringstream*>(log)
        << event->Type << '@' << event->Location.Line << ':' << event->Location.Column << '/'
        << event->Depth << ' ' << (event->HasName ? asText(event->Name) : "#") << event->Index
        << '=' << asText(event->Type == ZJSON_EVENT_STRING ? event->Value.String : event->Raw)
        << ',';
    return ZJSON_VISIT_NEXT;
  };
  const zjsonreadconfig config = configured();
  std::ostringstream log;
  cstr text = "{\"\\u0061\":\"\\u0062\",\n\"c\":[1.50,true,\n9223372036854775808]}";
  EXPECT_EQ(zrtJsonVisit(strView(text), &config, note, &log), ZJSON_VISIT_DONE);
  // A member's place is that of its value, not its name. Only the numbers have raw text here, and
  // the events that end a container carry neither its name nor its index. The last number is one
  // above INT64_MAX, so it arrives as unsigned.
  EXPECT_EQ(log.str(),
            "7@1:1/0 #0=,4@1:11/1 a0=b,5@2:5/1 c0=,3@2:6/2 #0=1.50,1@2:11/2 #1=,"
            "9@3:1/2 #2=9223372036854775808,6@3:20/1 #0=,8@3:21/0 #0=,");
}

TEST(JsonRead, AVisitorCanStopOrFail) {
  // The text is broken after its second comma-separated position begins, but these visitors return
  // at the first event, so that mistake isn't reached. An error is set beforehand to show what
  // becomes of an older one.
  auto visit = [config = configured()](zjsonvisitproc visitor) {
    zrtSetErrorKind(ZERR_TIMEOUT);
    return zrtJsonVisit(strView("[1,?"), &config, visitor, nullptr);
  };
  EXPECT_EQ(visit([](auto*, ptr) { return ZJSON_VISIT_STOP; }), ZJSON_VISIT_STOPPED);
  // Stopping isn't a failure, so the older error is left as it was.
  EXPECT_ERROR(ZERR_TIMEOUT);
  EXPECT_EQ(visit([](auto*, ptr) { return ZJSON_VISIT_FAIL; }), ZJSON_VISIT_ERROR);
  // The older timeout isn't mistaken for the visitor's reason. A visitor that sets no error gets
  // this general one.
  EXPECT_ERROR(ZERR_STATE, "text value visitor reported failure");
  // An error that the visitor sets itself is kept, even though it is of the same kind as the older
  // one.
  visit([](auto*, ptr) { return zrtSetErrorKind(ZERR_TIMEOUT), ZJSON_VISIT_FAIL; });
  EXPECT_ERROR(ZERR_TIMEOUT);
}

TEST(JsonRead, ARoundTripSurvivesEveryFailedAllocation) {
  // Nesting, escapes, a repeated name and a long string are put in one text, so that allocations
  // for each of them can be made to fail.
  const std::string text = std::string(20, '[') + R"({"a\n":"\t","b":{"c":1.5},"b":[2],"d":")" +
                           std::string(300, 'x') + "\"}" + std::string(20, ']');
  const zjsonreadconfig config = configured([](auto& c) { c.Duplicate = ZJSON_DUPLICATE_KEEP; });
  failEachAllocation([&] {
    Value value = zrtJsonRead(strView(text), &config);
    // The result is true only if both halves worked, and a failed read isn't passed on to the
    // writer.
    return value && Owned<char>(zrtJsonStringify(value, false, nullptr));
  });
}

TEST(JsonRead, Files) {
  TempDir directory;
  const std::string path = directory / "a.json";
  EXPECT_FAILS(zrtJsonParseFile(path.c_str()), ZERR_NOT_FOUND, "failed to read JSON file");
  EXPECT_TRUE(zrtJsonStringifyFile(path.c_str(), json("[1]"), true));
  // A time can't be written as JSON. The failed write must leave the earlier file whole, which the
  // next check of its content proves.
  EXPECT_FAILS(zrtJsonStringifyFile(path.c_str(), nested(1, zrtValueTime(0)), false),
               ZERR_UNSUPPORTED);
  EXPECT_EQ(directory.read("a.json"), "[\n  1\n]");
  EXPECT_EQ(show(Value(zrtJsonParseFile(path.c_str()))), "[1]");

  // The file holds 7 bytes with its line breaks and indent, so a limit of 3 refuses it.
  const zjsonreadconfig small = configured([](auto& c) { c.MaxInputBytes = 3; });
  EXPECT_FAILS(zrtJsonReadFile(path.c_str(), &small), ZERR_RANGE, "failed to read JSON file");
  EXPECT_FAILS(zrtJsonParseFile(directory.write("empty", "").c_str()), ZERR_PROTOCOL);
  // The folder "no" doesn't exist, so the file can't be created.
  EXPECT_FAILS(zrtJsonStringifyFile((directory / "no/a").c_str(), zrtValueNull(), false),
               ZERR_NOT_FOUND, "failed to write JSON file");
}

// Parses, writes, clones and compares the text inside a coroutine with default settings, so a step
// that needs too much stack shows up here.
void roundTripInCoroutine(const std::string& text) {
  bool done = false;
  std::function<void()> body = [&] {
    Value value = json(text);
    EXPECT_TRUE(takeText(zrtJsonStringify(value, false, nullptr)) == text && show(value) == text);
    EXPECT_TRUE(zrtValueEqual(value, Value(zrtValueDeepClone(value))));
    EXPECT_TRUE(zrtValueEqual(value, json(text)));
    done = true;
  };
  // A lambda with captures can't become a plain function pointer, so this one without any receives
  // the body through its argument. The body must outlive the coroutine, which holds only its
  // address.
  auto run = [](ptr body) -> ptr {
    return (*static_cast<std::function<void()>*>(body))(), nullptr;
  };
  zcoro* coroutine = zrtCoCreate(run, &body, nullptr);
  EXPECT_TRUE(zrtCoResume(coroutine) && zrtCoDestroy(coroutine) && zrtCoThreadDetach());
  // Shows that the single resume ran the body to its end, since a body cut short would skip its
  // remaining checks.
  EXPECT_TRUE(done);
}

TEST(JsonRead, TheDeepestDocumentFitsADefaultCoroutine) {
  std::string text;
  // Each turn adds an object and an array, so 128 turns give 256 levels. The array added around it
  // below makes 257, one too many.
  for (int i = 0; i < 128; i++) text = i ? "{\"a\":[" + text + "]}" : "{\"a\":[]}";
  roundTripInCoroutine(text);
  EXPECT_FAILS(json("[" + text + "]"), ZERR_RANGE, "JSON nesting exceeds configured depth");
}

TEST(JsonRead, TheLargestDocumentFitsADefaultCoroutine) {
  const std::string record =
      R"({"id":1,"tags":[2.5],"text":")" + std::string(1000, 'x') + "\\n\"},";
  std::string text = "[";
  while (text.size() + record.size() + 3 <= ZJSON_INPUT_DEFAULT) text += record;
  // The 3 stands for the two quotes and the closing bracket. The filler takes up the rest, so the
  // text is exactly as long as the limit, and one more space goes over it.
  text += '"' + std::string(ZJSON_INPUT_DEFAULT - text.size() - 3, 'y') + "\"]";
  roundTripInCoroutine(text);
  EXPECT_FAILS(json(text + " "), ZERR_RANGE, "input exceeds configured limit");
}

}  // namespace
}  // namespace zrt::test
