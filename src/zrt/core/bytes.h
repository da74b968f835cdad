// Numbers in memory of any alignment, and the reader and writer of binary formats.
//
// Neither the reader nor the writer ever leaves its bounds, and both remember a failure. So the
// code for a message goes straight through its fields, and asks once at the end.
#pragma once

#include <bit>
#include <cstring>
#include <type_traits>

#include "zrt/core/view.h"

namespace zrt {

static_assert(std::endian::native == std::endian::little);

using uint128 = unsigned __int128;

// A record or word as the machine lays it out.
template <class T>
T loadUnaligned(const T* from) {
  T value;
  std::memcpy(&value, static_cast<const void*>(from), sizeof value);
  return value;
}
template <class T>
void storeUnaligned(T* to, const std::type_identity_t<T>& value) {
  std::memcpy(static_cast<void*>(to), &value, sizeof value);
}

inline uint8 swapBytes(uint8 word) { return word; }
inline uint16 swapBytes(uint16 word) { return __builtin_bswap16(word); }
inline uint32 swapBytes(uint32 word) { return __builtin_bswap32(word); }
inline uint64 swapBytes(uint64 word) { return __builtin_bswap64(word); }
inline uint128 swapBytes(uint128 word) {
  return uint128{swapBytes(uint64(word))} << 64 | swapBytes(uint64(word >> 64));
}

// In memory a number may be shorter than its word: `loadBig<uint32, 3>(from)`.
template <class Word, size_t kSize = sizeof(Word)>
Word loadLittle(const void* from) {
  static_assert(kSize <= sizeof(Word));
  Word word{};
  std::memcpy(&word, from, kSize);
  return word;
}
template <class Word, size_t kSize = sizeof(Word)>
Word loadBig(const void* from) {
  return swapBytes(loadLittle<Word, kSize>(from)) >> 8 * (sizeof(Word) - kSize);
}

template <class Word, size_t kSize = sizeof(Word)>
void storeLittle(void* to, Word word) {
  static_assert(kSize <= sizeof(Word));
  std::memcpy(to, &word, kSize);
}
template <class Word, size_t kSize = sizeof(Word)>
void storeBig(void* to, Word word) {
  storeLittle<Word, kSize>(to, swapBytes(Word(word << 8 * (sizeof(Word) - kSize))));
}

// Takes big-endian fields from the front of its bytes. A read past the end spoils the reader: that
// read and all later ones yield zero or nothing.
class ByteReader {
 public:
  constexpr ByteReader() = default;
  constexpr explicit ByteReader(ByteSpan data) : rest_(data) {}
  constexpr explicit ByteReader(zbytesview data) : rest_(asSpan(data)) {}

  [[nodiscard]] bool ok() const { return ok_; }
  // Whether everything was read, and no more than that.
  [[nodiscard]] bool done() const { return ok_ && rest_.empty(); }
  bool empty() const { return rest_.empty(); }
  ByteSpan rest() const { return rest_; }

  ByteSpan take(size_t size) {
    if (size > rest_.size()) {
      spoil();
      return {};
    }
    ByteSpan front = rest_.first(size);
    rest_ = rest_.subspan(size);
    return front;
  }

  uint8 u8() { return number<uint8>(); }
  uint16 u16() { return number<uint16>(); }
  uint32 u24() { return number<uint32, 3>(); }
  uint32 u32() { return number<uint32>(); }
  uint64 u64() { return number<uint64>(); }

  // The bytes behind a length of `kWidth` bytes.
  template <size_t kWidth>
  ByteSpan takePrefixed() {
    return take(number<uint32, kWidth>());
  }
  // A reader of those bytes, which is spoiled if they aren't there. Its own failures are its own.
  template <size_t kWidth>
  ByteReader prefixed() {
    ByteReader inner(takePrefixed<kWidth>());
    inner.ok_ = ok_;
    return inner;
  }

  void spoil() {
    ok_ = false;
    rest_ = {};
  }

 private:
  template <class Word, size_t kSize = sizeof(Word)>
  Word number() {
    ByteSpan field = take(kSize);
    return field.empty() ? 0 : loadBig<Word, kSize>(field.data());
  }

  ByteSpan rest_;
  bool ok_ = true;
};

// Appends text and big-endian fields to a buffer. What doesn't fit is counted but not written, so a
// writer without a buffer measures.
class ByteWriter {
 public:
  constexpr ByteWriter() = default;
  ByteWriter(void* data, size_t capacity) : data_(static_cast<uint8*>(data)), capacity_(capacity) {}
  explicit ByteWriter(std::span<uint8> room) : ByteWriter(room.data(), room.size()) {}

  size_t size() const { return size_; }
  // Whether a length was too large for its prefix, or the whole for a size_t.
  [[nodiscard]] bool overflowed() const { return overflowed_; }
  // Whether the buffer holds all that was put.
  [[nodiscard]] bool ok() const { return !overflowed_ && size_ <= capacity_; }
  // All that was put, or nothing if that isn't in the buffer.
  std::span<uint8> written() const { return {data_, ok() ? size_ : 0}; }

  // Counts `size` bytes that the caller fills in. Null if they aren't in the buffer.
  uint8* reserve(size_t size) {
    size_t start = size_;
    overflowed_ |= __builtin_add_overflow(start, size, &size_);
    return ok() && data_ ? data_ + start : nullptr;
  }

  void put(ByteSpan data) {
    uint8* room = reserve(data.size());
    if (room && !data.empty()) std::memcpy(room, data.data(), data.size());
  }
  void put(zbytesview data) { put(asSpan(data)); }
  void put(std::string_view text) { put(bytesView(text)); }
  void put(zstrview text) { put(asText(text)); }
  void put(char c) { u8(c); }

  void u8(uint8 value) { number(value); }
  void u16(uint16 value) { number(value); }
  void u24(uint32 value) { number<uint32, 3>(value); }
  void u32(uint32 value) { number(value); }
  void u64(uint64 value) { number(value); }

  // What is put while this lives stands behind its length.
  template <size_t kWidth>
  class [[nodiscard]] Prefixed {
   public:
    explicit Prefixed(ByteWriter& writer)
        : writer_(writer), prefix_(writer.reserve(kWidth)), start_(writer.size_) {}
    Prefixed(const Prefixed&) = delete;
    ~Prefixed() {
      size_t length = writer_.size_ - start_;
      if (length >> 8 * kWidth) writer_.overflowed_ = true;
      if (prefix_) storeBig<uint32, kWidth>(prefix_, length);
    }

   private:
    ByteWriter& writer_;
    uint8* prefix_;
    size_t start_;
  };

  // `auto list = writer.prefixed<2>();`
  template <size_t kWidth>
  Prefixed<kWidth> prefixed() {
    return Prefixed<kWidth>(*this);
  }
  template <size_t kWidth>
  void putPrefixed(auto data) {
    Prefixed<kWidth> scope(*this);
    put(data);
  }

 private:
  template <class Word, size_t kSize = sizeof(Word)>
  void number(Word value) {
    if (uint8* room = reserve(kSize)) storeBig<Word, kSize>(room, value);
  }

  uint8* data_ = nullptr;
  size_t capacity_ = 0;
  size_t size_ = 0;
  bool overflowed_ = false;
};

}  // namespace zrt
