// Records, and the copies of them that wait in queues.
//
// A copy is one stretch of memory: the record, its fields, and then all their texts. It holds a
// reference to the error of each error field.
#pragma once

#include <optional>
#include <span>

#include "zrt/core/view.h"
#include "zrt/logger.h"

namespace zrt::log {

// A level that a logger or a sink may have.
constexpr bool isThreshold(zloglevel level) { return uint32(level) <= ZLOG_OFF; }

inline std::span<const zlogfield> fieldsOf(const zlogrecord& record) {
  return {record.Fields, record.FieldCount};
}

// Nothing if it is beyond a size_t. Sets no error.
std::optional<size_t> copySize(const zlogrecord& record);
// `copy` is the start of so many bytes.
void copyRecord(const zlogrecord& record, zlogrecord* copy);
void releaseCopy(const zlogrecord& copy);

}  // namespace zrt::log
