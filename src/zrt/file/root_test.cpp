/*
 * Tests root operations on a temporary tree in which "in" is the root and "secret" lies just
 * outside it. The fixture builds files, links and a FIFO, and its helpers turn an open into either
 * content or an error message. The tests cover path resolution, serving with and without openat2,
 * a rename racing the walk, changes to the tree and nested roots. Reading "outside" would mean
 * that a path had led out.
 */
#include "zrt/file/root.h"

#include <fcntl.h>
#include <linux/filter.h>
#include <linux/seccomp.h>
#include <sys/prctl.h>
#include <sys/syscall.h>

#include <thread>

#include "testing/test.h"
#include "zrt/file/file.h"

namespace zrt::file {
namespace {

using std::string;

// Makes openat2 fail on the calling thread, as old kernels and some containers do.
bool forbidOpenat2() {
  // Loads the call number. On a match the next statement returns ENOSYS; otherwise the jump skips
  // one statement and allows the call.
  sock_filter code[] = {BPF_STMT(BPF_LD | BPF_W | BPF_ABS, offsetof(seccomp_data, nr)),
                        BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, SYS_openat2, 0, 1),
                        BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_ERRNO | ENOSYS),
                        BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_ALLOW)};
  sock_fprog program{std::size(code), code};
  // An unprivileged thread may install a filter only after giving up new privileges, so the order
  // matters.
  return prctl(PR_SET_NO_NEW_PRIVS, 1, 0, 0, 0) == 0 &&
         prctl(PR_SET_SECCOMP, SECCOMP_MODE_FILTER, &program) == 0;
}

class Root : public testing::Test {
 protected:
  Root() {
    dir.write("secret", "outside");
    dir.write("in/f", "top");
    dir.write("in/x/f", "x");
    dir.write("in/x/y/con.\\:", "odd");
    // The links below are made through the root, so it has to be open first.
    root = zrtRootOpen((dir / "in").c_str());
    link("up", "..");
    link("absolute", dir / "secret");
    link("deep", "x/y/");
    link("x/y/back", "../../f");
    link("slash", "f/");
    link("1", "f");
    // Each number links to the one before, so "8" takes eight links to reach "f", the most a walk
    // allows, and "9" takes one too many.
    for (int i = 2; i <= 9; ++i) link(std::to_string(i), std::to_string(i - 1));
    zrtRootFifoCreate(root, "fifo", 0600);
  }
  // Members are destroyed after this body, so the root is closed before the temporary directory
  // goes.
  ~Root() { zrtRootClose(root); }

  void link(const string& name, const string& target) {
    ASSERT_TRUE(zrtRootLinkCreate(root, target.c_str(), name.c_str(), false));
  }

  // The file's content, or the message of the failure.
  string read(const string& path, uint32 flags = ZFILE_READ) {
    zfileoptions options{flags, 0600};
    FilePtr file(zrtRootFileOpen(root, path.c_str(), &options));
    // Taking the error also clears it, so it cannot show up in a later check.
    if (!file) return zrtErrorMessage(ErrorPtr(zrtTakeError()).get());
    // Reading one byte less than the zeroed array holds keeps the text terminated.
    char content[16] = {};
    zrtRead(file.get(), content, sizeof content - 1, nullptr);
    return content;
  }

  zfiletype serve(cstr path) {
    ServedFile file;
    return openForServing(root, path, &file) == 0 ? file.info.Type : ZFILE_TYPE_NONE;
  }

  test::TempDir dir;
  zroot* root;
};

TEST_F(Root, ResolvesInsideAndRefusesEveryWayOut) {
  string endless;
  // Each "x/.." costs two steps, one into "x" and one back. The 128 pairs need 256, one more than
  // the limit of 255.
  for (int i = 0; i < 128; ++i) endless += "x/../";
  // In "deep/../f" the ".." applies to the link's target: "x/y/../f" is "x/f", so the content is
  // "x". "f/../f" fails because "f" would have to be a directory first.
  for (auto [path, expected] : std::initializer_list<std::pair<string, cstr>>{
           {"./x//../f", "top"},
           {"deep/../f", "x"},
           {"deep/back", "top"},
           {"deep/con.\\:", "odd"},
           {"8", "top"},
           {"9", "the root path contains too many links"},
           {endless + "f", "the root path requires too many resolution steps"},
           {"x/../../secret", "the path escapes above the root directory"},
           {"up/in/f", "the path escapes above the root directory"},
           {"absolute", "an absolute link target escapes the root"},
           {dir / "secret", "an absolute path cannot be used inside a root"},
           {"f/../f", "failed to open a root path directory"},
           {"slash", "a file path cannot end with a directory separator"},
           {"x/..", "the root-relative path is a directory"},
           {"x", "failed to open the root-relative file"}}) {
    EXPECT_EQ(read(path), expected) << path;
  }
  EXPECT_EQ(read("1", ZFILE_READ | ZFILE_NOFOLLOW), "failed to open the root-relative file");
  // The target does not exist yet, so following the link with ZFILE_CREATE would make a file
  // beside the root.
  link("planted", "../new");
  EXPECT_EQ(read("planted", ZFILE_WRITE | ZFILE_CREATE),
            "the path escapes above the root directory");
}

