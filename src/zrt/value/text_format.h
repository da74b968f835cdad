// What tells JSON from ZSON in the code that they share. The scanner and the writer know only
// classes of failure; the format gives them their domain, their codes and the name in their texts.
#pragma once

#include <cstdio>

#include "zrt/core/ascii.h"
#include "zrt/core/callback.h"
#include "zrt/core/reserved.h"
#include "zrt/json.h"
#include "zrt/zson.h"

namespace zrt::value {

// A message with a format's name in the place of its %s.
class Wording {
 public:
  Wording(cstr pattern, cstr name) { std::snprintf(text_, sizeof text_, pattern, name); }
  operator cstr() const { return text_; }

 private:
  char text_[80];
};

struct TextFormat {
  Wording say(cstr pattern) const { return {pattern, name}; }

  cstr name;
  ErrorDomain errors;
  int32 config, syntax, limit, duplicate, number, state, unsupported, output, io;
};

inline constexpr TextFormat kJson = {"JSON",
                                     {"zrt.json"},
                                     ZJSON_ERROR_CONFIG,
                                     ZJSON_ERROR_SYNTAX,
                                     ZJSON_ERROR_LIMIT,
                                     ZJSON_ERROR_DUPLICATE,
                                     ZJSON_ERROR_NUMBER,
                                     ZJSON_ERROR_STATE,
                                     ZJSON_ERROR_UNSUPPORTED,
                                     ZJSON_ERROR_OUTPUT,
                                     ZJSON_ERROR_IO};
inline constexpr TextFormat kZson = {"ZSON",
                                     {"zrt.zson"},
                                     ZZSON_ERROR_CONFIG,
                                     ZZSON_ERROR_SYNTAX,
                                     ZZSON_ERROR_LIMIT,
                                     ZZSON_ERROR_DUPLICATE,
                                     ZZSON_ERROR_NUMBER,
                                     ZZSON_ERROR_STATE,
                                     ZZSON_ERROR_UNSUPPORTED,
                                     ZZSON_ERROR_OUTPUT,
                                     ZZSON_ERROR_IO};

// The bytes of a keyword's or a tag's name.
constexpr bool beginsName(char byte) { return ascii::isAlpha(byte) || byte == '_'; }
constexpr bool continuesName(char byte) {
  return ascii::isAlnum(byte) || byte == '_' || byte == '-' || byte == '.';
}

// ---- What a stream of lines needs of its records' format ----

class NameCache;

// What the records of one stream share. A text that stands alone has one to itself.
struct RecordStream {
  size_t valuesLeft = SIZE_MAX, decodedBytesLeft = SIZE_MAX;
  NameCache* names = nullptr;  // Of their members. Only building needs it.
};

enum class Reading { kBuild, kCheck };  // A check yields the null value for success.

[[nodiscard]] bool checkConfig(const zjsonreadconfig* config);
[[nodiscard]] bool checkConfig(const zzsonreadconfig* config);
[[nodiscard]] bool checkConfig(const zjsonwriteconfig* config);
[[nodiscard]] bool checkConfig(const zzsonwriteconfig* config);
zvalue* readText(zstrview text, const zjsonreadconfig& config, RecordStream& stream,
                 Reading reading);
zvalue* readText(zstrview text, const zzsonreadconfig& config, RecordStream& stream,
                 Reading reading);

}  // namespace zrt::value
