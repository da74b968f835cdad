// The lives of templates and registries, and what can be asked of them.
#include "zrt/template/template.h"

#include "zrt/template/scanner.h"

using namespace zrt;
using namespace zrt::templates;

Names::~Names() {
  if (map_.Flags) zrtMapUnit(&map_);
}

uint32 Names::find(string_view name) const {
  // Zero Flags mean that nothing was added yet: add sets the map up on first use, and until then
  // there is nothing to search or to free.
  const void* index = map_.Flags ? zrtMapConstGet(&map_, bytesView(name)) : nullptr;
  return index ? *static_cast<const uint32*>(index) : kNone;
}

bool Names::add(string_view name, uint32 index) {
  return (map_.Flags || zrtMapInit(&map_, sizeof index)) &&
         zrtMapSet(&map_, bytesView(name), &index);
}

bool ztemplate::unescape(string_view piece, string_view& plain) {
  plain = piece;
  if (piece.find('\\') == piece.npos) return true;
  // Views handed out earlier point into this buffer, so it must not grow. Room for the whole
  // source is enough only while the pieces unescaped don't add up to more than that.
  if (!unescaped.reserve(source.text.size())) return false;
  const char* start = unescaped.end();
  for (size_t at = 0; at < piece.size(); ++at) {
    // Steps over a backslash to the byte it protects, so `r\ow` gives `row` and two backslashes
    // give one. A backslash at the very end protects nothing and stays.
    at += piece[at] == '\\' && at + 1 < piece.size();
    unescaped.pushReserved(piece[at]);
  }
  plain = {start, unescaped.end()};
  return true;
}

ztemplate* zrtTemplateRef(ztemplate* compiled) {
  if (!compiled) return fail(ZERR_ARGUMENT);
  return compiled->refs.tryRetain() ? compiled : fail(ZERR_STATE);
}

void zrtTemplateRelease(ztemplate* compiled) {
  if (compiled && compiled->refs.release()) destroy(compiled);
}

zstrview zrtTemplateSource(const ztemplate* compiled) {
  return compiled ? strView(compiled->source.text) : fail(ZERR_ARGUMENT).as(zstrview{});
}

size_t zrtTemplateNodeCount(const ztemplate* compiled) {
  return compiled ? compiled->nodes.size() : fail(ZERR_ARGUMENT).as(0u);
}

// The view's strings point into the template, so they last only as long as the caller's reference
// to it.
bool zrtTemplateNode(const ztemplate* compiled, size_t index, ztemplatenodeview* view) {
  if (!compiled || !view) return fail(ZERR_ARGUMENT);
  if (index >= compiled->nodes.size()) return fail(ZERR_RANGE);
  const Node& node = compiled->nodes[index];
  *view = {node.type, node.output, compiled->source.locate(node.source), strView(node.source),
           strView(node.expressionSource)};
  // A node's text means different things by type, so it is shown only under the name that fits.
  if (node.type == ZTEMPLATE_NODE_OUTPUT) view->Format = strView(node.text);
  if (node.type == ZTEMPLATE_NODE_DEFINE || node.extension) view->Name = strView(node.text);
  return true;
}

const ztemplateextension* ztemplateregistry::find(string_view name, bool isFunction) const {
  // Functions and statements have separate names, so one of each may share a name.
  const uint32 index = (isFunction ? functions : statements).find(name);
  return index == kNone ? nullptr : &extensions[index];
}

ztemplateregistry* zrtTemplateRegistryCreate(const ztemplateextension* extensions, size_t count) {
  constexpr Call call{kErrors, ZTEMPLATE_ERROR_CONFIG, "create-registry"};
  if (!extensions && count) return fail(ZERR_ARGUMENT);
  Owned<ztemplateregistry> registry(new (onHeap()) ztemplateregistry);
  if (!registry) return nullptr;
  for (const ztemplateextension& each : std::span(extensions, count)) {
    if (!isValid(each.Name) || !isName(asText(each.Name)) || !each.Call ||
        each.MaxArguments < each.MinArguments || each.Type < ZTEMPLATE_EXTENSION_FUNCTION ||
        each.Type > ZTEMPLATE_EXTENSION_RAW_BLOCK) {
      return call.refuse("invalid template extension descriptor");
    }
    Names& names =
        each.Type == ZTEMPLATE_EXTENSION_FUNCTION ? registry->functions : registry->statements;
    if (names.find(asText(each.Name)) != kNone) {
      return call.fail(ZERR_EXISTS, "template extension name is duplicated");
    }
    // The size before the push is the index that the new entry will get, so the name has to go in
    // first.
    if (!names.add(asText(each.Name), registry->extensions.size()) ||
        !registry->extensions.push(each)) {
      return nullptr;
    }
  }
  return registry.release();
}

ztemplateregistry* zrtTemplateRegistryRef(ztemplateregistry* registry) {
  if (!registry) return fail(ZERR_ARGUMENT);
  return registry->refs.tryRetain() ? registry : fail(ZERR_STATE);
}

void zrtTemplateRegistryRelease(ztemplateregistry* registry) {
  if (!registry || !registry->refs.release()) return;
  IsolateError isolated;
  // Drop runs only here, once for each entry, even where entries share their Data. A registry that
  // failed to be created drops nothing, and the Data stays with the caller.
  for (const ztemplateextension& each : registry->extensions) {
    if (each.Drop) each.Drop(each.Data);
  }
  destroy(registry);
}
