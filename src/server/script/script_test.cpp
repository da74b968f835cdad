/*
 * Tests the life of scripts from source text to their last reference, and what failed loads leave
 * behind. The fixture writes a source to a temporary folder, loads it for its one host and keeps
 * the console output. Many scripts report by writing to the host's path, which is the fixture's
 * `notes`, so a test can compare what ran and in which order. Other cases check only whether a
 * source loads, or the message that it fails with.
 */
#include "server/script/script.h"

#include <thread>

#include "server/pack/pack_testing.h"
#include "server/script/vfs.h"
#include "testing/test.h"
#include "zrt/coroutine.h"

namespace cvn {
namespace {

using std::string;

// Scripts that a test holds in local variables go before these members do, so a late ServiceUnit
// can still write to `notes`.
class ScriptHost : public testing::Test {
 protected:
  // Scripts note what happens to them in the text that stands in for the host's path.
  ScriptRef load(const string& code) {
    path = dir.write("main.c", R"(
      #include <stdlib.h>
      #include <string.h>
      #include "cvnbase.h"
      #define NOTE(host, text) strcat((char*)(host)->Path, text)
    )" + code);
    // DevFile points into the member `path`, which must therefore not change while the host is in
    // use.
    host.DevFile = path.c_str();
    return load();
  }

  // Loads whatever DevFile names now, so a test can compile the same source twice.
  ScriptRef load() {
    testing::internal::CaptureStdout();
    testing::internal::CaptureStderr();
    ScriptRef script = loadScript(&host, readAppFile(host.DevFile), problem);
    printed = testing::internal::GetCapturedStderr();
    printed += testing::internal::GetCapturedStdout();
    return script;
  }

  bool hasPrinted(const string& text) const { return printed.find(text) != string::npos; }

