// The Expect field.
#include "zrt/http/list.h"
#include "zrt/http_expect.h"

using namespace zrt;
using namespace zrt::http;

namespace {

// Parameters here may be empty, but allow no white space around their '='.
bool readParameters(Scanner& scanner, zhttpexpectation& item) {
  scanner.skipOws();
  size_t start = scanner.offset();
  while (scanner.takeSeparator(';')) {
    scanner.skipOws();
    // A lone ';' is let through, but a name needs its '=' and a value.
    bool named = !scanner.token().empty();
    if (named && (!scanner.take('=') || scanner.tokenOrQuoted().empty())) return false;
    // Set anew on each round, so the view grows from the first ';' to the end of the latest
    // parameter. For "a=b; c=d;" it ends up as "; c=d;".
    item.Parameters = strView(trimOws(scanner.since(start)));
    item.Flags |= ZHTTP_EXPECT_HAS_PARAMETERS;
  }
  return true;
}

// Reads a name, then optionally '=' with a value and parameters. Parameters are looked for only
// after a value, so in "a;b=c" the ';' stays untaken.
bool readExpectation(Scanner& scanner, zhttpexpectation& item) {
  size_t start = scanner.offset();
  if (!readToken(scanner, item.Name)) return false;
  if (scanner.take('=')) {
    item.Flags = ZHTTP_EXPECT_HAS_VALUE | (scanner.at('"') ? ZHTTP_EXPECT_VALUE_QUOTED : 0);
    item.Value = strView(scanner.tokenOrQuoted());
    // The quotes belong to the view, so a="" has a size of 2 and passes, while "a=" is refused.
    if (item.Value.Size == 0 || !readParameters(scanner, item)) return false;
  }
  // readParameters may have skipped white space in its search for another ';', hence the trim.
  item.Element = strView(trimOws(scanner.since(start)));
  return true;
}

constexpr Step<zhttpexpectation> nextExpectation = commaStep<zhttpexpectation, readExpectation>;

}  // namespace

bool zrtHttpExpectationParse(zstrview element, zhttpexpectation* item) {
  return parseElement(readExpectation, element, item);
}

void zrtHttpExpectCursorInit(zhttpexpectcursor* cursor) { initRecord(cursor); }

void zrtHttpExpectFieldCursorInit(zhttpexpectfieldcursor* cursor) { initRecord(cursor); }

zhttpnext zrtHttpExpectNext(zstrview value, zhttpexpectcursor* cursor, zhttpexpectation* item) {
  return nextInValue(nextExpectation, value, cursor, item);
}

zhttpnext zrtHttpExpectFieldNext(const zhttpfield* fields, size_t count,
                                 zhttpexpectfieldcursor* cursor, zhttpexpectation* item) {
  return nextInFields(nextExpectation, fields, count, "Expect", cursor, item);
}

bool zrtHttpExpectValid(zstrview value) { return checkList(nextExpectation, value); }

bool zrtHttpExpectCount(zstrview value, size_t* count) {
  return countItems(nextExpectation, value, count);
}

zhttpexpectresult zrtHttpExpectFields(const zhttpfield* fields, size_t count) {
  if (!checkArguments({Argument::views(fields, count)})) return ZHTTP_EXPECT_ERROR;
  zhttpexpectresult result = ZHTTP_EXPECT_NONE;
  bool wellFormed = walk(nextExpectation, {fields, count}, "Expect", [&](const auto& item) {
    // Compares the whole element, so "100-continue" with a value or parameters counts as
    // unsupported.
    bool known = ascii::equalFold(asText(item.Element), "100-continue");
    // Relies on the order of the enumerators: one unsupported expectation outweighs any number of
    // known ones, wherever it stands in the list.
    result = std::max(result, known ? ZHTTP_EXPECT_CONTINUE : ZHTTP_EXPECT_UNSUPPORTED);
  });
  return wellFormed ? result : fail(ZERR_VALUE).as(ZHTTP_EXPECT_ERROR);
}
