// The grammar of Sec-WebSocket-Extensions (RFC 6455, section 9.1).
#include "zrt/http/grammar.h"
#include "zrt/websocket/errors.h"

using namespace zrt;
using namespace zrt::websocket;

namespace {

constexpr Call kElement{kHandshakeErrors, "extension"};
constexpr Call kParameter{kHandshakeErrors, "extension-parameter"};
constexpr Call kWrite{kHandshakeErrors, "extension-write"};
constexpr int32 kBad = ZWS_HANDSHAKE_ERROR_EXTENSION;
constexpr cstr kBadName = "WebSocket extension name is not a token";
constexpr cstr kNoParameter = "WebSocket extension parameter list is empty";

// Moves `offset` also when it fails.
zhttpnext nextParameter(zstrview segment, size_t& offset, zhttpparam& parameter) {
  bool first = offset == 0;
  zhttpnext next = zrtHttpParamNext(segment, &offset, &parameter);
  if (next == ZHTTP_NEXT_ERROR) {
    return kParameter.wrap(kBad, "invalid WebSocket extension parameter syntax").as(next);
  }
  if (next == ZHTTP_NEXT_END && first && segment.Size) {
    return kParameter.failPeer(kBad, kNoParameter).as(ZHTTP_NEXT_ERROR);
  }
  if ((parameter.Flags & ZHTTP_PARAM_QUOTED) && !zrtHttpParamTokenValid(&parameter)) {
    return kParameter.failPeer(kBad, "WebSocket extension parameter value is not a token")
        .as(ZHTTP_NEXT_ERROR);
  }
  return next;
}

// What follows a ';'.
bool checkSegment(zstrview segment) {
  if (segment.Size == 0) return kParameter.failPeer(kBad, kNoParameter);
  zhttpparam parameter;
  for (size_t offset = 0;;) {
    zhttpnext next = nextParameter(segment, offset, parameter);
    if (next != ZHTTP_NEXT_ITEM) return next == ZHTTP_NEXT_END;
  }
}

// Up to the next comma that is not quoted.
std::string_view takeElement(http::Scanner& scanner) {
  bool quoted = false, escaped = false;
  return scanner.takeWhile([&](char c) {
    if (std::exchange(escaped, false)) return true;
    escaped = quoted && c == '\\';
    quoted ^= c == '"';
    return quoted || c != ',';
  });
}

bool splitElement(std::string_view element, zwsextension& extension) {
  http::Scanner scanner(http::trimOws(element));
  extension = {strView(scanner.token())};
  if (extension.Name.Size == 0) return kElement.failPeer(kBad, kBadName);
  if (scanner.atEnd()) return true;
  if (!scanner.takeSeparator(';')) {
    return kElement.failPeer(kBad, "WebSocket extension name is followed by invalid data");
  }
  extension.Parameters = strView(scanner.rest());
  return checkSegment(extension.Parameters);
}

}  // namespace

zhttpnext zrtWsExtensionNext(zstrview field, size_t* position, zwsextension* result) {
  if (!areUsable({field}, {position, result})) {
    return kElement.refuse("invalid WebSocket extension iterator arguments").as(ZHTTP_NEXT_ERROR);
  }
  size_t offset = loadUnaligned(position);
  if (offset > field.Size) {
    return kElement.refuse("WebSocket extension iterator offset is out of range")
        .as(ZHTTP_NEXT_ERROR);
  }
  http::Scanner scanner(asText(field), offset);
  while (scanner.takeSeparator(',')) continue;
  bool ended = scanner.atEnd();
  if (ended && offset == 0 && field.Size) {
    return kElement.failPeer(kBad, "WebSocket extension field contains no extension")
        .as(ZHTTP_NEXT_ERROR);
  }
  zwsextension extension = {};
  if (!ended && !splitElement(takeElement(scanner), extension)) return ZHTTP_NEXT_ERROR;
  scanner.take(',');
  storeUnaligned(position, scanner.offset());
  storeUnaligned(result, extension);
  return ended ? ZHTTP_NEXT_END : ZHTTP_NEXT_ITEM;
}

bool zrtWsExtensionCount(zstrview field, size_t* result) {
  if (!areUsable({field}, {result})) {
    return Call{kHandshakeErrors, "extension-count"}.refuse(
        "invalid WebSocket extension count output");
  }
  zwsextension extension;
  for (size_t offset = 0, count = 0;; count++) {
    zhttpnext next = zrtWsExtensionNext(field, &offset, &extension);
    if (next == ZHTTP_NEXT_END) storeUnaligned(result, count);
    if (next != ZHTTP_NEXT_ITEM) return next == ZHTTP_NEXT_END;
  }
}

zhttpnext zrtWsExtensionParamNext(const zwsextension* source, size_t* position,
                                  zhttpparam* result) {
  auto refuse = [](cstr message) { return kParameter.refuse(message).as(ZHTTP_NEXT_ERROR); };
  if (!areUsable({source}, {position, result})) {
    return refuse("invalid WebSocket extension parameter iterator arguments");
  }
  auto [name, segment] = loadUnaligned(source);
  size_t offset = loadUnaligned(position);
  if (!areUsable({name, segment}, {position, result})) {
    return refuse("invalid WebSocket extension parameter ranges");
  }
  if (offset > segment.Size) return refuse("WebSocket extension parameter offset is out of range");
  if (!http::isToken(asText(name))) return kParameter.failPeer(kBad, kBadName).as(ZHTTP_NEXT_ERROR);
  zhttpparam parameter;
  zhttpnext next = nextParameter(segment, offset, parameter);
  if (next == ZHTTP_NEXT_ERROR) return next;
  storeUnaligned(position, offset);
  storeUnaligned(result, parameter);
  return next;
}

bool zrtWsExtensionWrite(zstrview name, zstrview segment, void* output, size_t capacity,
                         size_t* size) {
  if (!areUsable({name, segment}, {size}) || !areUsable({{output, capacity}})) {
    return kWrite.refuse("invalid WebSocket extension output arguments");
  }
  if (!http::isToken(asText(name))) return kWrite.fail(ZERR_VALUE, kBad, kBadName);
  if (segment.Size && !checkSegment(segment)) return false;
  if (!areUsable({name, segment, size}, {{output, capacity}})) {
    return kWrite.refuse("WebSocket extension output overlaps its inputs");
  }
  std::string_view joint = segment.Size == 0 ? "" : http::isOws(segment.Data[0]) ? ";" : "; ";
  size_t needed = name.Size + joint.size() + segment.Size;
  storeUnaligned(size, needed);
  if (!output) return true;
  if (capacity < needed) {
    return kWrite.fail(ZERR_RANGE, ZWS_HANDSHAKE_ERROR_OUTPUT,
                       "WebSocket extension output is too small");
  }
  put(put(put(static_cast<char*>(output), asText(name)), joint), asText(segment));
  return true;
}
