/*
 * Checks the runtime's environment through its public functions: changes hide the initial
 * variables without altering what getenv returns, bad names and values are refused with their own
 * messages, and a reader racing a writer gets one whole value or the other.
 */
#include "zrt/environment.h"

#include <cstdlib>
#include <thread>

#include "testing/test.h"

namespace zrt::file {
namespace {

using test::takeText;

TEST(Environment, ChangesLieOverTheInitialVariables) {
  std::string initial = std::getenv("PATH");
  EXPECT_EQ(takeText(zrtEnvGet("PATH")), initial);
  EXPECT_FALSE(zrtEnvGet("PAT") || zrtEnvGet("path"));
  ASSERT_TRUE(zrtEnvSet("PATH", ""));
  EXPECT_EQ(takeText(zrtEnvGet("PATH")), "");
  // The second removal finds a change that already hides the variable, swaps it for another, and
  // still succeeds.
  ASSERT_TRUE(zrtEnvRemove("PATH") && zrtEnvRemove("PATH"));
  str value;
  EXPECT_TRUE(zrtEnvLookup("PATH", &value) && !value);
  EXPECT_EQ(std::getenv("PATH"), initial);
  zrtEnvSet("PATH", initial.c_str());
}

TEST(Environment, RefusesBadNamesAndValues) {
  EXPECT_FAILS(zrtEnvGet("A=B"), ZERR_ARGUMENT,
               "environment variable name is empty or contains '='");
  EXPECT_FAILS(zrtEnvRemove("\xff"), ZERR_VALUE, "environment variable name is not valid UTF-8");
  EXPECT_FAILS(zrtEnvSet("A", nullptr), ZERR_ARGUMENT,
               "environment variable value is not valid UTF-8");
}

TEST(Environment, ReadersSeeWholeValues) {
  // The lengths differ widely, so a value can outgrow the buffer between two passes of the loop in
  // zrtEnvLookup.
  const std::string values[] = {"short", std::string(500, 'x')};
  zrtEnvSet("CONTESTED", "short");
  std::jthread writer([&](std::stop_token stop) {
    for (size_t i = 0; !stop.stop_requested(); ++i) zrtEnvSet("CONTESTED", values[i % 2].c_str());
  });
  for (int round = 0; round < 20'000; ++round) {
    std::string seen = takeText(zrtEnvGet("CONTESTED"));
    ASSERT_TRUE(seen == values[0] || seen == values[1]);
  }
}

}  // namespace
}  // namespace zrt::file
