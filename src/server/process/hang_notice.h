// Says on the console which script holds up a worker. Its client only sees that no page comes.
#pragma once

#include "zrt/net_engine.h"

namespace cvn {

class HangNotice {
 public:
  // To be called every few seconds. Names each call once, some seconds after it has begun.
  void nameNewHangs(znetengine* engine);

 private:
  uint64 lastLook_ = 0;
};

}  // namespace cvn
