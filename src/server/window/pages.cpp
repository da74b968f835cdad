/*
 * Builds the two pages that a window shows without a server, as complete HTML with inline styles,
 * so that nothing has to be fetched. Both pick their words by the user's language and join them
 * into one string that the caller owns.
 */
#include "server/window/pages.h"

#include "zrt/core/concat.h"
#include "zrt/core/view.h"
#include "zrt/html.h"

namespace cvn {

using namespace zrt;

Owned<char> loadingPage(bool isChinese) {
  constexpr Wording kStarting{"正在启动服务…", "Starting…"};
  return concat(
      {R"(<html><body style="margin:0;background:#20252b;color:#dfe3e8;)"
       R"(font-family:system-ui,sans-serif;display:flex;flex-direction:column;align-items:center;)"
       R"(justify-content:center;height:100vh">)"
       R"(<div style="width:36px;height:36px;border:3px solid #444c56;border-top-color:#6ea8fe;)"
       R"(border-radius:50%;animation:s 1s linear infinite"></div>)"
       R"(<p style="margin-top:18px">)",
       kStarting.in(isChinese),
       R"(</p><style>@keyframes s{to{transform:rotate(360deg)}}</style></body></html>)"});
}

Owned<char> failurePage(const Wording& message, cstr reason, bool isChinese) {
  constexpr Wording kFailed{"启动失败", "The app could not start"};
  constexpr Wording kAdvice{"详见控制台日志；关闭窗口退出。",
                            "The console says more. Close the window to quit."};
  // The texts go between tags, so markup in them has to become plain characters: "<b>&" turns into
  // "&lt;b&gt;&amp;". The result is a copy, null if it could not be made.
  auto escape = [](cstr text) {
    return Owned<char>(zrtHtmlEscape(strView(text), ZHTML_ESCAPE_TEXT, nullptr));
  };
  // Only what the caller passes is escaped, as the heading and the advice are constants. Both
  // copies must live until concat() has read them.
  Owned<char> words = escape(message.in(isChinese)), line = escape(reason);
  if (!words || !line) return nullptr;
  return concat({R"(<html><body style="margin:0;background:#20252b;color:#e8a0a0;)"
                 R"(font-family:system-ui,sans-serif;padding:32px"><h2>)",
                 kFailed.in(isChinese), R"(</h2><pre style="white-space:pre-wrap;color:#dfe3e8">)",
                 words.get(), "</pre><p>", kAdvice.in(isChinese),
                 R"(</p><pre style="white-space:pre-wrap;overflow-wrap:anywhere;color:#dfe3e8">)",
                 line.get(), "</pre></body></html>"});
}

}  // namespace cvn
