// From the text of cvn.json to its records. The first mistake ends the reading.
#include "server/config/domain_table.h"
#include "server/config/host_settings.h"
#include "server/config/listener.h"
#include "server/pack/app_files.h"
#include "zrt/core/concat.h"
#include "zrt/file.h"
#include "zrt/json.h"
#include "zrt/path.h"
#include "zrt/text/text.h"

namespace cvn {
namespace {

using namespace zrt;

// With `inServer` those that a server may say on behalf of its default host.
bool readTexts(Fields& fields, CVN_HostInfo& host, bool inServer = false) {
  // Stops at the first failure, so the problem that is reported belongs to that field.
  return std::ranges::all_of(kHostSettings, [&](const HostSetting& each) {
    return (inServer && !each.inServer) || fields.read(each.name, host.*each.text);
  });
}

bool readHost(Fields fields, CVN_HostInfo& host) {
  host.Enabled = true;
  // Custom is the very object that the reads below take members from, so it ends up with just the
  // rest.
  host.Custom = fields.object;
  return fields.read("enabled", host.Enabled) && readTexts(fields, host);
}

// The host may already hold texts that the server said on its behalf. What "host_default" says
// replaces them: with "path" as "first" in the server and "second" in here, "second" stays.
bool readDefaultHost(Fields& fields, CVN_HostInfo& host) {
  zvalue* object = nullptr;
  if (!fields.read("host_default", object)) return false;
  // Without the member an empty object takes its place, so the default host has a Custom object in
  // either case.
  if (!object && !(object = fields.keep(ValuePtr(zrtValueObject())))) return false;
  if (!fields.on(object).isObject()) {
    return fields.problem.set("field 'host_default' expect object");
  }
  host.Name = "default";
  if (!readHost(fields.on(object), host)) return false;
  // Name cannot be null here: it is either "default" or the text that was read.
  return *host.Name || fields.problem.set("host_default field 'name' must not be empty");
}

bool readHosts(Fields& fields, ServerRecord& server) {
  Problem& problem = fields.problem;
  zvalue* list = nullptr;
  if (!fields.read("hosts", list)) return false;
  if (list && !zrtValueIs(list, ZVALUE_ARRAY)) return problem.set("field 'hosts' expect array");
  server.HostCount = list ? zrtValueCount(list) : 0;
  // Both lists get their final size before pointers into them are handed out. Growing either later
  // could leave DefaultHost, Hosts or the entries of Hosts dangling. Index 0 is the default host,
  // which has been read by now and must survive the resize.
  if (!server.allHosts.resize(1 + server.HostCount) || !server.hostList.resize(server.HostCount)) {
    return problem.outOfMemory();
  }
  server.DefaultHost = server.allHosts.data();
  server.Hosts = server.hostList.data();
  for (CVN_HostInfo& host : server.allHosts) host.Server = &server;
  for (uint32 i = 0; i < server.HostCount; ++i) {
    server.Hosts[i] = &server.allHosts[1 + i];
    // The entry is borrowed from the array, which the configuration has kept since the read above.
    Fields entry = fields.on(zrtValueArrayGet(list, i));
    if (!entry.isObject()) return problem.set("field 'hosts[%u]' expect object", i);
    if (!readHost(entry, *server.Hosts[i])) return false;
  }
  return true;
}

bool checkHosts(const ServerRecord& server, const ServerClass& kind, Problem& problem) {
  for (uint32 i = 0; i < server.HostCount; ++i) {
    const CVN_HostInfo& host = *server.Hosts[i];
    if (isBlank(host.Name)) return problem.set("field 'hosts[%u].name' required", i);
    auto namesake = [&](const CVN_HostInfo& earlier) { return sameText(earlier.Name, host.Name); };
    // Looks at the records before this one, the default host included, so a host named "default"
    // fails unless the default host was renamed. `&host` can end the range because the entries of
    // Hosts lie in allHosts. Names are compared with case.
    if (std::any_of(server.allHosts.begin(), &host, namesake)) {
      return problem.set("duplicate host name '%s'", host.Name);
    }
    // A disabled host may lack its domains.
    if (kind.routesHosts && host.Enabled && isBlank(host.Host)) {
      return problem.set("virtual host '%s' requires non-empty field 'host'", host.Name);
    }
  }
  return true;
}

bool isListed(std::string_view list, std::string_view name) {
  std::string_view item;
  while (!(item = takeListItem(list)).empty() && item != name) continue;
  // The loop ends at a match or at an empty item, so a nonempty item means that the name was
  // found.
  return !item.empty();
}

// What is left of an object is the script's, which may have members of any name. But one that
// counts elsewhere has probably been put in the wrong place.
void warnOfMisplaced(ServerRecord& server, const ServerClass& kind,
                     std::span<const cstr> serverMembers) {
  // Goes through what the reads have left over. A setting that was taken is gone from the object
  // and cannot cause a warning.
  auto warn = [&](const zvalue* custom, auto countsElsewhere, cstr place) {
    for (size_t i = 0; i < zrtValueCount(custom); ++i) {
      zstrview name;
      zrtValueObjectAt(custom, i, &name);
      if (!countsElsewhere(asText(name))) continue;
      std::printf("[cvn] warning: server '%s': '%s' counts only in %s\n", server.Name, name.Data,
                  place);
    }
  };
  // For example, "tls_cert" written in the server is not read there, as its row lacks `inServer`.
  // It stays in the server's Custom and is reported.
  auto isHosts = [&](std::string_view name) {
    return isListed(kind.hostSettings(), name) ||
           std::ranges::count(kHostSettings, name, &HostSetting::name);
  };
  // `serverMembers` holds the names that readServer() asked for, present or not, which spares a
  // second list of them.
  auto isServers = [&](std::string_view name) {
    return isListed(kind.settings, name) || std::ranges::count(serverMembers, name);
  };
  warn(server.Custom, isHosts, server.HostCount ? "a host" : "'host_default'");
  for (const CVN_HostInfo& host : server.allHosts) {
    warn(host.Custom, isServers, "the server itself, not in a host");
  }
}

// A certificate may be for such a name, and so people write it here too.
void warnOfWildcards(const ServerRecord& server) {
  for (const CVN_HostInfo& host : server.allHosts) {
    forEachDomain(host.Host ? host.Host : "", [&](std::string_view item) {
      // For "a.test; *.b.test" the second item gets the warning. It is no error, and the reading
      // goes on.
      if (item.starts_with('*')) {
        // The item is a piece of the list and has no zero byte at its end, hence the explicit
        // length.
        std::printf("[cvn] warning: server '%s': '%.*s' in host '%s' matches no name: list each\n",
                    server.Name, int(item.size()), item.data(), host.Name);
      }
      return true;
    });
  }
}

// The order matters: the server's texts go into the default host before "host_default" can replace
// them, the class is known before the listener is read by its rules, and the hosts are checked
// once all are read.
bool readServer(Fields fields, ServerRecord& server) {
  Problem& problem = fields.problem;
  Vector<cstr> members;
  // Readers made by on() do not inherit this, so members of hosts are not counted as the server's.
  fields.asked = &members;
  server.Enabled = true;
  server.Custom = fields.object;
  // The default host needs a record now, since the server's own texts go there first.
  if (!server.allHosts.resize(1)) return problem.outOfMemory();
  if (!readTexts(fields, server.allHosts[0], true) || !fields.read("enabled", server.Enabled) ||
      !fields.read("class", server.Class)) {
    return false;
  }
  const ServerClass* kind = findServerClass(server.Class);
  if (!kind) return problem.set("field 'class' must be http/app/ws/tcp/udp/custom");
  if (!fields.read("name", server.Name)) return false;
  if (isBlank(server.Name)) return problem.set("field 'name' required");
  // Asked before readDefaultHost(), which removes the member.
  bool namesDefault = fields.peek("host_default");
  if (!readListener(fields, *kind, server) || !readDefaultHost(fields, server.allHosts[0]) ||
      !readHosts(fields, server) || !checkHosts(server, *kind, problem)) {
    return false;
  }
  // Beside other hosts, one for all other names exists only if it was asked for.
  CVN_HostInfo& first = *server.DefaultHost;
  // A path or script that the server itself says counts as asking, because it has landed in this
  // record.
  bool wanted = namesDefault || !isBlank(first.Path) || !isBlank(first.DevFile);
  if (kind->routesHosts && server.HostCount && !wanted) first.Enabled = false;
  // Such a class leaves "port" unread for its script, so a warning about leftovers would be wrong
  // there.
  if (kind->transport != ServerClass::kOwn) {
    warnOfMisplaced(server, *kind, members);
    warnOfWildcards(server);
  }
  return true;
}

bool readServers(Fields& fields) {
  Problem& problem = fields.problem;
  Vector<ServerRecord>& servers = fields.config.servers;
  zvalue* list = nullptr;
  if (!fields.read("services", list)) return false;
  // Also catches an absent "services", for which `list` is still null.
  if (!zrtValueIs(list, ZVALUE_ARRAY)) return problem.set("field 'services' expect array");
  // Sized once for good, because each host points back to its server's record.
  if (!servers.resize(zrtValueCount(list))) return problem.outOfMemory();
  for (uint32 i = 0; i < servers.size(); ++i) {
    Fields entry = fields.on(zrtValueArrayGet(list, i));
    if (!entry.isObject()) return problem.set("field 'services[%u]' expect object", i);
    // Copied beforehand, for the message: a mistake may come before readServer() has read the
    // name, and afterwards peek() no longer finds it.
    Owned<char> name = concat({textOf(entry.peek("name"))});
    if (!readServer(entry, servers[i])) return problem.inServer(name.get());
  }
  for (ServerRecord& server : servers) {
    auto namesake = [&](const ServerRecord& later) { return sameText(later.Name, server.Name); };
    // Compares with later servers only, so that none meets itself; for the last one the range is
    // empty.
    if (std::any_of(&server + 1, servers.end(), namesake)) {
      return problem.set("duplicate server name '%s'", server.Name);
    }
  }
  return true;
}

bool readEngine(Fields fields) {
  if (!fields.isObject()) return fields.problem.set("field 'engine' expect object");
  int64 workers = 0;
  if (!fields.read("workers", workers)) return false;
  // Stored before the check, which does no harm: on failure parseConfig() returns no
  // configuration.
  fields.config.workers = workers;
  return (workers >= 0 && workers <= 1024) ||
         fields.problem.set("field 'engine.workers' expect integer in range 0..1024");
}

// An absolute name is copied as it is. With the base "/srv/site", "../a.c" becomes "/srv/a.c".
Owned<char> resolve(std::string_view base, std::string_view name) {
  if (name.starts_with('/')) return concat({name});
  zstrview parts[] = {strView(base), strView(name)};
  return Owned<char>(zrtPathBuild(parts, 2, ZPATH_NATIVE));
}

// With the base "/srv/site", "i ; /j;" becomes "/srv/site/i;/j".
Owned<char> resolveList(std::string_view base, std::string_view list) {
  text::StringBuilder resolved;
  for (std::string_view item; !(item = takeListItem(list)).empty();) {
    Owned<char> path = resolve(base, item);
    if (!path) return nullptr;
    if (!resolved.empty()) resolved.append(';');
    resolved.append(path.get());
  }
  return Owned<char>(resolved.release());
}

bool resolveFileNames(Fields& fields, std::string_view base, CVN_HostInfo& host) {
  return std::ranges::all_of(kHostSettings, [&](const HostSetting& each) {
    cstr& text = host.*each.text;
    // A blank text stays as it is. Joined to the base, an empty one would turn into the
    // application directory itself.
    if (each.kind == HostSetting::kText || isBlank(text)) return true;
    auto resolved = each.kind == HostSetting::kFolders ? resolveList : resolve;
    // The new text goes to the configuration and the record is pointed at it. keep() reports a
    // null result as out of memory.
    return (text = fields.keep(resolved(base, text))) != nullptr;
  });
}

bool readRoot(Fields fields, cstr path) {
  Config& config = fields.config;
  // Only peeked at, so both objects stay in the root, without the members that their readers take.
  zvalue *engine = fields.peek("engine"), *acme = fields.peek("acme");
  if ((engine && !readEngine(fields.on(engine))) ||
      (acme && !readAcme(fields.on(acme), config.acme)) || !readServers(fields)) {
    return false;
  }
  config.path = fields.keep(concat({path}));
  Owned<char> base(zrtPathParent(path));
  if (!config.path || !base) return fields.problem.outOfMemory();
  // Comes after all reading, when it is settled which text each host ends up with.
  for (ServerRecord& server : config.servers) {
    for (CVN_HostInfo& host : server.allHosts) {
      if (!resolveFileNames(fields, base.get(), host)) return false;
    }
  }
  return true;
}

Failed failToParse(cstr sourceName, Problem& problem) {
  // The limits keep the whole line within the 512 bytes of a Problem: at most 200 and 240 bytes
  // plus 17 of fixed text. No pending error means that the text was valid JSON but no object.
  return problem.set("parse '%.200s' failed: %.240s", sourceName,
                     zrtGetError() ? describeError().text() : "root expect object");
}

}  // namespace

void releaseConfig(Config* config) {
  // Only the release of the last reference destroys the configuration, and with it the texts and
  // values that its records borrow.
  if (config->references.release()) destroy(config);
}

ConfigRef parseConfig(std::string_view text, cstr path, cstr sourceName, Problem& problem) {
  IsolateError isolated;
  ConfigRef config(new (onHeap()) Config);
  if (!config) return problem.outOfMemory();
  config->root.reset(zrtJsonParse(strView(text)));
  Fields fields(*config, config->root.get(), problem);
  // The root is null if parsing failed, which is no object either, so both cases end here.
  if (!fields.isObject()) return failToParse(sourceName, problem);
  return readRoot(fields, path) ? std::move(config) : nullptr;
}

ConfigRef loadConfig(cstr path, Problem& problem) {
  IsolateError isolated;
  size_t size;
  // A file beyond the size limit fails here, before any parsing.
  Owned<uint8> text(zrtFileReadAllLimit(path, ZJSON_INPUT_DEFAULT, &size));
  if (!text) return failToParse(path, problem);
  return parseConfig(asText(zbytesview{text.get(), size}), path, path, problem);
}

}  // namespace cvn
