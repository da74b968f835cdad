// The lines of the input are patterns, and texts. Those that compile alone make a program, which
// has to answer each line as the patterns do one by one.
#include "zrt/pattern/pattern_testing.h"

using namespace zrt;

extern "C" int LLVMFuzzerTestOneInput(const uint8* data, size_t size) {
  zpatternconfig config = pattern::kDefaults;
  config.Separators = {"/.", size % 3};
  config.MaxStates = 5000;
  Handle<zpatternbuilder, zrtPatternBuilderFree> builder(zrtPatternBuilderCreateConfig(&config));
  std::vector<std::string_view> lines;
  for (std::string_view rest = asText(zbytesview{data, size});
       !rest.empty() && lines.size() < 40;) {
    lines.push_back(rest.substr(0, rest.find('\n')));
    rest.remove_prefix(std::min(lines.back().size() + 1, rest.size()));
    const zpatternspec spec{strView(lines.back()), nullptr, int32(lines.size())};
    zrtPatternBuilderAdd(builder.get(), &spec);
  }
  pattern::ProgramPtr program(zrtPatternBuilderCompile(builder.get()));
  if (!program && zrtErrorCode(zrtGetError()) != ZPATTERN_ERROR_LIMIT) __builtin_trap();
  for (std::string_view line : lines) {
    if (program && !test::agreesWithExtract(program.get(), line, config)) __builtin_trap();
  }
  zrtClearError();
  return 0;
}
