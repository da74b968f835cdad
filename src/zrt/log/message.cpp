// The short ways to log: each makes a record from its arguments and submits it.
#include "zrt/core/view.h"
#include "zrt/logger.h"
#include "zrt/text/strings.h"

zlogresult zrtLog(zlogger* logger, zloglevel level, zstrview message) {
  return zrtLogFields(logger, level, message, nullptr, 0);
}

// Empty names and zeros stand for a source that isn't given.
zlogresult zrtLogFields(zlogger* logger, zloglevel level, zstrview message, const zlogfield* fields,
                        size_t count) {
  return zrtLogSource(logger, level, message, fields, count, {}, {}, 0, 0);
}

zlogresult zrtLogSource(zlogger* logger, zloglevel level, zstrview message, const zlogfield* fields,
                        size_t count, zstrview file, zstrview function, uint32 line,
                        uint64 thread) {
  // The logger's name stays empty here, because the logger fills in its own on submission. The
  // time is taken now, so a sink that is slow or writes later doesn't shift it. Message, fields
  // and names are borrowed and must stay valid until the call returns.
  zlogrecord record{zrtNow(), level, {}, message, fields, count, file, function, line, thread};
  return zrtLogSubmit(logger, &record);
}

// The call uses `arguments` up: afterwards the caller may only end the list, not read on from it.
zlogresult zrtLogPrintfV(zlogger* logger, zloglevel level, cstr format, va_list arguments) {
  return zrtLogFieldsPrintfV(logger, level, nullptr, 0, format, arguments);
}

zlogresult zrtLogFieldsPrintfV(zlogger* logger, zloglevel level, const zlogfield* fields,
                               size_t count, cstr format, va_list arguments) {
  return zrtLogSourcePrintfV(logger, level, fields, count, {}, {}, 0, 0, format, arguments);
}

zlogresult zrtLogSourcePrintfV(zlogger* logger, zloglevel level, const zlogfield* fields,
                               size_t count, zstrview file, zstrview function, uint32 line,
                               uint64 thread, cstr format, va_list arguments) {
  zrt::FormattedText message;
  // Formatting comes before the logger looks at the level. A record that is then skipped has still
  // cost its formatting, and a bad format is an error at any level, with nothing submitted.
  if (!message.format(format, arguments, zrt::text::kFormatErrors)) return ZLOG_RESULT_ERROR;
  // `message` owns the text, which therefore lasts until the submission has returned.
  return zrtLogSource(logger, level, zrt::strView(message.text()), fields, count, file, function,
                      line, thread);
}

zlogresult zrtLogPrintf(zlogger* logger, zloglevel level, cstr format, ...) {
  va_list arguments;
  va_start(arguments, format);
  // The result is kept in a variable because va_end has to run before the return.
  zlogresult result = zrtLogPrintfV(logger, level, format, arguments);
  va_end(arguments);
  return result;
}

zlogresult zrtLogFieldsPrintf(zlogger* logger, zloglevel level, const zlogfield* fields,
                              size_t count, cstr format, ...) {
  va_list arguments;
  va_start(arguments, format);
  zlogresult result = zrtLogFieldsPrintfV(logger, level, fields, count, format, arguments);
  va_end(arguments);
  return result;
}

zlogresult zrtLogSourcePrintf(zlogger* logger, zloglevel level, const zlogfield* fields,
                              size_t count, zstrview file, zstrview function, uint32 line,
                              uint64 thread, cstr format, ...) {
  va_list arguments;
  va_start(arguments, format);
  zlogresult result = zrtLogSourcePrintfV(logger, level, fields, count, file, function, line,
                                          thread, format, arguments);
  va_end(arguments);
  return result;
}
