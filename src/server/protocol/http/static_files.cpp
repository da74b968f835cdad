/*
 * Answers GET and HEAD requests from a host's directory and, if that refuses, from the app pack.
 * StaticFiles::tryToServe() decodes the path and checks it before either source sees it, and
 * serve() turns a refusal that remains into an error page. Whatever is found still has to get past
 * SecretFiles: a file on disk is judged after it was opened, by what was opened, and a packed one
 * by its entry.
 */
#include "server/protocol/http/static_files.h"

#include <cstring>

#include "platform/system_error.h"
#include "server/listener/client_log.h"
#include "server/protocol/http/secret_files.h"
#include "zrt/codec.h"
#include "zrt/core/concat.h"
#include "zrt/environment.h"

namespace cvn {

using namespace zrt;

void StaticFiles::serve(const zhttptarget& target, size_t pathLimit) const {
  Verdict verdict = tryToServe(target, pathLimit);
  // A refusal means that no response has been queued yet, so the error page is the only one.
  if (verdict.refuses()) sendErrorPage(verdict.status());
}

// A refusal is still to be sent.
Verdict StaticFiles::tryToServe(const zhttptarget& target, size_t pathLimit) const {
  if (!(request_.MethodCode & (ZHTTP_METHOD_GET | ZHTTP_METHOD_HEAD))) {
    return ZHTTP_STATUS_METHOD_NOT_ALLOWED;
  }
  // The target has been parsed, so its escapes are sound and only an absolute one has no path.
  size_t size;
  Owned<uint8> decoded(zrtPercentDecodeNew(target.Path.Size ? target.Path : strView("/"), &size));
  if (!decoded) return ZHTTP_STATUS_INTERNAL_SERVER_ERROR;
  // The limit applies to the decoded path, where "%20" counts as one byte.
  if (size > pathLimit) return ZHTTP_STATUS_URI_TOO_LONG;
  std::string_view path = asText(zbytesview{decoded.get(), size});
  if (Verdict verdict = checkPath(path); verdict.refuses()) return verdict;

  // What follows is relative to the site's directory. The disk gets it as a C string, which a zero
  // byte would cut short, but checkPath() has refused those.
  path.remove_prefix(1);
  Verdict verdict = site_.root ? serveFromDisk(path.data()) : ZHTTP_STATUS_NOT_FOUND;
  // The pack is tried after any refusal by the disk. If it has nothing either, the disk's verdict
  // stands, so a shortage isn't turned into "not found".
  return verdict.refuses() && appPack() && serveFromPack(path) ? Verdict::pass() : verdict;
}

Verdict StaticFiles::checkPath(std::string_view path) const {
  if (!path.starts_with('/')) return ZHTTP_STATUS_BAD_REQUEST;
  if (path.starts_with("//")) return ZHTTP_STATUS_FORBIDDEN;
  // As uint8, the bytes of UTF-8 from 0x80 on lie above the space. As signed chars they would be
  // negative and refused as control characters.
  for (uint8 byte : path) {
    if (byte < ' ' || byte == 0x7F) return ZHTTP_STATUS_BAD_REQUEST;
    if (byte == '\\') return ZHTTP_STATUS_FORBIDDEN;
  }
  // "/a/../b" and "/a/.." climb, "/a..b" doesn't. This holds even where dot files are allowed.
  bool climbs = path.find("/../") != path.npos || path.ends_with("/..");
  bool hidden = site_.denyDotFiles && path.find("/.") != path.npos;
  return climbs || hidden ? ZHTTP_STATUS_FORBIDDEN : Verdict::pass();
}

template <class Send>
bool StaticFiles::tryIndexFiles(std::string_view directory, Send send) const {
  // Both "docs" and "docs/" lead to "docs/index.html", and the empty path of the site's top to
  // "index.html".
  cstr separator = directory.empty() || directory.ends_with('/') ? "" : "/";
  for (const Owned<char>& name : site_.indexFiles) {
    Owned<char> path = concat({directory, separator, name.get()});
    if (path && send(path.get())) return true;
  }
  return false;
}

// A file that only a shortage keeps from being opened is not said to be missing, which clients and
// caches would remember.
Verdict StaticFiles::serveFromDisk(cstr path) const {
  file::ServedFile file;
  // Keeps the result of the latest open, from which the last line tells a shortage from a missing
  // file.
  int code = 0;
  auto open = [&](cstr name) { return (code = openUnlessSecret(name, &file)) == 0; };
  auto send = [&](cstr name) {
    return sendIfRegular(name, std::move(file), ZHTTP_STATUS_OK, contentTypeOf(name));
  };
  auto serve = [&] {
    if (*path && !std::string_view(path).ends_with('/')) {
      if (!open(path)) return false;
      // A directory that was asked for without its slash falls through to the index files.
      if (file.info.Type != ZFILE_TYPE_DIRECTORY) return send(path);
    }
    return tryIndexFiles(path, [&](cstr index) { return open(index) && send(index); });
  };
  if (serve()) return Verdict::pass();
  return platform::isShortage(code) ? ZHTTP_STATUS_SERVICE_UNAVAILABLE : ZHTTP_STATUS_NOT_FOUND;
}

int StaticFiles::openUnlessSecret(cstr path, file::ServedFile* file) const {
  using Finding = SecretFiles::Finding;
  // The file is opened again only if another has just taken its place. One that is replaced all the
  // time is served to nobody.
  const zroot* site = site_.root.get();
  for (int tries = 0; tries < 100; ++tries) {
    // The time has to be taken before the file is opened, because judge() compares it with when
    // the names were last looked up.
    ztime asked = zrtNow();
    int code = recent_.open(site, path, file);
    if (platform::errorKind(code) == ZERR_PERMISSION) logForbiddenFile(zrtRootPath(site), path);
    // Directories and other special files are returned without a judgement. Callers have to look
    // at the type, as sendIfRegular() does.
    if (code || file->info.Type != ZFILE_TYPE_FILE) return code;
    Finding finding = SecretFiles::ofProcess().judge(site, path, file->info, asked);
    // A secret file is reported as missing, so the answer doesn't reveal that it exists.
    if (finding == Finding::kSecret) break;
    if (finding == Finding::kUnknown) return platform::kOutOfMemory;
    if (finding == Finding::kPublic || file::leadsTo(site, path, *file)) return 0;
  }
  return platform::kNotFound;
}

bool StaticFiles::sendIfRegular(cstr path, file::ServedFile file, uint16 status,
                                std::string_view type) const {
  if (file.info.Type != ZFILE_TYPE_FILE) return false;
  // The response goes first, since keep() is given the file itself. By then a large file has lost
  // its descriptor to the transport, while a small one still has it.
  response(status, type).sendFile(file);
  recent_.keep(site_.root.get(), path, std::move(file));
  return true;
}

bool StaticFiles::serveFromPack(std::string_view path) const {
  // Here a path without a final slash is only tried as a file: "docs" doesn't lead to
  // "docs/index.html" as it does on disk.
  if (!path.empty() && !path.ends_with('/')) return sendPacked(path);
  return tryIndexFiles(path, [&](cstr index) { return sendPacked(index); });
}

bool StaticFiles::sendPacked(std::string_view path) const {
  cstr directory = site_.host->Path;
  Owned<char> name;
  if (!isBlank(directory)) {
    // With the program in "/opt/app" and the host's path "/opt/app/www", "a.css" is looked up as
    // "www/a.css". A path that isn't below the program's folder is used as it stands. A blank one
    // leaves `name` null, and nothing is found.
    name = concat({pathBelow(cvnAppPath(), directory).value_or(directory), "/", path});
  }
  const Pack::Entry* entry = name ? findPacked(name.get()) : nullptr;
  if (!entry && Owned<char>(zrtEnvGet("CVN_VFS_DEBUG"))) {
    std::printf("[vfs] miss rel=%.*s hp=%s\n", int(path.size()), path.data(),
                directory ? directory : "-");
  }
  // A secret entry gives the same empty view as a missing one.
  zbytesview content =
      entry && !SecretFiles::ofProcess().contains(*entry) ? appPack()->read(*entry) : zbytesview{};
  if (content.Data) response(ZHTTP_STATUS_OK, contentTypeOf(path)).sendLasting(content);
  return content.Data;
}

void StaticFiles::sendErrorPage(uint16 status) const {
  file::ServedFile file;
  // Configured pages are judged like any other file. If one is missing, secret or not a regular
  // file, the built-in page below takes its place.
  if (cstr path = site_.errorPage(status);
      path && site_.root && openUnlessSecret(path, &file) == 0) {
    // Without a dot in its path a page would be sent as a binary download, so it is taken for
    // HTML.
    std::string_view type = std::strchr(path, '.') ? contentTypeOf(path) : kHtml;
    if (sendIfRegular(path, std::move(file), status, type)) return;
  }
  // The text takes 91 characters with a status of three digits, and 95 with the longest uint16, so
  // it is never cut off.
  char page[128];
  std::snprintf(
      page, sizeof page,
      "<!DOCTYPE html><html><head><title>%u</title></head><body><h1>%u</h1><hr>cvn</body></html>",
      status, status);
  // `extraFields` stays empty here, so the site's own header lines don't go out with the built-in
  // page.
  Response{transport_, request_, status, kHtml}.sendCopy(page);
}

}  // namespace cvn
