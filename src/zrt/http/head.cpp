// The HTTP/1 head parser.
//
// It makes one pass, line by line. A fault in the line structure (a bad line end, a limit) ends the
// pass at once. A fault in what a line says is kept until the head is complete, so the answer is
// the same wherever the input was cut.
#include "zrt/http/fault.h"
#include "zrt/http/field.h"
#include "zrt/http/semantics.h"

namespace zrt::http {
namespace {

constexpr zhttp1limits kDefaultLimits{65536, 8192, 8192, 100};

// Anything but the two exact spellings is refused; `version` then still reads as 1.0 and must not
// be used.
bool readVersion(std::string_view text, zhttpversion& version) {
  version = text == "HTTP/1.1" ? ZHTTP_VERSION_1_1 : ZHTTP_VERSION_1_0;
  return version == ZHTTP_VERSION_1_1 || text == "HTTP/1.0";
}

// Cuts the line at its first two spaces. For "GET / HTTP/1.1" `target` is 4 and `version` is 6,
// which gives a method of 3 bytes and a target of 1. A second space in a row makes the target
// empty, and a third space later on lands in the version; both are refused.
Fault readRequestLine(std::string_view line, zhttp1head& head) {
  // If there is no space, find returns npos and adding 1 wraps it to 0, which then stands for "not
  // found".
  size_t target = line.find(' ') + 1;
  size_t version = target ? line.find(' ', target) + 1 : 0;
  if (!version) {
    return malformed(ZHTTP1_ERROR_START_LINE, "HTTP/1 request line is incomplete", 0, 1);
  }
  head.Method = {line.data(), target - 1};
  head.Target = {line.data() + target, version - 1 - target};
  head.MethodCode = classifyMethod(asText(head.Method));
  if (head.MethodCode == ZHTTP_METHOD_INVALID) {
    return malformed(ZHTTP1_ERROR_METHOD, "HTTP/1 request method is invalid", 0, 1);
  }
  if (!isTarget(asText(head.Target))) {
    return malformed(ZHTTP1_ERROR_TARGET, "HTTP/1 request target is invalid", target, 1);
  }
  if (!readVersion(line.substr(version), head.Version)) {
    return malformed(ZHTTP1_ERROR_VERSION, "HTTP/1 request version is unsupported", version, 1);
  }
  return {};
}

Fault readStatusLine(std::string_view line, zhttp1head& head) {
  // 13 is the length of "HTTP/1.1 200 ": the reason may be empty, but the space before it may not
  // be missing. The check also makes the fixed indexes below valid.
  if (line.size() < 13 || line[8] != ' ') {
    return malformed(ZHTTP1_ERROR_START_LINE, "HTTP/1 response line is incomplete", 0, 1);
  }
  if (!readVersion(line.substr(0, 8), head.Version)) {
    return malformed(ZHTTP1_ERROR_VERSION, "HTTP/1 response version is unsupported", 0, 1);
  }
  // With no leading zero, the status lies between 100 and 999.
  if (line[9] == '0' || !std::all_of(&line[9], &line[12], ascii::isDigit)) {
    return malformed(ZHTTP1_ERROR_STATUS, "HTTP/1 response status is invalid", 9, 1);
  }
  if (line[12] != ' ') {
    return malformed(ZHTTP1_ERROR_STATUS, "HTTP/1 response status is not followed by SP", 12, 1);
  }
  head.Status = (line[9] - '0') * 100 + (line[10] - '0') * 10 + (line[11] - '0');
  head.Reason = strView(line.substr(13));
  if (!isFieldValue(asText(head.Reason))) {
    return malformed(ZHTTP1_ERROR_REASON, "HTTP/1 response reason contains a control byte", 13, 1);
  }
  return {};
}

// Stricter than other lists, since it frames the message: no empty element, no bare parameter.
zhttpnext nextTransferCoding(Scanner& scanner, zhttp1transfercoding& coding) {
  scanner.skipOws();
  if (scanner.atEnd()) return ZHTTP_NEXT_END;
  if (!readToken(scanner, coding.Name)) return ZHTTP_NEXT_ERROR;
  if (scanner.takeSeparator(';')) {
    size_t start = scanner.offset();
    do {
      scanner.skipOws();
      if (scanner.token().empty() || !scanner.takeSeparator('=')) return ZHTTP_NEXT_ERROR;
      scanner.skipOws();
      if (scanner.tokenOrQuoted().empty()) return ZHTTP_NEXT_ERROR;
    } while (scanner.takeSeparator(';'));
    // Starts after the first ';' and is not trimmed: "gzip; q=1" gives " q=1".
    coding.Parameters = strView(scanner.since(start));
  }
  // After a comma something has to follow, so "chunked," is refused here. In "a,,b" the first item
  // still passes and the next call fails at the second comma.
  bool whole = scanner.atEnd() || (scanner.take(',') && !trimOws(scanner.rest()).empty());
  return whole ? ZHTTP_NEXT_ITEM : ZHTTP_NEXT_ERROR;
}

constexpr std::string_view kContentLength = "Content-Length",
                           kTransferEncoding = "Transfer-Encoding", kConnection = "Connection",
                           kUpgrade = "Upgrade";

// What the fields that frame a message and steer its connection have said so far.
class ControlFields {
 public:
  // A cheap filter, so that most fields skip the name comparisons. It looks at the length alone
  // (14, 17, 10 or 7), and read then compares the names, so a false match does no harm. The bound
  // of 32 keeps the shift defined. A new control field needs its length added here.
  static bool mayBeOne(const zhttpfield& field) {
    constexpr uint32 kNameLengths = 1 << kContentLength.size() | 1 << kTransferEncoding.size() |
                                    1 << kConnection.size() | 1 << kUpgrade.size();
    return field.Name.Size < 32 && (kNameLengths >> field.Name.Size & 1);
  }

