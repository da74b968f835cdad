// Compiles any bytes, and renders them over data that is full of markup. Every failure has a place
// in the source, and where the source has no '<', the page has none.
#include "zrt/template/template.h"
#include "zrt/zson.h"

using namespace zrt;

extern "C" int LLVMFuzzerTestOneInput(const uint8* bytes, size_t size) {
  static const zvalue* const data = zrtZsonParse(strView(
      R"({"s":"<","n":3,"f":0.5,"t":time("2001-02-03T04:05:06Z"),"a":[1,{"<":bytes("PA==")},[null]],"m":intmap{1:set["<"]}})"));
  static const ztemplateextension kBlock{strView("b"), ZTEMPLATE_EXTENSION_BLOCK, 0, 3,
                                         zrtTemplateCallRender};
  static ztemplateregistry* const registry = zrtTemplateRegistryCreate(&kBlock, 1);

  const std::string_view source = asText(zbytesview{bytes, size});
  ztemplateconfig compiling;
  zrtTemplateConfigInit(&compiling);
  compiling.Registry = registry;
  ztemplaterenderconfig rendering;
  zrtTemplateRenderHtmlConfigInit(&rendering);
  rendering.Root = data;
  rendering.MaxSteps = rendering.MaxLoopIterations = rendering.MaxOutputBytes = 5000;

  templates::TemplatePtr compiled(zrtTemplateCompileConfig(strView(source), &compiling));
  zstrbuf page{};
  ztemplatelocation place;
  const bool sound =
      compiled && zrtTemplateRenderTo(compiled.get(), &rendering, &page)
          ? source.find('<') != source.npos || asText(zrtStrBufView(&page)).find('<') == source.npos
          : zrtTemplateErrorLocation(zrtGetError(), &place) && place.Offset + place.Size <= size;
  if (!sound) __builtin_trap();
  zrtStrBufFree(&page);
  zrtClearError();
  return 0;
}
