// Hosts, authorities and request targets (RFC 3986, RFC 9112 section 3.2).
//
// The host grammar reads through an Unescaper, so that a quoted parameter is checked in place.
#include "zrt/http/target.h"

#include <charconv>

#include "zrt/http/parameter.h"
#include "zrt/http/semantics.h"

using namespace zrt;
using namespace zrt::http;

namespace {

bool isHex(char c) { return ascii::hexValue(c) >= 0; }

// The character taken is itself the true result, so this can't be used to look for '\0'.
bool take(Unescaper& input, char c) { return !input.empty() && input.peek() == c && input.take(); }

// Returns the number of characters passed, after unescaping: a quoted `\:` takes up two bytes but
// counts once.
template <class Test>
size_t skipWhile(Unescaper& input, Test test) {
  size_t count = 0;
  if (!input.quoted) {
    while (count < input.rest.size() && test(input.rest[count])) ++count;
    input.rest.remove_prefix(count);
  } else {
    for (; !input.empty() && test(input.peek()); ++count) input.take();
  }
  return count;
}

// Skips characters of a class and percent-escapes. False for a broken escape.
bool skipEncoded(Unescaper& input, CharClass kind) {
  // Each round passes a run of plain characters and then one escape; the text ends the loop at the
  // first character that fits neither. A class that contained '%' would swallow the escapes before
  // their digits were checked.
  for (;;) {
    skipWhile(input, [kind](char c) { return is(kind, c); });
    if (!take(input, '%')) return true;
    for (int digit = 0; digit < 2; ++digit) {
      // Emptiness has to be tested first, since take() reads the first byte unconditionally. "a%2"
      // fails here on its second digit.
      if (input.empty() || !isHex(input.take())) return false;
    }
  }
}

bool isIpv4(std::string_view text) {
  Scanner scanner(text);
  for (int octet = 0; octet < 4; ++octet) {
    if (octet && !scanner.take('.')) return false;
    std::string_view digits = scanner.takeWhile(ascii::isDigit);
    uint8 value;
    // The uint8 sets the upper limit: 256 is out of range for it, and an empty run of digits fails
    // as well.
    if (std::from_chars(digits.begin(), digits.end(), value).ec != std::errc()) return false;
    // "0" is a valid octet, but "01" is not.
    if (digits.size() > 1 && digits[0] == '0') return false;
  }
  return scanner.atEnd();
}

// The 16-bit groups in "1:2:3", of which an IPv4 address may be the last two; -1 if malformed.
int countGroups(std::string_view text, bool mayEndInIpv4) {
  // One side of a "::" may be empty: "::1" has 0 groups before the gap and 1 after it.
  if (text.empty()) return 0;
  Scanner scanner(text);
  int groups = 0;
  do {
    if (mayEndInIpv4 && isIpv4(scanner.rest())) return groups + 2;
    size_t digits = scanner.takeWhile(isHex).size();
    // A trailing colon, as in "1:", starts one more round that finds no digits and fails.
    if (digits == 0 || digits > 4 || ++groups > 8) return -1;
  } while (scanner.take(':'));
  return scanner.atEnd() ? groups : -1;
}

// Without "::" there must be exactly 8 groups. With it there may be 7 at most, as the gap stands
// for at least one: "1:2:3:4:5:6:7::" passes, "1:2:3:4::5:6:7:8" does not. A second "::" leaves an
// empty group in the latter part, which countGroups refuses.
bool isIpv6(std::string_view text) {
  size_t gap = text.find("::");
  if (gap == text.npos) return countGroups(text, true) == 8;
  int before = countGroups(text.substr(0, gap), false);
  int after = countGroups(text.substr(gap + 2), true);
  return before >= 0 && after >= 0 && before + after < 8;
}

// What stands between the brackets.
bool skipIpLiteral(Unescaper& input) {
  if (take(input, 'v') || take(input, 'V')) {
    // Both runs must have at least one character, so "v.a" fails for want of a hex digit.
    return skipWhile(input, isHex) && take(input, '.') &&
           skipWhile(input, [](char c) { return c == ':' || is(kRegName, c); });
  }
  // The longest address has 45 characters and sizeof adds one for the terminator. Input that fills
  // all 46 bytes is therefore too long to be an address, and isIpv6 refuses it without the rest
  // being read.
  char address[sizeof "ffff:ffff:ffff:ffff:ffff:ffff:255.255.255.255"];
  size_t size = 0;
  while (!input.empty() && input.peek() != ']' && size < sizeof address) {
    address[size++] = input.take();
  }
  return isIpv6({address, size});
}

// The views of the result mean something only for input that isn't quoted.
bool parseAuthority(Unescaper input, zhttpauthority& authority) {
  // This assignment also clears the flags, the port and the other views, which the early returns
  // below rely on.
  authority = {.Text = strView(input.rest)};
  bool literal = take(input, '[');
  // Taken after the '[', so that `Host` comes out without its brackets.
  const char* host = input.rest.data();
  if (!(literal ? skipIpLiteral(input) : skipEncoded(input, kRegName))) return false;
  authority.Host = strView({host, input.rest.data()});
  if (literal && !take(input, ']')) return false;
  if (literal) authority.Flags = ZHTTP_AUTHORITY_IP_LITERAL;
  // Without a port the input must end here, which refuses "[::1]x". An empty input gets through as
  // an empty host, and callers that need a name must check for it.
  if (!take(input, ':')) return input.empty();

  std::string_view port = input.rest;
  authority.PortText = strView(port);
  authority.Flags |= ZHTTP_AUTHORITY_HAS_PORT;
  if (port.empty()) authority.Flags |= ZHTTP_AUTHORITY_PORT_EMPTY;
  // A port too large for 16 bits is still valid syntax. "a:65536" keeps Port at 0 and gets
  // HAS_PORT alone, without PORT_VALUE.
  if (std::from_chars(port.begin(), port.end(), authority.Port).ec == std::errc()) {
    authority.Flags |= ZHTTP_AUTHORITY_PORT_VALUE;
  }
  // from_chars stops quietly at the first other character, so "a:8x" is caught only by passing the
  // digits again and asking for the end.
  skipWhile(input, ascii::isDigit);
  return input.empty();
}

// Checks that flags, text and number of a caller's record tell the same story. The switch drops
// the literal bit, which says nothing about the port, and any flag combination the parser can't
// produce is refused.
bool hasConsistentPort(const zhttpauthority& authority) {
  std::string_view text = asText(authority.PortText);
  if (!std::all_of(text.begin(), text.end(), ascii::isDigit)) return false;
  uint16 written = 0;
  bool fits = std::from_chars(text.begin(), text.end(), written).ec == std::errc();
  switch (authority.Flags & ~ZHTTP_AUTHORITY_IP_LITERAL) {
    case 0:
    case ZHTTP_AUTHORITY_HAS_PORT | ZHTTP_AUTHORITY_PORT_EMPTY:
      return text.empty() && authority.Port == 0;
    case ZHTTP_AUTHORITY_HAS_PORT | ZHTTP_AUTHORITY_PORT_VALUE:
      // A number with no text is accepted. With text the two must agree: "0080" goes with 80 but
      // not with 81.
      return text.empty() || (fits && written == authority.Port);
    case ZHTTP_AUTHORITY_HAS_PORT:
      return !text.empty() && !fits && authority.Port == 0;
    default:
      return false;
  }
}

// Runs the host through the grammar that parseAuthority uses and requires that nothing is left
// over. `Text` is not compared with the other members.
bool isConsistent(const zhttpauthority& authority) {
  Unescaper host{asText(authority.Host)};
  bool literal = authority.Flags & ZHTTP_AUTHORITY_IP_LITERAL;
  return (literal ? skipIpLiteral(host) : skipEncoded(host, kRegName)) && host.empty() &&
         hasConsistentPort(authority);
}

enum class Syntax { kStrict, kBrowser };

// Fills in Path, Query and the query flag, and needs the whole text to be used up. The flag tells
// "/a?" from "/a", as both have an empty Query.
bool parsePathAndQuery(std::string_view text, Syntax syntax, zhttptarget& target) {
  Unescaper input{text};
  if (!skipEncoded(input, syntax == Syntax::kStrict ? kPath : kBrowserPath)) return false;
  target.Path = {text.data(), text.size() - input.rest.size()};
  if (!take(input, '?')) return input.empty();
  target.Flags |= ZHTTP_TARGET_HAS_QUERY;
  target.Query = strView(input.rest);
  if (syntax == Syntax::kStrict) return skipEncoded(input, kQuery) && input.empty();
  skipWhile(input, [](char c) { return c > ' ' && c < 0x7F && c != '#'; });
  return input.empty();
}

bool parseTargetAuthority(std::string_view text, zhttptarget& target) {
  target.Flags |= ZHTTP_TARGET_HAS_AUTHORITY;
  target.Authority = strView(text);
  return parseAuthority({text}, target.Host) && target.Host.Host.Size != 0;
}

// `text` must not be empty, since its first character is read; parseTarget sees to that.
bool parseAbsolute(std::string_view text, Syntax syntax, zhttptarget& target) {
  Scanner scanner(text);
  target.Flags = ZHTTP_TARGET_HAS_SCHEME;
  target.Scheme = strView(scanner.takeWhile(
      [](char c) { return ascii::isAlnum(c) || c == '+' || c == '-' || c == '.'; }));
  if (!ascii::isAlpha(text[0]) || !scanner.take(':')) return false;
  std::string_view rest = scanner.rest();
  // Without "//" the rest is a path: "a:80" has the scheme "a", the path "80" and no authority.
  if (!rest.starts_with("//")) return parsePathAndQuery(rest, syntax, target);
  // The search starts behind the "//", and a missing path is cut to the end of the text. In
  // "//A:443?x?/" it finds 7, so the authority is "A:443" and "?x?/" goes on to the path parser.
  size_t path = std::min(rest.find_first_of("/?", 2), rest.size());
  return parseTargetAuthority(rest.substr(2, path - 2), target) &&
         parsePathAndQuery(rest.substr(path), syntax, target);
}

// The method decides first, as "a:80" is an authority for CONNECT and an absolute target for the
// rest. `target` may be partly filled in after a failure.
bool parseTarget(zhttpmethod method, std::string_view text, Syntax syntax, zhttptarget& target) {
  if (method == ZHTTP_METHOD_INVALID || text.empty()) return false;
  if (method == ZHTTP_METHOD_CONNECT) {
    target.Form = ZHTTP_TARGET_AUTHORITY;
    // The port must be written, so "a:" fails, but it needn't fit 16 bits: "[::1]:99999" passes.
    return parseTargetAuthority(text, target) && target.Host.PortText.Size != 0;
  }
  if (text == "*") {
    target.Form = ZHTTP_TARGET_ASTERISK;
    return method == ZHTTP_METHOD_OPTIONS;
  }
  if (text[0] == '/') {
    target.Form = ZHTTP_TARGET_ORIGIN;
    // A path that starts with "//" could be read elsewhere as an authority, so it is refused.
    return !text.starts_with("//") && parsePathAndQuery(text, syntax, target);
  }
  target.Form = ZHTTP_TARGET_ABSOLUTE;
  return parseAbsolute(text, syntax, target);
}

}  // namespace

