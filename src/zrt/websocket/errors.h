// The error domains of this folder, and how its writers end.
#pragma once

#include "zrt/core/arguments.h"
#include "zrt/websocket_stream.h"

namespace zrt::websocket {

inline constexpr ErrorDomain kFrameErrors{"zrt.websocket.frame"};
inline constexpr ErrorDomain kCloseErrors{"zrt.websocket.close"};
inline constexpr ErrorDomain kMessageErrors{"zrt.websocket.message"};
inline constexpr ErrorDomain kHandshakeErrors{"zrt.websocket.handshake"};
inline constexpr ErrorDomain kDeflateErrors{"zrt.websocket.deflate"};
inline constexpr ErrorDomain kStreamErrors{"zrt.websocket.stream"};

// One exported function, whose errors have several codes.
struct Operation {
  ErrorDomain domain;
  cstr name;

  // In every domain here, the code 1 stands for a bad argument.
  Failed refuse(cstr message) const { return domain.fail(ZERR_ARGUMENT, 1, name, message); }
  Failed fail(zerrkind kind, int32 code, cstr message) const {
    return domain.fail(kind, code, name, message);
  }
  Failed failPeer(int32 code, cstr message) const { return fail(ZERR_PROTOCOL, code, message); }
  bool require(bool holds, int32 code, cstr message) const {
    return holds || failPeer(code, message);
  }
  // The current error becomes the cause, and lends its kind.
  Failed wrap(int32 code, cstr message) const {
    return domain.failWithCause(ZERR_PROTOCOL, code, name, message);
  }

  // The whole of an Init function.
  template <class Record>
  void init(Record* record, const std::type_identity_t<Record>& value, cstr refusal) const {
    areUsable({record}) ? storeUnaligned(record, value) : void(refuse(refusal));
  }

  // Stores the size of a writer's result, and the result if there is an output.
  bool deliver(ByteSpan result, void* output, size_t capacity, size_t* size, int32 shortCode,
               cstr shortMessage) const {
    storeUnaligned(size, result.size());
    if (!output) return true;
    if (capacity < result.size()) return fail(ZERR_RANGE, shortCode, shortMessage);
    ByteWriter(output, capacity).put(result);
    return true;
  }
};

constexpr bool isRole(zwsrole role) { return role == ZWS_ROLE_CLIENT || role == ZWS_ROLE_SERVER; }

}  // namespace zrt::websocket
