// The TE field.
#include "zrt/http/parameter.h"
#include "zrt/http_te.h"

using namespace zrt;
using namespace zrt::http;

namespace {

bool isTrailers(zstrview coding) { return ascii::equalFold(asText(coding), "trailers"); }

// Reads up to and including the weight, which must come last.
bool readParameters(Scanner& scanner, zhttptecoding& item) {
  // Offset of the first parameter. `Parameters` grows from there with each one read, and the
  // weight stays out: "gzip;a=1;b=2;q=0.5" gives "a=1;b=2", a count of 2 and a quality of 500.
  size_t start = 0;
  while (scanner.takeSeparator(';')) {
    scanner.skipOws();
    if (item.ParameterCount == 0) start = scanner.offset();
    std::string_view name = scanner.token();
    if (ascii::equalFold(name, "q")) {
      item.Flags |= ZHTTP_TE_CODING_HAS_WEIGHT;
      // The '=' must follow the "q" directly, while other parameters may have whitespace around
      // theirs. Returning here leaves anything after the weight unread.
      return scanner.take('=') && parseQuality(scanner.token(), item.Quality);
    }
    if (name.empty() || !scanner.takeSeparator('=')) return false;
    scanner.skipOws();
    if (scanner.tokenOrQuoted().empty()) return false;
    item.Parameters = strView(scanner.since(start));
    item.Flags |= ZHTTP_TE_CODING_HAS_PARAMETERS;
    ++item.ParameterCount;
  }
  return true;
}

bool readCoding(Scanner& scanner, zhttptecoding& item) {
  size_t start = scanner.offset();
  // Set before the parameters are read, so a coding without a weight counts as fully acceptable.
  item.Quality = ZHTTP_QUALITY_MAX;
  if (!readToken(scanner, item.Coding)) return false;
  // "trailers" is no transfer coding and takes neither parameters nor a weight, so a ';' after it
  // stays unread.
  if (isTrailers(item.Coding)) {
    item.Flags = ZHTTP_TE_CODING_TRAILERS;
  } else if (!readParameters(scanner, item)) {
    return false;
  }
  item.Element = strView(trimOws(scanner.since(start)));
  return true;
}

constexpr Step<zhttptecoding> nextCoding = commaStep<zhttptecoding, readCoding>;

}  // namespace

bool zrtHttpTeCodingParse(zstrview element, zhttptecoding* item) {
  return parseElement(readCoding, element, item);
}

void zrtHttpTeCursorInit(zhttptecursor* cursor) { initRecord(cursor); }

void zrtHttpTeFieldCursorInit(zhttptefieldcursor* cursor) { initRecord(cursor); }

zhttpnext zrtHttpTeNext(zstrview value, zhttptecursor* cursor, zhttptecoding* item) {
  return nextInValue(nextCoding, value, cursor, item);
}

zhttpnext zrtHttpTeFieldNext(const zhttpfield* fields, size_t count, zhttptefieldcursor* cursor,
                             zhttptecoding* item) {
  return nextInFields(nextCoding, fields, count, "TE", cursor, item);
}

bool zrtHttpTeValid(zstrview value) { return checkList(nextCoding, value); }

bool zrtHttpTeCount(zstrview value, size_t* count) { return countItems(nextCoding, value, count); }

// Sums up all TE fields in one pass. "trailers, gzip;q=0.5" gives a CodingCount of 2 but a
// TransferCodingCount of 1, and sets both flags. One malformed element discards the whole summary.
bool zrtHttpTeParse(const zhttpfield* fields, size_t count, zhttpteinfo* result) {
  if (!checkArguments({Argument::views(fields, count)}, {result})) return false;
  zhttpteinfo info{.FieldCount = zrtHttpFieldCount(fields, count, strView("TE"))};
  // Depends on the field being there, not on its content, so a TE field that lists nothing is
  // still present.
  if (info.FieldCount) info.Flags = ZHTTP_TE_PRESENT;
  bool wellFormed = walk(nextCoding, {fields, count}, "TE", [&](const zhttptecoding& item) {
    bool trailers = item.Flags & ZHTTP_TE_CODING_TRAILERS;
    info.Flags |= trailers ? ZHTTP_TE_ACCEPTS_TRAILERS : ZHTTP_TE_HAS_TRANSFER_CODINGS;
    info.TransferCodingCount += !trailers;
    ++info.CodingCount;
  });
  storeUnaligned(result, wellFormed ? info : zhttpteinfo{});
  return wellFormed || fail(ZERR_VALUE);
}

// Returns 0 for a coding that is refused, for one that isn't listed and for a failure; only the
// failures set an error. Parameters play no part in the match.
uint16 zrtHttpTeQuality(const zhttpfield* fields, size_t count, zstrview coding) {
  if (!checkArguments({Argument::views(fields, count), coding})) return 0;
  if (!isToken(asText(coding)) || isTrailers(coding)) return fail(ZERR_ARGUMENT).as(0);
  // When a coding is listed more than once its highest weight wins: 0.2 and 0.8 give 800.
  uint16 best = 0;
  bool wellFormed = walk(nextCoding, {fields, count}, "TE", [&](const zhttptecoding& item) {
    if (ascii::equalFold(asText(item.Coding), asText(coding))) best = std::max(best, item.Quality);
  });
  return wellFormed ? best : fail(ZERR_VALUE).as(0);
}

zhttpnext zrtHttpTeAcceptsTrailers(const zhttpfield* fields, size_t count) {
  zhttpteinfo info;
  if (!zrtHttpTeParse(fields, count, &info)) return ZHTTP_NEXT_ERROR;
  // The parse above has already shown the fields to be well formed, so only found or not found is
  // left to report.
  return searchResult(true, info.Flags & ZHTTP_TE_ACCEPTS_TRAILERS);
}