bool zrt::http::parseHost(std::string_view value, zhttpauthority& authority) {
  return parseAuthority({value}, authority);
}

bool zrt::http::parseBrowserTarget(const zhttp1head& request, zhttptarget& target) {
  target = {.Method = request.Method, .Text = request.Target};
  return parseTarget(request.MethodCode, asText(request.Target), Syntax::kBrowser, target);
}

bool zrtHttpHostParse(zstrview value, zhttpauthority* result) {
  if (!checkArguments({value}, {result})) return false;
  zhttpauthority authority;
  bool parsed = parseHost(asText(value), authority);
  // The caller's record gets either a full result or an empty one, never the remains of a failed
  // parse.
  storeUnaligned(result, parsed ? authority : zhttpauthority{});
  return parsed || fail(ZERR_VALUE);
}

bool zrtHttpHostValid(zstrview value) {
  zhttpauthority authority;
  return zrtHttpHostParse(value, &authority);
}

// Compares the spelling, ignoring ASCII case. "a%41" and "aA" differ, as do "a" and "a:80".
bool zrtHttpHostEqual(zstrview left, zstrview right) { return zrtHttpTokenEqual(left, right); }

bool zrtHttpParamHostValid(const zhttpparam* parameter) {
  Unescaper value;
  zhttpauthority authority;
  return parameterValue(parameter, value) == ZERR_NONE && parseAuthority(value, authority);
}

