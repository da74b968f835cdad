#include "server/certificates/groups.h"

#include "server/pack/app_files.h"
#include "zrt/core/concat.h"
#include "zrt/core/view.h"
#include "zrt/path.h"

namespace cvn {
namespace {

using namespace zrt;

Owned<char> cleanPath(cstr path) {
  Owned<char> whole = resolveAppPath(path);
  return Owned<char>(whole ? zrtPathClean(strView(whole.get()), ZPATH_NATIVE) : nullptr);
}

}  // namespace

const AcmeSettings::Group* groupOf(const AcmeSettings& acme, cstr certificateFile) {
  Owned<char> file = isBlank(certificateFile) ? nullptr : cleanPath(certificateFile);
  if (!file) return nullptr;
  for (const AcmeSettings::Group& group : acme.groups) {
    Owned<char> directory = cleanPath(group.outDir);
    auto below = directory ? pathBelow(directory.get(), file.get()) : std::nullopt;
    if (below && !below->empty() && below->find('/') == below->npos) return &group;
  }
  return nullptr;
}

Vector<Owned<char>> serversOf(const AcmeSettings& acme, const AcmeSettings::Group& group) {
  Vector<Owned<char>> names;
  auto visit = [&](CVN_ServerInfo& server) {
    for (const CVN_HostInfo& host : hostsOf(server)) {
      if (!server.TLS || groupOf(acme, host.TlsCert) != &group) continue;
      Owned<char> name = concat({server.Name});
      if (!name || !names.push(std::move(name))) return false;
    }
    return true;
  };
  cvnEnumServers([](CVN_ServerInfo* server,
                    ptr data) { return (*static_cast<decltype(visit)*>(data))(*server); },
                 &visit);
  return names;
}

}  // namespace cvn
