// Running a chain of children to its end. A single child is a chain of one.
//
// Every captured output has a thread that reads it, and the input one that writes it, so no full
// pipe can stall another. The calling thread meanwhile watches the deadline and the token. The
// first failure on any thread is kept, and cancels a token of the run's own to end the others.
#pragma once

#include "zrt/core/thread.h"
#include "zrt/core/vector.h"
#include "zrt/process/capture.h"
#include "zrt/process/process.h"

namespace zrt::process {

class Run {
 public:
  // The options have been checked. `rejection` and its message report a callback's false.
  Run(const zprocesspipelineoptions& options, Call rejection, cstr rejectionMessage)
      : options_(options), rejection_(rejection), rejectionMessage_(rejectionMessage) {}

  // Leaves no thread and no child behind. `result` is empty, and `stages` has one zeroed record for
  // each configuration. Both are filled, and StageCount says so, if everything could be started.
  [[nodiscard]] bool perform(std::span<const zprocessconfig> configs, zprocessstageresult* stages,
                             zprocesspipelineresult* result);

 private:
  struct Reader {
    Run& run;
    size_t stage;
    zprocessstream stream;
    ParentEnd& end;
    Capture capture;
    ThreadPtr thread;
  };

  bool spawnAll(std::span<const zprocessconfig> configs);
  bool startThreads();
  bool startReader(size_t stage, zprocessstream stream, size_t limit);
  zwaitresult awaitChildren();
  zwaitresult awaitReaders();
  void windUp();
  void report(zprocessstageresult* stages, zprocesspipelineresult* result);
  // Takes the calling thread's current error.
  void recordFailure();

  // On their own threads.
  void read(Reader& reader);
  void write();

  const zprocesspipelineoptions options_;
  const Call rejection_;
  const cstr rejectionMessage_;
  async::CancelPtr token_;
  Vector<ProcessPtr> children_;
  Vector<Owned<Reader>> readers_;
  ThreadPtr writer_;
  size_t inputWritten_ = 0;

  Mutex mutex_;  // Guards all below.
  Condition readerEnded_;
  size_t endedReaders_ = 0;
  ErrorPtr failure_;
};

}  // namespace zrt::process
