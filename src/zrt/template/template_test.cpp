/*
 * Checks templates from source to page. Most tests go through the fixture's render, which compiles
 * and renders one source and returns either the page or the error's message with the piece of
 * source that it names, so one table can hold successes and failures alike. The two configurations
 * are members that a test changes before it renders. Extensions, include resolver and data are
 * shared by the fixture, and its destructor checks that the registry let go of what it was given.
 */
#include "zrt/template/template.h"

#include "platform/sanitizer.h"
#include "testing/async_testing.h"
#include "testing/memory_testing.h"
#include "zrt/value/value_testing.h"
#include "zrt/zson.h"

namespace zrt::test {
namespace {

using std::string;
using templates::TemplatePtr;
using Cases = std::initializer_list<std::pair<string, string>>;

string repeat(string text, size_t count) {
  string all;
  while (count--) all += text;
  return all;
}

// {@show: a : b=c} writes its arguments, {#twice: v} its body with v and without, {#loud} its text.
bool show(ztemplatecall* call) {
  ztemplateargview argument;
  ztemplatevalue value;
  for (size_t i = 0; i < zrtTemplateCallArgumentCount(call); ++i) {
    if (!zrtTemplateCallArgument(call, i, &argument) ||
        !zrtTemplateCallEval(call, &argument, &value))
      return false;
    // The text and the number are both written, whichever the value has: `name` ends in 0 because
    // its number is zero, and `n == 3` has no text and gives 1.
    string text = string(asText(argument.Name)) + "<" + string(asText(value.Text)) +
                  std::to_string(value.Integer + value.Bool) + ">";
    if (!zrtTemplateCallWrite(call, strView(text))) return false;
  }
  // Fails only after it has written, so render can also see that output made before a failure is
  // taken back.
  return !zrtTemplateCallFind(call, strView("fail"), &argument) || fail(ZERR_IO);
}

bool twice(ztemplatecall* call) {
  ztemplateargview argument;
  ztemplatevalue value;
  // The first pass has the argument as its current value, the second the one from outside. With
  // rows[1], `({$id}{$n})` therefore gives (2) and then (3), as the row has no n and the root no
  // id.
  return zrtTemplateCallArgument(call, 0, &argument) &&
         zrtTemplateCallEval(call, &argument, &value) &&
         zrtTemplateCallRenderCurrent(call, value.Value) && zrtTemplateCallRender(call);
}

bool loud(ztemplatecall* call) { return zrtTemplateCallWrite(call, zrtTemplateCallRaw(call)); }

class Template : public testing::Test {
 protected:
  Template() {
    // Two of the three carry a Drop on the same counter, which is why the destructor expects 2.
    const ztemplateextension extensions[] = {
        {strView("show"), ZTEMPLATE_EXTENSION_FUNCTION, 0, 3, show, &dropped, count},
        {strView("twice"), ZTEMPLATE_EXTENSION_BLOCK, 1, 1, twice, &dropped, count},
        {strView("loud"), ZTEMPLATE_EXTENSION_RAW_BLOCK, 0, 0, loud}};
    zrtTemplateConfigInit(&compiling);
    compiling.Registry = zrtTemplateRegistryCreate(extensions, std::size(extensions));
    zrtTemplateRenderHtmlConfigInit(&rendering);
    rendering.Root = data;
    // The name is the source.
    rendering.Resolve = [](ptr, zstrview name, ztemplate** found) {
      // For "none" it succeeds without setting a template, which means not found; a name that
      // doesn't compile makes it return false, which is a failed resolver.
      return asText(name) == "none" || (*found = zrtTemplateCompile(name));
    };
  }
  ~Template() {
    // By now the templates made by render are gone, so this should be the last reference. If one
    // were still held, the count below would be too small.
    zrtTemplateRegistryRelease(compiling.Registry);
    EXPECT_EQ(dropped, 2);
  }

  // The text, or the failure's message with the piece of the source that it names.
  string render(const string& source) {
    TemplatePtr compiled(zrtTemplateCompileConfig(strView(source), &compiling));
    zstrbuf output{};
    // Something already in the buffer shows that a render appends to it, and that a failed one
    // leaves exactly this behind.
    zrtStrBufAppend(&output, strView(">"));
    const bool rendered = compiled && zrtTemplateRenderTo(compiled.get(), &rendering, &output);
    const string text = takeText(zrtStrBufTake(&output));
    if (rendered) return text.substr(1);
    EXPECT_EQ(text, ">");
    ErrorPtr error(zrtTakeError());
    ztemplatelocation place{};
    zrtTemplateErrorLocation(error.get(), &place);
    // The place may lie in an included source that is longer than this one, and substr throws for
    // a start beyond the end.
    return zrtErrorMessage(error.get()) +
           (": " + source.substr(std::min(place.Offset, source.size()), place.Size));
  }

