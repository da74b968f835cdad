// Reading the members of one object of the configuration.
//
// A member that is read is removed, so what is left at the end is the object's Custom value. An
// absent member leaves the target as it is.
#pragma once

#include "server/config/config.h"

namespace cvn {

// The text of a STRING value, which ends in a zero byte; else a null view.
std::string_view textOf(const zvalue* value);

// The member of an OBJECT value, borrowed; null for anything else.
zvalue* memberOf(const zvalue* object, std::string_view name);

// A limit among the Custom members, which stays there. Absent or 0 leaves `limit` alone.
bool readLimit(const zvalue* custom, cstr name, size_t& limit, Problem& problem);

class Fields {
 public:
  Fields(Config& config, zvalue* object, Problem& problem)
      : config(config), object(object), problem(problem) {}

  // The same reader on another value.
  Fields on(zvalue* other) const { return {config, other, problem}; }

  bool isObject() const { return zrtValueIs(object, ZVALUE_OBJECT); }
  zvalue* peek(cstr name) const { return memberOf(object, name); }

  bool read(cstr name, cstr& text);
  bool read(cstr name, int64& number);
  bool read(cstr name, bool& flag);
  // The name of a file that is never served.
  bool readSecretFile(cstr name, cstr& path);
  // A member of any kind, which the configuration keeps alive.
  bool read(cstr name, zvalue*& value);

  // Both give their argument to the configuration, and fail for null.
  cstr keep(zrt::Owned<char> text);
  zvalue* keep(ValuePtr value);

  Config& config;
  zvalue* const object;
  Problem& problem;
  zrt::Vector<cstr>* asked = nullptr;  // If set, gets the name of each member that is read.

 private:
  bool take(cstr name, zvaluetype type, cstr typeName, zvalue*& value);
};

// The "acme" object.
bool readAcme(Fields fields, AcmeSettings& acme);

}  // namespace cvn
