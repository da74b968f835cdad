// Writing JSON: the text writer with JSON's policies for what it can't express, and the walk that
// feeds it a tree.
#include <cmath>

#include "zrt/file.h"
#include "zrt/value/text_writer.h"
#include "zrt/value/walk.h"

using namespace zrt;
using namespace zrt::value;

struct zjsonwriter : TextWriter {
  explicit zjsonwriter(const zjsonwriteconfig& config, zjsonwriteproc sink = nullptr,
                       ptr sinkData = nullptr)
      : TextWriter({.format = kJson,
                    .pretty = bool(config.Flags & ZJSON_WRITE_PRETTY),
                    .escapes = config.Flags & text::kOptionalEscapes,
                    .maxDepth = config.MaxDepth,
                    .indent = config.Indent,
                    .maxOutputBytes = config.MaxOutputBytes},
                   sink, sinkData),
        nonFinite(config.NonFinite),
        unsupported(config.Unsupported),
        mapsContainers(config.Flags & ZJSON_WRITE_CONTAINER_COMPAT) {}

  bool anyFloat(double number) {
    if (std::isfinite(number)) return finiteFloat(number);
    if (nonFinite == ZJSON_NONFINITE_NULL) return null();
    if (nonFinite == ZJSON_NONFINITE_STRING) {
      return string(std::isnan(number) ? "NaN" : number < 0 ? "-Infinity" : "Infinity");
    }
    return refuse(ZERR_VALUE, "non-finite floating-point value is not JSON");
  }

  Failed refuse(zerrkind kind, cstr message) { return fail(kind, kJson.unsupported, message); }

  const zjsonnonfinite nonFinite;
  const zjsonunsupported unsupported;
  const bool mapsContainers;
};

namespace zrt::value {
namespace {

constexpr zjsonwriteconfig kDefaults = {
    .MaxDepth = ZRT_VALUE_DEPTH_MAX, .Indent = 2, .MaxOutputBytes = 64 << 20};

zjsonwriteconfig defaults(bool pretty) {
  zjsonwriteconfig config = kDefaults;
  if (pretty) config.Flags = ZJSON_WRITE_PRETTY;
  return config;
}

bool checkConfig(const zjsonwriteconfig* config) {
  auto refuse = [](cstr message) {
    return kJson.errors.fail(ZERR_ARGUMENT, ZJSON_ERROR_CONFIG, "write", message);
  };
  if (!config) return fail(ZERR_ARGUMENT);
  if (config->Flags &
          ~(ZJSON_WRITE_PRETTY | ZJSON_WRITE_CONTAINER_COMPAT | +text::kOptionalEscapes) ||
      uint32(config->NonFinite) > ZJSON_NONFINITE_STRING ||
      uint32(config->Unsupported) > ZJSON_UNSUPPORTED_SKIP || config->MaxDepth == 0 ||
      config->MaxDepth > ZRT_VALUE_DEPTH_MAX || config->Indent > 16 ||
      config->MaxOutputBytes == 0) {
    return refuse("invalid JSON write configuration");
  }
  return reservedAreZero(config->Reserved) ||
         refuse("reserved JSON write configuration fields must be zero");
}

bool checkSinkConfig(const zjsonwriteconfig* config, zjsonwriteproc sink) {
  return checkConfig(config) && (sink || fail(ZERR_ARGUMENT));
}

class TreeWriter {
 public:
  explicit TreeWriter(zjsonwriter& out) : out_(out) {}
  ~TreeWriter() {
    while (!path_.empty()) leave();
  }

  bool run(const zvalue* root) {
    if (!root) return out_.refuse(ZERR_ARGUMENT, "cannot write a null Value pointer as JSON");
    if (skips(root)) {
      return out_.refuse(ZERR_UNSUPPORTED, "root or direct JSON value cannot be skipped");
    }
    for (const zvalue* value = root; write(value);) {
      zvaluekey key;
      while (!path_.empty() && !(value = nextValue(key))) {
        leave();
        if (!out_.close()) return false;
      }
      if (path_.empty()) return true;
      if (!writeKey(key)) return false;
    }
    return false;
  }

 private:
  struct Frame {
    Backing* backing;
    Position position;
    zvalueiter snapshot;  // Keeps the backing from whatever a sink might do to its container.
  };

  bool canWrite(const zvalue* value) const {
    if (!isUsable(value)) return false;
    if (value->kind == ZVALUE_INT_MAP || value->kind == ZVALUE_SET) return out_.mapsContainers;
    return value->kind < ZVALUE_BYTES || value->kind > ZVALUE_HANDLE;
  }

  bool skips(const zvalue* value) const {
    return out_.unsupported == ZJSON_UNSUPPORTED_SKIP && !canWrite(value);
  }

  const zvalue* nextValue(zvaluekey& key) {
    Frame& frame = path_.back();
    for (;;) {
      const zvalue* value = nextElement(frame.backing, frame.position, key);
      if (!value || !skips(value)) return value;
    }
  }

  bool writeKey(const zvaluekey& key) {
    if (key.Type == ZVALUE_KEY_STRING) return out_.name(asText(key.String));
    if (key.Type != ZVALUE_KEY_INT) return true;
    char digits[20];
    return out_.name({digits, std::to_chars(digits, std::end(digits), key.Integer).ptr});
  }