  // The fault has no position yet.
  Fault read(const zhttpfield& field) {
    std::string_view value = asText(field.Value);
    if (hasName(field, kContentLength)) return readContentLength(value);
    if (hasName(field, kTransferEncoding) && !readTransferEncoding(value)) {
      return malformed(ZHTTP1_ERROR_TRANSFER_ENCODING, "HTTP/1 Transfer-Encoding is invalid");
    }
    if (hasName(field, kConnection) && !readConnection(value)) {
      return malformed(ZHTTP1_ERROR_CONNECTION, "HTTP/1 Connection field is invalid");
    }
    if (hasName(field, kUpgrade) && !walk(nextUpgrade, value, [&](auto) { protocol_ = true; })) {
      return malformed(ZHTTP1_ERROR_UPGRADE, "HTTP/1 Upgrade field is invalid");
    }
    return {};
  }

  // Runs after the last field, because the version and the number of chunked codings can only be
  // judged together then.
  Fault finish(zhttp1head& head) const {
    bool modern = head.Version == ZHTTP_VERSION_1_1;
    if ((flags_ & ZHTTP1_TRANSFER_ENCODING) && (!modern || chunkedCount_ > 1)) {
      return {ZHTTP1_ERROR_UNSUPPORTED_TRANSFER_ENCODING, ZERR_UNSUPPORTED,
              "HTTP/1 transfer coding is not supported"};
    }
    head.ContentLength = contentLength_;
    head.Flags = flags_;
    // HTTP/1.1 stays open unless told to close, HTTP/1.0 closes unless told to stay open, and
    // "close" wins over "keep-alive" wherever the two stand.
    if (!(flags_ & ZHTTP1_CONNECTION_CLOSE) && (modern || keepAlive_)) {
      head.Flags |= ZHTTP1_KEEP_ALIVE;
    }
    // It takes both the "upgrade" option in Connection and a protocol in Upgrade; one without the
    // other is ignored.
    if (upgrade_ && protocol_) head.Flags |= ZHTTP1_UPGRADE;
    return {};
  }

