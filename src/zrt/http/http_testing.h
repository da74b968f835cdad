// What the HTTP tests, fuzzers and probes share.
#pragma once

#include <string>
#include <vector>

#include "zrt/core/view.h"
#include "zrt/http1.h"

namespace zrt::test {

constexpr zstrview operator""_v(const char* text, size_t size) { return {text, size}; }

inline std::string copyOf(zstrview view) { return std::string(asText(view)); }

inline std::string describe(const zhttpfield* fields, size_t count) {
  std::string text;
  for (size_t i = 0; i < count; ++i) {
    text += "[" + copyOf(fields[i].Name) + "=" + copyOf(fields[i].Value) + "]";
  }
  return text;
}

inline std::string errorAt(zhttp1error code, uint64 offset, uint64 line) {
  return "error " + std::to_string(code) + " at " + std::to_string(offset) + ":" +
         std::to_string(line);
}

inline std::string describe(const zhttp1errorinfo& info) {
  return errorAt(info.Code, info.Offset, info.Line);
}

// Reads a body that arrives `step` bytes at a time and then ends. The result is the data, then
// the trailers and "+" with the bytes left over, or the error.
inline std::string readBody(zhttp1bodyplan plan, std::string_view wire, size_t step,
                            const zhttp1bodylimits* limits = nullptr) {
  zhttp1body body;
  std::vector<zhttpfield> trailers;
  if (!zrtHttp1BodyInit(&body, &plan, nullptr, 0, limits)) return "refused";
  std::string text;
  for (size_t arrived = 0;;) {
    std::string_view input = wire.substr(body.WireBytes, arrived - body.WireBytes);
    size_t consumed;
    zbytesview data;
    zhttp1errorinfo info;
    switch (zrtHttp1BodyRead(&body, bytesView(input), arrived == wire.size(), &consumed, &data,
                             &info)) {
      case ZHTTP1_BODY_MORE:
        arrived += std::min(step, wire.size() - arrived);
        break;
      case ZHTTP1_BODY_DATA:
        text += asText(data);
        break;
      case ZHTTP1_BODY_FIELDS:
        trailers.resize(body.TrailerCount);
        zrtHttp1BodyTrailers(&body, trailers.data(), trailers.size());
        break;
      case ZHTTP1_BODY_DONE:
        return text + describe(body.Trailers, body.TrailerCount) + "+" +
               std::to_string(wire.size() - body.WireBytes);
      case ZHTTP1_BODY_ERROR:
        return text + describe(info);
    }
  }
}

}  // namespace zrt::test
