// The domain names of a server's hosts, for finding a host by one of them. Case plays no part.
#pragma once

#include <string_view>

#include "zrt/core/vector.h"
#include "zrt/http/grammar.h"

namespace cvn {

class DomainTable {
 public:
  struct Domain {
    std::string_view name;
    uint32 host;
  };

  // Borrows the name. Of hosts that share one, the first added has it.
  [[nodiscard]] bool add(std::string_view name, uint32 host);
  // Or null.
  const Domain* find(std::string_view name) const;

 private:
  zrt::Vector<Domain> domains_;  // In the order of their names.
};

// Calls `visit(item)` for each item of a host's list, "a.test; b.test", until that returns false.
bool forEachDomain(std::string_view list, auto visit) {
  zrt::http::Scanner rest(list);
  do {
    auto item = rest.takeWhile([](char c) { return c != ';'; });
    if (!visit(zrt::http::trimOws(item))) return false;
  } while (rest.take(';'));
  return true;
}

// The domain name that such an item is, or nothing if it is malformed.
std::string_view domainIn(std::string_view item);

}  // namespace cvn
