// The syntax of host names and mail addresses in certificates. Nothing here sets an error.
#pragma once

#include <algorithm>
#include <optional>
#include <string_view>

namespace zrt::x509 {

inline constexpr size_t kMaxLabelSize = 63;

inline bool isAscii(std::string_view text) {
  return std::ranges::all_of(text, [](unsigned char c) { return c < 0x80; });
}

// Letters, digits and inner hyphens.
bool isDnsLabel(std::string_view label);

// A well-formed name without a wildcard, less its final dot if it has one. It may hold underscores,
// as names in container networks do.
std::optional<std::string_view> dnsName(std::string_view text);

// A DNS name as certificates have it.
struct DnsPattern {
  bool matches(std::string_view host) const;

  bool wildcard;          // For exactly one label.
  std::string_view name;  // Without it.
};
std::optional<DnsPattern> dnsPattern(std::string_view text);

// Whether a name from `dnsName` lies strictly below another.
bool isSubdomain(std::string_view name, std::string_view domain);

struct Mailbox {
  std::string_view local;  // With its quotes, if any.
  std::string_view domain;
};
std::optional<Mailbox> splitMailbox(std::string_view text);

// The DNS name in a URI's authority.
std::optional<std::string_view> hostOfUri(std::string_view uri);

}  // namespace zrt::x509