bool zrtHttpIpv4Valid(zstrview value) { return isValid(value) && isIpv4(asText(value)); }

bool zrtHttpIpv6Valid(zstrview value) { return isValid(value) && isIpv6(asText(value)); }

bool zrtHttpAuthorityValid(const zhttpauthority* record) {
  if (!checkArguments({record})) return false;
  // The record is copied before its views are checked, so the check and the use see the same
  // values.
  zhttpauthority authority = loadUnaligned(record);
  return checkArguments({authority.Text, authority.Host, authority.PortText}) &&
         isConsistent(authority);
}

// An absent or empty port gives `fallback`. Digits that don't fit 16 bits, as in "a:65536", fail
// with ZERR_RANGE instead of passing for absent.
bool zrtHttpAuthorityPort(const zhttpauthority* record, uint16 fallback, uint16* port) {
  if (!checkArguments({record}, {port})) return false;
  if (!zrtHttpAuthorityValid(record)) return fail(ZERR_ARGUMENT);
  zhttpauthority authority = loadUnaligned(record);
  bool numeric = authority.Flags & ZHTTP_AUTHORITY_PORT_VALUE;
  if (!numeric && authority.PortText.Size) return fail(ZERR_RANGE);
  storeUnaligned(port, numeric ? authority.Port : fallback);
  return true;
}

bool zrtHttpTargetParse(zstrview method, zstrview text, zhttptarget* result) {
  if (!checkArguments({method, text}, {result})) return false;
  zhttptarget target{.Method = method, .Text = text};
  bool parsed = parseTarget(classifyMethod(asText(method)), asText(text), Syntax::kStrict, target);
  storeUnaligned(result, parsed ? target : zhttptarget{});
  return parsed || fail(ZERR_VALUE);
}

// The origin and asterisk forms carry no authority, so it comes from `host`, the value of the Host
// field. The other forms use what the target itself names and don't parse `host`; "a:80" as an
// absolute target names nothing and fails.
bool zrtHttpTargetAuthority(const zhttptarget* record, zstrview host, zhttpauthority* result) {
  if (!checkArguments({record, host}, {result})) return false;
  zhttptarget target = loadUnaligned(record);
  if (target.Form == ZHTTP_TARGET_ORIGIN || target.Form == ZHTTP_TARGET_ASTERISK) {
    return zrtHttpHostParse(host, result);
  }
  bool named = target.Flags & ZHTTP_TARGET_HAS_AUTHORITY;
  storeUnaligned(result, named ? target.Host : zhttpauthority{});
  return named || fail(ZERR_VALUE);
}
