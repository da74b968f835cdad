// The key_share extension in its three forms, and the cookie that may come with a retry.
#include "zrt/tls/message/vector_writer.h"

namespace zrt::tls {
namespace {

// Reads and writes the client's list of shares, the server's single share, the group of a retry,
// and the cookie. The parsers check the call's arguments, then the framing, and publish last. A
// client's list comes back as a cursor, which zrtTlsKeySharesRead steps through;
// zrtTlsKeyShareFind starts from the raw data and searches it. The exported writers of shares and
// cookies check sizes and overlap before append, because the write functions they pass to
// NewExtension check nothing themselves.
constexpr size_t kShareHeadSize = 4;  // The group and the key's length.
constexpr cstr kOverlap = "TLS key-share input overlaps its writer destination";

void writeShare(ByteWriter& out, const ztlskeyshare& share) {
  out.u16(share.Group);
  out.putPrefixed<2>(share.Key);
}

bool checkShares(const Call& call, std::span<const ztlskeyshare> shares) {
  IdSet seen;
  // The sum starts at 2 for the list's own length field. Two shares with 32-byte keys give 2 + 36
  // + 36 = 74, the whole extension body, which must fit a 16-bit length. The key is tested first,
  // so an oversized one isn't added.
  for (size_t i = 0, size = 2; i < shares.size(); ++i) {
    zbytesview key = shares[i].Key;
    if (!isFilled(key, kMax16) || (size += kShareHeadSize + key.Size) > kMax16) {
      return call.failAt(ZERR_RANGE, ZTLS_ERROR_EXTENSION,
                         "TLS client key share is invalid or too long", i);
    }
    if (!seen.insert(shares[i].Group)) {
      return call.failAt(ZERR_PROTOCOL, ZTLS_ERROR_EXTENSION, KeyShareGrammar::kRepeated, i);
    }
  }
  return true;
}

}  // namespace

ztlskeyshare KeyShareGrammar::read(Parser& in) {
  in.requireMore(kShareHeadSize, "TLS key-share entry is truncated");
  // Braces fix the order from left to right, so the group is read before the key; the arguments of
  // an ordinary call would have no such order.
  return {in.u16(), in.filledVector<2>("TLS key-share key length is invalid")};
}

void writeClientKeyShares(ByteWriter& out, std::span<const ztlskeyshare> shares) {
  auto extension = beginExtension(out, ZTLS_EXTENSION_KEY_SHARE);
  auto list = out.prefixed<2>();
  for (const ztlskeyshare& share : shares) writeShare(out, share);
}

// There is no list length here: the server's one share is the whole body.
void writeServerKeyShare(ByteWriter& out, const ztlskeyshare& share) {
  auto extension = beginExtension(out, ZTLS_EXTENSION_KEY_SHARE);
  writeShare(out, share);
}

void writeCookie(ByteWriter& out, zbytesview cookie) {
  auto extension = beginExtension(out, ZTLS_EXTENSION_COOKIE);
  out.putPrefixed<2>(cookie);
}

}  // namespace zrt::tls

using namespace zrt;
using namespace zrt::tls;

bool zrtTlsClientKeyShares(zbytesview data, ztlskeysharecursor* cursor) {
  constexpr Syntax kSyntax{{kErrors, "parse-client-key-shares"}, ZTLS_ERROR_EXTENSION};
  if (!kSyntax.checkCall(data, cursor, "TLS key-share input or output is invalid")) return false;
  Parser in(kSyntax, data);
  // Two bytes suffice, so a list that is just a length field of zero gets through this test.
  in.requireSize(2, "TLS key-share list is truncated");
  zbytesview shares = in.finalVector<2>("TLS key-share list length is inconsistent");
  // The shares are checked before the cursor is handed out, and in.ok() comes first so that a
  // badly framed list isn't walked.
  return in.ok() && KeyShares(shares).check() && in.publish({shares}, cursor);
}

ztlsitemresult zrtTlsKeySharesRead(ztlskeysharecursor* cursor, ztlskeyshare* share) {
  return readAtCursor(KeyShareGrammar{}, cursor, share,
                      "TLS key-share cursor or output is invalid");
}

ztlsitemresult zrtTlsKeyShareFind(zbytesview data, uint16 group, ztlskeyshare* share) {
  constexpr Syntax kFind{{kErrors, "find-key-share"}, ZTLS_ERROR_NEGOTIATION, ZERR_ARGUMENT};
  if (!share) return kFind.fail("TLS key-share output is invalid").as(ZTLS_ITEM_ERROR);
  ztlskeysharecursor shares;
  // The whole list is parsed on each call, so a flaw after the wanted group still gives
  // ZTLS_ITEM_ERROR. A sound list without the group gives ZTLS_ITEM_DONE and leaves share alone.
  if (!zrtTlsClientKeyShares(data, &shares)) return ZTLS_ITEM_ERROR;
  return publishFound(KeyShares(shares.Data).find(group), share);
}

