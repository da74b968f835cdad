// Building and reading the scalars, which never change once they are made.
#include <bit>

#include "zrt/value/shell.h"

namespace zrt::value {

// Immortal shells are never counted, so retain returns them without touching the count and the
// binding calls refuse them with STATE.
constinit zvalue gNullValue(ZVALUE_NULL, 0, zvalue::kImmortal);
constinit zvalue gFalseValue(ZVALUE_BOOL, 0, zvalue::kImmortal);
constinit zvalue gTrueValue(ZVALUE_BOOL, 1, zvalue::kImmortal);

namespace {

// Null data is accepted only with size 0, which makes an empty text. The size is limited before
// newText adds one byte for the terminator, because SIZE_MAX + 1 would wrap to 0.
zvalue* copyText(zvaluetype kind, const void* data, size_t size) {
  if (!data && size) return fail(ZERR_ARGUMENT);
  if (size > PTRDIFF_MAX) return failSizeOverflow();
  return newText(kind, {static_cast<const char*>(data), size});
}

// The caller's pointer is cleared at the end, so it must not be part of the block.
bool checkTakeable(char* const* slot, size_t size, size_t blockSize) {
  if (!slot || (!*slot && size)) return fail(ZERR_ARGUMENT);
  if (size > PTRDIFF_MAX) return failSizeOverflow();
  // The pointer's own bytes are compared with the whole block, including any room for a
  // terminator.
  return !zrtMemRangesOverlap(slot, sizeof *slot, *slot, blockSize) || fail(ZERR_ARGUMENT);
}

// Leaves `out` untouched on failure. The kind is checked first because checkOutput reads the value
// to find which memory it covers.
template <class T>
bool read(const zvalue* value, zvaluetype kind, T* out) {
  if (!checkKind(value, kind) || !checkOutput(value, out)) return false;
  // Text comes out as a view of the value's own bytes, so it lasts no longer than the value's
  // payload.
  if constexpr (std::is_same_v<T, zstrview>) {
    *out = strView(value->text());
  } else if constexpr (std::is_same_v<T, zbytesview>) {
    *out = bytesView(value->text());
  } else if constexpr (std::is_same_v<T, bool>) {
    *out = value->bits;
  } else {
    *out = std::bit_cast<T>(value->bits);
  }
  return true;
}

}  // namespace
}  // namespace zrt::value

using namespace zrt;
using namespace zrt::value;

zvalue* zrtValueNull() { return &gNullValue; }
zvalue* zrtValueBool(bool flag) { return flag ? &gTrueValue : &gFalseValue; }
zvalue* zrtValueInt(int64 number) { return newNumber(ZVALUE_INT, number); }
zvalue* zrtValueUInt(uint64 number) { return newNumber(ZVALUE_UINT, number); }
zvalue* zrtValueFloat(double real) { return newNumber(ZVALUE_FLOAT, std::bit_cast<uint64>(real)); }
// A negative time survives the unsigned storage: -5 is kept as 2^64 - 5, and the bit_cast in read
// turns it back.
zvalue* zrtValueTime(ztime time) { return newNumber(ZVALUE_TIME, time); }
zvalue* zrtValuePointer(ptr target) { return newNumber(ZVALUE_POINTER, uintptr_t(target)); }
zvalue* zrtValueString(zstrview text) { return copyText(ZVALUE_STRING, text.Data, text.Size); }
zvalue* zrtValueBytes(zbytesview data) { return copyText(ZVALUE_BYTES, data.Data, data.Size); }

// The shell is allocated before the block is resized, so a failed shell allocation leaves the
// caller's block as it was. The caller's pointer is cleared only when nothing can fail any more,
// and until then Owned frees the shell on an early return.
zvalue* zrtValueStringTake(str* text, size_t size) {
  if (!checkTakeable(text, size, size + 1)) return nullptr;
  Owned<TakenText> value(new (onHeap()) TakenText(ZVALUE_STRING, size));
  if (!value || !(value->block = static_cast<char*>(zrtRealloc(*text, size + 1)))) return nullptr;
  value->block[size] = '\0';
  *text = nullptr;
  return value.release();
}

zvalue* zrtValueBytesTake(bytes* data, size_t size) {
  auto slot = reinterpret_cast<char**>(data);
  // At least one byte is compared, so a pointer that lies at the start of its own block is refused
  // even with size 0.
  if (!checkTakeable(slot, size, std::max<size_t>(size, 1))) return nullptr;
  TakenText* value = new (onHeap()) TakenText(ZVALUE_BYTES, size);
  // Bytes need no terminator, so the block is kept at its address, and the caller loses it only
  // once a shell exists to hold it.
  if (value) value->block = std::exchange(*slot, nullptr);
  return value;
}

bool zrtValueGetBool(const zvalue* value, bool* out) { return read(value, ZVALUE_BOOL, out); }
bool zrtValueGetInt(const zvalue* value, int64* out) { return read(value, ZVALUE_INT, out); }
bool zrtValueGetUInt(const zvalue* value, uint64* out) { return read(value, ZVALUE_UINT, out); }
bool zrtValueGetFloat(const zvalue* value, double* out) { return read(value, ZVALUE_FLOAT, out); }
bool zrtValueGetTime(const zvalue* value, ztime* out) { return read(value, ZVALUE_TIME, out); }
bool zrtValueGetPointer(const zvalue* value, ptr* out) { return read(value, ZVALUE_POINTER, out); }

bool zrtValueGetString(const zvalue* value, zstrview* out) {
  return read(value, ZVALUE_STRING, out);
}

bool zrtValueGetBytes(const zvalue* value, zbytesview* out) {
  return read(value, ZVALUE_BYTES, out);
}
