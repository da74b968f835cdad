// Ephemeral Diffie-Hellman on the curve that a group's number names.
#include "zrt/core/region.h"
#include "zrt/core/view.h"
#include "zrt/crypto_curve.h"
#include "zrt/tls/error.h"
#include "zrt/tls_negotiate.h"

namespace zrt::tls {
namespace {

// The functions take no sizes, so buffers must already have the sizes that the group's info gives.
// The private key comes first in both.
struct Curve {
  uint16 group;
  bool (*generate)(void* privateKey, void* publicKey);
  bool (*agree)(const void* privateKey, const void* peerKey, void* shared);
};

constexpr Curve kCurves[] = {
    {ZTLS_GROUP_X25519, zrtX25519KeyPair, zrtX25519Shared},
    {ZTLS_GROUP_X448, zrtX448KeyPair, zrtX448Shared},
    {ZTLS_GROUP_SECP256R1, zrtP256KeyPair, zrtP256Shared},
    {ZTLS_GROUP_SECP384R1, zrtP384KeyPair, zrtP384Shared},
};

// The search result is used without a test for the end. Each group that `zrtTlsGroupInfo` knows
// must therefore have a row in the table above.
const Curve& curveOf(const ztlsgroupinfo& info) {
  return *std::ranges::find(kCurves, info.Group, &Curve::group);
}

constexpr cstr kUnsupported = "TLS named group is unsupported";

}  // namespace
}  // namespace zrt::tls

using namespace zrt;
using namespace zrt::tls;

bool zrtTlsKeyShareGenerate(uint16 group, void* privateKey, size_t privateCapacity, void* publicKey,
                            size_t publicCapacity) {
  constexpr Call kCall{kErrors, ZTLS_ERROR_KEY_EXCHANGE, "tls-key-share-generate"};
  const ztlsgroupinfo* info = zrtTlsGroupInfo(group);
  if (!info) return kCall.fail(ZERR_UNSUPPORTED, kUnsupported);
  if (!privateKey || !publicKey) return kCall.refuse("TLS key-share output is invalid");
  // Larger buffers are accepted, but what gets written is the group's own size. The caller must
  // take the lengths from the group's info and not from its capacities.
  if (privateCapacity < info->PrivateSize || publicCapacity < info->PublicSize) {
    return kCall.fail(ZERR_RANGE, "TLS key-share output capacity is too small");
  }
  // Overlap is judged by the bytes in use and not by the capacities, so two keys may lie next to
  // each other in one buffer.
  Region secret(privateKey, info->PrivateSize), shown(publicKey, info->PublicSize);
  if (!secret.valid() || !shown.valid() || secret.overlaps(shown)) {
    return kCall.refuse("TLS private and public key outputs overlap");
  }
  return curveOf(*info).generate(privateKey, publicKey) ||
         kCall.wrapAs(ZERR_PROTOCOL, ZTLS_ERROR_KEY_EXCHANGE, "TLS key-share generation failed");
}

bool zrtTlsKeyShareDerive(uint16 group, zbytesview privateKey, zbytesview peerKey, void* shared,
                          size_t capacity) {
  constexpr Call kCall{kErrors, ZTLS_ERROR_KEY_EXCHANGE, "tls-key-share-derive"};
  const ztlsgroupinfo* info = zrtTlsGroupInfo(group);
  if (!info) return kCall.fail(ZERR_UNSUPPORTED, kUnsupported);
  // Unlike the capacities for generation, the sizes of the keys must match exactly here. The
  // caller's own arguments are checked first, so that a wrong size in the next check can be put
  // down to the peer.
  if (!isValid(privateKey) || privateKey.Size != info->PrivateSize || !shared) {
    return kCall.refuse("TLS private key or shared-secret output is invalid");
  }
  if (!isValid(peerKey) || peerKey.Size != info->PublicSize) {
    return kCall.failPeer("peer TLS key share has the wrong size");
  }
  if (capacity < info->SharedSize) {
    return kCall.fail(ZERR_RANGE, "TLS shared-secret output capacity is too small");
  }
  // The right size does not make the peer's key usable, so `agree` may still refuse it.
  return curveOf(*info).agree(privateKey.Data, peerKey.Data, shared) ||
         kCall.wrapAs(ZERR_PROTOCOL, ZTLS_ERROR_KEY_EXCHANGE, "TLS key-share derivation failed");
}
