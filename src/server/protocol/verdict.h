// What one step of reading an HTTP request has found: that it may go on, that it needs more input,
// or the status that refuses it.
#pragma once

#include "zrt/http1.h"

namespace cvn {

class [[nodiscard]] Verdict {
 public:
  static constexpr Verdict pass() { return Verdict(kPass); }
  static constexpr Verdict wait() { return Verdict(kWait); }
  constexpr Verdict(zhttpstatus refusal) : value_(refusal) {}

  // The refusal for what the parser found wrong with a head or a body.
  static constexpr Verdict of(zhttp1error error) {
    switch (error) {
      case ZHTTP1_ERROR_HEAD_TOO_LARGE:
      case ZHTTP1_ERROR_START_LINE_TOO_LARGE:
      case ZHTTP1_ERROR_FIELD_LINE_TOO_LARGE:
      case ZHTTP1_ERROR_TOO_MANY_FIELDS:
        return ZHTTP_STATUS_REQUEST_HEADER_FIELDS_TOO_LARGE;
      case ZHTTP1_ERROR_BODY_TOO_LARGE:
        return ZHTTP_STATUS_CONTENT_TOO_LARGE;
      default:
        return ZHTTP_STATUS_BAD_REQUEST;
    }
  }

  bool passes() const { return value_ == kPass; }
  bool waits() const { return value_ == kWait; }
  bool refuses() const { return value_ > kWait; }
  // Of a refusal.
  uint16 status() const { return value_; }

 private:
  enum Other : uint16 { kPass, kWait };
  explicit constexpr Verdict(Other value) : value_(value) {}

  uint16 value_;
};

}  // namespace cvn
