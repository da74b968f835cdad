// Content-Encoding, and the negotiation of Accept-Encoding (RFC 9110 section 12.5.3).
#include "zrt/http/parameter.h"
#include "zrt/http_encoding.h"

using namespace zrt;
using namespace zrt::http;

namespace {

constexpr std::string_view kContentEncoding = "Content-Encoding";
constexpr std::string_view kLegacyGzip = "x-gzip";

// What Accept-Encoding can name, in the order of our preference.
struct Acceptable {
  std::string_view name;
  zhttpcoding coding;
  zhttpacceptencodingflag flag;
  uint16 zhttpacceptencoding::*quality;
};

// The order matters twice: an earlier entry wins a tie in zrtHttpAcceptEncodingSelect, and the
// wildcard has to stay last because kCodings takes the first three.
constexpr Acceptable kAcceptable[] = {
    {"gzip", ZHTTP_CODING_GZIP, ZHTTP_ACCEPT_ENCODING_GZIP, &zhttpacceptencoding::Gzip},
    {"deflate", ZHTTP_CODING_DEFLATE, ZHTTP_ACCEPT_ENCODING_DEFLATE, &zhttpacceptencoding::Deflate},
    {"identity", ZHTTP_CODING_IDENTITY, ZHTTP_ACCEPT_ENCODING_IDENTITY,
     &zhttpacceptencoding::Identity},
    {"*", ZHTTP_CODING_NONE, ZHTTP_ACCEPT_ENCODING_WILDCARD, &zhttpacceptencoding::Wildcard},
};
constexpr std::span kCodings = std::span(kAcceptable).first<3>();

// Searches without the wildcard row, so ZHTTP_CODING_NONE, which that row carries, gives null.
const Acceptable* findCoding(zhttpcoding coding) {
  for (const Acceptable& each : kCodings) {
    if (each.coding == coding) return &each;
  }
  return nullptr;
}

// Without the field anything goes. Otherwise an entry of its own decides, then the wildcard, then
// the default, which is 0 for a compression but the maximum for identity. So "gzip" alone leaves
// deflate at 0 and identity at the maximum, while "gzip, *;q=0" puts both at 0.
uint16 qualityOf(const zhttpacceptencoding& accept, const Acceptable& coding) {
  if (!(accept.Flags & ZHTTP_ACCEPT_ENCODING_PRESENT)) return ZHTTP_QUALITY_MAX;
  if (accept.Flags & coding.flag) return accept.*coding.quality;
  bool wildcard = accept.Flags & ZHTTP_ACCEPT_ENCODING_WILDCARD;
  if (coding.coding != ZHTTP_CODING_IDENTITY) return wildcard ? accept.Wildcard : 0;
  // A wildcard can only rule identity out; a weight above 0 does not lower it.
  return wildcard && accept.Wildcard == 0 ? 0 : ZHTTP_QUALITY_MAX;
}

// Adds one field value to what earlier ones said. A value that names none of our codings still
// marks the field as present, which turns the default for gzip and deflate from the maximum to 0.
// On a malformed value `accept` may be half changed, so callers pass a local copy and store it
// only on success.
bool merge(zhttpacceptencoding& accept, zstrview value) {
  accept.Flags |= ZHTTP_ACCEPT_ENCODING_PRESENT;
  bool wellFormed = walk(nextWeightedToken, asText(value), [&](const zhttpweightedtoken& item) {
    for (const Acceptable& each : kAcceptable) {
      if (!ascii::equalFold(asText(item.Token), each.name)) continue;
      // A name that comes twice keeps its higher quality. The flag is what tells a coding named
      // with q=0 from one not named.
      uint16 before = accept.Flags & each.flag ? accept.*each.quality : 0;
      accept.*each.quality = std::max(before, item.Quality);
      accept.Flags |= each.flag;
    }
  });
  return wellFormed || fail(ZERR_VALUE);
}

// An unknown name is no syntax error: it becomes an item with ZHTTP_CODING_NONE, and the caller
// decides what to do with it.
bool readCoding(Scanner& scanner, zhttpcontentencodingitem& item) {
  if (!readToken(scanner, item.Token)) return false;
  item.Coding = zrtHttpCodingParse(item.Token);
  return true;
}

constexpr Step<zhttpcontentencodingitem> nextCoding =
    commaStep<zhttpcontentencodingitem, readCoding>;

// Returns how many fields there are.
size_t putJoined(ByteWriter& sink, Fields fields) {
  size_t count = 0;
  for (const zhttpfield& field : fields) {
    if (!hasName(field, kContentEncoding)) continue;
    // The count is tested before it goes up, so the first value gets no separator before it.
    if (count++) sink.put(", ");
    sink.put(field.Value);
  }
  return count;
}

// Each item raises CodingCount and then falls into one of three groups. "x-gzip, identity, br"
// gives a CodingCount of 3, a DecoderCount of 1 and an UnknownCount of 1, with the legacy,
// identity and unknown flags set.
void addToPlan(zhttpcontentencodingplan& plan, const zhttpcontentencodingitem& item) {
  ++plan.CodingCount;
  if (item.Coding == ZHTTP_CODING_IDENTITY) {
    plan.Flags |= ZHTTP_CONTENT_ENCODING_IDENTITY;
  } else if (item.Coding == ZHTTP_CODING_NONE) {
    plan.Flags |= ZHTTP_CONTENT_ENCODING_UNKNOWN;
    ++plan.UnknownCount;
  } else {
    if (ascii::equalFold(asText(item.Token), kLegacyGzip)) {
      plan.Flags |= ZHTTP_CONTENT_ENCODING_LEGACY;
    }
    ++plan.DecoderCount;
  }
}

}  // namespace

