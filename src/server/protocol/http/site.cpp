/*
 * Turns the settings of one host into a Site. Site::open() first opens the directory, or settles
 * for the app pack, and then has SettingsReader check the "static" object and copy it into index
 * files, error pages and finished header lines. The first failure ends this with its reason in
 * `problem`. Values are checked here, once, so that requests can use them as they are.
 */
#include "server/protocol/http/site.h"

#include <cstdlib>

#include "server/config/fields.h"
#include "server/config/server_class.h"
#include "zrt/core/concat.h"
#include "zrt/http/grammar.h"
#include "zrt/path.h"

namespace cvn {
namespace {

using namespace zrt;

constexpr unsigned kMaxExtraFields = 8;

// The test for emptiness also lets readIndex() look at path[0] afterwards.
bool isSafePath(std::string_view path) {
  return !path.empty() && zrtPathIsLocalStrict(strView(path));
}

// "404" and "599" pass, "302", "40" and "4040" don't. So std::atoi() in readErrorPages() meets
// three digits, and the number fits a uint16.
bool isErrorStatus(std::string_view text) {
  return text.size() == 3 && (text[0] == '4' || text[0] == '5') && ascii::isDigit(text[1]) &&
         ascii::isDigit(text[2]);
}

// The fields that frame a response or steer its connection are the server's.
bool isExtraField(std::string_view name, std::string_view value) {
  // Response::sendHead() writes the length, the type and the connection field itself, and a second
  // one could contradict it. Case makes no difference, so "content-length" is refused as well.
  for (std::string_view reserved :
       {"Content-Length", "Content-Type", "Transfer-Encoding", "Connection", "Keep-Alive",
        "Upgrade", "Trailer", "Proxy-Connection"}) {
    if (ascii::equalFold(name, reserved)) return false;
  }
  // A value without data is refused because readFields() hands the pointer to "%s". The grammar
  // matters since name and value go into a header line unescaped, where a line break would begin
  // another field.
  return http::isToken(name) && value.data() && http::isFieldValue(value);
}

// Reads a host's "static" object into its site. Each function takes one member, or null.
struct SettingsReader {
  Site& site;
  cstr name;
  Problem& problem;

  Failed expect(cstr member, cstr kind) {
    return problem.set("http host '%s' static.%s expect %s", name, member, kind);
  }

  bool readDotFiles(const zvalue* flag) {
    // Without the member, `denyDotFiles` keeps its default, true. A member of another type is an
    // error rather than a false.
    return !flag || zrtValueGetBool(flag, &site.denyDotFiles) || expect("deny_dotfiles", "bool");
  }

  bool addIndexFile(std::string_view path) {
    Owned<char> copy = concat({path});
    return (copy && site.indexFiles.push(std::move(copy))) || problem.outOfMemory();
  }

  bool readIndex(const zvalue* list) {
    // Only a missing list brings in "index.html". An empty array leaves no index files, and then a
    // request for a directory finds nothing.
    if (!list) return addIndexFile("index.html");
    if (!zrtValueIs(list, ZVALUE_ARRAY)) return expect("index", "array");
    for (size_t i = 0; i < zrtValueCount(list); ++i) {
      std::string_view path = textOf(zrtValueArrayGet(list, i));
      // Index names are joined to the directory after StaticFiles::checkPath() has seen the
      // request, so climbing and hidden names have to be kept out here.
      if (!isSafePath(path) || path[0] == '.') {
        return problem.set("http host '%s' static.index[%zu] expect safe relative string", name, i);
      }
      if (!addIndexFile(path)) return false;
    }
    return true;
  }

