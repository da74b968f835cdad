// From tags to nodes, in one pass. The blocks that are open stand on a stack of their own.
#include "zrt/core/concat.h"
#include "zrt/file.h"
#include "zrt/template/expression.h"
#include "zrt/template/scanner.h"

namespace zrt::templates {
namespace {

// No registry is named, so with these every function tag and every unknown control word fails as
// not registered.
constexpr ztemplateconfig kDefaults = {.Open = {"{", 1},
                                       .Close = {"}", 1},
                                       .MaxSourceBytes = ZTEMPLATE_SOURCE_DEFAULT,
                                       .MaxNodes = ZTEMPLATE_NODES_DEFAULT,
                                       .MaxPathSegments = ZTEMPLATE_PATH_SEGMENTS_DEFAULT,
                                       .MaxPathDepth = ZTEMPLATE_PATH_DEPTH_DEFAULT,
                                       .MaxExpressions = ZTEMPLATE_EXPRESSIONS_DEFAULT,
                                       .MaxBlockDepth = ZTEMPLATE_BLOCK_DEPTH_DEFAULT,
                                       .MaxExpressionDepth = ZTEMPLATE_EXPRESSION_DEPTH_DEFAULT,
                                       .MaxArguments = ZTEMPLATE_ARGUMENTS_DEFAULT,
                                       .MaxCallArguments = ZTEMPLATE_CALL_ARGUMENTS_DEFAULT};

// The two travel together, so that an open block can carry the error to report if a later tag
// doesn't fit it.
struct Complaint {
  cstr operation, message;
};

// For words that take no arguments but were given some.
constexpr Complaint kMalformed{"compile-control", "unknown or malformed template control tag"};
// For a block whose tags don't fit it.
constexpr Complaint kBadIf{"compile-if", "invalid template if branch structure"};
constexpr Complaint kBadFor{
    "compile-for",
    "template for requires start, end and optional step expressions followed by end"};
constexpr Complaint kBadForeach{"compile-foreach",
                                "template foreach requires one expression followed by end"};
constexpr Complaint kBadDefine{"compile-define",
                               "template definition requires one matching end tag"};
constexpr Complaint kBadExtension{"compile-extension",
                                  "template extension block requires one matching end tag"};

// Nodes are stored flat, in source order. The body of a block runs from the node behind it up to
// its `end`: in "{#if:x}b{#end}c" the IF is node 0 with `end` 2, "b" is node 1 and "c" is node 2.
// All links are indexes, because the vectors move as they grow. A failure may leave the template
// half built, and the caller discards it.
class Compiler {
 public:
  Compiler(ztemplate& target, const ztemplateconfig& config)
      : target_(target),
        source_(target.source),
        config_(config),
        scanner_(source_, asText(config.Open), asText(config.Close)),
        parser_(target, config) {}

  bool run() {
    while (!scanner_.rest().empty()) {
      // Empty text means that a tag stands next, so each round either adds one text node or reads
      // one tag.
      const string_view text = scanner_.takeText();
      Tag tag;
      if (text.empty() ? !scanner_.takeTag(tag) || !readTag(tag)
                       : !add({.type = ZTEMPLATE_NODE_TEXT, .source = text, .text = text})) {
        return false;
      }
    }
    // The rest is empty by now, so the error points at the end of the source.
    return blocks_.empty() ||
           failSyntax({"compile-control", "template block has no end tag"}, scanner_.rest());
  }

 private:
  // A block whose end tag is still to come. `node` is an index, as a pointer would not survive the
  // nodes added for the body.
  struct Block {
    uint32 node;
    Complaint misfit;
    Branch branch;  // Of an IF: the one under way, and the one before it.
    uint32 previousBranch = kNone;
  };

  // The first byte inside the tag decides its kind, so the tag must not be empty inside. A byte
  // that isn't known here is reported as a bad output tag.
  bool readTag(const Tag& tag) {
    const string_view content = tag.inner.substr(1);
    switch (tag.inner[0]) {
      case '$':
        return readOutput(tag.whole, content, ZTEMPLATE_OUTPUT_TEXT);
      case '%':
        return readOutput(tag.whole, content, ZTEMPLATE_OUTPUT_NUMBER);
      case '&':
        return readOutput(tag.whole, content, ZTEMPLATE_OUTPUT_TIME);
      case '?':
        return readInlineIf(tag.whole, content);
      case '@':
        // The head is what stands before the first colon, the tail all that follows, further
        // colons included.
        return readFunction(tag.whole, {content, content.find(':')});
      case '#':
        return readControl(tag.whole, {content, content.find(':')});
      default:
        return failOutput(tag.whole);
    }
  }