  void expect(Cases cases) {
    for (const auto& [source, expected] : cases) EXPECT_EQ(render(source), expected) << source;
  }

  // Members are destroyed in reverse order, so being first lets this outlive the data and the rest
  // of the fixture.
  ExpectNoLeaks noLeaks;
  Counter dropped = 0;
  // The member called "loop" tells `this.loop` from the running loop, "self" includes itself
  // without end, and "line" is 64 bytes long, just enough to cost a comparison one more step.
  Value data = zrtZsonParse(strView(R"({"name": "<b>'&\"", "n": 3, "big": 18446744073709551615,
      "x": 0.30000000000000004, "inf": float("inf"), "nan": float("nan"), "yes": true, "nothing": null,
      "t": time("2001-02-03T04:05:06.5Z"), "rows": [{"id": 1}, {"id": 2}, {"id": 3}], "raw": bytes("PGk+"),
      "tags": set["a"], "byId": intmap{-7: "z"}, "loop": "member", "e1": 1, "whole": -9007199254740992,
      "plain": "=?%$!#; a text of more than eight bytes", "self": "{#include: self}",
      "line": "0123456789abcdef0123456789abcdef0123456789abcdef0123456789abcdef"})"));
  ztemplateconfig compiling;
  ztemplaterenderconfig rendering;
};

TEST_F(Template, WritesTextAndValues) {
  // A doubled opening marker stands for one, while a closing marker outside a tag is plain text.
  // There are 3 rows, so [-1] finds id 3 and [3] finds nothing, which is written as nothing, like
  // null. A width of 200 puts 199 zeros before the 3.
  expect({{"", ""},
          {"a{{b}}<", "a{b}}<"},
          {"{$name}{ $raw }", "&lt;b&gt;&#39;&amp;&quot;&lt;i&gt;"},
          {"{$plain}", "=?%$!#; a text of more than eight bytes"},
          {"{$n} {$big} {$yes}{$nothing}{$absent.x}{$nothing.x}{$rows[3]}",
           "3 18446744073709551615 true"},
          {"{$rows[-1].id}{$root.rows[+0].id}{$this.loop}{$loop.index}{$global.x}", "31member"},
          {"{%x: .2f} {% n } {%n: 0200}", "0.30 3 " + string(199, '0') + "3"},
          {"{%n: .2f} {%n: %} {%whole: ,g}", "3.00 300.000000% -9.0072e+15"},
          {"{$t} {&t: %H:%M <\\}}", "2001-02-03T04:05:06.5Z 04:05 &lt;}"},
          {"{?n == 3: <yes> : no}{?name == ':': a : \\ b\\:}", "<yes> b:"},
          {"{#raw}{$n}{{#end}\\{# end}{ #end }!", "{$n}{{#end}\\{# end}!"}});
  // With other markers braces are plain text, and the doubling rule moves to the new opening
  // marker.
  compiling.Open = strView("<%");
  compiling.Close = strView("%>");
  EXPECT_EQ(render("{<%$n%><%<%}"), "{3<%}");
}

TEST_F(Template, ComparesExactly) {
  // Each of these has to hold, so a comparison that raises an error fails as well.
  // 9007199254740993 has no exact double and would equal its neighbour after rounding; the double
  // written as 18446744073709551615.0 is really one more than "big".
  for (cstr truth :
       {"yes and absent or n", "not nothing", "!!name && !(n < 3 || '')", "n = 3.0", "big > -1",
        "big < 18446744073709551615.0", "9007199254740993 > 9007199254740992.0",
        "x ~= 0.3 and x != 0.3", "inf ~= inf", "!(inf ~= 5)", "nan != nan and !(nan >= nan)",
        "e1 == 1 and E2 == null", "raw == '<i>'", "'a' < \"ab\"", "false < yes", "absent == null",
        "t != t", "n != '3'"}) {
    EXPECT_EQ(render(string("{#if: ") + truth + "}true{#end}"), "true") << truth;
  }
}

TEST_F(Template, BranchesLoopsAndIncludes) {
  // A loop from 3 to 1 counts down by itself, but a step that points the wrong way gives no
  // rounds. The loop that ends at the largest integer must stop after two rounds instead of
  // overflowing. The last {$n} after a loop shows that the current value is restored, and the
  // definition is found although it stands behind its include.
  expect(
      {{"{#for: 1 : 4}{#if: loop.value == 1}a{#elseif: loop.last}z{#else}{#if: "
        "yes}-{#end}{#end}{#end}",
        "a--z"},
       {"{#for: n : 1}{$loop.value}{#end} {#for: 1:6:2}{$loop.key}{#end}{#for: 1:5:-1}x{#end}",
        "321 012"},
       {"{#for: 9223372036854775806 : 9223372036854775807}.{#end}", ".."},
       {"{#foreach: rows}{#if: id == 2}{#continue}{#end}{$id}{$loop.value.id}{$root.n};{#end}{$n}",
        "113;333;3"},
       {"{#foreach: rows}{#foreach: "
        "this}{$loop.key}={$this}@{$loop.depth}{#break}x{#end}{#break}{#end}",
        "id=1@2"},
       {"{#foreach: byId}{$loop.key}{#end}{#foreach: tags}{$loop.key}{$loop.number}{#end}", "-71"},
       {"{#foreach: rows}{#include: 'row'}{#end}{#define: \"row\"}[{$id}]{#end}", "[1][2][3]"},
       {"{#include: '{$n\\}'}", "3"}});
}

TEST_F(Template, CallsExtensions) {
  // Arguments keep their order, named or not. A break inside an extension's body can't reach the
  // loop around it, since the callback stands between them.
  expect({{"{@show}{@show: name : w = n : n == 3}", "<<b>'&\"0>w<3><1>"},
          {"{#twice: rows[1]}({$id}{$n}){#end}{#loud}{$n}{#end}", "(2)(3){$n}"},
          {"{@show: fail=1}", "template extension callback failed: {@show: fail=1}"},
          {"{#twice: n}{$rows}{#end}", "template text output requires a scalar value: {$rows}"},
          {"{#for: 1:2}{#twice: n}{#break}{#end}{#end}",
           "template loop control cannot cross an extension boundary: {#twice: n}{#break}{#end}"},
          {"{@twice}", "template function is not registered: twice"},
          {"{#if x}", "template statement extension is not registered: {#if x}"},
          {"{@show: 1:}", "template extension contains an empty argument: 1:"},
          {"{@show: x=1 : x=2}", "template extension named argument is duplicated: x"},
          {"{#twice}",
           "template extension argument count is outside its registered range: {#twice}"}});

  // The refused list has a Drop too. If it were called, the count would pass the 2 that the
  // destructor expects.
  const ztemplateextension one{strView("a"), ZTEMPLATE_EXTENSION_BLOCK, 0, 0, loud, &dropped,
                               count},
      twins[] = {one, one};
  EXPECT_FAILS(zrtTemplateRegistryCreate(twins, 2), ZERR_EXISTS);
}

TEST_F(Template, FaultsNameTheirPlace) {
  // The part after the colon is the piece blamed, which is often smaller than the tag. It is empty
  // where the fault is at the end of the source, as for a block that is never closed.
  expect(
      {{"a{$b\\}", "template tag has no closing marker: {$b\\}"},
       {"{ }", "template tag is empty: { }"},
       {"{$a:f}", "invalid template output tag: {$a:f}"},
       {"{$a[ 1]}", "invalid template value path: a[ 1]"},
       {"{?a):x:y}", "invalid template control argument list: a):x:y"},
       {"{#raw}{# end}", "template raw block has no end tag: {#raw}{# end}"},
       {"{#if: a + b}", "template expression contains trailing syntax: + b"},
       {"{#if: a < 1.2.3}", "invalid template floating-point literal: 1.2.3"},
       {"{#if: 'a}", "template string literal has no closing quote: 'a"},
       {"{#if: a}", "template block has no end tag: "},
       {"{#else}", "template branch or end appears outside a block: {#else}"},
       {"{#if: a}{#else}{#else}x", "invalid template if branch structure: {#if: a}{#else}{#else}"},
       {"{#foreach: a}{#else}",
        "template foreach requires one expression followed by end: {#foreach: a}{#else}"},
       {"{#define: 'a' 'b'}",
        "template definition name must be one non-empty quoted string: 'a' 'b'"},
       {"{#define:'a'}{#end}{#define:'\\a'}{#end}",
        "template definition name is duplicated: {#define:'\\a'}{#end}"},
       {"{$n.x}", "template path key requires an object: x"},
       {"{#for: 1:1}{$loop.value.x}{#end}",
        "template loop scalar cannot have child path segments: value"},
       {"{?t < t::}", "template comparison operands are not compatible scalars: {?t < t::}"},
       {"{%n: ?}", "failed to format a template number: {%n: ?}"},
       {"{%big: .2f}", "failed to format a template number: {%big: .2f}"},
       {"{#for: 0:x}{#end}", "template for bounds and step must be integers: {#for: 0:x}{#end}"},
       {"{#foreach: n}{#end}", "template foreach requires an array, map, set or object: n"},
       {"x{#break}", "template break or continue has no enclosing loop: "},
       {"{#include: 'none'}", "template include was not found: {#include: 'none'}"},
       {"{#include: '{'}", "template include resolver failed: {#include: '{'}"},
       {"{#define:'a'}{#include:'a' }{#end}{#include:'a'}",
        "template include cycle detected: {#include:'a' }"},
       {"{#include: self}", "template include depth limit exceeded: {#include: self}"}});
  // Strict mode minds only what is missing: the member "nothing" is there, though null, and
  // passes, while a.b is refused.
  rendering.Flags = ZTEMPLATE_STRICT_UNDEFINED;
  expect({{"{$nothing}{$a.b}", "template value path is undefined: a.b"},
          {"{?a::}", "template expression path is undefined: a"}});

  EXPECT_FALSE(zrtTemplateCompile(strView("a\r\n  {b")));
  EXPECT_STREQ(zrtErrorData(zrtGetError()), "offset=5;size=2;line=2;column=3");
}

TEST_F(Template, EachLimitIsExact) {
  // Each case points at one limit in the fixture's configurations and gives the smallest value
  // with which its source still works.
  const struct {
    size_t* limit;
    size_t needed;
    cstr source, refusal;
  } kCases[] = {
      {&compiling.MaxSourceBytes, 2, "ab", "template source exceeds its byte limit: "},
      {&compiling.MaxNodes, 2, "a{$n}", "template node limit exceeded: {$n}"},
      {&compiling.MaxNodes, 2, "{#if:n}{#else}{#end}",
       "template branch limit exceeded: {#if:n}{#else}{#end}"},
      {&compiling.MaxPathDepth, 2, "{$a.b}", "template path segment limit exceeded: a.b"},
      {&compiling.MaxPathSegments, 2, "{$a}{$b}", "template path segment limit exceeded: b"},
      {&compiling.MaxExpressions, 3, "{?a or b::}",
       "template expression node limit exceeded: a or b"},
      {&compiling.MaxExpressionDepth, 2, "{?((a))::}",
       "template expression depth limit exceeded: ("},
      {&compiling.MaxBlockDepth, 2, "{#if:a}{#if:b}{#end}{#end}",
       "template block depth limit exceeded: {#if:b}"},
      {&compiling.MaxCallArguments, 2, "{@show:1:2}",
       "template extension argument limit exceeded: 1:2"},
      {&rendering.MaxOutputBytes, 10, "a{$raw}", "template output byte limit exceeded: {$raw}"},
      {&rendering.MaxSteps, 3, "{$rows[7]}", "template render step limit exceeded: 7"},
      {&rendering.MaxSteps, 7, "{?line == line::}",
       "template render step limit exceeded: {?line == line::}"},
      {&rendering.MaxDepth, 2, "{#if:n}{#end}", "template render depth limit exceeded: "},
      {&rendering.MaxDepth, 2, "{?!n::}",
       "template expression render depth limit exceeded: {?!n::}"},
      {&rendering.MaxLoopIterations, 5, "{#for:1:2}{#end}{#foreach:rows}{#end}",
       "template loop iteration limit exceeded: {#foreach:rows}{#end}"},
      {&rendering.MaxLoopIterations, 4, "{#for:1:3}{#if:loop.first}{#for:1:1}{#end}{#end}{#end}",
       "template loop iteration limit exceeded: "
       "{#for:1:3}{#if:loop.first}{#for:1:1}{#end}{#end}{#end}"}};
  // One less than needed must give the refusal, and exactly the needed value must not. For
  // example, `a` and the escaped raw value take 1 + 9 = 10 bytes. Loop rounds are added up over
  // the whole render: 3 outer and 1 inner make 4, so with 3 the outer loop is refused in its last
  // round.
  for (auto [limit, needed, source, refusal] : kCases) {
    const size_t before = std::exchange(*limit, needed - 1);
    EXPECT_EQ(render(source), refusal);
    *limit = needed;
    EXPECT_FALSE(render(source).starts_with("template")) << source;
    *limit = before;
  }
}

TEST_F(Template, NoConfigurationOutgrowsACoroutinesStack) {
  // With the settings this high, only the ceilings built into the library hold the recursion back.
  compiling.MaxBlockDepth = compiling.MaxExpressionDepth = rendering.MaxDepth = 1'000'000;
  auto body = [&] {
    auto nested = [](cstr tag, size_t depth, const string& inner) {
      return repeat(tag, depth) + inner + repeat("{#end}", depth);
    };
    // The innermost 1 == 1 is true, but a number never equals a flag, so the levels around it are
    // false and "a" can't be the right answer.
    const string deepest = "{?" + repeat("(1 == ", 255) + "1" + repeat(")", 255) + ":a:b}";
    // The loops and the extension callback nest in different ways, so each is tried with the deep
    // expression inside.
    for (cstr tag : {"{#foreach: root.tags}", "{#for: 1:1}", "{#twice: n}{#break}"}) {
      EXPECT_NE(render(nested(tag, 127, deepest)), "a");
    }
    EXPECT_EQ(render(nested("{#twice: n}", 10'000, "")), "template render depth limit exceeded: ");
    EXPECT_EQ(render("{#if:" + repeat("(", 10'000) + "}"),
              "template expression depth limit exceeded: (");
    EXPECT_TRUE(render("{?" + repeat("!", 10'000) + "n::}")
                    .starts_with("template expression render depth"));
  };
  zcoroargs stack{};
  IF_ADDRESS_SANITIZER(stack.StackSize = 1 << 20);  // Its frames are several times as large.
  IF_THREAD_SANITIZER(stack.StackSize = 1 << 20);
  Scheduler scheduler;
  // The stack under test is the coroutine's, so the checks in the body have to run there and not
  // on the test's own. What the body captures must live until run returns.
  scheduler.spawn(body, &stack);
  scheduler.run();
}

TEST_F(Template, AWriterGetsThePiecesAndKeepsItsError) {
  TemplatePtr compiled(zrtTemplateCompile(strView("a{$raw}")));
  string pieces;
  // The comma makes the callback return true after it has added the piece.
  auto collect = [](ptr all, zstrview piece) {
    return *static_cast<string*>(all) += string(asText(piece)) + "|", true;
  };
  EXPECT_TRUE(zrtTemplateWrite(compiled.get(), &rendering, collect, &pieces));
  // Escaping splits a value: each escape and each run of plain bytes between escapes arrives by
  // itself.
  EXPECT_EQ(pieces, "a|&lt;|i|&gt;|");
  // Without a context it returns false and raises nothing, so the library has to supply an error;
  // with one it raises its own, which must come through unchanged.
  auto refuse = [](ptr kind, zstrview) { return kind && fail(ZERR_CLOSED); };
  EXPECT_FAILS(zrtTemplateWrite(compiled.get(), &rendering, refuse, nullptr), ZERR_IO,
               "template writer rejected output");
  EXPECT_FAILS(zrtTemplateWrite(compiled.get(), &rendering, refuse, this), ZERR_CLOSED);
}

TEST_F(Template, IsSharedByThreadsAndShowsItsNodes) {
  TempDir dir;
  TemplatePtr compiled(zrtTemplateCompileFile(
      dir.write("t", "{#define: 'r\\ow'}\n{%id: 02}{#end}{#foreach: rows}{#include: 'row'}{#end}")
          .c_str()));
  ztemplatenodeview define, output;
  ASSERT_TRUE(zrtTemplateNode(compiled.get(), 0, &define) &&
              zrtTemplateNode(compiled.get(), 2, &output));
  EXPECT_EQ(asText(define.Name), "row");
  EXPECT_EQ(std::tuple(output.Location.Line, asText(output.Expression), asText(output.Format)),
            std::tuple(2, "id", "02"));
  // Declared after the template, the threads are joined before it is released.
  std::jthread threads[8];
  for (std::jthread& thread : threads) {
    thread = std::jthread([&] {
      EXPECT_EQ(takeText(zrtTemplateRender(compiled.get(), data, nullptr)), "\n01\n02\n03");
    });
  }
}

// The source brings together an escaped name, a wide number, a definition, a loop, a branch and an
// include, so that allocations fail in many places of both compiling and rendering.
TEST_F(Template, SurvivesEachFailedAllocation) {
  failEachAllocation([&] {
    TemplatePtr compiled(
        zrtTemplateCompile(strView("{#define: '\\a'}{%root.n: 200}{#end}{#foreach: rows}{#if: "
                                   "id}{#include: 'a'}{#end}{#end}")));
    // False if either half failed; the rendered text is owned here, so it is freed on each pass.
    return compiled && Owned<char>(zrtTemplateRender(compiled.get(), data, nullptr));
  });
}

}  // namespace
}  // namespace zrt::test
