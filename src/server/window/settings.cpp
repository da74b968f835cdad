#include "server/window/settings.h"

#include "server/config/fields.h"
#include "zrt/charset.h"
#include "zrt/core/view.h"
#include "zrt/string.h"

namespace cvn {
namespace {

using namespace zrt;
using std::string_view;

constexpr size_t kLongestTitle = 127, kLongestUrl = 767;

void readSize(const zvalue* value, int64 smallest, int& size) {
  int64 number;
  if (zrtValueIs(value, ZVALUE_INT) && zrtValueGetInt(value, &number)) {
    size = std::clamp<int64>(number, smallest, INT16_MAX);
  }
}

// Where a client on this machine finds a server that listens at `address`.
cstr reachable(string_view address) {
  if (address.empty() || address == "0.0.0.0") return "127.0.0.1";
  return address == "::" ? "::1" : address.data();
}

}  // namespace

WindowSettings::WindowSettings(const CVN_ServerInfo& server) {
  auto member = [&](cstr name) { return memberOf(memberOf(server.Custom, "window"), name); };
  zstrview cut;
  if (string_view text = textOf(member("title")); !text.empty()) {
    if (zrtUtf8Slice(strView(text), 0, kLongestTitle, &cut)) title = asText(cut);
  }
  if (string_view text = textOf(member("url")); !text.empty() && text.size() <= kLongestUrl) {
    url = text;
  }
  readSize(member("width"), 200, width);
  readSize(member("height"), 200, height);
  readSize(member("min_width"), 0, minWidth);
  readSize(member("min_height"), 0, minHeight);
  developerTools = member("devtools") == zrtValueBool(true);
  hides = textOf(member("close")) == "hide";
  meansHeadless = textOf(member("install_fallback")) == "headless";
}

Owned<char> startUrl(const CVN_ServerInfo& server) {
  string_view path = WindowSettings(server).url;
  if (path.starts_with("http://") || path.starts_with("https://")) {
    return Owned<char>(zrtFormat("%s", path.data()));
  }
  string_view host = reachable(listenAddress(server));
  bool isIPv6 = host.find(':') != host.npos;
  return Owned<char>(zrtFormat(isIPv6 ? "http://[%s]:%u%s%s" : "http://%s:%u%s%s", host.data(),
                               server.PortBound ? server.PortBound : server.Port,
                               path.starts_with('/') ? "" : "/", path.data()));
}

}  // namespace cvn
