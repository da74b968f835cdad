// Handing a file or a URI to the desktop's default application.
#include "platform/file.h"
#include "zrt/core/ascii.h"
#include "zrt/core/concat.h"
#include "zrt/process/command.h"
#include "zrt/process/process.h"

using namespace zrt;
using namespace zrt::process;

namespace {

constexpr Call kOpen{kErrors, ZPROCESS_ERROR_OPEN, "open"};
constexpr cstr kRejected = "system default application rejected the target";

bool hasScheme(cstr text) {
  if (!ascii::isAlpha(*text)) return false;
  auto isPart = [](char c) { return ascii::isAlnum(c) || c == '+' || c == '-' || c == '.'; };
  while (isPart(*text)) ++text;
  return *text == ':';
}

// A path is made absolute, so that it can't be taken for an option.
Owned<char> argumentFor(cstr target) {
  zfileinfo info;
  int code = platform::statPath(target, true, &info);
  if (code == 0) return anchoredPath(target);
  return hasScheme(target) ? concat({target}) : kOpen.failSystem(code, kRejected);
}

}  // namespace

bool zrtProcessOpen(cstr target) {
  if (!target || !*target) return kOpen.refuse("process open target is empty");
  Owned<char> owned = argumentFor(target);
  if (!owned) return false;
  cstr argument = owned.get();
  zprocessconfig config;
  zrtProcessConfigInit(&config);
  config.Program = "xdg-open";
  config.Args = &argument;
  config.ArgCount = 1;
  config.Stdin = config.Stdout = config.Stderr = {ZPROCESS_IO_NULL};
  // It is not awaited: it may last as long as the application does.
  return ProcessPtr(zrtProcessSpawn(&config)) || kOpen.wrap(kRejected, ZERR_IO);
}
