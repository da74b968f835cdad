// What an extension can do while it is called.
#include <bit>

#include "zrt/template/renderer.h"

using namespace zrt;
using namespace zrt::templates;

// The name as written in the tag. A null call gives an empty view and sets an error.
zstrview zrtTemplateCallName(const ztemplatecall* call) {
  return call ? strView(call->node.text) : fail(ZERR_ARGUMENT).as(zstrview{});
}

// The body of a raw block, which the compiler took over unread. For other extensions it is empty.
zstrview zrtTemplateCallRaw(const ztemplatecall* call) {
  return call ? strView(call->node.otherText) : fail(ZERR_ARGUMENT).as(zstrview{});
}

// Null may simply be what was registered, so only the error tells a null call apart.
ptr zrtTemplateCallData(const ztemplatecall* call) {
  return call ? call->node.extension->Data : fail(ZERR_ARGUMENT);
}

// Inside a body rendered by zrtTemplateCallRenderCurrent this is the value given there.
const zvalue* zrtTemplateCallCurrent(const ztemplatecall* call) {
  return call ? call->renderer.current : fail(ZERR_ARGUMENT);
}

const zvalue* zrtTemplateCallRoot(const ztemplatecall* call) {
  return call ? call->renderer.config.Root : fail(ZERR_ARGUMENT);
}

const zvalue* zrtTemplateCallGlobal(const ztemplatecall* call) {
  return call ? call->renderer.config.Global : fail(ZERR_ARGUMENT);
}

size_t zrtTemplateCallArgumentCount(const ztemplatecall* call) {
  return call ? call->arguments.size() : fail(ZERR_ARGUMENT).as(0u);
}

// Describes an argument without evaluating it. The name is empty for a positional one, and the
// index is what zrtTemplateCallEval goes by. On failure `view` isn't touched.
bool zrtTemplateCallArgument(const ztemplatecall* call, size_t index, ztemplateargview* view) {
  if (!call || !view) return fail(ZERR_ARGUMENT);
  if (index >= call->arguments.size()) return fail(ZERR_RANGE);
  *view = {index, strView(call->arguments[index].name), strView(call->arguments[index].source)};
  return true;
}

bool zrtTemplateCallFind(const ztemplatecall* call, zstrview name, ztemplateargview* view) {
  if (!call || !isValid(name) || !view) return fail(ZERR_ARGUMENT);
  *view = {};
  auto found = std::ranges::find(call->arguments, asText(name), &Argument::name);
  // Positional arguments have empty names, so without the check of the size an empty name would
  // find the first of them. Finding nothing returns false without setting an error, and leaves
  // `view` cleared.
  return name.Size && found != call->arguments.end() &&
         zrtTemplateCallArgument(call, found - call->arguments.begin(), view);
}

// Only the index in `view` counts; its name and source aren't read. The expression is evaluated
// anew at each call.
bool zrtTemplateCallEval(ztemplatecall* call, const ztemplateargview* view, ztemplatevalue* value) {
  if (!call || !view || !value || view->Index >= call->arguments.size()) return fail(ZERR_ARGUMENT);
  Operand result;
  if (!call->renderer.evaluate(call->node, call->arguments[view->Index].expression, result))
    return false;
  // All scalar types share the same bits, so each field takes them only if the type is its own. An
  // integer 5 fills `Integer` and leaves `Unsigned`, `Float` and `Time` zero.
  auto bitsIf = [&](zvaluetype type) { return result.type == type ? result.bits : 0; };
  *value = {.Type = result.type,
            .Value = result.value,
            .Bool = bitsIf(ZVALUE_BOOL) != 0,
            .Integer = int64(bitsIf(ZVALUE_INT)),
            .Unsigned = bitsIf(ZVALUE_UINT),
            .Float = std::bit_cast<double>(bitsIf(ZVALUE_FLOAT)),
            .Text = strView(result.text),
            .Time = ztime(bitsIf(ZVALUE_TIME))};
  // An invalid result is still written to `value`, but is reported as a state error.
  return result.type != ZVALUE_INVALID || fail(ZERR_STATE);
}

bool zrtTemplateCallWrite(ztemplatecall* call, zstrview text) {
  if (!call || !isValid(text)) return fail(ZERR_ARGUMENT);
  return call->renderer.output.write(call->node, asText(text));
}

bool zrtTemplateCallRenderCurrent(ztemplatecall* call, const zvalue* current) {
  if (!call) return fail(ZERR_ARGUMENT);
  // Only this type has a body made of nodes; a raw block has just its text.
  if (call->node.extension->Type != ZTEMPLATE_EXTENSION_BLOCK) return fail(ZERR_STATE);
  // Has to be in place before the body is rendered, since the renderer's current value is what
  // calls within it see.
  Override replaced(call->renderer.current, current);
  return call->renderer.renderExtensionBody(call->node);
}

bool zrtTemplateCallRender(ztemplatecall* call) {
  // The null call is passed on, not dereferenced, and the function above reports it. An extension
  // may call this repeatedly to repeat its body.
  return zrtTemplateCallRenderCurrent(call, call ? call->renderer.current : nullptr);
}