zstrview zrtHttpCodingName(zhttpcoding coding) {
  const Acceptable* known = findCoding(coding);
  return known ? strView(known->name) : zstrview{};
}

// "x-gzip" is an alias that reads as gzip but is never given back by zrtHttpCodingName. "*" is no
// coding here and gives ZHTTP_CODING_NONE.
zhttpcoding zrtHttpCodingParse(zstrview token) {
  if (!checkArguments({token})) return ZHTTP_CODING_NONE;
  for (const Acceptable& each : kCodings) {
    if (ascii::equalFold(asText(token), each.name)) return each.coding;
  }
  return ascii::equalFold(asText(token), kLegacyGzip) ? ZHTTP_CODING_GZIP : ZHTTP_CODING_NONE;
}

void zrtHttpContentEncodingCursorInit(zhttpcontentencodingcursor* cursor) { initRecord(cursor); }

zhttpnext zrtHttpContentEncodingNext(const zhttpfield* fields, size_t count,
                                     zhttpcontentencodingcursor* position,
                                     zhttpcontentencodingitem* item) {
  return iterate({Argument::views(fields, count)}, position, item, [&](auto& cursor) {
    return advance(nextCoding, {fields, count}, kContentEncoding, cursor, item);
  });
}

bool zrtHttpContentEncodingPlan(const zhttpfield* fields, size_t count,
                                zhttpcontentencodingplan* result) {
  if (!checkArguments({Argument::views(fields, count)}, {result})) return false;
  // Written only to be measured: zrtHttpContentEncodingWrite joins the values with the same
  // function, so JoinedSize is the size it needs.
  ByteWriter joined;
  zhttpcontentencodingplan plan{.FieldCount = putJoined(joined, {fields, count})};
  plan.JoinedSize = joined.size();
  if (plan.FieldCount) plan.Flags = ZHTTP_CONTENT_ENCODING_PRESENT;
  bool wellFormed = walk(nextCoding, {fields, count}, kContentEncoding,
                         [&](const auto& item) { addToPlan(plan, item); });
  // A malformed list leaves an empty plan, not the counts gathered up to the fault.
  storeUnaligned(result, wellFormed ? plan : zhttpcontentencodingplan{});
  return wellFormed || fail(ZERR_VALUE);
}

