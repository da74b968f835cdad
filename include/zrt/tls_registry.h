/* The numbers of TLS 1.2 and 1.3, what the runtime supports of them, and how its TLS code fails.
 *
 * Errors have the domain "zrt.tls". Their code is a ztlserror, which names the phase that failed.
 * Their kind is ARGUMENT for a bad call, VALUE for something unsupported, RANGE for a size or a
 * limit, STATE for an unusable object, and PROTOCOL for what the peer sent. Parsers give the place
 * of a fault as the data "offset=N". A failure of a lower layer or a callback becomes the cause. */
#ifndef ZRT_TLS_REGISTRY_H
#define ZRT_TLS_REGISTRY_H

#include "zrt/error.h"

/* Only ZTLS_ERROR sets the current error. */
typedef enum ztlsresult {
  ZTLS_ERROR = -1,
  ZTLS_OK = 0,
  ZTLS_AGAIN = 1,
  ZTLS_CLOSED = 2
} ztlsresult;

/* Of cursors, searches and selections: DONE is the end, or nothing found. */
typedef enum ztlsitemresult {
  ZTLS_ITEM_ERROR = -1,
  ZTLS_ITEM_DONE = 0,
  ZTLS_ITEM_VALUE = 1
} ztlsitemresult;

typedef enum ztlserror {
  ZTLS_ERROR_ARGUMENT = 1,
  ZTLS_ERROR_VERSION = 2,
  ZTLS_ERROR_RECORD_TYPE = 3,
  ZTLS_ERROR_RECORD_VERSION = 4,
  ZTLS_ERROR_RECORD_SIZE = 5,
  ZTLS_ERROR_RECORD_BUFFER = 6, /* the caller's buffer is too small for the record */
  ZTLS_ERROR_ALERT = 7,
  ZTLS_ERROR_STATE = 8,
  ZTLS_ERROR_LIMIT = 9,
  ZTLS_ERROR_NEGOTIATION = 10,
  ZTLS_ERROR_KEY_EXCHANGE = 11,
  ZTLS_ERROR_CIPHER = 12,
  ZTLS_ERROR_HANDSHAKE = 13,
  ZTLS_ERROR_EXTENSION = 14,
  ZTLS_ERROR_TRANSCRIPT = 15,
  ZTLS_ERROR_KEY_DERIVATION = 16,
  ZTLS_ERROR_CERTIFICATE = 17,
  ZTLS_ERROR_IDENTITY = 18, /* our own certificate and key */
  ZTLS_ERROR_VERIFY = 19,   /* the peer's certificate and signatures */
  ZTLS_ERROR_RESUME = 20,
  ZTLS_ERROR_CLOSED = 21,
  ZTLS_ERROR_TRUNCATED = 22, /* the transport ended without close_notify */
  ZTLS_ERROR_INTERNAL = 23
} ztlserror;

typedef enum ztlsversion { ZTLS_VERSION_12 = 0x0303, ZTLS_VERSION_13 = 0x0304 } ztlsversion;

typedef enum ztlsrole { ZTLS_CLIENT = 1, ZTLS_SERVER = 2 } ztlsrole;

/* ---- Kinds of record, message, extension and alert ---- */

typedef enum ztlsrecordtype {
  ZTLS_RECORD_CHANGE_CIPHER_SPEC = 20,
  ZTLS_RECORD_ALERT = 21,
  ZTLS_RECORD_HANDSHAKE = 22,
  ZTLS_RECORD_APPLICATION_DATA = 23
} ztlsrecordtype;

typedef enum ztlshandshaketype {
  ZTLS_HANDSHAKE_HELLO_REQUEST = 0,
  ZTLS_HANDSHAKE_CLIENT_HELLO = 1,
  ZTLS_HANDSHAKE_SERVER_HELLO = 2,
  ZTLS_HANDSHAKE_NEW_SESSION_TICKET = 4,
  ZTLS_HANDSHAKE_END_OF_EARLY_DATA = 5,
  ZTLS_HANDSHAKE_ENCRYPTED_EXTENSIONS = 8,
  ZTLS_HANDSHAKE_CERTIFICATE = 11,
  ZTLS_HANDSHAKE_SERVER_KEY_EXCHANGE = 12,
  ZTLS_HANDSHAKE_CERTIFICATE_REQUEST = 13,
  ZTLS_HANDSHAKE_SERVER_HELLO_DONE = 14,
  ZTLS_HANDSHAKE_CERTIFICATE_VERIFY = 15,
  ZTLS_HANDSHAKE_CLIENT_KEY_EXCHANGE = 16,
  ZTLS_HANDSHAKE_FINISHED = 20,
  ZTLS_HANDSHAKE_CERTIFICATE_STATUS = 22,
  ZTLS_HANDSHAKE_SUPPLEMENTAL_DATA = 23,
  ZTLS_HANDSHAKE_KEY_UPDATE = 24,
  ZTLS_HANDSHAKE_COMPRESSED_CERTIFICATE = 25,
  ZTLS_HANDSHAKE_MESSAGE_HASH = 254
} ztlshandshaketype;

