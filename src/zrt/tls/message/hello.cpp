// ClientHello, ServerHello and HelloRetryRequest (RFC 8446, 4.1).
#include "zrt/tls/message/messages.h"

namespace zrt::tls {
namespace {

constexpr Syntax kParseClient{{kErrors, "parse-client-hello"}, ZTLS_ERROR_HANDSHAKE};
constexpr Syntax kParseServer{{kErrors, "parse-server-hello"}, ZTLS_ERROR_HANDSHAKE};
constexpr Syntax kWriteClient{{kErrors, "write-client-hello"}, ZTLS_ERROR_HANDSHAKE};
constexpr Syntax kWriteServer{{kErrors, "write-server-hello"}, ZTLS_ERROR_HANDSHAKE};

// SHA-256 of "HelloRetryRequest".
constexpr uint8 kRetryRandom[ZTLS_RANDOM_SIZE] = {
    0xCF, 0x21, 0xAD, 0x74, 0xE5, 0x9A, 0x61, 0x11, 0xBE, 0x1D, 0x8C, 0x02, 0x1E, 0x65, 0xB8, 0x91,
    0xC2, 0xA2, 0x11, 0x16, 0x7A, 0xBB, 0x8C, 0x5E, 0x07, 0x9E, 0x09, 0xE2, 0xC8, 0xA8, 0x33, 0x9C};

// The data must be a one-byte length and exactly that many bytes. With a least of 1, 01 00 passes,
// while 00 has too little content and 01 00 00 leaves a byte over. With a least of 0, a lone 00
// passes too.
bool checkByteVector(const Call& call, zbytesview data, size_t least) {
  Parser in({call, ZTLS_ERROR_EXTENSION}, data);
  zbytesview content = in.vector<1>();
  in.require(content.Size >= least && in.empty(), "TLS byte vector length is inconsistent");
  return in.ok();
}
bool isByteList(zbytesview data) {
  return checkByteVector({kErrors, "parse-hello-extension"}, data, 1);
}
bool isRenegotiationInfo(zbytesview data) {
  return checkByteVector({kErrors, "parse-renegotiation-info"}, data, 0);
}

// No rule has a message, since the exported parsers and checkByteVector report for themselves.
// pre_shared_key is missing here: checkClientExtensions looks at its position, and its content is
// not examined.
constexpr ExtensionRule kClientRules[] = {
    {ZTLS_EXTENSION_SERVER_NAME, parses<zrtTlsServerNames>},
    {ZTLS_EXTENSION_SUPPORTED_GROUPS, parses<zrtTlsGroups>},
    {ZTLS_EXTENSION_EC_POINT_FORMATS, isByteList},
    {ZTLS_EXTENSION_SIGNATURE_ALGORITHMS, parses<zrtTlsSignatures>},
    {ZTLS_EXTENSION_SIGNATURE_ALGORITHMS_CERT, parses<zrtTlsSignatures>},
    {ZTLS_EXTENSION_ALPN, parses<zrtTlsProtocols>},
    {ZTLS_EXTENSION_SUPPORTED_VERSIONS, parses<zrtTlsClientVersions>},
    {ZTLS_EXTENSION_COOKIE, parses<zrtTlsRetryCookie>},
    {ZTLS_EXTENSION_PSK_KEY_EXCHANGE_MODES, isByteList},
    {ZTLS_EXTENSION_KEY_SHARE, parses<zrtTlsClientKeyShares>},
    {ZTLS_EXTENSION_RENEGOTIATION_INFO, isRenegotiationInfo},
};

// Shared by parsing and encoding, so an encoder's failure here is reported under the parse call.
// First come the framing and the rules for single extensions, then the two demands that involve
// more than one field.
bool checkClientExtensions(const ztlsclienthello& hello) {
  // Has to come first: the searches below rely on a list that has been checked.
  if (!checkExtensions(kParseClient.call, hello.Extensions, kClientRules)) return false;
  Extensions extensions(hello.Extensions);
  // The binders sign all that comes before them, so nothing may come after.
  if (auto psk = extensions.find(ZTLS_EXTENSION_PRE_SHARED_KEY)) {
    // In a vector of 60 bytes, an extension at 40 with an encoded size of 20 ends at 60 and
    // passes. Anything behind it makes the sum smaller than the vector.
    size_t at = offsetIn(hello.Extensions, *psk);
    if (at + psk->EncodedSize != hello.Extensions.Size) {
      return kParseClient.call.failAt(ZERR_PROTOCOL, ZTLS_ERROR_EXTENSION,
                                      "TLS pre_shared_key must be the final extension", at);
    }
  }
  auto versions = extensions.find(ZTLS_EXTENSION_SUPPORTED_VERSIONS);
  ztlsids offered;
  // Callers have already made sure that null compression is listed, so a size of 1 means null
  // alone. The versions are parsed again because the rule above threw its result away. A hello
  // that does not offer TLS 1.3 may list further methods.
  if (hello.CompressionMethods.Size > 1 && versions &&
      zrtTlsClientVersions(versions->Data, &offered) && offers(offered, ZTLS_VERSION_13)) {
    return kParseClient.failAt("TLS 1.3 ClientHello requires only null compression", 0);
  }
  return true;
}

// The rules are built on each call because two of them depend on hello.Retry, which must be set
// beforehand. A retry may carry a cookie, and its key_share names only a group; a normal
// ServerHello carries a full share.
bool checkServerExtensions(const ztlsserverhello& hello) {
  // The predicate fails for any data, so the mere presence of a cookie is the error.
  constexpr ExtensionRule kNoCookie = {ZTLS_EXTENSION_COOKIE, [](zbytesview) { return false; },
                                       "TLS cookie is forbidden in a normal ServerHello"};
  const ExtensionRule rules[] = {
      {ZTLS_EXTENSION_SERVER_NAME, isEmpty, "TLS server-name acknowledgement must be empty"},
      {ZTLS_EXTENSION_EC_POINT_FORMATS, isByteList},
      {ZTLS_EXTENSION_ALPN, parses<zrtTlsProtocolSelected>},
      {ZTLS_EXTENSION_SUPPORTED_VERSIONS, parses<zrtTlsServerVersion>},
      hello.Retry ? ExtensionRule{ZTLS_EXTENSION_COOKIE, parses<zrtTlsRetryCookie>} : kNoCookie,
      {ZTLS_EXTENSION_PSK_KEY_EXCHANGE_MODES, isByteList},
      {ZTLS_EXTENSION_KEY_SHARE,
       hello.Retry ? parses<zrtTlsRetryGroup> : parses<zrtTlsServerKeyShare>},
      {ZTLS_EXTENSION_RENEGOTIATION_INFO, isRenegotiationInfo},
  };
  return checkExtensions(kParseServer.call, hello.Extensions, rules);
}

// The list is searched as bytes for the value 0, at any position. An empty list offers nothing and
// gives false.
bool offersNullCompression(const ztlsclienthello& hello) {
  return asText(hello.CompressionMethods).find('\0') != std::string_view::npos;
}

// Both hellos begin with a version, a random and a session id, and end with optional extensions.

void readStart(Parser& in, auto& hello, cstr badVersion, cstr badSessionId) {
  hello.LegacyVersion = in.u16();
  // The error code is switched for the version check alone, so that an unsupported version can be
  // told apart from a malformed hello, and is switched back for the fields after it.
  in.blame(ZTLS_ERROR_VERSION);
  in.require(hello.LegacyVersion == ZTLS_VERSION_12, badVersion);
  in.blame(ZTLS_ERROR_HANDSHAKE);
  hello.Random = in.take(ZTLS_RANDOM_SIZE);
  hello.SessionId = in.vector<1>();
  // The one-byte length could announce up to 255 bytes, so the smaller protocol limit needs its
  // own check.
  in.require(hello.SessionId.Size <= ZTLS_SESSION_ID_MAX, badSessionId);
}

zbytesview readExtensions(Parser& in, cstr truncated, cstr inconsistent) {
  // A hello may end before the extensions, and this is no error. Both this case and an empty block
  // give an empty view.
  if (in.empty()) return {};
  in.requireMore(2, truncated);
  return in.finalVector<2>(inconsistent);
}

// Checks nothing, so the caller must have validated the fields. The random has no length in front,
// which means that a wrong size would shift all that follows.
void writeStart(ByteWriter& out, const auto& hello) {
  out.u16(hello.LegacyVersion);
  out.put(hello.Random);
  out.putPrefixed<1>(hello.SessionId);
}

void writeHello(ByteWriter& out, const ztlsclienthello& hello) {
  writeClientHelloFields(out, hello);
  // An empty view leaves out the length as well, so an encoded hello never carries an empty
  // extension block.
  if (hello.Extensions.Size) out.putPrefixed<2>(hello.Extensions);
}
void writeHello(ByteWriter& out, const ztlsserverhello& hello) {
  writeServerHelloFields(out, hello);
  if (hello.Extensions.Size) out.putPrefixed<2>(hello.Extensions);
}

// Null is tested first, as the other tests read through the pointer. Callers run this before they
// look at any size or content.
bool hasValidViews(const auto* hello) {
  return hello && isValid(hello->Random) && isValid(hello->SessionId) && isValid(hello->Extensions);
}
bool hasEncodableSizes(const auto& hello) {
  return hello.Random.Size == ZTLS_RANDOM_SIZE && hello.SessionId.Size <= ZTLS_SESSION_ID_MAX &&
         hello.Extensions.Size <= kMax16;
}

// Goes from the cheap to the deep: usable views, version, sizes, compression, then the extension
// rules that parsing applies too. Later steps read the bytes that earlier ones have vetted, so the
// order must stay.
bool checkEncodable(const ztlsclienthello* hello) {
  const Call& call = kWriteClient.call;
  if (!hasValidViews(hello) || !isValid(hello->CipherSuites.Data) ||
      !isValid(hello->CompressionMethods)) {
    return call.refuse("TLS ClientHello view is invalid");
  }
  if (hello->LegacyVersion != ZTLS_VERSION_12) {
    return call.failAt(ZERR_PROTOCOL, ZTLS_ERROR_VERSION,
                       "TLS ClientHello legacy_version must be 0x0303", 0);
  }
  zbytesview suites = hello->CipherSuites.Data;
  // A cipher suite takes two bytes, so a list of 3 bytes is refused here.
  if (!hasEncodableSizes(*hello) || !isFilled(suites, kMax16) || suites.Size % 2 ||
      !isFilled(hello->CompressionMethods, kMax8)) {
    return kWriteClient.fail("TLS ClientHello field length is not encodable");
  }
  if (!offersNullCompression(*hello)) {
    return kWriteClient.fail("TLS ClientHello must offer null compression");
  }
  return checkClientExtensions(*hello);
}

bool checkEncodable(const ztlsserverhello* hello) {
  const Call& call = kWriteServer.call;
  if (!hasValidViews(hello)) return call.refuse("TLS ServerHello view is invalid");
  if (hello->LegacyVersion != ZTLS_VERSION_12) {
    return call.failAt(ZERR_PROTOCOL, ZTLS_ERROR_VERSION,
                       "TLS ServerHello legacy_version must be 0x0303", 0);
  }
  // Retry is not written as a field: a parser derives it from the random. A flag that disagrees
  // with the random would be read back as the other kind of message, so it is refused. The sizes
  // are tested first, so the comparison sees a full random.
  if (!hasEncodableSizes(*hello) || hello->CompressionMethod != 0 ||
      hello->Retry != sameBytes(hello->Random, retryRandom())) {
    return kWriteServer.fail("TLS ServerHello field value is not encodable");
  }
  return checkServerExtensions(*hello);
}

// Measures with the same writeHello that later writes the bytes, so the size and the output follow
// one layout. Zero means that checkEncodable refused the hello; a real one is never empty.
size_t helloSize(const auto* hello) {
  return checkEncodable(hello) ? measure([&](ByteWriter& out) { writeHello(out, *hello); }) : 0;
}

}  // namespace

zbytesview retryRandom() { return bytesView(kRetryRandom); }

// Stops before the extensions, which the caller has to add. Like writeStart, it relies on fields
// that were checked before.
void writeClientHelloFields(ByteWriter& out, const ztlsclienthello& hello) {
  writeStart(out, hello);
  out.putPrefixed<2>(hello.CipherSuites.Data);
  out.putPrefixed<1>(hello.CompressionMethods);
}

void writeServerHelloFields(ByteWriter& out, const ztlsserverhello& hello) {
  writeStart(out, hello);
  out.u16(hello.CipherSuite);
  out.u8(hello.CompressionMethod);
}

}  // namespace zrt::tls