  bool readOutput(string_view tag, string_view content, ztemplateoutputtype output) {
    // Only an unescaped colon ends the path. "%price:0.00" has the path "price" and the format
    // "0.00", while a text output takes no format and refuses even a lone colon.
    const auto [path, format, hasColon] = Halves(content, findUnescaped(content, ":"));
    if (path.empty() || (hasColon && output == ZTEMPLATE_OUTPUT_TEXT)) return failOutput(tag);
    Node node{
        .type = ZTEMPLATE_NODE_OUTPUT, .source = tag, .expressionSource = path, .output = output};
    // The node is added last, since `add` stores a copy and later changes to `node` would be lost.
    return parser_.parsePath(path, node.parts) && target_.unescape(format, node.text) && add(node);
  }

  bool readInlineIf(string_view tag, string_view content) {
    string_view parts[3];
    const size_t count = ArgumentList(source_, content).takeUpToThree(parts);
    // Zero means that taking the list apart has failed, and that the error is set already.
    if (count == 0) return false;
    // The condition must not be empty, but either text may be.
    if (count < 3 || parts[0].empty()) {
      return failSyntax({"compile-inline-if",
                         "inline template condition requires expression, true text and false text"},
                        tag);
    }
    Node node{ZTEMPLATE_NODE_INLINE_IF, tag, parts[0]};
    // `text` holds what is shown if the condition is true, `otherText` what is shown if not.
    return parser_.parse(parts[0], node.expressions[0]) && target_.unescape(parts[1], node.text) &&
           target_.unescape(parts[2], node.otherText) && add(node);
  }

  // ---- Control words ----

  bool readControl(string_view tag, const Halves& halves) {
    // The built-in words are compared first, so an extension registered under one of them is not
    // reached from a control tag.
    const string_view word = halves.head, arguments = halves.tail;
    if (word == "if") return openIf(tag, arguments);
    if (word == "for") return openFor(tag, arguments);
    if (word == "foreach") return openForeach(tag, arguments);
    if (word == "define") return openDefine(tag, arguments);
    if (word == "include") return readInclude(tag, arguments);
    // These three share one path, because each ends the body before it.
    if (word == "elseif" || word == "else" || word == "end") return endBody(tag, word, arguments);
    // A word that isn't built in may still be a registered statement.
    if (word != "raw" && word != "break" && word != "continue") return readStatement(tag, halves);
    if (!arguments.empty()) return failSyntax(kMalformed, tag);
    if (word != "raw")
      return add({word == "break" ? ZTEMPLATE_NODE_BREAK : ZTEMPLATE_NODE_CONTINUE, tag});
    Node node{ZTEMPLATE_NODE_RAW, tag};
    // Takes the body straight from the scanner, so tags inside it are never compiled. It has to
    // come before `add`, which copies the node.
    return scanner_.takeRawBody(node.source, node.text) && add(node);
  }

  bool openIf(string_view tag, string_view condition) {
    // The block is opened first, unlike in the loops below, because readCondition stores its
    // result in the block on top of the stack.
    return open({ZTEMPLATE_NODE_IF, tag}, kBadIf) && readCondition(tag, condition);
  }

  // Serves both `if` and `elseif`. It needs the block on top to be an IF whose current branch has
  // no condition yet.
  bool readCondition(string_view tag, string_view condition) {
    if (condition.empty())
      return failSyntax({"compile-if", "template if branch requires a condition"}, tag);
    return parser_.parse(condition, blocks_.back().branch.condition);
  }

  bool openFor(string_view tag, string_view arguments) {
    string_view parts[3];
    const size_t count = ArgumentList(source_, arguments).takeUpToThree(parts);
    // With a count of zero the error is set already and must not be replaced; a single part is the
    // misfit reported here.
    if (count < 2) return count != 0 && failSyntax(kBadFor, tag);
    Node node{ZTEMPLATE_NODE_FOR, tag};
    // Start, end and step go in as they come. Without a step the third expression keeps its
    // initial value.
    for (size_t i = 0; i < count; ++i) {
      if (!parser_.parse(parts[i], node.expressions[i])) return false;
    }
    return open(node, kBadFor);
  }

