// The language of time formats, as writing and parsing share it.
#pragma once

#include <string_view>

#include "zrt/core/view.h"
#include "zrt/time.h"

namespace zrt::calendar {

constexpr std::string_view kWeekdayNames[] = {"Sunday",   "Monday", "Tuesday", "Wednesday",
                                              "Thursday", "Friday", "Saturday"};
constexpr std::string_view kMonthNames[] = {"January",   "February", "March",    "April",
                                            "May",       "June",     "July",     "August",
                                            "September", "October",  "November", "December"};
constexpr std::string_view kHalfDayNames[] = {"AM", "PM"};

constexpr std::string_view kHttpDateFormat = "%a, %d %b %Y %T GMT";

// One step of a format: a placeholder, or a byte that stands for itself.
struct FormatItem {
  char letter = 0;    // 0 for a literal.
  char modifier = 0;  // '-', ':' or 0.
  char literal = 0;
  cstr problem = nullptr;  // Why the format is malformed here.

  // The format that the placeholder abbreviates, or an empty one.
  constexpr std::string_view expansion() const {
    return letter == 'F' ? "%Y-%m-%d" : letter == 'R' ? "%H:%M" : letter == 'T' ? "%H:%M:%S" : "";
  }
  // A name as %A and %B want it, or as %a and %b do.
  constexpr std::string_view spell(std::string_view name) const {
    return letter == 'a' || letter == 'b' ? name.substr(0, 3) : name;
  }
};

// Takes the first item off a format that is not empty.
FormatItem takeItem(std::string_view& format);

}  // namespace zrt::calendar
