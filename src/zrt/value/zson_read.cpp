// Reading ZSON: JSON's three handlers, behind one that gives the tags their meaning.
#include <bit>
#include <limits>

#include "zrt/codec.h"
#include "zrt/time.h"
#include "zrt/value/text_file.h"
#include "zrt/value/text_read.h"
#include "zrt/value/tree_builder.h"

namespace zrt::value {
namespace {

using std::string_view;

// The limits are set and the rest is zero, so comments, trailing commas and custom tags are off
// and there is no decoder.
constexpr zzsonreadconfig kDefaults = {.MaxDepth = ZZSON_DEPTH_DEFAULT,
                                       .MaxInputBytes = ZZSON_INPUT_DEFAULT,
                                       .MaxStringBytes = ZZSON_STRING_DEFAULT,
                                       .MaxValues = ZZSON_VALUES_DEFAULT,
                                       .MaxContainerItems = ZZSON_CONTAINER_DEFAULT,
                                       .MaxDecodedBytes = ZZSON_DECODED_DEFAULT};

// Turns the built-in tags into scalars of `Handler`, and leaves the others to its `custom`.
template <class Handler>
class WithTags : public Handler {
 public:
  static constexpr bool kWantsText = true;

  WithTags(Lexer& lexer, const zzsonreadconfig* config, auto... arguments)
      : Handler(lexer, arguments...), lexer_(lexer), config_(*config) {}

  // The built-in names are matched first, so a decoder never gets to see them, whatever the flags.
  // Each reader replaces event.token with the decoded scalar, and scalar then treats it like any
  // other.
  bool tag(Event event, string_view name) {
    if (name == "bytes") return readBytes(event) && this->scalar(event);
    if (name == "float") return readFloat(event) && this->scalar(event);
    if (name == "time") return readTime(event) && this->scalar(event);
    if (config_.Flags & ZZSON_READ_CUSTOM) return this->custom(event, name);
    return lexer_.failAt(event.place, ZERR_UNSUPPORTED, ZZSON_ERROR_UNSUPPORTED,
                         "custom ZSON tag is disabled");
  }

 private:
  // Decodes twice: first without a buffer, to check the payload and learn its size, then into
  // decoded_. The limits are applied between the two, so an oversized payload costs no memory.
  bool readBytes(Event& event) {
    const string_view payload = event.token.text;
    size_t size, &left = lexer_.config.stream.decodedBytesLeft;
    auto decode = [&](char* out, size_t capacity) {
      IsolateError isolated;
      return zrtBase64Decode(payload.data(), payload.size(), out, capacity, &size, nullptr);
    };
    if (!decode(nullptr, 0)) return failTag(event, "bytes tag contains invalid Base64");
    // left refers into the stream, so the budget shrinks with each tag read through it. The
    // payload AAEC gives 3 bytes and is refused when MaxDecodedBytes is 2 or when earlier tags
    // have left fewer than 3.
    if (size > std::min(config_.MaxDecodedBytes, left)) {
      return lexer_.failAt(event.place, ZERR_RANGE, ZZSON_ERROR_LIMIT,
                           "decoded bytes exceed configured limit");
    }
    left -= size;
    if (!decoded_.resize(size)) return false;
    // The token borrows decoded_, which the next bytes tag overwrites, so scalar has to copy what
    // it wants to keep.
    event.token = {ZVALUE_BYTES, 0, {decoded_.data(), size}};
    return decode(decoded_.data(), size) || failTag(event, "bytes tag could not be decoded");
  }

  bool readFloat(Event& event) {
    using Limits = std::numeric_limits<double>;
    const string_view payload = event.token.text;
    if (payload != "nan" && payload != "inf" && payload != "-inf") {
      return failTag(event, "float tag payload must be nan, inf or -inf");
    }
    const double size = payload == "nan" ? Limits::quiet_NaN() : Limits::infinity();
    // The token holds the raw bits of the number, hence the bit_cast. Converting nan or inf to an
    // integer has no defined result.
    event.token = {ZVALUE_FLOAT, std::bit_cast<uint64>(payload == "-inf" ? -size : size)};
    return true;
  }