bool zrtTlsServerKeyShare(zbytesview data, ztlskeyshare* share) {
  constexpr Syntax kSyntax{{kErrors, "parse-server-key-share"}, ZTLS_ERROR_EXTENSION};
  if (!kSyntax.checkCall(data, share, "TLS server key-share input or output is invalid")) {
    return false;
  }
  Parser in(kSyntax, data);
  // Group, length and one key byte make five. A key length of zero would leave that byte over, so
  // an empty key fails as inconsistent.
  in.requireSize(kShareHeadSize + 1, "TLS server key-share is empty or truncated");
  ztlskeyshare read{in.u16(), in.finalVector<2>("TLS server key-share length is inconsistent")};
  return in.publish(read, share);
}

bool zrtTlsRetryGroup(zbytesview data, uint16* group) {
  constexpr Syntax kSyntax{{kErrors, "parse-retry-group"}, ZTLS_ERROR_EXTENSION};
  return kSyntax.checkCall(data, group, "TLS retry-group input or output is invalid") &&
         parseNumber(kSyntax, data, group, "TLS retry key-share must contain exactly one group");
}

bool zrtTlsRetryCookie(zbytesview data, zbytesview* cookie) {
  constexpr Syntax kSyntax{{kErrors, "parse-retry-cookie"}, ZTLS_ERROR_EXTENSION};
  if (!kSyntax.checkCall(data, cookie, "TLS retry-cookie input or output is invalid")) return false;
  Parser in(kSyntax, data);
  zbytesview read = in.vector<2>();
  // 00 02 aa bb passes; 00 00 has no cookie and 00 01 aa bb leaves a byte over, so both fail.
  in.require(read.Size && in.empty(), "TLS retry cookie is empty or has an inconsistent length");
  return in.publish(read, cookie);
}

bool zrtTlsWriterClientKeyShares(ztlswriter* writer, const ztlskeyshare* array, size_t count) {
  constexpr Call kWrite{kErrors, "write-client-key-shares"};
  // A share takes at least five bytes, so no more than 13106 fit after the list length. This bound
  // doesn't rule out a count of zero.
  if (count > (kMax16 - 2) / (kShareHeadSize + 1) || !isArray(array, count) || !isWriter(writer)) {
    return kWrite.refuse("TLS key-share array or writer is invalid");
  }
  std::span shares(array, count);
  if (!checkShares(kWrite, shares)) return false;
  NewExtension extension(writer, ZTLS_EXTENSION_KEY_SHARE,
                         [&](ByteWriter& out) { writeClientKeyShares(out, shares); });
  if (!extension.spares({array, shares.size_bytes()})) {
    return kWrite.refuse("TLS key-share view array overlaps its writer destination");
  }
  for (size_t i = 0; i < count; ++i) {
    // The array holds only views, so each key's bytes need a test of their own; i tells which
    // share failed.
    if (extension.spares(shares[i].Key)) continue;
    return kWrite.failAt(ZERR_ARGUMENT, ZTLS_ERROR_ARGUMENT, kOverlap, i);
  }
  return extension.append();
}

bool zrtTlsWriterServerKeyShare(ztlswriter* writer, const ztlskeyshare* share) {
  constexpr Call kWrite{kErrors, "write-server-key-share"};
  if (!share || !isFilled(share->Key, kMax16 - kShareHeadSize)) {
    return kWrite.refuse("TLS server key share is empty, invalid or too long");
  }
  // The lambda keeps its own copy of the struct, so only the key's bytes have to stay clear of the
  // destination.
  NewExtension extension(writer, ZTLS_EXTENSION_KEY_SHARE,
                         [copy = *share](ByteWriter& out) { writeServerKeyShare(out, copy); });
  if (!extension.spares(share->Key)) return kWrite.refuse(kOverlap);
  return extension.append();
}

bool zrtTlsWriterRetryGroup(ztlswriter* writer, uint16 group) {
  return appendNumber(writer, ZTLS_EXTENSION_KEY_SHARE, group);
}

bool zrtTlsWriterRetryCookie(ztlswriter* writer, zbytesview cookie) {
  constexpr Call kWrite{kErrors, "write-retry-cookie"};
  if (!isFilled(cookie, kMax16 - 2)) {
    return kWrite.fail(ZERR_ARGUMENT, ZTLS_ERROR_EXTENSION,
                       "TLS retry cookie is empty or too long");
  }
  NewExtension extension(writer, ZTLS_EXTENSION_COOKIE,
                         [&](ByteWriter& out) { writeCookie(out, cookie); });
  if (extension.spares(cookie)) return extension.append();
  return kWrite.refuse("TLS retry cookie overlaps its writer destination");
}
