/*
 * Tests JSON writing through its C functions: whole values, single steps, sinks and the quoting of
 * one string. Two helpers carry much of it, `written` for values and `stepped` for sequences of
 * calls. Both return the text or, on failure, the error message, so a test compares one string
 * either way. The sink tests call the functions directly, because their callbacks have to reach
 * the writer, the value or the output while writing goes on.
 */
#include <cmath>

#include "zrt/value/value_testing.h"

namespace zrt::test {
namespace {

using Options = void (*)(zjsonwriteconfig&);
using Writer = Handle<zjsonwriter, zrtJsonWriterFree>;

zjsonwriteconfig configured(Options options = nullptr) {
  zjsonwriteconfig config;
  zrtJsonWriteConfigInit(&config);
  // Without options the defaults stay as the init function set them.
  if (options) options(config);
  return config;
}

// The text or the failure's message, which must be the same in memory and through a sink.
std::string written(const zvalue* value, Options options = nullptr) {
  const zjsonwriteconfig config = configured(options);
  Writer writer(zrtJsonWriterCreate(&config));
  bool done =
      writer && zrtJsonWriterValue(writer.get(), value) && zrtJsonWriterFinish(writer.get());
  // The message is copied now because the second write below may set an error of its own.
  std::string text =
      done ? takeText(zrtJsonWriterTake(writer.get(), nullptr)) : zrtErrorMessage(zrtGetError());
  EXPECT_EQ(write(value, config), text);
  return text;
}

// Runs one step for each character.
std::string stepped(std::string_view steps, Options options = nullptr) {
  const zjsonwriteconfig config = configured(options);
  Writer owner(zrtJsonWriterCreate(&config));
  zjsonwriter* writer = owner.get();
  std::string text;
  for (char step : steps) {
    // A character not listed, such as the space in the cases, takes the result. A null result
    // reads as "(null)" and counts as a failed step.
    bool done = step == '['   ? zrtJsonWriterArray(writer)
                : step == '{' ? zrtJsonWriterObject(writer)
                : step == ')' ? zrtJsonWriterEnd(writer)
                : step == 'k' ? zrtJsonWriterName(writer, {"k", 1})
                : step == '1' ? zrtJsonWriterInt(writer, 1)
                : step == 'v' ? zrtJsonWriterValue(writer, json("[null]"))
                : step == '.' ? zrtJsonWriterFinish(writer)
                              : (text = takeText(zrtJsonWriterTake(writer, nullptr))) != "(null)";
    if (done) continue;
    text = zrtErrorMessage(zrtGetError());
    // A failed step is final: the writer accepts no further value and can't be finished. `text`
    // already holds the first message, which these calls would replace.
    EXPECT_FAILS(zrtJsonWriterNull(writer), ZERR_STATE, "text value writer is not writable");
    EXPECT_FALSE(zrtJsonWriterFinish(writer));
    break;
  }
  return text;
}

TEST(JsonWrite, StepsMustFormOneValue) {
  // In the first case the three ")" close the inner object, the array and the root. It also shows
  // that a repeated key is accepted and that finishing twice does no harm. In the last case the
  // first space takes the text and the second finds nothing left.
  const std::pair<cstr, cstr> cases[] = {
      {"{k1k[1v{))).. ", R"({"k":1,"k":[1,[null],{}]})"},
      {"[)1", "writer accepts exactly one root value"},
      {"{1", "mapping value requires a key"},
      {"{kk", "key is not valid at the current writer position"},
      {"[k", "key is not valid at the current writer position"},
      {"{k)", "mapping key has no value"},
      {"1)", "no container is open"},
      {"[.", "writer root or containers are incomplete"},
      {".", "writer root or containers are incomplete"},
      {"1.1", "text value writer is not writable"},
      {"1 ", "writer result is not available"},
      {"1.  ", "writer result is not available"},
  };
  for (auto [steps, expected] : cases) EXPECT_EQ(stepped(steps), expected) << steps;
  // The open array uses up the single level, so the array inside the added value is one too deep.
  EXPECT_EQ(stepped("[v", [](auto& c) { c.MaxDepth = 1; }),
            "output nesting exceeds configured depth");
}

TEST(JsonWrite, Layout) {
  Value value = json(R"({"a":1,"b":[true,{},[]]})");
  // Empty containers stay on one line even in the pretty layout.
  EXPECT_EQ(written(value, [](auto& c) { c.Flags = ZJSON_WRITE_PRETTY; }),
            "{\n  \"a\": 1,\n  \"b\": [\n    true,\n    {},\n    []\n  ]\n}");
  // The indent is multiplied by the depth: 9 spaces for the inner array, 18 for its number.
  EXPECT_EQ(written(json("[[1]]"), [](auto& c) { c.Flags = ZJSON_WRITE_PRETTY, c.Indent = 9; }),
            "[\n         [\n                  1\n         ]\n]");
  // A float stays recognizable as one: 1.0 keeps its fraction and -0.0 its sign. The last number
  // is the lowest int64.
  EXPECT_EQ(written(json("[1.0,-0.0,1e-7,1e21,-9223372036854775808]")),
            "[1.0,-0.0,1e-7,1e+21,-9223372036854775808]");
  EXPECT_EQ(written(json(R"({"</":"é"})"), [](auto& c) { c.Flags = 0xE; }),
            R"({"\u003C\/":"\u00E9"})");
}

TEST(JsonWrite, PoliciesForWhatJsonLacks) {
  Value floats = zrtValueArray();
  for (double number : {NAN, -INFINITY}) zrtValueArrayAppendNew(floats, zrtValueFloat(number));
  EXPECT_EQ(written(floats), "non-finite floating-point value is not JSON");
  EXPECT_EQ(written(floats, [](auto& c) { c.NonFinite = ZJSON_NONFINITE_NULL; }), "[null,null]");
  EXPECT_EQ(written(floats, [](auto& c) { c.NonFinite = ZJSON_NONFINITE_STRING; }),
            R"(["NaN","-Infinity"])");

  Value object = zrtValueObject(), time = zrtValueTime(0);
  zrtValueObjectSet(object, {"a", 1}, time);
  zrtValueObjectSet(object, {"b", 1}, zrtValueNull());
  zrtValueObjectSet(object, {"c", 1}, setOf("[1]"));
  Options skip = [](auto& c) { c.Unsupported = ZJSON_UNSUPPORTED_SKIP; };
  EXPECT_EQ(written(object), "Value type has no JSON representation");
  // Skipping drops the name together with the value, so "a" and "c" vanish. The null under "b" is
  // a real value and stays.
  EXPECT_EQ(written(object, skip), R"({"b":null})");
  // A root has no container to be left out of, so the skip policy can't help it.
  EXPECT_EQ(written(time, skip), "root or direct JSON value cannot be skipped");
  // An empty set fails too, as it is the kind that counts and not the contents.
  EXPECT_EQ(written(setOf("[]")), "extended Value container requires JSON compatibility mapping");
  EXPECT_EQ(written(nullptr), "cannot write a null Value pointer as JSON");
  EXPECT_EQ(written(Value(zrtValueString({"\xFF", 1}))), "string is not valid UTF-8");
}

TEST(JsonWrite, Limits) {
  Options fourBytes = [](auto& c) { c.MaxOutputBytes = 4; };
  // The limit is inclusive: "[12]" is exactly four bytes, "[123]" is five.
  EXPECT_EQ(written(json("[12]"), fourBytes), "[12]");
  EXPECT_EQ(written(json("[123]"), fourBytes), "output exceeds configured limit");
  // Here the value itself is too deep, with three levels against two. The message differs from the
  // one for a value added inside an open container.
  EXPECT_EQ(written(json("[[[]]]"), [](auto& c) { c.MaxDepth = 2; }),
            "JSON Value nesting exceeds configured depth");
  // The indent is refused when the writer is created, before the value is looked at.
  EXPECT_EQ(written(json("1"), [](auto& c) { c.Indent = 17; }), "invalid JSON write configuration");
}

TEST(JsonWrite, ASinkCanFailButNotCallTheWriter) {
  // The sinks must convert to plain function pointers and so can't capture. A static lets them
  // reach the writer.
  static zjsonwriter* writer;
  // A sink that sets its own error keeps it, while a bare false gets the general message. The
  // third sink returns true after its forbidden call, and the outer step fails all the same.
  const std::pair<zjsonwriteproc, cstr> cases[] = {
      {[](zbytesview, ptr) { return false; }, "output callback failed"},
      {[](zbytesview, ptr) { return zrtSetErrorKind(ZERR_CLOSED), false; }, "resource is closed"},
      {[](zbytesview, ptr) { return zrtJsonWriterNull(writer), true; },
       "text value writer cannot be reentered"},
      {[](zbytesview, ptr) { return zrtJsonWriterFinish(writer); },
       "writer cannot finish during a callback"},
      {[](zbytesview, ptr) { return zrtJsonWriterFree(writer); },
       "writer cannot be freed during a callback"},
  };
  const zjsonwriteconfig config = configured();
  for (auto [sink, message] : cases) {
    // `writer` is assigned before the step below, during which the sinks use it. A refused free
    // leaves the writer alive, and `owner` frees it at the end of the round.
    Writer owner(writer = zrtJsonWriterCreateSink(&config, sink, nullptr));
    EXPECT_FALSE(zrtJsonWriterBool(writer, true));
    EXPECT_STREQ(zrtErrorMessage(zrtGetError()), message);
  }
}

TEST(JsonWrite, ASinkThatEditsTheValueDoesntChangeTheText) {
  static Value value;
  value = json(R"([{"a":"b"},2])");
  auto sink = [](zbytesview piece, ptr text) {
    // The array is emptied before the piece is copied, so a piece or a later read that depended on
    // the live tree would show up as wrong text.
    return zrtValueClear(value) && appendTo(piece, text);
  };
  const zjsonwriteconfig config = configured();
  std::string text;
  EXPECT_TRUE(zrtJsonWrite(value, &config, sink, &text));
  EXPECT_EQ(text, R"([{"a":"b"},2])");
  // A static outlives the test, so its value is released by hand.
  value.reset();
}

TEST(JsonWrite, Quoting) {
  std::string text;
  size_t count;
  // Three bytes become seven: two quotes, the "a", and two bytes each for the slash and the line
  // break.
  EXPECT_TRUE(
      zrtJsonQuoteWrite(strView("a/\n"), ZJSON_WRITE_ESCAPE_SLASH, appendTo, &text, &count));
  EXPECT_FALSE(zrtJsonQuoteWrite(strView("abc\xFF"), 0, appendTo, &text, nullptr));
  EXPECT_STREQ(zrtErrorData(zrtGetError()), "offset=3;line=1;column=4");
  // Checked after the failed call, this also shows that the invalid string added nothing to the
  // output.
  EXPECT_TRUE(text == R"("a\/\n")" && count == 7);
  EXPECT_FAILS(zrtJsonQuoteWrite({}, ZJSON_WRITE_PRETTY, appendTo, &text, nullptr), ZERR_ARGUMENT);
  // Even an empty string has its quotes to send, so the sink is called and can fail.
  EXPECT_FAILS(zrtJsonQuoteWrite(
                   {}, 0, [](zbytesview, ptr) { return false; }, nullptr, nullptr),
               ZERR_IO, "JSON quote output callback failed");
}

}  // namespace
}  // namespace zrt::test
