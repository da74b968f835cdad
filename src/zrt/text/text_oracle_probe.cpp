// Answers oracle_test.py. A line of input is an operation, a number and a text in hexadecimal; the
// line of output is the result in hexadecimal, or "!" for a refusal.
#include <bit>
#include <iostream>
#include <map>
#include <optional>
#include <string>

#include "zrt/codec.h"
#include "zrt/core/output.h"
#include "zrt/text/json_quote.h"
#include "zrt/text/number.h"

namespace {

using namespace zrt;
using namespace zrt::text;
using Answer = std::optional<std::string>;

// Takes ownership of the block and frees it after copying. Null becomes a refusal. Without a size
// the text ends at its first zero byte, so results that may contain one must pass it.
Answer take(void* block, const size_t* size = nullptr) {
  Owned<char> text(static_cast<char*>(block));
  if (!text) return std::nullopt;
  return size ? std::string(text.get(), *size) : std::string(text.get());
}

// Passed to `take` by pointer, not by value: the order in which arguments are evaluated is open,
// but `take` reads it only after the call that fills it.
size_t gSize;

const std::map<std::string, Answer (*)(uint64, zstrview)> kOperations = {
    {"shortest",
     [](uint64 bits, zstrview) { return take(zrtNumString(std::bit_cast<double>(bits), 0)); }},
    {"parse",
     [](uint64, zstrview text) -> Answer {
       double value;
       if (!zrtNumParse(text, ZNUMBER_PARSE_SEPARATOR, &value)) return std::nullopt;
       // The eight bytes of the double, in the byte order of the machine.
       return std::string(reinterpret_cast<char*>(&value), sizeof value);
     }},
    {"double",
     [](uint64 bits, zstrview format) {
       return take(zrtNumFormat(std::bit_cast<double>(bits), format));
     }},
    {"integer", [](uint64 value, zstrview format) { return take(zrtIntFormat(value, format)); }},
    {"invalid",
     [](uint64, zstrview text) -> Answer {
       // A valid text answers with an empty string, an invalid one with the offset in decimal.
       return zrtUtf8Valid(text, &gSize) ? "" : std::to_string(gSize);
     }},
    {"transcode",
     [](uint64 pair, zstrview data) {
       // The number holds two encodings as decimal digits: 12 means from 1 to 2.
       return take(zrtTranscode(bytesView(asText(data)), zencoding(pair / 10), zencoding(pair % 10),
                                ZUTF_REPLACE, false, &gSize),
                   &gSize);
     }},
    {"base64",
     [](uint64, zstrview data) { return take(zrtBase64EncodeNew(data.Data, data.Size, nullptr)); }},
    {"unbase64",
     [](uint64, zstrview text) {
       return take(zrtBase64DecodeNew(text.Data, text.Size, &gSize, nullptr), &gSize);
     }},
    {"percent",
     [](uint64, zstrview data) {
       return take(zrtPercentEncodeNew(data.Data, data.Size, {}, nullptr));
     }},
    {"unpercent",
     [](uint64, zstrview text) { return take(zrtPercentDecodeNew(text, &gSize), &gSize); }},
    {"json", [](uint64 escapes, zstrview text) -> Answer {
       std::string quoted;
       // The sink returns true after each piece.
       quoteJson(asText(text), escapes,
                 [&](std::string_view piece) { return quoted += piece, true; });
       return quoted;
     }}};

}  // namespace

int main() {
  std::ios::sync_with_stdio(false);
  // Reading no longer flushes the output, so answers may wait in the buffer until it fills or the
  // program ends.
  std::cin.tie(nullptr);
  std::string operation, hex;
  // getline also takes the blank after the number, which is why the decoder ignores spaces.
  for (uint64 number; std::cin >> operation >> number && std::getline(std::cin, hex);) {
    std::string text = *take(zrtHexDecodeNew(strView(hex), &gSize, ZHEX_IGNORE_SPACE), &gSize);
    // An unknown operation makes `at` throw.
    Answer answer = kOperations.at(operation)(number, strView(text));
    std::cout << (answer ? *take(zrtHexEncodeNew(answer->data(), answer->size(), 0)) : "!") << '\n';
  }
}
