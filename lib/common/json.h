// Looking into the JSON of a web service or a token, where anything may be missing or of another
// type, and writing the texts of a request. Looking sets no error.
#pragma once

#include <optional>

#include "zrt/core/error.h"
#include "zrt/core/view.h"
#include "zrt/text/text.h"
#include "zrt/value.h"

namespace zrt::common {

using ValuePtr = Handle<zvalue, zrtValueRelease>;

// Borrows a value, or none: `answer["order"]["status"].text()`.
class Json {
 public:
  explicit Json(const zvalue* value = nullptr) : value_(value) {}

  explicit operator bool() const { return value_; }
  const zvalue* value() const { return value_; }
  bool is(zvaluetype type) const { return value_ && zrtValueType(value_) == type; }

  Json operator[](std::string_view name) const;
  // Empty, with null as its data, for anything but a string.
  std::string_view text() const;
  std::optional<int64> integer() const;
  // Of an array. Anything else has none.
  size_t size() const { return is(ZVALUE_ARRAY) ? zrtValueCount(value_) : 0; }
  Json at(size_t index) const;

  struct Iterator {
    const zvalue* array;
    size_t index;

    Json operator*() const { return Json(array).at(index); }
    void operator++() { index++; }
    bool operator==(const Iterator&) const = default;
  };
  Iterator begin() const { return {value_, 0}; }
  Iterator end() const { return {value_, size()}; }

 protected:
  const zvalue* value_;
};

// Owns what it has parsed, which is no value if the text is not JSON.
class JsonDocument : public Json {
 public:
  explicit JsonDocument(std::string_view text);
  JsonDocument(const JsonDocument&) = delete;
  ~JsonDocument();
};

// Appends the text as a JSON string. Bytes beyond ASCII pass as they are.
void appendJsonString(text::StringBuilder& out, std::string_view text);

}  // namespace zrt::common
