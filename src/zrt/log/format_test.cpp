/*
 * Compares the text and JSON formats with exact expected output, byte for byte. One full record
 * shows all the parts, and nearly empty ones show what is left out when a value is missing.
 * Further tests cover escaping, each type of field and the JSON policies. The last one lets the
 * writer fail at each possible call in turn, for both formats.
 */
#include <cmath>

#include "zrt/json.h"
#include "zrt/log/log_testing.h"

namespace zrt::log {
namespace {

// Microseconds since 1970, which is 2025-03-01 at 12:00:00.000123 UTC.
constexpr ztime kNoon = 1740830400000123;

std::string asLine(const zlogrecord& record, zlogtextconfig config) {
  return test::takeText(zrtLogText(&record, &config, nullptr));
}

std::string asJson(const zlogrecord& record, zlogjsonconfig config) {
  return test::takeText(zrtLogJson(&record, &config, nullptr));
}

// The record only points to the field, so a temporary passed here lasts just to the end of the
// full expression. Use the record within it.
zlogrecord with(const zlogfield& field) { return {.Fields = &field, .FieldCount = 1}; }

struct Formats : testing::Test {
  Formats() { zrtLogJsonConfigInit(&json); }

  zlogtextconfig style(zlogtextstyle style) {
    zlogtextconfig config;
    zrtLogTextConfigInit(&config, style);
    return config;
  }

