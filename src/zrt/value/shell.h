// The shell: the counted record that every zvalue* points at.
//
// A number is the bare shell. A copied string has its text directly behind it, so any scalar is one
// allocation; handles, containers and strings that took over a block extend the record instead.
//
// A shell is live while its strong count is positive and retired from then on. Weak references keep
// its memory, though not its payload, until the last of them goes.
//
// Each exported function that changes a count or an edge opens one MutationScope. The functions
// declared in this folder expect that scope and never open a second, so leaving it once is leaving
// it altogether. Reading needs no scope, and neither does building what nobody else can see yet.
#pragma once

#include <algorithm>
#include <atomic>
#include <span>

#include "zrt/core/error.h"
#include "zrt/core/ownership.h"
#include "zrt/core/view.h"
#include "zrt/value.h"

struct zvalue {
  enum Flag : uint8 {
    kImmortal = 0x01,     // Static: never counted, bound or freed.
    kOwnsPayload = 0x02,  // A TakenText.
    kFinalizing = 0x08,   // Lent to its finalizer, and so retired unless a collector holds it.
    kCleared = 0x10,      // Taken apart by a collector: it can only be released.
    kPhasedDrop = 0x20,   // A handle whose Drop runs outside the mutation scope.
  };

  constexpr explicit zvalue(zvaluetype kind, uint64 bits = 0, uint8 flags = 0)
      : strong(flags & kImmortal ? zrt::RefCount::kImmortal : 1),
        kind(kind),
        flags(flags),
        bits(bits) {}

  bool isNumber() const {
    return kind == ZVALUE_INT || kind == ZVALUE_UINT || kind == ZVALUE_FLOAT;
  }
  bool isText() const { return kind == ZVALUE_STRING || kind == ZVALUE_BYTES; }
  bool isContainer() const { return kind >= ZVALUE_ARRAY && kind <= ZVALUE_OBJECT; }
  inline std::string_view text() const;

  // The token of the collector that is deciding about this shell, if one is. An address has 48
  // bits, which is just the room that is left.
  const void* claim() const { return reinterpret_cast<void*>(uint64{claimHigh} << 32 | claimLow); }
  static bool canRecord(const void* token) { return reinterpret_cast<uint64>(token) >> 48 == 0; }
  void setClaim(const void* token) {
    claimHigh = reinterpret_cast<uint64>(token) >> 32;
    claimLow = reinterpret_cast<uint64>(token);
  }

  mutable zrt::RefCount strong;
  // 0 until the first weak reference. From then on one for each, and one for all strong owners.
  mutable std::atomic<uint32> weak = 0;
  uint8 kind;
  uint8 flags;
  uint16 claimHigh = 0;
  uint32 claimLow = 0;
  uint64 typeId = 0;
  union {
    uint64 bits;    // BOOL, UINT
    int64 integer;  // INT, TIME
    double real;
    void* pointer;  // POINTER, and a HANDLE's resource
    size_t size;    // STRING, BYTES
    zvaluebacking* backing;
  };
};

namespace zrt::value {

static_assert(sizeof(zvalue) == 32, "every number of every document pays for this");

struct TakenText : zvalue {
  TakenText(zvaluetype kind, size_t size) : zvalue(kind, size, kOwnsPayload) {}
  char* block = nullptr;
};

struct HandleShell : zvalue {
  HandleShell(void* handle, const zvaluehandleops* ops, void* data)
      : zvalue(ZVALUE_HANDLE), ops(ops), data(data) {
    pointer = handle;
  }
  const zvaluehandleops* ops;
  void* data;
  zrtownershiptrace trace = nullptr;  // Tells a collector what the resource refers to.
};

struct Identity {
  bool operator==(const Identity&) const = default;
  zvalueidentityhash hash = nullptr;
  zvalueidentityequal equal = nullptr;
  void* data = nullptr;
};

struct ContainerShell : zvalue {
  using zvalue::zvalue;
  Identity identity;
};

inline const HandleShell& asHandle(const zvalue* value) {
  return *static_cast<const HandleShell*>(value);
}
inline Identity& identityOf(zvalue* container) {
  return static_cast<ContainerShell*>(container)->identity;
}
inline const Identity& identityOf(const zvalue* container) {
  return static_cast<const ContainerShell*>(container)->identity;
}
inline bool hasIdentity(const zvalue* value) {
  return value->isContainer() && identityOf(value).hash;
}

// Whether it is a weak reference.
bool isWeak(const zvalue* value);

extern zvalue gNullValue, gFalseValue, gTrueValue;

inline zvalue* newNumber(zvaluetype kind, uint64 bits) { return new (onHeap()) zvalue(kind, bits); }

inline zvalue* newText(zvaluetype kind, std::string_view text) {
  zvalue* value = new (onHeap(text.size() + 1)) zvalue(kind, text.size());
  if (value) *std::copy(text.begin(), text.end(), reinterpret_cast<char*>(value + 1)) = '\0';
  return value;
}

// Keeps the callbacks of an operation away from the values that it is working on: while the mark
// stands, this fiber's calls on them fail with STATE. The shells themselves are not touched, so
// other threads and coroutines go on reading and counting.
class BusyMark {
 public:
  explicit BusyMark(const zvalue* first, const zvalue* second = nullptr)
      : pair_{first, second}, values_(pair_) {}
  explicit BusyMark(std::span<const zvalue* const> values) : values_(values) {}
  BusyMark(const BusyMark&) = delete;
  ~BusyMark() { innermost_ = outer_; }

