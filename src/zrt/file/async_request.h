// One ordinary file operation on its way through a task pool.
#pragma once

#include "zrt/core/error.h"
#include "zrt/file_async.h"

namespace zrt::file {

inline constexpr ErrorDomain kAsyncErrors{"zrt.file.async"};

// Those that an operation doesn't take stay zero. The paths are always copied for it.
struct Arguments {
  zfile* file;
  cstr path, target;
  zbytesview data;                // Copied too, unless it has a release procedure.
  zfileasyncreleaseproc release;  // Not called when the submission fails.
  ptr releaseContext;
  uint64 offset;
  uint64 number;  // A size, limit, mode, set of flags or truth value.
};

// Every future's value is one of these.
union Outcome {
  zfiledata data;
  zfilechange change;
  zfilesize size;
  zdirquery query;
  zwalkstats stats;
};

struct FileOperation {
  enum Value { kNone, kRecord, kData };  // kData: a zfiledata, whose Data is a block of its own.

  zfileasyncerror code;
  cstr name, failure;
  Value value;
  // On a worker, with a zeroed outcome.
  bool (*run)(const Arguments& arguments, Outcome& outcome);
};

// `done`, which may be null, is called with `context` once the future is done, if there is a
// future.
zfuture* submit(ztaskpool* pool, const FileOperation& operation, const Arguments& arguments,
                void (*done)(ptr context) = nullptr, ptr context = nullptr);

}  // namespace zrt::file
