// Host names, and whether a certificate is for one (RFC 9525).
#include "zrt/x509/host.h"

#include "zrt/core/ascii.h"
#include "zrt/core/record.h"
#include "zrt/net_addr.h"
#include "zrt/x509/der_call.h"
#include "zrt/x509_extension.h"

namespace zrt::x509 {
namespace {

using std::string_view;

constexpr size_t kMaxNameSize = 253, kMaxLocalPartSize = 64;
constexpr DerCall kMatchHost{"x509-match-host"};

bool contains(string_view text, char c) { return text.find(c) != text.npos; }

// Whether every piece between dots passes the test.
bool allPieces(string_view text, auto test) {
  // Empty pieces reach the test too, and it must refuse them: a..b yields a, an empty piece and b,
  // and empty text yields one empty piece.
  for (size_t dot; (dot = text.find('.')) != text.npos; text.remove_prefix(dot + 1)) {
    if (!test(text.substr(0, dot))) return false;
  }
  return test(text);
}

bool isAtom(string_view atom) {
  return !atom.empty() && std::ranges::all_of(atom, [](char c) {
    return ascii::isAlnum(c) || contains("!#$%&'*+-/=?^_`{|}~", c);
  });
}

bool isQuotedString(string_view text) {
  if (!text.starts_with('"')) return false;
  if (!std::ranges::all_of(text, [](char c) { return c == ' ' || ascii::isVisible(c); })) {
    return false;
  }
  // Scans from after the opening quote, and a backslash also skips the character it escapes. The
  // first bare quote must be the last character. A final quote that is escaped carries the index
  // past the end, and a lone quote leaves it at 1, so both fail.
  size_t at = 1;
  while (at < text.size() && text[at] != '"') at += text[at] == '\\' ? 2 : 1;
  return at == text.size() - 1;
}

bool isLabel(string_view label, cstr punctuation) {
  return !label.empty() && label.size() <= kMaxLabelSize && label.front() != '-' &&
         label.back() != '-' && std::ranges::all_of(label, [&](char c) {
           return ascii::isAlnum(c) || contains(punctuation, c);
         });
}

// The host that a caller wants, as it would stand in a certificate.
class Reference {
 public:
  bool parse(string_view host) {
    bool bracketed = host.size() > 1 && host.front() == '[' && host.back() == ']';
    if (bracketed) host = host.substr(1, host.size() - 2);
    // A colon cannot occur in a DNS name, so ::1 and [::1] go to the address parser. With a stray
    // bracket, as in [::1, the text falls through and is refused as a name.
    if (contains(host, ':') && (bracketed || host.find_first_of("[]") == host.npos)) {
      return parseAddress(host);
    }
    if (!bracketed && contains(host, '.') && host.find_first_not_of("0123456789.") == host.npos) {
      return parseAddress(host);
    }
    name_ = bracketed ? std::nullopt : dnsName(host);
    return name_ || kMatchHost.fail(ZERR_VALUE, X509_ERROR_IDENTITY,
                                    "reference host is not a valid DNS name or IP address");
  }

  bool matches(const zx509genname& entry) const {
    if (!name_) {
      size_t size = address_.Family == ZNET_FAMILY_IPV4 ? 4 : 16;
      return entry.Type == X509_NAME_IP && sameBytes(entry.Value, {address_.Address, size});
    }
    if (entry.Type != X509_NAME_DNS) return false;
    std::optional<DnsPattern> pattern = dnsPattern(asText(entry.Value));
    return pattern && pattern->matches(*name_);
  }

 private:
  bool parseAddress(string_view host) {
    char text[64] = {};
    // The parser would stop at a zero byte, and the rest would go unnoticed.
    if (host.size() >= sizeof text || contains(host, '%') || contains(host, '\0')) {
      return kMatchHost.fail(ZERR_VALUE, X509_ERROR_IDENTITY,
                             "reference IP address is empty, too long or contains a scope");
    }
    host.copy(text, host.size());
    return zrtNetAddrParse(&address_, text, 0) ||
           kMatchHost.wrapAs(ZERR_VALUE, X509_ERROR_IDENTITY,
                             "reference host is not a valid numeric IP address");
  }

