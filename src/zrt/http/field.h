// Field lines: finding their end, splitting them and writing them.
#pragma once

#include "zrt/http/list.h"

namespace zrt::http {

struct Line {
  const char* begin;
  const char* end;  // At the first CR or LF, or where the search stopped.
  bool hasControl;  // Some other control byte lies before that.

  size_t size() const { return end - begin; }
};

inline Line findLine(const char* begin, const char* stop) {
  Line line{begin, findControl(begin, stop), false};
  while (line.end < stop && *line.end != '\r' && *line.end != '\n') {
    line = {begin, findControl(line.end + 1, stop), true};
  }
  return line;
}

// Splits a line at its colon; false if no token leads up to one. The value is bad exactly if the
// line has a control byte. Memory may be read up to `readable`, if the line ends in a CR before it.
inline bool splitField(const Line& line, const char* readable, zhttpfield& field) {
  const char* colon = skipToken(line.begin, readable);
  if (colon == line.begin || colon == line.end || *colon != ':') return false;
  field = {{line.begin, size_t(colon - line.begin)}, strView(trimOws({colon + 1, line.end}))};
  return true;
}

// Splits `count` lines that are known to be good, each ending in CRLF.
void splitFields(const char* begin, const char* end, zhttpfield* fields, size_t count);

// Each field as a line, and then the empty line. Checks nothing.
void putFieldBlock(ByteWriter& sink, Fields fields);

}  // namespace zrt::http
