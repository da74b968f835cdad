// The extensions of resumption: psk_key_exchange_modes and pre_shared_key. A client's offer is two
// lists of equal length, the identities and then their binders (RFC 8446, 4.2.11).
#include "zrt/tls/message/vector_writer.h"

namespace zrt::tls {
namespace {

// Reads and writes the client's PSK modes, its offer of identities and binders, and the server's
// choice. An offer is parsed by framing both vectors, checking their items and comparing the
// counts; the resulting cursor then moves through both lists in step, one pair a call. Pairing
// rests on position alone, so the binders are written in the order of the identities. The exported
// writer checks sizes and overlap before append runs writeClientPsks, which tests nothing.
constexpr size_t kIdentityFrameSize = 6;  // Its length and its age.
constexpr size_t kMinBinderSize = 32;
// 6 + 1 + 1 + 32 = 40 bytes: a one-byte identity with its frame, and the shortest binder with its
// length byte.
constexpr size_t kMinPskSize = kIdentityFrameSize + 1 + 1 + kMinBinderSize;
constexpr cstr kRepeatedMode = "TLS PSK mode appears more than once";
// Both grammars share this, so a bad item found by List::check is reported as a failure of
// parse-client-psks.
constexpr Syntax kParseOffer{{kErrors, "parse-client-psks"}, ZTLS_ERROR_EXTENSION};

struct IdentityGrammar {
  static constexpr Syntax syntax = kParseOffer;
  static ztlspsk read(Parser& in) {
    size_t start = in.offset();
    in.requireMore(kIdentityFrameSize, "TLS PSK identity is truncated");
    ztlspsk psk{in.vector<2>(), in.u32()};
    // Reported at the start of the entry, since the parser has already moved past its age.
    in.requireAt(start, psk.Identity.Size != 0, "TLS PSK identity length is invalid");
    return psk;
  }
};

struct BinderGrammar {
  static constexpr Syntax syntax = kParseOffer;
  static zbytesview read(Parser& in) {
    zbytesview binder = in.vector<1>();
    in.require(binder.Size >= kMinBinderSize, "TLS PSK binder length is invalid");
    return binder;
  }
};

bool checkPsks(const Syntax& syntax, std::span<const ztlspsk> psks) {
  size_t identities = 0, binders = 0;
  for (size_t i = 0; i < psks.size(); ++i) {
    auto& [identity, age, binder] = psks[i];
    // A 100-byte identity and a 32-byte binder add 106 and 33. The sums are taken before the sizes
    // are tested, but an entry that is too large is refused in the same round, so nothing builds
    // on its sum.
    identities += kIdentityFrameSize + identity.Size;
    binders += 1 + binder.Size;
    if (!isFilled(identity, kMax16) || !isFilled(binder, kMax8) || binder.Size < kMinBinderSize ||
        std::max(identities, binders) > kMax16) {
      return syntax.failAt("TLS PSK entry is invalid or too long", i);
    }
  }
  // Each list may fit its own 16-bit length while both don't fit the extension's: 40000 and 30000
  // bytes make 70004 with the two length fields.
  return 2 + identities + 2 + binders <= kMax16 || syntax.fail("TLS PSK extension is too long");
}

}  // namespace

void writePskModes(ByteWriter& out, ByteSpan modes) {
  auto extension = beginExtension(out, ZTLS_EXTENSION_PSK_KEY_EXCHANGE_MODES);
  out.putPrefixed<1>(modes);
}

void writeClientPsks(ByteWriter& out, std::span<const ztlspsk> psks) {
  auto extension = beginExtension(out, ZTLS_EXTENSION_PRE_SHARED_KEY);
  {
    // The block ends the life of this prefix before the binders begin; without it they would count
    // as part of the identities.
    auto identities = out.prefixed<2>();
    for (const ztlspsk& psk : psks) {
      out.putPrefixed<2>(psk.Identity);
      out.u32(psk.ObfuscatedAge);
    }
  }
  auto binders = out.prefixed<2>();
  for (const ztlspsk& psk : psks) out.putPrefixed<1>(psk.Binder);
}

}  // namespace zrt::tls

using namespace zrt;
using namespace zrt::tls;

bool zrtTlsPskModes(zbytesview data, zbytesview* modes) {
  constexpr Syntax kSyntax{{kErrors, "parse-psk-modes"}, ZTLS_ERROR_EXTENSION};
  if (!kSyntax.checkCall(data, modes, "TLS PSK modes input or output is invalid")) return false;
  Parser in(kSyntax, data);
  zbytesview list = in.vector<1>();
  in.require(list.Size && in.empty(), "TLS PSK modes vector length is invalid");
  size_t repeat = firstRepeat(asSpan(list));
  // The 1 is the length byte: for modes {1, 0, 1} repeat is 2 and the error is at offset 3.
  // Without a repeat firstRepeat gives list.Size, and the test passes.
  in.requireAt(1 + repeat, repeat == list.Size, kRepeatedMode);
  return in.publish(list, modes);
}

