// Methods, statuses and Content-Length.
#include "zrt/http/semantics.h"

#include <charconv>

namespace zrt::http {
namespace {

// The method codes serve as bits here, so one AND tests whether a method is in the set. That holds
// only while the codes for OTHER and INVALID share no bit with the four listed.
constexpr uint32 kSafeMethods =
    ZHTTP_METHOD_GET | ZHTTP_METHOD_HEAD | ZHTTP_METHOD_OPTIONS | ZHTTP_METHOD_TRACE;

// A code that isn't listed, such as 299 or 418, gives an empty phrase and no error.
std::string_view reasonPhrase(uint16 status) {
  // clang-format off
  switch (status) {
    case 100: return "Continue";
    case 101: return "Switching Protocols";
    case 102: return "Processing";
    case 103: return "Early Hints";
    case 200: return "OK";
    case 201: return "Created";
    case 202: return "Accepted";
    case 203: return "Non-Authoritative Information";
    case 204: return "No Content";
    case 205: return "Reset Content";
    case 206: return "Partial Content";
    case 207: return "Multi-Status";
    case 208: return "Already Reported";
    case 226: return "IM Used";
    case 300: return "Multiple Choices";
    case 301: return "Moved Permanently";
    case 302: return "Found";
    case 303: return "See Other";
    case 304: return "Not Modified";
    case 305: return "Use Proxy";
    case 307: return "Temporary Redirect";
    case 308: return "Permanent Redirect";
    case 400: return "Bad Request";
    case 401: return "Unauthorized";
    case 402: return "Payment Required";
    case 403: return "Forbidden";
    case 404: return "Not Found";
    case 405: return "Method Not Allowed";
    case 406: return "Not Acceptable";
    case 407: return "Proxy Authentication Required";
    case 408: return "Request Timeout";
    case 409: return "Conflict";
    case 410: return "Gone";
    case 411: return "Length Required";
    case 412: return "Precondition Failed";
    case 413: return "Content Too Large";
    case 414: return "URI Too Long";
    case 415: return "Unsupported Media Type";
    case 416: return "Range Not Satisfiable";
    case 417: return "Expectation Failed";
    case 421: return "Misdirected Request";
    case 422: return "Unprocessable Content";
    case 423: return "Locked";
    case 424: return "Failed Dependency";
    case 425: return "Too Early";
    case 426: return "Upgrade Required";
    case 428: return "Precondition Required";
    case 429: return "Too Many Requests";
    case 431: return "Request Header Fields Too Large";
    case 451: return "Unavailable For Legal Reasons";
    case 500: return "Internal Server Error";
    case 501: return "Not Implemented";
    case 502: return "Bad Gateway";
    case 503: return "Service Unavailable";
    case 504: return "Gateway Timeout";
    case 505: return "HTTP Version Not Supported";
    case 506: return "Variant Also Negotiates";
    case 507: return "Insufficient Storage";
    case 508: return "Loop Detected";
    case 510: return "Not Extended";
    case 511: return "Network Authentication Required";
    default: return {};
  }
  // clang-format on
}

}  // namespace

// Names are compared with their case, so "GET" has its own code while "get" is a valid token and
// comes back as OTHER. Text that isn't a token, the empty string included, is INVALID.
zhttpmethod classifyMethod(std::string_view method) {
  if (method == "GET") return ZHTTP_METHOD_GET;
  if (method == "POST") return ZHTTP_METHOD_POST;
  if (method == "HEAD") return ZHTTP_METHOD_HEAD;
  if (method == "PUT") return ZHTTP_METHOD_PUT;
  if (method == "DELETE") return ZHTTP_METHOD_DELETE;
  if (method == "CONNECT") return ZHTTP_METHOD_CONNECT;
  if (method == "OPTIONS") return ZHTTP_METHOD_OPTIONS;
  if (method == "TRACE") return ZHTTP_METHOD_TRACE;
  if (method == "PATCH") return ZHTTP_METHOD_PATCH;
  return isToken(method) ? ZHTTP_METHOD_OTHER : ZHTTP_METHOD_INVALID;
}

// Takes one number or a comma list that repeats the same number, so "5, 5" is a valid 5. `length`
// is written as the elements are read and may hold an earlier number after a failure; callers must
// go by the returned code.
Length parseContentLength(std::string_view value, uint64& length) {
  Scanner scanner(value);
  // The first element needs no comma before it, and each later one does. After the comma of "5,"
  // no digits follow, so that value is malformed.
  for (bool first = true; first || scanner.takeSeparator(','); first = false) {
    scanner.skipOws();
    std::string_view digits = scanner.takeWhile(ascii::isDigit);
    uint64 number;
    // from_chars fails both for an empty run of digits and for a number past 64 bits, such as
    // 18446744073709551616.
    if (std::from_chars(digits.begin(), digits.end(), number).ec != std::errc()) {
      return Length::kMalformed;
    }
    // The numbers are compared, not their spelling, so "5, 05" agrees. "5, 6" stops here, and
    // whatever follows the 6 isn't looked at.
    if (!first && number != length) return Length::kConflicting;
    length = number;
  }
  return scanner.atEnd() ? Length::kValid : Length::kMalformed;
}

}  // namespace zrt::http

using namespace zrt;
using namespace zrt::http;

zhttpmethod zrtHttpMethodParse(zstrview method) {
  return checkArguments({method}) ? classifyMethod(asText(method)) : ZHTTP_METHOD_INVALID;
}

// Testing `left` alone is enough, since an equal `right` is then the same token. Two empty views
// are not equal, because an empty text is no token.
bool zrtHttpMethodEqual(zstrview left, zstrview right) {
  return checkArguments({left, right}) && isToken(asText(left)) && asText(left) == asText(right);
}

bool zrtHttpMethodSafe(zstrview method) { return zrtHttpMethodParse(method) & kSafeMethods; }

bool zrtHttpMethodIdempotent(zstrview method) {
  return zrtHttpMethodParse(method) & (kSafeMethods | ZHTTP_METHOD_PUT | ZHTTP_METHOD_DELETE);
}

// Tells whether a response may carry content, given the method of its request. An invalid method
// gives false, and codes from 600 to 999 are treated like ordinary final ones.
bool zrtHttpResponseContentAllowed(zstrview name, uint16 status) {
  zhttpmethod method = zrtHttpMethodParse(name);
  if (method == ZHTTP_METHOD_INVALID || method == ZHTTP_METHOD_HEAD) return false;
  // A successful CONNECT turns the connection into a tunnel, so what follows a 200 is not content.
  // A 407 to the same method may have some.
  if (method == ZHTTP_METHOD_CONNECT && status < 300) return false;
  return status >= 200 && status <= 999 && status != 204 && status != 205 && status != 304;
}

zstrview zrtHttpStatusText(uint16 status) { return strView(reasonPhrase(status)); }

bool zrtHttpContentLengthParse(zstrview value, uint64* result) {
  if (!checkArguments({value}, {result})) return false;
  uint64 length = 0;
  bool valid = parseContentLength(asText(value), length) == Length::kValid;
  // The parser may have left the first number of a conflicting list in `length`, so a failure
  // stores 0 instead.
  storeUnaligned(result, valid ? length : 0);
  return valid || fail(ZERR_VALUE);
}
