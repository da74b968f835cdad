/*
 * Reads the member "window" of a server's configuration into settings with defaults and ranges,
 * and works out the address of the first page. The constructor takes each known member off a copy
 * of the object as it reads it, and prints what remains as a warning. startUrl() is independent of
 * that: it joins the start page to an address that a local client can reach, and needs the bound
 * port if the configured one is 0.
 */
#include "server/window/settings.h"

#include <cstdio>

#include "server/config/fields.h"
#include "zrt/charset.h"
#include "zrt/core/view.h"
#include "zrt/json.h"
#include "zrt/string.h"

namespace cvn {
namespace {

using namespace zrt;
using std::string_view;

constexpr size_t kLongestTitle = 127, kLongestUrl = 767;

string_view startPage(const CVN_ServerInfo& server) {
  // A missing, empty or overlong address all lead to the root page. An overlong one is not cut, as
  // a part of it would name another page.
  string_view text = textOf(memberOf(memberOf(server.Custom, "window"), "url"));
  return text.empty() || text.size() > kLongestUrl ? "/" : text;
}

void readSize(const zvalue* value, int64 smallest, int& size) {
  int64 number;
  // A value of another type, or an integer that doesn't fit, leaves the default in place. One that
  // is merely out of range is moved to the nearest limit: a width of 5 becomes 200.
  if (zrtValueIs(value, ZVALUE_INT) && zrtValueGetInt(value, &number)) {
    size = std::clamp<int64>(number, smallest, INT16_MAX);
  }
}

bool isWholeAddress(string_view page) {
  return page.starts_with("http://") || page.starts_with("https://");
}

// Where a client on this machine finds a server that listens at `address`.
cstr reachable(string_view address) {
  // These addresses mean every interface to a server that listens, but are no destination for a
  // client. The loopback address reaches such a server.
  if (address.empty() || address == "0.0.0.0") return "127.0.0.1";
  return address == "::" ? "::1" : address.data();
}

}  // namespace

// Nothing else reads this object, so what is left in the end is misspelt or of the wrong type.
WindowSettings::WindowSettings(const CVN_ServerInfo& server) {
  const zvalue* window = memberOf(server.Custom, "window");
  ValuePtr ignored(zrtValueClone(window));
  // Removes from the copy only what has the right type, but returns the value in any case, so
  // whoever uses it must check the type again. The value belongs to the configuration, not to the
  // copy, which is why the title may be borrowed from it.
  auto member = [&](cstr name, zvaluetype type) {
    const zvalue* value = memberOf(window, name);
    if (zrtValueIs(value, type)) zrtValueObjectRemove(ignored.get(), strView(name));
    return value;
  };
  // An unknown word counts as none and stays in the copy: "close": "minimise" gives the default
  // and appears in the warning.
  auto word = [&](cstr name, std::initializer_list<string_view> known) {
    bool isKnown = std::ranges::count(known, textOf(memberOf(window, name)));
    return isKnown ? textOf(member(name, ZVALUE_STRING)) : string_view();
  };
  zstrview cut;
  if (string_view text = textOf(member("title", ZVALUE_STRING)); !text.empty()) {
    if (zrtUtf8Slice(strView(text), 0, kLongestTitle, &cut)) title = asText(cut);
  }
  member("url", ZVALUE_STRING);  // Read by startPage().
  readSize(member("width", ZVALUE_INT), 200, width);
  readSize(member("height", ZVALUE_INT), 200, height);
  readSize(member("min_width", ZVALUE_INT), 0, minWidth);
  readSize(member("min_height", ZVALUE_INT), 0, minHeight);
  rights.developerTools = member("devtools", ZVALUE_BOOL) == zrtValueBool(true);
  // With any port the address is another at each start, and nobody would find the old one's data.
  rights.lastingStorage = server.Port != 0 || isWholeAddress(startPage(server));
  hides = word("close", {"hide", "stop"}) == "hide";
  // "ask" and "silent" have the same effect here, and are listed so that they cause no warning.
  meansHeadless = word("install_fallback", {"ask", "silent", "headless"}) == "headless";
  // An object is fine once nothing is left of it. A value that is no object, such as "x", is
  // reported whole.
  if (!window || (zrtValueIs(window, ZVALUE_OBJECT) && !zrtValueCount(ignored.get()))) return;
  Owned<char> text(zrtJsonStringify(ignored.get(), false, nullptr));
  if (text) std::printf("[cvn] warning: app '%s': 'window' ignores %s\n", server.Name, text.get());
}

Owned<char> startUrl(const CVN_ServerInfo& server) {
  string_view path = startPage(server);
  if (isWholeAddress(path)) {
    // The format keeps a percent sign in the address as it is.
    return Owned<char>(zrtFormat("%s", path.data()));
  }
  string_view host = reachable(listenAddress(server));
  bool isIPv6 = host.find(':') != host.npos;
  return Owned<char>(zrtFormat(isIPv6 ? "http://[%s]:%u%s%s" : "http://%s:%u%s%s", host.data(),
                               server.PortBound ? server.PortBound : server.Port,
                               path.starts_with('/') ? "" : "/", path.data()));
}

}  // namespace cvn