TEST_F(Root, ServesTheSameWithAndWithoutTheQuickCall) {
  auto check = [&] {
    for (cstr path : {"f", "deep/back", "x/../f"}) EXPECT_EQ(serve(path), ZFILE_TYPE_FILE) << path;
    for (cstr path : {".", "x/", "deep"}) EXPECT_EQ(serve(path), ZFILE_TYPE_DIRECTORY) << path;
    for (cstr path : {"", "no", "f/", "f/x", "slash", "../secret", "up/in/f", "absolute", "/"}) {
      EXPECT_EQ(serve(path), ZFILE_TYPE_NONE) << path;
    }
    EXPECT_EQ(serve("fifo"), ZFILE_TYPE_FIFO);
    ServedFile none;
    EXPECT_EQ(openForServing(root, "no/f", &none), ENOENT);
    zfileinfo info;
    EXPECT_FALSE(zrtRootFileOpenRegular(root, "fifo", &info));
    EXPECT_FALSE(zrtGetError());
  };
  // A filter cannot be taken off again, so the checks run on a thread that ends with the test. If
  // it cannot be installed, the second round is skipped.
  std::thread([&] {
    check();
    if (forbidOpenat2()) check();
  }).join();
}

// The exchange makes "swapped" by turns a directory and the link to "..", through which
// "swapped/secret" would name the outer file.
TEST_F(Root, ADirectoryExchangedForALinkNeverLeadsOut) {
  dir.write("in/swapped/secret", "inside");
  std::jthread exchanger([&](std::stop_token stop) {
    int top = zrtRootNative(root);
    while (!stop.stop_requested()) renameat2(top, "swapped", top, "up", RENAME_EXCHANGE);
  });
  for (size_t round = test::rounds(5000, 1'000'000); round--;) {
    ASSERT_NE(read("swapped/secret"), "outside");
    ServedFile file;
    // The size tells the two files apart: "inside" has 6 bytes, "outside" 7. Failing to open is
    // fine, as the exchange may strike mid-walk.
    ASSERT_TRUE(openForServing(root, "swapped/secret", &file) != 0 || file.info.Size == 6);
  }
}

TEST_F(Root, ChangesOnlyWhatIsInside) {
  zfileinfo info;
  ASSERT_TRUE(zrtRootDirCreate(root, "deep/new/", 0700) && zrtRootSetMode(root, "2", true, 0604));
  EXPECT_TRUE(zrtRootStat(root, "x/y/new/", false, &info) && info.Mode == 0700);
  // "2" leads to "f", so the twin shares its mode 0604 and brings its link count to 2.
  ASSERT_TRUE(zrtRootLinkHard(root, "2", "x/twin"));
  EXPECT_TRUE(zrtRootStat(root, "x/twin", false, &info) && info.LinkCount == 2 &&
              info.Mode == 0604);
  EXPECT_FAILS(zrtRootStat(root, "f/", true, &info), ZERR_TYPE);
  EXPECT_FAILS(zrtRootSetMode(root, "absolute", false, 0777), ZERR_UNSUPPORTED);
  EXPECT_FAILS(zrtRootLinkHard(root, "absolute", "stolen"), ZERR_PERMISSION);
  EXPECT_FAILS(zrtRootFifoCreate(root, "x/..", 0600), ZERR_ARGUMENT);

  EXPECT_EQ(test::takeText(zrtRootLinkRead(root, "deep/back")), "../../f");
  EXPECT_FAILS(zrtRootRemove(root, "x/.."), ZERR_PERMISSION);
  // "x" still has entries, so the directory call refuses it.
  EXPECT_FAILS(zrtRootRemove(root, "x"), ZERR_IO, "failed to remove the root-relative object");
  EXPECT_FAILS(zrtRootRemove(root, "up/"), ZERR_NOT_FOUND);
  EXPECT_TRUE(zrtRootRemove(root, "deep/new") && zrtRootRemove(root, "absolute"));
  EXPECT_EQ(dir.read("secret"), "outside");
}

TEST_F(Root, ANestedRootIsConfinedToItsOwnDirectory) {
  EXPECT_FAILS(zrtRootOpen((dir / "secret").c_str()), ZERR_TYPE,
               "the root path is not a directory");
  // The nested root is opened before the old one is closed, and goes on working without it.
  zrtRootClose(std::exchange(root, zrtRootOpenIn(root, "deep")));
  EXPECT_EQ(zrtRootPath(root), dir / "in/deep");
  EXPECT_EQ(read("con.\\:"), "odd");
  // "../../f" was inside the outer root, but from "x/y" it climbs out of this one.
  EXPECT_EQ(read("back"), "the path escapes above the root directory");
}

}  // namespace
}  // namespace zrt::file
