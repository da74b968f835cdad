/*
 * Checks how a list splits into names, and who wins a name that several hosts share.
 */
#include "server/config/domain_table.h"

#include "testing/test.h"

namespace cvn {
namespace {

TEST(DomainTable, AnItemIsANameOrNothing) {
  std::string names;
  forEachDomain(" b.test;A.test:80 ;; a b;[::1]", [&](std::string_view item) {
    names += std::string(domainIn(item)) + ";";
    return true;
  });
  // The five items in turn: trimmed, refused for its port, empty, refused for its space, and an
  // address without its brackets.
  EXPECT_EQ(names, "b.test;;;;::1;");
}

TEST(DomainTable, TheFirstHostHasASharedName) {
  DomainTable table;
  uint32 host = 0;
  for (cstr name : {"m.test", "B.test", "z.test", "b.TEST", "a.test", "M.test"}) {
    ASSERT_TRUE(table.add(name, host++));
  }
  auto hostOf = [&](cstr name) {
    const auto* found = table.find(name);
    return found ? int(found->host) : -1;
  };
  // "b.TEST" came later as host 3.
  EXPECT_EQ(hostOf("b.test"), 1);
  EXPECT_EQ(hostOf("M.TEST"), 0);
  EXPECT_EQ(hostOf("a.test"), 4);
  EXPECT_EQ(hostOf("a.tes"), -1);
  EXPECT_EQ(hostOf(""), -1);
}

}  // namespace
}  // namespace cvn
