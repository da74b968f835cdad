/*
 * Renders a compiled template by walking its flat node array, and offers the C functions that
 * start a render. renderBody goes through one row of siblings and renderNode dispatches each;
 * nodes with a body call renderBody again, so nesting uses the call stack. A Flow carries failure,
 * break or continue upwards until a loop consumes it or checkContained turns a stray one into an
 * error. Override sets the current loop, element, template and depth for a scope and puts them
 * back on leaving, while the iterations left are spent across the whole render, includes too.
 */
#include "zrt/template/renderer.h"

#include "zrt/core/record.h"
#include "zrt/text/number.h"

namespace zrt::templates {
namespace {

// Bodies are rendered by recursion, so no configuration lets them go deeper. For the same reason
// each kind of node keeps its variables in a frame of its own.
constexpr size_t kDeepestBody = 128;

// Fields not named here are zero: no escaping, no error for undefined values, no resolver and no
// root.
constexpr ztemplaterenderconfig kDefaults = {.MaxOutputBytes = ZTEMPLATE_OUTPUT_DEFAULT,
                                             .MaxSteps = ZTEMPLATE_STEPS_DEFAULT,
                                             .MaxDepth = ZTEMPLATE_RENDER_DEPTH_DEFAULT,
                                             .MaxLoopIterations = ZTEMPLATE_LOOP_DEFAULT,
                                             .MaxIncludeDepth = ZTEMPLATE_INCLUDE_DEPTH_DEFAULT};

bool checkConfig(const ztemplaterenderconfig* config) {
  auto isCount = [](size_t limit) { return limit >= 1 && limit <= INT64_MAX; };
  if (!config) return fail(ZERR_ARGUMENT);
  return (config->MaxOutputBytes && config->MaxSteps && isCount(config->MaxDepth) &&
          isCount(config->MaxLoopIterations) && isCount(config->MaxIncludeDepth) &&
          !(config->Flags & ~(ZTEMPLATE_STRICT_UNDEFINED | ZTEMPLATE_ESCAPE_HTML_TEXT))) ||
         kErrors.fail(ZERR_ARGUMENT, ZTEMPLATE_ERROR_CONFIG, "render",
                      "invalid template render configuration");
}

}  // namespace

bool Renderer::run() {
  return checkContained(renderBody(0, compiled->nodes.size()), "render",
                        "template break or continue has no enclosing loop",
                        source().text.substr(0, 0));
}

bool Renderer::checkContained(Flow flow, cstr operation, cstr complaint, string_view piece) const {
  // A failed flow has already reported its error, so only a stray break or continue gets a new
  // one.
  if (flow == kFailed || flow == kDone) return flow == kDone;
  return source().fail(ZERR_STATE, ZTEMPLATE_ERROR_SYNTAX, operation, complaint, piece);
}

Renderer::Flow Renderer::renderBody(uint32 begin, uint32 end) {
  // Testing for equality is enough, since depth_ grows by one per call. Includes don't reset it,
  // so their bodies count towards the same limit.
  if (depth_ == std::min(config.MaxDepth, kDeepestBody)) {
    return source()
        .failLimit("render", "template render depth limit exceeded", source().text.substr(0, 0))
        .as(kFailed);
  }
  Override deeper(depth_, depth_ + 1);
  const Node* nodes = compiled->nodes.data();
  // A node's end is the index after everything nested in it. If a block at 3 ends at 7, its body
  // is 4 to 6 and the walk goes on at 7. An end must therefore lie beyond its own node, or the
  // loop would not advance.
  for (uint32 at = begin; at < end; at = nodes[at].end) {
    const Flow flow = step(nodes[at].source) ? renderNode(nodes[at]) : kFailed;
    if (flow != kDone) return flow;
  }
  return kDone;
}

Renderer::Flow Renderer::renderNode(const Node& node) {
  auto flowOf = [](bool done) { return done ? kDone : kFailed; };
  switch (node.type) {
    case ZTEMPLATE_NODE_TEXT:
    case ZTEMPLATE_NODE_RAW:
      return flowOf(output.write(node, node.text));
    case ZTEMPLATE_NODE_OUTPUT:
      return flowOf(renderOutput(node));
    case ZTEMPLATE_NODE_INLINE_IF:
      return flowOf(renderInlineIf(node));
    // An if hands on its body's flow unchanged, so a break inside it reaches the loop around it.
    // The kinds wrapped in flowOf never let a break or continue out.
    case ZTEMPLATE_NODE_IF:
      return renderIf(node);
    case ZTEMPLATE_NODE_FOR:
      return flowOf(renderFor(node));
    case ZTEMPLATE_NODE_FOREACH:
      return flowOf(renderForeach(node));
    case ZTEMPLATE_NODE_BREAK:
      return kBreak;
    case ZTEMPLATE_NODE_CONTINUE:
      return kContinue;
    case ZTEMPLATE_NODE_INCLUDE:
      return flowOf(renderInclude(node));
    case ZTEMPLATE_NODE_EXTENSION:
      return flowOf(renderExtension(node));
    // A definition writes nothing where it stands; its body is rendered when an include names it.
    case ZTEMPLATE_NODE_DEFINE:
      break;
  }
  return kDone;
}

[[gnu::noinline]] bool Renderer::renderOutput(const Node& node) {
  std::optional<Operand> value;
  if (!resolve(node.parts, value)) return false;
  if (value) return output.writeValue(node, *value);
  // This is for a path that leads to no value. A value that is null has gone to writeValue
  // instead.
  return !isStrict() || source().fail(ZERR_NOT_FOUND, ZTEMPLATE_ERROR_UNDEFINED, "resolve",
                                      "template value path is undefined", node.expressionSource);
}

[[gnu::noinline]] bool Renderer::renderInlineIf(const Node& node) {
  Operand condition;
  return evaluate(node, node.expressions[0], condition) &&
         output.write(node, condition.isTruthy() ? node.text : node.otherText);
}

[[gnu::noinline]] Renderer::Flow Renderer::renderIf(const Node& node) {
  for (uint32 at = node.parts.first; at != kNone; at = compiled->branches[at].next) {
    const Branch& branch = compiled->branches[at];
    // A branch without a condition keeps this true and so acts as the else. Conditions after the
    // first truthy one are not evaluated.
    Operand condition = Operand::ofBool(true);
    if (branch.condition != kNone && !evaluate(node, branch.condition, condition)) return kFailed;
    if (condition.isTruthy()) return renderBody(branch.begin, branch.end);
  }
  return kDone;
}

// ---- Loops ----

Failed Renderer::failIterations(cstr operation, const Node& node) const {
  return source().failLimit(operation, "template loop iteration limit exceeded", node.source);
}

[[gnu::noinline]] bool Renderer::evaluateBounds(const Node& node, int64 (&bounds)[3]) {
  for (size_t i = 0; i < std::size(bounds); ++i) {
    // An omitted step follows the direction of the bounds, which are already stored when i is 2:
    // from 5 to 1 it becomes -1. A step that is given is kept, so 5 to 1 with step 1 has no turns.
    Operand bound = Operand::ofInteger(i == 2 && bounds[1] < bounds[0] ? -1 : 1);
    if (node.expressions[i] != kNone && !evaluate(node, node.expressions[i], bound)) return false;
    if (bound.type != ZVALUE_INT) {
      return source().fail(ZERR_TYPE, ZTEMPLATE_ERROR_TYPE, "render-for",
                           "template for bounds and step must be integers", node.source,
                           staticError(ZERR_TYPE));
    }
    bounds[i] = bound.bits;
  }
  // renderFor divides by the step.
  return bounds[2] != 0 || source().fail(ZERR_VALUE, ZTEMPLATE_ERROR_TYPE, "render-for",
                                         "template for step cannot be zero", node.source);
}

// Inner loops use up iterations too, so each turn looks again at what is left.
[[gnu::noinline]] bool Renderer::renderFor(const Node& node) {
  int64 bounds[3];
  if (!evaluateBounds(node, bounds)) return false;
  const auto [first, last, stride] = bounds;
  if (stride > 0 ? last < first : last > first) return true;
  // Subtracting as uint64 keeps the widest range correct: from INT64_MIN to INT64_MAX the distance
  // is 2^64 - 1, which no int64 holds.
  const uint64 distance = stride > 0 ? uint64(last) - first : uint64(first) - last;
  // Turns after the first, as both bounds are inclusive: 1 to 10 by 4 gives 9 / 4 = 2, so three
  // turns with 1, 5 and 9.
  const uint64 further = distance / text::magnitudeOf(stride);
  // Comparing before adding 1 avoids a wrap to zero for 2^64 turns, and a loop that is too long
  // fails before it writes anything.
  if (further >= iterationsLeft_) return failIterations("render-for", node);

  Loop frame{
      further + 1, loop ? loop->depth + 1 : 1, 0, Operand::ofInteger(first), {ZVALUE_KEY_INDEX}};
  Override inLoop(loop, &frame);
  // The index ends the loop, so the value one stride past the last turn is never compared with a
  // bound.
  for (; frame.index < frame.count; ++frame.index, frame.value.bits += stride) {
    // With 10 iterations left, an outer loop of 5 turns passes the check above. If each turn runs
    // an inner loop of 3, the count falls to 6, then 2, then 1, and the third inner loop fails.
    if (iterationsLeft_ == 0) return failIterations("render-for", node);
    --iterationsLeft_;
    const Flow flow = renderBodyOf(node);
    if (flow == kFailed || flow == kBreak) return flow == kBreak;
  }
  return true;
}

[[gnu::noinline]] bool Renderer::renderForeach(const Node& node) {
  constexpr cstr kOperation = "render-foreach";
  Loop frame{.depth = loop ? loop->depth + 1 : 1};
  if (!evaluate(node, node.expressions[0], frame.value)) return false;
  // This relies on the array, map, set and object types having adjacent values in that order.
  if (frame.value.type < ZVALUE_ARRAY || frame.value.type > ZVALUE_OBJECT) {
    return source().failType(kOperation, "template foreach requires an array, map, set or object",
                             node.expressionSource);
  }
  frame.count = zrtValueCount(frame.value.value);
  if (frame.count > iterationsLeft_) return failIterations(kOperation, node);
  auto failSnapshot = [&] {
    return source().wrap(ZTEMPLATE_ERROR_ITERATE, kOperation,
                         "failed to create a stable template iteration snapshot", node.source);
  };
  zvalueiter iterator{};
  if (!zrtValueIterBegin(frame.value.value, &iterator)) return failSnapshot();
  Defer end([&] { zrtValueIterEnd(&iterator); });

  // Set only now, so that the collection's expression was evaluated with the outer loop and
  // element still current.
  Override inLoop(loop, &frame);
  Override atElement(current, nullptr);
  for (zvalue* element; frame.index < frame.count; ++frame.index) {
    // The count was taken before the iteration began, so running out of items early is an error
    // and not a normal end.
    if (zrtValueIterAdvance(&iterator, &frame.key, &element) != ZVALUE_ITER_ITEM)
      return failSnapshot();
    if (iterationsLeft_ == 0) return failIterations(kOperation, node);
    --iterationsLeft_;
    frame.value = Operand::of(current = element);
    const Flow flow = renderBodyOf(node);
    if (flow == kFailed || flow == kBreak) return flow == kBreak;
  }
  return true;
}

// ---- Includes and extensions ----

[[gnu::noinline]] bool Renderer::renderInclude(const Node& node) {
  Operand name;
  if (!evaluate(node, node.expressions[0], name)) return false;
  if (!name.isText()) {
    return source().failType("render-include", "template include name must be text or bytes",
                             node.expressionSource);
  }
  // Definitions of the template being rendered come before the resolver. Inside an included
  // template, that means its own definitions, not those of the template that included it.
  const uint32 definition = compiled->definitions.find(name.text);
  if (definition != kNone) return include(node, compiled, definition);

  ztemplate* found = nullptr;
  // The resolver hands over a reference. It is released after include returns, so the template
  // outlives its own rendering.
  Defer release([&] { zrtTemplateRelease(found); });
  if (config.Resolve) {
    FreshError error;
    if (!config.Resolve(config.ResolveData, strView(name.text), &found)) {
      return source().wrap(ZTEMPLATE_ERROR_CALLBACK, "resolve-include",
                           "template include resolver failed", node.source);
    }
    zrtClearError();
  }
  return found ? include(node, found, kNone)
               : source().fail(ZERR_NOT_FOUND, ZTEMPLATE_ERROR_INCLUDE, "render-include",
                               "template include was not found", node.source);
}

bool Renderer::include(const Node& node, const ztemplate* other, uint32 definition) {
  constexpr cstr kOperation = "render-include";
  if (inclusion_->depth == config.MaxIncludeDepth) {
    return source().failLimit(kOperation, "template include depth limit exceeded", node.source);
  }
  // Both template and definition must match, so one definition may include another of the same
  // template. Templates are compared by address: a resolver that builds a new one on each call
  // shows no cycle here and is stopped by the depth limits.
  for (const Inclusion* each = inclusion_; each; each = each->outer) {
    if (each->compiled != other || each->definition != definition) continue;
    return source().fail(ZERR_STATE, ZTEMPLATE_ERROR_CYCLE, kOperation,
                         "template include cycle detected", node.source);
  }
  Flow flow;
  {
    // The loop and current element are not replaced, so the included body still sees those around
    // the include. This scope closes before checkContained, when compiled is again the template
    // that node belongs to.
    const Inclusion inner{other, definition, inclusion_, inclusion_->depth + 1};
    Override inInclusion(inclusion_, &inner);
    Override inTemplate(compiled, other);
    flow = definition == kNone ? renderBody(0, other->nodes.size())
                               : renderBodyOf(other->nodes[definition]);
  }
  return checkContained(flow, kOperation, "template loop control cannot cross an include boundary",
                        node.source);
}

[[gnu::noinline]] bool Renderer::renderExtension(const Node& node) {
  ztemplatecall call{*this, node, node.parts.of(compiled->arguments)};
  FreshError error;
  if (node.extension->Call(&call)) return zrtClearError(), true;
  // An error from the template code itself, such as one raised while rendering the extension's
  // body, is kept as it is. Other failures are wrapped.
  if (error.raised() && string_view(zrtErrorDomain(zrtGetError())) == kErrors.name) return false;
  return source().wrap(ZTEMPLATE_ERROR_CALLBACK, "render-extension",
                       "template extension callback failed", node.source);
}

bool Renderer::renderExtensionBody(const Node& node) {
  return checkContained(renderBodyOf(node), "render-extension",
                        "template loop control cannot cross an extension boundary", node.source);
}

}  // namespace zrt::templates

