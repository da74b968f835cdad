// The grammar of JSON and ZSON, and their limits. One pass reports each value to a handler and
// builds nothing itself; validating, visiting and building a tree are three handlers.
//
// A handler has `bool scalar(Event)`, `bool open(Event)` and `bool close(Event)`, where false ends
// the run, and `kWantsText`, without which strings are checked but not decoded. A handler that
// also has `bool tag(Event, name)`, whose token is the payload, gets ZSON read to it.
#pragma once

#include "zrt/value/lexer.h"
#include "zrt/value/walk.h"

namespace zrt::value {

// Valid while the handler runs.
struct Event {
  const char* place;  // The value's first byte, or the closing bracket.
  size_t depth;
  zvaluekey key;  // NONE for the root, a set's member, and when a container closes.
  Token token;    // For a container, only the kind.
};

template <class Handler>
class Scanner {
 public:
  Scanner(Lexer& lexer, Handler& handler) : lexer_(lexer), handler_(handler) {}

  // Flattened, because most tokens take less time than the calls between the steps would.
  [[gnu::flatten]] bool run() {
    if (!lexer_.skipBlanks()) return false;
    for (event_.key = {};;) {
      if (!readValue() || !skipToItem()) return false;
      if (frames_.empty()) break;
      if (!readKey()) return false;
    }
    lexer_.config.stream.valuesLeft -= values_;
    return lexer_.atEnd() || lexer_.failSyntax("unexpected bytes after root value");
  }

 private:
  static constexpr bool kReadsZson = requires { &Handler::tag; };

  struct Frame {
    bool isMapping() const { return closer == '}'; }
    zvaluetype kind;
    char closer;
    size_t count;
  };

  // Reads a scalar, or opens a container.
  bool readValue() {
    if (values_++ == lexer_.config.maxValues) {
      return lexer_.failLimit("JSON value count exceeds configured limit");
    }
    event_.place = lexer_.position();
    event_.depth = frames_.size();
    const char first = lexer_.peek();
    if (first == '"') {
      event_.token.kind = ZVALUE_STRING;
      return readString(stringScratch_, event_.token.text) && handler_.scalar(event_);
    }
    if (first == '{') return open(ZVALUE_OBJECT, '}');
    if (first == '[') return open(ZVALUE_ARRAY, ']');
    if (first == '-' || ascii::isDigit(first)) {
      return lexer_.readNumber(event_.token) && handler_.scalar(event_);
    }
    if (readKeyword()) return handler_.scalar(event_);
    if constexpr (kReadsZson) {
      if (beginsName(first)) return readNamed();
    }
    return lexer_.failSyntax(lexer_.atEnd() ? "expected JSON value"
                                            : "unexpected byte where a value was required");
  }

  bool readKeyword() {
    if (lexer_.skipKeyword("true")) {
      event_.token = {ZVALUE_BOOL, true};
    } else if (lexer_.skipKeyword("false")) {
      event_.token = {ZVALUE_BOOL, false};
    } else if (lexer_.skipKeyword("null")) {
      event_.token = {ZVALUE_NULL};
    } else {
      return false;
    }
    return true;
  }

  // A set, an integer map or a tag.
  bool readNamed() {
    constexpr cstr kTooDeep = "ZSON nesting exceeds configured depth";
    const std::string_view name = lexer_.readName();
    if (name == "set" && lexer_.peek() == '[') return open(ZVALUE_SET, ']', kTooDeep);
    if (name == "intmap" && lexer_.peek() == '{') return open(ZVALUE_INT_MAP, '}', kTooDeep);
    if (!skip('(', "expected ZSON tag payload") ||
        !expectString(stringScratch_, event_.token.text) || !lexer_.skipBlanks()) {
      return false;
    }
    if (lexer_.peek() != ')') return lexer_.failSyntax("expected end of ZSON tag payload");
    lexer_.advance();
    return handler_.tag(event_, name);
  }

  bool expectString(Vector<char>& scratch, std::string_view& text) {
    if (lexer_.peek() != '"') return lexer_.failSyntax("expected JSON string");
    return readString(scratch, text);
  }

