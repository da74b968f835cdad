/*
 * Gives tests their checks of the current error, their text and hex conversions, and scratch
 * directories. The error checks take the error out, so a mismatch clears it too. A test in a
 * process of its own ends by turning its recorded results into an exit code.
 */
#include "testing/test.h"

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <iostream>
#include <iterator>

#include "zrt/core/ascii.h"
#include "zrt/core/error.h"

namespace zrt::test {

testing::AssertionResult takeError(zerrkind kind, const char* message) {
  ErrorPtr error(zrtTakeError());
  std::string_view actual = zrtErrorMessage(error.get());
  if (zrtErrorKind(error.get()) == kind && (!message || actual == message)) {
    return testing::AssertionSuccess();
  }
  return testing::AssertionFailure()
         << "the current error is of kind " << zrtErrorKind(error.get()) << ": " << actual;
}

testing::AssertionResult failed(bool refused, zerrkind kind, const char* message) {
  return refused ? takeError(kind, message) : testing::AssertionFailure() << "the call succeeded";
}

void exitWithResult() {
  const testing::TestResult& result =
      *testing::UnitTest::GetInstance()->current_test_info()->result();
  // The parent process can't see these results, so they go to stderr, and any failure makes the
  // exit code 1.
  for (int i = 0; i < result.total_part_count(); ++i) std::cerr << result.GetTestPartResult(i);
  std::_Exit(result.Failed());
}

size_t rounds(size_t quick, size_t thorough) {
  return std::getenv("CVN_LONG_TESTS") ? thorough : quick;
}

size_t openDescriptors() {
  // Includes the descriptor that the iterator itself holds open, so compare it only with another
  // such count.
  return std::distance(std::filesystem::directory_iterator("/proc/self/fd"), {});
}

std::string takeText(char* text) {
  Owned<char> owned(text);
  return text ? text : "(null)";
}

std::string toHex(std::string_view data) {
  std::string hex;
  // The unsigned byte keeps the shift within 0 to 15: 0xAF gives "af".
  for (uint8 byte : data) hex += {"0123456789abcdef"[byte >> 4], "0123456789abcdef"[byte & 15]};
  return hex;
}

std::string fromHex(std::string_view hex) {
  std::string data;
  // An odd last digit is dropped: "4a6" gives the one byte 0x4a.
  for (size_t i = 0; i + 1 < hex.size(); i += 2) {
    data += static_cast<char>(ascii::hexValue(hex[i]) * 16 + ascii::hexValue(hex[i + 1]));
  }
  return data;
}

TempDir::TempDir() : path_(testing::TempDir() + "cvn-test-XXXXXX") {
  // Replaces the Xs in place, so path_ then holds the real name.
  if (!mkdtemp(path_.data())) panic("cannot create a temporary directory");
}

TempDir::~TempDir() {
  std::error_code ignored;
  std::filesystem::remove_all(path_, ignored);
}

std::string TempDir::write(std::string_view name, std::string_view content) const {
  std::filesystem::path file = *this / name;
  std::filesystem::create_directories(file.parent_path());
  // The temporary stream is flushed and closed by the end of the statement, before the caller gets
  // the path.
  std::ofstream(file, std::ios::binary) << content;
  return file;
}

std::string TempDir::read(std::string_view name) const {
  // A file that can't be opened reads as empty.
  std::ifstream file(*this / name, std::ios::binary);
  return {std::istreambuf_iterator<char>(file), {}};
}

}  // namespace zrt::test

// Tests ask for impossible sizes on purpose, and expect null where a sanitizer would end the
// process.
extern "C" const char* __asan_default_options() { return "allocator_may_return_null=1"; }
extern "C" const char* __tsan_default_options() { return "allocator_may_return_null=1"; }
