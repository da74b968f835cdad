#include "acme/dns/xml.h"

namespace zrt::acme::xml {
namespace {

struct Reference {
  char character;
  std::string_view text;
};

constexpr Reference kReferences[] = {{'&', "&amp;"},  {'<', "&lt;"},    {'>', "&gt;"},
                                     {'"', "&quot;"}, {'\'', "&apos;"}, {'"', "&#34;"},
                                     {'\'', "&#39;"}};

const Reference* findReference(auto matches) {
  auto* found = std::find_if(std::begin(kReferences), std::end(kReferences), matches);
  return found == std::end(kReferences) ? nullptr : found;
}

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

}  // namespace

std::string_view takeElement(std::string_view& text, std::string_view name) {
  std::string_view skipped, content;
  if (splitAtTag(text, "<", name, skipped)) splitAtTag(text, "</", name, content);
  return content;
}

void appendEscaped(StringBuilder& out, std::string_view text) {
  for (char c : text) {
    auto* reference = findReference([&](const Reference& r) { return r.character == c; });
    reference&& c != '"' ? out.append(reference->text) : out.append(c);
  }
}

bool appendUnescaped(StringBuilder& out, std::string_view text) {
  for (size_t at; (at = text.find('&')) != text.npos;) {
    out.append(text.substr(0, at));
    text.remove_prefix(at);
    auto* reference = findReference([&](const Reference& r) { return text.starts_with(r.text); });
    if (!reference) return false;
    out.append(reference->character);
    text.remove_prefix(reference->text.size());
  }
  out.append(text);
  return !out.failed();
}

}  // namespace zrt::acme::xml
