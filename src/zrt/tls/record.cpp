// The framing of records.
#include "zrt/tls/record.h"

#include "zrt/core/bytes.h"

namespace zrt::tls {
namespace {

constexpr Call kParse{kErrors, "parse-record"};
constexpr cstr kInvalidCall = "TLS record input or output is invalid";
constexpr cstr kTooLarge = "TLS record payload exceeds the protocol limit";

// One range is enough because the four content types have consecutive numbers.
bool isRecordType(uint32 type) {
  return type >= ZTLS_RECORD_CHANGE_CIPHER_SPEC && type <= ZTLS_RECORD_APPLICATION_DATA;
}

// What comes before the version is settled may claim TLS 1.0 or 1.1.
bool isLegacyVersion(uint16 version) { return version >= 0x0301 && version <= ZTLS_VERSION_12; }

// The last argument of `failAt` is the offset of the field at fault: type at 0, version at 1,
// length at 3.
bool checkHeader(uint8 type, bool validVersion, size_t length) {
  if (!isRecordType(type)) {
    return kParse.failAt(ZERR_PROTOCOL, ZTLS_ERROR_RECORD_TYPE,
                         "TLS record has an unknown content type", 0);
  }
  if (!validVersion) {
    return kParse.failAt(ZERR_PROTOCOL, ZTLS_ERROR_RECORD_VERSION,
                         "TLS record has an invalid legacy version", 1);
  }
  return length <= ZTLS12_RECORD_CIPHERTEXT_MAX ||
         kParse.failAt(ZERR_PROTOCOL, ZTLS_ERROR_RECORD_SIZE, kTooLarge, 3);
}

}  // namespace

// Gives ZTLS_AGAIN while the record is incomplete. On an error `*required` isn't written, so the
// caller has to set it beforehand.
ztlsresult parseRecord(zbytesview input, bool maybeClientHello, ztlsrecord* record,
                       size_t* required) {
  ByteReader reader(input);
  uint8 type = reader.u8();
  uint16 version = reader.u16();
  size_t length = reader.u16();
  // A record that may hold the first ClientHello gets more leeway: 0x0300 passes there and is
  // refused elsewhere, while 0x0200 fails in both cases.
  bool validVersion = isLegacyVersion(version) || (maybeClientHello && version >> 8 == 3);
  // The header is judged once its five bytes are in, so a bad one fails without waiting for its
  // payload.
  if (reader.ok() && !checkHeader(type, validVersion, length)) return ZTLS_ERROR;
  *required = kRecordHeaderSize + length;
  // Takes a view, not a copy, so the record is good only as long as the input. A header with
  // length 100 and nothing behind it gives ZTLS_AGAIN with 105 required.
  ByteSpan payload = reader.take(length);
  if (!reader.ok()) return ZTLS_AGAIN;
  *record = {ztlsrecordtype(type), version, bytesView(payload), kRecordHeaderSize + length};
  return ZTLS_OK;
}

// Checks nothing: the caller provides room for the header and a payload size that fits 16 bits.
void writeRecordHeader(bytes record, ztlsrecordtype type, size_t payloadSize,
                       uint16 legacyVersion) {
  ByteWriter header(record, kRecordHeaderSize);
  header.u8(type);
  header.u16(legacyVersion);
  header.u16(payloadSize);
}

}  // namespace zrt::tls

using namespace zrt;
using namespace zrt::tls;

// 0 can stand for failure because even an empty payload makes a record of 5 bytes.
size_t zrtTlsRecordSize(size_t payloadSize) {
  if (payloadSize <= ZTLS12_RECORD_CIPHERTEXT_MAX) return kRecordHeaderSize + payloadSize;
  return Call{kErrors, "size-record"}.fail(ZERR_RANGE, ZTLS_ERROR_RECORD_SIZE, kTooLarge).as(0);
}

ztlsresult zrtTlsRecordParse(zbytesview input, ztlsrecord* record, size_t* required) {
  size_t unwanted;
  // `parseRecord` writes through the pointer without a test, so it needs somewhere to write.
  if (!required) required = &unwanted;
  *required = 0;
  if (!record || !isValid(input)) return kParse.refuse(kInvalidCall).as(ZTLS_ERROR);
  return parseRecord(input, false, record, required);
}

bool zrtTlsRecordEncode(ztlsrecordtype type, uint16 legacyVersion, zbytesview payload, void* output,
                        size_t outputSize) {
  constexpr Call kEncode{kErrors, "encode-record"};
  if (!output || !isValid(payload)) return kEncode.refuse(kInvalidCall);
  if (!isRecordType(type)) {
    return kEncode.fail(ZERR_VALUE, ZTLS_ERROR_RECORD_TYPE, "TLS record content type is invalid");
  }
  if (!isLegacyVersion(legacyVersion)) {
    return kEncode.fail(ZERR_VALUE, ZTLS_ERROR_RECORD_VERSION,
                        "TLS record legacy version is invalid");
  }
  size_t size = zrtTlsRecordSize(payload.Size);
  // The error has been set by `zrtTlsRecordSize`.
  if (size == 0) return false;
  if (outputSize < size) {
    return kEncode.fail(ZERR_RANGE, ZTLS_ERROR_RECORD_BUFFER,
                        "TLS record output buffer is too small");
  }
  auto record = static_cast<bytes>(output);
  // The payload may overlap the output, even start where the header goes, so it is moved before
  // the header is written. An empty one may have a null pointer, which memmove must not be given.
  if (payload.Size) std::memmove(record + kRecordHeaderSize, payload.Data, payload.Size);
  writeRecordHeader(record, type, payload.Size, legacyVersion);
  return true;
}
