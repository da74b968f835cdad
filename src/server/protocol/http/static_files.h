// Answering one request from a site's files: those on disk first, then those in the app pack.
#pragma once

#include "server/protocol/http/recent_files.h"
#include "server/protocol/http/response.h"
#include "server/protocol/http/site.h"
#include "server/protocol/verdict.h"

namespace cvn {

class StaticFiles {
 public:
  StaticFiles(Transport& transport, const zhttp1head& request, const Site& site,
              RecentFiles& recent)
      : transport_(transport), request_(request), site_(site), recent_(recent) {}

  // Sends the file that the target names, or a page that says why not. `pathLimit` bounds the
  // decoded path.
  void serve(const zhttptarget& target, size_t pathLimit) const;
  // Sends the site's own page for the status, or else a built-in one.
  void sendErrorPage(uint16 status) const;

 private:
  Verdict tryToServe(const zhttptarget& target, size_t pathLimit) const;
  Verdict checkPath(std::string_view path) const;

  Verdict serveFromDisk(cstr path) const;
  bool serveFromPack(std::string_view path) const;
  bool sendPacked(std::string_view path) const;
  // Returns an error code. A secret is not found.
  int openUnlessSecret(cstr path, zrt::file::ServedFile* file) const;
  bool sendIfRegular(cstr path, zrt::file::ServedFile file, uint16 status,
                     std::string_view type) const;
  template <class Send>
  bool tryIndexFiles(std::string_view directory, Send send) const;

  Response response(uint16 status, std::string_view type) const {
    return {transport_, request_, status, type, site_.extraFields.view()};
  }

  Transport& transport_;
  const zhttp1head& request_;
  const Site& site_;
  RecentFiles& recent_;
};

}  // namespace cvn
