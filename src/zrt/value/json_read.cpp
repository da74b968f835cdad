// Reading JSON: into a tree, as events, or only to check it.
#include <cstdio>

#include "zrt/file.h"
#include "zrt/value/tree_builder.h"

namespace zrt::value {
namespace {

constexpr zjsonreadconfig kDefaults = {.MaxDepth = ZJSON_DEPTH_DEFAULT,
                                       .MaxInputBytes = ZJSON_INPUT_DEFAULT,
                                       .MaxStringBytes = ZJSON_STRING_DEFAULT,
                                       .MaxValues = ZJSON_VALUES_DEFAULT,
                                       .MaxContainerItems = ZJSON_CONTAINER_DEFAULT};

bool checkConfig(const zjsonreadconfig* config) {
  auto refuse = [](cstr message) {
    return kJson.errors.fail(ZERR_ARGUMENT, ZJSON_ERROR_CONFIG, "read", message);
  };
  if (!config) return fail(ZERR_ARGUMENT);
  if (config->Flags & ~(ZJSON_READ_COMMENTS | ZJSON_READ_TRAILING_COMMA) ||
      uint32(config->Duplicate) > ZJSON_DUPLICATE_REPLACE ||
      uint32(config->BigInteger) > ZJSON_BIGINT_FLOAT || config->MaxDepth == 0 ||
      config->MaxDepth > ZRT_VALUE_DEPTH_MAX || config->MaxInputBytes == 0 ||
      config->MaxStringBytes == 0 || config->MaxValues == 0 || config->MaxContainerItems == 0) {
    return refuse("invalid JSON read configuration");
  }
  return reservedAreZero(config->Reserved) ||
         refuse("reserved JSON read configuration fields must be zero");
}

ScanConfig scanConfig(const zjsonreadconfig& config) {
  return {.format = kJson,
          .comments = bool(config.Flags & ZJSON_READ_COMMENTS),
          .trailingComma = bool(config.Flags & ZJSON_READ_TRAILING_COMMA),
          .bigIntegerAsFloat = config.BigInteger == ZJSON_BIGINT_FLOAT,
          .maxDepth = config.MaxDepth,
          .maxInputBytes = config.MaxInputBytes,
          .maxStringBytes = config.MaxStringBytes,
          .maxValues = config.MaxValues,
          .maxItems = config.MaxContainerItems};
}

struct Validator {
  static constexpr bool kWantsText = false;
  explicit Validator(Lexer&) {}
  bool scalar(const Event&) { return true; }
  bool open(const Event&) { return true; }
  bool close(const Event&) { return true; }
  bool result(bool complete) { return complete; }
};

// Passes the events on to a caller's procedure.
class Visitor {
 public:
  static constexpr bool kWantsText = true;

  Visitor(Lexer& lexer, zjsonvisitproc visit, ptr data)
      : lexer_(lexer), visit_(visit), data_(data) {}

  bool scalar(const Event& event) {
    const Token& token = event.token;
    zjsonevent out{};
    if (token.kind == ZVALUE_STRING) {
      out.Value.String = strView(token.text);
    } else {
      out.Value.Unsigned = token.bits;
      out.Raw = strView(token.text);
    }
    static_assert(int{ZJSON_EVENT_NULL} == ZVALUE_NULL && int{ZJSON_EVENT_BOOL} == ZVALUE_BOOL &&
                  int{ZJSON_EVENT_INT} == ZVALUE_INT && int{ZJSON_EVENT_FLOAT} == ZVALUE_FLOAT &&
                  int{ZJSON_EVENT_STRING} == ZVALUE_STRING);
    out.Type = token.kind == ZVALUE_UINT ? ZJSON_EVENT_UINT : zjsoneventtype(token.kind);
    return deliver(event, out);
  }

  bool open(const Event& event) {
    bool isArray = event.token.kind == ZVALUE_ARRAY;
    return deliver(event, {isArray ? ZJSON_EVENT_ARRAY_BEGIN : ZJSON_EVENT_OBJECT_BEGIN});
  }

