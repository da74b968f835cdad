// The shared libraries that scripts are linked with.
//
// By itself libtcc loads them all into one scope for the whole process, where the first library to
// define a name serves everybody: a site would call another site's functions, and a script that
// goes over to a new version of a library would still call the old one. So the build gives libtcc
// the functions of libraries.cpp in place of dlopen and dlsym, and a library serves those that name
// it.
#pragma once

#include "zrt/core/vector.h"

namespace cvn {

// While it exists, its thread links a script with the libraries that it loads meanwhile and with no
// others. The compiler states that scripts make for themselves share theirs.
class LibraryScope {
 public:
  LibraryScope();
  ~LibraryScope();

 private:
  zrt::Vector<void*> libraries_;
};

}  // namespace cvn
