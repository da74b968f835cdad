// The extension that names application protocols (RFC 7301).
#include "zrt/tls/message/vector_writer.h"

namespace zrt::tls {

// Reads one name behind its one-byte length. A length of zero is an error, as is one that runs
// past the end.
zbytesview ProtocolGrammar::read(Parser& in) {
  return in.filledVector<1>("TLS ALPN protocol name is empty or truncated");
}

// The list nests a two-byte length around names with one-byte lengths: "h2" alone becomes 00 03 02
// 68 32 inside the extension.
void writeProtocols(ByteWriter& out, std::span<const zbytesview> protocols) {
  auto extension = beginExtension(out, ZTLS_EXTENSION_ALPN);
  auto names = out.prefixed<2>();
  for (zbytesview protocol : protocols) out.putPrefixed<1>(protocol);
}

}  // namespace zrt::tls

using namespace zrt;
using namespace zrt::tls;

bool zrtTlsProtocols(zbytesview data, ztlsprotocolcursor* cursor) {
  constexpr Syntax kSyntax{{kErrors, "parse-protocols"}, ZTLS_ERROR_EXTENSION};
  if (!kSyntax.checkCall(data, cursor, "TLS ALPN input or output is invalid")) return false;
  Parser in(kSyntax, data);
  // The shortest valid list takes 4 bytes: two for the list length, one for the name length and
  // one for the name.
  in.requireSize(4, "TLS ALPN list is empty or truncated");
  zbytesview names = in.finalVector<2>("TLS ALPN list length is inconsistent");
  // The whole list is walked before the cursor is published, so a malformed later name fails here
  // and not halfway through the caller's reading.
  return in.ok() && Protocols(names).check() && in.publish({names}, cursor);
}

ztlsitemresult zrtTlsProtocolsRead(ztlsprotocolcursor* cursor, zbytesview* protocol) {
  return readAtCursor(ProtocolGrammar{}, cursor, protocol, "TLS ALPN cursor or output is invalid");
}

// Parses the data as an ordinary list, then insists on exactly one name, since a server may pick
// only one.
bool zrtTlsProtocolSelected(zbytesview data, zbytesview* protocol) {
  constexpr Syntax kSyntax{{kErrors, "selected-protocol"}, ZTLS_ERROR_EXTENSION};
  if (!protocol) {
    return kSyntax.call.refuse("TLS ALPN selected-protocol output is invalid");
  }
  ztlsprotocolcursor names;
  if (!zrtTlsProtocols(data, &names)) return false;
  Parser in(kSyntax, names.Data);
  zbytesview first = in.vector<1>();
  if (in.empty()) return in.publish(first, protocol);
  // The second name is read only to move the offset reported with the error.
  in.vector<1>();
  return kSyntax.failAt("TLS server selected more than one ALPN protocol", in.offset());
}

// A malformed list gives ZTLS_ITEM_ERROR even if the wanted name comes before the damage, because
// the list is checked whole first. ZTLS_ITEM_DONE means a sound list without the name.
ztlsitemresult zrtTlsProtocolFind(zbytesview data, zbytesview protocol) {
  constexpr Call kFind{kErrors, "find-protocol"};
  if (!isFilled(protocol, kMax8)) {
    return kFind.refuse("TLS ALPN protocol name is invalid").as(ZTLS_ITEM_ERROR);
  }
  ztlsprotocolcursor names;
  if (!zrtTlsProtocols(data, &names)) return ZTLS_ITEM_ERROR;
  for (zbytesview name : Protocols(names.Data)) {
    if (sameBytes(name, protocol)) return ZTLS_ITEM_VALUE;
  }
  return ZTLS_ITEM_DONE;
}

bool zrtTlsWriterProtocols(ztlswriter* writer, const zbytesview* protocols, size_t count) {
  constexpr Call kWrite{kErrors, "write-protocols"};
  if (!protocols || !count || count > kMaxProtocolCount) {
    return kWrite.refuse("TLS ALPN protocol array is empty or invalid");
  }
  // The size starts with the two bytes of the list length, and each name adds one more than its
  // own: "h2" and "http/1.1" make 2 + 3 + 9 = 14. Testing the name first and the sum at each step
  // keeps the addition from overflowing.
  for (size_t i = 0, size = 2; i < count; ++i) {
    if (!isFilled(protocols[i], kMax8) || (size += 1 + protocols[i].Size) > kMax16) {
      return kWrite.failAt(ZERR_RANGE, ZTLS_ERROR_EXTENSION,
                           "TLS ALPN protocol list is invalid or too long", i);
    }
  }
  if (!isWriter(writer)) return kWrite.refuse("TLS writer is invalid");
  std::span names(protocols, count);
  NewExtension extension(writer, ZTLS_EXTENSION_ALPN,
                         [&](ByteWriter& out) { writeProtocols(out, names); });
  // Neither the array of views nor the names may lie where the extension will be written, or
  // writing would change input still to be read. Both checks must therefore precede append().
  if (!extension.spares({protocols, names.size_bytes()})) {
    return kWrite.refuse("TLS ALPN view array overlaps its writer destination");
  }
  for (size_t i = 0; i < count; ++i) {
    if (extension.spares(protocols[i])) continue;
    return kWrite.failAt(ZERR_ARGUMENT, ZTLS_ERROR_ARGUMENT,
                         "TLS ALPN input overlaps its writer destination", i);
  }
  return extension.append();
}