using namespace zrt;
using namespace zrt::templates;

void zrtTemplateRenderConfigInit(ztemplaterenderconfig* config) {
  if (!config) return zrtSetErrorKind(ZERR_ARGUMENT);
  *config = kDefaults;
}

void zrtTemplateRenderHtmlConfigInit(ztemplaterenderconfig* config) {
  zrtTemplateRenderConfigInit(config);
  if (config) config->Flags = ZTEMPLATE_ESCAPE_HTML_TEXT;
}

bool zrtTemplateWrite(const ztemplate* compiled, const ztemplaterenderconfig* config,
                      ztemplatewritefn procedure, ptr data) {
  // A null procedure must be refused, because Output would then treat data as a zstrbuf.
  if (!compiled || !procedure) return fail(ZERR_ARGUMENT);
  return checkConfig(config) && Renderer(compiled, *config, procedure, data).run();
}

bool zrtTemplateRenderTo(const ztemplate* compiled, const ztemplaterenderconfig* config,
                         zstrbuf* output) {
  if (!compiled) return fail(ZERR_ARGUMENT);
  if (!zrtStrBufValid(output) || !checkConfig(config)) return false;
  // The render appends to what the buffer holds, and a failure cuts it back to this size, dropping
  // partial output.
  const size_t sizeBefore = output->Size;
  if (Renderer(compiled, *config, nullptr, output).run()) return true;
  zrtStrBufResize(output, sizeBefore);
  return false;
}

str zrtTemplateRender(const ztemplate* compiled, const zvalue* data, size_t* size) {
  ztemplaterenderconfig config = kDefaults;
  config.Root = data;
  zstrbuf output{};
  Defer free([&] { zrtStrBufFree(&output); });
  const bool rendered = zrtTemplateRenderTo(compiled, &config, &output);
  // After a failure this is 0, since the buffer has been cut back to its empty start.
  setOptional(size, output.Size);
  return rendered ? zrtStrBufTake(&output) : nullptr;
}
