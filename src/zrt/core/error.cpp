// A built error is one heap block: the record, then its five texts. The static errors need no
// memory, which is what lets the allocator itself report a failure.
#include "zrt/core/error.h"

#include <cinttypes>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <string_view>

#include "platform/system_error.h"
#include "zrt/core/linked_list.h"
#include "zrt/core/lock.h"
#include "zrt/core/ownership.h"

// Once built, a record changes only in its count, which is mutable so that a reference can be
// taken through a const pointer. `Cause` holds a reference of its own, which is given back when
// this record is freed.
struct zerror {
  mutable zrt::RefCount Count;
  uint32 Flags;
  zerrkind Kind;
  int32 Code;
  int32 SystemCode = 0;
  cstr Domain, Operation, Message, Data = "", File = "";
  int32 Line = 0, Column = 0;
  zerror* Cause = nullptr;
};

namespace zrt {
namespace {

// Marks records that are neither counted nor freed.
constexpr uint32 kStatic = 1;

// Being constexpr, it lets the tables below be constant-initialized, so errors can be reported
// even before any constructor has run.
constexpr zerror immortal(zerrkind kind, cstr operation, cstr message, cstr domain = "zrt.core",
                          int32 code = 1) {
  return {RefCount(RefCount::kImmortal), kStatic, kind, code, 0, domain, operation, message};
}

// By kind. The first is what a null error reads as.
constinit zerror gStaticErrors[] = {
    immortal(ZERR_NONE, "", "", "", 0),
    immortal(ZERR_ARGUMENT, "validate", "invalid argument"),
    immortal(ZERR_TYPE, "type", "value has an incompatible type"),
    immortal(ZERR_VALUE, "value", "value is not valid for this operation"),
    immortal(ZERR_RANGE, "index", "index or range is out of bounds", "zrt.core", 2),
    immortal(ZERR_STATE, "state", "operation is not valid in the current state"),
    immortal(ZERR_MEMORY, "allocate", "memory allocation failed", "zrt.memory"),
    immortal(ZERR_IO, "io", "input or output operation failed", "zrt.io"),
    immortal(ZERR_NOT_FOUND, "lookup", "requested value was not found"),
    immortal(ZERR_EXISTS, "insert", "value already exists"),
    immortal(ZERR_PERMISSION, "access", "operation is not permitted"),
    immortal(ZERR_AGAIN, "capacity", "operation cannot continue without available capacity"),
    immortal(ZERR_TIMEOUT, "wait", "operation timed out"),
    immortal(ZERR_CANCELLED, "cancel", "operation was cancelled"),
    immortal(ZERR_CLOSED, "close", "resource is closed"),
    immortal(ZERR_PROTOCOL, "protocol", "protocol contract was violated"),
    immortal(ZERR_UNSUPPORTED, "operation", "operation is not supported"),
    immortal(ZERR_INTERNAL, "invariant", "internal contract was violated"),
};
// Stands apart because the table has room for one entry per kind, and ZERR_RANGE has its own
// there.
constinit zerror gSizeOverflow = immortal(ZERR_RANGE, "size", "memory size overflow", "zrt.memory");

// ZERR_NONE is not an error kind. The same test keeps an index within the table above.
bool isErrorKind(int kind) { return kind >= ZERR_ARGUMENT && kind <= ZERR_INTERNAL; }
bool isCounted(const zerror* error) { return error && !(error->Flags & kStatic); }
// Lets the accessors below take null, which reads as kind ZERR_NONE, code 0 and empty texts.
const zerror& fields(const zerror* error) { return error ? *error : gStaticErrors[ZERR_NONE]; }

// One running call of the handler. It lives on the stack of `callHandler` and is linked in for
// just as long as the procedure runs.
struct HandlerCall {
  zerrorhandler procedure;
  Link<HandlerCall> link;
};

// `procedure` is written only under the mutex, but it is atomic because `callHandler` first looks
// at it without the lock.
struct Handler {
  Mutex mutex;  // Keeps the pair together; without a procedure nobody needs to take it.
  std::atomic<zerrorhandler> procedure;
  ptr data GUARDED_BY(mutex) = nullptr;
  LinkedList<HandlerCall, &HandlerCall::link> calls GUARDED_BY(mutex);  // Those under way.
  Condition callEnded;
};
constinit Handler gHandler;

void callHandler(const zerror* error) {
  FiberLocal& local = fiberLocal();
  // The usual case without a handler costs no lock. The flag keeps an error that is set inside the
  // handler from calling the handler again.
  if (!gHandler.procedure.load(std::memory_order_relaxed) || local.inErrorHandler) return;
  Lock lock(gHandler.mutex);
  // Read again under the lock: the first look may be out of date, and the procedure must go with
  // its own data.
  HandlerCall call{gHandler.procedure.load(std::memory_order_relaxed)};
  ptr data = gHandler.data;
  if (!call.procedure) return;

  // Linked in before the mutex is released, so `dropErrorHandlerIn` can't miss a call that is
  // about to start.
  gHandler.calls.pushBack(&call);
  {
    // The handler runs without the mutex, so it may call `zrtSetErrorHandler`, which takes it.
    Unlock unlocked(gHandler.mutex);
    IsolateError isolated;
    // The slot gets its own reference, so a handler that clears the current error doesn't use up
    // the one its caller holds.
    currentErrorSlot() = zrtErrorRef(error);
    local.inErrorHandler = true;
    call.procedure(error, data);
    local.inErrorHandler = false;
  }
  gHandler.calls.remove(&call);
  gHandler.callEnded.notifyAll();
}

}  // namespace

// `kind` is used as an index unchecked, so it must be one of the table's kinds.
zerror* staticError(zerrkind kind) { return &gStaticErrors[kind]; }

Failed fail(zerrkind kind) {
  zrtSetErrorKind(kind);
  return {};
}

Failed failSizeOverflow() {
  zrtSetErrorTake(&gSizeOverflow);
  return {};
}

Failed fail(const zerrordesc& description) {
  // If building fails, the error that explains this failure is the one left behind, in place of
  // the described one.
  if (zerror* error = zrtErrorBuild(&description)) zrtSetErrorTake(error);
  return {};
}

Failed wrap(zerrordesc description) {
  // Passes the kind of the cause on, so a timeout is still a timeout after several layers of
  // wrapping. The kind in the description counts only when there is no current error.
  if (const zerror* cause = zrtGetError()) description.Kind = cause->Kind;
  return wrapAs(description);
}

Failed wrapAs(zerrordesc description) {
  // Takes the cause out of the slot. The new error takes a reference of its own, and this one is
  // dropped on return, whether or not building succeeded.
  ErrorPtr cause(zrtTakeError());
  description.Cause = cause.get();
  return fail(description);
}

void panic(const char* message) {
  std::fprintf(stderr, "zrt: %s\n", message);
  std::abort();
}

// Afterwards no procedure in this range of code is installed or still running, unless someone
// installs it anew. A handler inside the range must not call this, since it would wait for itself
// to end.
void dropErrorHandlerIn(const void* code, size_t size) {
  auto inside = [&](zerrorhandler procedure) {
    // One unsigned comparison tests both bounds, as an address below `code` wraps to a huge
    // number. For code at 0x1000 of size 0x100, 0x10FF gives 0xFF and is inside, while 0x1100 is
    // not.
    return reinterpret_cast<uintptr_t>(procedure) - reinterpret_cast<uintptr_t>(code) < size;
  };
  Lock lock(gHandler.mutex);
  // Cleared before the wait, so that no new call of it can begin meanwhile.
  if (inside(gHandler.procedure)) gHandler.procedure = nullptr;
  gHandler.callEnded.waitUntil(gHandler.mutex, ZRT_DEADLINE_NEVER, [&]() REQUIRES(gHandler.mutex) {
    for (HandlerCall* call : gHandler.calls) {
      if (inside(call->procedure)) return false;
    }
    return true;
  });
}

Failed ErrorDomain::fail(zerrkind kind, int32 code, cstr operation, cstr message, cstr data) const {
  // The qualification is needed, because the member of the same name hides the free function. The
  // 0 is the system code, for an error that didn't come from the system.
  return zrt::fail({kind, code, 0, name, operation, message, data});
}

Failed ErrorDomain::failSystem(int32 code, cstr operation, int systemCode, cstr message) const {
  return zrt::fail({platform::errorKind(systemCode), code, systemCode, name, operation, message});
}

Failed ErrorDomain::wrap(int32 code, cstr operation, cstr message, zerrkind otherwise) const {
  return zrt::wrap({otherwise, code, 0, name, operation, message});
}

Failed ErrorDomain::wrapAs(zerrkind kind, int32 code, cstr operation, cstr message) const {
  return zrt::wrapAs({kind, code, 0, name, operation, message});
}

Failed ErrorDomain::failAt(zerrkind kind, int32 code, cstr operation, cstr message,
                           uint64 offset) const {
  // The longest text takes 28 bytes: 7 for the label, 20 digits and the terminator. A local buffer
  // will do, since building copies it.
  char data[32];
  std::snprintf(data, sizeof data, "offset=%" PRIu64, offset);
  return fail(kind, code, operation, message, data);
}

Failed ErrorDomain::failLocated(zerrkind kind, int32 code, cstr operation, cstr message,
                                uint64 offset, uint64 line, uint64 column) const {
  char data[128];
  std::snprintf(data, sizeof data, "offset=%" PRIu64 ";line=%" PRIu64 ";column=%" PRIu64, offset,
                line, column);
  return fail(kind, code, operation, message, data);
}

}  // namespace zrt