  bool openForeach(string_view tag, string_view operand) {
    if (operand.empty()) return failSyntax(kBadForeach, tag);
    Node node{ZTEMPLATE_NODE_FOREACH, tag, operand};
    return parser_.parse(operand, node.expressions[0]) && open(node, kBadForeach);
  }

  bool openDefine(string_view tag, string_view quoted) {
    // Three bytes are the least for a quoted name that isn't empty. The closing quote has to be
    // the last byte: in a quoted ab, 4 bytes long, it is found at offset 2 behind the opening one,
    // which is 4 - 2. A quote found earlier means that something follows the string.
    if (quoted.size() < 3 || !isQuote(quoted[0]) ||
        findUnescaped(quoted.substr(1), quoted.substr(0, 1)) != quoted.size() - 2) {
      return failSyntax(
          {"compile-define", "template definition name must be one non-empty quoted string"},
          quoted);
    }
    Node node{ZTEMPLATE_NODE_DEFINE, tag};
    // The name is stored unescaped, so two spellings of one name count as duplicates in endBody.
    return target_.unescape(quoted.substr(1, quoted.size() - 2), node.text) &&
           open(node, kBadDefine);
  }

  // The name is an expression, so whether such a template exists can't be told here.
  bool readInclude(string_view tag, string_view name) {
    if (name.empty())
      return failSyntax({"compile-include", "template include requires one name expression"}, tag);
    Node node{ZTEMPLATE_NODE_INCLUDE, tag, name};
    return parser_.parse(name, node.expressions[0]) && add(node);
  }

  // ---- Blocks ----

  bool open(const Node& node, Complaint misfit) {
    // Checked before the node is added. Extension blocks report it under their own operation.
    if (blocks_.size() == config_.MaxBlockDepth) {
      return source_.failLimit(node.extension ? "compile-extension" : "compile-control",
                               "template block depth limit exceeded", node.source);
    }
    // Has to be read before `add`, which makes this the index of the block's own node. The body
    // begins one further on, and so does the first branch.
    const uint32 index = target_.nodes.size();
    return add(node) && blocks_.push({index, misfit, {kNone, index + 1}});
  }

  // Ends the body under way for `elseif`, `else` and `end`. Only `end` closes the block; the other
  // two begin the next branch in it.
  bool endBody(string_view tag, string_view word, string_view arguments) {
    if (blocks_.empty()) {
      return failSyntax({"compile-control", "template branch or end appears outside a block"}, tag);
    }
    // Only `elseif` takes an argument, and readCondition reports it if that is missing.
    if (word != "elseif" && !arguments.empty()) return failSyntax(kMalformed, tag);
    Block& block = blocks_.back();
    // The reference stays good because no node is added in this function.
    Node& node = target_.nodes[block.node];
    // Grows with each branch tag, and so covers the whole block once `end` is reached.
    node.source = spanning(node.source, tag);
    // Set again at each branch tag. The value at `end` is the one that stays.
    node.end = target_.nodes.size();
    // Only an IF ever has a condition here, and not once its `else` has begun. That refuses a
    // second `else`, an `elseif` behind `else`, and either of them in a loop or definition.
    const bool mayBranch = block.branch.condition != kNone;
    if (word != "end" && !mayBranch) return failSyntax(block.misfit, node.source);
    // Has to come before readCondition, as it stores the finished branch and clears the block's
    // own for the new condition.
    if (node.type == ZTEMPLATE_NODE_IF && !endBranch(block, node)) return false;
    // After `else` the condition stays kNone, which marks the branch that needs none.
    if (word != "end") return word == "else" || readCondition(tag, arguments);

    // Copied out, since `block` refers to an element that the next line removes.
    const uint32 index = block.node;
    blocks_.pop();
    if (node.type != ZTEMPLATE_NODE_DEFINE) return true;
    // A definition gets its name only at its end tag. If one encloses another of the same name,
    // the inner is recorded first and the outer is reported.
    if (target_.definitions.find(node.text) == kNone)
      return target_.definitions.add(node.text, index);
    return failSyntax({"compile-define", "template definition name is duplicated"}, node.source);
  }

