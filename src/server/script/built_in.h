// What the build puts into the executable for scripts. tools/script_sdk.py writes these tables from
// the public headers and the list of extensions in cmake/server.cmake.
#pragma once

#include "zrt/core.h"

namespace cvn {

template <class Row>
struct Table {
  const Row* begin() const { return rows; }
  const Row* end() const { return rows + count; }

  const Row* rows;
  size_t count;
};

struct BuiltInFile {
  cstr name;
  zbytesview stored;  // Compressed.
  size_t size;
  mutable uint8* content;  // Null until the compiler first asks for it (vfs.cpp).
};

struct BuiltInSymbol {
  cstr name;
  const void* address;
};

extern "C" {
extern const Table<BuiltInFile> cvnBuiltInFiles;      // Sorted by name.
extern const Table<BuiltInSymbol> cvnBuiltInSymbols;  // Sorted by name.
extern const Table<cstr> cvnBuiltInMacros;            // Each is defined as 1.
extern const Table<cstr> cvnBuiltInExtensions;        // The registry: "sqlite", …
}

}  // namespace cvn
