/*
 * Reads comma-separated lists of subprotocol names, checks them for repeats and picks a name that
 * two lists share. One step, nextProtocol, serves both the public iterator and the walks over
 * whole lists, so they agree on the syntax. The names are views into the caller's text, which must
 * outlive them. The public lookups validate their lists first, because the internal ones ignore
 * syntax errors.
 */
#include "zrt/websocket/protocols.h"

#include "zrt/http/list.h"
#include "zrt/websocket/errors.h"

namespace zrt::websocket {
namespace {

constexpr Call kIterate{kHandshakeErrors, "iterate-websocket-protocol"};
constexpr Call kSelect{kHandshakeErrors, "select-websocket-protocol"};
constexpr cstr kBadList = "invalid Sec-WebSocket-Protocol list";

// Unlike other lists of HTTP, this one has no empty elements.
zhttpnext nextProtocol(http::Scanner& scanner, std::string_view& name) {
  // Tested before spaces are skipped: an empty list simply ends, while one of nothing but spaces
  // goes on to yield an empty name and an error.
  if (scanner.atEnd()) return ZHTTP_NEXT_END;
  scanner.skipOws();
  name = scanner.token();
  bool more = scanner.takeSeparator(',');
  scanner.skipOws();
  // A comma must be followed by another name, and a name without one must be the last. So "a, b"
  // passes, while "a,", "a,,b" and "a b" fail.
  bool wellFormed =
      !name.empty() && (more ? !scanner.atEnd() && !scanner.at(',') : scanner.atEnd());
  return wellFormed ? ZHTTP_NEXT_ITEM : ZHTTP_NEXT_ERROR;
}

}  // namespace

bool ProtocolNames::add(std::string_view list) {
  bool stored = true;
  // Once a name could not be stored, the rest are skipped, and the failure is kept until the walk
  // is over.
  auto store = [&](std::string_view name) { stored = stored && addName(name); };
  return http::walk(nextProtocol, list, store) && stored;
}

bool ProtocolNames::addName(std::string_view name) {
  if (count_ < std::size(few_)) {
    few_[count_++] = name;
    return true;
  }
  // The 17th name first moves the 16 from `few_` over, so that `many_` then holds all of them.
  // `count_` stays at 16, which sends later names here too.
  return (!many_.empty() || many_.append(few_)) && many_.push(name);
}

bool ProtocolNames::hasRepeat() {
  std::span<std::string_view> names = many_.empty() ? std::span(few_, count_) : many_;
  // Sorting puts equal names side by side, so one pass over neighbours finds a repeat. It also
  // loses the order in which they came. Names that differ in case count as different.
  std::sort(names.begin(), names.end());
  return std::adjacent_find(names.begin(), names.end()) != names.end();
}

bool hasProtocol(std::string_view list, std::string_view name) {
  bool found = false;
  http::walk(nextProtocol, list, [&](std::string_view each) { found |= each == name; });
  return found;
}

std::string_view selectProtocol(std::string_view clients, std::string_view servers) {
  std::string_view selected;
  http::walk(nextProtocol, clients, [&](std::string_view name) {
    // The client's order decides: "b, a" against "a, b" gives "b". A valid name is not empty, so
    // empty can mean that none has been found.
    if (selected.empty() && hasProtocol(servers, name)) selected = name;
  });
  return selected;
}

}  // namespace zrt::websocket

using namespace zrt;
using namespace zrt::websocket;

zhttpnext zrtWsProtocolNext(zstrview list, size_t* offset, zstrview* protocol) {
  if (!areUsable({list}, {offset, protocol})) {
    return kIterate.refuse("invalid WebSocket protocol iterator argument").as(ZHTTP_NEXT_ERROR);
  }
  // An offset equal to the size is allowed and gives the end of the list; for a list of 4 bytes, 5
  // is refused.
  if (loadUnaligned(offset) > list.Size) {
    return kIterate.refuse("WebSocket protocol iterator offset is out of range")
        .as(ZHTTP_NEXT_ERROR);
  }
  http::Scanner scanner(asText(list), loadUnaligned(offset));
  std::string_view name;
  zhttpnext next = nextProtocol(scanner, name);
  // Neither output is written on an error, so calling again meets the same error. After the first
  // name of "a, b" the offset is 3, already past the comma and space.
  if (next == ZHTTP_NEXT_ERROR) {
    return kIterate.failPeer(ZWS_HANDSHAKE_ERROR_PROTOCOL, kBadList).as(next);
  }
  storeUnaligned(offset, scanner.offset());
  storeUnaligned(protocol, strView(name));
  return next;
}

bool zrtWsProtocolsValid(zstrview list) {
  ProtocolNames names;
  return isValid(list) && names.add(asText(list)) && !names.hasRepeat();
}

bool zrtWsProtocolsHas(zstrview list, zstrview protocol) {
  return isValid(protocol) && zrtWsProtocolsValid(list) &&
         hasProtocol(asText(list), asText(protocol));
}

bool zrtWsProtocolSelect(zstrview clients, zstrview servers, zstrview* protocol) {
  if (!areUsable({clients, servers}, {protocol})) {
    return kSelect.refuse("invalid WebSocket protocol selection argument");
  }
  if (!zrtWsProtocolsValid(clients) || !zrtWsProtocolsValid(servers)) {
    return kSelect.failPeer(ZWS_HANDSHAKE_ERROR_PROTOCOL, kBadList);
  }
  // Having no name in common is a success with an empty result, so callers must look at the size.
  storeUnaligned(protocol, strView(selectProtocol(asText(clients), asText(servers))));
  return true;
}
