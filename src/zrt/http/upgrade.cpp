// The Upgrade field.
#include "zrt/http/semantics.h"

using namespace zrt;
using namespace zrt::http;

namespace {

// Reads a token and, only if a slash follows, a second one. "HTTP/2.0" gives the Protocol "HTTP"
// and the Version "2.0", a lone "websocket" passes without a Version, and "HTTP/" fails because
// the slash demands a token.
bool readProtocol(Scanner& scanner, zhttpupgradeitem& item) {
  return readToken(scanner, item.Protocol) &&
         (!scanner.take('/') || readToken(scanner, item.Version));
}

// The returned function holds the pointer and not the items, so the caller's array has to outlive
// the writing.
auto upgradeEmitter(const zhttpupgradeitem* items, size_t count) {
  return [=](ByteWriter& sink) {
    for (size_t i = 0; i < count; ++i) {
      zhttpupgradeitem item = loadUnaligned(items + i);
      // Protocol must be a token, but Version may be empty, and then its slash is left out below.
      if (!isToken(asText(item.Protocol)) || !allAre(kToken, asText(item.Version))) return false;
      if (i) sink.put(", ");
      sink.put(item.Protocol);
      if (item.Version.Size) sink.put('/');
      sink.put(item.Version);
    }
    return true;
  };
}

}  // namespace

// The one list step that the cursors, the validity check and the count below all share, so they
// agree on what an item is.
zhttpnext zrt::http::nextUpgrade(Scanner& scanner, zhttpupgradeitem& item) {
  return commaStep<zhttpupgradeitem, readProtocol>(scanner, item);
}

bool zrtHttpUpgradeParse(zstrview text, zhttpupgradeitem* item) {
  return parseElement(readProtocol, text, item);
}

void zrtHttpUpgradeCursorInit(zhttpupgradecursor* cursor) { initRecord(cursor); }

void zrtHttpUpgradeFieldCursorInit(zhttpupgradefieldcursor* cursor) { initRecord(cursor); }

zhttpnext zrtHttpUpgradeNext(zstrview value, zhttpupgradecursor* cursor, zhttpupgradeitem* item) {
  return nextInValue(nextUpgrade, value, cursor, item);
}

zhttpnext zrtHttpUpgradeFieldNext(const zhttpfield* fields, size_t count,
                                  zhttpupgradefieldcursor* cursor, zhttpupgradeitem* item) {
  return nextInFields(nextUpgrade, fields, count, "Upgrade", cursor, item);
}

bool zrtHttpUpgradeValid(zstrview value) { return checkList(nextUpgrade, value); }

bool zrtHttpUpgradeCount(zstrview value, size_t* count) {
  return countItems(nextUpgrade, value, count);
}

bool zrtHttpUpgradeWrite(const zhttpupgradeitem* items, size_t count, void* output, size_t capacity,
                         size_t* size) {
  // A list of no items would give an empty field value, so it is refused before any output is
  // looked at.
  if (count == 0) return fail(ZERR_ARGUMENT);
  return writeText({Argument::views(items, count)}, output, capacity, size,
                   upgradeEmitter(items, count));
}

// Writes a list of one, so a single element goes through the same checks as a whole list.
bool zrtHttpUpgradeElementWrite(const zhttpupgradeitem* item, void* output, size_t capacity,
                                size_t* size) {
  return zrtHttpUpgradeWrite(item, 1, output, capacity, size);
}

str zrtHttpUpgradeBuild(const zhttpupgradeitem* items, size_t count, size_t* size) {
  if (count == 0) return fail(ZERR_ARGUMENT);
  return buildText({Argument::views(items, count)}, size, upgradeEmitter(items, count));
}
