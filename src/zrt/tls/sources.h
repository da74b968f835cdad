// All that a session takes from the world besides the bytes that it is fed. Tests put their own in
// its place, and a handshake then repeats to the last bit, unless its signature has a salt.
#pragma once

#include <span>

#include "zrt/time.h"
#include "zrt/tls.h"

namespace zrt::tls {

class Sources {
 public:
  static Sources& system();

  virtual ztime now();
  [[nodiscard]] virtual bool random(std::span<uint8> output);
  // Writes keys of the group's sizes.
  [[nodiscard]] virtual bool keyPair(const ztlsgroupinfo& group, bytes privateKey, bytes publicKey);

 protected:
  ~Sources() = default;
};

}  // namespace zrt::tls
