/*
 * Moves members out of a JSON object into the configuration, which keeps them alive for the
 * records that borrow their texts. The typed readers go through take(), which checks the kind once
 * read() has moved the value. A null value after a successful take() means that the member was
 * absent.
 */
#include "server/config/fields.h"

#include "zrt/core/view.h"

namespace cvn {

using namespace zrt;

std::string_view textOf(const zvalue* value) {
  zstrview text{};
  if (zrtValueIs(value, ZVALUE_STRING)) zrtValueGetString(value, &text);
  return asText(text);
}

zvalue* memberOf(const zvalue* object, std::string_view name) {
  return zrtValueIs(object, ZVALUE_OBJECT) ? zrtValueObjectGet(object, strView(name)) : nullptr;
}

bool readLimit(const zvalue* custom, cstr name, size_t& limit, Problem& problem) {
  int64 number = 0;
  const zvalue* value = memberOf(custom, name);
  if (value && !zrtValueGetInt(value, &number)) {
    return problem.set("custom field '%s' expect int", name);
  }
  // An absent member leaves the number at 0, which passes this check and the next.
  if (number < 0) return problem.set("custom field '%s' expect non-negative int", name);
  if (number > 0) limit = number;
  return true;
}

cstr Fields::keep(Owned<char> text) {
  if (!text || !config.texts.push(std::move(text))) return problem.outOfMemory();
  return config.texts.back().get();
}

zvalue* Fields::keep(ValuePtr value) {
  if (!value || !config.values.push(std::move(value))) return problem.outOfMemory();
  return config.values.back().get();
}

bool Fields::read(cstr name, zvalue*& value) {
  // Noted before the lookup, so absent members are listed too.
  if (asked && !asked->push(name)) return problem.outOfMemory();
  return !peek(name) || (value = keep(ValuePtr(zrtValueObjectTake(object, strView(name)))));
}

bool Fields::take(cstr name, zvaluetype type, cstr typeName, zvalue*& value) {
  // Replaces the plain message of read() with one that names the field.
  if (!read(name, value)) return problem.set("out of memory reading field '%s'", name);
  return !value || zrtValueIs(value, type) || problem.set("field '%s' expect %s", name, typeName);
}

bool Fields::read(cstr name, cstr& text) {
  zvalue* value = nullptr;
  if (!take(name, ZVALUE_STRING, "string", value)) return false;
  // Points into the value that the configuration now owns, so nothing is copied.
  if (value) text = textOf(value).data();
  return true;
}

bool Fields::readSecretFile(cstr name, cstr& path) {
  // If the member is absent, what `path` held before is pushed, which may be null.
  return read(name, path) && (config.secretFiles.push(path) || problem.outOfMemory());
}

bool Fields::read(cstr name, int64& number) {
  zvalue* value = nullptr;
  return take(name, ZVALUE_INT, "int", value) && (!value || zrtValueGetInt(value, &number));
}

bool Fields::read(cstr name, bool& flag) {
  zvalue* value = nullptr;
  return take(name, ZVALUE_BOOL, "bool", value) && (!value || zrtValueGetBool(value, &flag));
}

}  // namespace cvn
