/*
 * Starts the children one after another, waits for them and then for the threads that read their
 * output, and winds everything up whatever the outcome. If the wait doesn't succeed, the children
 * are first stopped by degrees. The report comes last, when the threads have been joined and their
 * results can be read without the lock. A failure on any thread goes through `recordFailure`,
 * whose cancelled token wakes the waiting thread.
 */
#include "zrt/process/run.h"

namespace zrt::process {
namespace {

constexpr size_t kChunkSize = 16 << 10;

// Ctrl+D, which ends a terminal's input only on an empty line.
std::string_view endOfTerminalInput(std::string_view input) {
  // After "one\n" the Ctrl+D is enough. "one\ntwo" needs a newline first, or the key would merely
  // hand over "two".
  bool atLineStart = input.empty() || input.ends_with('\n') || input.ends_with('\r');
  return atLineStart ? "\x04" : "\n\x04";
}

}  // namespace

bool Run::perform(std::span<const zprocessconfig> configs, zprocessstageresult* stages,
                  zprocesspipelineresult* result) {
  if (zrtCancelRequested(options_.Cancel)) {
    result->Wait = ZWAIT_CANCELLED;
    return true;
  }
  // A failure cancels this token and so leaves the caller's own alone.
  token_.reset(zrtCancelChild(options_.Cancel));
  // Room is made first, so that no started child or reader can be lost for want of memory. There
  // is at most one stderr for each stage and the last stdout: four readers for three stages.
  if (!token_ || !children_.reserve(configs.size()) || !readers_.reserve(configs.size() + 1)) {
    return false;
  }

  const uint64 start = zrtClock();
  const bool started = spawnAll(configs) && startThreads();
  zwaitresult wait = started ? awaitChildren() : ZWAIT_ERROR;
  if (wait == ZWAIT_OK) wait = awaitReaders();
  if (wait == ZWAIT_ERROR) recordFailure();
  if (wait != ZWAIT_OK && !stopGradually(children_, options_.StopGrace)) recordFailure();
  windUp();

  if (started) {
    report(stages, result);
    // A failed reader cancels the token, so `wait` may say CANCELLED where the cause was a
    // failure.
    result->Wait = failure_ ? ZWAIT_ERROR : wait;
    result->Duration = zrtClock() - start;
  }
  if (!failure_) return true;
  zrtSetErrorTake(failure_.release());
  return false;
}

// The parent keeps no end of a connecting pipe, or the end of the input would not travel down.
bool Run::spawnAll(std::span<const zprocessconfig> configs) {
  platform::Descriptor fromPrevious;
  for (zprocessconfig config : configs) {
    if (fromPrevious) {
      config.Stdin = {ZPROCESS_IO_HANDLE, fromPrevious.get()};
    } else if (options_.Input.Data) {
      config.Stdin = {ZPROCESS_IO_PIPE};
    }
    config.Stdout = {ZPROCESS_IO_PIPE};
    if (config.Stderr.Mode != ZPROCESS_IO_MERGE) config.Stderr = {ZPROCESS_IO_PIPE};

    // The write end closes with this round, after the child got its copy; the read end lives on as
    // the next child's input. The last stage gets no pipe: of three, only those with 0 and 1
    // children before them do.
    platform::Descriptor readEnd, writeEnd;
    if (children_.size() + 1 < configs.size()) {
      if (!kErrors.check(platform::openPipe(&readEnd, &writeEnd), ZPROCESS_ERROR_PIPE,
                         "pipeline.pipe", "pipeline connector could not be created")) {
        return false;
      }
      config.Stdout = {ZPROCESS_IO_HANDLE, writeEnd.get()};
    }
    ProcessPtr child = spawn(&config, true);
    if (!child) return false;
    children_.pushReserved(std::move(child));
    fromPrevious = std::move(readEnd);
  }
  return true;
}

bool Run::startThreads() {
  if (!startReader(children_.size() - 1, ZPROCESS_STDOUT, options_.StdoutLimit)) return false;
  for (size_t stage = 0; stage < children_.size(); ++stage) {
    if (!startReader(stage, ZPROCESS_STDERR, options_.StderrLimit)) return false;
  }
  if (children_[0]->ends[ZPROCESS_STDIN].native() < 0) return true;
  auto body = [](ptr run) { return static_cast<Run*>(run)->write(), 0; };
  writer_.reset(zrtThreadCreate(body, this, 0));
  return writer_ != nullptr;
}

bool Run::startReader(size_t stage, zprocessstream stream, size_t limit) {
  ParentEnd& end = children_[stage]->ends[stream];
  if (end.native() < 0) return true;
  Owned<Reader> reader(new (onHeap())
                           Reader{*this, stage, stream, end, {limit, options_.Overflow}});
  if (!reader) return false;
  auto body = [](ptr data) {
    auto& reader = *static_cast<Reader*>(data);
    return reader.run.read(reader), 0;
  };
  // The thread may run at once, so the reader is complete by now. It is on the heap, so handing
  // over its owner below doesn't move it.
  reader->thread.reset(zrtThreadCreate(body, reader.get(), 0));
  if (!reader->thread) return false;
  readers_.pushReserved(std::move(reader));
  return true;
}

void Run::read(Reader& reader) {
  uint8 buffer[kChunkSize];
  int64 count;
  while ((count = reader.end.read(buffer, sizeof buffer)) > 0) {
    ByteSpan chunk(buffer, count);
    if (options_.Output &&
        !options_.Output(reader.stage, reader.stream, bytesView(chunk), options_.UserData)) {
      rejection_.fail(ZERR_IO, rejectionMessage_);
      break;
    }
    if (!reader.capture.add(chunk)) break;
  }
  // Zero is the end of the output. A rejected chunk or a capture that refuses more leaves the loop
  // with a positive count, a failed read with a negative one.
  if (count != 0) recordFailure();
  reader.end.close();
  Lock lock(mutex_);
  ++endedReaders_;
  readerEnded_.notifyAll();
}

// A child that doesn't want all of its input is no failure.
void Run::write() {
  ParentEnd& end = children_[0]->ends[ZPROCESS_STDIN];
  std::string_view input = asText(options_.Input);
  if (!input.empty()) inputWritten_ = std::max<int64>(end.write(input.data(), input.size()), 0);
  if (children_[0]->hasTerminal) {
    std::string_view ending = endOfTerminalInput(input);
    end.write(ending.data(), ending.size());
  } else {
    end.close();
  }
}

zwaitresult Run::awaitChildren() {
  // Waiting in turn is enough: the deadline is a point in time and bounds all the waits together.
  for (const ProcessPtr& child : children_) {
    zwaitresult result = zrtProcessWaitUntilCancel(child.get(), options_.Deadline, token_.get());
    if (result != ZWAIT_OK) return result;
  }
  return ZWAIT_OK;
}

// This can take long: a descendant may hold an output after the children have gone.
zwaitresult Run::awaitReaders() {
  // Cancelling doesn't signal the condition by itself. The callback takes the mutex so that its
  // notification can't fall between the check and the sleep.
  async::OnCancel wake(token_.get(), [this] {
    Lock lock(mutex_);
    readerEnded_.notifyAll();
  });
  if (wake.failed()) return ZWAIT_ERROR;
  auto allEnded = [&] { return endedReaders_ == readers_.size(); };
  Lock lock(mutex_);
  bool inTime = readerEnded_.waitUntil(
      mutex_, options_.Deadline, [&] { return allEnded() || zrtCancelRequested(token_.get()); });
  // Readers that have all ended win over a cancellation or a deadline at the same moment.
  return allEnded() ? ZWAIT_OK : inTime ? ZWAIT_CANCELLED : ZWAIT_TIMEOUT;
}

// Closing the input frees a writer that is blocked on it, and draining lets the readers end though
// a descendant may hold an output. Both must come before the joins, which have no time limit.
void Run::windUp() {
  for (const ProcessPtr& child : children_) {
    sweepAndReap(*child);
    child->ends[ZPROCESS_STDIN].close();
  }
  for (const Owned<Reader>& reader : readers_) reader->end.drain();
  for (const Owned<Reader>& reader : readers_) zrtThreadWait(reader->thread.get());
  if (writer_) zrtThreadWait(writer_.get());
}

void Run::report(zprocessstageresult* stages, zprocesspipelineresult* result) {
  result->StageCount = children_.size();
  result->InputWritten = inputWritten_;
  for (size_t i = 0; i < children_.size(); ++i) {
    if (!zrtProcessStatus(children_[i].get(), &stages[i].Status)) recordFailure();
  }
  for (const Owned<Reader>& reader : readers_) {
    zprocessstageresult& stage = stages[reader->stage];
    if (reader->stream == ZPROCESS_STDOUT) {
      reader->capture.handOver(&result->Stdout, &result->StdoutSize, &result->StdoutTruncated);
    } else {
      reader->capture.handOver(&stage.Stderr, &stage.StderrSize, &stage.StderrTruncated);
    }
  }
}

void Run::recordFailure() {
  ErrorPtr error(zrtTakeError());
  {
    Lock lock(mutex_);
    if (!failure_) failure_ = std::move(error);
  }
  // Only after the lock is released: the callback in `awaitReaders` takes the same mutex and may
  // run within this call.
  zrtCancelRequest(token_.get());
}

}  // namespace zrt::process
