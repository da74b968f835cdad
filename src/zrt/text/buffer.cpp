// A byte buffer is an array of one-byte items with a smaller record, and the array does the work.
#include "zrt/buffer.h"

#include "zrt/core/output.h"
#include "zrt/data/array.h"

using namespace zrt;
using namespace zrt::data;

namespace {

// Keeps a growable run of bytes by lending its record to the array functions. Most operations pass
// a temporary AsArray, which carries the record in and writes pointer, size and capacity back when
// the full expression ends, so the array code is free to move the block. Writing at an offset and
// handing blocks over check the buffer and change its record here. The creating functions fill a
// fresh buffer and destroy it if that fails.
zarray arrayOf(const zbuffer& buffer) {
  return {buffer.Data, buffer.Data, 1, buffer.Size, buffer.Capacity, kHeapAlignment};
}

// Stands in for the buffer during one call of an array function, and takes its changes back.
class AsArray {
 public:
  explicit AsArray(zbuffer* buffer)
      : buffer_(buffer), array_(buffer ? arrayOf(*buffer) : zarray{}) {}
  // A copy would write its own, perhaps outdated, state back to the same buffer.
  AsArray(const AsArray&) = delete;
  ~AsArray() { setOptional(buffer_, {array_.Data, array_.Count, array_.Capacity}); }

  // A null buffer is passed on as a null array, which leaves the refusal to the array function.
  operator zarray*() { return buffer_ ? &array_ : nullptr; }

 private:
  zbuffer* buffer_;
  zarray array_;
};

bool checkBuffer(const zbuffer* buffer) {
  if (!buffer) return fail(ZERR_ARGUMENT);
  return isArray(arrayOf(*buffer)) || fail(ZERR_STATE);
}

// Covers the whole capacity, so the spare room past Size counts as the buffer's own.
Region storageOf(const zbuffer& buffer) { return {buffer.Data, buffer.Capacity}; }

zbuffer* createFilled(auto fill) {
  Handle<zbuffer, zrtBufferDestroy> buffer(zrtBufferCreate());
  return buffer && fill(buffer.get()) ? buffer.release() : nullptr;
}

// `decode(output, capacity, size)` is a decoder that measures when it gets no output.
zbuffer* createDecoded(auto decode) {
  size_t size;
  // The first pass also finds bad text, so nothing is allocated for it.
  if (!decode(nullptr, 0, &size)) return nullptr;
  return createFilled([&](zbuffer* buffer) {
    return zrtBufferReserve(buffer, size) && decode(buffer->Data, size, &buffer->Size);
  });
}

}  // namespace

bool zrtBufferInit(zbuffer* buffer) {
  if (!buffer) return fail(ZERR_ARGUMENT);
  *buffer = {};
  return true;
}

void zrtBufferUnit(zbuffer* buffer) {
  // The record is emptied along with the block, so the buffer can be used again.
  if (buffer) zrtFree(std::exchange(*buffer, {}).Data);
}

zbuffer* zrtBufferCreate() { return createRecord(zrtBufferInit)(); }

zbuffer* zrtBufferFrom(zbytesview data) {
  return createFilled([&](zbuffer* buffer) { return zrtBufferAppend(buffer, data); });
}

zbuffer* zrtBufferFromHex(zstrview text, uint32 flags) {
  return createDecoded([&](bytes output, size_t capacity, size_t* size) {
    return zrtHexDecode(text, output, capacity, size, flags);
  });
}

zbuffer* zrtBufferFromBase64(zstrview text, const zbase64config* config) {
  return createDecoded([&](bytes output, size_t capacity, size_t* size) {
    return zrtBase64Decode(text.Data, text.Size, output, capacity, size, config);
  });
}

zbuffer* zrtBufferCreateTake(bytes* block, size_t size, size_t capacity) {
  return createFilled(
      [&](zbuffer* buffer) { return zrtBufferSetTake(buffer, block, size, capacity); });
}

void zrtBufferDestroy(zbuffer* buffer) {
  zrtBufferUnit(buffer);
  zrtFree(buffer);
}

zbytesview zrtBufferView(const zbuffer* buffer) {
  return checkBuffer(buffer) ? zbytesview{buffer->Data, buffer->Size} : zbytesview{};
}

void zrtBufferClear(zbuffer* buffer) { zrtArrayClear(AsArray(buffer)); }

bool zrtBufferReserve(zbuffer* buffer, size_t capacity) {
  return zrtArrayReserve(AsArray(buffer), capacity);
}

