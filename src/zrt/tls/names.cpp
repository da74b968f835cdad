// The names of the protocol's numbers, for diagnostics.
#include <span>

#include "zrt/tls_registry.h"

namespace zrt::tls {
namespace {

// One row of a table that maps a number to its text. The tables below differ only in their rows,
// so nameIn can search them all.
struct Name {
  // Wide enough for the one-byte record, handshake and alert types as well as for the two-byte
  // versions, ciphers and extensions.
  uint32 value;
  // Points to a string literal, so it stays valid for the whole run of the program and nobody has
  // to free it.
  cstr text;
};

// Older versions have no row, so a peer's TLS 1.0 shows up as "unknown".
constexpr Name kVersions[] = {{ZTLS_VERSION_12, "TLS 1.2"}, {ZTLS_VERSION_13, "TLS 1.3"}};

// The first three are TLS 1.3 suites, whose names mention neither key exchange nor signature. The
// others are TLS 1.2 suites, and their texts contain the "WITH" that the constants leave out.
constexpr Name kCiphers[] = {
    {ZTLS_AES_128_GCM_SHA256, "TLS_AES_128_GCM_SHA256"},
    {ZTLS_AES_256_GCM_SHA384, "TLS_AES_256_GCM_SHA384"},
    {ZTLS_CHACHA20_POLY1305_SHA256, "TLS_CHACHA20_POLY1305_SHA256"},
    {ZTLS_ECDHE_ECDSA_AES_128_GCM_SHA256, "TLS_ECDHE_ECDSA_WITH_AES_128_GCM_SHA256"},
    {ZTLS_ECDHE_ECDSA_AES_256_GCM_SHA384, "TLS_ECDHE_ECDSA_WITH_AES_256_GCM_SHA384"},
    {ZTLS_ECDHE_ECDSA_CHACHA20_POLY1305_SHA256, "TLS_ECDHE_ECDSA_WITH_CHACHA20_POLY1305_SHA256"},
    {ZTLS_ECDHE_RSA_AES_128_GCM_SHA256, "TLS_ECDHE_RSA_WITH_AES_128_GCM_SHA256"},
    {ZTLS_ECDHE_RSA_AES_256_GCM_SHA384, "TLS_ECDHE_RSA_WITH_AES_256_GCM_SHA384"},
    {ZTLS_ECDHE_RSA_CHACHA20_POLY1305_SHA256, "TLS_ECDHE_RSA_WITH_CHACHA20_POLY1305_SHA256"},
};

// The texts use the lowercase spelling of the TLS specifications, as do the tables for handshakes,
// extensions and alerts. That makes them easy to match with other tools' traces.
constexpr Name kRecords[] = {
    {ZTLS_RECORD_CHANGE_CIPHER_SPEC, "change_cipher_spec"},
    {ZTLS_RECORD_ALERT, "alert"},
    {ZTLS_RECORD_HANDSHAKE, "handshake"},
    {ZTLS_RECORD_APPLICATION_DATA, "application_data"},
};

// Covers both versions in one table: server_key_exchange, for example, belongs to TLS 1.2 and
// encrypted_extensions to TLS 1.3. The last row, message_hash, is never sent; it stands in the
// transcript for the first ClientHello after a HelloRetryRequest.
constexpr Name kHandshakes[] = {
    {ZTLS_HANDSHAKE_HELLO_REQUEST, "hello_request"},
    {ZTLS_HANDSHAKE_CLIENT_HELLO, "client_hello"},
    {ZTLS_HANDSHAKE_SERVER_HELLO, "server_hello"},
    {ZTLS_HANDSHAKE_NEW_SESSION_TICKET, "new_session_ticket"},
    {ZTLS_HANDSHAKE_END_OF_EARLY_DATA, "end_of_early_data"},
    {ZTLS_HANDSHAKE_ENCRYPTED_EXTENSIONS, "encrypted_extensions"},
    {ZTLS_HANDSHAKE_CERTIFICATE, "certificate"},
    {ZTLS_HANDSHAKE_SERVER_KEY_EXCHANGE, "server_key_exchange"},
    {ZTLS_HANDSHAKE_CERTIFICATE_REQUEST, "certificate_request"},
    {ZTLS_HANDSHAKE_SERVER_HELLO_DONE, "server_hello_done"},
    {ZTLS_HANDSHAKE_CERTIFICATE_VERIFY, "certificate_verify"},
    {ZTLS_HANDSHAKE_CLIENT_KEY_EXCHANGE, "client_key_exchange"},
    {ZTLS_HANDSHAKE_FINISHED, "finished"},
    {ZTLS_HANDSHAKE_CERTIFICATE_STATUS, "certificate_status"},
    {ZTLS_HANDSHAKE_SUPPLEMENTAL_DATA, "supplemental_data"},
    {ZTLS_HANDSHAKE_KEY_UPDATE, "key_update"},
    {ZTLS_HANDSHAKE_COMPRESSED_CERTIFICATE, "compressed_certificate"},
    {ZTLS_HANDSHAKE_MESSAGE_HASH, "message_hash"},
};

// The ALPN row spells out the registered name, which is longer than its constant. Peers may well
// send types without a row, such as the reserved GREASE values, so the fallback text is an
// ordinary result here and no sign of a broken message.
constexpr Name kExtensions[] = {
    {ZTLS_EXTENSION_SERVER_NAME, "server_name"},
    {ZTLS_EXTENSION_MAX_FRAGMENT_LENGTH, "max_fragment_length"},
    {ZTLS_EXTENSION_STATUS_REQUEST, "status_request"},
    {ZTLS_EXTENSION_SUPPORTED_GROUPS, "supported_groups"},
    {ZTLS_EXTENSION_EC_POINT_FORMATS, "ec_point_formats"},
    {ZTLS_EXTENSION_SIGNATURE_ALGORITHMS, "signature_algorithms"},
    {ZTLS_EXTENSION_USE_SRTP, "use_srtp"},
    {ZTLS_EXTENSION_HEARTBEAT, "heartbeat"},
    {ZTLS_EXTENSION_ALPN, "application_layer_protocol_negotiation"},
    {ZTLS_EXTENSION_SIGNED_CERTIFICATE_TIMESTAMP, "signed_certificate_timestamp"},
    {ZTLS_EXTENSION_CLIENT_CERTIFICATE_TYPE, "client_certificate_type"},
    {ZTLS_EXTENSION_SERVER_CERTIFICATE_TYPE, "server_certificate_type"},
    {ZTLS_EXTENSION_PADDING, "padding"},
    {ZTLS_EXTENSION_ENCRYPT_THEN_MAC, "encrypt_then_mac"},
    {ZTLS_EXTENSION_EXTENDED_MASTER_SECRET, "extended_master_secret"},
    {ZTLS_EXTENSION_COMPRESS_CERTIFICATE, "compress_certificate"},
    {ZTLS_EXTENSION_RECORD_SIZE_LIMIT, "record_size_limit"},
    {ZTLS_EXTENSION_SESSION_TICKET, "session_ticket"},
    {ZTLS_EXTENSION_PRE_SHARED_KEY, "pre_shared_key"},
    {ZTLS_EXTENSION_EARLY_DATA, "early_data"},
    {ZTLS_EXTENSION_SUPPORTED_VERSIONS, "supported_versions"},
    {ZTLS_EXTENSION_COOKIE, "cookie"},
    {ZTLS_EXTENSION_PSK_KEY_EXCHANGE_MODES, "psk_key_exchange_modes"},
    {ZTLS_EXTENSION_CERTIFICATE_AUTHORITIES, "certificate_authorities"},
    {ZTLS_EXTENSION_OID_FILTERS, "oid_filters"},
    {ZTLS_EXTENSION_POST_HANDSHAKE_AUTH, "post_handshake_auth"},
    {ZTLS_EXTENSION_SIGNATURE_ALGORITHMS_CERT, "signature_algorithms_cert"},
    {ZTLS_EXTENSION_KEY_SHARE, "key_share"},
    {ZTLS_EXTENSION_RENEGOTIATION_INFO, "renegotiation_info"},
};

// zrtTlsAlertParse lets any description byte through, so a number without a row can arrive from a
// peer and gets the fallback text.
constexpr Name kAlerts[] = {
    {ZTLS_ALERT_CLOSE_NOTIFY, "close_notify"},
    {ZTLS_ALERT_UNEXPECTED_MESSAGE, "unexpected_message"},
    {ZTLS_ALERT_BAD_RECORD_MAC, "bad_record_mac"},
    {ZTLS_ALERT_RECORD_OVERFLOW, "record_overflow"},
    {ZTLS_ALERT_HANDSHAKE_FAILURE, "handshake_failure"},
    {ZTLS_ALERT_BAD_CERTIFICATE, "bad_certificate"},
    {ZTLS_ALERT_UNSUPPORTED_CERTIFICATE, "unsupported_certificate"},
    {ZTLS_ALERT_CERTIFICATE_REVOKED, "certificate_revoked"},
    {ZTLS_ALERT_CERTIFICATE_EXPIRED, "certificate_expired"},
    {ZTLS_ALERT_CERTIFICATE_UNKNOWN, "certificate_unknown"},
    {ZTLS_ALERT_ILLEGAL_PARAMETER, "illegal_parameter"},
    {ZTLS_ALERT_UNKNOWN_CA, "unknown_ca"},
    {ZTLS_ALERT_ACCESS_DENIED, "access_denied"},
    {ZTLS_ALERT_DECODE_ERROR, "decode_error"},
    {ZTLS_ALERT_DECRYPT_ERROR, "decrypt_error"},
    {ZTLS_ALERT_PROTOCOL_VERSION, "protocol_version"},
    {ZTLS_ALERT_INSUFFICIENT_SECURITY, "insufficient_security"},
    {ZTLS_ALERT_INTERNAL_ERROR, "internal_error"},
    {ZTLS_ALERT_INAPPROPRIATE_FALLBACK, "inappropriate_fallback"},
    {ZTLS_ALERT_USER_CANCELED, "user_canceled"},
    {ZTLS_ALERT_MISSING_EXTENSION, "missing_extension"},
    {ZTLS_ALERT_UNSUPPORTED_EXTENSION, "unsupported_extension"},
    {ZTLS_ALERT_UNRECOGNIZED_NAME, "unrecognized_name"},
    {ZTLS_ALERT_BAD_CERTIFICATE_STATUS_RESPONSE, "bad_certificate_status_response"},
    {ZTLS_ALERT_UNKNOWN_PSK_IDENTITY, "unknown_psk_identity"},
    {ZTLS_ALERT_CERTIFICATE_REQUIRED, "certificate_required"},
    {ZTLS_ALERT_NO_APPLICATION_PROTOCOL, "no_application_protocol"},
};

// Searches the table from the front and returns the text of the first match, or `otherwise`. As
// all callers here pass literals, the result is never null and needs no check before it is
// printed.
cstr nameIn(std::span<const Name> names, uint32 value, cstr otherwise = "unknown") {
  for (const Name& name : names) {
    // For TLS 1.3 in kVersions the first row does not match and the second returns "TLS 1.3". Rows
    // need no particular order, but if a number stood there twice the later row would never be
    // reached.
    if (name.value == value) return name.text;
  }
  return otherwise;
}

}  // namespace
}  // namespace zrt::tls

using namespace zrt::tls;

// Takes a plain number, so a version read from the wire can be named without first being cast to
// ztlsversion.
cstr zrtTlsVersionName(uint16 version) { return nameIn(kVersions, version); }
// The enum converts implicitly to the uint32 that nameIn takes. The same holds for the functions
// below, which would stop compiling if these became scoped enums.
cstr zrtTlsCipherName(ztlscipher cipher) { return nameIn(kCiphers, cipher); }
cstr zrtTlsRecordName(ztlsrecordtype type) { return nameIn(kRecords, type); }
// Has its own fallback text, so that a message still says what sort of number was not recognized.
// Versions, ciphers and records get the plain "unknown".
cstr zrtTlsAlertName(ztlsalert alert) { return nameIn(kAlerts, alert, "unknown_alert"); }

cstr zrtTlsHandshakeName(ztlshandshaketype type) {
  return nameIn(kHandshakes, type, "unknown_handshake");
}

cstr zrtTlsExtensionName(ztlsextensiontype type) {
  return nameIn(kExtensions, type, "unknown_extension");
}