  zrt::test::TempDir dir;
  string path, printed;
  Problem problem;
  char notes[256] = {};
  CVN_HostInfo host{.Name = "own", .Path = notes};
};

// A handler given to atexit gets no argument, so the script keeps its host in `mine`.
constexpr cstr kLifeCycle = R"(
  static CVN_HostInfo* mine;
  static void atEnd(void) { NOTE(mine, "exit "); }
  void ServiceInit(CVN_HostInfo* host) { NOTE(mine = host, "init "); atexit(atEnd); }
  void ServiceUnit(CVN_HostInfo* host) { NOTE(host, "unit "); }
  CVN_RequestResult RequestProc(CVN_HttpReq* request) { return CVN_TAKEOVER; }
)";

TEST_F(ScriptHost, CodeLivesUntilTheLastReferenceGoes) {
  ScriptRef script = load(kLifeCycle);
  ASSERT_TRUE(script) << printed;
  // The size covers the fixture's first lines too. 0.4 stands for about 359 to 460 bytes, so a
  // longer script changes this text.
  EXPECT_EQ(printed, "[cvn] script loaded: " + path + " (0.4 KB gen " +
                         std::to_string(script->number) + ")\n");
  EXPECT_FALSE(script->entries.WsClose || retainScript(&host));
  script->initialize(problem);
  publishScript(&host, std::move(script));

  ScriptRef request = retainScript(&host);
  // Retired by hand while still published: retainScript must refuse it, although the host has its
  // reference.
  request->retire();
  EXPECT_FALSE(retainScript(&host));
  publishScript(&host, nullptr);
  // The host's reference is gone, and `request` alone keeps the code in memory.
  EXPECT_EQ(request->call(request->entries.RequestProc, nullptr), CVN_TAKEOVER);
  EXPECT_STREQ(notes, "init ");
  request.reset();
  EXPECT_STREQ(notes, "init unit exit ");
}

TEST_F(ScriptHost, UnitRunsOnceAndOnlyAfterInit) {
  ScriptRef discarded = load(kLifeCycle), script = load();
  EXPECT_EQ(script->number, discarded->number + 1);
  // The plus makes the lambda a plain function pointer, which Script::call needs for its cast.
  auto start = +[](Script* other, Problem* problem) {
    other->initialize(*problem);
    return Script::running();
  };
  // The other script's ServiceInit runs inside this call. Once it has returned, `running` must
  // name the outer script again.
  EXPECT_EQ(discarded->call(start, script.get(), &problem), discarded.get());
  EXPECT_FALSE(Script::running());
  // Never initialized, so it owes no ServiceUnit and has registered no exit handler: it adds
  // nothing to the notes.
  discarded.reset();
  script->finish();
  script.reset();
  EXPECT_STREQ(notes, "init unit exit ");
}

TEST_F(ScriptHost, ACoroutineRunsAsTheScriptThatResumesIt) {
  ScriptRef creator = load(""), resumer = load();
  auto look = [](ptr) -> ptr { return Script::running(); };
  zcoro* coroutine = creator->call(zrtCoCreate, look, nullptr, nullptr);
  // The creator is gone before the coroutine first runs, so naming it as the running script would
  // give a dangling pointer.
  creator.reset();
  resumer->call(zrtCoResume, coroutine);
  EXPECT_EQ(zrtCoResult(coroutine), resumer.get());
  zrtCoDestroy(coroutine);
}

TEST_F(ScriptHost, HandsAValueToItsSuccessor) {
  ScriptRef old = load(R"(
    bool ServiceSwap(CVN_HostInfo* host, zvalue** value) { return *value = zrtValueArray(); }
    void ServiceInit(CVN_HostInfo* host) {
      zvalue* value = cvnSwapTake(NULL) ? NULL : cvnSwapTake(host);
      NOTE(host, value && !cvnSwapTake(host) ? "once " : "none ");
      zrtValueRelease(value);
    })");
  ASSERT_TRUE(old) << printed;
  old->initialize(problem);
  // The first script had no predecessor and noted "none". This one is refused for a null host,
  // takes the value, finds nothing on a second try and notes "once".
  load()->initialize(problem, old.get());
  load("")->initialize(problem, old.get());  // Leaves the value to the server.
  EXPECT_STREQ(notes, "none once ");
}

TEST_F(ScriptHost, SaysThatItCannotServe) {
  // Only "no ink" may arrive: the first call names another host, the third comes after the failure
  // is recorded, and ServiceUnit runs when ServiceInit is over.
  ScriptRef script = load(R"(
    void ServiceInit(CVN_HostInfo* host) {
      cvnInitFail(NULL, "of another host");
      cvnInitFail(host, "no %s", "ink");
      cvnInitFail(host, "and no paper");
    }
    void ServiceUnit(CVN_HostInfo* host) { cvnInitFail(host, "too late"), NOTE(host, "unit "); })");
  EXPECT_FALSE(script->initialize(problem));
  script.reset();
  EXPECT_STREQ(problem.text(), "host 'own' ServiceInit failed: no ink");
  EXPECT_STREQ(notes, "unit ");
}

TEST_F(ScriptHost, ReplacingScriptsUnderLoadNeverRunsDeletedCode) {
  // The loop makes the handler slow, so that a script is more likely to be replaced while its
  // handler runs.
  constexpr cstr kCode = R"(
    static void onError(const zerror* error, ptr data) { for (volatile int i = 0; i < 999;) ++i; }
    void ServiceInit(CVN_HostInfo* host) { zrtSetErrorHandler(onError, NULL); }
    CVN_RequestResult RequestProc(CVN_HttpReq* request) { return CVN_FALLBACK; })";
  auto serve = [&](std::stop_token stop) {
    while (!stop.stop_requested()) {
      // No reference is held here, so a handler must be dropped before the code of its script is
      // freed.
      zrtSetErrorKind(ZERR_IO);
      if (ScriptRef script = retainScript(&host)) {
        ASSERT_EQ(script->call(script->entries.RequestProc, nullptr), CVN_FALLBACK);
      }
    }
  };
  std::jthread workers[] = {std::jthread(serve), std::jthread(serve)};
  for (size_t round = zrt::test::rounds(30, 2000); round--;) {
    ScriptRef script = load(kCode);
    script->initialize(problem);
    publishScript(&host, std::move(script));
  }
  publishScript(&host, nullptr);
  // Assigning an empty thread asks the old one to stop and joins it.
  for (std::jthread& worker : workers) worker = {};
  zrtSetErrorKind(ZERR_IO);  // The handler has gone with its script.
  zrtClearError();
}

