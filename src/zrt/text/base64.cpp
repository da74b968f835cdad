// Base64 with the two standard alphabets or the caller's own. The decoder refuses leftover bits, so
// that apart from padding and whitespace a value has one text only.
#include <array>
#include <optional>

#include "zrt/text/codec.h"

using namespace zrt;
using namespace zrt::text;

namespace {

// Turns bytes into Base64 text and back, into the caller's buffer or a new block. Both directions
// first settle the configuration as a Dialect, then let the output object judge the pointers, then
// work out the exact size, and write only inside the callback given to deliver. The encoder
// derives that size from the byte count, whereas the decoder has measure read the whole text
// first. Its writing loop therefore checks nothing and depends on measure having accepted the same
// text.
class Alphabet {
 public:
  constexpr explicit Alphabet(cstr symbols) : symbols_(symbols) {
    values_.fill(-1);
    // Stops at the first character that is unusable, the terminator included, so a short string is
    // not read past its end. The cast keeps a negative char from becoming a negative index.
    for (; size_ < 64 && isUsable(symbols[size_]); size_++) values_[uint8(symbols[size_])] = size_;
  }

  cstr mistake() const {
    if (size_ < 64) return "Base64 alphabet must contain 64 unique visible ASCII characters";
    return symbols_[64] ? "Base64 alphabet must contain exactly 64 characters" : nullptr;
  }
  char symbol(uint32 bits) const { return symbols_[bits & 63]; }
  // Negative for anything but a symbol.
  constexpr int value(char c) const { return values_[uint8(c)]; }

 private:
  constexpr bool isUsable(char c) const { return ascii::isVisible(c) && c != '=' && value(c) < 0; }

