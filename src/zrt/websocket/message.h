// The rules that span frames, as steps on a state whose calls come in turn.
#pragma once

#include "zrt/websocket/errors.h"

namespace zrt::websocket {

inline constexpr Call kBeginFrame{kMessageErrors, "frame-begin"};
inline constexpr Call kAddPayload{kMessageErrors, "payload"};
inline constexpr Call kEndFrame{kMessageErrors, "frame-end"};

// `config` is valid.
zwsmessagestate initialMessageState(const zwsmessageconfig& config);

// A step that fails sets the current error and `fault`, and leaves the state half changed.
class MessageSteps {
 public:
  explicit MessageSteps(zwsmessagestate& state) : state_(state) {}

  [[nodiscard]] bool beginFrame(const zwsframe& frame, zwsmessageinfo& info);
  [[nodiscard]] bool addPayload(ByteSpan chunk);
  [[nodiscard]] bool endFrame();

  zwsmessageerrorinfo fault = {.Offset = ZRT_NPOS};

 private:
  bool admitFrame(const zwsframe& frame);
  bool addToClose(ByteSpan chunk);
  bool addToMessage(ByteSpan chunk);
  bool endClose();
  bool endMessage();
  bool checkRoom(uint64 size);
  bool validatesText() const;
  uint32 rsvInEffect() const;

  Failed fail(zerrkind kind, const zwsmessageerrorinfo& info, cstr message);
  Failed failPeer(zwsmessageerror code, size_t offset, cstr message);
  Failed failUtf8(size_t offset, cstr message);

  zwsmessagestate& state_;
  cstr operation_ = nullptr;
};

}  // namespace zrt::websocket
