// A trust store. The anchors have an array of their own because a path source wants one.
#pragma once

#include "zrt/core/vector.h"
#include "zrt/x509_store.h"

struct zx509store {
  struct Entry {
    zrt::Owned<uint8> der;  // What the certificate and its anchor point into.
    zx509cert cert;
  };
  zrt::Vector<Entry> entries;
  zrt::Vector<zx509anchor> anchors;  // One for each entry.
};

namespace zrt::x509 {

using StorePtr = Handle<zx509store, zrtX509StoreFree>;

}  // namespace zrt::x509
