// Text lines on standard output and standard error. A line and its colour are one console write,
// so nothing that the process prints elsewhere comes between them.
#include "zrt/console.h"
#include "zrt/environment.h"
#include "zrt/log/format.h"
#include "zrt/log/serial_sink.h"

namespace zrt::log {
namespace {

constexpr Call kCreate{kLogErrors, ZLOG_ERROR_CONSOLE_CONFIG, "console-create"};
constexpr Call kWrite{kLogErrors, ZLOG_ERROR_CONSOLE_WRITE, "console-write"};
constexpr Call kFlush{kLogErrors, ZLOG_ERROR_CONSOLE_FLUSH, "console-flush"};

// By default a warning goes to standard output and an error to standard error, and the stream is
// flushed after each line.
constexpr zlogconsoleconfig kDefaults{
    ZLOG_INFO, ZLOG_CONSOLE_SPLIT, ZLOG_CONSOLE_COLOR_AUTO, ZLOG_ERROR, true, kFullText};

// By level.
constexpr cstr kColors[] = {"\e[90m", "\e[37;1m", "\e[39m", "\e[33m", "\e[31m", "\e[35m"};
// Resets all attributes, so the colour of one line doesn't reach whatever is printed next.
constexpr cstr kNoColor = "\e[0m";

bool isConfig(const zlogconsoleconfig& config) {
  return isThreshold(config.Level) && isThreshold(config.ErrorLevel) &&
         uint32(config.Target) <= ZLOG_CONSOLE_SPLIT &&
         uint32(config.Color) <= ZLOG_CONSOLE_COLOR_ALWAYS && isTextConfig(config.Text);
}

// A terminal takes U+0080 to U+009F for commands, and they would come past the escaping of ASCII.
bool appendPrintable(std::string_view text, text::StringBuilder& line) {
  // The text has to be valid UTF-8. There the byte C2 only ever starts a two-byte character, so
  // reading at + 1 stays inside the text and the search can't hit the middle of another character.
  size_t done = 0;
  for (size_t at = 0; (at = text.find('\xC2', at)) != text.npos; at += 2) {
    // C2 with A0 or above is U+00A0 to U+00BF, which is printable and stays. For C2 9B followed by
    // "7m" the pair becomes U+FFFD and "7m" is kept as plain text.
    if (uint8(text[at + 1]) >= 0xA0) continue;
    if (!line.append(text.substr(done, at - done)) || !line.append("\uFFFD")) return false;
    done = at + 2;
  }
  return line.append(text.substr(done));
}

// The text format cuts only at ASCII characters, so each piece can be repaired by itself.
bool appendRepaired(zbytesview piece, ptr builder) {
  return repairUtf8(asText(piece), [&](std::string_view run) {
    return appendPrintable(run, *static_cast<text::StringBuilder*>(builder));
  });
}

// Asks once, when the sink is made, whether the stream is a terminal. A stream that is redirected
// later keeps the old answer.
struct Stream {
  Stream(zconsolestream id, zlogconsolecolor mode)
      : id(id),
        terminal(zrtConsoleIsTerminal(id)),
        colored(mode == ZLOG_CONSOLE_COLOR_ALWAYS ||
                (mode == ZLOG_CONSOLE_COLOR_AUTO && terminal)) {}

  bool flush() const {
    return zrtConsoleFlush(id) || kFlush.wrap("failed to flush log console", ZERR_IO);
  }

  const zconsolestream id;
  // The order of declaration matters, since colored is initialized from terminal and id.
  const bool terminal, colored;
};

class ConsoleSink final : public SerialSink {
 public:
  explicit ConsoleSink(const zlogconsoleconfig& config)
      : SerialSink(Kind::kConsole, ZLOG_FILE_BUFFER_LIMIT_DEFAULT),
        config_(config),
        output_(ZCONSOLE_STDOUT, config.Color),
        errors_(ZCONSOLE_STDERR, config.Color) {}

 private:
  const Stream& streamFor(zloglevel level) const {
    // ErrorLevel itself already goes to standard error. It has no effect for the other two
    // targets.
    if (config_.Target == ZLOG_CONSOLE_SPLIT) return level < config_.ErrorLevel ? output_ : errors_;
    return config_.Target == ZLOG_CONSOLE_STDOUT ? output_ : errors_;
  }

  bool format(const zlogrecord& record, const Stream& stream) {
    // Only a terminal gets repaired text. A file or pipe gets the bytes as the text format writes
    // them, even when colour is forced on.
    zlogwriteproc append = stream.terminal ? appendRepaired : appendTo;
    // The colour codes go into the same buffer as the line, and the reset comes after its line
    // end. Record.Level is used as an index, so it has to be one of the six levels in kColors.
    return (!stream.colored || buffer_.append(kColors[record.Level])) &&
           zrtLogTextWrite(&record, &config_.Text, append, &buffer_, nullptr) &&
           (!stream.colored || buffer_.append(kNoColor));
  }

  bool writeAlone(const zlogrecord& record) override {
    const Stream& stream = streamFor(record.Level);
    if (format(record, stream) && zrtConsoleWrite(stream.id, strView(buffer_.view()))) {
      return !config_.Flush || stream.flush();
    }
    bool begun = !zrtErrorFind(zrtGetError(), "zrt.console", ZCONSOLE_ERROR_FLUSH);
    return kWrite.wrap(begun ? "failed to write log console" : "failed to open log console",
                       ZERR_IO);
  }

  bool flushAlone() override {
    AllSteps steps;
    // Each test excludes the one target that doesn't use the stream, so a split sink flushes both.
    if (config_.Target != ZLOG_CONSOLE_STDERR) steps.run([&] { return output_.flush(); });
    if (config_.Target != ZLOG_CONSOLE_STDOUT) steps.run([&] { return errors_.flush(); });
    return steps.ok();
  }

  const zlogconsoleconfig config_;
  const Stream output_, errors_;
};

}  // namespace
}  // namespace zrt::log

using namespace zrt;
using namespace zrt::log;

bool zrtLogConsoleConfigInit(zlogconsoleconfig* config) { return initConfig(config, kDefaults); }

zlogsink* zrtLogConsole(const zlogconsoleconfig* given) {
  // A copy, because the colour mode may be changed below and the caller's configuration must stay
  // as it is.
  zlogconsoleconfig config = given ? *given : kDefaults;
  if (!isConfig(config)) return kCreate.refuse("invalid log console configuration");
  if (config.Color == ZLOG_CONSOLE_COLOR_AUTO) {
    str noColor;
    // Only a failed lookup returns here. A variable that isn't set leaves noColor null, and the
    // colour is then decided by whether the stream is a terminal.
    if (!zrtEnvLookup("NO_COLOR", &noColor)) return nullptr;
    // It counts that NO_COLOR is set, whatever its value. The temporary Owned also frees the
    // string.
    if (Owned<char>(noColor)) config.Color = ZLOG_CONSOLE_COLOR_NEVER;
  }
  return newSink<ConsoleSink>("console", config.Level, config).release();
}

bool zrtLogAddConsole(zlogger* logger, const zlogconsoleconfig* config) {
  return addSink(logger, zrtLogConsole, config);
}
