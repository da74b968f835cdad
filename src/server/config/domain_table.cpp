/*
 * Keeps domain names sorted without regard to case, so that a binary search finds one; adding and
 * finding share one ordering.
 */
#include "server/config/domain_table.h"

#include "zrt/http.h"
#include "zrt/string.h"

namespace cvn {
namespace {

using namespace zrt;

bool precedes(std::string_view left, std::string_view right) {
  return zrtStrCaseCompare(strView(left), strView(right)) < 0;
}

}  // namespace

bool DomainTable::add(std::string_view name, uint32 host) {
  const Domain domain{name, host};
  if (!domains_.push(domain)) return false;
  Domain* last = &domains_.back();
  // The upper bound lies behind equal names, so the first added stays in front, where the lower
  // bound in find() meets it.
  Domain* place = std::ranges::upper_bound(domains_.begin(), last, name, precedes, &Domain::name);
  std::move_backward(place, last, last + 1);
  *place = domain;
  return true;
}

const DomainTable::Domain* DomainTable::find(std::string_view name) const {
  const Domain* found = std::ranges::lower_bound(domains_, name, precedes, &Domain::name);
  return found != domains_.end() && !precedes(name, found->name) ? found : nullptr;
}

// A port makes an item malformed here: "a.test:80" gives an empty view.
std::string_view domainIn(std::string_view item) {
  zhttpauthority parsed;
  bool valid =
      zrtHttpHostParse(strView(item), &parsed) && !(parsed.Flags & ZHTTP_AUTHORITY_HAS_PORT);
  return valid ? asText(parsed.Host) : "";
}

}  // namespace cvn
