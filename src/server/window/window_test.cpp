/*
 * Tests the parts of the windows that need no display: start addresses, settings, the failure page
 * and the names of downloads. Settings come from configurations that the real parser has read, and
 * downloads are created in a temporary folder, so both go through the same code as in the program.
 */
#include "server/window/downloads.h"
#include "server/window/pages.h"
#include "server/window/settings.h"
#include "testing/test.h"

namespace cvn {
namespace {

using std::string;

// The members are put into the server's object as they are, so they must be valid JSON without a
// comma at the end. Port 81 is what the expected addresses contain.
ConfigRef configWith(const string& members) {
  Problem problem;
  string text = R"({"services": [{"class": "app", "name": "a", "port": 81, )" + members + "}]}";
  ConfigRef config = parseConfig(text, "/cvn.json", "test", problem);
  EXPECT_TRUE(config) << problem.text();
  return config;
}

TEST(AppWindow, StartsAtAnAddressThatCanBeReached) {
  // The cases cover a "window" of the wrong type, both wildcard addresses, a path without its
  // slash, a plain IPv6 address, and a percent sign that must not act as a format.
  for (auto [members, url] : std::initializer_list<std::pair<cstr, cstr>>{
           {R"("window": 5)", "http://127.0.0.1:81/"},
           {R"("ip": "0.0.0.0", "window": {"url": "a.html"})", "http://127.0.0.1:81/a.html"},
           {R"("ip": "::", "window": {"url": "/a?b"})", "http://[::1]:81/a?b"},
           {R"("ip": "fd00::2")", "http://[fd00::2]:81/"},
           {R"("window": {"url": "https://example.test/%s"})", "https://example.test/%s"}}) {
    EXPECT_STREQ(startUrl(configWith(members)->servers[0]).get(), url);
  }
}

TEST(AppWindow, SettingsAreHeldToTheirRanges) {
  // Held in a variable because the title in the settings is borrowed from it.
  ConfigRef config = configWith(R"("window": {"title": ")" + string(126, 'x') + R"(éé",
      "width": 5, "height": "tall", "min_width": 99999, "min_height": -1, "devtools": true,
      "titel": 1, "close": "minimise"})");
  // The constructors print the warnings, so the capture has to begin before them.
  testing::internal::CaptureStdout();
  WindowSettings settings(config->servers[0]);
  WindowSettings none(configWith(R"("window": "x")")->servers[0]);
  string warnings = testing::internal::GetCapturedStdout();
  // Only members of the wrong type, misspelt or with an unknown word are named. The numbers that
  // are out of range are not, as they are used after clamping.
  EXPECT_NE(warnings.find(R"({"height":"tall","titel":1,"close":"minimise"})"), string::npos);
  EXPECT_NE(warnings.find(R"('window' ignores "x")"), string::npos);
  // The limit counts characters, not bytes: 126 x and one "é" are 127 characters in 128 bytes, and
  // the second "é" is cut.
  EXPECT_EQ(settings.title, string(126, 'x') + "é");
  // In turn: 5 is raised to 200, "tall" leaves the default 800, 99999 is lowered to 32767, and -1
  // is raised to 0.
  EXPECT_EQ(std::tuple(settings.width, settings.height, settings.minWidth, settings.minHeight),
            std::tuple(200, 800, 32767, 0));
  EXPECT_TRUE(settings.rights.developerTools);
}

TEST(AppWindow, ShowsAFailuresMessageAndReasonAsTextInTheUsersLanguage) {
  for (auto [isChinese, heading, message] : std::initializer_list<std::tuple<bool, cstr, cstr>>{
           {true, ">启动失败</h2>", ">&lt;b&gt;&amp;</pre>"},
           {false, ">The app could not start</h2>", ">&lt;i&gt;</pre>"}}) {
    string page = failurePage({"<b>&", "<i>"}, "a.c:1: <i>", isChinese).get();
    // The brackets around each text show that it fills its element alone. The reason is the same
    // in both languages.
    for (cstr part : {heading, message, ">a.c:1: &lt;i&gt;</pre>"}) {
      EXPECT_NE(page.find(part), string::npos) << part;
    }
  }
}

TEST(AppWindow, GivesEachDownloadAFileOfItsOwnInTheFolder) {
  zrt::test::TempDir dir;
  string folder = dir / "Downloads";
  // The order matters, since the files stay in the folder: ".." takes "download", so "x/" gets
  // "download (1)". The name of 200 x and "é.md" has 205 bytes and loses 5 at the front, which
  // keeps its type.
  for (auto [proposed, file] : std::initializer_list<std::pair<string, string>>{
           {"a.tar.gz", "a.tar.gz"},
           {"a.tar.gz", "a.tar (1).gz"},
           {"a.tar.gz", "a.tar (2).gz"},
           {"../../.bashrc", "bashrc"},
           {"/etc/passwd", "passwd"},
           {"..", "download"},
           {"x/", "download (1)"},
           {string(200, 'x') + "é.md", string(195, 'x') + "é.md"},
           {"é" + string(199, 'x'), string(199, 'x')}}) {
    EXPECT_STREQ(createDownload(folder.c_str(), proposed.c_str()).get(),
                 (folder + "/" + file).c_str());
  }
  // A device can't serve as a folder, so this fails before any name is tried.
  EXPECT_FALSE(createDownload("/dev/null", "a"));
}

}  // namespace
}  // namespace cvn
