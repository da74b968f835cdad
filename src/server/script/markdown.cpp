// md4c for scripts. Its two shared libraries are part of this object, and the first call loads them
// from memory. Where that fails, a call returns -1, as md4c does for its own failures.
#include <md4c-html.h>

#include "platform/shared_library.h"
#include "zrt/core/lock.h"

#define CVN_EMBED(name, path)                                                              \
  asm(".pushsection .rodata; " #name ": .incbin \"" path "\"; " #name "End: .popsection"); \
  extern "C" [[gnu::visibility("hidden")]] const uint8 name[], name##End[]

CVN_EMBED(cvnMd4c, CVN_MD4C);
CVN_EMBED(cvnMd4cHtml, CVN_MD4C_HTML);

namespace {

using zrt::platform::loadLibrary;

zrt::Mutex mutex;
void *parser GUARDED_BY(mutex), *renderer GUARDED_BY(mutex);

template <class Function>
Function* find(const char* name) {
  zrt::Lock lock(mutex);
  if (!parser) parser = loadLibrary({cvnMd4c, size_t(cvnMd4cEnd - cvnMd4c)});
  if (parser && !renderer) {
    renderer = loadLibrary({cvnMd4cHtml, size_t(cvnMd4cHtmlEnd - cvnMd4cHtml)});
  }
  if (!renderer) return nullptr;
  // The search goes on into what the renderer needs, and so into the parser.
  return reinterpret_cast<Function*>(zrt::platform::findSymbol(renderer, name));
}

}  // namespace

int md_parse(const MD_CHAR* text, MD_SIZE size, const MD_PARSER* callbacks, void* data) {
  auto* parse = find<decltype(md_parse)>("md_parse");
  return parse ? parse(text, size, callbacks, data) : -1;
}

int md_html(const MD_CHAR* text, MD_SIZE size, void (*output)(const MD_CHAR*, MD_SIZE, void*),
            void* data, unsigned parserFlags, unsigned rendererFlags) {
  auto* render = find<decltype(md_html)>("md_html");
  return render ? render(text, size, output, data, parserFlags, rendererFlags) : -1;
}