bool zrtHttpContentEncodingWrite(const zhttpfield* fields, size_t count, void* output,
                                 size_t capacity, size_t* size) {
  return writeText({Argument::views(fields, count)}, output, capacity, size, [&](ByteWriter& sink) {
    putJoined(sink, {fields, count});
    // Checks the syntax alone, so codings that we can't decode are written too.
    return walk(nextToken, {fields, count}, kContentEncoding, ignoreItem);
  });
}

void zrtHttpAcceptEncodingInit(zhttpacceptencoding* accept) { initRecord(accept); }

bool zrtHttpAcceptEncodingValid(const zhttpacceptencoding* record) {
  if (!Argument(record).valid()) return false;
  // The names bind by position, so they have to follow the order of the members in the record.
  auto [gzip, deflate, identity, wildcard, flags] = loadUnaligned(record);
  return flags <= 0x1F && std::max({gzip, deflate, identity, wildcard}) <= ZHTTP_QUALITY_MAX;
}

// Merges one more value into a record that the caller keeps between calls. A failure leaves that
// record as it was.
bool zrtHttpAcceptEncodingAdd(zhttpacceptencoding* record, zstrview value) {
  if (!checkArguments({value}, {record})) return false;
  if (!zrtHttpAcceptEncodingValid(record)) return fail(ZERR_ARGUMENT);
  zhttpacceptencoding accept = loadUnaligned(record);
  if (!merge(accept, value)) return false;
  storeUnaligned(record, accept);
  return true;
}

bool zrtHttpAcceptEncodingParse(const zhttpfield* fields, size_t count,
                                zhttpacceptencoding* result) {
  if (!checkArguments({Argument::views(fields, count)}, {result})) return false;
  // Cleared before anything is read, so a malformed field leaves an empty record. An empty record
  // has no presence flag and thus accepts each coding.
  storeUnaligned(result, {});
  zhttpacceptencoding accept{};
  for (const zhttpfield& field : Fields(fields, count)) {
    if (hasName(field, "Accept-Encoding") && !merge(accept, field.Value)) return false;
  }
  storeUnaligned(result, accept);
  return true;
}

// 0 means either that the coding is refused or that an argument is bad; only the second sets an
// error.
uint16 zrtHttpAcceptEncodingQuality(const zhttpacceptencoding* accept, zhttpcoding coding) {
  const Acceptable* known = findCoding(coding);
  if (!known || !zrtHttpAcceptEncodingValid(accept)) return fail(ZERR_ARGUMENT).as(0);
  return qualityOf(loadUnaligned(accept), *known);
}

// Picks the available coding of the highest quality. `preferred` only breaks ties: if gzip and
// deflate are equal and deflate is preferred, gzip is chosen first and deflate then replaces it.
// ZHTTP_CODING_NONE without an error means that nothing available is acceptable.
zhttpcoding zrtHttpAcceptEncodingSelect(const zhttpacceptencoding* accept, uint32 available,
                                        zhttpcoding preferred) {
  if (available > 7 || (preferred != ZHTTP_CODING_NONE && !findCoding(preferred)) ||
      !zrtHttpAcceptEncodingValid(accept)) {
    return fail(ZERR_ARGUMENT).as(ZHTTP_CODING_NONE);
  }
  zhttpcoding choice = ZHTTP_CODING_NONE;
  uint16 best = 0;
  for (const Acceptable& each : kCodings) {
    // The coding values double as bits of `available`.
    uint16 quality = available & each.coding ? qualityOf(loadUnaligned(accept), each) : 0;
    // Since `best` starts at 0 and has to be exceeded first, a coding of quality 0 is never
    // chosen, even if preferred.
    if (quality > best || (quality == best && best > 0 && each.coding == preferred)) {
      choice = each.coding;
      best = quality;
    }
  }
  return choice;
}