bool zrtBufferResize(zbuffer* buffer, size_t size) { return zrtArrayResize(AsArray(buffer), size); }
bool zrtBufferTrim(zbuffer* buffer) { return zrtArrayTrim(AsArray(buffer)); }

bytes zrtBufferAdd(zbuffer* buffer, size_t count) {
  return static_cast<bytes>(zrtArrayAdd(AsArray(buffer), count));
}

bytes zrtBufferInsertSpace(zbuffer* buffer, size_t offset, size_t count) {
  return static_cast<bytes>(zrtArrayInsertSpace(AsArray(buffer), offset, count));
}

// The write alone would keep a longer old tail: 2 bytes over 5 leave Size at 5, so it is set to 2
// afterwards.
bool zrtBufferAssign(zbuffer* buffer, zbytesview data) {
  if (!zrtBufferWrite(buffer, 0, data)) return false;
  buffer->Size = data.Size;
  return true;
}

bool zrtBufferAppend(zbuffer* buffer, zbytesview data) {
  return zrtArrayAppend(AsArray(buffer), data.Data, data.Size);
}

bool zrtBufferAppendByte(zbuffer* buffer, uint8 byte) {
  // The byte is a copy in the parameter, so it stays readable if the block moves.
  return zrtBufferAppend(buffer, {&byte, 1});
}

bool zrtBufferInsert(zbuffer* buffer, size_t offset, zbytesview data) {
  return zrtArrayInsert(AsArray(buffer), offset, data.Data, data.Size);
}

bool zrtBufferWrite(zbuffer* buffer, size_t offset, zbytesview data) {
  if (!checkBuffer(buffer)) return false;
  // An empty write succeeds at any offset and does not extend the buffer.
  if (data.Size == 0) return true;
  zarray before = arrayOf(*buffer);
  bool own = storageOf(*buffer).overlaps(data);
  if (!isValid(data) || (own && !isLiveRange(&before, data.Data, data.Size))) {
    return fail(ZERR_ARGUMENT);
  }
  // Reserving may move the block and leave data.Data dangling, so a source inside the buffer is
  // remembered by its offset.
  size_t end, ownOffset = own ? data.Data - buffer->Data : 0;
  // The temporary AsArray ends with this condition, so buffer->Data is up to date from the next
  // line on.
  if (!addSizes(offset, data.Size, &end) || !reserveArray(AsArray(buffer), end)) return false;

  // With Size 3 and offset 5, bytes 3 and 4 become zero.
  if (offset > buffer->Size) std::fill(buffer->Data + buffer->Size, buffer->Data + offset, 0);
  // Source and target may overlap when the data is the buffer's own.
  std::memmove(buffer->Data + offset, own ? buffer->Data + ownOffset : data.Data, data.Size);
  buffer->Size = std::max(buffer->Size, end);
  return true;
}

bool zrtBufferRemove(zbuffer* buffer, size_t offset, size_t count) {
  return zrtArrayRemove(AsArray(buffer), offset, count);
}

bool zrtBufferSetTake(zbuffer* buffer, bytes* block, size_t size, size_t capacity) {
  if (!checkBuffer(buffer)) return false;
  if (!isOutput(block, storageOf(*buffer))) return fail(ZERR_ARGUMENT);
  zbuffer taken{*block, size, capacity};
  // The caller's pointer variable must not lie in the block it gives away, and that block must not
  // overlap the storage freed below. Until these checks pass nothing has changed, so on failure
  // the caller still owns the block.
  if (!isArray(arrayOf(taken)) || !isOutput(block, storageOf(taken)) ||
      storageOf(taken).overlaps(storageOf(*buffer))) {
    return fail(ZERR_ARGUMENT);
  }
  *block = nullptr;
  zrtFree(std::exchange(*buffer, taken).Data);
  return true;
}

bytes zrtBufferTake(zbuffer* buffer, size_t* size, size_t* capacity) {
  if (!checkBuffer(buffer)) return nullptr;
  Region record = Region::of(buffer), storage = storageOf(*buffer);
  // The two outputs are written while the record is still needed, so they may overlap neither it,
  // nor the storage, nor each other.
  if (!isOptionalOutput(size, record, storage) ||
      !isOptionalOutput(capacity, record, storage, Region::of(size))) {
    return fail(ZERR_ARGUMENT);
  }
  setOptional(size, buffer->Size);
  setOptional(capacity, buffer->Capacity);
  // The caller now owns the block, and the buffer is left empty but usable.
  return std::exchange(*buffer, {}).Data;
}
