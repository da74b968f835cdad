// Queueing the responses that the server makes itself.
//
// Head and body leave in one system call where the body is small. A large one is queued whole as a
// range of its file, which takes no memory however slow the client is.
#pragma once

#include "server/listener/transport.h"
#include "zrt/file/root.h"
#include "zrt/http1.h"

namespace cvn {

// By the extension of a file's name.
std::string_view contentTypeOf(std::string_view path);

// Up to here a copy is cheaper than a second system call.
inline constexpr size_t kInlineLimit = 16 << 10;

inline constexpr std::string_view kHtml = "text/html; charset=utf-8";

struct Response {
  Transport& transport;
  const zhttp1head& request;  // Empty if it could not be parsed.
  uint16 status;
  std::string_view contentType;
  std::string_view extraFields;  // Whole lines.

  // Each closes the transport if the response can't be queued whole.
  void sendCopy(std::string_view body) const;
  void sendLasting(zbytesview body) const;  // Memory that outlives the transport.
  // Takes the descriptor only of a large file.
  void sendFile(zrt::file::ServedFile& file) const;

 private:
  template <class Fill>
  bool sendHead(uint64 length, size_t inlineSize, Fill fill) const;
  bool wantsBody() const { return request.MethodCode != ZHTTP_METHOD_HEAD; }
};

}  // namespace cvn