  bool close(const Event& event) {
    bool isArray = event.token.kind == ZVALUE_ARRAY;
    return deliver(event, {isArray ? ZJSON_EVENT_ARRAY_END : ZJSON_EVENT_OBJECT_END});
  }

  zjsonvisitresult result(bool complete) const {
    if (complete) return ZJSON_VISIT_DONE;
    return action_ == ZJSON_VISIT_STOP ? ZJSON_VISIT_STOPPED : ZJSON_VISIT_ERROR;
  }

 private:
  bool deliver(const Event& event, zjsonevent out) {
    out.Location = lexer_.locate(event.place);
    out.Depth = event.depth;
    out.HasName = event.key.Type == ZVALUE_KEY_STRING;
    if (out.HasName) out.Name = event.key.String;
    if (event.key.Type == ZVALUE_KEY_INDEX) out.Index = event.key.Index;
    runCallback(
        [&] {
          action_ = visit_(&out, data_);
          return action_ == ZJSON_VISIT_NEXT || action_ == ZJSON_VISIT_STOP;
        },
        [&] {
          lexer_.failAt(event.place, ZERR_STATE, kJson.state,
                        "text value visitor reported failure");
        });
    return action_ == ZJSON_VISIT_NEXT;
  }

  Lexer& lexer_;
  zjsonvisitproc visit_;
  ptr data_;
  zjsonvisitaction action_ = ZJSON_VISIT_NEXT;
};

}  // namespace
}  // namespace zrt::value

using namespace zrt;
using namespace zrt::value;

void zrtJsonReadConfigInit(zjsonreadconfig* config) {
  if (!config) return zrtSetErrorKind(ZERR_ARGUMENT);
  *config = kDefaults;
}

zvalue* zrtJsonRead(zstrview text, const zjsonreadconfig* config) {
  if (!checkConfig(config)) return nullptr;
  return scan<TreeBuilder>(text, scanConfig(*config), config->Duplicate);
}

zvalue* zrtJsonParse(zstrview text) { return zrtJsonRead(text, &kDefaults); }

zvalue* zrtJsonReadFile(cstr path, const zjsonreadconfig* config) {
  if (!path) return fail(ZERR_ARGUMENT);
  if (!checkConfig(config)) return nullptr;
  size_t size;
  Owned<uint8> text(zrtFileReadAllLimit(path, config->MaxInputBytes, &size));
  if (!text) {
    return kJson.errors.failWithCause(ZERR_IO, ZJSON_ERROR_IO, "read_file",
                                      "failed to read JSON file");
  }
  return zrtJsonRead({reinterpret_cast<cstr>(text.get()), size}, config);
}

zvalue* zrtJsonParseFile(cstr path) { return zrtJsonReadFile(path, &kDefaults); }

bool zrtJsonValid(zstrview text) { return scan<Validator>(text, scanConfig(kDefaults)); }

zjsonvisitresult zrtJsonVisit(zstrview text, const zjsonreadconfig* config, zjsonvisitproc visit,
                              ptr data) {
  if (!visit) return fail(ZERR_ARGUMENT).as(ZJSON_VISIT_ERROR);
  if (!checkConfig(config)) return ZJSON_VISIT_ERROR;
  return scan<Visitor>(text, scanConfig(*config), visit, data);
}

bool zrtJsonErrorLocation(const zerror* error, zjsonlocation* location) {
  if (!error || !location) return fail(ZERR_ARGUMENT);
  zjsonlocation found;
  if (std::string_view(zrtErrorDomain(error)) != kJson.errors.name ||
      std::sscanf(zrtErrorData(error), "offset=%zu;line=%zu;column=%zu", &found.Offset, &found.Line,
                  &found.Column) != 3) {
    return false;
  }
  *location = found;
  return true;
}
