#include "server/window/pages.h"

#include "zrt/core/concat.h"
#include "zrt/core/view.h"
#include "zrt/html.h"

namespace cvn {

using namespace zrt;

const cstr kLoadingPage =
    R"(<html><body style="margin:0;background:#20252b;color:#dfe3e8;)"
    R"(font-family:system-ui,sans-serif;display:flex;flex-direction:column;align-items:center;)"
    R"(justify-content:center;height:100vh">)"
    R"(<div style="width:36px;height:36px;border:3px solid #444c56;border-top-color:#6ea8fe;)"
    R"(border-radius:50%;animation:s 1s linear infinite"></div>)"
    R"(<p style="margin-top:18px">正在启动服务…</p>)"
    R"(<style>@keyframes s{to{transform:rotate(360deg)}}</style></body></html>)";

Owned<char> failurePage(cstr message, cstr reason) {
  auto escape = [](cstr text) {
    return Owned<char>(zrtHtmlEscape(strView(text), ZHTML_ESCAPE_TEXT, nullptr));
  };
  Owned<char> words = escape(message), line = escape(reason);
  if (!words || !line) return nullptr;
  return concat({R"(<html><body style="margin:0;background:#20252b;color:#e8a0a0;)"
                 R"(font-family:system-ui,sans-serif;padding:32px"><h2>启动失败</h2>)"
                 R"(<pre style="white-space:pre-wrap;color:#dfe3e8">)",
                 words.get(),
                 "</pre><p>详见控制台日志；关闭窗口退出。</p>"
                 R"(<pre style="white-space:pre-wrap;overflow-wrap:anywhere;color:#dfe3e8">)",
                 line.get(), "</pre></body></html>"});
}

}  // namespace cvn
