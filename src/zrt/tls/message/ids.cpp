// Lists of 16-bit numbers, and the extensions that are such lists: versions, groups and schemes.
#include "zrt/tls/message/vector_writer.h"

namespace zrt::tls {
namespace {

// Carries lists of 16-bit numbers between their wire form and a ztlsids view. Parsing runs from
// the argument check through a Parser for the length field to checkIds or checkDistinct, and
// publishes last, so a refused list doesn't reach the output. The list writers go through
// appendList, which looks for repeats and overlap before NewExtension runs writeList. The count,
// get and contain calls accept a list the caller may have built, so they test it again with
// isList.
constexpr cstr kInvalidList = "TLS identifier list is invalid";

// An empty list passes here, though parseIds refuses one; an odd byte count fails, since the last
// number would be cut in half.
bool isList(const ztlsids* ids) { return ids && isValid(ids->Data) && ids->Data.Size % 2 == 0; }

bool checkDistinct(const Syntax& syntax, ztlsids ids, cstr message) {
  IdSet seen;
  for (size_t i = 0; i < countOf(ids); ++i) {
    // The offset counts bytes from the first number, not from the length field: a repeat at index
    // 2 is reported at 4.
    if (!seen.insert(idAt(ids, i))) return syntax.failAt(message, 2 * i);
  }
  return true;
}

template <size_t kWidth>
void writeList(ByteWriter& out, ztlsextensiontype type, std::span<const uint16> ids) {
  auto extension = beginExtension(out, type);
  auto list = out.prefixed<kWidth>();
  for (uint16 id : ids) out.u16(id);
}

template <size_t kWidth>
bool appendList(const Call& call, ztlswriter* writer, ztlsextensiontype type,
                std::span<const uint16> ids, cstr overlap) {
  // For {5, 7, 5} firstRepeat gives 2, which is below the size of 3 and is reported as an array
  // index; with no repeat it gives the size.
  if (size_t at = firstRepeat(ids); at < ids.size()) {
    return call.failAt(ZERR_PROTOCOL, ZTLS_ERROR_EXTENSION, "TLS writer list contains a duplicate",
                       at);
  }
  NewExtension extension(writer, type, [&](ByteWriter& out) { writeList<kWidth>(out, type, ids); });
  // Ids lying where the extension goes would be overwritten while still being read, so this test
  // comes before append.
  if (!extension.spares({ids.data(), ids.size_bytes()})) return call.refuse(overlap);
  return extension.append();
}

}  // namespace

bool offers(ztlsids ids, uint16 id) {
  for (size_t i = 0; i < countOf(ids); ++i) {
    if (idAt(ids, i) == id) return true;
  }
  return false;
}

bool checkIds(const Syntax& syntax, ztlsids ids, Repeats repeats) {
  if (!isValid(ids.Data)) return syntax.call.refuse(kInvalidList);
  if (ids.Data.Size == 0 || ids.Data.Size % 2) {
    return syntax.failAt("TLS identifier list must contain complete 16-bit values", 0);
  }
  return repeats == Repeats::kIgnored ||
         checkDistinct(syntax, ids, "TLS identifier list contains a duplicate");
}

bool parseIds(const Call& call, zbytesview data, ztlsids* ids, Repeats repeats) {
  Syntax syntax{call, ZTLS_ERROR_EXTENSION};
  if (!syntax.checkCall(data, ids, "TLS identifier list input or output is invalid")) return false;
  Parser in(syntax, data);
  // Four bytes are the length field and one number. A length of 3 followed by 3 bytes passes this
  // and finalVector, and is then refused by checkIds as odd.
  in.requireSize(4, "TLS identifier list is empty or truncated");
  ztlsids list{in.finalVector<2>("TLS identifier list length is inconsistent")};
  return in.ok() && checkIds(syntax, list, repeats) && in.publish(list, ids);
}

void writeIds(ByteWriter& out, ztlsextensiontype type, std::span<const uint16> ids) {
  writeList<2>(out, type, ids);
}

void writeClientVersions(ByteWriter& out, std::span<const uint16> versions) {
  writeList<1>(out, ZTLS_EXTENSION_SUPPORTED_VERSIONS, versions);
}

}  // namespace zrt::tls

