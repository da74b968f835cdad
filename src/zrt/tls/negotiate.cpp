// Choosing from a peer's offer. Our order of preference always decides, never the peer's.
#include "zrt/tls/message/messages.h"
#include "zrt/tls/policy.h"
#include "zrt/tls_negotiate.h"

namespace zrt::tls {
namespace {

// One call of a Select function.
template <class Id>
struct Selection {
  // Names the exported function in errors, including those found by the helpers.
  Call call;
  const ztlsids* offered;
  const Id* preferred;
  size_t count;
  // Whether an identifier listed twice by the peer is an error. The cipher and signature functions
  // tolerate it.
  Repeats repeats = Repeats::kRefused;

  // Failed converts to false where a bool is returned, and as() turns it into an item result.
  Failed fail(zerrkind kind, cstr message) const {
    return call.fail(kind, ZTLS_ERROR_NEGOTIATION, message);
  }
  ztlsitemresult refuse(cstr message) const {
    return fail(ZERR_ARGUMENT, message).as(ZTLS_ITEM_ERROR);
  }

  std::span<const Id> preferences() const { return {preferred, count}; }

  // Must pass before first() is called, since preferences() trusts the pointer and count. It
  // dereferences `offered`, so the caller has to rule out null beforehand. Our own list is checked
  // first, and its faults count as negotiation errors, those of the peer's list as extension
  // errors.
  bool checkLists(bool (*supported)(Id) = nullptr, cstr unsupported = nullptr) const {
    if (!isArray(preferred, count)) return fail(ZERR_ARGUMENT, "TLS preference list is invalid");
    for (const Id& id : preferences()) {
      if (isRepeat(preferred, id)) {
        return fail(ZERR_VALUE, "TLS preference list contains a duplicate");
      }
    }
    if (supported && !std::ranges::all_of(preferences(), supported)) {
      return fail(ZERR_VALUE, unsupported);
    }
    return checkIds({call, ZTLS_ERROR_EXTENSION}, *offered, repeats);
  }

  // The loop runs over our list, which is what makes our order decide: with a preference of A, B
  // and an offer of B, A the result is A. A preference that does not suit is passed over, not
  // refused.
  std::optional<Id> first(auto suits) const {
    for (Id id : preferences()) {
      if (suits(id) && offers(*offered, id)) return id;
    }
    return std::nullopt;
  }
  std::optional<Id> first() const {
    return first([](Id) { return true; });
  }
};

// Whether the shares appear in the same order as the groups, with gaps allowed. For groups 29, 23,
// 24 the shares 29, 24 pass. Shares 24, 29 fail, because finding 24 uses up the list. A repeated
// share fails too, as `next` has already moved past its group. No shares at all pass.
bool followsOrder(const KeyShares& shares, ztlsids groups) {
  size_t next = 0;
  for (const ztlskeyshare& share : shares) {
    do {
      if (next == countOf(groups)) return false;
    } while (idAt(groups, next++) != share.Group);
  }
  return true;
}

}  // namespace
}  // namespace zrt::tls

using namespace zrt;
using namespace zrt::tls;

ztlsitemresult zrtTlsIdsSelect(const ztlsids* offered, const uint16* preferred, size_t count,
                               uint16* selected) {
  Selection<uint16> ids{{kErrors, "select-tls-id"}, offered, preferred, count};
  if (!offered || !selected) return ids.refuse("TLS offered identifiers or output is invalid");
  return ids.checkLists() ? publishFound(ids.first(), selected) : ZTLS_ITEM_ERROR;
}

ztlsitemresult zrtTlsVersionSelect(const ztlsids* offered, const ztlsversion* preferred,
                                   size_t count, ztlsversion* selected) {
  Selection<ztlsversion> versions{{kErrors, "select-tls-version"}, offered, preferred, count};
  if (!offered || !selected) return versions.refuse("TLS offered versions or output is invalid");
  // checkLists takes a plain function pointer, to which a lambda without captures converts.
  auto known = [](ztlsversion version) { return isVersion(version); };
  if (!versions.checkLists(known, "TLS version preference is unsupported")) return ZTLS_ITEM_ERROR;
  return publishFound(versions.first(), selected);
}

ztlsitemresult zrtTlsClientVersionSelect(const ztlsclienthello* hello, const ztlsversion* preferred,
                                         size_t count, ztlsversion* selected) {
  // Used only to report errors. The lists stay empty because zrtTlsVersionSelect builds its own
  // selection.
  Selection<ztlsversion> call{{kErrors, "select-client-version"}};
  if (!hello || !selected) return call.refuse("TLS ClientHello or version output is invalid");
  // TLS 1.3 clients send this value as well and put their real offer in supported_versions.
  if (hello->LegacyVersion != ZTLS_VERSION_12) {
    return call.fail(ZERR_VALUE, "TLS ClientHello legacy version is invalid").as(ZTLS_ITEM_ERROR);
  }
  if (!zrtTlsExtensionsValidate(hello->Extensions)) return ZTLS_ITEM_ERROR;
  uint8 legacy[2];
  // Stored as on the wire, the legacy version reads as an offer with a single entry. Without the
  // extension, TLS 1.2 is thus all that the client offers.
  storeBig(legacy, hello->LegacyVersion);
  ztlsids offered{bytesView(legacy)};
  auto extension = Extensions(hello->Extensions).find(ZTLS_EXTENSION_SUPPORTED_VERSIONS);
  // If the extension is there, its list replaces the legacy entry altogether.
  if (extension && !zrtTlsClientVersions(extension->Data, &offered)) return ZTLS_ITEM_ERROR;
  return zrtTlsVersionSelect(&offered, preferred, count, selected);
}

