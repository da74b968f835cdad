// JSONL and ZSONL: one record a line. The two differ only in the reader and writer of a record,
// which the type of the configuration selects, and in their errors' domain and numbers.
#pragma once

#include "zrt/jsonl.h"
#include "zrt/value/text_file.h"
#include "zrt/zsonl.h"

namespace zrt::value {

struct LinesFormat {
  Wording say(cstr pattern) const { return {pattern, name}; }

  cstr name;
  ErrorDomain errors;
  int32 config, syntax, limit, record, type, output, io;
};

inline constexpr LinesFormat kJsonl = {"JSONL",
                                       {"zrt.jsonl"},
                                       ZJSONL_ERROR_CONFIG,
                                       ZJSONL_ERROR_SYNTAX,
                                       ZJSONL_ERROR_LIMIT,
                                       ZJSONL_ERROR_RECORD,
                                       ZJSONL_ERROR_TYPE,
                                       ZJSONL_ERROR_OUTPUT,
                                       ZJSONL_ERROR_IO};
inline constexpr LinesFormat kZsonl = {"ZSONL",
                                       {"zrt.zsonl"},
                                       ZZSONL_ERROR_CONFIG,
                                       ZZSONL_ERROR_SYNTAX,
                                       ZZSONL_ERROR_LIMIT,
                                       ZZSONL_ERROR_RECORD,
                                       ZZSONL_ERROR_TYPE,
                                       ZZSONL_ERROR_OUTPUT,
                                       ZZSONL_ERROR_IO};

inline constexpr size_t kDefaultBytes = 64 << 20, kDefaultCount = 1'000'000;

template <class Config>
constexpr bool kIsZsonl =
    std::same_as<Config, zzsonlreadconfig> || std::same_as<Config, zzsonlwriteconfig>;
template <class Config>
constexpr const LinesFormat& kFormatOf = kIsZsonl<Config> ? kZsonl : kJsonl;

// The class of a record's failure, by the current error.
inline int32 codeOfRecordFailure(const LinesFormat& format) {
  return zrtErrorKind(zrtGetError()) == ZERR_RANGE ? format.limit : format.record;
}

}  // namespace zrt::value