using namespace zrt;

zerror* zrtErrorBuildAt(const zerrordesc* desc, const zerrorlocation* location) {
  const zerrorlocation at = location ? *location : zerrorlocation{};
  if (!desc || !isErrorKind(desc->Kind) || at.Line < 0 || at.Column < 0) return fail(ZERR_ARGUMENT);

  // Each text adds its length and a terminator, and a null one counts as empty. "zrt.io", "io" and
  // three nulls take 7 + 3 + 1 + 1 + 1 = 13 bytes behind the record.
  size_t size = sizeof(zerror);
  for (cstr text : {desc->Domain, desc->Operation, desc->Message, desc->Data, at.File}) {
    size += (text ? std::strlen(text) : 0) + 1;
  }
  Owned<char> block(static_cast<char*>(zrtMalloc(size)));
  if (!block) return nullptr;
  // The reference is taken after the allocation, the last other step that can fail, so no early
  // return has to give it back.
  zerror* cause = zrtErrorRef(desc->Cause);
  if (desc->Cause && !cause) return fail(ZERR_STATE);

  char* next = block.get() + sizeof(zerror);
  // Copies a text to `next` and moves `next` behind it. It must treat null just as the sizing loop
  // does, or the texts would outgrow the block.
  auto copy = [&](cstr text) {
    if (!text) text = "";
    size_t length = std::strlen(text) + 1;
    return static_cast<cstr>(std::memcpy(std::exchange(next, next + length), text, length));
  };
  // The record stands at the start of the block, so `zrtErrorFree` can release record and texts
  // together by the record's address.
  return new (block.release()) zerror{.Count = RefCount(),
                                      .Flags = 0,
                                      .Kind = desc->Kind,
                                      .Code = desc->Code,
                                      .SystemCode = desc->SystemCode,
                                      .Domain = copy(desc->Domain),
                                      .Operation = copy(desc->Operation),
                                      .Message = copy(desc->Message),
                                      .Data = copy(desc->Data),
                                      .File = copy(at.File),
                                      .Line = at.Line,
                                      .Column = at.Column,
                                      .Cause = cause};
}

