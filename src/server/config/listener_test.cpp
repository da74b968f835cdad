/*
 * Guards against a setting that readListener() takes but changedListenerField() overlooks. The
 * reader itself reports the names it asks for, so a new one is tested without being listed here.
 */
#include "server/config/listener.h"

#include "testing/test.h"
#include "zrt/json.h"

namespace cvn {
namespace {

using namespace zrt;

TEST(Listener, AChangeOfAnySettingThatIsReadIsNoticed) {
  Config config;
  Problem problem;
  Vector<cstr> names;
  auto read = [&](cstr name, cstr value) {
    ValuePtr settings(zrtJsonParse(strView(R"({"port": 1, "tls": true})")));
    zrtValueObjectSetNew(settings.get(), strView(name), zrtJsonParse(strView(value)));
    CVN_ServerInfo server{.Class = "http"};
    Fields fields(config, settings.get(), problem);
    fields.asked = &names;
    return readListener(fields, *findServerClass("http"), server) ? server : CVN_ServerInfo{};
  };
  // TLS is on in the base settings, so the names of the TLS endpoint are gathered too.
  const CVN_ServerInfo before = read("port", "1");
  // Iterates over a copy, because each read() below pushes to `names` again.
  for (cstr name : std::vector(names.begin(), names.end())) {
    EXPECT_TRUE(std::ranges::any_of(std::array{"7", "true", "false", R"("::1")"}, [&](cstr value) {
      CVN_ServerInfo after = read(name, value);
      // A value of the wrong kind makes the read fail and leaves Class null; one fitting value per
      // name suffices.
      cstr changed = after.Class ? changedListenerField(before, after) : nullptr;
      return changed && std::string_view(changed) == name;
    })) << name;
  }
}

}  // namespace
}  // namespace cvn