  bool readTime(Event& event) {
    ztime time;
    // isolated lives to the end of the if statement. failTag must stay behind it, or the error
    // that it sets would be undone as well.
    if (IsolateError isolated; zrtTimeParseRFC3339(strView(event.token.text), &time)) {
      event.token = {ZVALUE_TIME, uint64(time)};
      return true;
    }
    return failTag(event, "time tag requires strict RFC 3339 text");
  }

  // The place is the start of the tag, not of the payload: [bytes("AAE")] fails at 1.
  Failed failTag(const Event& event, cstr message) {
    return lexer_.failAt(event.place, ZERR_VALUE, ZZSON_ERROR_TAG, message);
  }

  Lexer& lexer_;
  const zzsonreadconfig config_;
  Vector<char> decoded_;
};

struct ZsonValidator : Validator {
  using Validator::Validator;
  // Reached only when ZZSON_READ_CUSTOM is set. The tag is then taken as valid without asking a
  // decoder.
  bool custom(const Event&, string_view) { return true; }
};

class ZsonBuilder : public TreeBuilder {
 public:
  // The cast carries the number over, so both enumerations of duplicates must keep equal values.
  ZsonBuilder(Lexer& lexer, const zzsonreadconfig* config)
      : TreeBuilder(lexer, zjsonduplicate(config->Duplicate)),
        decode_(config->Decode),
        data_(config->DecodeData) {}

  bool custom(const Event& event, string_view name) {
    if (!decode_) {
      return lexer_.failAt(event.place, ZERR_UNSUPPORTED, ZZSON_ERROR_UNSUPPORTED,
                           "custom ZSON tag has no decoder");
    }
    zvalue* value;
    auto decode = [&] { return value = decode_(strView(name), strView(event.token.text), data_); };
    // Meant for a decoder that returns null without an error. If it has set its own, as
    // zrtJsonParse does for a lone bracket, that one is kept.
    auto report = [&] {
      lexer_.failAt(event.place, ZERR_VALUE, ZZSON_ERROR_TAG, "custom ZSON decoder rejected tag");
    };
    return runCallback(decode, report) && checkLive(value) && attach(event, value);
  }

 private:
  zzsondecodeproc decode_;
  ptr data_;
};

class ZsonVisitor : public Visitor<zzsonevent, zzsonvisitaction, zzsonvisitresult> {
 public:
  using Visitor::Visitor;

  bool scalar(const Event& event) { return pass(event, withValueOf(event.token), false); }
  bool open(const Event& event) { return pass(event, {}, false); }
  bool close(const Event& event) { return pass(event, {}, true); }

  // Hands over the name and the payload text; the decoder in the configuration is not called.
  bool custom(const Event& event, string_view name) {
    return deliver(event, {.Type = ZZSON_EVENT_CUSTOM,
                           .Key = event.key,
                           .Value = {.Tag = {strView(name), strView(event.token.text)}}});
  }

 private:
  static zzsoneventtype typeOf(zvaluetype kind, bool closing) {
    switch (kind) {
      case ZVALUE_NULL:
        return ZZSON_EVENT_NULL;
      case ZVALUE_BOOL:
        return ZZSON_EVENT_BOOL;
      case ZVALUE_INT:
        return ZZSON_EVENT_INT;
      case ZVALUE_UINT:
        return ZZSON_EVENT_UINT;
      case ZVALUE_FLOAT:
        return ZZSON_EVENT_FLOAT;
      case ZVALUE_STRING:
        return ZZSON_EVENT_STRING;
      case ZVALUE_BYTES:
        return ZZSON_EVENT_BYTES;
      case ZVALUE_TIME:
        return ZZSON_EVENT_TIME;
      case ZVALUE_ARRAY:
        return closing ? ZZSON_EVENT_ARRAY_END : ZZSON_EVENT_ARRAY_BEGIN;
      case ZVALUE_INT_MAP:
        return closing ? ZZSON_EVENT_INT_MAP_END : ZZSON_EVENT_INT_MAP_BEGIN;
      case ZVALUE_SET:
        return closing ? ZZSON_EVENT_SET_END : ZZSON_EVENT_SET_BEGIN;
      // Meant for objects, but every kind without a case of its own ends up here.
      default:
        return closing ? ZZSON_EVENT_OBJECT_END : ZZSON_EVENT_OBJECT_BEGIN;
    }
  }

