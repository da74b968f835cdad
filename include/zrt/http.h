/* The grammar that all versions of HTTP share (RFC 9110): tokens, fields, parameters, methods,
 * statuses, hosts and request targets. Parsers are strict; only empty list elements are skipped.
 *
 * For this header and the http_* headers beside it:
 * - Results borrow the text that they were read from. Nothing keeps state or allocates, except the
 *   Build functions, which return a zero-terminated text for zrtFree (their `pSize` may be NULL).
 * - Outputs must not overlap an input or each other (ZERR_ARGUMENT). Bad syntax is ZERR_VALUE.
 * - A writer given no output and capacity 0 stores the size that it needs. Given too little room it
 *   stores that size too, fails with ZERR_RANGE and writes nothing. It adds no terminator.
 * - An iterator starts at offset 0 or with a fresh cursor, and doesn't move when it fails. */
#ifndef ZRT_HTTP_H
#define ZRT_HTTP_H

#include "zrt/error.h"

typedef enum zhttpnext { ZHTTP_NEXT_ERROR = -1, ZHTTP_NEXT_END = 0, ZHTTP_NEXT_ITEM = 1 } zhttpnext;

typedef enum zhttpversion { ZHTTP_VERSION_1_0 = 10, ZHTTP_VERSION_1_1 = 11 } zhttpversion;

/* ---- Tokens ---- */

/* The tests in this header answer false without an error, unless an argument is unusable. */
ZRT_API ZRT_NODISCARD bool zrtHttpTokenValid(zstrview tText);
/* Compares without regard to ASCII case; the texts need not be tokens. */
ZRT_API bool zrtHttpTokenEqual(zstrview tLeft, zstrview tRight);
/* Strips spaces and tabs from both ends. */
ZRT_API zstrview zrtHttpOwsTrim(zstrview tText);

/* One step over "a, b". A bad element is found only when it is reached. */
ZRT_API zhttpnext zrtHttpTokenNext(zstrview tList, size_t* pOffset, zstrview* pToken);
/* ListHas and ListCount check the whole list. */
ZRT_API bool zrtHttpTokenListHas(zstrview tList, zstrview tToken);
ZRT_API bool zrtHttpTokenListCount(zstrview tList, size_t* pCount);
ZRT_API bool zrtHttpTokenListWrite(const zstrview* pTokens, size_t iCount, void* pOutput,
                                   size_t iCapacity, size_t* pSize);
ZRT_API str zrtHttpTokenListBuild(const zstrview* pTokens, size_t iCount, size_t* pSize);

/* ---- Fields ---- */

/* A parsed value has no white space at its ends. */
typedef struct zhttpfield {
  zstrview Name;
  zstrview Value;
} zhttpfield;

ZRT_API bool zrtHttpFieldNameEqual(zstrview tLeft, zstrview tRight);
/* No control byte but the tab. Also the rule for a reason phrase. */
ZRT_API ZRT_NODISCARD bool zrtHttpFieldValueValid(zstrview tValue);
/* Splits one line, given without its CRLF. A malformed line is false without an error. */
ZRT_API bool zrtHttpFieldParse(zstrview tLine, zhttpfield* pField);
/* A block is field lines without the empty line after them; the last may lack its CRLF. */
ZRT_API zhttpnext zrtHttpFieldNext(zstrview tBlock, size_t* pOffset, zhttpfield* pField);
ZRT_API bool zrtHttpFieldBlockCount(zstrview tBlock, size_t* pCount);
/* "Name: Value" CRLF. The block form writes each field so, and then the empty line. */
ZRT_API bool zrtHttpFieldWrite(const zhttpfield* pField, void* pOutput, size_t iCapacity,
                               size_t* pSize);
ZRT_API bool zrtHttpFieldBlockWrite(const zhttpfield* pFields, size_t iCount, void* pOutput,
                                    size_t iCapacity, size_t* pSize);

