// What every value has, whatever its kind: references, the kind itself and a type id.
#include "zrt/value/shell.h"

#include <algorithm>

namespace zrt::value {
namespace {

// NULL is no error for the queries.
bool canQuery(const zvalue* value) { return value && checkUsable(value); }

// 0 stands for having no id, so it can't be bound. Immortal values are shared by all their users
// and so take none.
bool checkBindable(const zvalue* value, uint64 typeId) {
  if (typeId == 0) return fail(ZERR_ARGUMENT);
  return checkUsable(value) && (!(value->flags & zvalue::kImmortal) || fail(ZERR_STATE));
}

}  // namespace

// Marks nest as operations call each other, so the search goes from this one outward. Values are
// matched by address, not by equality.
bool BusyMark::finds(const zvalue* value) const {
  for (const BusyMark* mark = this; mark; mark = mark->outer_) {
    if (std::count(mark->values_.begin(), mark->values_.end(), value)) return true;
  }
  return false;
}

bool overlaps(const zvalue* value, const void* output, size_t size) {
  auto hits = [&](const void* start, size_t length) {
    return zrtMemRangesOverlap(start, length, output, size);
  };
  // Only the record is compared for a container, not its backing.
  if (value->isContainer()) return hits(value, sizeof(ContainerShell));
  if (value->kind == ZVALUE_HANDLE) {
    // The size of a handle's resource isn't known here, so only its first byte is compared.
    return hits(value, sizeof(HandleShell)) || hits(value->pointer, 1);
  }
  if (!value->isText()) return hits(value, sizeof(zvalue));
  // Text that was taken over lies in a block of its own, so record and text are compared
  // separately. A string includes its terminator: two characters cover three bytes, while two
  // bytes of binary data cover two.
  return hits(value, value->flags & zvalue::kOwnsPayload ? sizeof(TakenText) : sizeof(zvalue)) ||
         hits(value->text().data(), value->size + (value->kind == ZVALUE_STRING));
}

}  // namespace zrt::value

using namespace zrt;
using namespace zrt::value;

zvalue* zrtValueRetain(const zvalue* value) {
  MutationScope scope;
  return checkLive(value) ? retain(value) : nullptr;
}

void zrtValueRelease(zvalue* value) {
  if (!value) return;
  MutationScope scope;
  // Not checkLive: what a collector is finalizing or has cleared still has owners to lose.
  if (value->strong.value() < 1 || BusyMark::covers(value)) return void(fail(ZERR_STATE));
  release(value);
}

zvaluetype zrtValueType(const zvalue* value) {
  return canQuery(value) ? zvaluetype(value->kind) : ZVALUE_INVALID;
}

bool zrtValueIs(const zvalue* value, zvaluetype kind) {
  return canQuery(value) && value->kind == kind;
}

bool zrtValueIsNumber(const zvalue* value) { return canQuery(value) && value->isNumber(); }

bool zrtValueIsContainer(const zvalue* value) { return canQuery(value) && value->isContainer(); }

bool zrtValueTruthy(const zvalue* value) {
  if (!canQuery(value)) return false;
  if (value->isContainer()) return zrtValueCount(value) != 0;
  switch (value->kind) {
    case ZVALUE_FLOAT:
      // Compared as a number, not by bits: -0.0 has its sign bit set and is still false, while NaN
      // is true.
      return value->real != 0;
    case ZVALUE_TIME:
    case ZVALUE_POINTER:
    case ZVALUE_HANDLE:
      return true;
    default:
      return value->bits != 0;  // The flag, the integer or the size.
  }
}

cstr zrtValueTypeName(zvaluetype kind) {
  static constexpr cstr kNames[] = {"null",    "bool", "int",     "float",  "string",
                                    "bytes",   "time", "pointer", "handle", "array",
                                    "int_map", "set",  "object",  "uint"};
  // The cast turns a negative kind into a large number, so one comparison catches both ends: -1
  // becomes 4294967295. The names must stay in the order of the kinds' numbers.
  return uint32(kind) < std::size(kNames) ? kNames[kind] : "invalid";
}

uint64 zrtValueTypeId(const zvalue* value) { return canQuery(value) ? value->typeId : 0; }

bool zrtValueTypeIdBind(zvalue* value, uint64 typeId) {
  MutationScope scope;
  if (!checkBindable(value, typeId)) return false;
  // The first id stays. After 5, binding 5 again succeeds and binding 6 fails with STATE.
  if (value->typeId == 0) value->typeId = typeId;
  return value->typeId == typeId || fail(ZERR_STATE);
}

bool zrtValueTypeIdRebind(zvalue* value, uint64 typeId) {
  MutationScope scope;
  if (!checkBindable(value, typeId)) return false;
  // The id may change only while there is a single strong owner and no identity. Otherwise the
  // call still succeeds if the id is already the wanted one.
  if (!hasIdentity(value) && value->strong.value() == 1) value->typeId = typeId;
  return value->typeId == typeId || fail(ZERR_STATE);
}

bool zrtValueIdentityBind(zvalue* container, zvalueidentityhash hash, zvalueidentityequal equal,
                          ptr data) {
  MutationScope scope;
  if (!container || !hash || !equal) return fail(ZERR_ARGUMENT);
  // This comes before the container check, so an immortal null or boolean gives STATE rather than
  // TYPE.
  if (container->flags & zvalue::kImmortal) return fail(ZERR_STATE);
  if (!checkContainer(container)) return false;
  // The type id must come first, and from here on rebinding can't change it, because it refuses
  // containers with an identity.
  if (container->typeId == 0) return fail(ZERR_STATE);
  const Identity wanted{hash, equal, data};
  // Functions and data are compared together, so repeating the same binding succeeds, while
  // another `data` alone is enough to fail.
  if (!hasIdentity(container)) identityOf(container) = wanted;
  return identityOf(container) == wanted || fail(ZERR_STATE);
}