bool zrtTlsClientPsks(zbytesview data, ztlspskcursor* cursor) {
  if (!kParseOffer.checkCall(data, cursor, "TLS PSK input or cursor is invalid")) return false;
  Parser in(kParseOffer, data);
  in.requireMore(2, "TLS PSK identities length is missing");
  ztlspskcursor offer{in.vector<2>()};
  // More than six bytes leaves room for a one-byte identity, and two more must remain for the
  // binders' length.
  in.require(offer.Identities.Size > kIdentityFrameSize && in.offset() + 2 <= data.Size,
             "TLS PSK identities vector is invalid");
  offer.Binders = in.vector<2>();
  in.require(offer.Binders.Size > kMinBinderSize && in.empty(),
             "TLS PSK binders vector is invalid");

  List<IdentityGrammar> identities(offer.Identities);
  List<BinderGrammar> binders(offer.Binders);
  // The order matters: the lists are walked only when the framing holds, and count relies on lists
  // that have passed check.
  if (!in.ok() || !identities.check() || !binders.check()) return false;
  // zrtTlsPsksRead takes one item from each list a call, so three identities with two binders
  // would leave one without a partner.
  in.require(identities.count() == binders.count(), "TLS PSK identity and binder counts differ");
  return in.publish(offer, cursor);
}

ztlsitemresult zrtTlsPsksRead(ztlspskcursor* cursor, ztlspsk* psk) {
  constexpr Syntax kRead{{kErrors, "read-client-psk"}, ZTLS_ERROR_EXTENSION};
  if (!cursor || !psk || !isPosition(cursor->Identities, cursor->IdentityOffset) ||
      !isPosition(cursor->Binders, cursor->BinderOffset)) {
    return kRead.call.refuse("TLS PSK cursor or output is invalid").as(ZTLS_ITEM_ERROR);
  }
  auto failPeer = [&](cstr message) {
    return kRead.failAt(message, cursor->IdentityOffset).as(ZTLS_ITEM_ERROR);
  };
  Parser identities(kRead, cursor->Identities, cursor->IdentityOffset);
  Parser binders(kRead, cursor->Binders, cursor->BinderOffset);
  if (identities.empty()) {
    return binders.empty() ? ZTLS_ITEM_DONE : failPeer("TLS PSK cursor vectors ended unevenly");
  }
  // isPosition has held the offset to the size, so this subtraction can't wrap.
  if (binders.empty() || cursor->Identities.Size - identities.offset() < kIdentityFrameSize) {
    return failPeer("TLS PSK cursor is truncated");
  }
  ztlspsk read{identities.vector<2>(), identities.u32(), binders.vector<1>()};
  if (!identities.ok() || !read.Identity.Size || read.Binder.Size < kMinBinderSize) {
    return failPeer("TLS PSK cursor entry is invalid");
  }
  // Both offsets move only once the pair is good, so a failed call leaves the cursor on the same
  // pair.
  cursor->IdentityOffset = identities.offset();
  cursor->BinderOffset = binders.offset();
  *psk = read;
  return ZTLS_ITEM_VALUE;
}

// Only the size is judged; the number isn't compared with an offer here.
bool zrtTlsServerPsk(zbytesview data, uint16* selected) {
  constexpr Syntax kSyntax{{kErrors, "parse-server-psk"}, ZTLS_ERROR_EXTENSION};
  return kSyntax.checkCall(data, selected, "TLS server PSK input or output is invalid") &&
         parseNumber(kSyntax, data, selected, "TLS server PSK selection length is invalid");
}

bool zrtTlsWriterPskModes(ztlswriter* writer, const uint8* array, size_t count) {
  constexpr Call kWrite{kErrors, "write-psk-modes"};
  constexpr cstr kInvalid = "TLS PSK mode array or writer is invalid";
  if (!isFilled({array, count}, kMax8)) return kWrite.refuse(kInvalid);
  ByteSpan modes(array, count);
  NewExtension extension(writer, ZTLS_EXTENSION_PSK_KEY_EXCHANGE_MODES,
                         [&](ByteWriter& out) { writePskModes(out, modes); });
  if (!extension.spares({array, count})) return kWrite.refuse(kInvalid);
  if (size_t repeat = firstRepeat(modes); repeat < count) {
    return kWrite.failAt(ZERR_PROTOCOL, ZTLS_ERROR_EXTENSION, kRepeatedMode, repeat);
  }
  return extension.append();
}

bool zrtTlsWriterClientPsks(ztlswriter* writer, const ztlspsk* array, size_t count) {
  constexpr Call kWrite{kErrors, "write-client-psks"};
  // The bound is 65535 / 40 = 1638 entries. With the two list lengths that many take at least
  // 65524 bytes, and one more couldn't fit.
  if (!array || !count || count > kMax16 / kMinPskSize || !isWriter(writer)) {
    return kWrite.refuse("TLS PSK array or writer is invalid");
  }
  std::span psks(array, count);
  if (!checkPsks({kWrite, ZTLS_ERROR_EXTENSION, ZERR_RANGE}, psks)) return false;
  NewExtension extension(writer, ZTLS_EXTENSION_PRE_SHARED_KEY,
                         [&](ByteWriter& out) { writeClientPsks(out, psks); });
  if (!extension.spares({array, psks.size_bytes()})) {
    return kWrite.refuse("TLS PSK array overlaps its writer destination");
  }
  for (size_t i = 0; i < count; ++i) {
    if (extension.spares(psks[i].Identity) && extension.spares(psks[i].Binder)) continue;
    return kWrite.failAt(ZERR_ARGUMENT, ZTLS_ERROR_ARGUMENT,
                         "TLS PSK input overlaps its writer destination", i);
  }
  return extension.append();
}

bool zrtTlsWriterServerPsk(ztlswriter* writer, uint16 selected) {
  return appendNumber(writer, ZTLS_EXTENSION_PRE_SHARED_KEY, selected);
}
