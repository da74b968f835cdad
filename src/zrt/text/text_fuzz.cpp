// Gives any bytes to the decoders of text, and holds them to the C library or to their encoders.
// The first byte chooses the decoder, the second its options, the third where the rest is cut in
// two. Inputs and outputs are heap blocks of their exact size, so that the sanitizer sees a slip.
#include <fnmatch.h>
#include <iconv.h>

#include <bit>
#include <cerrno>
#include <cmath>
#include <cstring>
#include <optional>
#include <string>
#include <vector>

#include "testing/fuzz.h"
#include "zrt/charset.h"
#include "zrt/codec.h"
#include "zrt/core/ascii.h"
#include "zrt/core/error.h"
#include "zrt/core/view.h"
#include "zrt/html.h"
#include "zrt/number.h"
#include "zrt/string.h"

using namespace zrt;

namespace {

using test::require;
using Text = std::optional<std::string>;

// `whole` is `head` followed by `tail`. The head lies in a heap block of its own, while whole and
// tail point into the fuzzer's buffer and end where it ends.
struct Input {
  uint8 options;
  zstrview whole, head, tail;
};

std::string without(zstrview text, std::string_view dropped) {
  std::string kept(asText(text));
  std::erase_if(kept, [&](char c) { return dropped.find(c) != ZRT_NPOS; });
  return kept;
}

constexpr cstr kSpace = " \t\n\v\f\r";

// What `code(input, output, capacity, size)` makes of the text, which must be the same in place.
Text apply(zstrview text, size_t terminator, auto code) {
  // The first call has no target and only measures. The size it reports leaves out the terminator.
  size_t size, written;
  if (!code(text, nullptr, 0, &size)) return {};
  // `inPlace` must hold the input as well as the output, whichever is longer, but the code is
  // still told the capacity of `apart`.
  std::vector<char> apart(size + terminator), inPlace(std::max(apart.size(), text.Size));
  std::copy_n(text.Data, text.Size, inPlace.data());
  // A capacity of exactly the measured size plus the terminator must do.
  require(code(text, apart.data(), apart.size(), &written) && written == size);
  require(code(zstrview{inPlace.data(), text.Size}, inPlace.data(), apart.size(), &written));
  // Compares the terminator too, since `apart` includes it.
  require(std::equal(apart.begin(), apart.end(), inPlace.begin()));
  return std::string(apart.data(), size);
}

// Any bytes must survive both. Returns the text as the encoder writes it, if the decoder takes it.
Text checkCodec(zstrview text, auto encode, auto decode) {
  // The encoder may refuse nothing, so `value()` throws if it does. A refusal by the decoder gives
  // an empty optional, which equals no text.
  require(apply(strView(apply(text, 1, encode).value()), 0, decode) == asText(text));
  Text decoded = apply(text, 0, decode);
  return decoded ? apply(strView(*decoded), 1, encode) : decoded;
}

void base64(const Input& input) {
  // Indexed by the top two bits of the options: 0x80 gives index 2, no padding, while 0 and 1 both
  // give the default.
  constexpr uint32 kPaddings[] = {0, 0, ZBASE64_NO_PADDING, ZBASE64_OPTIONAL_PADDING};
  zbase64config writing{nullptr, kPaddings[input.options >> 6] | (input.options & ZBASE64_URL)};
  // Only the reader learns to skip spaces. The alphabet and the padding must be the same on both
  // sides, or the round trip would fail.
  zbase64config reading{nullptr, writing.Flags | (input.options & ZBASE64_IGNORE_SPACE)};
  Text canonical = checkCodec(
      input.whole,
      [&](zstrview in, auto... out) { return zrtBase64Encode(in.Data, in.Size, out..., &writing); },
      [&](zstrview in, auto... out) {
        return zrtBase64Decode(in.Data, in.Size, out..., &reading);
      });
  if (!canonical) return;
  std::string given = without(input.whole, reading.Flags & ZBASE64_IGNORE_SPACE ? kSpace : "");
  // With optional padding the input may stop early, as "QQ" does before "QQ==". Otherwise it must
  // be just what the encoder writes, so a decoder that took "QR==", with stray low bits, for
  // "QQ==" would be caught here.
  require(reading.Flags & ZBASE64_OPTIONAL_PADDING ? canonical->starts_with(given)
                                                   : canonical == given);
}

void hexPercentAndHtml(const Input& input) {
  uint32 flags = input.options & ZHEX_IGNORE_SPACE;
  Text canonical = checkCodec(
      input.whole,
      [](zstrview in, auto... out) { return zrtHexEncode(in.Data, in.Size, out..., 0); },
      [&](auto... all) { return zrtHexDecode(all..., flags); });
  // Hex digits may come in either case, and the encoder writes only one of them.
  require(!canonical || ascii::equalFold(*canonical, without(input.whole, flags ? kSpace : "")));

  // The canonical text is dropped here, because "%41" and "A" decode to the same byte and the
  // input need not be canonical.
  checkCodec(
      input.whole,
      [](zstrview in, auto... out) { return zrtPercentEncode(in.Data, in.Size, {}, out...); },
      zrtPercentDecode);

  Text escaped = apply(input.whole, 1, [](zstrview in, auto... out) {
    return zrtHtmlEscapeWrite(in, ZHTML_ESCAPE_ATTRIBUTE, out...);
  });
  // "&" is not in the list, since the escapes themselves begin with it.
  require(!escaped || escaped->find_first_of("<>\"'") == ZRT_NPOS);
}

Text transcode(std::string_view text, int from, int to, zutfpolicy policy) {
  size_t size;
  // The size has to come from the call, as the result may hold zero bytes.
  Owned<uint8> out(zrtTranscode(bytesView(text), zencoding(from), zencoding(to), policy, 0, &size));
  return out ? Text(asText(zbytesview{out.get(), size})) : Text();
}

// Goes by way of UTF-32, where the C library is strict too.
Text transcodeByLibrary(std::string text, int from) {
  // Indexed by the number of a zencoding, so the order must follow that enum. Names that state the
  // byte order keep iconv from writing a mark.
  constexpr cstr kNames[] = {"", "UTF-8", "UTF-16LE", "UTF-16BE", "UTF-32LE", "UTF-32BE"};
  // Opened on first use and kept for the whole run, as this is called for a great many inputs.
  static iconv_t converters[std::size(kNames)];
  if (!converters[from]) converters[from] = iconv_open("UTF-32LE", kNames[from]);
  // One source byte gives at most one scalar of four bytes, so three ASCII bytes fill 12 and the
  // output never lacks room.
  std::string result(4 * text.size(), 0);
  char *in = text.data(), *out = result.data();
  size_t left = text.size(), room = result.size();
  // -1 is an error and a positive result counts inexact conversions. Both are taken as a refusal.
  if (iconv(converters[from], &in, &left, &out, &room) != 0) return {};
  return result.substr(0, result.size() - room);
}

void unicode(const Input& input) {
  std::string_view text = asText(input.whole);
  // Options 7 give from = 1 + 2 = 3 and to = 1 + 1 = 2.
  int from = 1 + input.options % 5, to = 1 + input.options / 5 % 5;
  Text strict = transcode(text, from, to, ZUTF_STRICT);
  Text lenient = transcode(text, from, to, ZUTF_REPLACE);
  // What the lenient pass wrote must itself be strictly valid in the target encoding.
  Text scalars = transcode(lenient.value(), to, ZENCODING_UTF32_LE, ZUTF_STRICT);
  // The library must accept the text exactly when the strict pass does, and then find the same
  // scalars.
  require(scalars && transcodeByLibrary(std::string(text), from) == (strict ? scalars : Text()));
  require(!strict || strict == lenient);

  zencodingguess guess = zrtEncodingGuess(bytesView(text));
  // A guess made without a mark has only the content to go by, so the text must be valid in that
  // encoding.
  require(guess.BomSize || !guess.Encoding || transcode(text, guess.Encoding, to, ZUTF_STRICT));

  size_t error;
  bool valid = zrtUtf8Valid(input.whole, &error);
  zutf8state state;
  zrtUtf8StateInit(&state);
  // Feeding single bytes cuts sequences at each place within the head. The results can be ignored,
  // because a failure stays in the state.
  for (size_t i = 0; i < input.head.Size; i++) zrtUtf8StateFeed(&state, {&text[i], 1}, false);
  require((zrtUtf8StateFeed(&state, input.tail, true) == ZUTF_OK) == valid && state.Error == error);
}

void numbers(const Input& input) {
  std::string plain = without(input.whole, "_");
  char* end;
  double real;
  // Bit 1 of the options is never passed on.
  if (zrtNumParse(input.whole, input.options & 0xD, &real)) {
    double expected = std::strtod(plain.c_str(), &end);
    // Comparing bits tells -0.0 from 0.0, which == would not.
    require(std::bit_cast<uint64>(real) == std::bit_cast<uint64>(expected));
    require(zrtStrBlank(zrtStrView(end)));
  }
  int64 whole;
  // The base runs from 2 to 36: options 34 give 36, and 35 give 2 again.
  if (int base = 2 + input.options % 35; zrtIntParse(input.whole, base, 0x5, &whole)) {
    // strtoll reports overflow through errno and never clears it.
    errno = 0;
    require(whole == std::strtoll(plain.c_str(), &end, base) && errno == 0);
  }
}

void formats(const Input& input) {
  uint64 bits = 0;
  // Copies at most eight bytes. A shorter head leaves the other bytes zero.
  asText(input.head).copy(reinterpret_cast<char*>(&bits), sizeof bits);
  double real = std::bit_cast<double>(bits);
  char ours[2000], theirs[sizeof ours];
  size_t size;
  if (zrtIntFormatTo(bits, input.tail, ours, sizeof ours, &size)) {
    // A zero byte inside the output would make strlen stop short of the size.
    require(std::strlen(ours) == size);
  }
  if (!zrtNumFormatTo(real, input.tail, ours, sizeof ours, &size)) return;
  require(std::strlen(ours) == size);

  // What printf understands in the same way. Its "#g" loses zeros when it rounds up to a new digit.
  std::string format = "%" + std::string(asText(input.tail));
  if (std::isnan(real) || format.find_first_of("-,_") != ZRT_NPOS) return;
  // A format without a conversion letter at its end, such as the bare "%" of an empty tail, has no
  // counterpart in printf.
  if (!ascii::isAlpha(format.back())) return;
  if (format.find('#') != ZRT_NPOS && ascii::toLower(format.back()) == 'g') return;
  // Reached only with a tail that zrtNumFormatTo has accepted, since printf would otherwise read
  // arguments that are not there.
  std::snprintf(theirs, sizeof theirs, format.c_str(), real);
  require(std::string_view(ours) == theirs);
}

void glob(const Input& input) {
  // The result is not compared. The call is made for the sanitizer's sake.
  zrtStrGlob(input.head, input.tail, ZSTR_GLOB_CASE_ASCII);
  bool matches = zrtStrGlob(input.head, input.tail, 0);
  // fnmatch counts bytes, and gives "[:", "[=" and "[." a meaning.
  auto isCommon = [](char c) { return ascii::isVisible(c) && c != ':' && c != '=' && c != '.'; };
  std::string text(asText(input.head)), pattern(asText(input.tail)), both = text + pattern;
  // False can mean a refusal as well as a mismatch, and only the error tells them apart.
  if (zrtGetError() || !std::all_of(both.begin(), both.end(), isCommon)) return;
  require(matches == (fnmatch(pattern.c_str(), text.c_str(), 0) == 0));
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8* data, size_t size) {
  constexpr void (*kChecks[])(const Input&) = {base64,  hexPercentAndHtml, unicode,
                                               numbers, formats,           glob};
  if (size < 3) return 0;
  std::string_view text = asText(zbytesview{data + 3, size - 3});
  // The cut falls anywhere from 0 to the full size: with 4 bytes of text and a third byte of 7, 7
  // % 5 = 2. The + 1 also keeps an empty text from dividing by zero.
  std::vector<char> head(text.begin(), text.begin() + data[2] % (text.size() + 1));
  kChecks[data[0] % std::size(kChecks)](
      {data[1], strView(text), {head.data(), head.size()}, strView(text.substr(head.size()))});
  // Refusals leave an error behind, which glob would take for its own on the next input.
  zrtClearError();
  return 0;
}