  static bool covers(const zvalue* value) {
    const BusyMark* mark = fiberLocal().busyValues;
    return mark && mark->finds(value);
  }

 private:
  bool finds(const zvalue* value) const;

  const zvalue* pair_[2];
  std::span<const zvalue* const> values_;
  const BusyMark*& innermost_ = fiberLocal().busyValues;
  const BusyMark* outer_ = std::exchange(innermost_, this);
};

// Leaves the mutation scope, around a procedure that may wait. Others may inspect meanwhile, so no
// live container may still list a reference that has been released.
class OutsideScope {
 public:
  explicit OutsideScope(bool wanted = true) : left_(wanted && MutationScope::active()) {
    if (left_) MutationScope::leave();
  }
  OutsideScope(const OutsideScope&) = delete;
  ~OutsideScope() {
    if (left_) MutationScope::enter();
  }

 private:
  const bool left_;
};

// Neither retired, cleared nor busy. A finalizer's object is usable.
inline bool isUsable(const zvalue* value) {
  return (value->strong.value() > 0 || value->flags & zvalue::kFinalizing) &&
         !(value->flags & zvalue::kCleared) && !BusyMark::covers(value);
}

// The checks fail with the error that the public functions promise.
inline bool checkUsable(const zvalue* value) {
  if (!value) return fail(ZERR_ARGUMENT);
  return isUsable(value) || fail(ZERR_STATE);
}
// Usable, and able to gain an owner.
inline bool checkLive(const zvalue* value) {
  return checkUsable(value) && (!(value->flags & zvalue::kFinalizing) || fail(ZERR_STATE));
}
inline bool checkKind(const zvalue* value, zvaluetype kind) {
  return checkUsable(value) && (value->kind == kind || fail(ZERR_TYPE));
}
inline bool checkContainer(const zvalue* value) {
  return checkUsable(value) && (value->isContainer() || fail(ZERR_TYPE));
}
inline bool checkKinds(const zvalue* left, const zvalue* right, zvaluetype kind) {
  if (!left || !right) return fail(ZERR_ARGUMENT);
  return checkUsable(right) && checkKind(left, kind) && checkKind(right, kind);
}

// Whether writing there would damage the value.
bool overlaps(const zvalue* value, const void* output, size_t size);

template <class T>
bool checkOutput(const zvalue* value, const T* output) {
  return (output && !overlaps(value, output, sizeof(T))) || fail(ZERR_ARGUMENT);
}

// Null with STATE when the count can't grow.
inline zvalue* retain(const zvalue* value) {
  if (!(value->flags & zvalue::kImmortal) && !value->strong.tryRetain()) return fail(ZERR_STATE);
  return const_cast<zvalue*>(value);
}

// Drops a reference that the runtime holds, whether the value is busy or not.
void release(zvalue* value);
// Drops one count of `weak`, and frees the shell with the last.
void releaseWeak(const zvalue* value);

using ValuePtr = Handle<zvalue, release>;

}  // namespace zrt::value

std::string_view zvalue::text() const {
  if (flags & kOwnsPayload) return {static_cast<const zrt::value::TakenText*>(this)->block, size};
  return {reinterpret_cast<const char*>(this + 1), size};
}
