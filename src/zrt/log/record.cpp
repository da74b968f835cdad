/*
 * Validates records, makes their fields and copies them into one block of memory. Validation,
 * measuring and copying share forEachText, so that they agree on which texts belong to a record.
 * To keep a record, a caller gets the size from copySize, provides the memory, lets copyRecord
 * fill it, and calls releaseCopy before giving the memory up.
 */
#include "zrt/log/record.h"

#include <cstring>

#include "zrt/core/output.h"

namespace zrt::log {
namespace {

static_assert(sizeof(zlogrecord) == 112 && sizeof(zlogfield) == 40, "as zrt/logger.h counts them");

// The fields come separately because a record sees its own as const, while copying has to change
// them.
void forEachText(auto& record, auto fields, auto visit) {
  for (auto* text : {&record.Logger, &record.Message, &record.File, &record.Function}) visit(*text);
  for (auto& field : fields) {
    visit(field.Name);
    // For other types these bytes hold another value and must not be read as a text.
    if (field.Type == ZLOG_FIELD_STRING) visit(field.Value.String);
  }
}

bool isUsable(const zlogrecord& record) {
  // As unsigned, a level of -1 becomes huge and fails the same test as OFF. The null check has to
  // precede the loops over the fields.
  if (uint32(record.Level) > ZLOG_FATAL || (record.FieldCount && !record.Fields)) return false;
  bool usable = true;
  for (const zlogfield& field : fieldsOf(record)) usable &= uint32(field.Type) <= ZLOG_FIELD_ERROR;
  forEachText(record, fieldsOf(record), [&](zstrview text) { usable &= text.Data || !text.Size; });
  return usable;
}

// The bytes of the union that the value doesn't use are zero.
zlogfield makeField(zstrview name, zlogfieldtype type, auto value) {
  zlogfield field{name, type, {.String = {}}};
  // Copies as many bytes as the value's type has, so callers must pass exactly the type that the
  // union holds.
  std::memcpy(&field.Value, &value, sizeof value);
  return field;
}

}  // namespace

std::optional<size_t> copySize(const zlogrecord& record) {
  // 112 bytes, 40 for each field, and the texts without terminators. Logger "app", message "info"
  // and an integer field "id" make 112 + 40 + 3 + 4 + 2 = 161.
  uint128 size = sizeof record + fieldsOf(record).size_bytes();
  forEachText(record, fieldsOf(record), [&](zstrview text) { size += text.Size; });
  return size <= SIZE_MAX ? std::optional<size_t>(size) : std::nullopt;
}

void copyRecord(const zlogrecord& record, zlogrecord* copy) {
  // `copy` must have room for copySize() bytes and be aligned for a record. The fields follow it
  // directly, and the texts follow them.
  std::span fields(reinterpret_cast<zlogfield*>(copy + 1), record.FieldCount);
  std::ranges::copy(fieldsOf(record), fields.begin());
  *copy = record;
  copy->Fields = fields.empty() ? nullptr : fields.data();

  char* next = reinterpret_cast<char*>(fields.data() + fields.size());
  forEachText(*copy, fields, [&](zstrview& text) {
    // Each text is copied from its old address before Data is turned to the new one. Empty texts
    // become null, so no pointer into the caller's memory is left.
    text.Data = text.Size ? std::exchange(next, put(next, asText(text))) : nullptr;
  });
  for (zlogfield& field : fields) {
    // The copy takes its own reference, since the caller may free the error after logging.
    if (field.Type == ZLOG_FIELD_ERROR) field.Value.Error = zrtErrorRef(field.Value.Error);
  }
}

// Gives back the references only, once for each copy. The memory stays with the caller.
void releaseCopy(const zlogrecord& copy) {
  for (const zlogfield& field : fieldsOf(copy)) {
    if (field.Type == ZLOG_FIELD_ERROR) zrtErrorFree(const_cast<zerror*>(field.Value.Error));
  }
}

}  // namespace zrt::log

using namespace zrt;
using namespace zrt::log;

cstr zrtLogLevelName(zloglevel level) {
  static constexpr cstr kNames[] = {"TRACE", "DEBUG", "INFO", "WARN", "ERROR", "FATAL", "OFF"};
  return isThreshold(level) ? kNames[level] : fail(ZERR_ARGUMENT).as("");
}

bool zrtLogRecordValidate(const zlogrecord* record) {
  return (record && isUsable(*record)) || fail(ZERR_ARGUMENT);
}

zlogfield zrtLogFieldNull(zstrview name) { return makeField(name, ZLOG_FIELD_NULL, 0); }

zlogfield zrtLogFieldBool(zstrview name, bool value) {
  return makeField(name, ZLOG_FIELD_BOOL, value);
}

zlogfield zrtLogFieldInt(zstrview name, int64 value) {
  return makeField(name, ZLOG_FIELD_INT, value);
}

zlogfield zrtLogFieldUInt(zstrview name, uint64 value) {
  return makeField(name, ZLOG_FIELD_UINT, value);
}

zlogfield zrtLogFieldFloat(zstrview name, double value) {
  return makeField(name, ZLOG_FIELD_FLOAT, value);
}

zlogfield zrtLogFieldString(zstrview name, zstrview value) {
  return makeField(name, ZLOG_FIELD_STRING, value);
}

zlogfield zrtLogFieldTime(zstrview name, ztime value) {
  return makeField(name, ZLOG_FIELD_TIME, value);
}

// Takes no reference, so the error must outlive the use of the field.
zlogfield zrtLogFieldError(zstrview name, const zerror* error) {
  return makeField(name, ZLOG_FIELD_ERROR, error);
}
