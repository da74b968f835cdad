#include "acme/dns/xml.h"

#include <charconv>

#include "zrt/charset.h"

namespace zrt::acme::xml {
namespace {

constexpr struct {
  char character;
  std::string_view name;
} kEntities[] = {{'&', "amp"}, {'<', "lt"}, {'>', "gt"}, {'"', "quot"}, {'\'', "apos"}};

// Splits the text around the first tag that has this opening and name. False if there is none.
bool splitAtTag(std::string_view& text, std::string_view opening, std::string_view name,
                std::string_view& before) {
  for (size_t at = 0; (at = text.find(opening, at)) != text.npos; at++) {
    std::string_view rest = text.substr(at + opening.size());
    if (!rest.starts_with(name) || !rest.substr(name.size()).starts_with('>')) continue;
    before = text.substr(0, at);
    text = rest.substr(name.size() + 1);
    return true;
  }
  return false;
}

// The reference has lost its '&' and ';'.
bool appendReferenced(StringBuilder& out, std::string_view reference) {
  for (const auto& entity : kEntities) {
    if (reference == entity.name) return out.append(entity.character);
  }
  if (!reference.starts_with('#')) return false;
  bool isHex = reference.starts_with("#x");
  std::string_view digits = reference.substr(isHex ? 2 : 1);
  uint32 scalar;
  auto [end, error] = std::from_chars(digits.begin(), digits.end(), scalar, isHex ? 16 : 10);
  char encoded[4];
  size_t size = error == std::errc() && end == digits.end() ? zrtUtf8Encode(scalar, encoded) : 0;
  return size && out.append({encoded, size});
}

}  // namespace

std::string_view takeElement(std::string_view& text, std::string_view name) {
  std::string_view skipped, content;
  if (splitAtTag(text, "<", name, skipped)) splitAtTag(text, "</", name, content);
  return content;
}

void appendEscaped(StringBuilder& out, std::string_view text) {
  for (uint8 c : text) {
    bool isPlain = c >= ' ' && c != '&' && c != '<' && c != '>';
    isPlain ? out.append(c) : out.appendFormat("&#x%X;", c);
  }
}

bool appendUnescaped(StringBuilder& out, std::string_view text) {
  for (size_t at; (at = text.find('&')) != text.npos;) {
    out.append(text.substr(0, at));
    text.remove_prefix(at + 1);
    size_t end = text.find(';');
    if (end == text.npos || !appendReferenced(out, text.substr(0, end))) return false;
    text.remove_prefix(end + 1);
  }
  out.append(text);
  return !out.failed();
}

}  // namespace zrt::acme::xml
