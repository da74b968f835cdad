// What the readers and writers of all messages are made of.
#pragma once

#include <algorithm>

#include "zrt/core/bytes.h"
#include "zrt/core/region.h"
#include "zrt/core/same_bytes.h"
#include "zrt/tls/error.h"

namespace zrt::tls {

// The largest lengths that one, two and three bytes can state.
constexpr size_t kMax8 = 0xFF, kMax16 = 0xFFFF, kMax24 = 0xFFFFFF;

// Whether a caller's view is there, not empty, and no longer than `most`.
inline bool isFilled(zbytesview view, size_t most) {
  return view.Data && view.Size && view.Size <= most;
}

// Whether a caller's array can exist.
template <class T>
bool isArray(const T* items, size_t count) {
  return count <= SIZE_MAX / sizeof(T) && (items || !count);
}

// The errors of one format.
struct Syntax {
  Call call;
  ztlserror code;
  zerrkind kind = ZERR_PROTOCOL;

  Failed fail(cstr message) const { return call.fail(kind, code, message); }
  Failed failAt(cstr message, size_t offset) const {
    return call.failAt(kind, code, message, offset);
  }
  // How every exported parser begins.
  [[nodiscard]] bool checkCall(zbytesview input, const void* output, cstr message) const {
    return (output && isValid(input)) || call.refuse(message);
  }
  [[nodiscard]] bool checkVersion(ztlsversion version) const;
};

// A ByteReader that reports its first fault, with the place, and then reads and reports nothing. So
// a message is read straight through, each field followed by its rule.
class Parser {
 public:
  Parser(const Syntax& syntax, zbytesview data, size_t offset = 0)
      : syntax_(syntax), size_(data.Size), reader_(asSpan(data).subspan(offset)) {}

  [[nodiscard]] bool ok() const { return reader_.ok(); }
  bool empty() const { return reader_.empty(); }
  size_t offset() const { return size_ - reader_.rest().size(); }

  // A field that isn't there reads as zero or empty, and breaks the next rule whatever that says.
  uint8 u8() { return field().u8(); }
  uint16 u16() { return field().u16(); }
  uint32 u24() { return field().u24(); }
  uint32 u32() { return field().u32(); }
  zbytesview take(size_t size) { return bytesView(field().take(size)); }
  zbytesview takeRest() { return take(reader_.rest().size()); }
  template <size_t kWidth>
  zbytesview vector() {
    return bytesView(field().template takePrefixed<kWidth>());
  }

  // A rule for the field that was read last.
  void require(bool holds, cstr message) { requireAt(field_, holds, message); }
  void requireAt(size_t offset, bool holds, cstr message) {
    if (!holds || !ok()) report(message, offset);
  }
  // That so many bytes follow, and that the whole has so many.
  void requireMore(size_t size, cstr message) {
    requireAt(offset(), reader_.rest().size() >= size, message);
  }
  void requireSize(size_t size, cstr message) { requireAt(size_, size_ >= size, message); }

  // A vector that is not empty, and one that ends where the whole does.
  template <size_t kWidth>
  zbytesview filledVector(cstr message) {
    zbytesview data = vector<kWidth>();
    require(data.Size != 0, message);
    return data;
  }
  template <size_t kWidth>
  zbytesview finalVector(cstr message) {
    zbytesview data = vector<kWidth>();
    require(empty(), message);
    return data;
  }

  // The code of the faults from here on.
  void blame(ztlserror code) { syntax_.code = code; }
  // For a fault that somebody else has reported.
  void giveUp() {
    reported_ = true;
    reader_.spoil();
  }

  // Hands the result over if all was well.
  template <class T>
  [[nodiscard]] bool publish(const T& result, T* output) const {
    if (ok()) *output = result;
    return ok();
  }

 private:
  ByteReader& field() {
    field_ = offset();
    return reader_;
  }
  [[gnu::cold]] void report(cstr message, size_t offset);

  Syntax syntax_;
  size_t size_;
  ByteReader reader_;
  size_t field_ = 0;
  bool reported_ = false;
};

// Data that is a single 16-bit number.
[[nodiscard]] bool parseNumber(const Syntax& syntax, zbytesview data, uint16* number, cstr message);

// The bytes that `write(ByteWriter&)` puts.
size_t measure(auto write) {
  ByteWriter counter;
  write(counter);
  return counter.size();
}

// Writes `size` bytes that end in `payload`, which may lie anywhere in the output. The payload is
// moved first, and the writer has room only for what comes before it.
void writeAround(zbytesview payload, void* output, size_t size, auto write) {
  size_t headSize = size - payload.Size;
  if (payload.Size) std::memmove(static_cast<bytes>(output) + headSize, payload.Data, payload.Size);
  ByteWriter head(output, headSize);
  write(head);
}

// What the exported Encode functions share. They pass on what their Size function said, which is 0
// if that has failed.
struct Encoder {
  Call call;
  ztlserror code;
  cstr subject;  // The messages begin with it.

  [[nodiscard]] bool checkRoom(const void* output, size_t capacity, size_t size) const;
  [[gnu::cold]] Failed failOverlap() const;

  bool encode(void* output, size_t capacity, size_t size, std::initializer_list<Region> inputs,
              auto write) const {
    if (!checkRoom(output, capacity, size)) return false;
    if (Region(output, size).overlapsAny(inputs)) return failOverlap();
    ByteWriter out(output, size);
    write(out);
    return true;
  }
  bool encodeAround(zbytesview payload, void* output, size_t capacity, size_t size,
                    auto write) const {
    if (!checkRoom(output, capacity, size)) return false;
    writeAround(payload, output, size, write);
    return true;
  }
};

}  // namespace zrt::tls
