// Reading JSON: into a tree, as events, or only to check it.
#include "zrt/value/text_file.h"
#include "zrt/value/text_read.h"
#include "zrt/value/tree_builder.h"

namespace zrt::value {
namespace {

// Fields not named here are zero, among them the flags, so comments and trailing commas are off by
// default.
constexpr zjsonreadconfig kDefaults = {.MaxDepth = ZJSON_DEPTH_DEFAULT,
                                       .MaxInputBytes = ZJSON_INPUT_DEFAULT,
                                       .MaxStringBytes = ZJSON_STRING_DEFAULT,
                                       .MaxValues = ZJSON_VALUES_DEFAULT,
                                       .MaxContainerItems = ZJSON_CONTAINER_DEFAULT};

class JsonVisitor : public Visitor<zjsonevent, zjsonvisitaction, zjsonvisitresult> {
 public:
  using Visitor::Visitor;

  bool scalar(const Event& event) {
    // The cast below turns a value kind into an event type, which works only while these numbers
    // match. Unsigned integers aren't covered, so they are mapped by hand.
    static_assert(int{ZJSON_EVENT_NULL} == ZVALUE_NULL && int{ZJSON_EVENT_BOOL} == ZVALUE_BOOL &&
                  int{ZJSON_EVENT_INT} == ZVALUE_INT && int{ZJSON_EVENT_FLOAT} == ZVALUE_FLOAT &&
                  int{ZJSON_EVENT_STRING} == ZVALUE_STRING);
    zvaluetype kind = event.token.kind;
    zjsonevent out = withValueOf(event.token);
    out.Type = kind == ZVALUE_UINT ? ZJSON_EVENT_UINT : zjsoneventtype(kind);
    return pass(event, out);
  }

  bool open(const Event& event) {
    bool isArray = event.token.kind == ZVALUE_ARRAY;
    return pass(event, {isArray ? ZJSON_EVENT_ARRAY_BEGIN : ZJSON_EVENT_OBJECT_BEGIN});
  }

  bool close(const Event& event) {
    bool isArray = event.token.kind == ZVALUE_ARRAY;
    return pass(event, {isArray ? ZJSON_EVENT_ARRAY_END : ZJSON_EVENT_OBJECT_END});
  }

 private:
  bool pass(const Event& event, zjsonevent out) {
    // An object member gets a name and an array item an index. A root value has neither, and its
    // index stays 0, so the depth is needed to tell it from a first item.
    out.HasName = event.key.Type == ZVALUE_KEY_STRING;
    if (out.HasName) out.Name = event.key.String;
    if (event.key.Type == ZVALUE_KEY_INDEX) out.Index = event.key.Index;
    return deliver(event, out);
  }
};

}  // namespace

bool checkConfig(const zjsonreadconfig* config) {
  constexpr uint32 kFlags = ZJSON_READ_COMMENTS | ZJSON_READ_TRAILING_COMMA;
  // Any flag bit outside the two known ones makes the last argument false.
  return config ? checkReadConfig(kJson, *config, !(config->Flags & ~kFlags)) : fail(ZERR_ARGUMENT);
}

zvalue* readText(zstrview text, const zjsonreadconfig& config, RecordStream& stream,
                 Reading reading) {
  const ScanConfig settings = scanConfig(kJson, config, stream);
  // The duplicate policy reaches only the tree builder. A check therefore accepts repeated names
  // that a read with the same settings may refuse.
  return reading == Reading::kCheck ? scan<Validator>(text, settings)
                                    : scan<TreeBuilder>(text, settings, config.Duplicate);
}

}  // namespace zrt::value

using namespace zrt;
using namespace zrt::value;

void zrtJsonReadConfigInit(zjsonreadconfig* config) {
  if (!config) return zrtSetErrorKind(ZERR_ARGUMENT);
  *config = kDefaults;
}

zvalue* zrtJsonRead(zstrview text, const zjsonreadconfig* config) {
  if (!checkConfig(config)) return nullptr;
  // Declared before the stream that points to it, and in the same scope, so it lasts for the whole
  // read.
  NameCache names(text.Size);
  RecordStream alone{.names = &names};
  return readText(text, *config, alone, Reading::kBuild);
}

zvalue* zrtJsonParse(zstrview text) { return zrtJsonRead(text, &kDefaults); }

zvalue* zrtJsonReadFile(cstr path, const zjsonreadconfig* config) {
  return readFile(kJson, path, config, checkConfig, zrtJsonRead);
}

zvalue* zrtJsonParseFile(cstr path) { return zrtJsonReadFile(path, &kDefaults); }

bool zrtJsonValid(zstrview text) {
  RecordStream alone;
  // The returned pointer serves only as a yes or no. The defaults apply, so text that needs an
  // extension is invalid here.
  return readText(text, kDefaults, alone, Reading::kCheck);
}

zjsonvisitresult zrtJsonVisit(zstrview text, const zjsonreadconfig* config, zjsonvisitproc visit,
                              ptr data) {
  if (!visit) return fail(ZERR_ARGUMENT).as(ZJSON_VISIT_ERROR);
  // The settings are checked before `scanConfig` uses them, and the visitor isn't called if they
  // are refused.
  if (!checkConfig(config)) return ZJSON_VISIT_ERROR;
  RecordStream alone;
  // Like a check, a visit takes no duplicate policy, so it passes on each of two members with the
  // same name.
  return scan<JsonVisitor>(text, scanConfig(kJson, *config, alone), visit, data);
}

bool zrtJsonErrorLocation(const zerror* error, zjsonlocation* location) {
  return errorLocation(kJson, error, location);
}
