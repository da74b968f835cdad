// What a render can see at one moment, and the paths and expressions that look at it.
#pragma once

#include <optional>

#include "zrt/template/template.h"

namespace zrt::templates {

// A running `for` or `foreach`.
struct Loop {
  uint64 count, depth;
  uint64 index = 0;
  Operand value;
  zvaluekey key{};
};

class Scope {
 public:
  Scope(const ztemplate* compiled, const ztemplaterenderconfig& config)
      : config(config),
        compiled(compiled),
        current(config.Current ? config.Current : config.Root) {}

  const Source& source() const { return compiled->source; }
  bool isStrict() const { return config.Flags & ZTEMPLATE_STRICT_UNDEFINED; }

  // Counts steps of work on this piece of the source.
  [[nodiscard]] bool step(string_view piece, size_t count = 1) {
    if (config.MaxSteps - steps_ < count) {
      return source().failLimit("render", "template render step limit exceeded", piece);
    }
    steps_ += count;
    return true;
  }

  // Leaves `result` empty for a path that leads nowhere.
  [[nodiscard]] bool resolve(Range path, std::optional<Operand>& result);
  [[nodiscard]] bool evaluate(const Node& node, uint32 expression, Operand& result,
                              size_t depth = 0);

  const ztemplaterenderconfig config;
  const ztemplate* compiled;  // The included one, while there is one.
  const zvalue* current;
  const Loop* loop = nullptr;

 private:
  using Path = std::span<const Segment>;

  bool follow(const zvalue* value, Path path, const Segment* loopValue,
              std::optional<Operand>& result);
  bool resolveInLoop(Path path, std::optional<Operand>& result);
  bool evaluatePath(const Expression& path, Operand& result);

  size_t steps_ = 0;
};

}  // namespace zrt::templates
