// Writing JSON: the text writer with JSON's policies for what it can't express.
#include <cmath>

#include "zrt/value/tree_writer.h"

using namespace zrt;
using namespace zrt::value;

// Adds to the general text writer the choices that JSON forces: what becomes of NaN and
// infinities, of kinds that have no JSON form, and of sets and integer-keyed maps. The policies
// are copied out of the config into const fields, so they can't change between two steps of one
// writer.
struct zjsonwriter : TextWriter {
  explicit zjsonwriter(const zjsonwriteconfig& config, zjsonwriteproc sink = nullptr,
                       ptr sinkData = nullptr)
      : TextWriter(writerConfig(kJson, config), sink, sinkData),
        nonFinite(config.NonFinite),
        unsupported(config.Unsupported),
        mapsContainers(config.Flags & ZJSON_WRITE_CONTAINER_COMPAT) {}

  bool callsOut() const { return hasSink(); }

  // The usability test must come first because the next line reads through the pointer. Sets and
  // integer-keyed maps are settled by the flag alone and don't reach isBeyondJson.
  bool isPlain(const zvalue* value) const {
    if (!isUsable(value)) return false;
    if (value->kind == ZVALUE_INT_MAP || value->kind == ZVALUE_SET) return mapsContainers;
    return !isBeyondJson(value);
  }

  // A set is left out under the skip policy unless the container flag is on, because isPlain then
  // accepts it.
  bool skips(const zvalue* value) const {
    return unsupported == ZJSON_UNSUPPORTED_SKIP && !isPlain(value);
  }

  // The null policy is the one that writes something here. Under the others, skip included, a
  // value that gets this far is an error. The usability test guards the isContainer call.
  bool writeOther(const zvalue* value) {
    if (unsupported == ZJSON_UNSUPPORTED_NULL) return null();
    return failValue(ZERR_UNSUPPORTED,
                     isUsable(value) && value->isContainer()
                         ? "extended Value container requires JSON compatibility mapping"
                         : "Value type has no JSON representation");
  }

  bool anyFloat(double number) {
    if (std::isfinite(number)) return finiteFloat(number);
    if (nonFinite == ZJSON_NONFINITE_NULL) return null();
    if (nonFinite == ZJSON_NONFINITE_STRING) {
      // NaN has to be ruled out first: it compares false with everything, so `number < 0` would
      // send it to "Infinity".
      return string(std::isnan(number) ? "NaN" : number < 0 ? "-Infinity" : "Infinity");
    }
    return failValue(ZERR_VALUE, "non-finite floating-point value is not JSON");
  }

  bool openSet() { return openArray(); }
  // JSON names are strings, so the integer keys of such a map go through `key`, which writes 5 as
  // "5".
  bool openIntMap() { return openObject(); }
  bool key(int64 number) {
    // The longest int64, -9223372036854775808, takes 20 characters with its sign. The conversion
    // can't run out of room, so its error code is not looked at.
    char digits[20];
    return name({digits, std::to_chars(digits, std::end(digits), number).ptr});
  }

  const zjsonnonfinite nonFinite;
  const zjsonunsupported unsupported;
  const bool mapsContainers;
};

bool zrt::value::checkConfig(const zjsonwriteconfig* config) {
  constexpr uint32 kFlags =
      ZJSON_WRITE_PRETTY | ZJSON_WRITE_CONTAINER_COMPAT | +text::kOptionalEscapes;
  if (!config) return fail(ZERR_ARGUMENT);
  // Unknown flag bits are refused. The casts to uint32 turn a negative policy into a huge number,
  // so one comparison covers both ends of the range.
  return checkWriteConfig(kJson, *config,
                          !(config->Flags & ~kFlags) &&
                              uint32(config->NonFinite) <= ZJSON_NONFINITE_STRING &&
                              uint32(config->Unsupported) <= ZJSON_UNSUPPORTED_SKIP);
}

void zrtJsonWriteConfigInit(zjsonwriteconfig* config) {
  if (!config) return zrtSetErrorKind(ZERR_ARGUMENT);
  *config = defaultWriteConfig<zjsonwriteconfig>(false);
}

str zrtJsonStringify(const zvalue* value, bool pretty, size_t* size) {
  const auto config = defaultWriteConfig<zjsonwriteconfig>(pretty);
  return stringify<zjsonwriter>(value, &config, size);
}

bool zrtJsonWrite(const zvalue* value, const zjsonwriteconfig* config, zjsonwriteproc sink,
                  ptr data) {
  return writeToSink<zjsonwriter>(value, config, sink, data);
}

bool zrtJsonWriteFile(cstr path, const zvalue* value, const zjsonwriteconfig* config) {
  // No sink is involved: stringify builds the text in memory and writeFile gets it through this
  // function.
  return writeFile(kJson, path,
                   [=](size_t* size) { return stringify<zjsonwriter>(value, config, size); });
}

