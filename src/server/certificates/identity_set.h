// The certificates of one server's hosts, and which of them a client gets.
#pragma once

#include "server/config/config.h"
#include "server/config/domain_table.h"
#include "zrt/tls/identity.h"

namespace cvn {

class IdentitySet {
 public:
  // Reads the files of the enabled hosts that name some, from disk or else from the app pack. The
  // set borrows the records' texts, and may come out empty.
  [[nodiscard]] bool load(CVN_ServerInfo& server, Problem& problem);

  bool empty() const { return identities_.empty(); }

  // That of the first host with this among its domain names, or else the first of all.
  zrt::tls::IdentityPtr select(std::string_view serverName) const;

 private:
  // Of hosts that share a name, which only those of a "tcp" server may, the first has it.
  [[nodiscard]] bool add(cstr domains, zrt::tls::IdentityPtr identity);

  zrt::Vector<zrt::tls::IdentityPtr> identities_;
  DomainTable domains_;  // To their indices.
};

}  // namespace cvn
