/*
 * Edits one TXT value inside a record set that can only be replaced as a whole. Both operations
 * quote the value first, so that it compares equal to what `read` returns, and then change the
 * local copy and hand it to `write` or `drop`. Nothing locks the set between reading and writing.
 */
#include "acme/dns/record_set.h"

#include "zrt/core/ascii.h"
#include "zrt/core/concat.h"

namespace zrt::acme {
namespace {

// A zone file escapes quotes and backslashes just as JSON does.
StringBuilder quote(std::string_view value) {
  StringBuilder quoted;
  appendJsonString(quoted, value);
  return quoted;
}

Owned<char>* find(RecordSet& set, std::string_view value) {
  for (Owned<char>& held : set.values) {
    if (value == held.get()) return &held;
  }
  return nullptr;
}

}  // namespace

bool RecordSet::add(std::string_view value) {
  Owned<char> copy = concat({value});
  return copy && values.push(std::move(copy));
}

bool RecordSetService::lay(const DnsRecord& record, StringBuilder&) {
  StringBuilder value = quote(record.value);
  RecordSet set;
  if (value.failed() || !read(record, set)) return false;
  // A value that is already there needs no request.
  return find(set, value.view()) || (set.add(value.view()) && write(record, set));
}

bool RecordSetService::erase(const DnsRecord& record, std::string_view) {
  StringBuilder value = quote(record.value);
  RecordSet set;
  if (value.failed() || !read(record, set)) return false;
  Owned<char>* ours = find(set, value.view());
  if (!ours) return true;
  // The last value takes the set with it, and `drop` gets the set unchanged.
  if (set.values.size() == 1) return drop(record, set);
  set.values.erase(ours);
  return write(record, set);
}

bool isAbsoluteName(std::string_view answered, std::string_view name) {
  // "Example.com." matches "example.com", but "Example.com" without the dot doesn't.
  return answered.ends_with('.') && ascii::equalFold(answered.substr(0, answered.size() - 1), name);
}

}  // namespace zrt::acme
