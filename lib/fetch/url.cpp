/*
 * Cuts an absolute URL into views without copying, so they hold only as long as the text does. The
 * scheme goes first, the first slash then parts authority from target, and the port is what the
 * authority has left after its host. On failure `url` may be partly filled.
 */
#include "fetch/url.h"

#include <algorithm>
#include <charconv>

#include "zrt/core/ascii.h"

namespace zrt::fetch {
namespace {

constexpr size_t kMaxHost = 255;
constexpr size_t kMaxTarget = 1023;

bool dropPrefix(std::string_view& text, std::string_view prefix) {
  if (!text.starts_with(prefix)) return false;
  text.remove_prefix(prefix.size());
  return true;
}

}  // namespace

// from_chars refuses a sign and anything above 65535. The comparison with the end refuses trailing
// text, such as "80x".
bool parsePort(std::string_view text, uint16& port) {
  auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), port);
  return error == std::errc() && end == text.data() + text.size() && port != 0;
}

bool parseUrl(std::string_view text, bool ipv6Literals, Url& url) {
  url.secure = dropPrefix(text, "https://");
  if (!url.secure && !dropPrefix(text, "http://")) return false;
  std::string_view authority = text.substr(0, text.find('/'));
  url.target = authority.size() < text.size() ? text.substr(authority.size()) : "/";

  bool bracketed = authority.starts_with('[');
  if (bracketed && !ipv6Literals) return false;
  // Without its closing bracket the host comes out empty.
  std::string_view host =
      authority.substr(0, bracketed ? authority.find(']') + 1 : authority.find(':'));
  if (host.empty() || host.size() > kMaxHost) return false;
  url.host = bracketed ? host.substr(1, host.size() - 2) : host;

  uint16 defaultPort = url.port = url.secure ? 443 : 80;
  // `host` still has its brackets here, so "[::1]:8080" leaves ":8080".
  std::string_view rest = authority.substr(host.size());
  if (!rest.empty() && !(dropPrefix(rest, ":") && parsePort(rest, url.port))) return false;
  // With https, "a:443" becomes "a", while "a:8443" stays whole.
  url.hostField = url.port == defaultPort ? host : authority;
  // "[]" passes the earlier test of `host` with its two characters, and is caught here by the
  // empty `url.host`.
  return !url.host.empty() && url.target.size() <= kMaxTarget &&
         std::all_of(host.begin(), host.end(),
                     [](char c) { return ascii::isVisible(c) && c != '@'; });
}

}  // namespace zrt::fetch
