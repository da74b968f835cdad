#include "zrt/core/error.h"

#include "testing/test.h"

namespace zrt {
namespace {

TEST(Error, CauseLendsItsKindAndOutlivesItsOwner) {
  constexpr ErrorDomain kErrors{"zrt.test"};
  kErrors.failSystem(3, "open", ENOENT, "no file");
  kErrors.failWithCause(ZERR_IO, 4, "load", "loading failed");
  const zerror* cause = zrtErrorFind(zrtGetError(), "zrt.test", 3);
  EXPECT_EQ(zrtErrorSystemCode(cause), ENOENT);
  EXPECT_ERROR(ZERR_NOT_FOUND, "loading failed");
}

TEST(Error, GuardsKeepTheCallersError) {
  fail(ZERR_RANGE);
  {
    IsolateError isolated;
    EXPECT_EQ(zrtGetError(), nullptr);
    zrtSetErrorInfo(ZERR_IO, "zrt.test", 1, "dropped");
  }
  { FreshError nothingRaised; }
  EXPECT_EQ(zrtErrorKind(zrtGetError()), ZERR_RANGE);
  {
    FreshError fresh;
    fail(ZERR_RANGE);
    EXPECT_TRUE(fresh.raised());
  }
  EXPECT_ERROR(ZERR_RANGE);
}

}  // namespace
}  // namespace zrt
