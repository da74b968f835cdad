// A compiled template: flat arrays that refer to one another by index.
//
// Nodes stand in the order of the source. Each knows where it ends, so the body of a block is the
// nodes between itself and that end, and skipping it is one step.
#pragma once

#include "zrt/core/ownership.h"
#include "zrt/core/range.h"
#include "zrt/map.h"
#include "zrt/template/source.h"

namespace zrt::templates {

inline constexpr uint32 kNone = UINT32_MAX;

// What an expression comes to.
struct Operand {
  static Operand of(const zvalue* value);
  static Operand ofBool(bool flag) { return {ZVALUE_BOOL, flag}; }
  static Operand ofInteger(int64 number) { return {ZVALUE_INT, uint64(number)}; }

  bool isNumber() const {
    return type == ZVALUE_INT || type == ZVALUE_UINT || type == ZVALUE_FLOAT;
  }
  bool isText() const { return type == ZVALUE_STRING || type == ZVALUE_BYTES; }
  bool isTruthy() const;
  // Of a number, without rounding.
  long double exactly() const;

  zvaluetype type = ZVALUE_NULL;  // INVALID for a value that can't be used.
  uint64 bits = 0;                // As a value holds them.
  string_view text;
  const zvalue* value = nullptr;  // If it is one of the data.
};

// A step of a path: a member's name, or what stands in brackets.
struct Segment {
  enum Kind : uint8 { kMember, kIndex, kThis, kRoot, kGlobal, kLoop };

  Kind kind;
  string_view text;
  uint64 hashOrIndex;
};

struct Expression {
  enum Kind : uint8 {
    kLiteral,
    kPath,
    kNot,
    kAnd,
    kOr,
    kEqual,
    kUnequal,
    kNear,
    kGreater,
    kLess,
    kAtLeast,
    kAtMost
  };

  Kind kind;
  string_view source;
  uint32 left = kNone, right = kNone;
  Range path;
  Operand literal;
};

struct Branch {
  uint32 condition;  // None for `else`.
  uint32 begin, end;
  uint32 next = kNone;
};

struct Argument {
  string_view name, source;
  uint32 expression;
};

struct Node {
  ztemplatenodetype type;
  string_view source;
  string_view expressionSource;
  string_view text;       // Also a format, the text for true, or a name.
  string_view otherText;  // The text for false, or an extension's raw body.
  ztemplateoutputtype output{};
  uint32 expressions[3] = {kNone, kNone, kNone};
  Range parts;  // Segments or arguments. An IF has only the `first` of its branches.
  uint32 end = 0;
  const ztemplateextension* extension = nullptr;
};

// From names, which it copies, to indices.
class Names {
 public:
  Names() = default;
  Names(const Names&) = delete;
  ~Names();

  uint32 find(string_view name) const;
  [[nodiscard]] bool add(string_view name, uint32 index);

 private:
  zmap map_{};
};

}  // namespace zrt::templates

struct ztemplateregistry {
  const ztemplateextension* find(std::string_view name, bool isFunction) const;

  zrt::RefCount refs;
  zrt::Vector<ztemplateextension> extensions;   // Their Name was the caller's, and may be gone.
  zrt::templates::Names functions, statements;  // To their indices.
};

struct ztemplate {
  zrt::RefCount refs;
  zrt::Owned<char> text;
  zrt::templates::Source source;
  zrt::Vector<char> unescaped;  // Empty, or with room for the whole source, so that it never moves.
  zrt::Vector<zrt::templates::Node> nodes;
  zrt::Vector<zrt::templates::Expression> expressions;
  zrt::Vector<zrt::templates::Segment> segments;
  zrt::Vector<zrt::templates::Branch> branches;
  zrt::Vector<zrt::templates::Argument> arguments;
  zrt::templates::Names definitions;
  zrt::Handle<ztemplateregistry, zrtTemplateRegistryRelease> registry;

  // Drops the backslashes from a piece of the source.
  [[nodiscard]] bool unescape(std::string_view piece, std::string_view& plain);
};

namespace zrt::templates {

using TemplatePtr = Handle<ztemplate, zrtTemplateRelease>;

}  // namespace zrt::templates
