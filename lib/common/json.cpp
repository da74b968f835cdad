#include "common/json.h"

#include "zrt/json.h"

namespace zrt::common {

Json Json::operator[](std::string_view name) const {
  IsolateError quiet;
  return Json(is(ZVALUE_OBJECT) ? zrtValueObjectGet(value_, strView(name)) : nullptr);
}

std::string_view Json::text() const {
  zstrview text{};
  if (is(ZVALUE_STRING)) zrtValueGetString(value_, &text);
  return asText(text);
}

std::optional<int64> Json::integer() const {
  int64 number;
  if (is(ZVALUE_INT) && zrtValueGetInt(value_, &number)) return number;
  return std::nullopt;
}

Json Json::at(size_t index) const {
  return Json(index < size() ? zrtValueArrayGet(value_, index) : nullptr);
}

JsonDocument::JsonDocument(std::string_view text) {
  IsolateError quiet;
  value_ = zrtJsonParse(strView(text));
}

JsonDocument::~JsonDocument() {
  if (value_) zrtValueRelease(const_cast<zvalue*>(value_));
}

void appendJsonString(text::StringBuilder& out, std::string_view text) {
  out.append('"');
  for (char c : text) {
    if (c == '"' || c == '\\') out.append('\\');
    static_cast<uint8>(c) < ' ' ? out.appendFormat("\\u%04X", c) : out.append(c);
  }
  out.append('"');
}

}  // namespace zrt::common
