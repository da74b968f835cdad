// What the fuzzers of this folder share.
#pragma once

#include "testing/fuzz.h"
#include "zrt/core/error.h"
#include "zrt/core/view.h"
#include "zrt/x509.h"

namespace zrt::test {

// Makes a call, which must leave an error just when it reports one.
auto checked(auto function, auto... arguments) {
  zrtClearError();
  auto result = function(arguments...);
  bool failed = std::is_same_v<decltype(result), bool> ? !result : int(result) < 0;
  require(failed == (zrtGetError() != nullptr));
  return result;
}

// Whether an extension is there and well-formed.
bool has(auto reader, const auto& owner, auto& value) {
  return checked(reader, &owner, &value) == X509_VALUE;
}

// A list that was accepted must be readable to its end.
template <class Cursor, class Item>
void readAll(Cursor cursor, zx509result (*read)(Cursor*, Item*), auto visit) {
  Item item;
  while (zx509result result = read(&cursor, &item)) {
    require(result == X509_VALUE);
    visit(item);
  }
}

}  // namespace zrt::test
