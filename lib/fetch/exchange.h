// One blocking HTTP/1.1 request, on a connection of its own.
//
// The libraries that use this differ in a `Dialect`, and in the errors that they make of an
// `Outcome`: each has its own domain and its own words.
#pragma once

#include <optional>
#include <span>

#include "fetch/transport.h"
#include "zrt/core/vector.h"
#include "zrt/http.h"
#include "zrt/text/text.h"

namespace zrt::fetch {

struct Dialect {
  std::string_view userAgent;
  std::string_view accept;
  uint64 maxBody = UINT64_MAX;
  bool ipv6Literals = false;
};

// Its fields go out in this order: Host, User-Agent, Accept, Connection, `fields`, Content-Type,
// Content-Length.
struct Request {
  std::string_view method;
  std::string_view url;
  std::span<const zhttpfield> fields;
  std::string_view contentType;          // Empty for none.
  std::optional<std::string_view> body;  // Without one there is no Content-Length.
  // Either ends the whole exchange, as a time-out.
  zcancel* cancel = nullptr;
  zdeadline deadline = ZRT_DEADLINE_NEVER;
};

struct Response {
  uint16 status = 0;  // Set as soon as the head has come, whatever becomes of the body.
  Vector<char> head;
  Vector<zhttpfield> fields;  // Views of `head`.
  text::StringBuilder body;

  bool successful() const { return status >= 200 && status <= 299; }
  // The value of the first field of that name. Its data is null if there is none.
  std::string_view field(std::string_view name) const;
};

enum class Outcome {
  kOk,
  kLocalFailure,  // No memory, or a request that can't be written: the current error says which.
  kBadUrl,
  kConnectFailed,  // The current error says why.
  kConnectTimeout,
  kSendFailed,
  kNoResponse,  // The connection ended before the first byte.
  kHeadInvalid,
  kHeadTimeout,
  kHeadTruncated,
  kBodyPlanFailed,
  kBodyInvalid,  // Also one that is too large.
  kBodyTimeout,
  kBodyTruncated
};

// Never on a worker of the transport's engine.
[[nodiscard]] Outcome exchange(const Transport& transport, const Dialect& dialect,
                               const Request& request, Response& response);

}  // namespace zrt::fetch