using namespace zrt;
using namespace zrt::tls;

// Fields are gathered in a local hello that views the body, and the output is filled only by the
// publish at the end, after the extension rules have passed.
bool zrtTlsClientHelloParse(zbytesview body, ztlsclienthello* output) {
  if (!kParseClient.checkCall(body, output, "TLS ClientHello input or output is invalid")) {
    return false;
  }
  Parser in(kParseClient, body);
  ztlsclienthello hello;
  // The smallest body up to the extensions: 2 for the version, 32 for the random, 1 for an empty
  // session id, 2 + 2 for one cipher suite and 1 + 1 for one compression method.
  in.requireSize(41, "TLS ClientHello fixed fields are truncated");
  readStart(in, hello, "ZRT requires TLS ClientHello legacy_version 0x0303",
            "TLS ClientHello session identifier is invalid");
  // The minimum above assumed an empty session id. A longer one uses up those bytes, so the room
  // is checked again before each list.
  in.requireMore(2, "TLS ClientHello cipher list is truncated");
  zbytesview suites = hello.CipherSuites.Data = in.vector<2>();
  in.require(suites.Size && suites.Size % 2 == 0, "TLS ClientHello cipher list length is invalid");
  in.requireMore(1, "TLS ClientHello compression list is truncated");
  hello.CompressionMethods =
      in.filledVector<1>("TLS ClientHello compression list length is invalid");
  // The parser already stands behind the list, so its size is subtracted to point at the first
  // method. In the smallest hello that is 41 - 1 = 40.
  in.requireAt(in.offset() - hello.CompressionMethods.Size, offersNullCompression(hello),
               "TLS ClientHello does not offer null compression");
  hello.Extensions = readExtensions(in, "TLS ClientHello extension length is truncated",
                                    "TLS ClientHello extension length is inconsistent");
  // The extension rules run only if all reads succeeded, since they count on the fields being
  // complete.
  return in.ok() && checkClientExtensions(hello) && in.publish(hello, output);
}

