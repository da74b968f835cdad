// One HTTP request, from its head's arrival to its answer.
#pragma once

#include "server/protocol/verdict.h"
#include "zrt/core/vector.h"
#include "zrt/net_buffer.h"

namespace cvn {

class HttpRequest {
 public:
  static constexpr size_t kMaxFields = 48, kMaxTrailers = 8;

  // Parses the head at the front of the input and keeps a copy, so that it can be consumed.
  Verdict readHead(znetbuf& input, const zhttp1limits& limits);
  Verdict planBody(uint64 maxBody);
  // Whether the input, which starts after the head, holds a whole and sound body. Consumes nothing.
  Verdict checkBody(const znetbuf& input);
  // Its length on the wire, once it is whole.
  uint64 bodyBytes() const {
    return checked_.Mode == ZHTTP1_BODY_CHUNKED ? checked_.WireBytes : length_;
  }

  zhttp1head head;
  zhttptarget target;
  zhttp1body body;  // The script's to read with.
  uint32 host;

 private:
  Verdict checkChunks(const znetbuf& input);

  zhttp1body checked_;  // A second reader, which runs ahead through the chunks.
  uint64 length_;
  zrt::Vector<char> text_;
  zhttpfield fields_[kMaxFields], trailers_[kMaxTrailers];
};

}  // namespace cvn