  const zstrview name = strView("n");
  // Declared before `full`, which points to this array.
  const zlogfield fields[2] = {zrtLogFieldInt(strView("id"), 7),
                               zrtLogFieldString(strView("user"), strView("bob"))};
  const zlogrecord full{kNoon,  ZLOG_INFO, strView("app"),        strView("done"),
                        fields, 2,         strView("src/main.c"), strView("handle"),
                        42,     12};
  zlogjsonconfig json;
};

TEST_F(Formats, TextHasThePartsThatAreWantedAndThere) {
  EXPECT_EQ(asLine(full, style(ZLOG_TEXT_FULL)),
            "2025-03-01T12:00:00.000123Z INFO app src/main.c:42 handle thread=12 - done id=7 "
            "user=\"bob\"\n");
  EXPECT_EQ(asLine(full, style(ZLOG_TEXT_SIMPLE)), "INFO app - done id=7 user=\"bob\"\n");
  EXPECT_EQ(asLine(full, style(ZLOG_TEXT_MESSAGE)), "done id=7 user=\"bob\"\n");
  // A function and a line without a file print no source at all. Time and level are always there
  // when wanted, here as zero and its name.
  EXPECT_EQ(asLine({.Function = name, .Line = 1}, style(ZLOG_TEXT_FULL)),
            "1970-01-01T00:00:00.000000Z TRACE - \n");
  // The " - " stands only after a prefix. Here the wanted logger is empty, so the message comes
  // alone.
  EXPECT_EQ(asLine({.Message = name}, {ZLOG_TEXT_LOGGER}), "n");
  // 19800 seconds are 5 hours and 30 minutes. The offset moves the printed time and also replaces
  // the Z.
  EXPECT_EQ(asLine(full, {ZLOG_TEXT_TIME, 19800}), "2025-03-01T17:30:00.000123+05:30 - done");
  // 3661 seconds are 1:01:01, and an offset that isn't whole minutes shows its seconds too.
  EXPECT_EQ(asLine(full, {ZLOG_TEXT_TIME, -3661}), "2025-03-01T10:58:59.000123-01:01:01 - done");
  EXPECT_EQ(asLine({INT64_MIN}, {ZLOG_TEXT_TIME}), "-290308-12-21T19:59:05.224192Z - ");
}

TEST_F(Formats, TextEscapesWhatWouldBreakALine) {
  const zstrview odd = strView("a\"\\\b\t\n\f\r\x1b\x7f\xff");
  // The logger is put in quotes, so its own quote is escaped, while the message stands bare and
  // keeps it. The byte 0xff isn't UTF-8 and passes unchanged in both.
  EXPECT_EQ(asLine({.Logger = odd, .Message = odd}, {ZLOG_TEXT_LOGGER}),
            R"("a\"\\\b\t\n\f\r\x1B\x7F)"
            "\xff"
            R"(" - a"\\\b\t\n\f\r\x1B\x7F)"
            "\xff");
  EXPECT_EQ(asLine({.Message = odd}, {ZLOG_TEXT_RAW_MESSAGE}), asText(odd));
  // A backslash alone doesn't call for quotes, so such a path stays readable.
  EXPECT_EQ(asLine({.File = strView("src\\a.c")}, {ZLOG_TEXT_SOURCE}), "src\\a.c - ");
  EXPECT_EQ(asLine(with(zrtLogFieldNull({})), {ZLOG_TEXT_FIELDS}), " \"\"=null");
}

TEST_F(Formats, EachTypeOfField) {
  ErrorPtr cause(zrtErrorCreate(ZERR_TYPE, nullptr, 0, nullptr));
  zerrordesc desc{ZERR_IO, -4, 28, "d", "op", "m", "x=1", cause.get()};
  ErrorPtr error(zrtErrorBuild(&desc));
  const struct {
    zlogfield field;
    // The JSON defaults to the text, so a case names it only where the two formats differ.
    std::string type, text, json = text;
  } kCases[] = {
      {zrtLogFieldNull(name), "null", "null"},
      {zrtLogFieldBool(name, false), "bool", "false"},
      {zrtLogFieldInt(name, INT64_MIN), "int", "-9223372036854775808"},
      {zrtLogFieldUInt(name, UINT64_MAX), "uint", "18446744073709551615"},
      {zrtLogFieldFloat(name, 0.1), "float", "0.1"},
      {zrtLogFieldString(name, {}), "string", "\"\""},
      {zrtLogFieldTime(name, -1), "time", "1969-12-31T23:59:59.999999Z", "-1"},
      {zrtLogFieldError(name, nullptr), "error", "null"},
      {zrtLogFieldError(name, error.get()), "error", R"({kind=7,domain="d",code=-4,message="m"})",
       R"({"kind":7,"domain":"d","code":-4,"system_code":28,"operation":"op","message":"m",)"
       R"("data":"x=1","cause":{"kind":2,"domain":"","code":0,"message":""}})"}};
  json.Flags = ZLOG_JSON_FIELDS;
  json.FieldStyle = ZLOG_JSON_FIELDS_ARRAY;
  for (const auto& one : kCases) {
    EXPECT_EQ(asLine(with(one.field), {ZLOG_TEXT_FIELDS}), " n=" + one.text);
    EXPECT_EQ(asJson(with(one.field), json),
              R"({"fields":[{"name":"n","type":")" + one.type + R"(","value":)" + one.json + "}]}");
  }
}

TEST_F(Formats, JsonHasTheMembersThatAreWantedAndThere) {
  EXPECT_EQ(asJson(full, json),
            R"({"time":1740830400000123,"level":"INFO","logger":"app","message":"done",)"
            R"("source":{"file":"src/main.c","function":"handle","line":42},"thread":12,)"
            R"("fields":{"id":7,"user":"bob"}})"
            "\n");
  json.Flags = ZLOG_JSON_SOURCE | ZLOG_JSON_THREAD | ZLOG_JSON_FIELDS;
  // The fields member stays even when it is empty, but source and thread need a value.
  EXPECT_EQ(asJson({}, json), R"({"fields":{}})");
  EXPECT_EQ(asJson({.Line = 7}, json), R"({"source":{"line":7},"fields":{}})");
  json.Flags = ZLOG_JSON_MESSAGE;
  json.EscapeFlags = ZJSON_WRITE_ESCAPE_NON_ASCII | ZJSON_WRITE_ESCAPE_HTML;
  // 0xff becomes one U+FFFD, and so do the two bytes of a sequence that is cut short at the end.
  // Both are then escaped as non-ASCII.
  EXPECT_EQ(asJson({.Message = strView("<\xff\n\xe2\x82")}, json),
            R"({"message":"\u003C\uFFFD\n\uFFFD"})");
  json.EscapeFlags = ZJSON_WRITE_PRETTY;
  EXPECT_FAILS(zrtLogJson(&full, &json, nullptr), ZERR_ARGUMENT, "invalid log JSON configuration");
}

TEST_F(Formats, JsonPolicies) {
  json.Flags = ZLOG_JSON_FIELDS;
  const zlogfield infinite = zrtLogFieldFloat(name, -INFINITY);
  // The default policy refuses the value, and "(null)" stands for the missing result.
  EXPECT_EQ(asJson(with(infinite), json), "(null)");
  EXPECT_ERROR(ZERR_VALUE, "non-finite log field requires a JSON policy");
  json.NonFinite = ZLOG_JSON_NONFINITE_NULL;
  EXPECT_EQ(asJson(with(infinite), json), R"({"fields":{"n":null}})");
  json.NonFinite = ZLOG_JSON_NONFINITE_STRING;
  EXPECT_EQ(asJson(with(infinite), json), R"({"fields":{"n":"-Infinity"}})");
  EXPECT_EQ(asJson(with(zrtLogFieldFloat(name, -NAN)), json), R"({"fields":{"n":"NaN"}})");

  ErrorPtr chain;
  // Each pass wraps the chain once more, so only the last one exceeds the limit, and its error is
  // the one checked below.
  for (int depth = 1; depth <= ZLOG_JSON_ERROR_DEPTH_DEFAULT + 1; depth++) {
    chain.reset(zrtErrorWrap(chain.get(), ZERR_IO, "d", depth, "m"));
    bool refused = asJson(with(zrtLogFieldError(name, chain.get())), json) == "(null)";
    EXPECT_EQ(refused, depth > ZLOG_JSON_ERROR_DEPTH_DEFAULT);
  }
  EXPECT_ERROR(ZERR_RANGE, "log error cause exceeds configured depth");
}

TEST_F(Formats, AWriterIsNotCalledAgainAfterItFails) {
  auto check = [&](auto write, auto config, cstr message) {
    struct Budget {
      int calls;
      size_t taken = 0;
    };
    auto take = [](zbytesview piece, ptr data) {
      auto& budget = *static_cast<Budget*>(data);
      if (--budget.calls >= 0) budget.taken += piece.Size;
      return budget.calls >= 0;
    };
    // Raises the number of calls that succeed by one each time, until the whole record gets
    // through.
    for (int calls = 0;; calls++) {
      Budget budget{calls};
      size_t written;
      // A stand-alone error set beforehand shows both outcomes: a failed write replaces it, and a
      // complete one leaves it as it was.
      zrtSetErrorKind(ZERR_TIMEOUT);
      bool whole = write(&full, &config, take, &budget, &written);
      EXPECT_EQ(written, budget.taken);
      if (whole) break;
      // Exactly one call was refused. A further call after that would have brought the count to
      // -2.
      EXPECT_EQ(budget.calls, -1);
      EXPECT_ERROR(ZERR_IO, message);
    }
    EXPECT_ERROR(ZERR_TIMEOUT);
  };
  check(zrtLogTextWrite, style(ZLOG_TEXT_FULL), "log text writer failed");
  check(zrtLogJsonWrite, json, "log JSON writer failed");
}

}  // namespace
}  // namespace zrt::log