bool zrtJsonStringifyFile(cstr path, const zvalue* value, bool pretty) {
  const auto config = defaultWriteConfig<zjsonwriteconfig>(pretty);
  return zrtJsonWriteFile(path, value, &config);
}

// Quotes one string without a writer. `written` counts the bytes that the sink accepted, and is
// zeroed before the checks so that a refused call leaves 0 there.
bool zrtJsonQuoteWrite(zstrview view, uint32 flags, zjsonwriteproc sink, ptr data,
                       size_t* written) {
  if (written) *written = 0;
  // Layout and container flags mean nothing for a lone string, so just the optional escapes are
  // allowed.
  if (!sink || flags & ~text::kOptionalEscapes) {
    return kJson.errors.fail(ZERR_ARGUMENT, ZJSON_ERROR_CONFIG, "quote",
                             "invalid JSON quote configuration");
  }
  const std::string_view text = textOrInvalid(view);
  text::JsonQuote result = text::quoteJson(text, flags, [&](std::string_view piece) {
    bool sent = runCallback([&] { return sink(bytesView(piece), data); },
                            [] {
                              kJson.errors.fail(ZERR_IO, ZJSON_ERROR_OUTPUT, "quote",
                                                "JSON quote output callback failed");
                            });
    if (sent && written) *written += piece.size();
    return sent;
  });
  // If the sink refused a piece, the result is neither kInvalid nor kDone, and this returns false
  // with the callback's error left in place.
  if (result != text::JsonQuote::kInvalid) return result == text::JsonQuote::kDone;
  // quoteJson says that the text is bad but not where, so it is searched again. The string counts
  // as one line, which makes the column the byte offset plus one.
  const size_t offset = text::findInvalidUtf8(text);
  return kJson.errors.failLocated(ZERR_VALUE, ZJSON_ERROR_UNSUPPORTED, "quote",
                                  "string is not valid UTF-8", offset, 1, offset + 1);
}

zjsonwriter* zrtJsonWriterCreate(const zjsonwriteconfig* config) {
  // checkConfig refuses null, so it must run before the config is dereferenced.
  return checkConfig(config) ? new (onHeap()) zjsonwriter(*config) : nullptr;
}

// The sink is called during later steps, so what `data` points to must stay valid while the writer
// is in use.
zjsonwriter* zrtJsonWriterCreateSink(const zjsonwriteconfig* config, zjsonwriteproc sink,
                                     ptr data) {
  return checkSinkConfig(config, sink) ? new (onHeap()) zjsonwriter(*config, sink, data) : nullptr;
}

bool zrtJsonWriterFree(zjsonwriter* writer) { return freeWriter(writer); }

bool zrtJsonWriterObject(zjsonwriter* writer) {
  // The action is handed over as a function, here and in the steps below, so `step` decides
  // whether it runs.
  return step(writer, [=] { return writer->openObject(); });
}

bool zrtJsonWriterArray(zjsonwriter* writer) {
  return step(writer, [=] { return writer->openArray(); });
}

bool zrtJsonWriterEnd(zjsonwriter* writer) {
  return step(writer, [=] { return writer->close(); });
}

bool zrtJsonWriterName(zjsonwriter* writer, zstrview name) {
  return step(writer, [=] { return writer->name(textOrInvalid(name)); });
}

bool zrtJsonWriterNull(zjsonwriter* writer) {
  return step(writer, [=] { return writer->null(); });
}

bool zrtJsonWriterBool(zjsonwriter* writer, bool flag) {
  return step(writer, [=] { return writer->boolean(flag); });
}

bool zrtJsonWriterInt(zjsonwriter* writer, int64 number) {
  return step(writer, [=] { return writer->integer(number); });
}

bool zrtJsonWriterUInt(zjsonwriter* writer, uint64 number) {
  return step(writer, [=] { return writer->integer(number); });
}

bool zrtJsonWriterFloat(zjsonwriter* writer, double number) {
  return step(writer, [=] { return writer->anyFloat(number); });
}

bool zrtJsonWriterString(zjsonwriter* writer, zstrview text) {
  return step(writer, [=] { return writer->string(textOrInvalid(text)); });
}

bool zrtJsonWriterValue(zjsonwriter* writer, const zvalue* value) {
  return writeTree(writer, value);
}

bool zrtJsonWriterFinish(zjsonwriter* writer) {
  // This doesn't go through `step`, and neither does taking the text. Just the null writer is
  // handled here, the state of the writer in finish itself.
  return writer ? writer->finish() : fail(ZERR_ARGUMENT);
}

str zrtJsonWriterTake(zjsonwriter* writer, size_t* size) {
  return writer ? writer->take(size) : fail(ZERR_ARGUMENT);
}
