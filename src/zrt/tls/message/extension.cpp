// One extension, and vectors of them.
#include "zrt/tls/message/extensions.h"
#include "zrt/tls/message/frame.h"

namespace zrt::tls {

// Reads type, length and data in wire order. The encoded size is the distance that the parser
// moved, so an item with three bytes of data gives 2 + 2 + 3 = 7.
ztlsextension ExtensionGrammar::read(Parser& in) {
  size_t start = in.offset();
  auto type = ztlsextensiontype(in.u16());
  zbytesview data = in.vector<2>();
  // The reads above are judged together here, and the failure is placed at the start of the item
  // rather than where the bytes ran out.
  in.requireAt(start, in.ok(), "TLS extension vector contains a truncated item");
  return {type, data, in.offset() - start};
}

// Works by pointer difference, so the extension's data must lie in this very vector, as it does
// for items read from it. Data that begins 4 bytes in belongs to the extension at offset 0. A copy
// of the data held elsewhere would give a meaningless offset.
size_t offsetIn(zbytesview extensions, const ztlsextension& extension) {
  return extension.Data.Data - extensions.Data - ZTLS_EXTENSION_HEADER_SIZE;
}

bool checkExtensions(const Call& call, zbytesview extensions,
                     std::span<const ExtensionRule> rules) {
  // The framing of the whole vector is checked first, since the loop below has no error path of
  // its own for a malformed item.
  if (!Extensions(extensions).check()) return false;
  for (const ztlsextension& extension : Extensions(extensions)) {
    auto rule = std::ranges::find(rules, extension.Type, &ExtensionRule::type);
    // Types without a rule are let through. If two rules named the same type, only the first would
    // be applied.
    if (rule == rules.end() || rule->holds(extension.Data)) continue;
    if (!rule->message) return false;
    // The offset counts from the start of the vector, not of the message, and points at the
    // extension's type field.
    return call.failAt(ZERR_PROTOCOL, ZTLS_ERROR_EXTENSION, rule->message,
                       offsetIn(extensions, extension));
  }
  return true;
}

void writeExtension(ByteWriter& out, ztlsextensiontype type, zbytesview data) {
  // The result needs a name: a temporary would end with this statement, and the data put
  // afterwards would fall outside the extension's length.
  auto extension = beginExtension(out, type);
  out.put(data);
}

// The data is always two bytes, so 0x0304 is written as the type, then 00 02, then 03 04.
void writeNumberExtension(ByteWriter& out, ztlsextensiontype type, uint16 number) {
  auto extension = beginExtension(out, type);
  out.u16(number);
}

void writeRenegotiationInfo(ByteWriter& out) {
  auto extension = beginExtension(out, ZTLS_EXTENSION_RENEGOTIATION_INFO);
  // Nothing is put inside this prefix, so it leaves a single zero byte. Locals end in reverse
  // order, which closes the inner length before the outer one, and the outer length then counts
  // that byte as 1.
  auto earlierFinished = out.prefixed<1>();
}

}  // namespace zrt::tls

using namespace zrt;
using namespace zrt::tls;

size_t zrtTlsExtensionSize(size_t dataSize) {
  constexpr Syntax kSize{{kErrors, "size-extension"}, ZTLS_ERROR_EXTENSION, ZERR_RANGE};
  // Zero marks the failure and cannot be mistaken for a size, as empty data still needs the
  // header.
  if (dataSize > kMax16) return kSize.fail("TLS extension data exceeds the wire limit").as(0);
  return ZTLS_EXTENSION_HEADER_SIZE + dataSize;
}

// Too little input gives ZTLS_AGAIN and leaves the extension untouched. With 3 bytes of input,
// required becomes 4, enough for the header; once a header announces 5 bytes of data, it becomes
// 9.
ztlsresult zrtTlsExtensionParse(zbytesview input, ztlsextension* extension, size_t* required) {
  constexpr Syntax kParse{{kErrors, "parse-extension"}};
  // Cleared before the checks, so a refused call does not leave an old size behind.
  if (required) *required = 0;
  if (!kParse.checkCall(input, extension, "TLS extension input or output is invalid")) {
    return ZTLS_ERROR;
  }
  return ExtensionFrame::parse(input, extension, required);
}

bool zrtTlsExtensionEncode(ztlsextensiontype type, zbytesview data, void* output, size_t capacity) {
  constexpr Syntax kEncode{{kErrors, "encode-extension"}, ZTLS_ERROR_EXTENSION, ZERR_VALUE};
  constexpr Encoder kEncoder{kEncode.call, kEncode.code, "TLS extension"};
  if (!kEncode.checkCall(data, output, "TLS extension input or output is invalid")) return false;
  // The cast turns a negative value into a large one, so a single comparison covers both ends of
  // the range.
  if (uint32(type) > kMax16) return kEncode.fail("TLS extension type does not fit the wire format");
  if (!kEncoder.checkRoom(output, capacity, zrtTlsExtensionSize(data.Size))) return false;
  ExtensionFrame::write(type, data, output);
  return true;
}

// Only the view is checked here. No item is read, so success says nothing about the framing of the
// vector.
bool zrtTlsExtensionsInit(ztlsextensioncursor* cursor, zbytesview extensions) {
  constexpr Syntax kInit{{kErrors, "init-extensions"}};
  if (!kInit.checkCall(extensions, cursor, "TLS extension cursor input or output is invalid")) {
    return false;
  }
  *cursor = {extensions};
  return true;
}

ztlsitemresult zrtTlsExtensionsRead(ztlsextensioncursor* cursor, ztlsextension* extension) {
  return readAtCursor(ExtensionGrammar{}, cursor, extension,
                      "TLS extension cursor or output is invalid");
}

bool zrtTlsExtensionsValidate(zbytesview extensions) {
  ztlsextensioncursor cursor;
  // The cursor is thrown away; setting it up serves to check the view before the list is walked.
  return zrtTlsExtensionsInit(&cursor, extensions) && Extensions(extensions).check();
}

ztlsitemresult zrtTlsExtensionsFind(zbytesview extensions, ztlsextensiontype type,
                                    ztlsextension* extension) {
  constexpr Call kFind{kErrors, "find-extension"};
  if (!extension || uint32(type) > kMax16) {
    return kFind.refuse("TLS extension type or output is invalid").as(ZTLS_ITEM_ERROR);
  }
  // The whole vector has to be sound, so a malformed item fails the search even if the wanted
  // extension comes before it.
  if (!zrtTlsExtensionsValidate(extensions)) return ZTLS_ITEM_ERROR;
  return publishFound(Extensions(extensions).find(type), extension);
}
