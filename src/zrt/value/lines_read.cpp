// Reading JSONL and ZSONL.
#include "zrt/value/lines.h"
#include "zrt/value/text_read.h"
#include "zrt/value/tree_builder.h"

namespace zrt::value {
namespace {

// A place as an error's data.
struct PlaceText {
  // The text is read back by lineErrorLocation with the same pattern, so the two must change
  // together. Four 20-digit numbers and the 29 characters around them come to 109, which fits with
  // the final zero.
  explicit PlaceText(const zjsonllocation& place) {
    std::snprintf(data, sizeof data, "offset=%zu;line=%zu;column=%zu;record=%zu", place.Offset,
                  place.Line, place.Column, place.RecordIndex);
  }
  char data[128];
};

using std::string_view;

// The parsing calls use these limits directly, without checkLinesReadConfig, so they must be
// values that it would accept.
template <class Config>
Config defaultReadConfig() {
  Config config{
      .MaxInputBytes = kDefaultBytes, .MaxRecords = kDefaultCount, .MaxTotalValues = kDefaultCount};
  if constexpr (kIsZsonl<Config>) {
    zrtZsonReadConfigInit(&config.Record);
    config.MaxTotalDecodedBytes = kDefaultBytes;
  } else {
    zrtJsonReadConfigInit(&config.Record);
  }
  return config;
}

// JSONL sets no limit on decoded bytes, so decodedBytesLeft keeps its default. That default has to
// be nonzero, as checkLinesReadConfig refuses a zero for both formats.
RecordStream streamOf(const zjsonlreadconfig& config) { return {config.MaxTotalValues}; }
RecordStream streamOf(const zzsonlreadconfig& config) {
  return {config.MaxTotalValues, config.MaxTotalDecodedBytes};
}

template <class Config>
bool checkLinesReadConfig(const Config* config) {
  const LinesFormat& format = kFormatOf<Config>;
  const Call call{format.errors, format.config, "read"};
  if (!config) return fail(ZERR_ARGUMENT);
  // A limit of zero is refused rather than read as "no limit", and so are unknown flag bits and
  // nonzero reserved fields.
  if (config->Flags & ~ZJSONL_READ_REJECT_EMPTY_LINES || !config->MaxInputBytes ||
      !config->MaxRecords || !streamOf(*config).valuesLeft || !streamOf(*config).decodedBytesLeft ||
      !reservedAreZero(config->Reserved)) {
    return call.refuse(format.say("invalid %s read configuration"));
  }
  return checkConfig(&config->Record) ||
         call.wrap("invalid record read configuration", ZERR_ARGUMENT);
}

// Removes a line from the text, and returns it without its ending.
string_view takeLine(string_view& text) {
  const size_t end = text.find('\n');
  // The last line may lack a newline. The text becomes empty, which ends the loop in read, and a
  // final '\r' stays in the line, where it counts as blank space.
  if (end == text.npos) return std::exchange(text, text.substr(text.size()));
  // For "1\r\n" the newline is at 2 and follows a '\r', so the line is the first 2 - 1 = 1 byte.
  // The test of end keeps a newline at the very start from looking at the byte before the text.
  string_view line = text.substr(0, end - (end != 0 && text[end - 1] == '\r'));
  text.remove_prefix(end + 1);
  return line;
}

// Good for one call of read, since the place, the remaining limits and the result are members that
// are not set back.
template <class Config>
class LineReader {
 public:
  LineReader(const Config& config, Reading reading)
      : config_(config), reading_(reading), stream_(streamOf(config)) {}

  zvalue* read(zstrview text) {
    if (!isValid(text)) return fail(ZERR_ARGUMENT);
    if (text.Size > config_.MaxInputBytes) {
      return format_.errors.fail(ZERR_RANGE, format_.limit, "read",
                                 "input exceeds total byte limit");
    }
    // A check builds no array, but needs a result that isn't null to report success. A null here
    // also stops the loop, so a failed allocation is returned as it is.
    records_.reset(reading_ == Reading::kBuild ? zrtValueArray() : zrtValueNull());
    // The cache lives only as long as this call, and stream_ points to it, so no record may be
    // read through stream_ afterwards.
    NameCache names(text.Size);
    stream_.names = &names;
    for (string_view rest = asText(text); records_ && !rest.empty(); ++place_.Line) {
      // The offset is taken before takeLine moves the rest along. Blank lines count as lines too,
      // so the place agrees with the whole input.
      place_.Offset = rest.data() - text.Data;
      if (!readLine(takeLine(rest))) {
        IsolateError isolated;  // As in TreeBuilder::drop.
        records_.reset();
      }
    }
    return records_.release();
  }

 private:
  bool readLine(string_view line) {
    // This comes before the test for blank lines, so a blank line that is too long fails as well:
    // with a limit of 2, three spaces are refused. The line ending is already gone and doesn't
    // count.
    if (line.size() > config_.Record.MaxInputBytes) {
      return failHere(ZERR_RANGE, format_.limit, "line exceeds record byte limit");
    }
    if (line.find_first_not_of(" \t\r") == line.npos) {
      return !(config_.Flags & ZJSONL_READ_REJECT_EMPTY_LINES) ||
             failHere(ZERR_PROTOCOL, format_.syntax, "empty lines are rejected by configuration");
    }
    // Blank lines have returned by now, so they may follow the last permitted record. With a limit
    // of 1, "1\n\n2" fails only at its third line.
    if (place_.RecordIndex == config_.MaxRecords) {
      return failHere(ZERR_RANGE, format_.limit, "record count exceeds configured limit");
    }
    const bool builds = reading_ == Reading::kBuild;
    // Room is made before the record is decoded, so that a finished record can be added without a
    // step that might fail and leave it without an owner.
    if (builds && !itemsOf(records_->backing).reserve(place_.RecordIndex + 1)) {
      return wrapHere(format_.record, "record could not be added to array");
    }
    zvalue* record = readText(strView(line), config_.Record, stream_, reading_);
    if (!record) {
      // The place must be moved before wrapHere writes it into the new error, and while the
      // record's own error is still the current one.
      pointAtFault(line.size());
      return wrapHere(codeOfRecordFailure(format_), "record could not be decoded");
    }
    // A new array can't be inside the record, so the record needs no search for it.
    if (builds) itemsOf(records_->backing).pushReserved(record);
    ++place_.RecordIndex;
    return true;
  }