  // Stores the finished branch and links it behind the one before. The branches of an IF need not
  // be neighbours: with another IF inside its second branch, the outer one owns 0 and 2 and the
  // inner one 1, hence the links.
  bool endBranch(Block& block, Node& node) {
    Vector<Branch>& branches = target_.branches;
    // Branches have no limit of their own and share the number set for nodes.
    if (branches.size() == config_.MaxNodes) {
      return source_.failLimit("compile-if", "template branch limit exceeded", node.source);
    }
    // The first branch hangs on the node itself, each later one on its predecessor.
    uint32& link =
        block.previousBranch == kNone ? node.parts.first : branches[block.previousBranch].next;
    // The link is written before the push, which may move the branches and leave `link` dangling.
    block.previousBranch = link = branches.size();
    block.branch.end = node.end;
    // The next branch begins at the node where this one ended, without a condition so far.
    return branches.push(std::exchange(block.branch, {kNone, node.end}));
  }

  // ---- Extensions ----

  const ztemplateextension* findExtension(string_view name, bool isFunction) const {
    return target_.registry ? target_.registry->find(name, isFunction) : nullptr;
  }

  bool readFunction(string_view tag, const Halves& call) {
    // A malformed name is told apart from a well-formed one that nobody registered.
    if (!isName(call.head))
      return failSyntax({"compile-function", "invalid template function tag"}, tag);
    if (auto* extension = findExtension(call.head, true))
      return readExtension(tag, call, *extension);
    return source_.fail(ZERR_NOT_FOUND, ZTEMPLATE_ERROR_UNDEFINED, "compile-function",
                        "template function is not registered", call.head);
  }

  bool readStatement(string_view tag, const Halves& call) {
    if (auto* extension = findExtension(call.head, false))
      return readExtension(tag, call, *extension);
    return source_.fail(ZERR_NOT_FOUND, ZTEMPLATE_ERROR_UNDEFINED, "compile-statement",
                        "template statement extension is not registered", tag);
  }

  // Gathers the arguments, then goes by the type: a block stays open until its end tag, a raw
  // block takes its body at once, and the rest is complete with its tag.
  bool readExtension(string_view tag, const Halves& call, const ztemplateextension& extension) {
    // The arguments of one call stand side by side in the template, from the present end on.
    // `extension` points into the registry, which the template holds a reference to.
    Node node{.type = ZTEMPLATE_NODE_EXTENSION,
              .source = tag,
              .text = call.head,
              .parts = {uint32(target_.arguments.size())},
              .extension = &extension};
    // Without a colon there are no arguments. The count rises only after an argument is stored, so
    // readArgument sees just the earlier ones.
    for (ArgumentList list(source_, call.tail); call.hasColon && !list.done(); ++node.parts.count) {
      string_view argument;
      if (!list.take(argument) || !readArgument(argument, node.parts, call.tail)) return false;
    }
    // Can be checked only now that the whole list is read.
    if (node.parts.count < extension.MinArguments || node.parts.count > extension.MaxArguments) {
      return source_.fail(ZERR_RANGE, ZTEMPLATE_ERROR_SYNTAX, "compile-extension",
                          "template extension argument count is outside its registered range", tag);
    }
    if (extension.Type == ZTEMPLATE_EXTENSION_BLOCK) return open(node, kBadExtension);
    const bool isRaw = extension.Type == ZTEMPLATE_EXTENSION_RAW_BLOCK;
    return (!isRaw || scanner_.takeRawBody(node.source, node.otherText)) && add(node);
  }

  bool readArgument(string_view text, Range earlier, string_view list) {
    constexpr cstr kOperation = "compile-extension";
    // One limit is for this call, the other for all calls of the template together.
    if (earlier.count == config_.MaxCallArguments ||
        target_.arguments.size() == config_.MaxArguments) {
      return source_.failLimit(kOperation, "template extension argument limit exceeded", list);
    }
    // Cuts the name off `text`, which leaves the expression alone. The name is empty for a
    // positional argument.
    const string_view name = takeArgumentName(text);
    if (text.empty())
      return failSyntax({kOperation, "template extension contains an empty argument"}, list);
    // Positional arguments are left out, as their empty names would all count as duplicates.
    if (!name.empty() && std::ranges::count(earlier.of(target_.arguments), name, &Argument::name)) {
      return source_.fail(ZERR_EXISTS, ZTEMPLATE_ERROR_SYNTAX, kOperation,
                          "template extension named argument is duplicated", name);
    }
    Argument argument{name, text};
    return parser_.parse(text, argument.expression) && target_.arguments.push(argument);
  }