typedef enum ztlsextensiontype {
  ZTLS_EXTENSION_SERVER_NAME = 0,
  ZTLS_EXTENSION_MAX_FRAGMENT_LENGTH = 1,
  ZTLS_EXTENSION_STATUS_REQUEST = 5,
  ZTLS_EXTENSION_SUPPORTED_GROUPS = 10,
  ZTLS_EXTENSION_EC_POINT_FORMATS = 11,
  ZTLS_EXTENSION_SIGNATURE_ALGORITHMS = 13,
  ZTLS_EXTENSION_USE_SRTP = 14,
  ZTLS_EXTENSION_HEARTBEAT = 15,
  ZTLS_EXTENSION_ALPN = 16,
  ZTLS_EXTENSION_SIGNED_CERTIFICATE_TIMESTAMP = 18,
  ZTLS_EXTENSION_CLIENT_CERTIFICATE_TYPE = 19,
  ZTLS_EXTENSION_SERVER_CERTIFICATE_TYPE = 20,
  ZTLS_EXTENSION_PADDING = 21,
  ZTLS_EXTENSION_ENCRYPT_THEN_MAC = 22,
  ZTLS_EXTENSION_EXTENDED_MASTER_SECRET = 23,
  ZTLS_EXTENSION_COMPRESS_CERTIFICATE = 27,
  ZTLS_EXTENSION_RECORD_SIZE_LIMIT = 28,
  ZTLS_EXTENSION_SESSION_TICKET = 35,
  ZTLS_EXTENSION_PRE_SHARED_KEY = 41,
  ZTLS_EXTENSION_EARLY_DATA = 42,
  ZTLS_EXTENSION_SUPPORTED_VERSIONS = 43,
  ZTLS_EXTENSION_COOKIE = 44,
  ZTLS_EXTENSION_PSK_KEY_EXCHANGE_MODES = 45,
  ZTLS_EXTENSION_CERTIFICATE_AUTHORITIES = 47,
  ZTLS_EXTENSION_OID_FILTERS = 48,
  ZTLS_EXTENSION_POST_HANDSHAKE_AUTH = 49,
  ZTLS_EXTENSION_SIGNATURE_ALGORITHMS_CERT = 50,
  ZTLS_EXTENSION_KEY_SHARE = 51,
  ZTLS_EXTENSION_RENEGOTIATION_INFO = 65281
} ztlsextensiontype;

typedef enum ztlsalertlevel { ZTLS_ALERT_WARNING = 1, ZTLS_ALERT_FATAL = 2 } ztlsalertlevel;

typedef enum ztlsalert {
  ZTLS_ALERT_CLOSE_NOTIFY = 0,
  ZTLS_ALERT_UNEXPECTED_MESSAGE = 10,
  ZTLS_ALERT_BAD_RECORD_MAC = 20,
  ZTLS_ALERT_RECORD_OVERFLOW = 22,
  ZTLS_ALERT_HANDSHAKE_FAILURE = 40,
  ZTLS_ALERT_BAD_CERTIFICATE = 42,
  ZTLS_ALERT_UNSUPPORTED_CERTIFICATE = 43,
  ZTLS_ALERT_CERTIFICATE_REVOKED = 44,
  ZTLS_ALERT_CERTIFICATE_EXPIRED = 45,
  ZTLS_ALERT_CERTIFICATE_UNKNOWN = 46,
  ZTLS_ALERT_ILLEGAL_PARAMETER = 47,
  ZTLS_ALERT_UNKNOWN_CA = 48,
  ZTLS_ALERT_ACCESS_DENIED = 49,
  ZTLS_ALERT_DECODE_ERROR = 50,
  ZTLS_ALERT_DECRYPT_ERROR = 51,
  ZTLS_ALERT_PROTOCOL_VERSION = 70,
  ZTLS_ALERT_INSUFFICIENT_SECURITY = 71,
  ZTLS_ALERT_INTERNAL_ERROR = 80,
  ZTLS_ALERT_INAPPROPRIATE_FALLBACK = 86,
  ZTLS_ALERT_USER_CANCELED = 90,
  ZTLS_ALERT_MISSING_EXTENSION = 109,
  ZTLS_ALERT_UNSUPPORTED_EXTENSION = 110,
  ZTLS_ALERT_UNRECOGNIZED_NAME = 112,
  ZTLS_ALERT_BAD_CERTIFICATE_STATUS_RESPONSE = 113,
  ZTLS_ALERT_UNKNOWN_PSK_IDENTITY = 115,
  ZTLS_ALERT_CERTIFICATE_REQUIRED = 116,
  ZTLS_ALERT_NO_APPLICATION_PROTOCOL = 120
} ztlsalert;

