/*
 * Checks ZSON through its public functions, mostly by comparing text. The reading tests go through
 * reread, which starts from the default configuration, lets the test adjust it, and gives back
 * either the value written again or the message with its offset. The visitor test records the
 * events it is given and stops partway. The writer tests take steps that must be refused, and try
 * an encoder on a value that has no ZSON form. Where ExpectNoLeaks is used it is declared first,
 * so it ends after the values it watches over.
 */
#include "zrt/zson.h"

#include "testing/memory_testing.h"
#include "zrt/value/value_testing.h"
#include "zrt/zsonl.h"

namespace zrt::test {
namespace {

using std::string;

// The text as it is written again, or the message and offset of the failure.
string reread(std::string_view text, std::function<void(zzsonreadconfig&)> adjust = {}) {
  zzsonreadconfig config;
  zrtZsonReadConfigInit(&config);
  if (adjust) adjust(config);
  if (Value value = zrtZsonRead(strView(text), &config)) {
    return takeText(zrtZsonStringify(value, false, nullptr));
  }
  // Place and message are copied out before zrtClearError wipes them. An error without a place in
  // this text, such as a decoder's own, shows as the bare message.
  zzsonlocation place;
  bool located = zrtZsonErrorLocation(zrtGetError(), &place);
  string message = zrtErrorMessage(zrtGetError());
  zrtClearError();
  return located ? message + " at " + std::to_string(place.Offset) : message;
}

TEST(Zson, EveryKindOfValueSurvives) {
  ExpectNoLeaks noLeaks;
  // Already in the writer's own form, so it must come back byte for byte. It includes the lowest
  // int64, the highest uint64 and 1.0, which must not turn into an integer.
  const string all =
      R"({"a":[null,true,-1,18446744073709551615,1.0,"é\n",float("nan"),float("-inf")],)"
      R"("b":intmap{-9223372036854775808:set[],1:set[bytes(""),bytes("AAEC"),2]},)"
      R"("c":[time("1970-01-01T00:00:00.0015Z"),intmap{}]})";
  EXPECT_EQ(reread(all), all);
  // Here the text changes: spaces go, the repeated 1 falls out of the set, keys are sorted, and
  // 01:00 at +01:00 becomes 00:00 in UTC.
  EXPECT_EQ(reread(R"(intmap{ 2 : set[1, 1], -3:time( "1970-01-01T01:00:00+01:00" ) })"),
            R"(intmap{-3:time("1970-01-01T00:00:00Z"),2:set[1]})");
  EXPECT_EQ(
      takeText(zrtZsonStringify(Value(zrtZsonParse(strView("intmap{1:set[2]}"))), true, nullptr)),
      "intmap{\n  1: set[\n    2\n  ]\n}");

  // 3072 bytes are exactly 4096 Base64 characters. 3071 leaves 2 bytes over and 3073 leaves 1, so
  // both lengths of padding are met.
  for (size_t size : {3071, 3072, 3073, 10'000}) {
    Value bytes = zrtValueBytes(bytesView(string(size, '\xFB')));
    string text = takeText(zrtZsonStringify(bytes, false, nullptr));
    EXPECT_TRUE(zrtValueEqual(bytes, Value(zrtZsonParse(strView(text)))));
  }
}

// A stranger may send very many.
TEST(Zson, SmallContainersTakeLittleMemory) {
  for (string element : {"[0]", R"({"":0})", "set[0]", "intmap{0:0}"}) {
    SCOPED_TRACE(element);
    string text = "[" + element;
    for (int i = 1; i < 1000; ++i) text += "," + element;
    // Taken after the text is built, so that it doesn't count. The limit comes to 1500 bytes for
    // each of the 1000 elements.
    size_t before = heapSnapshot().LiveBytes;
    Value value = zrtZsonParse(strView(text + "]"));
    EXPECT_LT(heapSnapshot().LiveBytes - before, 1'500'000);
  }
}

TEST(Zson, RefusalsSayWhatAndWhere) {
  ExpectNoLeaks noLeaks;
  // The offset of an unfit key lies just behind the number: in intmap{1.0:2} the key starts at 7
  // and the error is at 10. A duplicate is placed at its value, so {"a":1,"a":2} gives 11.
  for (auto [text, expected] : std::initializer_list<std::pair<cstr, cstr>>{
           {"set [1]", "expected ZSON tag payload at 3"},
           {"[x", "expected ZSON tag payload at 2"},
           {"time(1)", "expected JSON string at 5"},
           {R"(time("" x)", "expected end of ZSON tag payload at 8"},
           {R"(null(""))", "unexpected bytes after root value at 4"},
           {R"([bytes("AAE")])", "bytes tag contains invalid Base64 at 1"},
           {R"(float("NaN"))", "float tag payload must be nan, inf or -inf at 0"},
           {R"(time("1970-01-01T00:00:00"))", "time tag requires strict RFC 3339 text at 0"},
           {R"([1,set("")])", "custom ZSON tag is disabled at 3"},
           {"intmap{", "invalid JSON number at 7"},
           {R"(intmap{"1":2})", "invalid JSON number at 7"},
           {"intmap{1.0:2}", "integer map key must fit int64 at 10"},
           {"intmap{9223372036854775808:0}", "integer map key must fit int64 at 26"},
           {"intmap{1:1,1:[2]}", "duplicate ZSON integer map key at 13"},
           {R"({"a":1,"a":2})", "duplicate ZSON object name at 11"}}) {
    EXPECT_EQ(reread(text), expected);
    EXPECT_EQ(zrtZsonValid(strView(text)), string(expected).starts_with("duplicate")) << text;
  }
  EXPECT_FAILS(zrtZsonParse(strView("[set[[1]]]")), ZERR_TYPE);
  EXPECT_FAILS(zrtJsonParse(strView("set[]")), ZERR_PROTOCOL);
}

TEST(Zson, FollowsItsConfiguration) {
  ExpectNoLeaks noLeaks;
  constexpr cstr kTwice = "intmap{1:[1],1:[2]}";
  EXPECT_EQ(reread(kTwice, [](auto& c) { c.Duplicate = ZZSON_DUPLICATE_KEEP; }), "intmap{1:[1]}");
  EXPECT_EQ(reread(kTwice, [](auto& c) { c.Duplicate = ZZSON_DUPLICATE_REPLACE; }),
            "intmap{1:[2]}");
  // The array uses up the one level, so the set fails at its bracket, offset 4.
  EXPECT_EQ(reread("[set[]]", [](auto& c) { c.MaxDepth = 1; }),
            "ZSON nesting exceeds configured depth at 4");
  EXPECT_EQ(reread(R"(bytes("AAEC"))", [](auto& c) { c.MaxDecodedBytes = 2; }),
            "decoded bytes exceed configured limit at 0");
  // Zero is refused before any text is read, hence no offset.
  EXPECT_EQ(reread("1", [](auto& c) { c.MaxDecodedBytes = 0; }), "invalid ZSON read configuration");

  auto decoding = [](zzsonreadconfig& config) {
    config.Flags = ZZSON_READ_CUSTOM;
    config.Decode = [](zstrview tag, zstrview payload, ptr) {
      // For other tags the null comes without an error, so the reader has to supply the message.
      return asText(tag) == "json" ? zrtJsonParse(payload) : nullptr;
    };
  };
  EXPECT_EQ(reread(R"([json("[\"a\"]"),2])", decoding), R"([["a"],2])");
  EXPECT_EQ(reread(R"([json("[")])", decoding), "expected JSON value");
  EXPECT_EQ(reread(R"([a.b-c_9("")])", decoding), "custom ZSON decoder rejected tag at 1");
  EXPECT_EQ(reread(R"(a(""))", [](auto& c) { c.Flags = ZZSON_READ_CUSTOM; }),
            "custom ZSON tag has no decoder at 0");
}

TEST(Zson, TheEndOfACustomValueLeavesTheErrorAlone) {
  ExpectNoLeaks noLeaks;
  auto decoding = [](zzsonreadconfig& config) {
    config.Flags = ZZSON_READ_CUSTOM;
    // Dropping this handle clears the error. A failed read gives up such values after the failure
    // is noted, and its message must survive that.
    config.Decode = [](zstrview, zstrview, ptr) { return onDrop([] { zrtClearError(); }); };
  };
  EXPECT_EQ(reread(R"([a(""),x])", decoding), "expected ZSON tag payload at 8");
  EXPECT_EQ(reread(R"({"a":1,"a":b("")})", decoding), "duplicate ZSON object name at 11");

  // The same for lines: the first record is already made when x fails in the second.
  zzsonlreadconfig config;
  zrtZsonlReadConfigInit(&config);
  decoding(config.Record);
  EXPECT_FAILS(zrtZsonlRead(strView("a(\"\")\nx"), &config), ZERR_PROTOCOL,
               "record could not be decoded");
}

TEST(Zson, VisitsWithKeysAndDecodedTags) {
  zzsonreadconfig config;
  zrtZsonReadConfigInit(&config);
  config.Flags = ZZSON_READ_CUSTOM;
  using Seen = std::vector<std::tuple<zzsoneventtype, zvaluekeytype, string>>;
  auto note = [](const zzsonevent* event, ptr seen) {
    std::string_view text;
    if (event->Type == ZZSON_EVENT_BYTES) text = asText(event->Value.Bytes);
    if (event->Type == ZZSON_EVENT_CUSTOM) text = asText(event->Value.Tag.Payload);
    static_cast<Seen*>(seen)->emplace_back(event->Type, event->Key.Type, text);
    return event->Type == ZZSON_EVENT_SET_END ? ZZSON_VISIT_STOP : ZZSON_VISIT_NEXT;
  };
  Seen seen;
  // The intmap is never closed, so STOPPED shows that the reader went no further than the end of
  // the set. No decoder is set: own arrives as a tag, with its \t turned into a tab.
  EXPECT_EQ(zrtZsonVisit(strView(R"(intmap{7:set[bytes("aGk="),own("\t")])"), &config, note, &seen),
            ZZSON_VISIT_STOPPED);
  EXPECT_EQ(seen, (Seen{{ZZSON_EVENT_INT_MAP_BEGIN, ZVALUE_KEY_NONE, ""},
                        {ZZSON_EVENT_SET_BEGIN, ZVALUE_KEY_INT, ""},
                        {ZZSON_EVENT_BYTES, ZVALUE_KEY_NONE, "hi"},
                        {ZZSON_EVENT_CUSTOM, ZVALUE_KEY_NONE, "\t"},
                        {ZZSON_EVENT_SET_END, ZVALUE_KEY_NONE, ""}}));
}

TEST(ZsonWriter, RefusesStepsThatWouldNotReadBack) {
  using Writer = zzsonwriter*;
  auto tag = [](cstr name) {
    return [=](Writer w) { return zrtZsonWriterTag(w, strView(name), {}); };
  };
  for (auto [steps, message] : std::initializer_list<std::pair<std::function<bool(Writer)>, cstr>>{
           {tag("time"), "custom ZSON tag uses a reserved name"},
           {tag("null"), "custom ZSON tag uses a reserved name"},
           {tag("1x"), "tag name contains an invalid byte"},
           {tag(""), "tag name is invalid"},
           {[](Writer w) { return zrtZsonWriterIntMap(w) && zrtZsonWriterName(w, {}); },
            "key is not valid at the current writer position"},
           {[](Writer w) { return zrtZsonWriterObject(w) && zrtZsonWriterKey(w, 1); },
            "key is not valid at the current writer position"},
           {[](Writer w) { return zrtZsonWriterIntMap(w) && zrtZsonWriterNull(w); },
            "mapping value requires a key"},
           {[](Writer w) { return zrtZsonWriterTime(w, INT64_MAX); }, nullptr}}) {
    zzsonwriteconfig config;
    zrtZsonWriteConfigInit(&config);
    // Each case needs a fresh writer, because a refused step makes Finish fail too.
    Handle<zzsonwriter, zrtZsonWriterFree> writer(zrtZsonWriterCreate(&config));
    EXPECT_FALSE(steps(writer.get()));
    // A null message leaves the wording open and checks the refusal alone.
    EXPECT_TRUE(!message || message == string(zrtErrorMessage(zrtGetError()))) << message;
    EXPECT_FAILS(zrtZsonWriterFinish(writer.get()), ZERR_STATE);
  }
}

TEST(ZsonWriter, LeavesPointersToTheEncoder) {
  ExpectNoLeaks noLeaks;
  char payload[] = "p";
  Value array = json("[1]");
  zrtValueArrayAppendNew(array, zrtValuePointer(payload));
  zzsonwriteconfig config;
  zrtZsonWriteConfigInit(&config);
  auto written = [&] {
    string text;
    // On failure the message replaces any output that was already written.
    if (!zrtZsonWrite(array, &config, appendTo, &text)) text = zrtErrorMessage(zrtGetError());
    zrtClearError();
    return text;
  };
  EXPECT_EQ(written(), "Value type has no ZSON representation");

  config.Encode = [](const zvalue* value, zstrview* tag, zstrview* text, ptr name) {
    ptr pointer;
    if (!name || !zrtValueGetPointer(value, &pointer)) return ZZSON_CODE_ERROR;
    *tag = strView(static_cast<cstr>(name));
    *text = strView(static_cast<cstr>(pointer));
    return ZZSON_CODE_OK;
  };
  EXPECT_EQ(written(), "custom ZSON encoder failed");
  // A reserved name is refused from an encoder too, as it would read back as a built-in tag.
  config.EncodeData = const_cast<char*>("bytes");
  EXPECT_EQ(written(), "custom encoder returned a reserved ZSON tag");
  config.EncodeData = const_cast<char*>("at");
  EXPECT_EQ(written(), R"([1,at("p")])");
  // Skipping wins over the encoder, which would still succeed with this name.
  config.Unsupported = ZZSON_UNSUPPORTED_SKIP;
  EXPECT_EQ(written(), "[1]");
}

}  // namespace
}  // namespace zrt::test
