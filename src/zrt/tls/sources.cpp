/*
 * Gets the time, random bytes and key pairs from the library's own functions by default. Sessions
 * can share the one instance from system(), and a subclass can override each source.
 */
#include "zrt/tls/sources.h"

#include "zrt/random.h"

namespace zrt::tls {

Sources& Sources::system() {
  static struct System final : Sources {
  } sources;
  return sources;
}

ztime Sources::now() { return zrtNow(); }

bool Sources::random(std::span<uint8> output) {
  return zrtSecureRandom(output.data(), output.size());
}

bool Sources::keyPair(const ztlsgroupinfo& group, bytes privateKey, bytes publicKey) {
  return zrtTlsKeyShareGenerate(group.Group, privateKey, group.PrivateSize, publicKey,
                                group.PublicSize);
}

}  // namespace zrt::tls
