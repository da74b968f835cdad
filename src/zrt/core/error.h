// Reporting failures from inside the runtime, and keeping the caller's current error intact.
#pragma once

#include <concepts>
#include <utility>

#include "zrt/core/fiber_local.h"
#include "zrt/core/owned.h"
#include "zrt/error.h"

namespace zrt {

using ErrorPtr = Handle<zerror, zrtErrorFree>;

// What the fail functions return: it becomes false or a null pointer and nothing else, so that
// `return fail(ZERR_ARGUMENT);` serves both kinds of function and can't turn into a wrong 0.
struct Failed {
  template <std::same_as<bool> Bool>
  constexpr operator Bool() const {
    return false;
  }
  template <class T>
  constexpr operator T*() const {
    return nullptr;
  }
  template <class T, class Deleter>
  operator std::unique_ptr<T, Deleter>() const {
    return nullptr;
  }
  // For functions with another failure value: `return fail(ZERR_STATE).as(ZWAIT_ERROR);`
  template <class T>
  constexpr T as(T result) const {
    return result;
  }
};

// The immortal error of a kind other than NONE. It may be stored and freed like any other.
zerror* staticError(zerrkind kind);

// With a static error, and so without allocating.
[[gnu::cold]] Failed fail(zerrkind kind);
[[gnu::cold]] Failed failSizeOverflow();

[[gnu::cold]] Failed fail(const zerrordesc& description);

// Four words say how something fails, here and everywhere:
//   refuse    The caller's argument is wrong: ARGUMENT.
//   failPeer  What the other side sent is wrong: PROTOCOL.
//   wrap      A step within has failed. Its error becomes the cause and lends its kind.
//   wrapAs    The same, but with a kind of one's own.
// The cause is the current error. If there is none, `wrap` takes the kind that it was given.
[[gnu::cold]] Failed wrap(zerrordesc description);
[[gnu::cold]] Failed wrapAs(zerrordesc description);

// Ends the process over a broken internal contract.
[[noreturn, gnu::cold]] void panic(const char* message);

// For code that is about to be unloaded: removes the error handler if it lies in that memory, and
// waits for the calls into it that other threads have under way.
void dropErrorHandlerIn(const void* code, size_t size);

// A module's errors: `constexpr ErrorDomain kErrors{"zrt.json"};`
struct ErrorDomain {
  const char* name;

  [[gnu::cold]] Failed fail(zerrkind kind, int32 code, cstr operation, cstr message,
                            cstr data = nullptr) const;
  // A refused argument has the code 1 in every domain.
  Failed refuse(cstr operation, cstr message) const {
    return fail(ZERR_ARGUMENT, 1, operation, message);
  }
  // The kind follows from the errno value.
  [[gnu::cold]] Failed failSystem(int32 code, cstr operation, int systemCode, cstr message) const;
  // True for the system code 0, else failSystem: `return kErrors.check(platform::call(), …);`
  bool check(int systemCode, int32 code, cstr operation, cstr message) const {
    return systemCode == 0 || failSystem(code, operation, systemCode, message);
  }
  [[gnu::cold]] Failed wrap(int32 code, cstr operation, cstr message,
                            zerrkind otherwise = ZERR_INTERNAL) const;
  [[gnu::cold]] Failed wrapAs(zerrkind kind, int32 code, cstr operation, cstr message) const;
  // With "offset=…" as the data.
  [[gnu::cold]] Failed failAt(zerrkind kind, int32 code, cstr operation, cstr message,
                              uint64 offset) const;
  // With "offset=…;line=…;column=…" as the data.
  [[gnu::cold]] Failed failLocated(zerrkind kind, int32 code, cstr operation, cstr message,
                                   uint64 offset, uint64 line, uint64 column) const;
};

// A call in whose name errors are reported. If all of them have one code, it is part of this:
// `constexpr Call kBind{kNetErrors, ZNET_ERROR_BIND, "bind"};`
struct Call {
  constexpr Call(ErrorDomain domain, int32 code, cstr operation)
      : domain(domain), code(code), operation(operation) {}
  // For errors that name their own codes, but for that of a refused argument.
  constexpr Call(ErrorDomain domain, cstr operation) : Call(domain, 1, operation) {}

  Failed fail(zerrkind kind, cstr message) const { return fail(kind, code, message); }
  Failed fail(zerrkind kind, int32 code, cstr message) const {
    return domain.fail(kind, code, operation, message);
  }
  Failed failAt(zerrkind kind, int32 code, cstr message, uint64 offset) const {
    return domain.failAt(kind, code, operation, message, offset);
  }
  Failed refuse(cstr message) const { return fail(ZERR_ARGUMENT, message); }
  Failed failPeer(cstr message) const { return failPeer(code, message); }
  Failed failPeer(int32 code, cstr message) const { return fail(ZERR_PROTOCOL, code, message); }
  Failed wrap(cstr message, zerrkind otherwise = ZERR_INTERNAL) const {
    return wrap(code, message, otherwise);
  }
  Failed wrap(int32 code, cstr message, zerrkind otherwise = ZERR_INTERNAL) const {
    return domain.wrap(code, operation, message, otherwise);
  }
  Failed wrapAs(zerrkind kind, cstr message) const { return wrapAs(kind, code, message); }
  Failed wrapAs(zerrkind kind, int32 code, cstr message) const {
    return domain.wrapAs(kind, code, operation, message);
  }
  Failed failSystem(int systemCode, cstr message) const {
    return domain.failSystem(code, operation, systemCode, message);
  }
  // For what a platform service returned: true for 0.
  bool check(int systemCode, cstr message) const {
    return systemCode == 0 || failSystem(systemCode, message);
  }

  ErrorDomain domain;
  int32 code;
  cstr operation;
};

// Where the running fiber's current error lives. Writing it calls no handler and counts nothing.
inline zerror*& currentErrorSlot() {
  FiberLocal& local = fiberLocal();
  return local.errorRedirect ? *local.errorRedirect : local.error;
}

// Gives a stretch of code a current error of its own, which starts empty and is dropped at the end.
// For clean-up after a failure, for callbacks, and for attempts whose failure doesn't matter.
class IsolateError {
 public:
  IsolateError() : local_(fiberLocal()), outer_(std::exchange(local_.errorRedirect, &error_)) {}
  IsolateError(const IsolateError&) = delete;
  ~IsolateError() {
    local_.errorRedirect = outer_;
    if (error_) zrtErrorFree(error_);
  }

 private:
  zerror* error_ = nullptr;
  FiberLocal& local_;
  zerror** outer_;
};

// Sets the caller's error aside, so that a current error is one raised since. If none is current at
// the end, the caller's comes back.
class FreshError {
 public:
  FreshError() : slot_(currentErrorSlot()), older_(std::exchange(slot_, nullptr)) {}
  FreshError(const FreshError&) = delete;
  ~FreshError() {
    if (!slot_) {
      slot_ = older_;
    } else if (older_) {
      zrtErrorFree(older_);
    }
  }

  bool raised() const { return slot_ != nullptr; }

 private:
  zerror*& slot_;
  zerror* older_;
};

}  // namespace zrt
