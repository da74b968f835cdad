// Frames made by hand, and a receiver that writes down what it hears.
#pragma once

#include <string>

#include "zrt/websocket/receiver.h"

namespace zrt::test {

// The first byte of a frame is these and an opcode.
constexpr uint8 kFin = 0x80, kRsv1 = 0x40, kRsv2 = 0x20, kRsv3 = 0x10;
constexpr uint8 kMore = 0, kText = 1, kBinary = 2, kClose = 8, kPing = 9, kPong = 10;

inline std::string bigEndian(uint64 number, int size) {
  std::string bytes;
  while (size--) bytes += char(number >> 8 * size);
  return bytes;
}

// As a server sends it.
inline std::string frame(int first, std::string_view payload, uint8 maskBit = 0) {
  size_t size = payload.size();
  std::string length = size < 126     ? bigEndian(size, 1)
                       : size < 65536 ? '\x7e' + bigEndian(size, 2)
                                      : '\x7f' + bigEndian(size, 8);
  length[0] |= maskBit;
  return char(first) + length + std::string(payload);
}

// As a client sends it.
inline std::string masked(int first, std::string payload) {
  const std::string key = "\x37\xfa\x21\x3d";
  for (size_t i = 0; i < payload.size(); i++) payload[i] ^= key[i % 4];
  std::string whole = frame(first, payload, 0x80);
  return whole.insert(whole.size() - payload.size(), key);
}

inline zwsstreamconfig streamConfig(zwsrole role = ZWS_ROLE_SERVER, bool deflate = false) {
  zwsstreamconfig config;
  zrtWsStreamConfigInit(&config);
  config.Role = role;
  config.DeflateEnabled = deflate;
  return config;
}

// Whole messages and control frames as "1:text 9:ping ", and at last the close code of a failure.
class Transcript final : websocket::Receiver::Listener {
 public:
  // The input comes `first` bytes at first, and then `step` bytes at a time.
  static std::string of(const zwsstreamconfig& config, std::string_view input, size_t first,
                        size_t step = SIZE_MAX) {
    IsolateError isolated;
    Transcript self;
    websocket::Receiver receiver(config, self);
    if (config.DeflateEnabled && !receiver.enableInflater(config.Inflater)) return "no memory";
    for (size_t size = first; !input.empty(); size = step) {
      std::string copy(input.substr(0, size));
      input.remove_prefix(copy.size());
      ByteSpan piece = asSpan(bytesView(copy));
      for (auto progress = receiver.kMoved; progress != receiver.kHungry;) {
        progress = receiver.step(piece);
        if (progress == receiver.kFailed) return self.log_ + std::to_string(receiver.closeCode());
      }
    }
    return self.log_;
  }

 private:
  void onMessageBegin(const zwsmessageinfo& info) override {
    message_ = std::to_string(info.Opcode) + ":";
  }
  void onMessageData(ByteSpan chunk) override { message_.append(chunk.begin(), chunk.end()); }
  void onMessageEnd() override { log_ += message_ + " "; }
  bool onControl(zwsopcode opcode, ByteSpan payload) override {
    log_ += std::to_string(opcode) + ":" + std::string(payload.begin(), payload.end()) + " ";
    return true;
  }

  std::string log_, message_;
};

}  // namespace zrt::test