  // Borrowed, also by copies of the Alphabet, so a caller's string has to outlive the call.
  cstr symbols_;
  int size_ = 0;
  std::array<int8, 256> values_{};
};

constexpr Alphabet kStandard("ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/");
constexpr Alphabet kUrl("ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789-_");

constexpr uint32 kPaddingFlags = ZBASE64_NO_PADDING | ZBASE64_OPTIONAL_PADDING;
constexpr uint32 kEncodeFlags = ZBASE64_URL | kPaddingFlags;
constexpr uint32 kDecodeFlags = kEncodeFlags | ZBASE64_IGNORE_SPACE;

struct Dialect {
  Alphabet alphabet;
  uint32 flags;
};

std::optional<Dialect> dialectOf(const zbase64config* config, uint32 allowed, cstr operation) {
  auto failConfig = [&](cstr message) {
    return kCodecErrors.fail(ZERR_VALUE, ZCODEC_ERROR_BASE64_CONFIG, operation, message)
        .as(std::nullopt);
  };
  if (!Region::of(config).valid()) return fail(ZERR_ARGUMENT).as(std::nullopt);
  auto [symbols, flags] = config ? *config : zbase64config{};
  // Encoding does not allow ZBASE64_IGNORE_SPACE, and the two padding flags exclude each other.
  if ((flags & ~allowed) || (flags & kPaddingFlags) == kPaddingFlags) {
    return failConfig("invalid Base64 configuration flags");
  }
  if (!symbols) return Dialect{flags & ZBASE64_URL ? kUrl : kStandard, flags};
  if (flags & ZBASE64_URL) {
    return failConfig("a custom Base64 alphabet cannot be combined with URL mode");
  }
  Alphabet alphabet(symbols);
  if (cstr mistake = alphabet.mistake()) return failConfig(mistake);
  return Dialect{alphabet, flags};
}

// Writes 1 to 3 bytes as one symbol more. All are read first, for the sake of encoding in place.
inline void encodeGroup(const Alphabet& alphabet, cbytes in, size_t count, char* out) {
  // For the single byte 0x62 bits is 0x620000, which gives the symbols 24 and 32, "Yg" in the
  // standard alphabet.
  uint32 bits = in[0] << 16 | (count > 1 ? in[1] << 8 : 0) | (count > 2 ? in[2] : 0);
  out[0] = alphabet.symbol(bits >> 18);
  out[1] = alphabet.symbol(bits >> 12);
  if (count > 1) out[2] = alphabet.symbol(bits >> 6);
  if (count > 2) out[3] = alphabet.symbol(bits);
}

template <class Output>
ResultOf<Output> encode(zbytesview data, const zbase64config* config, Output output) {
  std::optional<Dialect> dialect = dialectOf(config, kEncodeFlags, "base64-encode");
  if (!dialect) return {};
  if (!output.accepts(data)) return fail(ZERR_ARGUMENT);
  size_t groups = data.Size / 3, rest = data.Size % 3;
  // Leaves room for the tail too: 4 * groups + 4 cannot overflow below this bound.
  if (groups >= SIZE_MAX / 4) return failSizeOverflow();
  // Five bytes make one group and a rest of 2, so the tail is 3 symbols, or 4 characters with
  // padding.
  size_t tail = rest == 0 ? 0 : dialect->flags & ZBASE64_NO_PADDING ? rest + 1 : 4;

  return output.deliver(4 * groups + tail, [&](char* out) {
    if (rest) {
      encodeGroup(dialect->alphabet, data.Data + 3 * groups, rest, out + 4 * groups);
      std::fill(out + 4 * groups + rest + 1, out + 4 * groups + tail, '=');
    }
    // Goes from the end, after the tail, because output grows faster than input. Group i is
    // written from 4 * i on, while the bytes still to be read lie below 3 * i, so both may start
    // at the same address.
    for (size_t i = groups; i-- > 0;) {
      encodeGroup(dialect->alphabet, data.Data + 3 * i, 3, out + 4 * i);
    }
  });
}

// The number of bytes in a canonical text, else ZRT_NPOS.
size_t measure(std::string_view text, const Dialect& dialect) {
  size_t symbols = 0, padding = 0;
  int last = 0;
  for (char c : text) {
    // After the first '=' a further symbol matches no branch but the last and is refused, as in
    // "Zg==Zg==".
    if (int value = dialect.alphabet.value(c); value >= 0 && padding == 0) {
      last = value;
      symbols++;
    } else if (c == '=') {
      padding++;
    } else if (!(dialect.flags & ZBASE64_IGNORE_SPACE) || !ascii::isSpace(c)) {
      return ZRT_NPOS;
    }
  }
  size_t rest = symbols % 4, missing = (4 - rest) % 4;
  // Without a padding flag both limits equal missing. With optional padding anything from none to
  // missing passes, even "Zg=".
  size_t least = dialect.flags & kPaddingFlags ? 0 : missing;
  size_t most = dialect.flags & ZBASE64_NO_PADDING ? 0 : missing;
  // The low bits of the last symbol that fill no byte must be zero. In "Zh" missing is 2 and the
  // mask 15, and 33 & 15 is 1, so it is refused; "Zg" ends in 32 and passes.
  int leftover = last & ((1 << 2 * missing) - 1);
  if (rest == 1 || leftover || padding < least || padding > most) return ZRT_NPOS;
  return symbols / 4 * 3 + rest * 3 / 4;
}

template <class Output>
ResultOf<Output> decode(zstrview text, const zbase64config* config, Output output) {
  std::optional<Dialect> dialect = dialectOf(config, kDecodeFlags, "base64-decode");
  if (!dialect) return {};
  if (!output.accepts(text)) return fail(ZERR_ARGUMENT);
  size_t size = measure(asText(text), *dialect);
  if (size == ZRT_NPOS) {
    return kCodecErrors.fail(ZERR_PROTOCOL, ZCODEC_ERROR_BASE64_FORMAT, "base64-decode",
                             "input is not canonical Base64 text");
  }
  return output.deliver(size, [&](char* out) {
    uint32 bits = 0, count = 0;
    for (char c : asText(text)) {
      int value = dialect->alphabet.value(c);
      if (value < 0) continue;
      bits = bits << 6 | value;
      count += 6;
      // "Zg" gives 25 << 6 | 32 = 1632 with count 12; shifted right by 4 that is 102, or 'f'. Old
      // high bits may stay in bits, as the narrowing to char drops them.
      if (count >= 8) *out++ = bits >> (count -= 8);
    }
  });
}

}  // namespace

bool zrtBase64Encode(const void* data, size_t size, char* output, size_t capacity, size_t* outSize,
                     const zbase64config* config) {
  return encode(inputOf(data, size), config, CallerBuffer(output, capacity, outSize));
}

bool zrtBase64Decode(cstr text, size_t size, void* output, size_t capacity, size_t* outSize,
                     const zbase64config* config) {
  return decode({text, size}, config, CallerBuffer(output, capacity, outSize, Terminator::kNone));
}

str zrtBase64EncodeNew(const void* data, size_t size, const zbase64config* config) {
  return encode(inputOf(data, size), config, NewBlock());
}

bytes zrtBase64DecodeNew(cstr text, size_t size, size_t* outSize, const zbase64config* config) {
  return decode({text, size}, config, NewBytes(outSize));
}
