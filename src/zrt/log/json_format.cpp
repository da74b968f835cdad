// A record as one JSON object. What the configuration forbids is found before the first byte, so
// only the writer can cut a record short.
#include <cmath>

#include "zrt/log/format.h"
#include "zrt/text/json_quote.h"

namespace zrt::log {
namespace {

constexpr size_t kMaxErrorDepth = 256;
// Each bit up to the newline flag, which has to remain the highest for this to hold.
constexpr uint32 kAllFlags = ZLOG_JSON_NEWLINE * 2 - 1;

// putEntry uses the field type as the index, so the order must be that of the ZLOG_FIELD_
// constants.
constexpr cstr kTypeNames[] = {"null", "bool", "int", "uint", "float", "string", "time", "error"};

constexpr Call formatCall(zlogerror code) { return {kLogErrors, code, "format-json"}; }

Failed failConfig() {
  return formatCall(ZLOG_ERROR_JSON_CONFIG).refuse("invalid log JSON configuration");
}

bool isNonFinite(const zlogfield& field) {
  return field.Type == ZLOG_FIELD_FLOAT && !std::isfinite(field.Value.Float);
}

// The error itself counts as the first level. With a depth of 1, an error without a cause passes
// and one with a cause is too deep. The walk ends after `depth` steps, however long the chain is.
bool isDeeper(const zerror* error, size_t depth) {
  while (error && depth--) error = zrtErrorCause(error);
  return error;
}

// Goes through the fields before any output, so a refusal leaves the writer uncalled.
bool checkFields(const zlogrecord& record, const zlogjsonconfig& config) {
  for (const zlogfield& field : fieldsOf(record)) {
    if (isNonFinite(field) && config.NonFinite == ZLOG_JSON_NONFINITE_REJECT) {
      return formatCall(ZLOG_ERROR_JSON_VALUE)
          .fail(ZERR_VALUE, "non-finite log field requires a JSON policy");
    }
    if (field.Type == ZLOG_FIELD_ERROR && isDeeper(field.Value.Error, config.MaxErrorDepth)) {
      return formatCall(ZLOG_ERROR_JSON_DEPTH)
          .fail(ZERR_RANGE, "log error cause exceeds configured depth");
    }
  }
  return true;
}

// Writes the members in a fixed order and keeps track of commas with a single flag. The methods
// don't check for a failed writer: Output swallows what follows a failure, and the caller asks
// ok() at the end.
class JsonLine : public Output {
 public:
  JsonLine(const zlogjsonconfig& config, zlogwriteproc write, ptr data)
      : Output(write, data), config_(config) {}

  void putRecord(const zlogrecord& record) {
    open("{");
    if (has(ZLOG_JSON_TIME)) member("time").putInteger(record.Time);
    if (has(ZLOG_JSON_LEVEL)) member("level").putString(zrtLogLevelName(record.Level));
    if (has(ZLOG_JSON_LOGGER)) member("logger").putString(asText(record.Logger));
    if (has(ZLOG_JSON_MESSAGE)) member("message").putString(asText(record.Message));
    // One of the three is enough, and putSource then leaves out the others.
    if (has(ZLOG_JSON_SOURCE) && (record.File.Size || record.Function.Size || record.Line)) {
      member("source").putSource(record);
    }
    if (has(ZLOG_JSON_THREAD) && record.ThreadId) member("thread").putInteger(record.ThreadId);
    if (has(ZLOG_JSON_FIELDS)) member("fields").putFields(record);
    close(has(ZLOG_JSON_NEWLINE) ? "}\n" : "}");
  }

 private:
  bool has(zlogjsonflag flag) const { return config_.Flags & flag; }

  void open(std::string_view bracket) {
    put(bracket);
    first_ = true;
  }
  void close(std::string_view bracket) {
    put(bracket);
    // The closed brackets were themselves a value in the outer ones, so whatever follows there
    // needs a comma. This is why one flag serves all levels, even after an empty "{}".
    first_ = false;
  }
  void separate() {
    if (!std::exchange(first_, false)) put(",");
  }
  // Returns the line itself, so that the value can be chained to its name.
  JsonLine& member(std::string_view name) {
    separate();
    // Field names come from the caller and need the same escaping as values.
    putString(name);
    put(":");
    return *this;
  }

  void putSource(const zlogrecord& record) {
    open("{");
    if (record.File.Size) member("file").putString(asText(record.File));
    if (record.Function.Size) member("function").putString(asText(record.Function));
    if (record.Line) member("line").putInteger(record.Line);
    close("}");
  }

  void putFields(const zlogrecord& record) {
    const bool array = config_.FieldStyle == ZLOG_JSON_FIELDS_ARRAY;
    open(array ? "[" : "{");
    for (const zlogfield& field : fieldsOf(record)) {
      // An array entry carries its own name and type, while in an object the name becomes the key.
      // Fields with equal names are written as they come, in either style.
      array ? putEntry(field) : member(asText(field.Name)).putValue(field);
    }
    close(array ? "]" : "}");
  }

