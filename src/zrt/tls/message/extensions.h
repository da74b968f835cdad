// Extensions as the handshakes use them. Their data is taken apart by the exported parsers
// (zrt/tls_extension.h); here are loops over the lists that those have checked, and the writers.
//
//   for (ztlsextension extension : Extensions(hello.Extensions)) …
//   if (auto alpn = Extensions(hello.Extensions).find(ZTLS_EXTENSION_ALPN)) …
#pragma once

#include "zrt/tls/message/list.h"
#include "zrt/tls_extension.h"

namespace zrt::tls {

// The most that fits into one extension.
constexpr size_t kMaxHostNameSize = kMax16 - 5;
constexpr size_t kMaxProtocolCount = (kMax16 - 2) / 2;

struct ExtensionGrammar {
  static constexpr Syntax syntax{{kErrors, "read-extensions"}, ZTLS_ERROR_EXTENSION};
  static constexpr cstr kRepeated = "TLS extension type appears more than once";
  static ztlsextension read(Parser& in);
  static uint16 key(const ztlsextension& extension) { return extension.Type; }
};
using Extensions = List<ExtensionGrammar>;

struct ProtocolGrammar {
  static constexpr Syntax syntax{{kErrors, "read-protocols"}, ZTLS_ERROR_EXTENSION};
  static zbytesview read(Parser& in);
};
using Protocols = List<ProtocolGrammar>;  // Of a ztlsprotocolcursor's Data.

struct KeyShareGrammar {
  static constexpr Syntax syntax{{kErrors, "read-key-shares"}, ZTLS_ERROR_EXTENSION};
  static constexpr cstr kRepeated = "TLS key-share group appears more than once";
  static ztlskeyshare read(Parser& in);
  static uint16 key(const ztlskeyshare& share) { return share.Group; }
};
using KeyShares = List<KeyShareGrammar>;  // Of a ztlskeysharecursor's Data.

// ---- Lists of 16-bit numbers ----

inline size_t countOf(ztlsids ids) { return ids.Data.Size / 2; }
inline uint16 idAt(ztlsids ids, size_t index) { return loadBig<uint16>(ids.Data.Data + 2 * index); }
bool offers(ztlsids ids, uint16 id);

enum class Repeats { kRefused, kIgnored };

// That a list has whole values, and at least one.
[[nodiscard]] bool checkIds(const Syntax& syntax, ztlsids ids, Repeats repeats);
// Extension data that is such a list behind its length.
[[nodiscard]] bool parseIds(const Call& call, zbytesview data, ztlsids* ids, Repeats repeats);

// ---- What a message demands of the extensions that it knows ----

struct ExtensionRule {
  ztlsextensiontype type;
  bool (*holds)(zbytesview data);
  cstr message = nullptr;  // Null if `holds` reports by itself.
};

// A rule that the data passes an exported parser.
template <auto kParse>
bool parses(zbytesview data) {
  auto run = []<class Result>(bool (*parse)(zbytesview, Result*), zbytesview data) {
    Result ignored;
    return parse(data, &ignored);
  };
  return run(kParse, data);
}
inline bool isEmpty(zbytesview data) { return data.Size == 0; }

// Checks the vector, and then each extension that has a rule.
[[nodiscard]] bool checkExtensions(const Call& call, zbytesview extensions,
                                   std::span<const ExtensionRule> rules);
// Where an extension begins in its vector.
size_t offsetIn(zbytesview extensions, const ztlsextension& extension);

// ---- Writers. Each puts one whole extension, and trusts its arguments. ----

// What is put while the result lives is the extension's data.
inline auto beginExtension(ByteWriter& out, ztlsextensiontype type) {
  out.u16(type);
  return out.prefixed<2>();
}
void writeExtension(ByteWriter& out, ztlsextensiontype type, zbytesview data = {});
// A server's supported_versions and pre_shared_key, and the key_share of a HelloRetryRequest.
void writeNumberExtension(ByteWriter& out, ztlsextensiontype type, uint16 number);

void writeIds(ByteWriter& out, ztlsextensiontype type, std::span<const uint16> ids);
void writeClientVersions(ByteWriter& out, std::span<const uint16> versions);
void writeHostName(ByteWriter& out, zbytesview host);
void writeProtocols(ByteWriter& out, std::span<const zbytesview> protocols);
void writeClientKeyShares(ByteWriter& out, std::span<const ztlskeyshare> shares);
void writeServerKeyShare(ByteWriter& out, const ztlskeyshare& share);
void writeCookie(ByteWriter& out, zbytesview cookie);
void writePskModes(ByteWriter& out, ByteSpan modes);
void writeClientPsks(ByteWriter& out, std::span<const ztlspsk> psks);
// The renegotiation_info of a first handshake.
void writeRenegotiationInfo(ByteWriter& out);

}  // namespace zrt::tls
