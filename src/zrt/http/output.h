// The writer convention as the HTTP/1 codec reports it: every refusal has a message of its own.
#pragma once

#include "zrt/http/fault.h"
#include "zrt/http/list.h"

namespace zrt::http {

struct Output {
  cstr operation;
  void* data;
  size_t capacity;
  size_t* size;

  // Checks this output against the inputs and stores the size. If that succeeds, the text is to be
  // written, unless `data` is null.
  bool prepare(size_t needed, Arguments views, Fields fields = {}) const;
};

}  // namespace zrt::http
