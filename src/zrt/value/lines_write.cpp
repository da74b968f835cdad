// Writing JSONL and ZSONL.
#include "zrt/text/text.h"
#include "zrt/value/lines.h"
#include "zrt/value/shell.h"

namespace zrt::value {
namespace {

template <class Config>
Config defaultWriteConfig() {
  Config config{.MaxOutputBytes = kDefaultBytes, .MaxRecords = kDefaultCount};
  if constexpr (kIsZsonl<Config>) {
    zrtZsonWriteConfigInit(&config.Record);
  } else {
    zrtJsonWriteConfigInit(&config.Record);
  }
  return config;
}

template <class Config>
bool checkLinesWriteConfig(const Config* config) {
  const LinesFormat& format = kFormatOf<Config>;
  const Call call{format.errors, format.config, "write"};
  if (!config) return fail(ZERR_ARGUMENT);
  // Pretty printing is refused for both formats, as it could spread one record over several lines.
  // A limit of zero is invalid, not unlimited.
  if (config->Record.Flags & ZJSON_WRITE_PRETTY || !config->MaxOutputBytes || !config->MaxRecords ||
      !reservedAreZero(config->Reserved)) {
    return call.refuse(format.say("invalid %s write configuration"));
  }
  return checkConfig(&config->Record) ||
         call.wrap("invalid record write configuration", ZERR_ARGUMENT);
}

// Stands before the caller's sink and holds all records together to the limit.
struct LineSink {
  // The callback given to the record writers, with the LineSink as its data. It notes whether the
  // sink or the limit failed, so that writeLines doesn't wrap that error again as a record's
  // failure.
  static bool pass(zbytesview piece, ptr data) {
    auto& self = *static_cast<LineSink*>(data);
    return !(self.failed = !self.put(piece));
  }

  bool put(zbytesview piece) {
    // Compared before the subtraction, so room can't wrap below zero. A piece that fills the room
    // exactly still passes.
    if (piece.Size > room) {
      return format.errors.fail(ZERR_RANGE, format.limit, "write",
                                "output exceeds total byte limit");
    }
    room -= piece.Size;
    FreshError error;
    if (!sink(piece, data)) {
      // An error kind raised by the callback is kept, so ZERR_CLOSED is still ZERR_CLOSED to the
      // caller.
      return format.errors.wrap(format.output, "write", "output callback failed", ZERR_IO);
    }
    // The callback's return value decides, so an error that it left behind despite its success is
    // dropped.
    zrtClearError();
    return true;
  }

