// What whoever hands out a pack may not have meant to put into it, or to leave out.
#include <algorithm>
#include <cstring>

#include "common/json.h"
#include "cvnbase.h"
#include "server/pack/app_files.h"
#include "server/pack/tool_internal.h"
#include "zrt/path.h"
#include "zrt/pem.h"

namespace cvn::tool {
namespace {

using namespace zrt;
using namespace std::literals;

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

bool isPacked(std::string_view folder, std::span<const Pack::Entry> entries) {
  Owned<char> name(zrtPathClean(strView(folder), ZPATH_NATIVE));
  if (!name) return false;
  // As findPacked() does with what the configuration names.
  std::replace(name.get(), name.get() + std::strlen(name.get()), '\\', '/');
  return name.get() == "."sv || std::ranges::any_of(entries, [&](const Pack::Entry& entry) {
           return pathBelow(name.get(), entry.name).has_value();
         });
}

bool isEnabled(common::Json serverOrHost) {
  common::Json member = serverOrHost["enabled"];
  bool flag = true;
  return !member.is(ZVALUE_BOOL) || (zrtValueGetBool(member.value(), &flag) && flag);
}

}  // namespace

void remarkOnHosts(std::string_view configuration, std::span<const Pack::Entry> entries) {
  common::JsonDocument document(configuration);
  for (common::Json server : document["services"]) {
    auto check = [&](common::Json host, common::Json pathMember, cstr name) {
      std::string_view path = pathMember.text();
      if (!isEnabled(host) || path.empty() || isPacked(path, entries)) return;
      std::printf(
          "\r[pack] warning: host '%s' of server '%s' has the path '%s', which isn't packed\n",
          name, server["name"].text().data(), path.data());
    };
    if (!isEnabled(server) || !CVN_ClassIsHttp(server["class"].text().data())) continue;
    common::Json first = server["host_default"], path = first["path"];
    check(first, path ? path : server["path"], "default");
    for (common::Json host : server["hosts"]) check(host, host["path"], host["name"].text().data());
  }
}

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
