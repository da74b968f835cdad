#include <filesystem>

#include "testing/test.h"
#include "zacme.h"

namespace zrt::acme {
namespace {

using test::takeText;

struct Store : testing::Test {
  test::TempDir folder;
  std::string path = folder / "store";
  cstr root = path.c_str();
  char chain[6] = "chain", key[4] = "key";
  zacmeissuegrant grant{chain, key};
};

TEST_F(Store, GivesBackWhatWasSaved) {
  bool due = false;
  EXPECT_TRUE(zrtAcmeStoreNeedRenew(root, "a.test", 0, &due) && due);
  EXPECT_FAILS(zrtAcmeStoreLoadAccount(root, "u"), ZERR_NOT_FOUND, "acme store account not found");

  ASSERT_TRUE(zrtAcmeStoreSaveGrant(root, "*.a.test", &grant, "https://ca/"));
  ASSERT_TRUE(zrtAcmeStoreSaveCert(root, "b.test", "alone", nullptr));
  EXPECT_EQ(folder.read("store/certs/*.a.test/meta.txt"), "directory=https://ca/\n");
  EXPECT_EQ(takeText(zrtAcmeStoreLoadCertCa(root, "*.a.test")), "https://ca/");
  EXPECT_EQ(zrtAcmeStoreLoadCertCa(root, "b.test"), nullptr);
  zacmeissuegrant loaded;
  ASSERT_TRUE(zrtAcmeStoreLoadGrant(root, "*.a.test", &loaded));
  EXPECT_EQ(takeText(loaded.sFullchainPem) + takeText(loaded.sKeyPem), "chainkey");
  EXPECT_FAILS(zrtAcmeStoreLoadGrant(root, "b.test", &loaded), ZERR_NOT_FOUND,
               "acme store key not found");
  EXPECT_FAILS(zrtAcmeStoreNeedRenew(root, "b.test", 0, &due), ZERR_PROTOCOL,
               "acme store chain has no pem block");

  char names[2][256];
  size_t count;
  EXPECT_TRUE(zrtAcmeStoreListDomains(root, names, 2, &count) && count == 2);
  EXPECT_FAILS(zrtAcmeStoreListDomains(root, names, 1, &count), ZERR_RANGE);
}

TEST_F(Store, NoDomainLeadsOutOfIt) {
  for (cstr domain : {"", ".", "..", "../../x", "a\\b", "a\nb"}) {
    EXPECT_FAILS(zrtAcmeStoreSaveGrant(root, domain, &grant, nullptr), ZERR_ARGUMENT);
    EXPECT_FAILS(zrtAcmeStoreLoadCert(root, domain), ZERR_ARGUMENT);
  }
  EXPECT_TRUE(std::filesystem::is_empty(folder.path()));
}

TEST_F(Store, AChainIsNeverSavedAheadOfItsKey) {
  folder.write("store/certs/a.test/key.pem/in-the-way", "");
  EXPECT_FAILS(zrtAcmeStoreSaveGrant(root, "a.test", &grant, nullptr), ZERR_IO,
               "acme store write key failed");
  EXPECT_FAILS(zrtAcmeStoreLoadCert(root, "a.test"), ZERR_NOT_FOUND, "acme store cert not found");
}

}  // namespace
}  // namespace zrt::acme
