// What a queue of datagrams holds, against a limit on their number and one on their bytes.
#pragma once

#include "zrt/net/budget.h"

namespace zrt::net {

// The threads that charge a load take turns, so a datagram that fits still does when it is charged.
class Load {
 public:
  Load(size_t packetLimit, size_t byteLimit) : packetLimit_(packetLimit), byteLimit_(byteLimit) {}

  const Budget& packets() const { return packets_; }
  const Budget& bytes() const { return bytes_; }

  bool fits(size_t size) const {
    return packets_.fits(1, packetLimit_) && bytes_.fits(size, byteLimit_);
  }
  bool fitsAlone(size_t size) const { return packetLimit_ != 0 && size <= byteLimit_; }

  void charge(size_t size) {
    packets_.charge(1);
    bytes_.charge(size);
  }
  void refund(size_t size) {
    bytes_.refund(size);
    packets_.refund(1);
  }

 private:
  const size_t packetLimit_, byteLimit_;
  Budget packets_, bytes_;
};

}  // namespace zrt::net