bool zrtTlsServerHelloParse(zbytesview body, ztlsserverhello* output) {
  if (!kParseServer.checkCall(body, output, "TLS ServerHello input or output is invalid")) {
    return false;
  }
  Parser in(kParseServer, body);
  ztlsserverhello hello;
  // 2 for the version, 32 for the random, 1 for an empty session id, 2 for the cipher suite and 1
  // for compression.
  in.requireSize(38, "TLS ServerHello fixed fields are truncated");
  readStart(in, hello, "ZRT requires TLS ServerHello legacy_version 0x0303",
            "TLS ServerHello session identifier is invalid");
  // A HelloRetryRequest has the layout of a ServerHello and is known only by its random. This must
  // be settled before checkServerExtensions, which picks its rules by it.
  hello.Retry = sameBytes(hello.Random, retryRandom());
  // Two bytes of cipher suite and one of compression, checked again because a session id may have
  // used up the fixed minimum.
  in.requireMore(3, "TLS ServerHello cipher or compression is truncated");
  hello.CipherSuite = in.u16();
  hello.CompressionMethod = in.u8();
  in.require(hello.CompressionMethod == 0,
             "TLS ServerHello selected a non-null compression method");
  hello.Extensions = readExtensions(in, "TLS ServerHello extension length is truncated",
                                    "TLS ServerHello extension length is inconsistent");
  return in.ok() && checkServerExtensions(hello) && in.publish(hello, output);
}