using namespace zrt;
using namespace zrt::tls;

size_t zrtTlsIdsCount(const ztlsids* ids) {
  // Zero comes back for a refused list and for a valid empty one; only the first reports an error.
  return isList(ids) ? countOf(*ids) : Call{kErrors, "count-tls-ids"}.refuse(kInvalidList).as(0);
}

bool zrtTlsIdsGet(const ztlsids* ids, size_t index, uint16* value) {
  constexpr Call kGet{kErrors, "get-tls-id"};
  if (!isList(ids) || !value) return kGet.refuse("TLS identifier list or output is invalid");
  if (index >= countOf(*ids)) {
    return kGet.failAt(ZERR_RANGE, ZTLS_ERROR_EXTENSION, "TLS identifier index is out of range",
                       index);
  }
  *value = idAt(*ids, index);
  return true;
}

bool zrtTlsIdsContain(const ztlsids* ids, uint16 value) {
  if (!isList(ids)) return Call{kErrors, "contain-tls-id"}.refuse(kInvalidList);
  return offers(*ids, value);
}

bool zrtTlsGroups(zbytesview data, ztlsids* groups) {
  return parseIds({kErrors, "parse-supported-groups"}, data, groups, Repeats::kRefused);
}

bool zrtTlsSignatures(zbytesview data, ztlsids* signatures) {
  // Repeated schemes are let through here, while zrtTlsGroups refuses repeated groups.
  return parseIds({kErrors, "parse-signature-algorithms"}, data, signatures, Repeats::kIgnored);
}

bool zrtTlsClientVersions(zbytesview data, ztlsids* versions) {
  constexpr Syntax kSyntax{{kErrors, "parse-client-versions"}, ZTLS_ERROR_EXTENSION};
  if (!kSyntax.checkCall(data, versions, "TLS version list input or output is invalid")) {
    return false;
  }
  Parser in(kSyntax, data);
  in.requireSize(3, "TLS client version list is empty or truncated");
  ztlsids list{in.vector<1>()};
  // At least three bytes came in, so if nothing is left after the vector, the list can't be empty:
  // a length of 0 leaves bytes over and fails here.
  in.require(in.empty() && list.Data.Size % 2 == 0,
             "TLS client version list length is inconsistent");
  return in.ok() && checkDistinct(kSyntax, list, "TLS client version list contains a duplicate") &&
         in.publish(list, versions);
}

bool zrtTlsServerVersion(zbytesview data, uint16* version) {
  constexpr Syntax kSyntax{{kErrors, "parse-server-version"}, ZTLS_ERROR_EXTENSION};
  return kSyntax.checkCall(data, version, "TLS selected version input or output is invalid") &&
         parseNumber(kSyntax, data, version, "TLS selected version must contain exactly two bytes");
}

bool zrtTlsWriterIds(ztlswriter* writer, ztlsextensiontype type, const uint16* ids, size_t count) {
  constexpr Call kWrite{kErrors, "write-tls-ids"};
  // The bound is 32766 numbers: their 65532 bytes and the 2-byte list length make 65534, and one
  // more number would overflow the extension's 16-bit length.
  if (!ids || !count || count > (kMax16 - 2) / 2) {
    return kWrite.refuse("TLS identifier array is empty, invalid or too long");
  }
  return appendList<2>(kWrite, writer, type, {ids, count},
                       "TLS identifier input overlaps its writer destination");
}

bool zrtTlsWriterClientVersions(ztlswriter* writer, const uint16* versions, size_t count) {
  constexpr Call kWrite{kErrors, "write-client-versions"};
  // The one-byte length allows 127 versions, or 254 bytes; 128 would need 256.
  if (!versions || !count || count > kMax8 / 2) {
    return kWrite.refuse("TLS client version array is empty, invalid or too long");
  }
  return appendList<1>(kWrite, writer, ZTLS_EXTENSION_SUPPORTED_VERSIONS, {versions, count},
                       "TLS version input overlaps its writer destination");
}

bool zrtTlsWriterServerVersion(ztlswriter* writer, uint16 version) {
  return appendNumber(writer, ZTLS_EXTENSION_SUPPORTED_VERSIONS, version);
}
