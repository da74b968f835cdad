// One render: the walk over the nodes, with its loops, includes and calls of extensions.
#pragma once

#include "zrt/template/output.h"

namespace zrt::templates {

// Gives a variable another value for a scope.
template <class T>
class Override {
 public:
  Override(T& variable, std::type_identity_t<T> value)
      : variable_(variable), before_(std::exchange(variable, value)) {}
  Override(const Override&) = delete;
  ~Override() { variable_ = before_; }

 private:
  T& variable_;
  T before_;
};

class Renderer : public Scope {
 public:
  Renderer(const ztemplate* compiled, const ztemplaterenderconfig& config,
           ztemplatewritefn procedure, ptr data)
      : Scope(compiled, config), output(*this, procedure, data) {}

  [[nodiscard]] bool run();
  [[nodiscard]] bool renderExtensionBody(const Node& node);

  Output output;

 private:
  // How a row of nodes has ended.
  enum Flow { kFailed, kDone, kBreak, kContinue };

  // A template, or one definition in it, that is being rendered.
  struct Inclusion {
    const ztemplate* compiled;
    uint32 definition;
    const Inclusion* outer = nullptr;
    size_t depth = 0;
  };

  Flow renderBody(uint32 begin, uint32 end);
  Flow renderBodyOf(const Node& block) {
    return renderBody(&block - compiled->nodes.data() + 1, block.end);
  }
  Flow renderNode(const Node& node);
  Flow renderIf(const Node& node);
  bool renderOutput(const Node& node);
  bool renderInlineIf(const Node& node);
  bool renderFor(const Node& node);
  bool renderForeach(const Node& node);
  bool renderInclude(const Node& node);
  bool renderExtension(const Node& node);

  bool evaluateBounds(const Node& node, int64 (&bounds)[3]);
  bool include(const Node& node, const ztemplate* other, uint32 definition);
  bool checkContained(Flow flow, cstr operation, cstr complaint, string_view piece) const;
  Failed failIterations(cstr operation, const Node& node) const;

  const Inclusion outermost_{compiled, kNone};
  const Inclusion* inclusion_ = &outermost_;
  size_t depth_ = 0;
  size_t iterationsLeft_ = config.MaxLoopIterations;
};

}  // namespace zrt::templates

struct ztemplatecall {
  zrt::templates::Renderer& renderer;
  const zrt::templates::Node& node;
  std::span<const zrt::templates::Argument> arguments;
};
