/*
 * Runs the JSONL and ZSONL calls end to end: text is read into an array of records, shown or
 * written back, and compared with the expected text or error. Failures are judged by their kind or
 * code, message and place, because callers can tell them apart by these. The cases also cover
 * leaks, failed allocations, files and caller-supplied sinks. Configurations start from the
 * defaults and change only what a case is about.
 */
#include "testing/memory_testing.h"
#include "zrt/core/error.h"
#include "zrt/jsonl.h"
#include "zrt/value/value_testing.h"
#include "zrt/zsonl.h"

namespace zrt::test {
namespace {

using std::string;

TEST(Lines, AreReadWholeOrRefusedWithTheirPlace) {
  using Config = zjsonlreadconfig;
  const struct {
    cstr text;
    // Changes the default configuration, or null to leave it alone.
    void (*adjust)(Config&);
    // Empty for a failure that has no place, such as one of the configuration or of the whole
    // input's size.
    cstr expected;  // The records, or the error's data.
    int32 code = 0;
  } kCases[] = {
      {"", nullptr, "[]"},
      {"1\r\n\n \t\r\n[2]\n\"3\"\r", nullptr, R"([1,[2],"3"])"},
      {"1\n\n", [](Config& c) { c.Flags = ZJSONL_READ_REJECT_EMPTY_LINES; },
       "offset=2;line=2;column=1;record=1", ZJSONL_ERROR_SYNTAX},
      {"\n1\r\n[1,x]\n", nullptr, "offset=7;line=3;column=4;record=1", ZJSONL_ERROR_RECORD},
      {"[1,\n2]", nullptr, "offset=3;line=1;column=4;record=0", ZJSONL_ERROR_RECORD},
      {"[1]\n[2]", [](Config& c) { c.MaxTotalValues = 3; }, "offset=5;line=2;column=2;record=1",
       ZJSONL_ERROR_LIMIT},
      {"12\r\n   ", [](Config& c) { c.Record.MaxInputBytes = 2; },
       "offset=4;line=2;column=1;record=1", ZJSONL_ERROR_LIMIT},
      {"1\n\n2", [](Config& c) { c.MaxRecords = 1; }, "offset=3;line=3;column=1;record=1",
       ZJSONL_ERROR_LIMIT},
      {"1\n2", [](Config& c) { c.MaxInputBytes = 2; }, "", ZJSONL_ERROR_LIMIT},
      {"1", [](Config& c) { c.Record.MaxDepth = 0; }, "", ZJSONL_ERROR_CONFIG}};
  for (auto [text, adjust, expected, code] : kCases) {
    ExpectNoLeaks noLeaks;
    Config config;
    zrtJsonlReadConfigInit(&config);
    if (adjust) adjust(config);
    Value records = zrtJsonlRead(strView(text), &config);
    ErrorPtr error(zrtTakeError());
    EXPECT_EQ(records ? show(records) : zrtErrorData(error.get()), expected) << text;
    EXPECT_EQ(zrtErrorCode(error.get()), code) << text;
    zjsonllocation place;
    // A place is found just when the case fails and its error has data.
    EXPECT_EQ(zrtJsonlErrorLocation(error.get(), &place), code && *expected);
  }
}

TEST(Lines, ZsonRecordsShareTheLimitOnDecodedBytes) {
  constexpr cstr kText = "bytes(\"AAEC\")\nset[bytes(\"AAEC\")]\n";
  TempDir dir;
  string path = dir / "records";
  ASSERT_TRUE(zrtZsonlStringifyFile(path.c_str(), Value(zrtZsonlParse(strView(kText)))));
  EXPECT_EQ(dir.read("records"), kText);
  EXPECT_TRUE(zrtZsonlValid(strView(kText)));

  // Both records pass under the default limits, but their bytes together exceed 5, though they
  // stand on different lines.
  zzsonlreadconfig config;
  zrtZsonlReadConfigInit(&config);
  config.MaxTotalDecodedBytes = 5;
  EXPECT_FALSE(zrtZsonlReadFile(path.c_str(), &config));
  EXPECT_STREQ(zrtErrorMessage(zrtErrorCause(zrtGetError())),
               "decoded bytes exceed configured limit");
  EXPECT_ERROR(ZERR_RANGE, "record could not be decoded");
  EXPECT_FAILS(zrtZsonlParseFile((dir / "absent").c_str()), ZERR_NOT_FOUND,
               "failed to read ZSONL file");
}

TEST(Lines, ARoundTripSurvivesEveryFailedAllocation) {
  constexpr cstr kText = R"({"a":{"a":1},"b":set[2]}
{"a":intmap{3:bytes("AAEC")}}
4
5
6
7)";
  // The body is true only if both reading and writing succeed. Its results are held by owners, so
  // a failure halfway still frees what was made.
  failEachAllocation([&] {
    Value records = zrtZsonlParse(strView(kText));
    return records && Owned<char>(zrtZsonlStringify(records, nullptr));
  });
}

TEST(Lines, WritingTellsTheRecordsFailureFromTheSinks) {
  // Starts at a value other than the expected 0, so that the test notices if the size isn't
  // written.
  size_t size = 1;
  EXPECT_EQ(takeText(zrtJsonlStringify(json("[]"), &size)), "");
  EXPECT_EQ(size, 0u);
  // The newline inside the string is escaped, so the record still takes one line.
  EXPECT_EQ(takeText(zrtJsonlStringify(json(R"([1,["a\n"]])"), nullptr)), "1\n[\"a\\n\"]\n");
  EXPECT_FAILS(zrtJsonlStringify(json("{}"), nullptr), ZERR_TYPE,
               "record sequence must be an Array");
  EXPECT_FAILS(zrtJsonlStringify(Value(zrtZsonParse(strView("[set[]]"))), nullptr),
               ZERR_UNSUPPORTED, "record could not be encoded");

  zjsonlwriteconfig config;
  zrtJsonlWriteConfigInit(&config);
  // The sink's own error kind has to come through, and the failure must not be reported as one of
  // the record.
  auto closed = [](zbytesview, ptr) -> bool { return fail(ZERR_CLOSED); };
  EXPECT_FAILS(zrtJsonlWrite(json("[1]"), &config, closed, nullptr), ZERR_CLOSED,
               "output callback failed");
  // The two digits fit exactly and reach the sink. The newline after them would be the third byte,
  // so the call fails, and the text already passed on stays there.
  config.MaxOutputBytes = 2;
  string text;
  EXPECT_FAILS(zrtJsonlWrite(json("[12]"), &config, appendTo, &text), ZERR_RANGE,
               "output exceeds total byte limit");
  EXPECT_EQ(text, "12");
  // Refused by the configuration check, although the array has no record to print.
  config.Record.Flags = ZJSON_WRITE_PRETTY;
  EXPECT_FAILS(zrtJsonlWrite(json("[]"), &config, appendTo, &text), ZERR_ARGUMENT,
               "invalid JSONL write configuration");
}

}  // namespace
}  // namespace zrt::test
