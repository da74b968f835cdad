// What whoever hands out a pack may not have meant to put into it.
#include <algorithm>

#include "server/pack/tool_internal.h"
#include "zrt/core/view.h"
#include "zrt/pem.h"

namespace cvn::tool {
namespace {

using namespace zrt;

constexpr std::string_view kDatabase{"SQLite format 3", 16};  // With its zero byte.

bool holdsPrivateKey(std::string_view text) {
  zpemcursor cursor;
  zrtPemInit(&cursor, text.data(), text.size());
  for (zpemblock block; zrtPemRead(&cursor, &block) == ZPEM_BLOCK;) {
    if (asText(block.Label).ends_with("PRIVATE KEY")) return true;
  }
  return false;
}

bool includesFromOutside(std::string_view name, std::string_view text) {
  constexpr std::string_view kInclude = "#include \"", kUp = "../";
  for (size_t at = 0; (at = text.find(kInclude, at)) != text.npos;) {
    std::string_view header = text.substr(at += kInclude.size());
    ptrdiff_t levels = std::ranges::count(name, '/');
    for (; header.starts_with(kUp); --levels) header.remove_prefix(kUp.size());
    if (levels < 0) return true;
  }
  return false;
}

}  // namespace

cstr remarkOn(std::string_view name, std::string_view content) {
  // Any version, packed or not, can say how it is used.
  if (content.starts_with("\177ELF") && content.find(kUsage) != content.npos) {
    return "is the server itself, which the pack has anyway";
  }
  if (content.starts_with(kDatabase)) return "is a database, which all who get the pack can read";
  if (includesFromOutside(name, content)) {
    return "includes a file from outside, which the pack lacks";
  }
  return holdsPrivateKey(content) ? "holds a private key, which all who get the pack can read"
                                  : nullptr;
}

}  // namespace cvn::tool
