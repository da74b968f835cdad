// Writing ZSON: the text writer with the steps that JSON lacks.
#include <cmath>

#include "zrt/codec.h"
#include "zrt/time.h"
#include "zrt/value/tree_writer.h"

using namespace zrt;
using namespace zrt::value;

namespace {

// Under any of these a caller's tag would not read back as his.
bool isReserved(zstrview name) {
  constexpr std::string_view kNames[] = {"bytes",  "time", "float", "set",
                                         "intmap", "null", "true",  "false"};
  return std::ranges::count(kNames, textOrInvalid(name));
}

bool isOpaque(const zvalue* value) {
  return value->kind == ZVALUE_POINTER || value->kind == ZVALUE_HANDLE;
}

}  // namespace

struct zzsonwriter : TextWriter {
  explicit zzsonwriter(const zzsonwriteconfig& config, zzsonwriteproc sink = nullptr,
                       ptr sinkData = nullptr)
      : TextWriter(writerConfig(kZson, config), sink, sinkData),
        skipsOpaque_(config.Unsupported == ZZSON_UNSUPPORTED_SKIP),
        encode_(config.Encode),
        encodeData_(config.EncodeData) {}

  bool callsOut() const { return hasSink() || encode_; }
  bool isPlain(const zvalue* value) const { return isUsable(value) && !isBeyondJson(value); }
  bool skips(const zvalue* value) const { return skipsOpaque_ && isOpaque(value); }

  bool writeOther(const zvalue* value) {
    if (encode_ && isOpaque(value)) return checkUsable(value) && encode(value);
    if (!isUsable(value) || isOpaque(value)) {
      return failValue(ZERR_UNSUPPORTED, "Value type has no ZSON representation");
    }
    return value->kind == ZVALUE_TIME ? time(value->integer) : bytes(bytesView(value->text()));
  }

  bool openSet() { return open("set[", kItem); }
  bool openIntMap() { return open("intmap{", kIntegerKey); }
  bool key(int64 number) {
    char digits[20];
    return beginKey(kIntegerKey) &&
           emit({digits, std::to_chars(digits, std::end(digits), number).ptr}) && endKey();
  }

  bool anyFloat(double number) {
    if (std::isfinite(number)) return finiteFloat(number);
    return tag("float", std::isnan(number) ? "nan" : number < 0 ? "-inf" : "inf");
  }

  bool time(ztime instant) {
    char text[64];
    size_t size = zrtTimeWriteRFC3339(text, sizeof text, instant, 0);
    return size < sizeof text && tag("time", {text, size});
  }

  bool bytes(zbytesview data) {
    if (!isValid(data)) return failValue(ZERR_ARGUMENT, "Base64 tag input is invalid");
    if (!beginValue() || !emit("bytes(\"")) return false;
    constexpr size_t kChunk = 3072;  // A multiple of three, so that only the last has padding.
    char text[kChunk / 3 * 4 + 1];
    for (size_t done = 0, size; done < data.Size; done += kChunk) {
      size_t count = std::min(kChunk, data.Size - done);
      if (!zrtBase64Encode(data.Data + done, count, text, sizeof text, &size, nullptr) ||
          !emit({text, size})) {
        return false;
      }
    }
    return emit("\")");
  }

  bool customTag(zstrview view, zstrview payload) {
    if (!isValid(view) || view.Size == 0) return failValue(ZERR_ARGUMENT, "tag name is invalid");
    std::string_view name = asText(view);
    if (!beginsName(name[0]) || !std::ranges::all_of(name, continuesName)) {
      return failValue(ZERR_ARGUMENT, "tag name contains an invalid byte");
    }
    return tag(name, textOrInvalid(payload));
  }

 private:
  bool tag(std::string_view name, std::string_view payload) {
    return beginValue() && emit(name) && emit("(") && quote(payload) && emit(")");
  }

  // The encoder reads a copy, since the value itself is kept from it for the call.
  zzsoncoderesult askEncoder(const zvalue* value, zstrview* name, zstrview* payload) {
    HandleShell copy(value->pointer, nullptr, nullptr);
    copy.kind = value->kind;
    copy.flags = zvalue::kImmortal;
    copy.typeId = value->typeId;
    if (value->kind == ZVALUE_HANDLE) {
      copy.ops = asHandle(value).ops;
      copy.data = asHandle(value).data;
    }
    BusyMark busy(value);
    return encode_(&copy, name, payload, encodeData_);
  }

  bool encode(const zvalue* value) {
    zstrview name{}, payload{};
    zzsoncoderesult result;
    if (!runCallback(
            [&] {
              return (result = askEncoder(value, &name, &payload)) != ZZSON_CODE_ERROR && !failed();
            },
            [&] { failValue(ZERR_VALUE, "custom ZSON encoder failed"); })) {
      return false;
    }
    if (result == ZZSON_CODE_UNSUPPORTED) {
      return failValue(ZERR_UNSUPPORTED, "custom ZSON encoder did not handle Value");
    }
    if (result != ZZSON_CODE_OK) {
      return fail(ZERR_STATE, ZZSON_ERROR_STATE, "custom ZSON encoder returned an invalid result");
    }
    if (isReserved(name))
      return failValue(ZERR_VALUE, "custom encoder returned a reserved ZSON tag");
    return customTag(name, payload);
  }

