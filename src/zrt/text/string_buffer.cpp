// The growing string, and formatting into it. Every operation grows before it writes, which is why
// a failure changes nothing.
#include "zrt/text/strings.h"
#include "zrt/text/text.h"

using namespace zrt;
using namespace zrt::text;

namespace {

// 64, 112, 184, 292, …
size_t grownCapacity(size_t capacity, size_t need) {
  for (capacity = std::max<size_t>(capacity, 64); capacity < need;) {
    size_t step = capacity / 2 + 16;
    capacity = step < SIZE_MAX - capacity ? capacity + step : need;
  }
  return capacity;
}

void setSize(zstrbuf* buffer, size_t size) {
  buffer->Size = size;
  if (buffer->Data) buffer->Data[size] = 0;
}

bool reserve(zstrbuf* buffer, size_t need) {
  if (need <= buffer->Capacity) return true;
  if (need == SIZE_MAX) return failSizeOverflow();
  size_t capacity = grownCapacity(buffer->Capacity, need);
  auto* block = static_cast<char*>(zrtRealloc(buffer->Data, capacity + 1));
  if (!block) return false;
  buffer->Data = block;
  buffer->Capacity = capacity;
  setSize(buffer, buffer->Size);
  return true;
}

bool reserveMore(zstrbuf* buffer, size_t count) {
  return addSizes(buffer->Size, count, &count) && reserve(buffer, count);
}

}  // namespace

bool StringBuilder::appendFormat(cstr format, ...) {
  va_list arguments;
  va_start(arguments, format);
  bool appended = zrtStrBufAppendFormatV(&buffer_, format, arguments);
  va_end(arguments);
  return note(appended);
}

// At least one byte, so that room(0) has a block to point into.
bool StringBuilder::grow(size_t count) {
  return note(reserveMore(&buffer_, std::max<size_t>(count, 1)));
}

void zrtStrBufInit(zstrbuf* buffer) {
  if (!buffer) return zrtSetErrorKind(ZERR_ARGUMENT);
  *buffer = {};
}

void zrtStrBufFree(zstrbuf* buffer) {
  if (buffer) zrtFree(std::exchange(*buffer, {}).Data);
}

void zrtStrBufClear(zstrbuf* buffer) { zrtStrBufResize(buffer, 0); }

zstrview zrtStrBufView(const zstrbuf* buffer) {
  return zrtStrBufValid(buffer) ? zstrview{buffer->Data, buffer->Size} : zstrview{};
}

bool zrtStrBufValid(const zstrbuf* buffer) {
  if (!buffer) return fail(ZERR_ARGUMENT);
  return (buffer->Size <= buffer->Capacity && (buffer->Data || !buffer->Capacity)) ||
         fail(ZERR_STATE);
}

bool zrtStrBufAlias(const zstrbuf* buffer, zstrview text, bool* alias, size_t* offset) {
  setOptional(alias, false);
  setOptional(offset, 0);
  if (!alias || !offset) return fail(ZERR_ARGUMENT);
  if (!zrtStrBufValid(buffer) || !requireViews(text)) return false;
  size_t start = reinterpret_cast<uintptr_t>(text.Data) - reinterpret_cast<uintptr_t>(buffer->Data);
  if (!buffer->Data || start > buffer->Capacity) return true;
  if (start > buffer->Size || text.Size > buffer->Size - start) return fail(ZERR_ARGUMENT);
  *alias = true;
  *offset = start;
  return true;
}

bool zrtStrBufReserve(zstrbuf* buffer, size_t capacity) {
  return zrtStrBufValid(buffer) && reserve(buffer, capacity);
}

bool zrtStrBufResize(zstrbuf* buffer, size_t size) {
  if (!zrtStrBufReserve(buffer, size)) return false;
  if (size > buffer->Size) std::fill(buffer->Data + buffer->Size, buffer->Data + size, 0);
  setSize(buffer, size);
  return true;
}

bool zrtStrBufAppend(zstrbuf* buffer, zstrview text) {
  return zrtStrBufAppendRepeat(buffer, text, 1);
}

bool zrtStrBufAppendByte(zstrbuf* buffer, char byte) {
  if (!zrtStrBufValid(buffer) || !reserveMore(buffer, 1)) return false;
  buffer->Data[buffer->Size] = byte;
  setSize(buffer, buffer->Size + 1);
  return true;
}

bool zrtStrBufAppendRepeat(zstrbuf* buffer, zstrview text, size_t count) {
  if (text.Size == 0 || count == 0) return zrtStrBufValid(buffer);
  bool alias;
  size_t offset, added;
  if (!zrtStrBufAlias(buffer, text, &alias, &offset) || !multiplySizes(text.Size, count, &added) ||
      !reserveMore(buffer, added)) {
    return false;
  }
  if (alias) text.Data = buffer->Data + offset;
  putRepeated(buffer->Data + buffer->Size, added, asText(text));
  setSize(buffer, buffer->Size + added);
  return true;
}

bool zrtStrBufAppendFormat(zstrbuf* buffer, cstr format, ...) {
  va_list arguments;
  va_start(arguments, format);
  bool appended = zrtStrBufAppendFormatV(buffer, format, arguments);
  va_end(arguments);
  return appended;
}

bool zrtStrBufAppendFormatV(zstrbuf* buffer, cstr format, va_list arguments) {
  FormattedText formatted;
  return zrtStrBufValid(buffer) && formatted.format(format, arguments, kFormatErrors) &&
         zrtStrBufAppend(buffer, strView(formatted.text()));
}

bool zrtStrBufAppendSink(ptr buffer, const zstrview* text) {
  return text ? zrtStrBufAppend(static_cast<zstrbuf*>(buffer), *text) : fail(ZERR_ARGUMENT);
}

str zrtStrBufTake(zstrbuf* buffer) {
  if (!zrtStrBufValid(buffer)) return nullptr;
  return buffer->Data ? std::exchange(*buffer, {}).Data : zrtStrDup("");
}

str zrtFormat(cstr format, ...) {
  va_list arguments;
  va_start(arguments, format);
  str text = zrtFormatV(format, arguments);
  va_end(arguments);
  return text;
}

str zrtFormatV(cstr format, va_list arguments) {
  FormattedText formatted;
  return formatted.format(format, arguments, kFormatErrors) ? formatted.take() : nullptr;
}
