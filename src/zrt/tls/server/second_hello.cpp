// Comparing the ClientHello after a HelloRetryRequest with the first.
#include "zrt/core/vector.h"
#include "zrt/tls/server/offer.h"

namespace zrt::tls {
namespace {

Failed failPeer(cstr message) { return kSelectFlight.failPeer(ZTLS_ERROR_EXTENSION, message); }

// A hello may have thousands, and each is looked for in the other hello.
class SortedExtensions {
 public:
  // Must come before find(), whose binary search relies on the sorting. False means that there was
  // no memory for the list.
  [[nodiscard]] bool read(const ztlsclienthello& hello) {
    for (ztlsextension extension : Extensions(hello.Extensions)) {
      if (!all_.push(extension)) return false;
    }
    std::sort(all_.begin(), all_.end(), byType);
    return true;
  }

  const ztlsextension* begin() const { return all_.begin(); }
  const ztlsextension* end() const { return all_.end(); }

  const ztlsextension* find(ztlsextensiontype type) const {
    const ztlsextension* found = std::lower_bound(begin(), end(), ztlsextension{type}, byType);
    // The search stops at the first type that isn't smaller, which may be a larger one or the end.
    return found != end() && found->Type == type ? found : nullptr;
  }

 private:
  static bool byType(const ztlsextension& left, const ztlsextension& right) {
    return left.Type < right.Type;
  }

  Vector<ztlsextension> all_;
};

// The client gives its tickets new ages and binders, and may drop those that don't suit the cipher.
bool checkPsksKept(zbytesview firstData, zbytesview secondData) {
  ztlspskcursor first, second;
  if (!zrtTlsClientPsks(firstData, &first) || !zrtTlsClientPsks(secondData, &second)) return false;
  // Neither cursor goes back, so the order must be kept as well. After A, B, C a second hello with
  // A, C passes, as B is skipped on the way to C. One with C, A fails: finding C has used up the
  // first list.
  for (ztlspsk kept, earlier; zrtTlsPsksRead(&second, &kept) == ZTLS_ITEM_VALUE;) {
    do {
      if (zrtTlsPsksRead(&first, &earlier) != ZTLS_ITEM_VALUE) {
        return failPeer("TLS second ClientHello changed its PSK identities");
      }
    } while (!sameBytes(earlier.Identity, kept.Identity));
  }
  return true;
}

// Called for each extension of the first hello, to find what the second removed or changed. What
// it added is left to checkAllowed().
bool checkKept(const ztlsextension& earlier, const SortedExtensions& second) {
  const ztlsextension* kept = second.find(earlier.Type);
  switch (earlier.Type) {
    case ZTLS_EXTENSION_PADDING:
    case ZTLS_EXTENSION_EARLY_DATA:
    case ZTLS_EXTENSION_KEY_SHARE:
      return true;
    // A cookie is only ever an echo of one in a HelloRetryRequest, and before the first hello
    // there was none.
    case ZTLS_EXTENSION_COOKIE:
      return failPeer("TLS first ClientHello unexpectedly contains a cookie");
    case ZTLS_EXTENSION_PRE_SHARED_KEY:
      return !kept || checkPsksKept(earlier.Data, kept->Data);
    // The modes may go when the tickets have gone with them. If they stay, they fall under the
    // rule for all others and must be the same byte for byte.
    case ZTLS_EXTENSION_PSK_KEY_EXCHANGE_MODES:
      if (!kept && !second.find(ZTLS_EXTENSION_PRE_SHARED_KEY)) return true;
      [[fallthrough]];
    default:
      if (!kept) return failPeer("TLS second ClientHello removed a stable extension");
      return sameBytes(earlier.Data, kept->Data) ||
             failPeer("TLS second ClientHello changed a stable extension value");
  }
}

// The second read has to report the end of the list. An empty list, two shares, another group or a
// malformed entry all give false.
bool holdsOnly(zbytesview keyShares, uint16 group) {
  ztlskeysharecursor cursor;
  ztlskeyshare share;
  return zrtTlsClientKeyShares(keyShares, &cursor) &&
         zrtTlsKeySharesRead(&cursor, &share) == ZTLS_ITEM_VALUE && share.Group == group &&
         zrtTlsKeySharesRead(&cursor, &share) == ZTLS_ITEM_DONE;
}

bool checkAllowed(const ztlsextension& later, const SortedExtensions& first, uint16 retryGroup) {
  switch (later.Type) {
    case ZTLS_EXTENSION_PADDING:
      return true;
    case ZTLS_EXTENSION_KEY_SHARE:
      return holdsOnly(later.Data, retryGroup) ||
             kSelectFlight.failPeer(ZTLS_ERROR_KEY_EXCHANGE,
                                    "TLS second ClientHello has an invalid retry key share");
    // Early data may not follow a retry, and a cookie is refused here even if the first hello is
    // otherwise the same.
    case ZTLS_EXTENSION_EARLY_DATA:
    case ZTLS_EXTENSION_COOKIE:
      return failPeer("TLS second ClientHello added a forbidden extension");
    default:
      // Being there is enough, since checkKept() has already compared the values.
      return first.find(later.Type) || failPeer("TLS second ClientHello added an extension");
  }
}

}  // namespace

bool checkSecondHello(const ztlsclienthello& first, const ztlsclienthello& second,
                      uint16 retryGroup) {
  // These fields have no exceptions, so they are compared as raw bytes; even a new order of the
  // same suites counts as a change.
  if (!sameBytes(first.Random, second.Random) || !sameBytes(first.SessionId, second.SessionId) ||
      !sameBytes(first.CipherSuites.Data, second.CipherSuites.Data) ||
      !sameBytes(first.CompressionMethods, second.CompressionMethods)) {
    return kSelectFlight.failPeer(ZTLS_ERROR_HANDSHAKE,
                                  "TLS second ClientHello changed a fixed field");
  }
  SortedExtensions earlier, later;
  // It takes both passes: the first can't see an extension that only the second hello has, and the
  // second doesn't notice one that is missing. The chain stops at the first failure, so only that
  // one is reported.
  return earlier.read(first) && later.read(second) &&
         std::all_of(earlier.begin(), earlier.end(),
                     [&](auto& one) { return checkKept(one, later); }) &&
         std::all_of(later.begin(), later.end(),
                     [&](auto& one) { return checkAllowed(one, earlier, retryGroup); });
}

}  // namespace zrt::tls
