/*
 * Sorts the system's error codes by meaning and by what a caller can do next, such as wait or try
 * again. The functions depend on the code they are given and never look at errno, so a code may be
 * kept and asked about later.
 */
#include "platform/system_error.h"

#include <netdb.h>

#include <cerrno>
#include <cstring>
#include <initializer_list>

namespace zrt::platform {

const char* errorText(int code) {
  // The sign tells the two sets apart. Either function's text is a constant that nobody frees, and
  // strerrordesc_np gives null for a code it doesn't know.
  const char* text = code < 0 ? gai_strerror(code) : strerrordesc_np(code);
  return text ? text : "unknown error";
}

zerrkind errorKind(int code) {
  // clang-format off
  switch (code) {
    case ENOENT: case ENOTDIR: case ENODEV: case ENXIO:       return ZERR_NOT_FOUND;
    case EACCES: case EPERM: case EROFS: case ETXTBSY:        return ZERR_PERMISSION;
    case ENOMEM: case ENOBUFS:                                return ZERR_MEMORY;
    case EEXIST: case EADDRINUSE:                             return ZERR_EXISTS;
    case EINVAL: case EAFNOSUPPORT: case EPROTOTYPE:          return ZERR_ARGUMENT;
    case ENOSYS: case EOPNOTSUPP: case EPROTONOSUPPORT:       return ZERR_UNSUPPORTED;
    case EAGAIN: case EBUSY: case EINPROGRESS: case EALREADY: return ZERR_AGAIN;
    case ETIMEDOUT:                                           return ZERR_TIMEOUT;
    case ECANCELED:                                           return ZERR_CANCELLED;
    case EISDIR:                                              return ZERR_TYPE;
    // Also the answer for 0 and for the negative lookup codes, so ask only about an errno value of
    // a failure.
    default:                                                  return ZERR_IO;
  }
  // clang-format on
}

// These are visible elsewhere only because the header declares them extern; a const alone would
// stay private to this file.
const int kOutOfMemory = ENOMEM;
const int kNotFound = ENOENT;
const int kWouldBlock = EAGAIN;
const int kNoLock = ENOLCK;
const int kRefused = ECONNREFUSED;

// Narrower than ZERR_AGAIN, which takes in EBUSY as well.
bool wouldBlock(int code) { return code == EAGAIN || code == EINPROGRESS || code == EALREADY; }

bool isShortage(int code) { return code == EMFILE || code == ENFILE || code == ENOMEM; }

// EMFILE is absent, since the next accept would fail in the same way.
bool isTransientAcceptError(int code) {
  // Besides the first, accept passes on what the network has already said about the connection.
  for (int transient : {ECONNABORTED, ECONNRESET, EPROTO, ENETDOWN, ENETUNREACH, ENONET, EHOSTDOWN,
                        EHOSTUNREACH, ENOPROTOOPT, EOPNOTSUPP, ETIMEDOUT}) {
    if (code == transient) return true;
  }
  return false;
}

}  // namespace zrt::platform
