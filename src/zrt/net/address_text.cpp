// The numeric text of addresses and endpoints, both ways: read by RFC 4291, written by RFC 5952.
#include <algorithm>
#include <charconv>
#include <cstring>

#include "platform/socket_address.h"
#include "zrt/net/address.h"
#include "zrt/net/error.h"

namespace zrt::net {
namespace {

using std::string_view;
constexpr size_t kNone = string_view::npos;

// Digits alone, of a value that fits.
template <class Number>
bool parseNumber(string_view text, Number* value, int base = 10) {
  // from_chars accepts no sign for unsigned types, no spaces and no empty text, and reports
  // overflow. Comparing `end` rejects what follows the digits, but "12x" has then already stored
  // 12, so a false result may leave a changed value.
  auto [end, error] = std::from_chars(text.begin(), text.end(), *value, base);
  return error == std::errc() && end == text.end();
}

// The first three numbers end at a dot and the last takes all that remains, so in "1.2.3.4.5" the
// last part is "4.5" and fails. On failure some of the bytes may already be written.
bool parseQuad(string_view text, uint8* quad) {
  for (int i = 0; i < 4; i++) {
    size_t end = i < 3 ? text.find('.') : text.size();
    if (end == kNone || !parseNumber(text.substr(0, end), &quad[i])) return false;
    if (end > 1 && text[0] == '0') return false;  // Others would read it as octal.
    if (i < 3) text.remove_prefix(end + 1);
  }
  return true;
}

// One side of a "::", or a whole address without one.
struct Groups {
  // Only the first `size` bytes are set.
  uint8 data[16];
  size_t size = 0;

  bool parse(string_view text, bool mayEndInQuad) {
    // A "::" may have nothing on either side. For an address without one, the caller's check for
    // 16 bytes rejects the empty text.
    if (text.empty()) return true;
    // Reads the groups that a colon follows; the rest is the last group or a dotted quad. A text
    // ending in a colon leaves an empty last group, which fails.
    for (size_t colon; (colon = text.find(':')) != kNone; text.remove_prefix(colon + 1)) {
      if (!addGroup(text.substr(0, colon))) return false;
    }
    if (text.find('.') == kNone) return addGroup(text);
    // Room is counted before anything is written: after 12 bytes the quad ends at 16 and fits,
    // after 14 it would end at 18 and is refused.
    size += 4;
    return mayEndInQuad && size <= 16 && parseQuad(text, data + size - 4);
  }