  // Moves the place from the start of the line to the fault within it, counted in bytes. In
  // "\n1\r\n[1,x]\n" the third line starts at offset 4 and the fault is 3 bytes in, which gives
  // offset 7 and column 4. Without a usable location the place stays at the line's start.
  void pointAtFault(size_t lineSize) {
    zjsonlocation fault;
    if (errorLocation(kIsZsonl<Config> ? kZson : kJson, zrtGetError(), &fault) &&
        fault.Offset <= lineSize) {
      place_.Offset += fault.Offset;
      place_.Column += fault.Offset;
    }
  }

  // The temporary PlaceText lives until the end of the statement, so its text is still there while
  // fail runs.
  Failed failHere(zerrkind kind, int32 code, cstr message) const {
    return fail({kind, code, 0, format_.errors.name, "read", message, PlaceText(place_).data});
  }
  Failed wrapHere(int32 code, cstr message) const {
    return wrap(
        {ZERR_INTERNAL, code, 0, format_.errors.name, "read", message, PlaceText(place_).data});
  }

  const LinesFormat& format_ = kFormatOf<Config>;
  // A copy, since the parsing calls pass a temporary.
  const Config config_;
  const Reading reading_;
  // What is left of the limits that all records share. With 3 values allowed, "[1]" uses two and
  // the array of "[2]" the third, so the 2 inside it fails.
  RecordStream stream_;
  zjsonllocation place_{.Line = 1, .Column = 1};
  Handle<zvalue, zrtValueRelease> records_;
};

// False if the error is of another domain or has no place, as when the whole input is too large.
// The caller's location is written only once all four numbers have been read.
template <class Location>
bool lineErrorLocation(const LinesFormat& format, const zerror* error, Location* location) {
  if (!location) return fail(ZERR_ARGUMENT);
  Location found;
  if (!error || string_view(zrtErrorDomain(error)) != format.errors.name ||
      std::sscanf(zrtErrorData(error), "offset=%zu;line=%zu;column=%zu;record=%zu", &found.Offset,
                  &found.Line, &found.Column, &found.RecordIndex) != 4) {
    return false;
  }
  *location = found;
  return true;
}

}  // namespace
}  // namespace zrt::value

using namespace zrt;
using namespace zrt::value;

void zrtJsonlReadConfigInit(zjsonlreadconfig* config) {
  if (!config) return zrtSetErrorKind(ZERR_ARGUMENT);
  *config = defaultReadConfig<zjsonlreadconfig>();
}

// The type of the configuration selects the reader's format. A null one is refused by the check
// before it is dereferenced.
zvalue* zrtJsonlRead(zstrview text, const zjsonlreadconfig* config) {
  return checkLinesReadConfig(config) ? LineReader(*config, Reading::kBuild).read(text) : nullptr;
}

zvalue* zrtJsonlParse(zstrview text) {
  return LineReader(defaultReadConfig<zjsonlreadconfig>(), Reading::kBuild).read(text);
}

// Nothing is built, and the pointer that read returns only tells success from failure. The reason
// for a failure stays as the current error.
bool zrtJsonlValid(zstrview text) {
  return LineReader(defaultReadConfig<zjsonlreadconfig>(), Reading::kCheck).read(text);
}

zvalue* zrtJsonlReadFile(cstr path, const zjsonlreadconfig* config) {
  return readFile(kJsonl, path, config, checkLinesReadConfig, zrtJsonlRead);
}

zvalue* zrtJsonlParseFile(cstr path) {
  const auto config = defaultReadConfig<zjsonlreadconfig>();
  return zrtJsonlReadFile(path, &config);
}

bool zrtJsonlErrorLocation(const zerror* error, zjsonllocation* location) {
  return lineErrorLocation(kJsonl, error, location);
}

void zrtZsonlReadConfigInit(zzsonlreadconfig* config) {
  if (!config) return zrtSetErrorKind(ZERR_ARGUMENT);
  *config = defaultReadConfig<zzsonlreadconfig>();
}

zvalue* zrtZsonlRead(zstrview text, const zzsonlreadconfig* config) {
  return checkLinesReadConfig(config) ? LineReader(*config, Reading::kBuild).read(text) : nullptr;
}

zvalue* zrtZsonlParse(zstrview text) {
  return LineReader(defaultReadConfig<zzsonlreadconfig>(), Reading::kBuild).read(text);
}

bool zrtZsonlValid(zstrview text) {
  return LineReader(defaultReadConfig<zzsonlreadconfig>(), Reading::kCheck).read(text);
}

zvalue* zrtZsonlReadFile(cstr path, const zzsonlreadconfig* config) {
  return readFile(kZsonl, path, config, checkLinesReadConfig, zrtZsonlRead);
}

zvalue* zrtZsonlParseFile(cstr path) {
  const auto config = defaultReadConfig<zzsonlreadconfig>();
  return zrtZsonlReadFile(path, &config);
}

bool zrtZsonlErrorLocation(const zerror* error, zzsonllocation* location) {
  return lineErrorLocation(kZsonl, error, location);
}