  void putEntry(const zlogfield& field) {
    separate();
    open("{");
    member("name").putString(asText(field.Name));
    member("type").putString(kTypeNames[field.Type]);
    member("value").putValue(field);
    close("}");
  }

  void putValue(const zlogfield& field) {
    if (field.Type == ZLOG_FIELD_STRING) return putString(asText(field.Value.String));
    if (field.Type == ZLOG_FIELD_TIME) return putInteger(field.Value.Time);
    // A null error falls through to putScalar, which writes null for it.
    if (field.Type == ZLOG_FIELD_ERROR && field.Value.Error) return putError(field.Value.Error);
    if (isNonFinite(field)) return putNonFinite(field.Value.Float);
    putScalar(field);
  }

  void putNonFinite(double value) {
    // The rejecting policy can't get here, because checkFields has already refused the record.
    if (config_.NonFinite == ZLOG_JSON_NONFINITE_NULL) {
      put("null");
    } else {
      // NaN is tested first because it compares false with everything, and its sign is dropped.
      putString(std::isnan(value) ? "NaN" : value < 0 ? "-Infinity" : "Infinity");
    }
  }

  // Each cause is the last member of the error before it, so a loop can open the objects one
  // inside another and close them all at the end. An error with one cause ends in "}}".
  void putError(const zerror* error) {
    size_t depth = 0;
    for (; error; error = zrtErrorCause(error)) {
      // The outermost error already has its name from the caller, so only the causes need one.
      if (depth++) member("cause");
      open("{");
      member("kind").putInteger(int(zrtErrorKind(error)));
      member("domain").putString(zrtErrorDomain(error));
      member("code").putInteger(zrtErrorCode(error));
      // A zero code and empty texts count as absent. Kind, domain, code and message are written
      // even then.
      if (int32 code = zrtErrorSystemCode(error)) member("system_code").putInteger(code);
      if (cstr text = zrtErrorOperation(error); *text) member("operation").putString(text);
      member("message").putString(zrtErrorMessage(error));
      if (cstr text = zrtErrorData(error); *text) member("data").putString(text);
    }
    while (depth--) close("}");
  }

  void putString(std::string_view string) {
    auto sink = [this](std::string_view piece) { return put(piece); };
    // Valid text is done after this call, and a failed writer is remembered by put. Only invalid
    // UTF-8 goes on, which relies on quoteJson having passed nothing to the sink by then, or the
    // beginning would appear twice.
    if (text::quoteJson(string, config_.EscapeFlags, sink) != text::JsonQuote::kInvalid) return;
    put("\"");
    repairUtf8(string, [&](std::string_view run) {
      return text::detail::escapeJson(run, run.begin(), config_.EscapeFlags, sink);
    });
    put("\"");
  }

  const zlogjsonconfig config_;
  bool first_ = true;  // Nothing stands in the innermost brackets yet.
};

}  // namespace
}  // namespace zrt::log

using namespace zrt;
using namespace zrt::log;

// Members not named are zero, which means fields as an object, no optional escapes, and non-finite
// numbers refused.
bool zrtLogJsonConfigInit(zlogjsonconfig* config) {
  if (!config) return fail(ZERR_ARGUMENT);
  *config = {.Flags = kAllFlags, .MaxErrorDepth = ZLOG_JSON_ERROR_DEPTH_DEFAULT};
  return true;
}

bool zrtLogJsonConfigValidate(const zlogjsonconfig* config) {
  // Unknown flag bits make the number larger than kAllFlags, and the casts make negative choices
  // too large. A null configuration is refused with the same error.
  bool valid = config && config->Flags <= kAllFlags &&
               !(config->EscapeFlags & ~text::kOptionalEscapes) &&
               uint32(config->FieldStyle) <= ZLOG_JSON_FIELDS_ARRAY &&
               uint32(config->NonFinite) <= ZLOG_JSON_NONFINITE_STRING &&
               config->MaxErrorDepth >= 1 && config->MaxErrorDepth <= kMaxErrorDepth;
  return valid || failConfig();
}

bool zrtLogJsonWrite(const zlogrecord* record, const zlogjsonconfig* config, zlogwriteproc write,
                     ptr data, size_t* written) {
  // Set before any check, so that each early return reports 0 bytes.
  setOptional(written, 0);
  if (!zrtLogRecordValidate(record) || !zrtLogJsonConfigValidate(config)) return false;
  if (!write) return failConfig();
  // Fields that won't be written aren't checked, so a bad value in them does no harm.
  if ((config->Flags & ZLOG_JSON_FIELDS) && !checkFields(*record, *config)) return false;
  return runCallback(formatCall(ZLOG_ERROR_JSON_OUTPUT), "log JSON writer failed", [&] {
    JsonLine line(*config, write, data);
    line.putRecord(*record);
    // Reported after a failure as well, as the number of bytes that the writer accepted before it.
    setOptional(written, line.written());
    return line.ok();
  });
}

str zrtLogJson(const zlogrecord* record, const zlogjsonconfig* config, size_t* size) {
  return formatNew(zrtLogJsonWrite, record, config, size);
}
