// A processor must find the same first frame as the decoder, however its input is cut, and a frame
// that is accepted must encode to the same bytes. The first byte chooses the step.
#include <vector>

#include "testing/fuzz.h"
#include "ztp2.h"

namespace {

using zrt::test::require;

// The parameters are read one by one into a new packet, which is encoded into a buffer of exactly
// the frame's size. A frame that spells the same message in another way would come out different
// and fail here.
void checkFrame(ztp2_span frame) {
  ztp2_message message;
  require(ztp2_decode(frame.data, frame.size, nullptr, &message) == ZTP2_OK);
  std::vector<ztp2_param> params(message.param_count);
  ztp2_iter iter = ztp2_params(&message);
  for (ztp2_param& param : params) require(ztp2_param_next(&iter, &param));
  ztp2_packet packet = {message.id,      message.status, message.type,  message.flags,
                        message.command, message.body,   params.data(), params.size()};
  std::vector<char> again(frame.size);
  size_t size;
  require(ztp2_encode(&packet, nullptr, again.data(), again.size(), &size) == ZTP2_OK);
  require(size == frame.size && memcmp(again.data(), frame.data, size) == 0);
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  if (size == 0) return 0;
  // Steps run from 1 to 256 bytes. The byte itself is dropped, so the decoder and the processor
  // see the same rest.
  size_t step = 1 + *data++, frames = 0;
  ztp2_message message;
  bool isOneFrame = ztp2_decode(data, --size, nullptr, &message) == ZTP2_OK;

  ztp2_config config;
  ztp2_config_init(&config);
  config.retain_buffer = 64;
  ztp2_processor* processor;
  require(ztp2_create(&config, &processor) == ZTP2_OK);
  // `start` is where the current frame began. At a step of 10, a first frame of 25 bytes ends with
  // at = 20 and taken = 5, and 20 + 5 - 0 is its size.
  for (size_t at = 0, start = 0, taken; at < size; at += taken) {
    ztp2_result result =
        ztp2_feed(processor, data + at, std::min(step, size - at), &taken, &message);
    if (result < 0) break;
    if (result != ZTP2_MESSAGE) continue;
    require(message.packet.size == at + taken - start);
    require(memcmp(message.packet.data, data + start, message.packet.size) == 0);
    checkFrame(message.packet);
    start = at + taken;
    frames++;
  }
  // The count is needed because a stream of no frames or of two may also finish well, while the
  // decoder wants exactly one.
  require(isOneFrame == (ztp2_finish(processor) == ZTP2_OK && frames == 1));
  ztp2_destroy(processor);
  return 0;
}