/* The index of the first such field from `iStart` on, or ZRT_NPOS. */
ZRT_API size_t zrtHttpFieldFind(const zhttpfield* pFields, size_t iCount, zstrview tName,
                                size_t iStart);
ZRT_API const zhttpfield* zrtHttpFieldGet(const zhttpfield* pFields, size_t iCount, zstrview tName);
ZRT_API size_t zrtHttpFieldCount(const zhttpfield* pFields, size_t iCount, zstrview tName);
/* ITEM for exactly one such field, END for none, ERROR for more. */
ZRT_API zhttpnext zrtHttpFieldGetUnique(const zhttpfield* pFields, size_t iCount, zstrview tName,
                                        const zhttpfield** ppField);

/* Walks one token list that is spread over all fields of a name. The members are private. */
typedef struct zhttpfieldtokencursor {
  const zhttpfield* Source;
  zstrview Name;
  size_t Count;
  size_t Field;
  size_t Offset;
  uint8 Validated;
  uint8 Required;
} zhttpfieldtokencursor;

/* These check every field of the name before they answer. */
ZRT_API void zrtHttpFieldTokenCursorInit(zhttpfieldtokencursor* pCursor);
ZRT_API zhttpnext zrtHttpFieldTokenNext(const zhttpfield* pFields, size_t iCount, zstrview tName,
                                        zhttpfieldtokencursor* pCursor, zstrview* pToken);
ZRT_API bool zrtHttpFieldTokenCount(const zhttpfield* pFields, size_t iCount, zstrview tName,
                                    size_t* pCount);
ZRT_API zhttpnext zrtHttpFieldTokenFind(const zhttpfield* pFields, size_t iCount, zstrview tName,
                                        zstrview tToken);

/* ---- Quoted strings ---- */

/* False with ZERR_VALUE for a bad byte between the quotes, without an error if they are missing. */
ZRT_API ZRT_NODISCARD bool zrtHttpQuotedValid(zstrview tQuoted);
/* Writers that take the quotes and escapes off, and put them on. */
ZRT_API bool zrtHttpQuotedRead(zstrview tQuoted, void* pOutput, size_t iCapacity, size_t* pSize);
ZRT_API bool zrtHttpQuotedWrite(zstrview tValue, void* pOutput, size_t iCapacity, size_t* pSize);
ZRT_API str zrtHttpQuotedBuild(zstrview tValue, size_t* pSize);

/* ---- Parameters (a=b; c) and directives (a=b, c) ---- */

typedef enum zhttpparamflags {
  ZHTTP_PARAM_NONE = 0,
  ZHTTP_PARAM_HAS_VALUE = 0x01,
  ZHTTP_PARAM_QUOTED = 0x02 /* only together with HAS_VALUE */
} zhttpparamflags;

typedef struct zhttpparam {
  zstrview Name;
  zstrview Value; /* if quoted: what stands between the quotes, still escaped */
  uint32 Flags;
} zhttpparam;

/* Parameters allow no empty element, directives do. Count and Find check the whole text. */
ZRT_API zhttpnext zrtHttpParamNext(zstrview tParameters, size_t* pOffset, zhttpparam* pParam);
ZRT_API bool zrtHttpParamCount(zstrview tParameters, size_t* pCount);
ZRT_API zhttpnext zrtHttpParamFind(zstrview tParameters, zstrview tName, zhttpparam* pParam);
ZRT_API zhttpnext zrtHttpDirectiveNext(zstrview tDirectives, size_t* pOffset, zhttpparam* pParam);
ZRT_API bool zrtHttpDirectiveCount(zstrview tDirectives, size_t* pCount);
ZRT_API zhttpnext zrtHttpDirectiveFind(zstrview tDirectives, zstrview tName, zhttpparam* pParam);

/* Whether the value, unescaped, is a token, and is that token in any case. */
ZRT_API ZRT_NODISCARD bool zrtHttpParamTokenValid(const zhttpparam* pParam);
ZRT_API bool zrtHttpParamTokenEqual(const zhttpparam* pParam, zstrview tToken);

