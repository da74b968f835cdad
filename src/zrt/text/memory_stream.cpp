// Readers and writers over memory. Each kind is a small struct whose methods are its procedures.
#include <cstring>

#include "zrt/core/output.h"
#include "zrt/text/stream.h"

using namespace zrt;
using namespace zrt::text;

namespace {

// A method as a procedure whose context is the object.
template <auto Method>
constexpr auto kProcedure = nullptr;
// Takes the class and the arguments from the type of the method. The plus turns the lambda, which
// captures nothing, into a plain function pointer.
template <class State, class... Arguments, bool (State::*Method)(Arguments...)>
constexpr auto kProcedure<Method> = +[](ptr state, Arguments... arguments) {
  return (static_cast<State*>(state)->*Method)(arguments...);
};

bool answer(uint64* output, uint64 value) {
  *output = value;
  return true;
}

// Moves `position` in a stream of `size` bytes, up to `limit`.
bool move(uint64& position, int64 offset, zseek origin, uint64 size, uint64 limit) {
  // The sum is checked as if it had unlimited range, so a negative result counts as overflow: from
  // base 5, offset -5 reaches 0 and -6 fails. `position` changes only on success.
  uint64 base = origin == ZSEEK_START ? 0 : origin == ZSEEK_CURRENT ? position : size, target;
  if (__builtin_add_overflow(base, offset, &target) || target > limit) return fail(ZERR_RANGE);
  position = target;
  return true;
}

// Holds a view, so the memory must outlive the reader. `position` never exceeds `data.Size`, which
// the subtraction in `read` relies on. At the end, `read` succeeds with a count of zero.
struct MemoryReader {
  bool read(ptr output, size_t request, size_t* count) {
    *count = std::min(request, data.Size - position);
    if (*count) std::memmove(output, data.Data + position, *count);
    position += *count;
    return true;
  }
  bool seek(int64 offset, zseek origin, uint64* reached) {
    return move(position, offset, origin, data.Size, data.Size) && tell(reached);
  }
  bool tell(uint64* output) { return answer(output, position); }
  bool size(uint64* output) { return answer(output, data.Size); }

  zbytesview data;
  uint64 position = 0;
};

// `end` is the furthest byte written so far and serves as the size, while `position` may be moved
// beyond it, up to `capacity`. A write that fits only in part is cut short and reports the smaller
// count; the next one then fails.
struct MemoryWriter {
  bool write(const void* input, size_t request, size_t* count) {
    if (position == capacity) return fail(ZERR_RANGE);
    *count = std::min(request, capacity - position);
    // Copied before the gap is cleared, since the input may itself lie in the gap.
    std::memmove(data + position, input, *count);
    // A seek beyond the end leaves a gap of old bytes. With `end` 2 and `position` 5, bytes 2 to 4
    // become zero.
    if (position > end) std::fill(data + end, data + position, 0);
    position += *count;
    end = std::max(end, position);
    return true;
  }
  bool seek(int64 offset, zseek origin, uint64* reached) {
    return move(position, offset, origin, end, capacity) && tell(reached);
  }
  bool tell(uint64* output) { return answer(output, position); }
  bool size(uint64* output) { return answer(output, end); }

  bytes data;
  size_t capacity;
  uint64 end = 0, position = 0;
};

bool checkBorrowed(const zbuffer* buffer) { return isConsistent(buffer) || fail(ZERR_ARGUMENT); }

// Looks at the buffer anew in each call, so that a change can't make it read freed memory.
struct BufferReader {
  bool read(ptr output, size_t request, size_t* count) {
    if (!refresh()) return false;
    // With the position beyond the new size, the subtraction in MemoryReader::read would wrap
    // around and allow a huge copy.
    if (hasShrunk()) {
      return kIoErrors.fail(ZERR_STATE, ZIO_ERROR_READ, "read-buffer",
                            "borrowed buffer changed while a reader was active");
    }
    return contents.read(output, request, count);
  }
  bool seek(int64 offset, zseek origin, uint64* reached) {
    return refresh() && !hasShrunk() && contents.seek(offset, origin, reached);
  }
  bool tell(uint64* output) { return refresh() && contents.tell(output); }
  bool size(uint64* output) { return refresh() && contents.size(output); }
  bool close() {
    zrtBufferDestroy(owned);
    return true;
  }

