/*
 * Tests the trust store through its public functions, with forged roots that differ in their
 * names, written to temporary files where a path is needed. The first tests cover rollback,
 * duplicates and the byte order mark. The later ones point SSL_CERT_FILE at bundles of their own,
 * let allocations fail, and finally load the roots of the machine they run on.
 */
#include "zrt/x509/store.h"

#include "testing/memory_testing.h"
#include "zrt/environment.h"
#include "zrt/pem.h"
#include "zrt/x509/der_testing.h"

namespace zrt::test {
namespace {

using x509::StorePtr;

std::string rootNamed(cstr name) { return Forgery{.subject = nameOf(name)}.encode(); }

// The label can be changed to make blocks that an import must pass over.
std::string pem(const std::string& content, cstr label = "CERTIFICATE") {
  return takeText(zrtPemEncodeNew(label, content.data(), content.size()));
}

TEST(Store, ImportsAllOrNothingAndNothingTwice) {
  StorePtr store(zrtX509StoreCreate());
  zx509pathsource source;
  EXPECT_FAILS(zrtX509StoreSource(store.get(), nullptr, 0, &source), ZERR_STATE);
  const std::string a = rootNamed("a"), b = rootNamed("b"), c = rootNamed("c");
  EXPECT_EQ(zrtX509StoreAdd(store.get(), a.data(), a.size()), X509_VALUE);
  EXPECT_EQ(zrtX509StoreAdd(store.get(), a.data(), a.size()), X509_DONE);

  TempDir dir;
  // No import below adds nine, so a correct count shows that `added` was really written.
  size_t added = 9;
  auto addFile = [&](const std::string& content) {
    return zrtX509StoreAddFile(store.get(), dir.write("roots", content).c_str(), &added);
  };
  // The good root comes first, so it is already in the store when the junk fails. The count of 1
  // further down shows that it was taken out again.
  EXPECT_FAILS(addFile(pem(b) + pem("junk")), ZERR_PROTOCOL, "trust store file import failed");
  EXPECT_FAILS(addFile(pem(b, "PRIVATE KEY")), ZERR_NOT_FOUND);
  EXPECT_FAILS(addFile(""), ZERR_PROTOCOL, "trust store file is empty");
  EXPECT_EQ(zrtX509StoreCount(store.get()), 1);
  // Only the first b is new: a is already there, the CRL block is passed over, and the second b is
  // a duplicate.
  EXPECT_TRUE(addFile("# roots\n" + pem(a) + pem(b) + pem("junk", "X509 CRL") + pem(b)) &&
              added == 1);
  EXPECT_TRUE(addFile(c) && added == 1);

  EXPECT_EQ(asText(zrtX509StoreCertificate(store.get(), 1)->Raw), b);
  // Roots keep the order in which they were added, and index 2 of the anchors belongs to the third
  // certificate, c.
  EXPECT_EQ(asText(zrtX509StoreAnchor(store.get(), 2)->Name), nameOf("c"));
  EXPECT_FAILS(zrtX509StoreAnchor(store.get(), 3), ZERR_RANGE);
  EXPECT_TRUE(zrtX509StoreSource(store.get(), nullptr, 0, &source) && source.AnchorCount == 3);
}

TEST(Store, AByteOrderMarkHidesNoRoot) {
  TempDir dir;
  // The file takes the longer way: isPem must see past the mark too, or the text would be parsed
  // as DER.
  const std::string text = "\xEF\xBB\xBF" + pem(rootNamed("a")), path = dir.write("bundle", text);
  StorePtr fromText(zrtX509StoreCreate()), fromFile(zrtX509StoreCreate());
  EXPECT_TRUE(zrtX509StoreAddPem(fromText.get(), text.data(), text.size(), nullptr));
  EXPECT_TRUE(zrtX509StoreAddFile(fromFile.get(), path.c_str(), nullptr));
}

TEST(Store, TheEnvironmentCanReplaceTheSystemsRoots) {
  TempDir dir;
  const std::string path = dir / "bundle";
  ASSERT_TRUE(zrtEnvSet("SSL_CERT_FILE", path.c_str()));
  Defer restore([] { zrtEnvRemove("SSL_CERT_FILE"); });
  // The file isn't written yet, so the message has to name the path that the variable gave.
  EXPECT_FAILS(zrtX509StoreSystem(), ZERR_NOT_FOUND,
               ("the system has no root certificates: no file " + path).c_str());
  dir.write("bundle", pem("junk"));
  EXPECT_FAILS(zrtX509StoreSystem(), ZERR_NOT_FOUND, "system root store contains no certificates");

  dir.write("bundle", pem(rootNamed("a")) + pem(rootNamed("b")));
  // With one allocation failing, the store must hold both roots or none. A count of 1 would mean
  // that lack of memory was taken for an odd root and skipped.
  failEachAllocation([] {
    StorePtr store(zrtX509StoreCreate());
    if (!store) return false;
    bool done = zrtX509StoreAddSystem(store.get(), nullptr);
    EXPECT_EQ(zrtX509StoreCount(store.get()), done ? 2 : 0);
    return done;
  });
  dir.write("bundle", pem("junk") + pem(rootNamed("a")));
  EXPECT_EQ(zrtX509StoreCount(StorePtr(zrtX509StoreSystem()).get()), 1);
  // The junk block caused an error on the way, which must not outlive the successful import.
  EXPECT_EQ(zrtGetError(), nullptr);
}

TEST(Store, EveryRootOfTheSystemLoadsAndCanBeCompared) {
  ASSERT_TRUE(zrtEnvRemove("SSL_CERT_FILE"));
  StorePtr store(zrtX509StoreSystem());
  ASSERT_TRUE(store);
  size_t skipped;  // A file is imported whole or not at all.
  // Imports strictly what may have been loaded leniently before, so a root that had been skipped
  // makes this fail. It needs a machine that has its bundle at this path.
  ASSERT_TRUE(zrtX509StoreAddFile(store.get(), "/etc/ssl/certs/ca-certificates.crt", &skipped))
      << takeMessages();
  EXPECT_EQ(skipped, 0);
  for (const zx509anchor& anchor : store->anchors) {
    // Comparing a name with itself still has to read it, so this finds roots whose names the
    // comparison can't handle.
    EXPECT_EQ(outcome(zrtX509NameEqual(anchor.Name, anchor.Name)), "yes");
  }
}

}  // namespace
}  // namespace zrt::test
