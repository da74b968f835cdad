/*
 * Turns a chain of errors into one line: the outermost message, and the first system code found on
 * the way down its causes.
 */
#include "server/config/problem.h"

#include "platform/system_error.h"
#include "zrt/json.h"

namespace cvn {

Problem describeError(const zerror* error) {
  const zerror* cause = error;
  while (cause && !zrtErrorSystemCode(cause)) cause = zrtErrorCause(cause);
  cstr message = error ? zrtErrorMessage(error) : "unknown";
  Problem reason;
  // A place in the JSON text takes precedence over a system code.
  if (zjsonlocation at; error && zrtJsonErrorLocation(error, &at)) {
    reason.set("%s (line %zu, column %zu)", message, at.Line, at.Column);
  } else if (cause) {
    reason.set("%s (%s)", message, zrt::platform::errorText(zrtErrorSystemCode(cause)));
  } else {
    reason.set("%s", message);
  }
  return reason;
}

}  // namespace cvn