/* Yields a parameter's value, unescaped, byte by byte. The members are private. */
typedef struct zhttpparamvaluecursor {
  const zhttpparam* Source;
  cstr Value;
  size_t ValueSize;
  size_t Offset;
  uint32 Flags;
  uint8 Validated;
} zhttpparamvaluecursor;

ZRT_API void zrtHttpParamValueCursorInit(zhttpparamvaluecursor* pCursor);
ZRT_API zhttpnext zrtHttpParamValueNext(const zhttpparam* pParam, zhttpparamvaluecursor* pCursor,
                                        uint8* pByte);
/* Writes the value, unescaped. */
ZRT_API bool zrtHttpParamValueWrite(const zhttpparam* pParam, void* pOutput, size_t iCapacity,
                                    size_t* pSize);
/* Writes a parameter from a plain value, which is escaped if the flags say QUOTED. */
ZRT_API bool zrtHttpParamWrite(zstrview tName, zstrview tValue, uint32 iFlags, void* pOutput,
                               size_t iCapacity, size_t* pSize);
ZRT_API str zrtHttpParamBuild(zstrview tName, zstrview tValue, uint32 iFlags, size_t* pSize);

/* ---- Weights, in thousandths ---- */

#define ZHTTP_QUALITY_MAX 1000

typedef struct zhttpweightedtoken {
  zstrview Token;
  uint16 Quality;
} zhttpweightedtoken;

ZRT_API bool zrtHttpQualityParse(zstrview tText, uint16* pQuality);
/* One step over "gzip;q=0.8, deflate". */
ZRT_API zhttpnext zrtHttpWeightedTokenNext(zstrview tList, size_t* pOffset,
                                           zhttpweightedtoken* pItem);

/* ---- Methods, statuses and Content-Length ---- */

/* Single bits, so that a set of methods is their sum. */
typedef enum zhttpmethod {
  ZHTTP_METHOD_INVALID = 0,
  ZHTTP_METHOD_OTHER = 0x001, /* any other token, "get" for one */
  ZHTTP_METHOD_GET = 0x002,
  ZHTTP_METHOD_HEAD = 0x004,
  ZHTTP_METHOD_POST = 0x008,
  ZHTTP_METHOD_PUT = 0x010,
  ZHTTP_METHOD_DELETE = 0x020,
  ZHTTP_METHOD_CONNECT = 0x040,
  ZHTTP_METHOD_OPTIONS = 0x080,
  ZHTTP_METHOD_TRACE = 0x100,
  ZHTTP_METHOD_PATCH = 0x200
} zhttpmethod;

#define ZHTTP_METHOD_CRUD                                                         \
  (ZHTTP_METHOD_GET | ZHTTP_METHOD_POST | ZHTTP_METHOD_PUT | ZHTTP_METHOD_PATCH | \
   ZHTTP_METHOD_DELETE)
#define ZHTTP_METHOD_ANY 0x3FF

