// The life cycle that the public synchronisation objects share.
//
// An Object lives in the storage of its public Record. Its first field is `tag`, which holds
// `Object::kTag` from Init to Unit, and `idle()` says whether it may end.
#pragma once

#include "zrt/core/error.h"
#include "zrt/sync.h"

namespace zrt {

template <class Object, class Record>
struct SyncObject {
  // The object in a record, or null with the error set.
  static Object* in(Record* record) {
    if (!record) return fail(ZERR_ARGUMENT);
    Object* object = reinterpret_cast<Object*>(record);
    if (object->tag != Object::kTag) return fail(ZERR_STATE);
    return object;
  }

  static bool init(Record* record, auto... arguments) {
    static_assert(sizeof(Object) <= sizeof(Record) && alignof(Object) <= alignof(Record));
    if (!record) return fail(ZERR_ARGUMENT);
    new (record) Object{{}, Object::kTag, arguments...};
    return true;
  }

  static bool unit(Record* record) {
    Object* object = in(record);
    if (!object) return false;
    if (!object->idle()) return fail(ZERR_STATE);
    *record = {};
    return true;
  }

  static Record* create(auto... arguments) {
    Record* record = new (onHeap()) Record;
    if (record) init(record, arguments...);
    return record;
  }

  static bool destroy(Record* record) {
    if (record && !unit(record)) return false;
    zrt::destroy(record);
    return true;
  }
};

}  // namespace zrt