  bool readString(Vector<char>& scratch, std::string_view& text) {
    return lexer_.readString(Handler::kWantsText ? &scratch : nullptr, text);
  }

  bool open(zvaluetype kind, char closer, cstr tooDeep = "JSON nesting exceeds configured depth") {
    if (frames_.size() == lexer_.config.maxDepth) return lexer_.failLimit(tooDeep);
    lexer_.advance();
    event_.token = {kind};
    return frames_.push({kind, closer, 0}) && handler_.open(event_);
  }

  bool close() {
    event_ = {lexer_.position(), frames_.size() - 1, {}, {frames_.back().kind}};
    frames_.pop();
    lexer_.advance();
    return handler_.close(event_);
  }

  // Moves to the next item, closing the containers that end before it. After the root that is all.
  bool skipToItem() {
    while (lexer_.skipBlanks()) {
      if (frames_.empty()) return true;
      const Frame& frame = frames_.back();
      if (lexer_.peek() != frame.closer) {
        if (frame.count == 0) return true;
        if (!skipComma(frame)) return false;
        if (lexer_.peek() != frame.closer) return true;
        if (!lexer_.config.trailingComma) return lexer_.failSyntax("trailing comma is disabled");
      }
      if (!close()) return false;
    }
    return false;
  }

  bool skipComma(const Frame& frame) {
    return skip(',', frame.isMapping() ? "expected comma or end of mapping"
                                       : "expected comma or end of sequence");
  }

  // Moves past a punctuation mark and the blanks behind it.
  bool skip(char mark, cstr complaint) {
    if (lexer_.peek() != mark) return lexer_.failSyntax(complaint);
    lexer_.advance();
    return lexer_.skipBlanks();
  }

  // Counts an item of the innermost container and, in a mapping, reads up to its value.
  bool readKey() {
    Frame& frame = frames_.back();
    if (frame.count == lexer_.config.maxItems) {
      return lexer_.failLimit(frame.isMapping() ? "mapping exceeds configured item limit"
                                                : "sequence exceeds configured item limit");
    }
    const size_t index = frame.count++;
    if (kReadsZson && frame.kind == ZVALUE_SET) {
      event_.key = {};
      return true;
    }
    if (!frame.isMapping()) {
      event_.key.Type = ZVALUE_KEY_INDEX;
      event_.key.Index = index;
      return true;
    }
    return (kReadsZson && frame.kind == ZVALUE_INT_MAP ? readIntegerKey() : readNameKey()) &&
           lexer_.skipBlanks() && skip(':', "expected colon after mapping key");
  }

  bool readNameKey() {
    std::string_view name;
    if (!expectString(nameScratch_, name)) return false;
    event_.key.Type = ZVALUE_KEY_STRING;
    event_.key.String = strView(name);
    return true;
  }

  bool readIntegerKey() {
    Token number;
    if (!lexer_.readNumber(number)) return false;
    event_.key.Type = ZVALUE_KEY_INT;
    event_.key.Integer = number.bits;
    return number.kind == ZVALUE_INT ||
           lexer_.failAt(lexer_.position(), ZERR_VALUE, lexer_.config.format.number,
                         "integer map key must fit int64");
  }

  Lexer& lexer_;
  Handler& handler_;
  Event event_{};
  Path<Frame> frames_;
  size_t values_ = 0;
  Vector<char> nameScratch_, stringScratch_;  // Two, because an event may have both.
};

// Runs a `Handler(lexer, arguments...)` over a text. The result is the handler's `result(bool)`.
template <class Handler>
auto scan(zstrview text, const ScanConfig& config, auto... arguments) {
  const bool valid = isValid(text) || fail(ZERR_ARGUMENT);
  const bool fits = valid && (text.Size <= config.maxInputBytes ||
                              config.format.errors.fail(ZERR_RANGE, config.format.limit, "read",
                                                        "input exceeds configured limit"));
  Lexer lexer(fits ? asText(text) : "", config);
  Handler handler(lexer, arguments...);
  return handler.result(fits && Scanner(lexer, handler).run());
}

}  // namespace zrt::value