 private:
  // A length may be repeated but not changed: 5 and then 5 is fine, 5 and then 6 is a conflict.
  // The parse overwrites contentLength_, so the earlier value is saved first, and the flag tells
  // whether there was one.
  Fault readContentLength(std::string_view value) {
    uint64 before = contentLength_;
    Length result = parseContentLength(value, contentLength_);
    if (result == Length::kMalformed) {
      return malformed(ZHTTP1_ERROR_CONTENT_LENGTH, "HTTP/1 Content-Length is invalid");
    }
    if (result == Length::kConflicting ||
        ((flags_ & ZHTTP1_CONTENT_LENGTH) && before != contentLength_)) {
      return malformed(ZHTTP1_ERROR_CONFLICTING_CONTENT_LENGTH,
                       "HTTP/1 Content-Length values conflict");
    }
    flags_ |= ZHTTP1_CONTENT_LENGTH;
    return {};
  }

  bool readTransferEncoding(std::string_view value) {
    // An empty value holds no coding for the walk to object to, so it has to be refused here.
    bool valid = !value.empty();
    auto add = [&](const zhttp1transfercoding& coding) {
      bool chunked = ascii::equalFold(asText(coding.Name), "chunked");
      valid &= !chunked || coding.Parameters.Size == 0;
      chunkedCount_ += chunked;
      // Cleared for each coding, so the flag survives only if chunked comes last, counted over
      // repeated fields as well. "gzip, chunked" ends with it set, "chunked, gzip" without.
      flags_ &= ~ZHTTP1_CHUNKED;
      flags_ |= ZHTTP1_TRANSFER_ENCODING | (chunked ? ZHTTP1_CHUNKED : ZHTTP1_TRANSFER_OTHER);
    };
    return walk(nextTransferCoding, value, add) && valid;
  }

  // Options add up over repeated Connection fields. Unknown ones are ignored.
  bool readConnection(std::string_view value) {
    return walk(nextToken, value, [&](zstrview option) {
      if (ascii::equalFold(asText(option), "close")) flags_ |= ZHTTP1_CONNECTION_CLOSE;
      keepAlive_ |= ascii::equalFold(asText(option), "keep-alive");
      upgrade_ |= ascii::equalFold(asText(option), "upgrade");
    });
  }

  uint32 flags_ = 0;
  uint64 contentLength_ = 0;
  size_t chunkedCount_ = 0;
  bool keepAlive_ = false, upgrade_ = false, protocol_ = false;
};

// Serves one call and keeps nothing for the next: after ZHTTP1_MORE the caller passes the whole
// input again, from its first byte. The views it puts into the head point into that input.
class HeadParser {
 public:
  HeadParser(std::string_view input, const zhttp1limits& limits)
      : begin_(input.data()),
        end_(begin_ + input.size()),
        stop_(begin_ + std::min(input.size(), limits.MaxHead)),
        next_(begin_),
        limits_(limits) {}

  const Fault& fault() const { return fault_; }

  zhttp1status parse(zhttp1head& head) {
    Line line;
    if (!nextLine(line, limits_.MaxStartLine)) return stopped();
    std::string_view text(line.begin, line.size());
    // Not returned at once: the remaining lines still have to be walked to learn whether the head
    // is complete.
    Fault said =
        head.Kind == ZHTTP_REQUEST ? readRequestLine(text, head) : readStatusLine(text, head);
    const char* firstField = next_;
    for (;;) {
      if (!nextLine(line, limits_.MaxFieldLine)) return stopped();
      if (line.size() == 0) break;
      // The first fault is the one kept. Later lines are checked for their structure only.
      if (!said) readField(line, said);
    }
    head.Bytes = next_ - begin_;
    // nextLine lets a LF lie just behind the limit, so the size is checked again: with a MaxHead
    // of 100, a last CR as byte 100 makes a head of 101 bytes. Then comes what a line said, and
    // last what the control fields say together.
    fault_ = head.Bytes > limits_.MaxHead ? kTooLarge : said ? said : control_.finish(head);
    if (fault_) return ZHTTP1_ERROR;

    head.FieldCount = count_;
    // FieldCount already holds the number needed and the caller's array is untouched, so the
    // caller can retry with a larger one.
    if (count_ > head.FieldCapacity) return ZHTTP1_FIELDS;
    if (count_ <= std::size(staged_)) {
      std::copy_n(staged_, count_, head.Fields);
    } else {
      // With more than 32 fields the staging array has wrapped around and lost the first ones.
      splitFields(firstField, end_, head.Fields, count_);
    }
    return ZHTTP1_READY;
  }

