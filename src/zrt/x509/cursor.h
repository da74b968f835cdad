// What the exported cursors over lists have in common: one step, and the loops over them.
#pragma once

#include "zrt/x509/der_call.h"

namespace zrt::x509 {

// Has `parse(value, item)` read the cursor's next value. If that is not even DER, `malformed()` may
// wrap the error.
template <class Item>
zx509result advance(auto* cursor, Item* output, auto parse, auto malformed) {
  if (!cursor || !output) return refuse();
  zdercursor rest = cursor->Items;
  Der value;
  zderresult result = zrtDerRead(&rest, &value);
  if (result == ZDER_DONE) return X509_DONE;
  if (result == ZDER_ERROR) return malformed();
  if (!publish(output, [&](Item& item) { return parse(value, item); })) return X509_ERROR;
  cursor->Items = rest;
  return X509_VALUE;
}

zx509result advance(auto* cursor, auto* output, auto parse) {
  return advance(cursor, output, parse, [] { return X509_ERROR; });
}

// The first answer of `test(item)` that isn't X509_DONE.
template <class Cursor, class Item>
zx509result findIn(Cursor cursor, zx509result (*read)(Cursor*, Item*), auto test) {
  for (Item item;;) {
    if (zx509result result = read(&cursor, &item); result != X509_VALUE) return result;
    if (zx509result answer = test(item); answer != X509_DONE) return answer;
  }
}

// Whether the whole list can be read and `check(item)`, which sets an error if not, holds for all.
[[nodiscard]] bool forAll(auto cursor, auto read, auto check) {
  auto fails = [&](const auto& item) { return check(item) ? X509_DONE : X509_ERROR; };
  return findIn(cursor, read, fails) == X509_DONE;
}

// Has `parse(value, item)` check each element of a list that must have some. A failure is reported
// with the message, and with the element's own error as cause.
template <class Item>
[[nodiscard]] bool checkList(const DerCall& op, const Der& list, auto parse, zx509error code,
                             cstr message) {
  if (list.empty()) return op.malformed(code, message);
  zdercursor cursor = list.cursor();
  for (Der value; !zrtDerDone(&cursor);) {
    Item item{};
    if (zrtDerRead(&cursor, &value) != ZDER_VALUE || !parse(op, value, item)) {
      return op.wrapAs(ZERR_PROTOCOL, code, message);
    }
  }
  return true;
}

}  // namespace zrt::x509