typedef enum zhttpstatus {
  ZHTTP_STATUS_CONTINUE = 100,
  ZHTTP_STATUS_SWITCHING_PROTOCOLS = 101,
  ZHTTP_STATUS_PROCESSING = 102,
  ZHTTP_STATUS_EARLY_HINTS = 103,
  ZHTTP_STATUS_OK = 200,
  ZHTTP_STATUS_CREATED = 201,
  ZHTTP_STATUS_ACCEPTED = 202,
  ZHTTP_STATUS_NON_AUTHORITATIVE_INFORMATION = 203,
  ZHTTP_STATUS_NO_CONTENT = 204,
  ZHTTP_STATUS_RESET_CONTENT = 205,
  ZHTTP_STATUS_PARTIAL_CONTENT = 206,
  ZHTTP_STATUS_MULTI_STATUS = 207,
  ZHTTP_STATUS_ALREADY_REPORTED = 208,
  ZHTTP_STATUS_IM_USED = 226,
  ZHTTP_STATUS_MULTIPLE_CHOICES = 300,
  ZHTTP_STATUS_MOVED_PERMANENTLY = 301,
  ZHTTP_STATUS_FOUND = 302,
  ZHTTP_STATUS_SEE_OTHER = 303,
  ZHTTP_STATUS_NOT_MODIFIED = 304,
  ZHTTP_STATUS_USE_PROXY = 305,
  ZHTTP_STATUS_TEMPORARY_REDIRECT = 307,
  ZHTTP_STATUS_PERMANENT_REDIRECT = 308,
  ZHTTP_STATUS_BAD_REQUEST = 400,
  ZHTTP_STATUS_UNAUTHORIZED = 401,
  ZHTTP_STATUS_PAYMENT_REQUIRED = 402,
  ZHTTP_STATUS_FORBIDDEN = 403,
  ZHTTP_STATUS_NOT_FOUND = 404,
  ZHTTP_STATUS_METHOD_NOT_ALLOWED = 405,
  ZHTTP_STATUS_NOT_ACCEPTABLE = 406,
  ZHTTP_STATUS_PROXY_AUTHENTICATION_REQUIRED = 407,
  ZHTTP_STATUS_REQUEST_TIMEOUT = 408,
  ZHTTP_STATUS_CONFLICT = 409,
  ZHTTP_STATUS_GONE = 410,
  ZHTTP_STATUS_LENGTH_REQUIRED = 411,
  ZHTTP_STATUS_PRECONDITION_FAILED = 412,
  ZHTTP_STATUS_CONTENT_TOO_LARGE = 413,
  ZHTTP_STATUS_URI_TOO_LONG = 414,
  ZHTTP_STATUS_UNSUPPORTED_MEDIA_TYPE = 415,
  ZHTTP_STATUS_RANGE_NOT_SATISFIABLE = 416,
  ZHTTP_STATUS_EXPECTATION_FAILED = 417,
  ZHTTP_STATUS_MISDIRECTED_REQUEST = 421,
  ZHTTP_STATUS_UNPROCESSABLE_CONTENT = 422,
  ZHTTP_STATUS_LOCKED = 423,
  ZHTTP_STATUS_FAILED_DEPENDENCY = 424,
  ZHTTP_STATUS_TOO_EARLY = 425,
  ZHTTP_STATUS_UPGRADE_REQUIRED = 426,
  ZHTTP_STATUS_PRECONDITION_REQUIRED = 428,
  ZHTTP_STATUS_TOO_MANY_REQUESTS = 429,
  ZHTTP_STATUS_REQUEST_HEADER_FIELDS_TOO_LARGE = 431,
  ZHTTP_STATUS_UNAVAILABLE_FOR_LEGAL_REASONS = 451,
  ZHTTP_STATUS_INTERNAL_SERVER_ERROR = 500,
  ZHTTP_STATUS_NOT_IMPLEMENTED = 501,
  ZHTTP_STATUS_BAD_GATEWAY = 502,
  ZHTTP_STATUS_SERVICE_UNAVAILABLE = 503,
  ZHTTP_STATUS_GATEWAY_TIMEOUT = 504,
  ZHTTP_STATUS_HTTP_VERSION_NOT_SUPPORTED = 505,
  ZHTTP_STATUS_VARIANT_ALSO_NEGOTIATES = 506,
  ZHTTP_STATUS_INSUFFICIENT_STORAGE = 507,
  ZHTTP_STATUS_LOOP_DETECTED = 508,
  ZHTTP_STATUS_NOT_EXTENDED = 510,
  ZHTTP_STATUS_NETWORK_AUTHENTICATION_REQUIRED = 511
} zhttpstatus;

