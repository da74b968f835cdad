// The server_name extension (RFC 6066, 3).
#include "zrt/tls/message/vector_writer.h"

namespace zrt::tls {
namespace {

// Reads and writes a list of typed names. Parsing checks the whole list and gives a cursor, which
// zrtTlsServerNamesRead steps through; zrtTlsHostName parses the raw data itself and looks for
// type 0. The writer puts a single host name, after testing its size and that it stays clear of
// the destination.
constexpr uint8 kHostNameType = 0;

struct NameGrammar {
  static constexpr Syntax syntax{{kErrors, "read-server-names"}, ZTLS_ERROR_EXTENSION};
  static constexpr cstr kRepeated = "TLS server-name type appears more than once";

  static ztlsservername read(Parser& in) {
    in.requireMore(3, "TLS server-name entry is truncated");
    return {in.u8(), in.filledVector<2>("TLS server-name length is invalid")};
  }
  // The type is the key, so a second entry of the same type is refused even if the names differ.
  static uint16 key(const ztlsservername& name) { return name.Type; }
};

}  // namespace

void writeHostName(ByteWriter& out, zbytesview host) {
  auto extension = beginExtension(out, ZTLS_EXTENSION_SERVER_NAME);
  // An 11-byte host makes an entry of 14 bytes, and a body of 16 with the list length.
  auto names = out.prefixed<2>();
  out.u8(kHostNameType);
  out.putPrefixed<2>(host);
}

}  // namespace zrt::tls

using namespace zrt;
using namespace zrt::tls;

bool zrtTlsServerNames(zbytesview data, ztlsservernamecursor* cursor) {
  constexpr Syntax kSyntax{{kErrors, "parse-server-names"}, ZTLS_ERROR_EXTENSION};
  if (!kSyntax.checkCall(data, cursor, "TLS server-name input or output is invalid")) return false;
  Parser in(kSyntax, data);
  // Two bytes of list length, three of entry head and one of name make the shortest list, so an
  // empty one fails here.
  in.requireSize(6, "TLS server-name list is empty or truncated");
  zbytesview names = in.finalVector<2>("TLS server-name list length is inconsistent");
  return in.ok() && List<NameGrammar>(names).check() && in.publish({names}, cursor);
}

ztlsitemresult zrtTlsServerNamesRead(ztlsservernamecursor* cursor, ztlsservername* name) {
  return readAtCursor(NameGrammar{}, cursor, name, "TLS server-name cursor or output is invalid");
}

ztlsitemresult zrtTlsHostName(zbytesview data, zbytesview* host) {
  constexpr Call kFind{kErrors, "find-host-name"};
  if (!host) return kFind.refuse("TLS host-name output is invalid").as(ZTLS_ITEM_ERROR);
  ztlsservernamecursor names;
  // A flaw anywhere in the list is an error, even after a good host name. A sound list without
  // type 0 gives ZTLS_ITEM_DONE and leaves host as it was.
  if (!zrtTlsServerNames(data, &names)) return ZTLS_ITEM_ERROR;
  auto name = List<NameGrammar>(names.Data).find(kHostNameType);
  if (name) *host = name->Name;
  return name ? ZTLS_ITEM_VALUE : ZTLS_ITEM_DONE;
}

bool zrtTlsWriterHostName(ztlswriter* writer, zbytesview host) {
  constexpr Call kWrite{kErrors, "write-host-name"};
  if (!isFilled(host, kMaxHostNameSize)) {
    return kWrite.fail(ZERR_ARGUMENT, ZTLS_ERROR_EXTENSION,
                       "TLS SNI host name is empty or too long");
  }
  NewExtension extension(writer, ZTLS_EXTENSION_SERVER_NAME,
                         [&](ByteWriter& out) { writeHostName(out, host); });
  if (extension.spares(host)) return extension.append();
  return kWrite.refuse("TLS SNI input overlaps its writer destination");
}