  std::optional<string_view> name_;
  znetaddr address_{};  // If there is no name.
};

}  // namespace

bool isDnsLabel(string_view label) { return isLabel(label, "-"); }

// Just one final dot is dropped: "example.com." passes, but "a.." still ends in an empty label and
// is refused.
std::optional<string_view> dnsName(string_view text) {
  if (text.ends_with('.')) text.remove_suffix(1);
  auto isHostLabel = [](string_view label) { return isLabel(label, "-_"); };
  if (text.size() > kMaxNameSize || !allPieces(text, isHostLabel)) return std::nullopt;
  return text;
}

bool DnsPattern::matches(string_view host) const {
  if (!wildcard) return ascii::equalFold(host, name);
  // Only the first label of the host is dropped: *.example.com matches a.example.com, but neither
  // a.b.example.com nor example.com.
  return contains(host, '.') && ascii::equalFold(host.substr(host.find('.') + 1), name);
}

std::optional<DnsPattern> dnsPattern(string_view text) {
  size_t prefix = text.starts_with("*.") ? 2 : 0;
  std::optional<string_view> name = dnsName(text.substr(prefix));
  // The wildcard counts toward the limit, which leaves 251 characters for the rest.
  if (!name || prefix + name->size() > kMaxNameSize) return std::nullopt;
  return DnsPattern{prefix != 0, *name};
}

bool isSubdomain(string_view name, string_view domain) {
  // Wraps around if the domain is longer, but is then never used, because the sizes are compared
  // first. For a.example.com below example.com it is 2, and the dot stands at 1; badexample.com
  // has a d before the matching part instead.
  size_t start = name.size() - domain.size();
  return name.size() > domain.size() && name[start - 1] == '.' &&
         ascii::equalFold(name.substr(start), domain);
}

std::optional<Mailbox> splitMailbox(string_view text) {
  // The last at sign divides, because a quoted local part may hold others. Without one, the
  // position is npos, which exceeds the limit and is refused by the same test.
  size_t at = text.rfind('@');
  if (at > kMaxLocalPartSize) return std::nullopt;
  string_view local = text.substr(0, at);
  std::optional<string_view> domain = dnsName(text.substr(at + 1));
  if (!domain || !(isQuotedString(local) || allPieces(local, isAtom))) return std::nullopt;
  return Mailbox{local, *domain};
}

std::optional<string_view> hostOfUri(string_view uri) {
  // Without the separator this is the whole text, which the size comparison below detects.
  string_view scheme = uri.substr(0, uri.find("://"));
  if (scheme.size() == uri.size() || scheme.empty() || !ascii::isAlpha(scheme[0]) ||
      !std::ranges::all_of(scheme,
                           [](char c) { return ascii::isAlnum(c) || contains("+-.", c); })) {
    return std::nullopt;
  }
  string_view host = uri.substr(scheme.size() + 3);
  // The order of the cuts matters. The path goes first, so that an at sign in it is not taken for
  // the end of user information; that goes next, since it may contain a colon. From u:x@host:21/a
  // this leaves u:x@host:21, then host:21, then host.
  host = host.substr(0, host.find_first_of("/?#"));
  if (contains(host, '@')) host.remove_prefix(host.find('@') + 1);
  if (size_t colon = host.find(':'); colon != host.npos) {
    string_view port = host.substr(colon + 1);
    if (port.empty() || !std::ranges::all_of(port, ascii::isDigit)) return std::nullopt;
    host = host.substr(0, colon);
  }
  return dnsName(host);
}

}  // namespace zrt::x509

using namespace zrt;
using namespace zrt::x509;

zx509result zrtX509MatchDns(zstrview patternText, zstrview hostText) {
  if (!isValid(patternText) || !isValid(hostText)) return refuse();
  std::optional<DnsPattern> pattern = dnsPattern(asText(patternText));
  std::optional<std::string_view> host = dnsName(asText(hostText));
  if (pattern && host) return valueIf(pattern->matches(*host));
  return DerCall{"x509-match-dns"}.fail(ZERR_VALUE, X509_ERROR_DNS_NAME,
                                        "DNS pattern or reference name has invalid labels");
}

zx509result zrtX509MatchHost(const zx509cert* cert, zstrview host, zx509genname* matched) {
  if (!cert || !isValid(host)) return refuse();
  Reference reference;
  if (!reference.parse(asText(host))) return X509_ERROR;
  zx509gencursor names{};
  // A certificate without this extension is no error here: the loop then has nothing to read and
  // the answer is X509_DONE. The subject is not consulted.
  if (zrtX509SubjectAltName(cert, &names) == X509_ERROR) {
    return kMatchHost.wrapAs(ZERR_PROTOCOL, X509_ERROR_IDENTITY,
                             "certificate subjectAltName is malformed");
  }
  for (zx509genname entry; zrtX509GeneralNameRead(&names, &entry) == X509_VALUE;) {
    if (!reference.matches(entry)) continue;
    setOptional(matched, entry);
    return X509_VALUE;
  }
  return X509_DONE;
}