  bool readErrorPages(const zvalue* pages) {
    if (!pages) return true;
    if (!zrtValueIs(pages, ZVALUE_OBJECT)) return expect("error_pages", "object");
    for (size_t i = 0; i < zrtValueCount(pages); ++i) {
      zstrview status;
      std::string_view path = textOf(zrtValueObjectAt(pages, i, &status));
      if (!isErrorStatus(asText(status)) || !isSafePath(path)) {
        return problem.set(
            "http host '%s' static.error_pages expects 400..599 keys and safe relative values",
            name);
      }
      // The key "404" becomes the number 404, and the path is copied, so the page doesn't depend
      // on the configuration's text.
      Site::ErrorPage page{uint16(std::atoi(status.Data)), concat({path})};
      if (!page.path || !site.errorPages.push(std::move(page))) return problem.outOfMemory();
    }
    return true;
  }

  bool readFields(const zvalue* fields) {
    if (!fields) return true;
    if (!zrtValueIs(fields, ZVALUE_OBJECT)) return expect("headers", "object");
    if (zrtValueCount(fields) > kMaxExtraFields) {
      return problem.set("http host '%s' static.headers exceeds %u fields", name, kMaxExtraFields);
    }
    for (size_t i = 0; i < zrtValueCount(fields); ++i) {
      zstrview field;
      std::string_view value = textOf(zrtValueObjectAt(fields, i, &field));
      if (!isExtraField(asText(field), value)) {
        return problem.set(
            "http host '%s' static.headers contains invalid HTTP field or reserved response field",
            name);
      }
      // "X-Frame-Options" with "DENY" becomes the line "X-Frame-Options: DENY" and its line end.
      // The builder remembers a failed append, so one look after the loop is enough.
      site.extraFields.appendFormat("%s: %s\r\n", field.Data, value.data());
    }
    return !site.extraFields.failed() || problem.set("out of memory building static.headers");
  }

  bool read(const zvalue* settings) {
    if (settings && !zrtValueIs(settings, ZVALUE_OBJECT)) {
      return problem.set("http host '%s' custom field 'static' expect object", name);
    }
    // These run without a "static" object, too, as that is how such a host gets its default index
    // file.
    return readDotFiles(memberOf(settings, "deny_dotfiles")) &&
           readIndex(memberOf(settings, "index")) &&
           readErrorPages(memberOf(settings, "error_pages")) &&
           readFields(memberOf(settings, "headers"));
  }
};

}  // namespace

bool Site::open(CVN_HostInfo& info, Problem& problem) {
  // The site keeps a pointer to `info`, which therefore has to outlive it.
  host = &info;
  script = retainScript(host);
  bool hasFiles = !isBlank(info.Path) || servesProgramFolder(info);
  // A host without files skips openRoot() and has a null `root`, but mistakes in its settings are
  // still reported.
  return (!hasFiles || openRoot(problem)) &&
         SettingsReader{*this, info.Name, problem}.read(memberOf(info.Custom, "static"));
}

bool Site::openRoot(Problem& problem) {
  cstr directory = host->Path;
  if (isBlank(directory)) {
    directory = cvnAppPath();
    // Serving "/" would offer the whole file system, so `root` stays null. That is no failure: the
    // host can still answer through its script.
    if (std::string_view(directory) == "/") {  // As in many containers.
      std::printf(
          "[cvn] warning: http host '%s' has no 'path', so it serves no files: the executable's "
          "folder is '/'\n",
          host->Name);
      return true;
    }
    std::printf("[cvn] warning: http host '%s' has no 'path', so it serves the folder '%s'\n",
                host->Name, directory);
  }
  root.reset(zrtRootOpen(directory));
  // A directory that can't be opened is an error only if there is no app pack, since StaticFiles
  // can look for the same paths in there.
  if (!root && !appPack()) {
    return problem.set("http host '%s' cannot open static root '%s': %s", host->Name, directory,
                       describeError().text());
  }
  if (!root) {
    std::printf("[cvn] http host '%s' static root '%s' on disk missing, serving from app pack\n",
                host->Name, directory);
  }
  return true;
}

cstr Site::errorPage(uint16 status) const {
  for (const ErrorPage& page : errorPages) {
    if (page.status == status) return page.path.get();
  }
  return nullptr;
}

}  // namespace cvn