zerror* zrtErrorBuild(const zerrordesc* desc) { return zrtErrorBuildAt(desc, nullptr); }

zerror* zrtErrorCreate(zerrkind kind, cstr domain, int32 code, cstr message) {
  return zrtErrorWrap(nullptr, kind, domain, code, message);
}

// The caller keeps its reference to `cause`, as the new error takes another. A null cause is
// allowed and simply ends the chain.
zerror* zrtErrorWrap(const zerror* cause, zerrkind kind, cstr domain, int32 code, cstr message) {
  zerrordesc desc{.Kind = kind, .Code = code, .Domain = domain, .Message = message, .Cause = cause};
  return zrtErrorBuild(&desc);
}

// Null and static errors come back as they are, uncounted. A null result for any other error means
// that its count could not be raised.
zerror* zrtErrorRef(const zerror* error) {
  if (isCounted(error)) {
    MutationScope scope;
    if (!error->Count.tryRetain()) return nullptr;
  }
  return const_cast<zerror*>(error);
}

void zrtErrorFree(zerror* error) {
  if (!isCounted(error)) return;
  // Freeing a record gives up its reference to its cause, so the loop goes down the chain until it
  // meets an error that is still shared, static or null. A loop keeps a long chain from using up
  // the stack.
  MutationScope scope;
  while (isCounted(error) && error->Count.release()) zrtFree(std::exchange(error, error->Cause));
}

