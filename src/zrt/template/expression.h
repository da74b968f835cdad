// Compiling expressions and paths into a template's arrays.
#pragma once

#include "zrt/template/template.h"

namespace zrt::templates {

// Both parsing and evaluating recurse, so no configuration lets them go deeper.
inline constexpr size_t kDeepestExpression = 256;

class ExpressionParser {
 public:
  ExpressionParser(ztemplate& target, const ztemplateconfig& config)
      : target_(target), source_(target.source), config_(config) {}

  [[nodiscard]] bool parse(string_view text, uint32& root);
  [[nodiscard]] bool parsePath(string_view text, Range& path);

 private:
  // Each returns the index of what it has read, or kNone after an error.
  uint32 readChain(Expression::Kind kind);
  uint32 readComparison();
  uint32 readUnary();
  uint32 readPrimary();
  uint32 readString();
  uint32 readToken();
  uint32 add(const Expression& expression);
  uint32 addOperator(Expression::Kind kind, uint32 left, uint32 right);

  bool skipBlanks();
  bool skip(string_view token);
  bool skipKeyword(string_view keyword);
  uint32 failSyntax(cstr message, string_view piece) const;

  ztemplate& target_;
  const Source& source_;
  const ztemplateconfig& config_;
  string_view rest_;
  size_t depth_ = 0;
};

}  // namespace zrt::templates