 private:
  static constexpr Fault kTooLarge =
      overLimit(ZHTTP1_ERROR_HEAD_TOO_LARGE, "HTTP/1 Header exceeds its limit");

  zhttp1status stopped() const { return fault_ ? ZHTTP1_ERROR : ZHTTP1_MORE; }

  // False when the input ends inside the line, or with a fault.
  bool nextLine(Line& line, size_t maxLength) {
    ++lineNumber_;
    // next_ can be one past stop_ after a LF beyond the limit; without the max the range would run
    // backwards.
    line = findLine(next_, std::max(next_, stop_));
    if (line.size() <= maxLength && line.end < stop_ && end_ - line.end >= 2 &&
        std::memcmp(line.end, "\r\n", 2) == 0) {
      next_ = line.end + 2;
      return true;
    }
    fault_ = lineFault(line, maxLength);
    return false;
  }

  // Tells a broken line from one that is merely unfinished; the empty fault means that more input
  // is needed.
  Fault lineFault(Line line, size_t maxLength) const {
    // Comes first, so a line that is too long is refused before its end has arrived.
    if (line.size() > maxLength) {
      return lineNumber_ == 1 ? overLimit(ZHTTP1_ERROR_START_LINE_TOO_LARGE,
                                          "HTTP/1 start line exceeds its limit", 0, 1)
                              : overLimit(ZHTTP1_ERROR_FIELD_LINE_TOO_LARGE,
                                          "HTTP/1 field line exceeds its limit",
                                          line.begin - begin_, lineNumber_);
    }
    // Without a line end so far, input that fills the limit exactly asks for more, and one further
    // byte makes the head too large.
    if (line.end >= stop_) return stop_ < end_ ? kTooLarge : Fault{};
    // The LF may still be on its way.
    if (*line.end == '\r' && line.end + 1 == end_) return {};
    cstr message = *line.end == '\n' ? "HTTP/1 line contains a bare LF"
                                     : "HTTP/1 carriage return is not followed by LF";
    return malformed(ZHTTP1_ERROR_LINE_END, message, line.end - begin_, lineNumber_);
  }

  // Checks the line, stages its field and passes it to the control fields if its name may be one
  // of theirs. `blame` adds the position, which the faults made here and in ControlFields lack.
  void readField(const Line& line, Fault& fault) {
    auto blame = [&](Fault found, const char* where) {
      fault = {found.code, found.kind, found.message, uint64(where - begin_), lineNumber_};
    };
    zhttpfield field;
    if (!splitField(line, end_, field)) {
      blame(malformed(ZHTTP1_ERROR_FIELD_NAME, "HTTP/1 field name, colon or obs-fold is invalid"),
            line.begin);
    } else if (line.hasControl) {
      // splitField has succeeded by now, so the value's position is known.
      blame(malformed(ZHTTP1_ERROR_FIELD_VALUE, "HTTP/1 field value contains a control byte"),
            field.Value.Data);
    } else if (count_ == limits_.MaxFields) {
      blame(overLimit(ZHTTP1_ERROR_TOO_MANY_FIELDS, "HTTP/1 field count exceeds its limit"),
            line.begin);
    } else {
      // The modulo keeps the index in bounds for longer heads, whose staged fields parse doesn't
      // use.
      staged_[count_++ % std::size(staged_)] = field;
      if (!ControlFields::mayBeOne(field)) return;
      if (Fault found = control_.read(field)) blame(found, field.Value.Data);
    }
  }