/* ---- Cipher suites ---- */

/* Those that name a key exchange belong to TLS 1.2, the others to TLS 1.3. */
typedef enum ztlscipher {
  ZTLS_AES_128_GCM_SHA256 = 0x1301,
  ZTLS_AES_256_GCM_SHA384 = 0x1302,
  ZTLS_CHACHA20_POLY1305_SHA256 = 0x1303,
  ZTLS_ECDHE_ECDSA_AES_128_GCM_SHA256 = 0xC02B,
  ZTLS_ECDHE_ECDSA_AES_256_GCM_SHA384 = 0xC02C,
  ZTLS_ECDHE_RSA_AES_128_GCM_SHA256 = 0xC02F,
  ZTLS_ECDHE_RSA_AES_256_GCM_SHA384 = 0xC030,
  ZTLS_ECDHE_RSA_CHACHA20_POLY1305_SHA256 = 0xCCA8,
  ZTLS_ECDHE_ECDSA_CHACHA20_POLY1305_SHA256 = 0xCCA9
} ztlscipher;

/* No suite, but a signal among them: the client has fallen back to a lower version (RFC 7507). */
#define ZTLS_FALLBACK_SCSV 0x5600

typedef enum ztlshash { ZTLS_HASH_SHA256 = 1, ZTLS_HASH_SHA384 = 2 } ztlshash;

typedef enum ztlsaead { ZTLS_AEAD_AES_GCM = 1, ZTLS_AEAD_CHACHA20_POLY1305 = 2 } ztlsaead;

typedef enum ztlscipherauth {
  ZTLS_CIPHER_AUTH_INDEPENDENT = 0, /* TLS 1.3 */
  ZTLS_CIPHER_AUTH_RSA = 1,
  ZTLS_CIPHER_AUTH_ECDSA = 2 /* EdDSA keys too */
} ztlscipherauth;

/* Sizes are in bytes. */
typedef struct ztlscipherinfo {
  ztlscipher Cipher;
  ztlsversion Version;
  ztlshash Hash;
  ztlsaead Aead;
  ztlscipherauth Authentication;
  uint8 HashSize;
  uint8 KeySize;
  uint8 IvSize;            /* the part of the nonce that the key schedule gives */
  uint8 ExplicitNonceSize; /* the part that travels in each record */
  uint8 TagSize;
} ztlscipherinfo;

/* ---- Key exchange groups ---- */

/* Only SECP256R1, SECP384R1, X25519 and X448 are available. */
typedef enum ztlsnamedgroup {
  ZTLS_GROUP_SECP256R1 = 23,
  ZTLS_GROUP_SECP384R1 = 24,
  ZTLS_GROUP_SECP521R1 = 25,
  ZTLS_GROUP_X25519 = 29,
  ZTLS_GROUP_X448 = 30,
  ZTLS_GROUP_FFDHE2048 = 256,
  ZTLS_GROUP_FFDHE3072 = 257,
  ZTLS_GROUP_FFDHE4096 = 258,
  ZTLS_GROUP_FFDHE6144 = 259,
  ZTLS_GROUP_FFDHE8192 = 260
} ztlsnamedgroup;

typedef enum ztlsgroupkind {
  ZTLS_GROUP_KIND_XDH = 1, /* a public key is a u-coordinate */
  ZTLS_GROUP_KIND_ECDH = 2 /* a public key is an uncompressed point */
} ztlsgroupkind;