  bool addGroup(string_view text) {
    uint16 group;
    // The full check keeps a ninth group out of the array. The length limit is needed because
    // "00001" would still fit the number.
    if (size == 16 || text.size() > 4 || !parseNumber(text, &group, 16)) return false;
    data[size++] = group >> 8;
    data[size++] = group;
    return true;
  }
};

// `address` starts as zeros.
bool parseIPv6(string_view text, uint8* address) {
  Groups front, back;
  size_t gap = text.find("::");
  // Without a "::" all 16 bytes must be given; with one, at least one group must be left for it to
  // stand for. A second "::" ends up in the back part as an empty group and fails. A quad may only
  // end the whole address, so never the front.
  bool valid = gap == kNone
                   ? front.parse(text, true) && front.size == 16
                   : front.parse(text.substr(0, gap), false) &&
                         back.parse(text.substr(gap + 2), true) && front.size + back.size < 16;
  if (!valid) return false;
  // In "2001:db8::1" the front fills bytes 0 to 3 and the back bytes 14 and 15. What lies between
  // keeps its zeros.
  std::memcpy(address, front.data, front.size);
  std::memcpy(address + 16 - back.size, back.data, back.size);
  return true;
}

bool parseScope(string_view text, bool allowNames, uint32* scope) {
  // Numbers come first, so an interface whose name is all digits cannot be reached by name.
  if (parseNumber(text, scope)) return true;
  if (!allowNames || text.empty() || text.find('%') != kNone) return false;
  *scope = platform::interfaceIndex(text);
  // Index 0 means that no interface has this name.
  return *scope != 0;
}

bool parseOrFail(znetaddr* address, string_view text, uint16 port, cstr operation) {
  switch (parseAddress(address, text, port, true)) {
    case AddressParse::kParsed:
      return true;
    case AddressParse::kBadScope:
      return kNetErrors.fail(ZERR_VALUE, ZNET_ERROR_SCOPE, operation,
                             "invalid IPv6 scope identifier");
    default:
      return kNetErrors.fail(ZERR_VALUE, ZNET_ERROR_FORMAT, operation,
                             "invalid numeric IP address");
  }
}

Failed failEndpoint(cstr message, zneterror code = ZNET_ERROR_FORMAT) {
  return kNetErrors.fail(ZERR_VALUE, code, "parse-endpoint", message);
}

bool parsePort(string_view text, uint16* port) {
  return parseNumber(text, port) || failEndpoint("invalid network endpoint port", ZNET_ERROR_PORT);
}

// `port` comes in as the default and is replaced if the text has one. The port is checked before
// the address, so it is the one reported when both are bad.
bool parseBracketed(znetaddr* address, string_view text, uint16 port) {
  size_t close = text.find(']');
  if (close == kNone) return failEndpoint("IPv6 endpoint is missing a closing bracket");
  // In "[::1]:443" the bracket closes at 4, so the host is the 3 characters from 1 and the rest is
  // ":443".
  string_view host = text.substr(1, close - 1), rest = text.substr(close + 1);
  if (!rest.empty()) {
    if (rest[0] != ':') return failEndpoint("IPv6 endpoint has text after its closing bracket");
    if (!parsePort(rest.substr(1), &port)) return false;
  }
  if (host.empty()) return failEndpoint("network endpoint address is invalid");
  if (!parseOrFail(address, host, port, "parse-endpoint")) return false;
  // The address is already written when this fails, so callers must pass a scratch record.
  return address->Family == ZNET_FAMILY_IPV6 || failEndpoint("bracketed endpoint is not IPv6");
}

// The text must not be empty, as its first character is read at once.
bool parseEndpoint(znetaddr* address, string_view text, uint16 port) {
  if (text[0] == '[') return parseBracketed(address, text, port);
  size_t colon = text.find(':');
  // Exactly one colon separates a port. With none or several the whole text is an address, so
  // "::1:80" is no port 80 but an address that ends in group 80.
  if (colon == kNone || colon != text.rfind(':')) {
    return parseOrFail(address, text, port, "parse-endpoint");
  }
  if (!parsePort(text.substr(colon + 1), &port)) return false;
  *address = {ZNET_FAMILY_IPV4, port};
  return parseQuad(text.substr(0, colon), address->Address) ||
         failEndpoint("unbracketed endpoint with a port must use IPv4");
}

class AddressText {
 public:
  // Any family but IPv4 is written as IPv6, so the family must be checked before.
  AddressText(const znetaddr& address, bool withPort) {
    if (address.Family == ZNET_FAMILY_IPV4) {
      addQuad(address.Address);
    } else {
      if (withPort) add("[");
      addIPv6(address);
      if (withPort) add("]");
    }
    if (withPort) addNumber(":", address.Port);
  }

  // Not null-terminated, and valid only as long as this object.
  string_view view() const { return {data_, size_}; }

 private:
  // Does not check for room: the size of `data_` has to cover the longest text.
  void add(string_view text) { size_ += text.copy(data_ + size_, text.size()); }
  void addNumber(string_view prefix, uint32 number, int base = 10) {
    add(prefix);
    // to_chars writes lowercase without leading zeros or a terminator, so the new size comes from
    // the end pointer.
    size_ = std::to_chars(data_ + size_, std::end(data_), number, base).ptr - data_;
  }
  void addQuad(const uint8* quad) {
    for (int i = 0; i < 4; i++) addNumber(i ? "." : "", quad[i]);
  }

  void addIPv6(const znetaddr& address) {
    if (zrtNetAddrIsMapped(&address)) {
      add("::ffff:");
      addQuad(address.Address + 12);
    } else {
      addGroups(address.Address);
    }
    if (address.Scope) addNumber("%", address.Scope);
  }

  // "::" stands for the first of the longest runs of two or more zero groups.
  void addGroups(const uint8* address) {
    auto group = [&](int i) { return address[2 * i] << 8 | address[2 * i + 1]; };
    // A gap of 8 means none. Starting the length at 1 makes a run need two groups, and the strict
    // comparison below keeps the first of equal runs.
    int gap = 8, gapLength = 1;
    for (int i = 0, run = 0; i < 8; i++) {
      run = group(i) ? 0 : run + 1;
      // `i` is the last group of the run, so the run starts at i + 1 - run. In
      // 2001:db8:0:0:1:0:0:1 this sets gap 2 and length 2 at i = 3; the run ending at i = 6 is no
      // longer and changes nothing.
      if (run > gapLength) gap = i + 1 - run, gapLength = run;
    }
    for (int i = 0; i < gap; i++) addNumber(i ? ":" : "", group(i), 16);
    if (gap < 8) add("::");
    // Without a gap this starts at 9, so nothing is written twice.
    for (int first = gap + gapLength, i = first; i < 8; i++) {
      addNumber(i > first ? ":" : "", group(i), 16);
    }
  }

