// Frames must mean the same in one piece and cut anywhere, and an accepted header must be written
// back as it was. The first bytes choose the role, compression, the limits and the step.
#include "zrt/websocket/websocket_testing.h"

using namespace zrt;
using namespace zrt::test;

namespace {

void checkHead(zbytesview input) {
  zwsframeconfig anything = {ZWS_FRAME_PAYLOAD_MAX, 0xFFFF, websocket::kRsvFlags};
  zwsframe frame;
  if (zrtWsFrameParse(input, &frame, &anything, nullptr) != ZWS_FRAME_READY) return;
  uint8 head[ZWS_FRAME_HEAD_MAX];
  size_t size;
  if (!zrtWsFrameWrite(&frame, &anything, head, sizeof head, &size) || size != frame.HeadSize ||
      memcmp(head, input.Data, size) != 0) {
    panic("a header changed on its way");
  }
}

// A compressed message may be both too large and bad text, and the cut decides which shows first.
std::string blurred(std::string log, bool compressed) {
  if (compressed && log.ends_with("1009")) log.back() = '7';
  return log;
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8* data, size_t size) {
  if (size < 2) return 0;
  IsolateError isolated;
  bool compressed = data[0] & 2;
  zwsstreamconfig config = streamConfig(zwsrole(data[0] & 1), compressed);
  config.MessageLimit = data[0] & 4 ? 20 : 5000;
  config.Inflater.NoContextTakeover = data[0] & 8;
  config.Inflater.Retain = data[0] & 16;
  config.Inflater.WindowBits = 8 + (data[0] >> 5);
  std::string_view input = asText(zbytesview{data + 2, size - 2});
  size_t step = 1 + data[1];
  if (blurred(Transcript::of(config, input, SIZE_MAX), compressed) !=
      blurred(Transcript::of(config, input, step, step), compressed)) {
    panic("the cut made a difference");
  }
  checkHead(bytesView(input));
  return 0;
}
