// Number text against the standard library's conversions, on which it is built: what the argument
// checks, the grammar and the layout cost on top of them.
#include "zrt/number.h"

#include <bit>
#include <charconv>
#include <cstdio>
#include <random>
#include <string>
#include <vector>

#include "measure.h"

namespace {

constexpr size_t kCount = 100'000;

template <class Item>
void compare(const char* what, const char* kind, const std::vector<Item>& items, auto ours,
             auto theirs) {
  auto nanoseconds = [&](auto work) {
    return 1e9 / kCount * bench::seconds([&] {
             for (const Item& item : items) work(item);
           });
  };
  // In turns, so that a busy moment of the machine hits both.
  double our = 1e9, their = 1e9;
  for (int round = 0; round < 25; round++) {
    our = std::min(our, nanoseconds(ours));
    their = std::min(their, nanoseconds(theirs));
  }
  std::printf("%-6s %-16s %8.1f %8.1f %7.2f\n", what, kind, our, their, our / their);
}

void write(double value, char* text, size_t* size) { zrtNumWrite(value, text, 32, size, 0); }
void write(int64 value, char* text, size_t* size) { zrtIntWrite(value, 10, text, 32, size, 0); }
void parse(zstrview text, double* value) { zrtNumParse(text, 0, value); }
void parse(zstrview text, int64* value) { zrtIntParse(text, 10, 0, value); }

template <class Number>
void measure(const char* kind, auto draw) {
  std::vector<Number> values;
  std::vector<std::string> texts;
  char text[32];
  size_t size;
  while (values.size() < kCount) {
    write(values.emplace_back(draw()), text, &size);
    texts.emplace_back(text);
  }
  compare(
      "write", kind, values, [&](Number value) { write(value, text, &size); },
      [&](Number value) { bench::keep(std::to_chars(text, text + 32, value)), bench::keep(text); });
  Number value;
  compare(
      "parse", kind, texts,
      [&](const std::string& from) {
        parse({from.data(), from.size()}, &value);
      },
      [&](const std::string& from) {
        std::from_chars(from.data(), from.data() + from.size(), value);
        bench::keep(value);
      });
}

}  // namespace

int main() {
  std::mt19937_64 random(1);
  std::printf("%-23s %8s %8s %7s\n", "ns a number", "zrt", "std", "ratio");
  measure<double>("any double", [&] { return std::bit_cast<double>(random() % (2047ull << 52)); });
  measure<double>("0 to 1", [&] { return (random() >> 11) * 0x1p-53; });
  measure<double>("prices", [&] { return random() % 100'000 / 100.0; });
  measure<double>("whole doubles", [&] { return random() % 1'000'000; });
  measure<int64>("integers", [&] { return int64(random()) >> random() % 64; });
}
