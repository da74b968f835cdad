// The receiving half of a connection, without the network: bytes in, messages and control frames
// out. It takes every byte that it is offered, and keeps no more than a header and a control
// payload.
#pragma once

#include "zrt/websocket/frame.h"
#include "zrt/websocket/message.h"

namespace zrt::websocket {

class Receiver {
 public:
  class Listener {
   public:
    virtual void onMessageBegin(const zwsmessageinfo& info) = 0;
    virtual void onMessageData(ByteSpan chunk) = 0;
    virtual void onMessageEnd() = 0;
    // The payload of a Close stays where it is, with a zero behind it. False, with an error, says
    // that the answer could not be sent.
    virtual bool onControl(zwsopcode opcode, ByteSpan payload) = 0;

   protected:
    ~Listener() = default;
  };

  enum Progress { kMoved, kHungry, kFailed };

  // `config` is valid, and its directions of compression have been applied.
  Receiver(const zwsstreamconfig& config, Listener& listener);
  [[nodiscard]] bool enableInflater(const zwsinflaterconfig& config);

  // Deals with one header, one chunk or one frame's end, so that the caller can stop between any
  // two. kFailed sets the current error and closeCode(), and is the last step.
  [[nodiscard]] Progress step(ByteSpan& input);
  uint16 closeCode() const { return closeCode_; }
  // Whether it failed at the peer's last frame.
  bool failedAtClose() const { return (head_[0] & 0xF) == ZWS_OPCODE_CLOSE; }

 private:
  Progress takeHead(ByteSpan& input);
  bool beginFrame();
  bool takePayload(ByteSpan& input);
  bool accept(ByteSpan decoded);
  bool endFrame();

  static bool acceptInflated(zbytesview decoded, ptr self);
  bool inflates() const { return inflater_ && !isControl(frame_.Opcode); }
  Failed failRules(const MessageSteps& steps, cstr operation, cstr message);
  Failed failInflater(cstr operation, cstr message);

  Listener& listener_;
  const zwsframeconfig rules_;
  zwsmessagestate message_;
  Handle<zwsinflater, zrtWsInflaterDestroy> inflater_;
  zwsframe frame_ = {};
  uint64 taken_ = 0;  // Of the frame's payload.
  uint16 closeCode_ = 0;
  uint8 headSize_ = 0;
  uint8 head_[ZWS_FRAME_HEAD_MAX];  // A header that came in pieces.
  uint8 control_[kLargestControlPayload + 1];
};

}  // namespace zrt::websocket
