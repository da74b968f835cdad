// A table of 100 escaped rows, beside ctemplate. Both have their data and their template ready.
#include "zrt/template.h"

#include <ctemplate/template.h>

#include <cstdio>
#include <string>

#include "measure.h"
#include "zrt/core/view.h"

using zrt::strView;

// Fills a zvalue tree and a ctemplate dictionary with the same 100 rows, compiles a matching
// template for each engine, and times rendering the page into a buffer that is used again. It
// prints microseconds per page and their ratio. The exit status is 0 only if both engines wrote
// the same text, so a difference in escaping or layout shows as a failure.
int main() {
  constexpr int kRounds = 2000;
  zvalue *rows = zrtValueArray(), *data = zrtValueObject();
  ctemplate::TemplateDictionary dictionary("page");
  for (int i = 0; i < 100; ++i) {
    // The note holds angle brackets and an ampersand, which gives the escaping work to do in each
    // row.
    const std::string name = "Customer number " + std::to_string(i),
                      note = "Asked for <b>tea & cake</b> twice";
    zvalue* row = zrtValueObject();
    zrtValueObjectSetNew(row, strView("id"), zrtValueInt(i));
    zrtValueObjectSetNew(row, strView("name"), zrtValueString(strView(name)));
    zrtValueObjectSetNew(row, strView("note"), zrtValueString(strView(note)));
    zrtValueArrayAppendNew(rows, row);
    // ctemplate repeats the ROW section once for each dictionary added under that name, here 100
    // times.
    ctemplate::TemplateDictionary* section = dictionary.AddSectionDictionary("ROW");
    section->SetIntValue("ID", i);
    section->SetValue("NAME", name);
    section->SetValue("NOTE", note);
  }
  zrtValueObjectSetNew(data, strView("rows"), rows);

  ztemplate* page = zrtTemplateCompile(
      strView("<table>{#foreach: "
              "rows}<tr><td>{$id}</td><td>{$name}</td><td>{$note}</td></tr>{#end}</table>"));
  // The h modifier escapes for HTML. The cache tells templates apart by name and strip mode, so
  // ExpandTemplate has to pass the same two.
  ctemplate::StringToTemplateCache("page",
                                   "<table>{{#ROW}}<tr><td>{{ID}}</td><td>{{NAME:h}}</"
                                   "td><td>{{NOTE:h}}</td></tr>{{/ROW}}</table>",
                                   ctemplate::DO_NOT_STRIP);
  ztemplaterenderconfig config;
  zrtTemplateRenderHtmlConfigInit(&config);
  config.Root = data;

  auto microseconds = [](auto render) {
    // One timing covers 2000 pages, so 0.1 s comes to 50 microseconds a page.
    return 1e6 / kRounds *
           bench::bestSeconds(
               [&] {
                 for (int round = 0; round < kRounds; ++round) render();
               },
               15);
  };
  zstrbuf ourText{};
  std::string theirText;
  const double ours = microseconds([&] {
    zrtStrBufClear(&ourText);
    zrtTemplateRenderTo(page, &config, &ourText);
  });
  const double theirs = microseconds([&] {
    // ExpandTemplate appends, so without this the text would grow by a page each round.
    theirText.clear();
    ctemplate::ExpandTemplate("page", ctemplate::DO_NOT_STRIP, &dictionary, &theirText);
  });
  std::printf("a page: ours %.1f us, ctemplate %.1f us, %.2f times as fast\n", ours, theirs,
              theirs / ours);
  return theirText != ourText.Data;
}