ztlsitemresult zrtTlsCipherSelect(ztlsversion version, const ztlsids* offered,
                                  ztlsidentitytype identity, const ztlscipher* preferred,
                                  size_t count, ztlscipher* selected) {
  Selection<ztlscipher> suites{
      {kErrors, "select-tls-cipher"}, offered, preferred, count, Repeats::kIgnored};
  if (!offered || !selected || !isVersion(version) || !isIdentityType(identity)) {
    return suites.refuse("TLS cipher selection input or output is invalid");
  }
  // An unknown cipher anywhere in our list fails the call, even if an earlier one would have
  // matched. One that is known but unfit for the version or identity is merely skipped by `suits`.
  auto known = [](ztlscipher cipher) { return findCipher(cipher) != nullptr; };
  if (!suites.checkLists(known, "TLS cipher preference is unsupported")) return ZTLS_ITEM_ERROR;
  auto suits = [&](ztlscipher cipher) { return zrtTlsCipherCompatible(version, cipher, identity); };
  return publishFound(suites.first(suits), selected);
}

ztlsitemresult zrtTlsSignatureSelect(ztlsversion version, const ztlsids* offered,
                                     ztlsidentitytype identity, const ztlssignature* preferred,
                                     size_t count, ztlssignature* selected) {
  Selection<ztlssignature> schemes{
      {kErrors, "select-tls-signature"}, offered, preferred, count, Repeats::kIgnored};
  if (!offered || !selected || !isVersion(version) || !isIdentityType(identity)) {
    return schemes.refuse("TLS signature selection input or output is invalid");
  }
  auto known = [](ztlssignature scheme) { return findSignature(scheme) != nullptr; };
  if (!schemes.checkLists(known, "TLS signature preference is unsupported")) return ZTLS_ITEM_ERROR;
  auto suits = [&](ztlssignature scheme) {
    return zrtTlsSignatureCompatible(version, scheme, identity);
  };
  return publishFound(schemes.first(suits), selected);
}

ztlsitemresult zrtTlsKeyShareSelect(const ztlsids* offered, zbytesview shareData,
                                    const uint16* preferred, size_t count,
                                    ztlskeysharepolicy policy, ztlskeyshareselection* selection) {
  Selection<uint16> groups{{kErrors, "select-key-share"}, offered, preferred, count};
  if (!offered || !selection || uint32(policy) > ZTLS_KEY_SHARE_PREFER_READY) {
    return groups.refuse("TLS key-share selection input or output is invalid");
  }
  // Stays empty if the client sent no shares, so that any group chosen calls for a retry.
  ztlskeysharecursor list{};
  if (!groups.checkLists() || (shareData.Size && !zrtTlsClientKeyShares(shareData, &list))) {
    return ZTLS_ITEM_ERROR;
  }
  KeyShares shares(list.Data);
  if (!followsOrder(shares, *offered)) {
    groups.fail(ZERR_PROTOCOL, "TLS key shares are not an ordered subset of supported groups");
    return ZTLS_ITEM_ERROR;
  }

  std::optional<uint16> group;
  // Looks first for a group whose share is already here, which saves a round trip. If we prefer X
  // to Y and the client offers both but has a share only for Y, this policy picks Y. Otherwise X
  // is picked and Retry is set.
  if (policy == ZTLS_KEY_SHARE_PREFER_READY) {
    group = groups.first([&](uint16 id) { return shares.find(id).has_value(); });
  }
  // Reached without a group under the other policy, or when no share was usable. Only the lack of
  // any common group ends in DONE.
  if (!group && !(group = groups.first())) return ZTLS_ITEM_DONE;
  // If there is none, the selection carries just the group, for the retry to name.
  auto share = shares.find(*group);
  *selection = {.Share = share.value_or(ztlskeyshare{*group}), .Retry = !share};
  return ZTLS_ITEM_VALUE;
}

ztlsitemresult zrtTlsProtocolSelect(zbytesview offered, zbytesview preferred, zbytesview* output) {
  constexpr Call kSelect{kErrors, "select-protocol"};
  if (!output) {
    return kSelect.refuse("TLS ALPN selection output is invalid").as(ZTLS_ITEM_ERROR);
  }
  ztlsprotocolcursor theirs, ours;
  if (!zrtTlsProtocols(offered, &theirs) || !zrtTlsProtocols(preferred, &ours)) {
    return ZTLS_ITEM_ERROR;
  }
  // Walks our list, so the output is a view into `preferred` and does not depend on the peer's
  // buffer.
  for (zbytesview protocol : Protocols(ours.Data)) {
    if (zrtTlsProtocolFind(offered, protocol) == ZTLS_ITEM_DONE) continue;
    *output = protocol;
    return ZTLS_ITEM_VALUE;
  }
  // No common protocol is not an error here; the caller decides what follows from it.
  return ZTLS_ITEM_DONE;
}
