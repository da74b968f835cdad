// What the server says about its configuration at start-up.
//
// Custom members are where scripts keep their passwords, and the console is often a journal that
// others can read. So every string in or below a member with a telling name is masked.
#include "server/config/fields.h"
#include "server/config/server_class.h"
#include "server/pack/app_files.h"
#include "zrt/core/ascii.h"
#include "zrt/core/view.h"
#include "zrt/json.h"

namespace cvn {
namespace {

using namespace zrt;

// Tries each word at every position and ignores case, so a word need not stand alone: ApiKey
// matches at index 3, and so does monkey.
bool namesSecret(std::string_view name) {
  for (std::string_view word : {"key", "secret", "password", "passwd", "token", "credential"}) {
    for (size_t i = 0; i < name.size(); ++i) {
      if (ascii::equalFold(name.substr(i, word.size()), word)) return true;
    }
  }
  return false;
}

// Copies a JSON text event by event.
struct Masker {
  bool copy(const zjsonevent& event) {
    // A name counts only in events no deeper than the telling member. If password at depth 2 holds
    // an array, secretDepth becomes 2, the items at depth 3 leave it alone and are masked, and the
    // next event at depth 2 decides anew.
    if (event.Depth <= secretDepth) {
      secretDepth = event.HasName && namesSecret(asText(event.Name)) ? event.Depth : SIZE_MAX;
    }
    zjsonwriter* out = writer.get();
    // A member's name has to be written before its value. False ends the visit, and with it the
    // whole text.
    if (event.HasName && !zrtJsonWriterName(out, event.Name)) return false;
    switch (event.Type) {
      case ZJSON_EVENT_NULL:
        return zrtJsonWriterNull(out);
      case ZJSON_EVENT_BOOL:
        return zrtJsonWriterBool(out, event.Value.Boolean);
      case ZJSON_EVENT_INT:
        return zrtJsonWriterInt(out, event.Value.Integer);
      case ZJSON_EVENT_UINT:
        return zrtJsonWriterUInt(out, event.Value.Unsigned);
      case ZJSON_EVENT_FLOAT:
        return zrtJsonWriterFloat(out, event.Value.Float);
      case ZJSON_EVENT_STRING:
        return zrtJsonWriterString(out,
                                   secretDepth == SIZE_MAX ? event.Value.String : strView("***"));
      case ZJSON_EVENT_ARRAY_BEGIN:
        return zrtJsonWriterArray(out);
      case ZJSON_EVENT_OBJECT_BEGIN:
        return zrtJsonWriterObject(out);
      default:
        return zrtJsonWriterEnd(out);
    }
  }

  Handle<zjsonwriter, zrtJsonWriterFree> writer;
  size_t secretDepth = SIZE_MAX;  // Of the telling member that the events are in.
};

// Turns the value into plain JSON text, then reads that back as events, which the Masker writes
// out again. If any step fails the result is null, so a half-copied text is not given out.
Owned<char> maskedText(const zvalue* value) {
  zjsonreadconfig reading;
  zjsonwriteconfig writing;
  zrtJsonReadConfigInit(&reading);
  zrtJsonWriteConfigInit(&writing);
  Masker masker;
  masker.writer.reset(zrtJsonWriterCreate(&writing));
  Owned<char> plain(zrtJsonStringify(value, false, nullptr));
  auto visit = [](const zjsonevent* event, ptr self) {
    return static_cast<Masker*>(self)->copy(*event) ? ZJSON_VISIT_NEXT : ZJSON_VISIT_FAIL;
  };
  bool copied = plain &&
                zrtJsonVisit(strView(plain.get()), &reading, visit, &masker) == ZJSON_VISIT_DONE &&
                zrtJsonWriterFinish(masker.writer.get());
  return Owned<char>(copied ? zrtJsonWriterTake(masker.writer.get(), nullptr) : nullptr);
}

// Without what the server itself reads, so that a misspelt name stands out.
void printCustom(cstr label, const zvalue* custom, std::string_view known = {}) {
  IsolateError isolated;
  // The removals below would otherwise alter the configuration itself.
  ValuePtr others(zrtValueClone(custom));
  // Each round cuts one name off the front of the list. For a tcp server idle_timeout goes, while
  // a misspelt idle_timeot stays to be printed.
  for (std::string_view name; !(name = takeListItem(known)).empty();) {
    zrtValueObjectRemove(others.get(), strView(name));
  }
  if (zrtValueCount(others.get()) == 0) return;
  // If the masking fails nothing is printed, rather than the plain text.
  if (Owned<char> text = maskedText(others.get())) std::printf("[cvn] %s%s\n", label, text.get());
}

// The member static is held back only for classes that serve files. On a ws host it is printed,
// since hostSettings() is empty there.
void printCustom(const CVN_HostInfo& host) {
  printCustom("  custom:", host.Custom, classOf(*host.Server).hostSettings());
}

// Members with lines of their own are held back from their parent's: engine and acme from the
// root, directories and certs from acme. The items of those two lists are printed one by one,
// without their domains.
void printRootCustom(const zvalue* root) {
  const zvalue* acme = memberOf(root, "acme");
  printCustom("root custom:", root, "engine;acme");
  printCustom("engine custom:", memberOf(root, "engine"));
  printCustom("acme custom:", acme, "directories;certs");
  for (auto [name, label] : {std::pair("directories", "acme directory custom:"),
                             std::pair("certs", "acme cert custom:")}) {
    const zvalue* list = memberOf(acme, name);
    for (uint32 i = 0; list && i < zrtValueCount(list); ++i) {
      printCustom(label, zrtValueArrayGet(list, i), "domains");
    }
  }
}

cstr orDash(cstr text) { return text ? text : "-"; }

cstr remark(const CVN_HostInfo& host) { return host.Enabled ? "" : " disabled"; }

}  // namespace

// The configuration must have been read successfully: classOf() dereferences what it finds for the
// class name, and each server needs a default host, which is printed ahead of those in hostList.
void printSummary(Config& config) {
  if (config.servers.empty()) std::puts("[cvn] warning: no services configured");
  for (ServerRecord& server : config.servers) {
    std::printf("[cvn] server '%s' class=%s %s:%u tls=%s %s\n", server.Name, server.Class,
                listenAddress(server), server.Port, server.TLS ? "on" : "off",
                server.Enabled ? "enabled" : "disabled");
    printCustom("custom:", server.Custom, classOf(server).settings);
    const CVN_HostInfo* first = server.DefaultHost;
    std::printf("[cvn]   default-host '%s' path=%s devfile=%s%s\n", first->Name,
                orDash(first->Path), orDash(first->DevFile), remark(*first));
    printCustom(*first);
    for (const CVN_HostInfo* host : server.hostList) {
      std::printf("[cvn]   host '%s' bind=%s path=%s devfile=%s%s\n", host->Name,
                  orDash(host->Host), orDash(host->Path), orDash(host->DevFile), remark(*host));
      printCustom(*host);
    }
  }
  printRootCustom(config.root.get());
}

}  // namespace cvn
