/*
 * Looks up paths and works out expressions against the data of a render. Scope::resolve picks a
 * starting value from the first segment, follow walks the rest with elementOf, and evaluate
 * recurses through the compiled expressions, handing paths to evaluatePath and comparisons to
 * compare. A path that leads nowhere gives an empty optional and still returns true; false means
 * that an error has been raised. Lookups and evaluations draw on one step budget in the Scope, so
 * the order of the step calls decides which piece a limit error names.
 */
#include "zrt/template/scope.h"

#include <bit>
#include <limits>

#include "zrt/math.h"
#include "zrt/template/expression.h"
#include "zrt/value/backing.h"

namespace zrt::templates {
namespace {

std::optional<Operand> loopVariable(const Loop& loop, string_view name) {
  if (name == "value") return loop.value;
  if (name == "index") return Operand::ofInteger(loop.index);
  if (name == "number") return Operand::ofInteger(loop.index + 1);
  if (name == "first") return Operand::ofBool(loop.index == 0);
  if (name == "last") return Operand::ofBool(loop.index + 1 == loop.count);
  if (name == "depth") return Operand::ofInteger(loop.depth);
  if (name != "key" || loop.key.Type == ZVALUE_KEY_NONE) return std::nullopt;
  if (loop.key.Type == ZVALUE_KEY_STRING) return Operand{ZVALUE_STRING, 0, asText(loop.key.String)};
  return Operand::ofInteger(loop.key.Type == ZVALUE_KEY_INT ? loop.key.Integer : loop.index);
}

// Null if it has none there.
const zvalue* elementOf(const zvalue* container, const Segment& segment) {
  if (segment.kind == Segment::kMember) {
    value::Member* member =
        value::objectOf(container->backing).find(segment.text, segment.hashOrIndex);
    return member ? member->value : nullptr;
  }
  const Vector<zvalue*>& items = value::itemsOf(container->backing);
  // A negative index counts from the end by wrapping: -1 in 3 items becomes 2. Too far back, -4
  // wraps to a huge number, which the one bound check below rejects.
  const uint64 index = segment.hashOrIndex + (int64(segment.hashOrIndex) < 0 ? items.size() : 0);
  return index < items.size() ? items[index] : nullptr;
}

zvaluetype typeOf(const zvalue* value) {
  return value::isUsable(value) ? zvaluetype(value->kind) : ZVALUE_INVALID;
}

// A step for every so many bytes takes about as long as any other.
constexpr size_t kBytesAStep = 64;

// Only two texts cost by length, and the shorter one bounds the work: two of 64 bytes cost one
// step more, two of 63 none.
size_t bytesToCompare(const Operand& left, const Operand& right) {
  return left.isText() && right.isText() ? std::min(left.text.size(), right.text.size()) : 0;
}

// Nothing for what can't be compared.
std::optional<std::partial_ordering> order(const Operand& left, const Operand& right) {
  // Signed, unsigned and floating numbers compare by value here. A NaN gives unordered, which
  // isn't the same as nothing.
  if (left.isNumber() && right.isNumber()) return left.exactly() <=> right.exactly();
  if (left.isText() && right.isText()) return left.text <=> right.text;
  const bool isPlain = left.type == ZVALUE_NULL || left.type == ZVALUE_BOOL;
  if (isPlain && left.type == right.type) return left.bits <=> right.bits;
  return std::nullopt;
}

[[gnu::noinline]] std::optional<bool> compare(Expression::Kind kind, const Operand& left,
                                              const Operand& right) {
  const std::optional<std::partial_ordering> found = order(left, right);
  // Equality can't fail: values without an order, such as 3 and '3', are just unequal, and so is a
  // NaN to itself. For the former the other kinds give nothing, which evaluate turns into a type
  // error.
  if (kind == Expression::kEqual) return found && *found == 0;
  if (kind == Expression::kUnequal) return !found || *found != 0;
  if (!found) return std::nullopt;
  switch (kind) {
    case Expression::kGreater:
      return *found > 0;
    case Expression::kLess:
      return *found < 0;
    case Expression::kAtLeast:
      return *found >= 0;
    case Expression::kAtMost:
      return *found <= 0;
    default:
      // Only kNear gets here. Numbers may differ by a small tolerance; other operands must be
      // equal.
      return left.isNumber() ? zrtMathNear(left.exactly(), right.exactly(), 1e-9, 1e-9)
                             : *found == 0;
  }
}

}  // namespace

Operand Operand::of(const zvalue* value) {
  Operand operand{typeOf(value), value->bits, {}, value};
  if (operand.isText()) operand.text = value->text();
  return operand;
}

// With 64 bits of precision it holds every integer and every double exactly.
long double Operand::exactly() const {
  static_assert(std::numeric_limits<long double>::digits >= 64);
  if (type == ZVALUE_FLOAT) return std::bit_cast<double>(bits);
  if (type == ZVALUE_INT) return int64(bits);
  return bits;
}

bool Operand::isTruthy() const {
  if (value) return zrtValueTruthy(value);
  if (isText()) return !text.empty();
  // The bits of -0.0 aren't zero, so a double has to be judged as a double.
  return type == ZVALUE_FLOAT ? std::bit_cast<double>(bits) != 0 : bits != 0;
}

bool Scope::resolve(Range range, std::optional<Operand>& result) {
  const Path path = range.of(compiled->segments), rest = path.subspan(1);
  if (!step(path[0].text)) return false;
  switch (path[0].kind) {
    case Segment::kThis:
      return follow(current, rest, nullptr, result);
    case Segment::kRoot:
      return follow(config.Root, rest, nullptr, result);
    case Segment::kGlobal:
      return follow(config.Global, rest, nullptr, result);
    case Segment::kLoop:
      return !loop || rest.empty() || resolveInLoop(rest, result);
    default:
      // A bare name looks only in the current value, and finds nothing if that is no object; a
      // type error can come only from the segments after it.
      return !current || typeOf(current) != ZVALUE_OBJECT ||
             follow(elementOf(current, path[0]), rest, nullptr, result);
  }
}

bool Scope::resolveInLoop(Path path, std::optional<Operand>& result) {
  if (!step(path[0].text)) return false;
  result = loopVariable(*loop, path[0].text);
  if (!result || path.size() == 1) return true;
  // Emptying the result first keeps the loop's value from passing for a child that isn't there.
  // Loop variables that aren't part of the data, such as the index, have no element and are
  // refused below.
  const zvalue* element = std::exchange(result, std::nullopt)->value;
  if (element) return follow(element, path.subspan(1), &path[0], result);
  return source().failType("resolve", "template loop scalar cannot have child path segments",
                           path[0].text);
}

// Behind `loop.value` a null is no container either, and the blame goes to that segment.
bool Scope::follow(const zvalue* value, Path path, const Segment* loopValue,
                   std::optional<Operand>& result) {
  for (const Segment& segment : path) {
    if (!value) return true;
    if (!step(segment.text)) return false;
    const bool byName = segment.kind == Segment::kMember;
    const zvaluetype type = typeOf(value);
    if (type == (byName ? ZVALUE_OBJECT : ZVALUE_ARRAY)) {
      value = elementOf(value, segment);
    } else if (loopValue) {
      return source().failType("resolve", "template loop value path has an incompatible container",
                               loopValue->text);
    } else {
      // Null reads as missing, so `nothing.x` is undefined where `n.x` on a number is an error.
      return type == ZVALUE_NULL ||
             source().failType("resolve",
                               byName ? "template path key requires an object"
                                      : "template path index requires an array",
                               segment.text);
    }
  }
  if (value) result = Operand::of(value);
  return true;
}

[[gnu::noinline]] bool Scope::evaluatePath(const Expression& path, Operand& result) {
  std::optional<Operand> found;
  if (!resolve(path.path, found)) return false;
  // A missing path counts as null, so `absent == null` holds unless the render is strict.
  result = found.value_or(Operand());
  return found || !isStrict() ||
         source().fail(ZERR_NOT_FOUND, ZTEMPLATE_ERROR_UNDEFINED, "evaluate-expression",
                       "template expression path is undefined", path.source);
}

bool Scope::evaluate(const Node& node, uint32 index, Operand& result, size_t depth) {
  constexpr cstr kOperation = "evaluate-expression";
  // The depth starts at 0, so a limit of 2 allows `!n`, whose path is at depth 1, and nothing
  // deeper. Testing for equality relies on it growing by one at a time.
  if (depth == std::min(config.MaxDepth, kDeepestExpression)) {
    return source().failLimit(kOperation, "template expression render depth limit exceeded",
                              node.source);
  }
  if (!step(node.source)) return false;
  const Expression& expression = compiled->expressions[index];
  if (expression.kind == Expression::kPath) return evaluatePath(expression, result);
  if (expression.kind == Expression::kLiteral) return result = expression.literal, true;
  if (!evaluate(node, expression.left, result, depth + 1)) return false;

  std::optional<bool> truth;
  if (expression.kind == Expression::kNot) {
    truth = !result.isTruthy();
  } else if (expression.kind == Expression::kAnd || expression.kind == Expression::kOr) {
    // A true left side settles `or`, a false one `and`; the right side is then not evaluated, so
    // its faults and steps don't arise. The result is a flag either way, not the operand.
    const bool decided = result.isTruthy() == (expression.kind == Expression::kOr);
    if (!decided && !evaluate(node, expression.right, result, depth + 1)) return false;
    truth = result.isTruthy();
  } else {
    Operand right;
    if (!evaluate(node, expression.right, right, depth + 1)) return false;
    // Paid before the comparison, so that long texts aren't compared beyond the budget.
    if (!step(node.source, bytesToCompare(result, right) / kBytesAStep)) return false;
    truth = compare(expression.kind, result, right);
  }
  result = Operand::ofBool(truth.value_or(false));
  return truth ||
         source().failType(kOperation, "template comparison operands are not compatible scalars",
                           node.source);
}

}  // namespace zrt::templates