  const bool skipsOpaque_;
  const zzsonencodeproc encode_;
  const ptr encodeData_;
};

bool zrt::value::checkConfig(const zzsonwriteconfig* config) {
  constexpr uint32 kFlags = ZZSON_WRITE_PRETTY | +text::kOptionalEscapes;
  if (!config) return fail(ZERR_ARGUMENT);
  return checkWriteConfig(
      kZson, *config,
      !(config->Flags & ~kFlags) && uint32(config->Unsupported) <= ZZSON_UNSUPPORTED_SKIP);
}

void zrtZsonWriteConfigInit(zzsonwriteconfig* config) {
  if (!config) return zrtSetErrorKind(ZERR_ARGUMENT);
  *config = defaultWriteConfig<zzsonwriteconfig>(false);
}

str zrtZsonStringify(const zvalue* value, bool pretty, size_t* size) {
  const auto config = defaultWriteConfig<zzsonwriteconfig>(pretty);
  return stringify<zzsonwriter>(value, &config, size);
}

bool zrtZsonWrite(const zvalue* value, const zzsonwriteconfig* config, zzsonwriteproc sink,
                  ptr data) {
  return writeToSink<zzsonwriter>(value, config, sink, data);
}

bool zrtZsonWriteFile(cstr path, const zvalue* value, const zzsonwriteconfig* config) {
  return writeFile(kZson, path,
                   [=](size_t* size) { return stringify<zzsonwriter>(value, config, size); });
}

bool zrtZsonStringifyFile(cstr path, const zvalue* value, bool pretty) {
  const auto config = defaultWriteConfig<zzsonwriteconfig>(pretty);
  return zrtZsonWriteFile(path, value, &config);
}

zzsonwriter* zrtZsonWriterCreate(const zzsonwriteconfig* config) {
  return checkConfig(config) ? new (onHeap()) zzsonwriter(*config) : nullptr;
}

zzsonwriter* zrtZsonWriterCreateSink(const zzsonwriteconfig* config, zzsonwriteproc sink,
                                     ptr data) {
  return checkSinkConfig(config, sink) ? new (onHeap()) zzsonwriter(*config, sink, data) : nullptr;
}

bool zrtZsonWriterFree(zzsonwriter* writer) { return freeWriter(writer); }

bool zrtZsonWriterObject(zzsonwriter* writer) {
  return step(writer, [=] { return writer->openObject(); });
}

bool zrtZsonWriterArray(zzsonwriter* writer) {
  return step(writer, [=] { return writer->openArray(); });
}

bool zrtZsonWriterIntMap(zzsonwriter* writer) {
  return step(writer, [=] { return writer->openIntMap(); });
}

bool zrtZsonWriterSet(zzsonwriter* writer) {
  return step(writer, [=] { return writer->openSet(); });
}

bool zrtZsonWriterEnd(zzsonwriter* writer) {
  return step(writer, [=] { return writer->close(); });
}

bool zrtZsonWriterName(zzsonwriter* writer, zstrview name) {
  return step(writer, [=] { return writer->name(textOrInvalid(name)); });
}

bool zrtZsonWriterKey(zzsonwriter* writer, int64 number) {
  return step(writer, [=] { return writer->key(number); });
}

bool zrtZsonWriterNull(zzsonwriter* writer) {
  return step(writer, [=] { return writer->null(); });
}

bool zrtZsonWriterBool(zzsonwriter* writer, bool flag) {
  return step(writer, [=] { return writer->boolean(flag); });
}

bool zrtZsonWriterInt(zzsonwriter* writer, int64 number) {
  return step(writer, [=] { return writer->integer(number); });
}

bool zrtZsonWriterUInt(zzsonwriter* writer, uint64 number) {
  return step(writer, [=] { return writer->integer(number); });
}

bool zrtZsonWriterFloat(zzsonwriter* writer, double number) {
  return step(writer, [=] { return writer->anyFloat(number); });
}

bool zrtZsonWriterString(zzsonwriter* writer, zstrview text) {
  return step(writer, [=] { return writer->string(textOrInvalid(text)); });
}

bool zrtZsonWriterBytes(zzsonwriter* writer, zbytesview data) {
  return step(writer, [=] { return writer->bytes(data); });
}

bool zrtZsonWriterTime(zzsonwriter* writer, ztime instant) {
  return step(writer, [=] { return writer->time(instant); });
}

bool zrtZsonWriterTag(zzsonwriter* writer, zstrview name, zstrview payload) {
  return step(writer, [=] {
    if (!isReserved(name)) return writer->customTag(name, payload);
    return bool(writer->failValue(ZERR_ARGUMENT, "custom ZSON tag uses a reserved name"));
  });
}

bool zrtZsonWriterValue(zzsonwriter* writer, const zvalue* value) {
  return writeTree(writer, value);
}

bool zrtZsonWriterFinish(zzsonwriter* writer) {
  return writer ? writer->finish() : fail(ZERR_ARGUMENT);
}

str zrtZsonWriterTake(zzsonwriter* writer, size_t* size) {
  return writer ? writer->take(size) : fail(ZERR_ARGUMENT);
}
