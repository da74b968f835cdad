// What reading JSON and reading ZSON share above the scanner. The records and enumerations of the
// two have different types, but the same members and numbers.
#pragma once

#include "zrt/value/scanner.h"

namespace zrt::value {

// `ownPartSound` is the verdict on the flags, and on what only this format has.
bool checkReadConfig(const TextFormat& format, const auto& config, bool ownPartSound) {
  const Call call{format.errors, format.config, "read"};
  if (!ownPartSound || uint32(config.Duplicate) > ZJSON_DUPLICATE_REPLACE ||
      uint32(config.BigInteger) > ZJSON_BIGINT_FLOAT || config.MaxDepth == 0 ||
      config.MaxDepth > ZRT_VALUE_DEPTH_MAX || config.MaxInputBytes == 0 ||
      config.MaxStringBytes == 0 || config.MaxValues == 0 || config.MaxContainerItems == 0) {
    return call.refuse(format.say("invalid %s read configuration"));
  }
  return reservedAreZero(config.Reserved) ||
         call.refuse(format.say("reserved %s read configuration fields must be zero"));
}

ScanConfig scanConfig(const TextFormat& format, const auto& config, RecordStream& stream) {
  return {.format = format,
          .stream = stream,
          .comments = bool(config.Flags & ZJSON_READ_COMMENTS),
          .trailingComma = bool(config.Flags & ZJSON_READ_TRAILING_COMMA),
          .bigIntegerAsFloat = uint32(config.BigInteger) == ZJSON_BIGINT_FLOAT,
          .maxDepth = config.MaxDepth,
          .maxInputBytes = config.MaxInputBytes,
          .maxStringBytes = config.MaxStringBytes,
          .maxValues = std::min(config.MaxValues, stream.valuesLeft),
          .maxItems = config.MaxContainerItems};
}

struct Validator {
  static constexpr bool kWantsText = false;
  explicit Validator(Lexer&) {}
  bool scalar(const Event&) { return true; }
  bool open(const Event&) { return true; }
  bool close(const Event&) { return true; }
  zvalue* result(bool complete) { return complete ? &gNullValue : nullptr; }
};

// The base of a handler that passes the events on to a caller's procedure.
template <class PublicEvent, class Action, class Result>
class Visitor {
 public:
  static constexpr bool kWantsText = true;

  Visitor(Lexer& lexer, Action (*visit)(const PublicEvent*, ptr), ptr data)
      : lexer_(lexer), visit_(visit), data_(data) {}

  Result result(bool complete) const {
    if (complete) return Result(ZJSON_VISIT_DONE);
    return Result(action_ == ZJSON_VISIT_STOP ? ZJSON_VISIT_STOPPED : ZJSON_VISIT_ERROR);
  }

 protected:
  static PublicEvent withValueOf(const Token& token) {
    PublicEvent out{};
    if (token.kind == ZVALUE_STRING || token.kind == ZVALUE_BYTES) {
      out.Value.String = strView(token.text);
    } else {
      out.Value.Unsigned = token.bits;
      out.Raw = strView(token.text);
    }
    return out;
  }

  bool deliver(const Event& event, PublicEvent out) {
    auto [offset, line, column] = lexer_.locate(event.place);
    out.Location = {offset, line, column};
    out.Depth = event.depth;
    runCallback(
        [&] {
          action_ = visit_(&out, data_);
          return action_ == ZJSON_VISIT_NEXT || action_ == ZJSON_VISIT_STOP;
        },
        [&] {
          lexer_.failAt(event.place, ZERR_STATE, lexer_.config.format.state,
                        "text value visitor reported failure");
        });
    return action_ == ZJSON_VISIT_NEXT;
  }

 private:
  Lexer& lexer_;
  Action (*visit_)(const PublicEvent*, ptr);
  ptr data_;
  int action_ = ZJSON_VISIT_NEXT;
};

template <class Location>
bool errorLocation(const TextFormat& format, const zerror* error, Location* location) {
  if (!error || !location) return fail(ZERR_ARGUMENT);
  Location found;
  if (std::string_view(zrtErrorDomain(error)) != format.errors.name ||
      std::sscanf(zrtErrorData(error), "offset=%zu;line=%zu;column=%zu", &found.Offset, &found.Line,
                  &found.Column) != 3) {
    return false;
  }
  *location = found;
  return true;
}

}  // namespace zrt::value