TEST_F(ScriptHost, SaysWhyALoadFailed) {
  // The host has no DevFile yet, which is no failure worth a line.
  EXPECT_FALSE(load());
  EXPECT_EQ(printed, "");
  EXPECT_FALSE(load("int broken = 1 2;"));
  EXPECT_TRUE(hasPrinted("[tcc] " + path + ":6: error: ") &&
              hasPrinted("[cvn] script compile failed: " + path));
  EXPECT_FALSE(load("int f(char** text) { return asprintf(text, \"\"); }"));
  EXPECT_TRUE(hasPrinted("[tcc] " + path + ":6: error: 'asprintf' isn't declared")) << printed;
  EXPECT_FALSE(load("void f(void) { __builtin_ia32_pause(); }"));
  EXPECT_TRUE(hasPrinted("error: scripts lack '__builtin_ia32_pause'")) << printed;
  EXPECT_FALSE(load("#include <absent.h>\n"));
  EXPECT_FALSE(hasPrinted("/cvn/script/")) << printed;
  // This compiles, as the function is declared; only linking finds that nothing defines it.
  EXPECT_FALSE(load("void absent(void); void ServiceInit(CVN_HostInfo* host) { absent(); }"));
  EXPECT_TRUE(hasPrinted("'absent'") && hasPrinted("[cvn] script relocate failed: " + path));

  // A directory name of this length is refused while the compiler is being set up, so no compile
  // begins.
  string endless(1023, 'x');
  host.DevLib = endless.c_str();
  EXPECT_FALSE(load(""));
  EXPECT_EQ(printed, "[cvn] tcc create failed: " + path + "\n");
  // DevLib is still unusable, but the unread file is reported first.
  host.DevFile = "no/such.c";
  EXPECT_FALSE(load());
  EXPECT_EQ(printed, "[cvn] script read failed: " + string(cvnAppPath()) +
                         "/no/such.c (No such file or directory)\n");
}

TEST_F(ScriptHost, NoMistakeHarmsTheNextScript) {
  for (cstr mistake : {
           "int f(int n) { if (n) goto done; n = unknown; done: return n; }",
           "static int limit = unknown;",
           "struct { int hits; } stats; void f(void) { ++stats; }",
           "struct V { float x, y; }; struct V add(struct V a, struct V b) { return a + b; }",
           "void f(void) { char* text __attribute__((cleanup(free))) = unknown; }",
           "\n#pragma comment(option, \"-unknown\")\n",
       }) {
    EXPECT_FALSE(load(mistake));
    EXPECT_TRUE(hasPrinted(" error: ")) << printed;
    // Reuses the label `done` and relies on a fresh array in each round: "00 " becomes "01 " for
    // 0, and "21 " for 1, as twice(1) is 2. An array kept from the first round would give "22 ".
    ScriptRef correct = load(R"(
      static int twice(int n) { if (n == 0) goto done; n *= 2; done: return n; }
      void ServiceInit(CVN_HostInfo* host) {
        for (int i = 0; i < 2; ++i) {
          char* text = (char[]){'0', '0', ' ', 0};
          text[0] += twice(i);
          ++text[1];
          NOTE(host, text);
        }
      })");
    ASSERT_TRUE(correct) << mistake << printed;
    *notes = 0;
    correct->initialize(problem);
    EXPECT_STREQ(notes, "01 21 ") << mistake;
  }
}

TEST_F(ScriptHost, TakesTextAsEditorsSaveIt) {
  // Each ends within a directive: without the closing bracket, without the closing quote, or with
  // a backslash before the last line break.
  for (cstr open : {"#include <string.h", "#include \"string.h\\\n", "#define OPEN \\\n"}) {
    EXPECT_TRUE(load(open)) << printed;
  }
  dir.write("marked.h", "\xEF\xBB\xBF#define MARKED");
  // Both files start with a byte order mark. The declaration is valid only if the header has
  // defined MARKED as nothing.
  string marked = dir.write("marked.c", "\xEF\xBB\xBF#include \"marked.h\"\nint MARKED x;");
  host.DevFile = marked.c_str();
  EXPECT_TRUE(load()) << printed;
}

TEST_F(ScriptHost, FindsHeadersBesideTheScriptAndInItsList) {
  dir.write("error.h", "int beside;");  // The C library has one too.
  dir.write("extra/listed.h", "int listed;");
  // Blank entries, spaces around names and a folder that doesn't exist must not keep the last one
  // from being found.
  string list = " missing ; ; " + dir / "extra" + " ;";
  host.DevInc = list.c_str();
  // The addresses need both variables declared, so taking the C library's error.h instead would
  // fail.
  EXPECT_TRUE(load("#include \"error.h\"\n#include <listed.h>\nint* p[] = {&beside, &listed};"))
      << printed;
}