zerrkind zrtErrorKind(const zerror* error) { return fields(error).Kind; }
int32 zrtErrorCode(const zerror* error) { return fields(error).Code; }
int32 zrtErrorSystemCode(const zerror* error) { return fields(error).SystemCode; }
int32 zrtErrorLine(const zerror* error) { return fields(error).Line; }
int32 zrtErrorColumn(const zerror* error) { return fields(error).Column; }
cstr zrtErrorDomain(const zerror* error) { return fields(error).Domain; }
cstr zrtErrorOperation(const zerror* error) { return fields(error).Operation; }
cstr zrtErrorMessage(const zerror* error) { return fields(error).Message; }
cstr zrtErrorData(const zerror* error) { return fields(error).Data; }
cstr zrtErrorFile(const zerror* error) { return fields(error).File; }
const zerror* zrtErrorCause(const zerror* error) { return fields(error).Cause; }

const zerror* zrtErrorIs(const zerror* error, zerrkind kind) {
  while (error && error->Kind != kind) error = error->Cause;
  return error;
}

const zerror* zrtErrorFind(const zerror* error, cstr domain, int32 code) {
  // Nothing matches a null domain, which `strcmp` couldn't take. Domains are compared by content,
  // because each built error has its own copy.
  if (!domain) return nullptr;
  while (error && (error->Code != code || std::strcmp(error->Domain, domain))) error = error->Cause;
  return error;
}

// The slot keeps its reference, so the result is good only until the current error changes;
// `zrtTakeError` hands the reference over instead.
const zerror* zrtGetError() { return currentErrorSlot(); }

zerror* zrtTakeError() { return std::exchange(currentErrorSlot(), nullptr); }

// The new reference is taken before the older error is let go, so setting the current error again
// is harmless.
void zrtSetError(const zerror* error) { zrtSetErrorTake(zrtErrorRef(error)); }

void zrtSetErrorTake(zerror* error) {
  // Takes over the caller's reference. The older error is released on return, after the handler
  // has run.
  ErrorPtr older(std::exchange(currentErrorSlot(), error));
  if (error) callHandler(error);
}

void zrtSetErrorInfo(zerrkind kind, cstr domain, int32 code, cstr message) {
  fail({.Kind = kind, .Code = code, .Domain = domain, .Message = message});
}

void zrtSetErrorKind(zerrkind kind) {
  if (kind == ZERR_NONE) return zrtClearError();
  // An unknown kind is reported as ZERR_ARGUMENT, which also keeps the index within the table.
  zrtSetErrorTake(staticError(isErrorKind(kind) ? kind : ZERR_ARGUMENT));
}

void zrtClearError() { zrtErrorFree(zrtTakeError()); }

void zrtSetErrorHandler(zerrorhandler procedure, ptr data) {
  // Both halves change under the mutex, so no call sees a new procedure with old data. Calls of
  // the older handler may still be running on return; a null procedure turns handling off.
  Lock lock(gHandler.mutex);
  gHandler.procedure.store(procedure, std::memory_order_relaxed);
  gHandler.data = data;
}
