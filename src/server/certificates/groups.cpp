#include "server/certificates/groups.h"

#include "acme/leaf.h"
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

bool holds(cstr directory, cstr file) {
  auto below = pathBelow(directory, file);
  return below && !below->empty() && below->find('/') == below->npos;
}

Owned<char> chainOf(const AcmeSettings::Group& group) {
  Owned<char> path = concat({group.outDir, "/fullchain.pem"});
  return path ? cleanPath(path.get()) : nullptr;
}

}  // namespace

const AcmeSettings::Group* groupOf(const AcmeSettings& acme, cstr certificateFile) {
  Owned<char> file = isBlank(certificateFile) ? nullptr : cleanPath(certificateFile);
  if (!file) return nullptr;
  for (const AcmeSettings::Group& group : acme.groups) {
    Owned<char> directory = cleanPath(group.outDir);
    if (directory && holds(directory.get(), file.get())) return &group;
  }
  return nullptr;
}

const AcmeSettings::Group* rivalOf(const AcmeSettings& acme, const AcmeSettings::Group& group) {
  const AcmeSettings::Group* owner = groupOf(acme, chainOf(group).get());
  return owner == &group ? nullptr : owner;
}

bool hasCertificate(const AcmeSettings::Group& group) {
  Owned<char> chain = chainOf(group);
  return chain && zrtFileExists(chain.get());
}

bool lacksDomain(const AcmeSettings::Group& group) {
  IsolateError quiet;  // It may have none yet.
  AppFile chain = readAppFile(chainOf(group).get());
  acme::Leaf leaf;
  return leaf.read(asText(chain.content)) &&
         !std::ranges::all_of(group.domains, [&](cstr domain) { return leaf.names(domain); });
}

void hintAtOutDir(const Config& config, cstr certificateFile, Problem& problem) {
  Owned<char> base(zrtPathParent(config.path));
  for (const AcmeSettings::Group& group : config.acme.groups) {
    Owned<char> meant(base ? zrtPathJoin(base.get(), group.outDir) : nullptr);
    Owned<char> actual = cleanPath(group.outDir);
    if (!meant || !actual || !holds(meant.get(), certificateFile)) continue;
    problem.add("; acme '%s' writes to %s, as its out_dir starts at the executable's folder: ",
                group.name, actual.get());
    problem.add("write \"out_dir\": \"%s\"", meant.get());
    return;
  }
}

}  // namespace cvn
