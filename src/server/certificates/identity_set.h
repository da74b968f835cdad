// The certificates of one server's hosts, and which of them a client gets.
#pragma once

#include "server/config/config.h"
#include "zrt/tls/identity.h"

namespace cvn {

class IdentitySet {
 public:
  // Reads the files of the enabled hosts that name some, from disk or else from the app pack. The
  // set borrows the records' texts, and may come out empty.
  [[nodiscard]] bool load(CVN_ServerInfo& server, Problem& problem);

  bool empty() const { return entries_.empty(); }

  // That of the first host with this among its domain names, or else the first of all.
  zrt::tls::IdentityPtr select(std::string_view serverName) const;

 private:
  struct Entry {
    cstr domains;  // May be null.
    zrt::tls::IdentityPtr identity;
  };

  zrt::Vector<Entry> entries_;
};

}  // namespace cvn