  // Writes a scalar, or opens a container.
  bool write(const zvalue* value) {
    if (!canWrite(value)) return writeUnsupported(value);
    switch (value->kind) {
      case ZVALUE_NULL:
        return out_.null();
      case ZVALUE_BOOL:
        return out_.boolean(value->bits);
      case ZVALUE_INT:
        return out_.integer(value->integer);
      case ZVALUE_UINT:
        return out_.integer(value->bits);
      case ZVALUE_FLOAT:
        return out_.anyFloat(value->real);
      case ZVALUE_STRING:
        return out_.string(value->text());
      case ZVALUE_ARRAY:
      case ZVALUE_SET:
        return enter(value) && out_.openArray();
      default:
        return enter(value) && out_.openObject();
    }
  }

  bool writeUnsupported(const zvalue* value) {
    if (out_.unsupported == ZJSON_UNSUPPORTED_NULL) return out_.null();
    return out_.refuse(ZERR_UNSUPPORTED,
                       isUsable(value) && value->isContainer()
                           ? "extended Value container requires JSON compatibility mapping"
                           : "Value type has no JSON representation");
  }

  bool enter(const zvalue* container) {
    if (path_.size() == out_.config.maxDepth) {
      return out_.fail(ZERR_RANGE, kJson.limit, "JSON Value nesting exceeds configured depth");
    }
    for (const Frame& frame : path_.items()) {
      if (frame.backing != container->backing) continue;
      return out_.fail(ZERR_VALUE, kJson.state, "cyclic Value graph cannot be written as JSON");
    }
    if (!path_.push({container->backing})) return false;
    return !out_.hasSink() || zrtValueIterBegin(container, &path_.back().snapshot);
  }

  void leave() {
    if (out_.hasSink()) zrtValueIterEnd(&path_.back().snapshot);
    path_.pop();
  }

  zjsonwriter& out_;
  Path<Frame> path_;
};

bool step(zjsonwriter* writer, auto action) {
  return writer ? writer->guard(action) : fail(ZERR_ARGUMENT);
}

// A view that can't exist is no UTF-8.
std::string_view textOrInvalid(zstrview text) { return isValid(text) ? asText(text) : "\xFF"; }

bool writeWhole(zjsonwriter& writer, const zvalue* value) {
  return zrtJsonWriterValue(&writer, value) && writer.finish();
}

char* stringify(const zvalue* value, const zjsonwriteconfig& config, size_t* size) {
  zjsonwriter writer(config);
  return writeWhole(writer, value) ? writer.take(size) : nullptr;
}

}  // namespace
}  // namespace zrt::value

void zrtJsonWriteConfigInit(zjsonwriteconfig* config) {
  if (!config) return zrtSetErrorKind(ZERR_ARGUMENT);
  *config = kDefaults;
}

str zrtJsonStringify(const zvalue* value, bool pretty, size_t* size) {
  return stringify(value, defaults(pretty), size);
}

bool zrtJsonWrite(const zvalue* value, const zjsonwriteconfig* config, zjsonwriteproc sink,
                  ptr data) {
  if (!checkSinkConfig(config, sink)) return false;
  zjsonwriter writer(*config, sink, data);
  return writeWhole(writer, value);
}

bool zrtJsonWriteFile(cstr path, const zvalue* value, const zjsonwriteconfig* config) {
  if (!path) return fail(ZERR_ARGUMENT);
  size_t size;
  Owned<char> text(checkConfig(config) ? stringify(value, *config, &size) : nullptr);
  if (!text) return false;
  return zrtFileWriteAtomic(path, bytesView(std::string_view(text.get(), size))) ||
         kJson.errors.failWithCause(ZERR_IO, ZJSON_ERROR_IO, "write_file",
                                    "failed to write JSON file");
}

bool zrtJsonStringifyFile(cstr path, const zvalue* value, bool pretty) {
  const zjsonwriteconfig config = defaults(pretty);
  return zrtJsonWriteFile(path, value, &config);
}

bool zrtJsonQuoteWrite(zstrview view, uint32 flags, zjsonwriteproc sink, ptr data,
                       size_t* written) {
  if (written) *written = 0;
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
  if (result != text::JsonQuote::kInvalid) return result == text::JsonQuote::kDone;
  const size_t offset = text::findInvalidUtf8(text);
  return kJson.errors.failLocated(ZERR_VALUE, ZJSON_ERROR_UNSUPPORTED, "quote",
                                  "string is not valid UTF-8", offset, 1, offset + 1);
}

zjsonwriter* zrtJsonWriterCreate(const zjsonwriteconfig* config) {
  return checkConfig(config) ? new (onHeap()) zjsonwriter(*config) : nullptr;
}

zjsonwriter* zrtJsonWriterCreateSink(const zjsonwriteconfig* config, zjsonwriteproc sink,
                                     ptr data) {
  return checkSinkConfig(config, sink) ? new (onHeap()) zjsonwriter(*config, sink, data) : nullptr;
}

bool zrtJsonWriterFree(zjsonwriter* writer) {
  if (writer && !writer->checkFreeable()) return false;
  destroy(writer);
  return true;
}

bool zrtJsonWriterObject(zjsonwriter* writer) {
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
  return step(writer, [=] { return TreeWriter(*writer).run(value); });
}

bool zrtJsonWriterFinish(zjsonwriter* writer) {
  return writer ? writer->finish() : fail(ZERR_ARGUMENT);
}

str zrtJsonWriterTake(zjsonwriter* writer, size_t* size) {
  return writer ? writer->take(size) : fail(ZERR_ARGUMENT);
}