typedef struct ztlsgroupinfo {
  uint16 Group;
  ztlsgroupkind Kind;
  uint16 PrivateSize;
  uint16 PublicSize;
  uint16 SharedSize;
} ztlsgroupinfo;

/* ---- Signing keys and signature schemes ---- */

typedef enum ztlsidentitytype {
  ZTLS_IDENTITY_NONE = 0,
  ZTLS_IDENTITY_RSA = 1,
  ZTLS_IDENTITY_RSA_PSS = 2, /* an RSA key whose certificate restricts it to PSS */
  ZTLS_IDENTITY_ECDSA_P256 = 3,
  ZTLS_IDENTITY_ECDSA_P384 = 4,
  ZTLS_IDENTITY_ECDSA_P521 = 5,
  ZTLS_IDENTITY_ED25519 = 6,
  ZTLS_IDENTITY_ED448 = 7
} ztlsidentitytype;

typedef enum ztlssignature {
  ZTLS_SIGNATURE_RSA_PKCS1_SHA256 = 0x0401,
  ZTLS_SIGNATURE_ECDSA_SECP256R1_SHA256 = 0x0403,
  ZTLS_SIGNATURE_RSA_PKCS1_SHA384 = 0x0501,
  ZTLS_SIGNATURE_ECDSA_SECP384R1_SHA384 = 0x0503,
  ZTLS_SIGNATURE_RSA_PKCS1_SHA512 = 0x0601,
  ZTLS_SIGNATURE_ECDSA_SECP521R1_SHA512 = 0x0603,
  ZTLS_SIGNATURE_RSA_PSS_RSAE_SHA256 = 0x0804,
  ZTLS_SIGNATURE_RSA_PSS_RSAE_SHA384 = 0x0805,
  ZTLS_SIGNATURE_RSA_PSS_RSAE_SHA512 = 0x0806,
  ZTLS_SIGNATURE_ED25519 = 0x0807,
  ZTLS_SIGNATURE_ED448 = 0x0808,
  ZTLS_SIGNATURE_RSA_PSS_PSS_SHA256 = 0x0809,
  ZTLS_SIGNATURE_RSA_PSS_PSS_SHA384 = 0x080A,
  ZTLS_SIGNATURE_RSA_PSS_PSS_SHA512 = 0x080B
} ztlssignature;

typedef struct ztlssignatureinfo {
  ztlssignature Signature;
  ztlsidentitytype Identity; /* the key that it takes */
  uint8 HashSize;            /* 0 for EdDSA, which hashes by itself */
  ztlsversion Minimum;
  ztlsversion Maximum;
} ztlssignatureinfo;

/* ---- Questions. None of them sets an error, and all results live as long as the process. ---- */

/* "TLS 1.3", and the names that IANA lists. Anything else is "unknown", "unknown_handshake",
 * "unknown_extension" or "unknown_alert". */
ZRT_API cstr zrtTlsVersionName(uint16 iVersion);
ZRT_API cstr zrtTlsCipherName(ztlscipher eCipher);
ZRT_API cstr zrtTlsRecordName(ztlsrecordtype eType);
ZRT_API cstr zrtTlsHandshakeName(ztlshandshaketype eType);
ZRT_API cstr zrtTlsExtensionName(ztlsextensiontype eType);
ZRT_API cstr zrtTlsAlertName(ztlsalert eAlert);

/* NULL for what the runtime doesn't support. */
ZRT_API const ztlscipherinfo* zrtTlsCipherInfo(ztlscipher eCipher);
ZRT_API const ztlsgroupinfo* zrtTlsGroupInfo(uint16 iGroup);
ZRT_API const ztlssignatureinfo* zrtTlsSignatureInfo(ztlssignature eSignature);
ZRT_API bool zrtTlsGroupAvailable(uint16 iGroup);

/* Whether a server with this kind of key can use the suite. TLS 1.3 suites suit all, even NONE. */
ZRT_API bool zrtTlsCipherCompatible(ztlsversion eVersion, ztlscipher eCipher,
                                    ztlsidentitytype eIdentity);
/* Whether this kind of key can sign with the scheme. In TLS 1.2 an ECDSA scheme names only the
 * hash, so that it suits every curve. */
ZRT_API bool zrtTlsSignatureCompatible(ztlsversion eVersion, ztlssignature eSignature,
                                       ztlsidentitytype eIdentity);

#endif
