// Parsing JSON to a tree and writing it again, against RapidJSON.
//
// RapidJSON runs twice: as it comes, and "strict", where like ours it validates UTF-8 and rounds
// every number correctly. Its tree is freed in one go, so freeing is listed apart.
#include "zrt/json.h"

#include <malloc.h>
#include <rapidjson/document.h>
#include <rapidjson/writer.h>

#include <cstdio>
#include <random>
#include <string>

#include "measure.h"

namespace {

constexpr int kRounds = 15;
std::mt19937_64 gRandom(1);

std::string word() {
  std::string text(3 + gRandom() % 10, ' ');
  for (char& letter : text) letter = 'a' + gRandom() % 26;
  return text;
}

std::string quotedWord() { return '"' + word() + '"'; }

std::string decimal(cstr format, double range) {
  char text[32];
  std::snprintf(text, sizeof text, format, std::uniform_real_distribution(-range, range)(gRandom));
  return text;
}

std::string number() {
  int kind = gRandom() % 3;
  return kind == 0 ? decimal("%.0f", 1e8) : decimal(kind == 1 ? "%.3f" : "%.17g", 1e3);
}

std::string arrayOf(size_t count, std::string (*item)()) {
  std::string text = "[" + item();
  while (--count) text += "," + item();
  return text + "]";
}

std::string record() {
  std::string sentence;
  for (int i = gRandom() % 20; i >= 0; i--) sentence += word() + (gRandom() % 16 ? " " : " é\\n");
  return "{\"id\":" + std::to_string(gRandom() % 100000000) + ",\"name\":" + quotedWord() +
         ",\"active\":" + (gRandom() % 2 ? "true" : "false") + ",\"score\":" + decimal("%.2f", 99) +
         ",\"text\":\"" + sentence + "\",\"tags\":" + arrayOf(1 + gRandom() % 5, quotedWord) +
         ",\"place\":{\"city\":" + quotedWord() + ",\"lat\":" + decimal("%.6f", 90) +
         ",\"lon\":" + decimal("%.6f", 180) + "},\"parent\":null}";
}

struct Times {
  void add(const Times& round) {
    parse = std::min(parse, round.parse);
    write = std::min(write, round.write);
    free = std::min(free, round.free);
    if (first == 0) first = round.parse;
  }
  double parse = 1e9, write = 1e9, free = 1e9, first = 0;
};

Times runOurs(const std::string& text) {
  zvalue* tree;
  Times times;
  times.parse = bench::seconds([&] { tree = zrtJsonParse({text.data(), text.size()}); });
  if (!tree) std::abort();
  times.write = bench::seconds([&] { zrtFree(zrtJsonStringify(tree, false, nullptr)); });
  times.free = bench::seconds([&] { zrtValueRelease(tree); });
  return times;
}

template <unsigned ParseFlags>
Times runPeer(const std::string& text) {
  auto* tree = new rapidjson::Document;
  Times times;
  times.parse = bench::seconds([&] { tree->Parse<ParseFlags>(text.c_str()); });
  if (tree->HasParseError()) std::abort();
  times.write = bench::seconds([&] {
    rapidjson::StringBuffer output;
    rapidjson::Writer writer(output);
    tree->Accept(writer);
    bench::keep(*output.GetString());
  });
  times.free = bench::seconds([&] { delete tree; });
  return times;
}

void compare(cstr name, const std::string& text) {
  Times ours, peer, strict;
  for (int round = 0; round < kRounds; round++) {
    ours.add(runOurs(text));
    peer.add(runPeer<rapidjson::kParseDefaultFlags>(text));
    strict.add(
        runPeer<rapidjson::kParseValidateEncodingFlag | rapidjson::kParseFullPrecisionFlag>(text));
  }
  auto row = [](cstr step, double own, double other) {
    std::printf("  %-14s %7.2f ms  RapidJSON %7.2f ms  ratio %5.2f\n", step, own * 1e3, other * 1e3,
                own / other);
  };
  std::printf("%s, %.1f MB\n", name, text.size() / 1e6);
  row("first parse", ours.first, peer.first);
  row("parse", ours.parse, peer.parse);
  row("parse, strict", ours.parse, strict.parse);
  row("parse and free", ours.parse + ours.free, peer.parse + peer.free);
  row("write", ours.write, peer.write);
}

}  // namespace

int main() {
  // Keeps freed memory in the process, so that all rounds but the first run on warm pages.
  mallopt(M_TRIM_THRESHOLD, 1 << 30);
  mallopt(M_MMAP_MAX, 0);
  compare("mixed records", arrayOf(55'000, record));
  compare("short strings", arrayOf(900'000, quotedWord));
  compare("numbers", arrayOf(900'000, number));
}
