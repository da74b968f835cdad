// What all objects that take part in ownership inspection (zrt/ownership.h) have in common.
//
// A type states its *rules*, a struct derived from Participant, and Hooks<Rules> makes the tables
// that a collector sees: it casts, keeps the claim, and ends the process over a broken protocol.
// Besides hiding the defaults, the rules have `drop(object)`, and may have
//
//   count(object), hold(object)   where there is more to it than `refs`
//   finalize(object, token), finish(object)   to fill those slots of the adapter
//
// All but drop, finalize, finish and settle run under a freeze, without a lock. So whatever they
// read must change only inside a mutation scope, or while `isSteady` is false.
#pragma once

#include <algorithm>

#include "zrt/core/error.h"
#include "zrt/core/ownership.h"
#include "zrt/ownership.h"

namespace zrt {

inline zrtownershipref referenceTo(const void* object, const zrtownershipops& ops) {
  return {object, object ? &ops : nullptr};
}

// An inspector's visitor.
struct Edges {
  bool operator()(zrtownershipref target) const { return visit(target, context); }

  zrtownershipvisitor visit;
  ptr context;
};

// The policies of one kind that a collector accepts. A policy was checked when it was installed and
// never changes, so its address says all.
template <class Policy>
struct Accepted {
  bool isValid() const { return list || count == 0; }
  bool has(const void* policy) const {
    return policy && std::find(list, list + count, policy) != list + count;
  }

  const Policy* const* list = nullptr;
  size_t count = 0;
};

template <class T>
struct Participant {
  using Object = T;

  static RefCount& refs(T& object) { return object.refs; }
  static const void* claimOf(T& object) { return object.claim; }
  static bool setClaim(T& object, const void* token) { return object.claim = token, true; }
  static bool isCleared(T& object) { return object.cleared; }
  static void clear(T& object) { object.cleared = true; }

  // False while its edges are changing, or can't be told.
  static bool isSteady(T&) { return true; }
  static bool trace(T&, Edges) { return true; }
  // Whether it may be cleared, and a step towards that, which runs outside the freeze.
  static bool isReady(T&) { return true; }
  static zrtownershipprepareresult settle(T&) { return ZRT_OWNERSHIP_PREPARE_BUSY; }
};

// An object that never changes, whose first field is its count. It is in no cycle of its own making
// and has no weak references, so there is nothing to claim or to clear: see kPassiveAdapter.
template <class T>
struct ImmutableParticipant : Participant<T> {
  static RefCount& refs(T& object) { return reinterpret_cast<RefCount&>(object); }
  static bool isCleared(T&) { return false; }
};

template <class Rules>
struct Hooks {
  using Object = typename Rules::Object;

  static Object& of(const void* data) { return *static_cast<Object*>(const_cast<void*>(data)); }

  static bool isCountable(const void* data) {
    return data && !Rules::isCleared(of(data)) && Rules::isSteady(of(data)) &&
           Rules::refs(of(data)).value() > 0;
  }

  static bool count(const void* data, size_t* count) {
    if (!count || !isCountable(data)) return false;
    if constexpr (requires { Rules::count(of(data)); }) {
      *count = Rules::count(of(data));
    } else {
      *count = Rules::refs(of(data)).value();
    }
    return true;
  }

  static bool trace(const void* data, zrtownershipvisitor visit, ptr context) {
    return visit && isCountable(data) && Rules::trace(of(data), {visit, context});
  }

  static bool hold(const void* data) {
    MutationScope scope;
    if (!data || Rules::isCleared(of(data))) return false;
    if constexpr (requires { Rules::hold(of(data)); }) {
      return Rules::hold(of(data));
    } else {
      return Rules::refs(of(data)).tryRetain();
    }
  }

  static void drop(const void* data) { Rules::drop(&of(data)); }

  static bool claim(const void* data, const void* token) {
    if (!token || !isCountable(data)) return false;
    const void* holder = Rules::claimOf(of(data));
    return (!holder || holder == token) && Rules::setClaim(of(data), token);
  }

  static Object& claimed(const void* data, const void* token, bool cleared = false) {
    if (!token || Rules::claimOf(of(data)) != token || Rules::isCleared(of(data)) != cleared) {
      panic("a collector called a hook out of order or without the claim");
    }
    return of(data);
  }

  static void restore(const void* data, const void* token) {
    Rules::setClaim(claimed(data, token), nullptr);
  }

  static void clear(const void* data, const void* token) {
    if (!Rules::isReady(claimed(data, token))) panic("a collector cleared what wasn't ready");
    Rules::clear(of(data));
  }

  static bool isReady(const void* data) { return Rules::isReady(of(data)); }

  static zrtownershipprepareresult prepare(const void* data, const void* token) {
    zrtownershipscope freeze = {};
    if (!zrtOwnershipFreezeTryBegin(&freeze)) return ZRT_OWNERSHIP_PREPARE_BUSY;
    bool ready = Rules::isReady(claimed(data, token));
    zrtOwnershipScopeEnd(&freeze);
    return ready ? ZRT_OWNERSHIP_PREPARE_READY : Rules::settle(of(data));
  }

  static constexpr zrtownershipadapterv1 makeAdapter() {
    zrtownershipadapterv1 adapter{sizeof adapter, hold, drop, claim, restore, nullptr, clear};
    if constexpr (requires(Object & object) { Rules::finalize(object, nullptr); }) {
      adapter.Finalize = [](const void* data, const void* token) {
        return Rules::finalize(claimed(data, token), token);
      };
    }
    if constexpr (requires(Object & object) { Rules::finish(object); }) {
      adapter.Finish = [](const void* data, const void* token) {
        return Rules::finish(claimed(data, token, true));
      };
    }
    return adapter;
  }
};

template <class Rules>
inline constexpr zrtownershipops kOps = {Hooks<Rules>::count, Hooks<Rules>::trace};

template <class Rules>
inline constexpr zrtownershipadapterv1 kAdapter = Hooks<Rules>::makeAdapter();

// Only counts. It grants every claim and records none.
template <class Rules>
inline constexpr zrtownershipadapterv1 kPassiveAdapter = {
    .size = sizeof(zrtownershipadapterv1),
    .Hold = Hooks<Rules>::hold,
    .Drop = Hooks<Rules>::drop,
    .Claim =
        [](const void* data, const void* token) {
          return token && data && Rules::isReady(Hooks<Rules>::of(data));
        },
    .Restore = [](const void*, const void*) {},
    .Clear = [](const void*, const void*) {}};

template <class Rules>
inline constexpr zrtownershippreparationv1 kPreparation = {sizeof(zrtownershippreparationv1),
                                                           &kAdapter<Rules>, Hooks<Rules>::isReady,
                                                           Hooks<Rules>::prepare};

// The object of a reference that carries these operations, if it can be counted. Else null.
template <class Rules>
typename Rules::Object* recognise(zrtownershipref reference,
                                  const zrtownershipops& ops = kOps<Rules>) {
  if (reference.Ops != &ops || !Hooks<Rules>::isCountable(reference.Data)) return nullptr;
  return &Hooks<Rules>::of(reference.Data);
}

// The end of an adapter query that hands out a preparation too.
template <class Rules>
const zrtownershipadapterv1* admitIf(bool admitted, const zrtownershippreparationv1** preparation) {
  if (!admitted || !preparation) return nullptr;
  *preparation = &kPreparation<Rules>;
  return &kAdapter<Rules>;
}

}  // namespace zrt