TEST_F(ScriptHost, CallsTheLibraryThatItNames) {
  host.DevLib = dir.path().c_str();
  // Keeps the first script, and so its use of version 1, alive while the second is linked.
  std::vector<ScriptRef> scripts;
  for (string version : {"1", "2"}) {
    string source = dir.write("own.c", "int inner(void) { return " + version +
                                           "; }\nint outer(void) { return inner(); }");
    string library = dir / "libown" + version + ".so";
    ASSERT_EQ(std::system(("gcc -shared -fPIC " + source + " -o " + library).c_str()), 0);
    scripts.push_back(load("#pragma comment(lib, \"own" + version + R"(")
      #include <stdio.h>
      int inner(void), outer(void);
      void ServiceInit(CVN_HostInfo* host) { sprintf((char*)host->Path, "%d%d", inner(), outer()); }
    )"));
    ASSERT_TRUE(scripts.back()) << printed;
    scripts.back()->initialize(problem);
    // Both libraries define the same two names. The second script must print "22": "12" or "21"
    // would mean that one call went to version 1.
    EXPECT_EQ(notes, version + version);
  }
  // Names no library, so those loaded for the scripts above must not serve it.
  EXPECT_FALSE(load("int outer(void); void ServiceInit(CVN_HostInfo* host) { outer(); }"));
}

TEST_F(ScriptHost, OutlivesALibraryThatCannotBeLinked) {
  host.DevLib = dir.path().c_str();
  dir.write("own.c", "static KIND int count;\nint next(void) { return ++count; }");
  size_t descriptors = zrt::test::openDescriptors();
  // Three archives: one compiled for link-time optimization, one with a thread-local variable and
  // one cut short by 100 bytes. KIND fills the gap in the declaration of `count`.
  for (string how : {
           "-flto -DKIND= -c own.c && gcc-ar rcs libown.a own.o",
           "-DKIND=__thread -c own.c && ar rcs libown.a own.o",
           "-DKIND= -c own.c && ar rcs libown.a own.o && truncate -s -100 libown.a",
       }) {
    ASSERT_EQ(std::system(("cd " + dir.path() + " && rm -f libown.a && gcc " + how).c_str()), 0);
    string code = "int next(void); int twice(void) { return next() + next(); }";
    EXPECT_FALSE(load("#pragma comment(lib, \"own\")\n" + code));
    EXPECT_TRUE(hasPrinted("[cvn] script relocate failed: " + path)) << printed;

    // The same archive once more, with libtcc used directly and left to allocate the memory
    // itself.
    Compiler own(cvnCreateTCC());
    tcc_add_library_path(own.get(), host.DevLib);
    tcc_compile_string(own.get(), code.c_str());
    tcc_add_library(own.get(), "own");
    EXPECT_EQ(tcc_relocate(own.get(), TCC_RELOCATE_AUTO), -1);
  }
  // Each failed attempt must have closed the files that it opened.
  EXPECT_EQ(zrt::test::openDescriptors(), descriptors);
}

TEST_F(ScriptHost, HasTheLibrarysLessCommonHeaders) {
  EXPECT_TRUE(load(R"(
    #include </tcc/include_linux/regex.h>
    #include </tcc/include_linux/threads.h>
    #include <iso646.h>
    int both(regex_t* words) { return not regexec(words, "", 0, 0, 0) and thrd_current(); })"))
      << printed;
}

TEST_F(ScriptHost, CompilesFromTheAppPack) {
  test::PackBuilder site;
  // The two names differ only in case and the first file is empty, so picking it would leave
  // kListed undeclared.
  site.add("packed/inc/Listed.h", "").add("packed/inc/listed.h", "enum { kListed };");
  site.add("packed/main.c", R"(
    #include "top.table"
    #include "/cvn/site/top.table"
    #include "listed.h"
    #include "sibling.h"
    int sum = kListed + kSibling;)");
  site.add("packed/sibling.h", "enum { kSibling };").add("top.table", "");
  ASSERT_TRUE(loadAppPack(dir.write("app", site.appendTo("program")).c_str()));
  host.DevFile = "packed/main.c";
  // The folder is named once relative to the app and once by its full path; both must lead into
  // the pack.
  for (string list : {string("other; packed/inc "), cvnAppPath() + string("/packed/inc")}) {
    host.DevInc = list.c_str();
    EXPECT_TRUE(load()) << printed;
  }
  // The pack does hold the file, but loadScript compiles only what its caller has read, and here
  // that is nothing.
  EXPECT_FALSE(loadScript(&host, AppFile{}, problem));
  unloadAppPack();
  unmountAll();
}

}  // namespace
}  // namespace cvn
