// The walk that feeds a tree to a format's writer, and what else writing JSON and ZSON share.
//
// A Writer is a TextWriter that also says what the formats differ in:
//   isPlain(value)    whether the walk can write it: a container, or a scalar that JSON has
//   skips(value)      whether it is left out of its container
//   writeOther(value) for what is neither
//   anyFloat, openIntMap, openSet, key; and callsOut(), whether a caller's code runs meanwhile.
#pragma once

#include "zrt/value/text_file.h"
#include "zrt/value/text_writer.h"
#include "zrt/value/walk.h"

namespace zrt::value {

template <class Writer>
class TreeWriter {
 public:
  explicit TreeWriter(Writer& out) : out_(out), format_(out.config.format) {}
  ~TreeWriter() {
    while (!path_.empty()) leave();
  }

  bool run(const zvalue* root) {
    if (!root) {
      return out_.failValue(ZERR_ARGUMENT, format_.say("cannot write a null Value pointer as %s"));
    }
    if (out_.skips(root)) {
      return out_.failValue(ZERR_UNSUPPORTED,
                            format_.say("root or direct %s value cannot be skipped"));
    }
    for (const zvalue* value = root; write(value);) {
      zvaluekey key{};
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
    zvalueiter snapshot;  // Keeps the backing from whatever a caller might do to its container.
  };

  const zvalue* nextValue(zvaluekey& key) {
    Frame& frame = path_.back();
    for (;;) {
      const zvalue* value = nextElement(frame.backing, frame.position, key);
      if (!value || !out_.skips(value)) return value;
    }
  }

  bool writeKey(const zvaluekey& key) {
    if (key.Type == ZVALUE_KEY_STRING) return out_.name(asText(key.String));
    return key.Type != ZVALUE_KEY_INT || out_.key(key.Integer);
  }

  // Writes a scalar, or opens a container.
  bool write(const zvalue* value) {
    if (!out_.isPlain(value)) return out_.writeOther(value);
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
        return enter(value) && out_.openArray();
      case ZVALUE_SET:
        return enter(value) && out_.openSet();
      case ZVALUE_INT_MAP:
        return enter(value) && out_.openIntMap();
      default:
        return enter(value) && out_.openObject();
    }
  }

  bool enter(const zvalue* container) {
    if (path_.size() == out_.config.maxDepth) {
      return out_.fail(ZERR_RANGE, format_.limit,
                       format_.say("%s Value nesting exceeds configured depth"));
    }
    for (const Frame& frame : path_.items()) {
      if (frame.backing != container->backing) continue;
      return out_.fail(ZERR_VALUE, format_.state,
                       format_.say("cyclic Value graph cannot be written as %s"));
    }
    if (!path_.push({container->backing})) return false;
    return !out_.callsOut() || zrtValueIterBegin(container, &path_.back().snapshot);
  }

  void leave() {
    if (out_.callsOut()) {
      IsolateError isolated;  // The snapshot may hold the last reference to a caller's resource.
      zrtValueIterEnd(&path_.back().snapshot);
    }
    path_.pop();
  }

  Writer& out_;
  const TextFormat& format_;
  Path<Frame> path_;
};

// Bytes, times, pointers and handles.
inline bool isBeyondJson(const zvalue* value) {
  return value->kind >= ZVALUE_BYTES && value->kind <= ZVALUE_HANDLE;
}

// `ownPartSound` is the verdict on the flags and the policies.
bool checkWriteConfig(const TextFormat& format, const auto& config, bool ownPartSound) {
  const Call call{format.errors, format.config, "write"};
  if (!ownPartSound || config.MaxDepth == 0 || config.MaxDepth > ZRT_VALUE_DEPTH_MAX ||
      config.Indent > 16 || config.MaxOutputBytes == 0) {
    return call.refuse(format.say("invalid %s write configuration"));
  }
  return reservedAreZero(config.Reserved) ||
         call.refuse(format.say("reserved %s write configuration fields must be zero"));
}

template <class Config>
constexpr Config defaultWriteConfig(bool pretty) {
  return {.Flags = pretty ? uint32{ZJSON_WRITE_PRETTY} : 0,
          .MaxDepth = ZRT_VALUE_DEPTH_MAX,
          .Indent = 2,
          .MaxOutputBytes = 64 << 20};
}

TextWriter::Config writerConfig(const TextFormat& format, const auto& config) {
  return {.format = format,
          .pretty = bool(config.Flags & ZJSON_WRITE_PRETTY),
          .escapes = config.Flags & text::kOptionalEscapes,
          .maxDepth = config.MaxDepth,
          .indent = config.Indent,
          .maxOutputBytes = config.MaxOutputBytes};
}

// A view that can't exist is no UTF-8.
inline std::string_view textOrInvalid(zstrview text) {
  return isValid(text) ? asText(text) : "\xFF";
}

// ---- The bodies of the exported functions ----

bool step(TextWriter* writer, auto action) {
  return writer ? writer->guard(action) : fail(ZERR_ARGUMENT);
}

bool writeTree(auto* writer, const zvalue* value) {
  return step(writer, [=] { return TreeWriter(*writer).run(value); });
}

bool checkSinkConfig(const auto* config, zjsonwriteproc sink) {
  return checkConfig(config) && (sink || fail(ZERR_ARGUMENT));
}

template <class Writer>
bool writeToSink(const zvalue* value, const auto* config, zjsonwriteproc sink, ptr data) {
  if (!checkSinkConfig(config, sink)) return false;
  Writer writer(*config, sink, data);
  return writeTree(&writer, value) && writer.finish();
}

template <class Writer>
char* stringify(const zvalue* value, const auto* config, size_t* size) {
  if (!checkConfig(config)) return nullptr;
  Writer writer(*config);
  return writeTree(&writer, value) && writer.finish() ? writer.take(size) : nullptr;
}

bool freeWriter(auto* writer) {
  if (writer && !writer->checkFreeable()) return false;
  destroy(writer);
  return true;
}

}  // namespace zrt::value
