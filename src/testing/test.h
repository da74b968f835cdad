// What the tests of every folder share.
#pragma once

#include <gtest/gtest.h>

#include <string>
#include <string_view>

#include "zrt/core/view.h"
#include "zrt/error.h"

// Expects a current error of a kind, and with a message if one is given, and clears it.
#define EXPECT_ERROR(...) EXPECT_TRUE(::zrt::test::takeError(__VA_ARGS__))
// Expects `call` to return false or null with such an error.
#define EXPECT_FAILS(call, ...) \
  EXPECT_TRUE((zrtClearError(), ::zrt::test::failed(!(call), __VA_ARGS__))) << #call
// Runs statements and their expectations in a new process, in which nothing has happened yet.
#define IN_FRESH_PROCESS(...)                     \
  GTEST_FLAG_SET(death_test_style, "threadsafe"); \
  EXPECT_EXIT(([&] __VA_ARGS__(), ::zrt::test::exitWithResult()), testing::ExitedWithCode(0), "")

namespace zrt::test {

testing::AssertionResult takeError(zerrkind kind, const char* message = nullptr);
testing::AssertionResult failed(bool refused, zerrkind kind, const char* message = nullptr);

[[noreturn]] void exitWithResult();

// How often a random or stress test repeats: `thorough` under `./test long`, else `quick`.
size_t rounds(size_t quick, size_t thorough);

size_t openDescriptors();

// Copies a text from the runtime's heap and frees it. Null reads as "(null)".
std::string takeText(char* text);

std::string toHex(std::string_view data);
std::string fromHex(std::string_view hex);

// A new directory that is removed with all it holds.
class TempDir {
 public:
  TempDir();
  TempDir(const TempDir&) = delete;
  ~TempDir();

  const std::string& path() const { return path_; }
  std::string operator/(std::string_view name) const { return path_ + "/" + std::string(name); }
  // Writes a file, and the directories above it, and returns its path.
  std::string write(std::string_view name, std::string_view content) const;
  std::string read(std::string_view name) const;

 private:
  std::string path_;
};

}  // namespace zrt::test