  bool pass(const Event& event, zzsonevent out, bool closing) {
    out.Type = typeOf(event.token.kind, closing);
    out.Key = event.key;
    return deliver(event, out);
  }
};

}  // namespace

bool checkConfig(const zzsonreadconfig* config) {
  // Flags outside this set are refused, and so is a MaxDecodedBytes of 0, which doesn't mean
  // unlimited.
  constexpr uint32 kFlags = ZZSON_READ_COMMENTS | ZZSON_READ_TRAILING_COMMA | ZZSON_READ_CUSTOM;
  if (!config) return fail(ZERR_ARGUMENT);
  return checkReadConfig(kZson, *config, !(config->Flags & ~kFlags) && config->MaxDecodedBytes);
}

// Expects a configuration that checkConfig has passed. With kCheck no tree is built, and
// zrtZsonValid uses the result only as a yes or no.
zvalue* readText(zstrview text, const zzsonreadconfig& config, RecordStream& stream,
                 Reading reading) {
  const ScanConfig settings = scanConfig(kZson, config, stream);
  // The builder's scan gets the configuration twice: WithTags takes the first and passes the
  // second on to ZsonBuilder.
  return reading == Reading::kCheck ? scan<WithTags<ZsonValidator>>(text, settings, &config)
                                    : scan<WithTags<ZsonBuilder>>(text, settings, &config, &config);
}

}  // namespace zrt::value

using namespace zrt;
using namespace zrt::value;

void zrtZsonReadConfigInit(zzsonreadconfig* config) {
  if (!config) return zrtSetErrorKind(ZERR_ARGUMENT);
  *config = kDefaults;
}

zvalue* zrtZsonRead(zstrview text, const zzsonreadconfig* config) {
  if (!checkConfig(config)) return nullptr;
  NameCache names(text.Size);
  RecordStream alone{.names = &names};
  return readText(text, *config, alone, Reading::kBuild);
}

zvalue* zrtZsonParse(zstrview text) { return zrtZsonRead(text, &kDefaults); }

zvalue* zrtZsonReadFile(cstr path, const zzsonreadconfig* config) {
  return readFile(kZson, path, config, checkConfig, zrtZsonRead);
}

zvalue* zrtZsonParseFile(cstr path) { return zrtZsonReadFile(path, &kDefaults); }

// Repeated keys don't count against the text: {"a":1,"a":2} is valid here, though zrtZsonParse
// refuses it. Custom tags are invalid, since kDefaults doesn't allow them.
bool zrtZsonValid(zstrview text) {
  RecordStream alone;
  return readText(text, kDefaults, alone, Reading::kCheck);
}

zzsonvisitresult zrtZsonVisit(zstrview text, const zzsonreadconfig* config, zzsonvisitproc visit,
                              ptr data) {
  if (!visit) return fail(ZERR_ARGUMENT).as(ZZSON_VISIT_ERROR);
  if (!checkConfig(config)) return ZZSON_VISIT_ERROR;
  RecordStream alone;
  // Events go out while the text is scanned, so visit may have seen some before an error is
  // returned.
  return scan<WithTags<ZsonVisitor>>(text, scanConfig(kZson, *config, alone), config, visit, data);
}

bool zrtZsonErrorLocation(const zerror* error, zzsonlocation* location) {
  return errorLocation(kZson, error, location);
}
