// Writing DER inside the runtime. Nesting in the code is nesting in the encoding:
//
//   DerWriter out;
//   out.sequence([&] {
//     out.sequence([&] { out.value(kOid, oid::kEcPublicKey).value(kOid, oid::kP256); });
//     out.bitString(point);
//   });
//   if (!out.ok()) return false;
//   use(out.bytes());
//
// After a failed allocation, which sets the current error, the writer ignores all calls. It
// validates nothing, and leaves the order in a SET to its caller. It wipes what it gives back to
// the heap, so it may write private keys.
#pragma once

#include "zrt/core/vector.h"
#include "zrt/x509/der.h"

namespace zrt::x509 {

class DerWriter {
 public:
  DerWriter() = default;
  DerWriter(const DerWriter&) = delete;
  ~DerWriter() { wipe(); }

  [[nodiscard]] bool ok() const { return ok_; }
  zbytesview bytes() const { return {bytes_.data(), bytes_.size()}; }

  // A value whose content is all that `writeContent()` writes.
  DerWriter& nest(zasn1tag tag, auto writeContent) {
    size_t start = bytes_.size();
    writeContent();
    return insertHeader(start, tag);
  }
  DerWriter& sequence(auto writeElements) { return nest(kSequence, writeElements); }

  // Bytes that are encoded already. Like every input, they must not be the writer's own.
  DerWriter& raw(zbytesview encoding) { return insert(bytes_.size(), asSpan(encoding)); }
  DerWriter& value(zasn1tag tag, zbytesview content) {
    return nest(tag, [&] { raw(content); });
  }
  DerWriter& null() { return value(kNull, {}); }
  DerWriter& boolean(bool truth);
  DerWriter& integer(int64 number);
  // Big-endian, with any number of leading zeros.
  DerWriter& unsignedInteger(zbytesview magnitude);
  DerWriter& bitString(zbytesview bits, uint8 unusedBits = 0);

 private:
  DerWriter& byte(uint8 value) { return raw({&value, 1}); }
  DerWriter& insertHeader(size_t start, zasn1tag tag);
  DerWriter& insert(size_t position, ByteSpan data);
  bool makeRoom(size_t size);
  void wipe();

  Vector<uint8> bytes_;
  bool ok_ = true;
};

}  // namespace zrt::x509