  bool refresh() {
    contents.data = {buffer->Data, buffer->Size};
    return checkBorrowed(buffer);
  }
  bool hasShrunk() const { return contents.position > buffer->Size; }

  const zbuffer* buffer;
  // Null if the buffer is only borrowed.
  zbuffer* owned;
  MemoryReader contents{};
};

struct BufferWriter {
  bool write(const void* input, size_t request, size_t* count) {
    if (!checkBorrowed(buffer) ||
        !zrtBufferWrite(buffer, position, {static_cast<cbytes>(input), request})) {
      return false;
    }
    // There are no partial writes here: either the whole request is taken or the call fails with
    // the position unchanged.
    position += request;
    *count = request;
    return true;
  }
  bool seek(int64 offset, zseek origin, uint64* reached) {
    // Unlike the writer over fixed memory, this one may seek to any place beyond the end, as the
    // buffer has no set capacity.
    return checkBorrowed(buffer) && move(position, offset, origin, buffer->Size, UINT64_MAX) &&
           tell(reached);
  }
  bool tell(uint64* output) { return checkBorrowed(buffer) && answer(output, position); }
  bool size(uint64* output) { return checkBorrowed(buffer) && answer(output, buffer->Size); }

  zbuffer* buffer;
  uint64 position;
};

// Keeps nothing but the number of bytes, which makes it useful for measuring output.
struct Discarder {
  bool write(const void*, size_t request, size_t* count) {
    if (request > UINT64_MAX - total) return failSizeOverflow();
    total += request;
    *count = request;
    return true;
  }
  bool tell(uint64* output) { return answer(output, total); }

  uint64 total = 0;
};

// `State` must have all four methods with the signatures of the stream's procedures. `close` is
// given only if the state owns something.
template <class State>
zreader* createReader(const State& state, zcloseproc close = nullptr) {
  return createStream<zreader>({kProcedure<&State::read>, kProcedure<&State::seek>,
                                kProcedure<&State::tell>, kProcedure<&State::size>, close},
                               state);
}

template <class State>
zwriter* createWriter(const State& state) {
  return createStream<zwriter>({kProcedure<&State::write>, kProcedure<&State::seek>,
                                kProcedure<&State::tell>, kProcedure<&State::size>},
                               state);
}

}  // namespace

zreader* zrtReaderFromMemory(zbytesview data) {
  // The bytes aren't copied and have to stay in place as long as the reader is used.
  return isValid(data) ? createReader(MemoryReader{data}) : fail(ZERR_ARGUMENT);
}

zwriter* zrtWriterFromMemory(ptr data, size_t capacity) {
  if (!zrtMemRangeValid(data, capacity)) return fail(ZERR_ARGUMENT);
  return createWriter(MemoryWriter{static_cast<bytes>(data), capacity});
}

zreader* zrtReaderFromBuffer(const zbuffer* buffer) {
  return checkBorrowed(buffer) ? createReader(BufferReader{buffer, nullptr}) : nullptr;
}

zreader* zrtReaderTakeBuffer(zbuffer** slot) {
  zbuffer* buffer = slot ? *slot : nullptr;
  // The order matters: the buffer's fields are read only after isConsistent has accepted it.
  if (!isConsistent(buffer) ||
      !isOutput(slot, Region::of(buffer), Region(buffer->Data, buffer->Capacity))) {
    return fail(ZERR_ARGUMENT);
  }
  zreader* reader = createReader(BufferReader{buffer, buffer}, kProcedure<&BufferReader::close>);
  // Ownership passes only on success; otherwise the caller keeps the buffer and must destroy it.
  if (reader) *slot = nullptr;
  return reader;
}

zwriter* zrtWriterFromBuffer(zbuffer* buffer) {
  // Starting at the present size makes the writer append unless it is moved.
  return checkBorrowed(buffer) ? createWriter(BufferWriter{buffer, buffer->Size}) : nullptr;
}

zwriter* zrtWriterDiscard() {
  // Position and size are the same number here, so one procedure answers both. There is no
  // procedure for seeking.
  constexpr auto kTell = kProcedure<&Discarder::tell>;
  return createStream<zwriter>({kProcedure<&Discarder::write>, nullptr, kTell, kTell}, Discarder());
}
