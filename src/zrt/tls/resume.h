// A resume object: one block with this header and then the bytes that its views show.
#pragma once

#include "zrt/core/owned.h"
#include "zrt/core/ownership.h"
#include "zrt/tls_resume.h"

struct ztlsresume {
  mutable zrt::RefCount references;
  size_t blockSize;
  ztlsresumeinfo info;
};

namespace zrt::tls {

using ResumePtr = Handle<ztlsresume, zrtTlsResumeRelease>;

}  // namespace zrt::tls