  char data_[64];  // Eight groups, a scope, brackets and a port take 58.
  size_t size_ = 0;
};

size_t writeText(const znetaddr* address, char* buffer, size_t capacity, bool withPort) {
  cstr operation = withPort ? "format-endpoint" : "format-address";
  // A null buffer is allowed with capacity 0, to ask for the length. SIZE_MAX marks failure, since
  // no text is that long.
  if (!address || (!buffer && capacity)) return fail(ZERR_ARGUMENT).as(SIZE_MAX);
  if (!isInternetFamily(address->Family)) return failAddressFamily(operation).as(SIZE_MAX);
  // The temporary AddressText lives until the end of this statement, so its view holds during the
  // copy.
  return copyText(AddressText(*address, withPort).view(), buffer, capacity, operation,
                  "address text buffer is too small");
}

str newText(const znetaddr* address, bool withPort) {
  // The whole object is larger than its text array, so the text and its terminator fit and are
  // never cut here.
  char text[sizeof(AddressText)];
  size_t length = writeText(address, text, sizeof text, withPort);
  return length == SIZE_MAX ? nullptr : static_cast<str>(zrtMemDup(text, length + 1));
}

}  // namespace

size_t copyText(string_view text, char* buffer, size_t capacity, cstr operation, cstr tooSmall) {
  // Returns before the buffer is touched, as it may be null, and reports no error.
  if (capacity == 0) return text.size();
  buffer[text.copy(buffer, capacity - 1)] = '\0';
  // A text as long as the capacity is cut too, because of the terminator. The error is set, yet
  // the full length is still returned.
  if (text.size() >= capacity) kNetErrors.fail(ZERR_RANGE, ZNET_ERROR_BUFFER, operation, tooSmall);
  return text.size();
}

AddressParse parseAddress(znetaddr* address, string_view text, uint16 port, bool allowNames) {
  znetaddr parsed{ZNET_FAMILY_IPV4, port};
  if (!parseQuad(text, parsed.Address)) {
    // Starts afresh, because a failed quad such as "1.2.x" has left bytes behind and parseIPv6
    // needs zeros.
    parsed = {ZNET_FAMILY_IPV6, port};
    // The scope is judged before the address, so a text with both wrong counts as a bad scope.
    // Without a percent sign the substr below takes the whole text.
    size_t percent = text.find('%');
    if (percent == 0 ||
        (percent != kNone && !parseScope(text.substr(percent + 1), allowNames, &parsed.Scope))) {
      return AddressParse::kBadScope;
    }
    if (!parseIPv6(text.substr(0, percent), parsed.Address)) return AddressParse::kMalformed;
  }
  *address = parsed;
  return AddressParse::kParsed;
}

}  // namespace zrt::net

using namespace zrt;
using namespace zrt::net;

bool zrtNetAddrParse(znetaddr* address, cstr text, uint16 port) {
  if (!address || !text || !*text) return fail(ZERR_ARGUMENT);
  return parseOrFail(address, text, port, "parse-address");
}

bool zrtNetAddrParseEndpoint(znetaddr* address, cstr text, uint16 defaultPort) {
  if (!address || !text || !*text) return fail(ZERR_ARGUMENT);
  // Parsing may write before it fails, so it works on a local and the caller's record changes only
  // on success.
  znetaddr parsed;
  if (!parseEndpoint(&parsed, text, defaultPort)) return false;
  *address = parsed;
  return true;
}

// The length leaves out the terminator, so a buffer needs one byte more than is returned.
size_t zrtNetAddrText(const znetaddr* address, char* buffer, size_t capacity) {
  return writeText(address, buffer, capacity, false);
}

size_t zrtNetAddrEndpointText(const znetaddr* address, char* buffer, size_t capacity) {
  return writeText(address, buffer, capacity, true);
}

str zrtNetAddrString(const znetaddr* address) { return newText(address, false); }
str zrtNetAddrEndpointString(const znetaddr* address) { return newText(address, true); }