  const char* const begin_;
  const char* const end_;
  const char* const stop_;  // No byte from here on is examined, but for the LF after a CR.
  const char* next_;
  const zhttp1limits& limits_;
  size_t lineNumber_ = 0;
  Fault fault_;
  ControlFields control_;
  size_t count_ = 0;
  // The caller's array is written only for a good head. A longer head is split a second time.
  zhttpfield staged_[32];
};

zhttp1status parseHead(zhttpkind kind, zbytesview input, zhttp1head* head,
                       const zhttp1limits* given, zhttp1errorinfo* info) {
  auto fail = [&](const Fault& fault) {
    cstr operation = kind == ZHTTP_REQUEST ? "parse-http1-request" : "parse-http1-response";
    return report(fault, operation, info).as(ZHTTP1_ERROR);
  };
  constexpr Fault kBadStorage = refuse("HTTP/1 input, Head or field storage is invalid");
  if (info) *info = {};
  if (!head) return fail(kBadStorage);
  bool limitsReadable = !given || Argument(given).valid();
  // Unreadable limits fall back to the defaults just to get past this line; they are refused
  // below, once the head has been reset.
  const zhttp1limits limits = given && limitsReadable ? loadUnaligned(given) : kDefaultLimits;
  // Only the caller's array and its capacity survive; what an earlier parse left in the head is
  // dropped.
  const zhttp1head empty{.Fields = head->Fields, .FieldCapacity = head->FieldCapacity};
  *head = empty;
  if (!isValid(input) || (!head->Fields && head->FieldCapacity)) return fail(kBadStorage);
  if (!limitsReadable) return fail(refuse("HTTP/1 limits storage is invalid"));
  // A MaxFields of 0 is allowed and refuses any head that has a field.
  if (limits.MaxHead < 4 || !limits.MaxStartLine || !limits.MaxFieldLine) {
    return fail(refuse("HTTP/1 limits are invalid"));
  }

  HeadParser parser(asText(input), limits);
  head->Kind = kind;
  zhttp1status status = parser.parse(*head);
  // The parser fills the head as it goes, so a half-read one is wiped. ZHTTP1_FIELDS keeps its
  // contents, as the caller needs the count.
  if (status == ZHTTP1_ERROR || status == ZHTTP1_MORE) *head = empty;
  return status == ZHTTP1_ERROR ? fail(parser.fault()) : status;
}

}  // namespace
}  // namespace zrt::http

using namespace zrt;
using namespace zrt::http;

void zrtHttp1LimitsInit(zhttp1limits* limits) {
  if (checkArguments({}, {limits})) storeUnaligned(limits, kDefaultLimits);
}

void zrtHttp1HeadInit(zhttp1head* head, zhttpfield* fields, size_t capacity) {
  if (!head || (!fields && capacity)) return zrtSetErrorKind(ZERR_ARGUMENT);
  *head = {.Fields = fields, .FieldCapacity = capacity};
}

zhttp1status zrtHttp1RequestParse(zbytesview input, zhttp1head* head, const zhttp1limits* limits,
                                  zhttp1errorinfo* info) {
  return parseHead(ZHTTP_REQUEST, input, head, limits, info);
}

zhttp1status zrtHttp1ResponseParse(zbytesview input, zhttp1head* head, const zhttp1limits* limits,
                                   zhttp1errorinfo* info) {
  return parseHead(ZHTTP_RESPONSE, input, head, limits, info);
}

const zhttpfield* zrtHttp1Field(const zhttp1head* head, zstrview name) {
  if (!head || !isValid(name)) return fail(ZERR_ARGUMENT);
  // This is the state after ZHTTP1_FIELDS: the count exceeds the array, which was never filled.
  if (head->FieldCount > head->FieldCapacity) return fail(ZERR_STATE);
  return zrtHttpFieldGet(head->Fields, head->FieldCount, name);
}

bool zrtHttp1TargetValid(zstrview target) { return isValid(target) && isTarget(asText(target)); }

zhttpnext zrtHttp1TransferCodingNext(zstrview value, size_t* offset, zhttp1transfercoding* coding) {
  return nextAtOffset(nextTransferCoding, value, offset, coding);
}
