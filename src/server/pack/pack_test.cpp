#include "server/pack/pack.h"

#include <future>

#include "server/pack/app_files.h"
#include "server/pack/compression.h"
#include "server/pack/pack_testing.h"
#include "testing/test.h"

namespace cvn {
namespace {

using std::string;
using test::PackBuilder;

string textOf(zbytesview content) { return content.Data ? string(zrt::asText(content)) : "(none)"; }

class AppPack : public testing::Test {
 protected:
  AppPack() { site.add("a/app.js", script).add("a/empty", "").add("cvn.json", "{}"); }

  zrt::Owned<Pack> open(const string& file) { return Pack::open(dir.write("app", file).c_str()); }
  zrt::Owned<Pack> open() { return open(site.appendTo("program")); }

  zrt::test::TempDir dir;
  string script = string(100'000, 'x') + "end";
  PackBuilder site;
};

TEST_F(AppPack, FindsAndReadsEntries) {
  auto pack = open();
  ASSERT_TRUE(pack);
  EXPECT_EQ(pack->entries().size(), 3u);
  EXPECT_EQ(textOf(pack->read("/a//app.js/")), script);
  EXPECT_EQ(textOf(pack->read("a/empty")), "");
  for (string path : {"", "/", "a", "A/app.js", "a/../cvn.json", "./cvn.json", "a\\empty", "z"}) {
    EXPECT_FALSE(pack->find(path)) << path;
  }
  EXPECT_FALSE(pack->find(string(5000, '/') + "cvn.json"));
}

TEST_F(AppPack, ConcurrentFirstReadsShareOneCopy) {
  auto pack = open();
  auto read = [&] { return pack->read("a/app.js").Data; };
  auto other = std::async(std::launch::async, read);
  cbytes mine = read();
  EXPECT_EQ(mine, other.get());
}

TEST_F(AppPack, NoFlippedBitOrCutYieldsWrongContent) {
  const string file = site.appendTo("p");
  for (size_t at = 1; at < file.size() - 4; ++at) {  // Nothing covers the trailer's last field.
    EXPECT_FALSE(open(file.substr(0, at)));
    string damaged = file;
    damaged[at] ^= 1 << at % 8;
    auto pack = open(damaged);
    bool inData = at >= 65 && at < 65 + site.entries[0].fields.storedSize + 2;
    ASSERT_EQ(pack != nullptr, inData) << at;
    if (!pack) continue;
    string first = textOf(pack->read("a/app.js")), last = textOf(pack->read("cvn.json"));
    EXPECT_TRUE((first == script && (last == "{}" || last == "(none)")) ||
                (first == "(none)" && last == "{}"));
  }
  EXPECT_FALSE(zrtGetError());
}

TEST_F(AppPack, OneBadEntryRejectsThePack) {
  using namespace std::literals;
  using pack::Method;
  using Fields = pack::IndexFields;
  const Pack::Entry sound = site.entries.back();
  for (auto spoil : std::initializer_list<void (*)(Fields&)>{
           [](Fields& f) { f.method = Method(2); }, [](Fields& f) { f.size = 3; },
           [](Fields& f) { f.offset = 63; }, [](Fields& f) { f.offset += 1; },
           [](Fields& f) { f.offset = UINT64_MAX; },
           [](Fields& f) { f.method = Method::kCompressed, f.size = 1u << 31; }}) {
    spoil((site.entries.back() = sound).fields);
    EXPECT_FALSE(open());
  }
  for (string name : std::vector<string>{"", "a/empty", "a/a", "x/./y", "x//y", "x/", "x\\y",
                                         "x\0y"s, string(4097, 'x')}) {
    site.entries.back() = {name, sound.fields};
    EXPECT_FALSE(open()) << name;
  }
  site.entries.back() = sound;
  EXPECT_TRUE(open());
  EXPECT_FALSE(open(site.appendTo("")));
  EXPECT_FALSE(open(PackBuilder().appendTo("program")));
}

TEST_F(AppPack, CompressedEntriesMustEndExactly) {
  pack::IndexFields& fields = site.entries[0].fields;
  fields.storedSize += 2;
  EXPECT_EQ(textOf(open()->read("a/app.js")), "(none)");
  fields.storedSize -= 2;
  fields.size = 500;
  fields.checksum = checksum(zrt::bytesView(script.substr(0, 500)));
  EXPECT_EQ(textOf(open()->read("a/app.js")), "(none)");
}

TEST_F(AppPack, AppFilesComeFromDiskBeforeThePack) {
  EXPECT_FALSE(loadAppPack());
  site.add("pack_test", "the packed twin of this program");
  ASSERT_TRUE(loadAppPack(dir.write("app", site.appendTo("program")).c_str()));
  for (string path :
       {string("a\\app.js"), string("./a/app.js"), cvnAppPath() + string("/a/app.js")}) {
    AppFile file = readAppFile(path.c_str());
    EXPECT_TRUE(!file.owner && textOf(file.content) == script) << path;
  }
  AppFile program = readAppFile("pack_test");
  EXPECT_TRUE(program.owner);
  EXPECT_FALSE(readAppFile("/a/app.js") || readAppFile("") || readAppFile(nullptr));
  unloadAppPack();
  EXPECT_FALSE(readAppFile("a/app.js") || zrtGetError());
}

TEST(AppDirectory, MayBeTheRootOfTheFileSystem) {
  EXPECT_EQ(pathBelow("/", "/site/main.c"), "site/main.c");
  EXPECT_EQ(pathBelow("/srv", "/srv/main.c"), "main.c");
  EXPECT_EQ(pathBelow("/srv", "/srv"), "");
  EXPECT_FALSE(pathBelow("/srv", "/srv2/main.c"));
}

}  // namespace
}  // namespace cvn