/* Methods are compared with their case. */
ZRT_API zhttpmethod zrtHttpMethodParse(zstrview tMethod);
ZRT_API bool zrtHttpMethodEqual(zstrview tLeft, zstrview tRight);
ZRT_API bool zrtHttpMethodSafe(zstrview tMethod);
ZRT_API bool zrtHttpMethodIdempotent(zstrview tMethod);
/* Whether a response of this status to a request of this method may have content. */
ZRT_API bool zrtHttpResponseContentAllowed(zstrview tMethod, uint16 iStatus);
/* The registered reason phrase, or an empty view. */
ZRT_API zstrview zrtHttpStatusText(uint16 iStatus);
/* A decimal number, or a list that repeats one. */
ZRT_API bool zrtHttpContentLengthParse(zstrview tValue, uint64* pLength);

/* ---- Hosts and request targets ---- */

#define ZHTTP_AUTHORITY_HAS_PORT 0x1u   /* there is a ':' */
#define ZHTTP_AUTHORITY_IP_LITERAL 0x2u /* the host stood in brackets */
#define ZHTTP_AUTHORITY_PORT_EMPTY 0x4u /* no digit follows the ':' */
#define ZHTTP_AUTHORITY_PORT_VALUE 0x8u /* the digits fit into Port */

typedef struct zhttpauthority {
  uint32 Flags;
  uint16 Port;
  zstrview Text;
  zstrview Host; /* without brackets; may be empty */
  zstrview PortText;
} zhttpauthority;

typedef enum zhttptargetform {
  ZHTTP_TARGET_ORIGIN = 1,    /* /path?query */
  ZHTTP_TARGET_ABSOLUTE = 2,  /* scheme://host/path?query */
  ZHTTP_TARGET_AUTHORITY = 3, /* host:port, for CONNECT */
  ZHTTP_TARGET_ASTERISK = 4   /* for OPTIONS */
} zhttptargetform;

#define ZHTTP_TARGET_HAS_SCHEME 0x1u
#define ZHTTP_TARGET_HAS_AUTHORITY 0x2u
#define ZHTTP_TARGET_HAS_QUERY 0x4u

/* Nothing in it is decoded or normalised. */
typedef struct zhttptarget {
  zhttptargetform Form;
  uint32 Flags;
  zstrview Method;
  zstrview Text;
  zstrview Scheme;
  zstrview Authority;
  zstrview Path;
  zstrview Query; /* without the '?' */
  zhttpauthority Host;
} zhttptarget;

/* The value of a Host field: host and optional port, no user. It may be empty. */
ZRT_API bool zrtHttpHostParse(zstrview tValue, zhttpauthority* pAuthority);
ZRT_API ZRT_NODISCARD bool zrtHttpHostValid(zstrview tValue);
ZRT_API bool zrtHttpHostEqual(zstrview tLeft, zstrview tRight);
/* Whether a parameter's value, unescaped, is such a host. */
ZRT_API ZRT_NODISCARD bool zrtHttpParamHostValid(const zhttpparam* pParam);
/* Addresses as RFC 3986 writes them: no leading zeros, no zone, no brackets. */
ZRT_API ZRT_NODISCARD bool zrtHttpIpv4Valid(zstrview tValue);
ZRT_API ZRT_NODISCARD bool zrtHttpIpv6Valid(zstrview tValue);
/* Whether the members of a record, which may be hand-made, agree with each other. */
ZRT_API ZRT_NODISCARD bool zrtHttpAuthorityValid(const zhttpauthority* pAuthority);
/* The port, or `iDefault` if none is written. ZERR_RANGE for one above 65535. */
ZRT_API bool zrtHttpAuthorityPort(const zhttpauthority* pAuthority, uint16 iDefault, uint16* pPort);

ZRT_API bool zrtHttpTargetParse(zstrview tMethod, zstrview tText, zhttptarget* pTarget);
/* Whom a request is for: the target's own authority if its form has one, else the Host field's. */
ZRT_API bool zrtHttpTargetAuthority(const zhttptarget* pTarget, zstrview tHost,
                                    zhttpauthority* pAuthority);

#endif