  // Takes a copy, because it fills in `end`. At first that is the next node, meaning no body;
  // endBody raises it for blocks.
  bool add(Node node) {
    if (target_.nodes.size() == config_.MaxNodes) {
      return source_.failLimit("compile", "template node limit exceeded", node.source);
    }
    node.end = target_.nodes.size() + 1;
    return target_.nodes.push(node);
  }

  Failed failSyntax(Complaint complaint, string_view piece) const {
    return source_.failSyntax(complaint.operation, complaint.message, piece);
  }
  Failed failOutput(string_view tag) const {
    return failSyntax({"compile-output", "invalid template output tag"}, tag);
  }

  ztemplate& target_;
  // Declared ahead of the scanner, which is built from it.
  const Source& source_;
  const ztemplateconfig& config_;
  Scanner scanner_;
  ExpressionParser parser_;
  Vector<Block> blocks_;
};

// Zero is refused for each limit and for both delimiters. None may exceed what the uint32 indexes
// can count.
bool checkConfig(const ztemplateconfig* c) {
  if (!c || !isValid(c->Open) || !isValid(c->Close)) return fail(ZERR_ARGUMENT);
  const size_t sizes[] = {c->Open.Size,      c->Close.Size,      c->MaxSourceBytes,
                          c->MaxNodes,       c->MaxPathSegments, c->MaxPathDepth,
                          c->MaxExpressions, c->MaxBlockDepth,   c->MaxExpressionDepth,
                          c->MaxArguments,   c->MaxCallArguments};
  return std::ranges::all_of(sizes, [](size_t size) { return size >= 1 && size <= UINT32_MAX; }) ||
         kErrors.fail(ZERR_ARGUMENT, ZTEMPLATE_ERROR_CONFIG, "compile",
                      "invalid template compile configuration");
}

}  // namespace
}  // namespace zrt::templates

using namespace zrt;
using namespace zrt::templates;

void zrtTemplateConfigInit(ztemplateconfig* config) {
  if (!config) return zrtSetErrorKind(ZERR_ARGUMENT);
  *config = kDefaults;
}

ztemplate* zrtTemplateCompileConfig(zstrview source, const ztemplateconfig* config) {
  if (!isValid(source)) return fail(ZERR_ARGUMENT);
  if (!checkConfig(config)) return nullptr;
  if (source.Size > config->MaxSourceBytes) {
    return kErrors.fail(ZERR_RANGE, ZTEMPLATE_ERROR_LIMIT, "compile",
                        "template source exceeds its byte limit");
  }
  TemplatePtr compiled(new (onHeap()) ztemplate);
  if (!compiled || !(compiled->text = concat({asText(source)}))) return nullptr;
  // Must refer to the copy and not to the caller's text, since nodes, arguments and expressions
  // keep views into it. The caller may free its own afterwards.
  compiled->source.text = {compiled->text.get(), source.Size};
  if (config->Registry) {
    // Nodes point at extensions in the registry, so the template keeps it alive.
    compiled->registry.reset(zrtTemplateRegistryRef(config->Registry));
    if (!compiled->registry) return nullptr;
  }
  // On failure the half-built template is freed with all it holds.
  return Compiler(*compiled, *config).run() ? compiled.release() : nullptr;
}

ztemplate* zrtTemplateCompile(zstrview source) {
  return zrtTemplateCompileConfig(source, &kDefaults);
}

ztemplate* zrtTemplateCompileFileConfig(cstr path, const ztemplateconfig* config) {
  size_t size;
  // The configuration is checked before its byte limit is read. The file's bytes are needed only
  // during the call, as compiling copies them.
  Owned<uint8> text(checkConfig(config) ? zrtFileReadAllLimit(path, config->MaxSourceBytes, &size)
                                        : nullptr);
  return text ? zrtTemplateCompileConfig({reinterpret_cast<cstr>(text.get()), size}, config)
              : nullptr;
}

ztemplate* zrtTemplateCompileFile(cstr path) {
  return zrtTemplateCompileFileConfig(path, &kDefaults);
}
