// The key of the opening handshake, and the answer that proves it was read (RFC 6455, 4.2.2).
#include "zrt/codec.h"
#include "zrt/crypto_hash.h"
#include "zrt/http/grammar.h"
#include "zrt/random.h"
#include "zrt/websocket/errors.h"

using namespace zrt;
using namespace zrt::websocket;

namespace {

constexpr Call kGenerate{kHandshakeErrors, "generate-websocket-key"};
constexpr Call kAccept{kHandshakeErrors, "compute-websocket-accept"};

constexpr std::string_view kGuid = "258EAFA5-E914-47DA-95CA-C5AB0DC85B11";

// Drops the written size, since the input length fixes it: 16 bytes give 24 digits, and the 20 of
// a SHA-1 digest give 28.
bool encode(ByteSpan data, char* output, size_t capacity) {
  size_t size;
  return zrtBase64Encode(data.data(), data.size(), output, capacity, &size, nullptr);
}

}  // namespace

bool zrtWsKeyGenerate(char* output, size_t capacity) {
  if (!output) return kGenerate.refuse("invalid WebSocket key output");
  // Comes before the nonce is drawn, and lets encode() work with the fixed ZWS_KEY_CAPACITY below.
  if (capacity < ZWS_KEY_CAPACITY) {
    return kGenerate.fail(ZERR_RANGE, ZWS_HANDSHAKE_ERROR_OUTPUT,
                          "WebSocket key output is too small");
  }
  uint8 nonce[ZWS_KEY_BYTES];
  if (!zrtSecureRandom(nonce, sizeof nonce)) {
    return kGenerate.wrap(ZWS_HANDSHAKE_ERROR_RANDOM, "failed to generate WebSocket nonce");
  }
  return encode(nonce, output, ZWS_KEY_CAPACITY);
}

// Exactly the Base64 form of 16 bytes, in which the last digit's low four bits are zero.
bool zrtWsKeyValid(zstrview given) {
  if (!isValid(given)) return false;
  std::string_view key = http::trimOws(asText(given));
  auto isDigit = [](char c) { return ascii::isAlnum(c) || c == '+' || c == '/'; };
  // Sixteen bytes are 128 bits. The first 21 digits carry 126 of them, so the 22nd holds two bits
  // above four zeros: 0, 16, 32 or 48, written A, Q, g or w. The size test comes first, as
  // substr() and key[21] rely on it.
  return key.size() == ZWS_KEY_SIZE && std::ranges::all_of(key.substr(0, 21), isDigit) &&
         std::string_view("AQgw").find(key[21]) != key.npos && key.ends_with("==");
}

bool zrtWsAccept(zstrview key, char* output, size_t capacity) {
  if (!output || !areUsable({key, {output, capacity}})) {
    return kAccept.refuse("invalid WebSocket accept argument");
  }
  if (!zrtWsKeyValid(key)) {
    return kAccept.failPeer(ZWS_HANDSHAKE_ERROR_KEY, "invalid Sec-WebSocket-Key");
  }
  if (capacity < ZWS_ACCEPT_CAPACITY) {
    return kAccept.fail(ZERR_RANGE, ZWS_HANDSHAKE_ERROR_OUTPUT,
                        "WebSocket accept output is too small");
  }
  // zrtWsKeyValid() trimmed the key in the same way, so it fills exactly ZWS_KEY_SIZE characters
  // and the GUID the rest. There is no terminator, and sizeof is the length to hash.
  char joined[ZWS_KEY_SIZE + kGuid.size()];
  put(put(joined, http::trimOws(asText(key))), kGuid);
  uint8 digest[ZRT_SHA1_SIZE];
  return zrtSha1(joined, sizeof joined, digest) && encode(digest, output, ZWS_ACCEPT_CAPACITY);
}

bool zrtWsAcceptValid(zstrview key, zstrview given) {
  if (!zrtWsKeyValid(key) || !isValid(given)) return false;
  std::string_view accept = http::trimOws(asText(given));
  char expected[ZWS_ACCEPT_CAPACITY];
  // The length is settled first, so that the comparison reads no further than the peer's text
  // goes.
  return accept.size() == ZWS_ACCEPT_SIZE && zrtWsAccept(key, expected, sizeof expected) &&
         zrtConstTimeEqual(expected, accept.data(), ZWS_ACCEPT_SIZE);
}
