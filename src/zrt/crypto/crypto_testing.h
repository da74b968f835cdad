// What the tests of cryptography share. They hold bytes in strings.
#pragma once

#include <fstream>
#include <map>
#include <random>
#include <vector>

#include "platform/cpu.h"
#include "testing/test.h"
#include "zrt/crypto.h"

namespace zrt::test {

constexpr cstr kSizeOverflow = "memory size overflow";
constexpr cstr kOutOfBounds = "index or range is out of bounds";

// Runs a test with the processor's instructions, and again with the portable code.
class OnBothPaths : public testing::TestWithParam<uint32> {
 protected:
  OnBothPaths() { platform::limitCpuFeatures(GetParam()); }
  ~OnBothPaths() override { platform::limitCpuFeatures(platform::kCpuAllFeatures); }

  size_t below(size_t limit) { return random_() % limit; }
  // Mostly around a few blocks, sometimes enough for many batches.
  size_t someSize() { return below(below(8) == 0 ? 2200 : 300); }
  // Sometimes nearly all ones, which provokes carries.
  std::string randomBytes(size_t size) {
    std::string data(size, '\xff');
    const size_t step = below(8) == 0 ? 61 : 1;
    for (size_t i = below(step); i < size; i += step) data[i] = random_();
    return data;
  }

 private:
  std::mt19937_64 random_;
};
#define TEST_ON_BOTH_PATHS(Suite)         \
  using Suite = ::zrt::test::OnBothPaths; \
  INSTANTIATE_TEST_SUITE_P(Features, Suite, testing::Values(::zrt::platform::kCpuAllFeatures, 0))

inline bytes raw(std::string& data) { return reinterpret_cast<bytes>(data.data()); }
inline cbytes raw(const std::string& data) { return reinterpret_cast<cbytes>(data.data()); }

inline const std::string kPublishedFiles = "/usr/lib/python3/dist-packages/cryptography_vectors/";

// One case of a published file: its lines of the form "name = value", by the name in lower case.
struct PublishedCase : std::map<std::string, std::string> {
  size_t number(const std::string& name) const { return std::stoul(at(name)); }
  std::string operator[](const std::string& name) const {
    const std::string& value = at(name);
    return value.starts_with('"') ? value.substr(1, value.size() - 2) : fromHex(value);
  }

  std::string heading;                         // The last line in brackets before the case.
  std::map<std::string, std::string> earlier;  // The last value of each name before it.
};

// The cases in a file of python3-cryptography-vectors, each of which begins with the field `first`.
inline std::vector<PublishedCase> publishedCases(const std::string& name,
                                                 const std::string& first) {
  auto trimmed = [](std::string text) {
    text.erase(text.find_last_not_of(" \r") + 1);
    return text.erase(0, text.find_first_not_of(' '));
  };
  std::vector<PublishedCase> cases;
  std::ifstream file(kPublishedFiles + name);
  PublishedCase next;
  for (std::string line; std::getline(file, line);) {
    if (line.starts_with('[')) next.heading = trimmed(line);
    const size_t equals = std::min(line.find('='), line.size());
    std::string field = trimmed(line.substr(0, equals));
    for (char& letter : field) letter = std::tolower(letter);
    if (field == first) cases.push_back(next);
    next.earlier[field] = trimmed(line.erase(0, equals + 1));
    if (!cases.empty()) cases.back().emplace(field, next.earlier[field]);
  }
  EXPECT_FALSE(cases.empty()) << name;
  return cases;
}

}  // namespace zrt::test