size_t zrtTlsClientHelloSize(const ztlsclienthello* hello) { return helloSize(hello); }
size_t zrtTlsServerHelloSize(const ztlsserverhello* hello) { return helloSize(hello); }

bool zrtTlsClientHelloEncode(const ztlsclienthello* hello, void* output, size_t capacity) {
  constexpr Encoder kEncoder{kWriteClient.call, kWriteClient.code, "TLS ClientHello"};
  size_t size = helloSize(hello);
  // A size of 0 ends the call before hello is dereferenced, which matters because it may be null;
  // helloSize has refused it by then. The lambda owns a copy of the struct, so its views stay
  // intact even if the output covers the struct itself. The copy does not include the bytes they
  // point to.
  return size && kEncoder.encode(output, capacity, size,
                                 {hello->Random, hello->SessionId, hello->CipherSuites.Data,
                                  hello->CompressionMethods, hello->Extensions},
                                 [copy = *hello](ByteWriter& out) { writeHello(out, copy); });
}

bool zrtTlsServerHelloEncode(const ztlsserverhello* hello, void* output, size_t capacity) {
  constexpr Encoder kEncoder{kWriteServer.call, kWriteServer.code, "TLS ServerHello"};
  size_t size = helloSize(hello);
  // Only three views are listed, since the cipher suite and the compression method are plain
  // numbers that travel inside the copied struct.
  return size && kEncoder.encode(output, capacity, size,
                                 {hello->Random, hello->SessionId, hello->Extensions},
                                 [copy = *hello](ByteWriter& out) { writeHello(out, copy); });
}