  const LinesFormat& format;
  // Bytes that may still be written, newlines included.
  size_t room;
  zjsonwriteproc sink;
  ptr data;
  // Set by pass alone. A failure of put that writeLines calls itself is returned at once.
  bool failed = false;
};

// The two overloads choose the record writer by the configuration's type, so that writeLines is
// written only once.
bool writeRecord(const zvalue* record, const zjsonwriteconfig& config, LineSink& sink) {
  return zrtJsonWrite(record, &config, LineSink::pass, &sink);
}
bool writeRecord(const zvalue* record, const zzsonwriteconfig& config, LineSink& sink) {
  return zrtZsonWrite(record, &config, LineSink::pass, &sink);
}

// Checks everything it can before the first byte goes out. A later failure doesn't take back what
// the sink has already received.
template <class Config>
bool writeLines(const zvalue* records, const Config* config, zjsonwriteproc sink, ptr data) {
  const LinesFormat& format = kFormatOf<Config>;
  if (!checkLinesWriteConfig(config)) return false;
  if (!records || !sink) return fail(ZERR_ARGUMENT);
  if (!isUsable(records) || records->kind != ZVALUE_ARRAY) {
    return format.errors.fail(ZERR_TYPE, format.type, "write", "record sequence must be an Array");
  }
  // The count is known up front, so too many records fail with nothing written.
  if (zrtValueCount(records) > config->MaxRecords) {
    return format.errors.fail(ZERR_RANGE, format.limit, "write",
                              "record count exceeds configured limit");
  }
  zvalueiter iterator{};
  if (!zrtValueIterBegin(records, &iterator)) return false;
  // Registered only after the iterator has begun, and run on every return from here on. The error
  // is isolated because ending the iterator must not disturb the one being returned.
  Defer end([&] {
    IsolateError isolated;
    zrtValueIterEnd(&iterator);
  });
  LineSink out{format, config->MaxOutputBytes, sink, data};
  zvalue* record;
  zvalueiterresult next;
  while ((next = zrtValueIterAdvance(&iterator, nullptr, &record)) == ZVALUE_ITER_ITEM) {
    if (!writeRecord(record, config->Record, out)) {
      // If the sink failed, its error is already complete and only false is returned. Otherwise
      // the record itself could not be written, and its error decides between the limit and the
      // record code.
      return !out.failed && format.errors.wrap(codeOfRecordFailure(format), "write",
                                               "record could not be encoded", ZERR_STATE);
    }
    // The newline goes through the same limit as the records, so a record of 2 bytes needs room
    // for 3. It follows the last record too.
    if (!out.put(bytesView("\n"))) return false;
  }
  // The loop also stops when the iteration fails, which must not pass for a complete output.
  return next == ZVALUE_ITER_END;
}

// Collects the output in memory and hands it to the caller, who owns it. An empty array gives an
// empty text of size 0, not null.
char* stringifyLines(const zvalue* records, const auto* config, size_t* size) {
  text::StringBuilder text;
  auto append = [](zbytesview piece, ptr text) {
    return static_cast<text::StringBuilder*>(text)->append(asText(piece));
  };
  if (!writeLines(records, config, append, &text)) return nullptr;
  // Taken before release gives the buffer away. The caller's size is written only on success.
  const size_t length = text.size();
  char* result = text.release();
  if (result && size) *size = length;
  return result;
}

}  // namespace
}  // namespace zrt::value

using namespace zrt;
using namespace zrt::value;

void zrtJsonlWriteConfigInit(zjsonlwriteconfig* config) {
  if (!config) return zrtSetErrorKind(ZERR_ARGUMENT);
  *config = defaultWriteConfig<zjsonlwriteconfig>();
}

bool zrtJsonlWrite(const zvalue* records, const zjsonlwriteconfig* config, zjsonwriteproc sink,
                   ptr data) {
  return writeLines(records, config, sink, data);
}

str zrtJsonlStringify(const zvalue* records, size_t* size) {
  const auto config = defaultWriteConfig<zjsonlwriteconfig>();
  return stringifyLines(records, &config, size);
}

bool zrtJsonlWriteFile(cstr path, const zvalue* records, const zjsonlwriteconfig* config) {
  // The configuration isn't checked here but in writeLines, when the lambda runs. Its output limit
  // therefore holds for the file as well.
  return writeFile(kJsonl, path,
                   [=](size_t* size) { return stringifyLines(records, config, size); });
}

bool zrtJsonlStringifyFile(cstr path, const zvalue* records) {
  const auto config = defaultWriteConfig<zjsonlwriteconfig>();
  return zrtJsonlWriteFile(path, records, &config);
}

void zrtZsonlWriteConfigInit(zzsonlwriteconfig* config) {
  if (!config) return zrtSetErrorKind(ZERR_ARGUMENT);
  *config = defaultWriteConfig<zzsonlwriteconfig>();
}

// Both formats share writeLines, so the two callback types have to stay compatible.
bool zrtZsonlWrite(const zvalue* records, const zzsonlwriteconfig* config, zzsonwriteproc sink,
                   ptr data) {
  return writeLines(records, config, sink, data);
}

str zrtZsonlStringify(const zvalue* records, size_t* size) {
  const auto config = defaultWriteConfig<zzsonlwriteconfig>();
  return stringifyLines(records, &config, size);
}

bool zrtZsonlWriteFile(cstr path, const zvalue* records, const zzsonlwriteconfig* config) {
  return writeFile(kZsonl, path,
                   [=](size_t* size) { return stringifyLines(records, config, size); });
}

bool zrtZsonlStringifyFile(cstr path, const zvalue* records) {
  const auto config = defaultWriteConfig<zzsonlwriteconfig>();
  return zrtZsonlWriteFile(path, records, &config);
}
